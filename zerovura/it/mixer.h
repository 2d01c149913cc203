// Makes sound of a player's voices: band-limited, filtered, and with volumes that glide, so
// that nothing clicks.
#pragma once

#include "base/vectors.h"
#include "zerovura/it/player.h"

namespace zerovura::it {

class HqDriver {
 public:
  // Frames a second that it can make.
  static constexpr int64_t kMinRate = 32769, kMaxRate = 768000;

  HqDriver(const Module& module, int64_t rate);

  // The tick after the player's last update(), in stereo frames. They stay until the next call.
  std::span<const float> mixSamples(Player& player);

 private:
  bool prepare(const Player& player, SlaveChn& v);
  void setFilter(const Player& player, SlaveChn& v);
  void setVolumes(SlaveChn& v);
  void play(std::span<SlaveChn* const> voices);
  void play(SlaveChn& v, const float* volume, size_t apart);
  size_t read(SlaveChn& v);
  float dieAway(int side, size_t frame, float value);
  void skip(SlaveChn& v);

  const Header& h_;
  const int64_t freqMulVal_;  // makes steps of frequencies
  std::array<float, 128> qualityFactor_;
  float freqParamMul_, freqMul_, mixGain_;
  size_t frames_ = 0;                                 // of the tick
  std::array<std::vector<float>, 2> values_;          // of a voice, as its sample has them
  std::vector<std::array<base::Floats, 2>> volumes_;  // of four voices in each frame, and after it
  std::vector<float> buf_;
  std::array<float, 2> click_{};  // what ended voices left behind, dying away
};

}  // namespace zerovura::it
