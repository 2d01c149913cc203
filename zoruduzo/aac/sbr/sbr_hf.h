// Rebuilds the high band of one channel.
#pragma once

#include <array>
#include <bitset>
#include <span>

#include "zoruduzo/aac/sbr/sbr_dequant.h"
#include "zoruduzo/aac/sbr/sbr_parse.h"
#include "zoruduzo/aac/sbr/sbr_qmf.h"

namespace zoruduzo::aac::sbr {

// What a channel keeps from one access unit to the next. Both ways to fill `x` have the core in the
// lowest bands, six slots late.
class SbrChannel {
 public:
  Envelopes envelopes;

  // With a high band, as `envelopes` and `d` tell, which are the channel's for this unit.
  void frame(std::span<const float, 1024> core, const SbrElem& e, const SbrChData& d, QmfMatrix& x);
  // Without one.
  void upsample(std::span<const float, 1024> core, QmfMatrix& x);
  // The same as samples.
  void synthesize(const QmfMatrix& x, std::span<float, 2048> out) { synthesis_.run(x, out); }

  // The core's slots that follow those in `x`.
  std::span<const LowRow, 6> look() const { return std::span(w_).last<6>(); }

 private:
  using Bands = std::array<float, 64>;  // by band of the output
  struct Frame;

  void analysis(std::span<const float, 1024> core);
  void generate(Frame& fr);
  void mapSines(Frame& fr);
  void adjust(Frame& fr, int l);
  void assemble(Frame& fr);
  void output(Frame& fr) const;

  Analysis analysis_;
  Synthesis synthesis_;
  std::array<LowRow, 40> w_{};      // eight slots of the last unit, and those of this one
  std::array<HighRow, 8> yPrev_{};  // the high band's last slots, which the next unit begins with
  std::array<uint8_t, 5> prevInvf_{};
  std::array<double, 5> bw_{};              // how much the copies are flattened
  std::bitset<64> prevSIdx_;                // bands with a sine at the end of the last unit
  int prevLA_ = -1, prevLE_ = 0;            // its attack, and its number of envelopes
  int prevEnd_ = 16;                        // where its envelopes end
  int prevKx_ = 0, prevM_ = 0;              // the bands that it has rebuilt
  std::array<Bands, 4> gHist_{}, qHist_{};  // gains and levels of noise in its last slots
  int idxNoise_ = 0, idxSine_ = 0;          // places in the tables of noise and of a sine's phases
  bool started_ = false;
};

}  // namespace zoruduzo::aac::sbr
