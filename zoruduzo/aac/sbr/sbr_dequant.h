// The loudness of a channel's high band, from the differences that code it.
#pragma once

#include <array>

#include "zoruduzo/aac/sbr/sbr_parse.h"

namespace zoruduzo::aac::sbr {

// Keeps the last values of a unit, on which those of the next one build.
class Envelopes {
 public:
  // By envelope, or half of the unit, and by group of bands. Damaged data can also give
  // infinity, or what is no number.
  std::array<std::array<double, 64>, 5> eOrig{};  // energies
  std::array<std::array<double, 5>, 2> qOrig{};   // noise in relation to the rest

  // `bal`: the values are the balance of a pair.
  void decodeEnvelopes(const SbrChData& d, const SbrFreq& f, bool bal);

  // The next step, for a channel of its own, or for the level and the balance of a pair, whose
  // data `d` is that of the level.
  void dequant(const SbrChData& d, const SbrFreq& f);
  static void dequantCoupled(Envelopes& level, Envelopes& balance, const SbrChData& d,
                             const SbrFreq& f);

 private:
  std::array<std::array<int, 64>, 5> e_{};
  std::array<std::array<int, 5>, 2> q_{};
  std::array<int, 64> prevE_{};
  bool prevRes_ = false;
  std::array<int, 5> prevQ_{};
};

}  // namespace zoruduzo::aac::sbr
