// Makes two channels of one, as the data of Parametric Stereo tells.
#pragma once

#include <array>
#include <span>

#include "zoruduzo/aac/sbr/ps_hybrid.h"
#include "zoruduzo/aac/sbr/ps_parse.h"
#include "zoruduzo/aac/sbr/sbr_qmf.h"

namespace zoruduzo::aac::sbr {

// A mixing matrix for each hybrid band, by place in the matrix: h11, h12, h21, h22.
using HybridMixing = std::array<HybridRow, 4>;

class PSState {
 public:
  // `started`: the stream has had a header and an envelope before.
  explicit PSState(bool started = false);

  // `l` has the mono signal and becomes the left channel, `r` the right one. `look` are the slots
  // that follow, and `top` is the first band without any sound. Without data both channels are the
  // mono signal until the first envelope comes.
  void apply(PSData* p, QmfMatrix& l, QmfMatrix& r, std::span<const LowRow, 6> look, int top);

  // The right channel as samples.
  void synthesize(const QmfMatrix& r, std::span<float, 2048> out) { synthesis_.run(r, out); }

  bool started() const { return started_; }

 private:
  struct Envelope {
    int last;  // slot
    HybridMixing target;
  };

  void configure(const PSData& p, int top);
  void clearDecorrelator(int from);
  Mixings coefficients(const PSData& p, const PSBands& iid, const PSBands& icc, const PSBands* ipd,
                       const PSBands* opd);
  HybridMixing bandH(const Mixings& h) const;
  int envelopes(const PSData& p, std::array<Envelope, 4>& out);
  void decorrelate(const HybridRow& sig, HybridRow& d);
  void fade(const HybridRow& sig, std::span<float, 96> left);
  void settle();

  Synthesis synthesis_;
  bool started_;
  bool hadPS_ = false;  // in the last unit
  const PSConfig* cfg_;
  std::array<Row<8>, 6> hist_{};  // the last slots of the lowest bands

  // Of the decorrelator. Its lines are rings; slots_ counts the slots.
  unsigned slots_ = 0;
  std::array<std::array<Row<64>, 5>, 3> ap_{};  // the links of the all-pass chain: 3, 4 and 5 slots
  std::array<Row<64>, 2> pre_{};
  std::array<HybridRow, 14> delay_{};
  HybridRow last_{};
  // Of the power, by parameter band.
  alignas(32) std::array<float, 40> peak_{}, smooth_{}, smoothD_{};

  HybridMixing hPrev_{};  // at the end of the last unit
  Mixings hParPrev_{};
  std::array<PSBands, 2> ipdHist_{}, opdHist_{};  // of the last two envelopes, the older one first
};

}  // namespace zoruduzo::aac::sbr
