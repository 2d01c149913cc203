// Layers I and II: samples of subbands, each with its own depth and a factor for each twelve.
#pragma once

#include "base/bits.h"
#include "zoruduzo/mp3/header.h"
#include "zoruduzo/mp3/synth.h"

namespace zoruduzo::mp3 {

class Layer12 {
 public:
  explicit Layer12(Bytes frame);
  int parts() const { return layer1_ ? 1 : 3; }  // of 12 slots
  // The next 12 slots. False: the frame ends before them.
  bool Decode(int part, Subbands& out);

 private:
  void l12ReadScaleInfo(const uint8_t* header);
  void l12DequantizeGranule(Subbands& out, int slot, int groupSize);
  void l12ApplyScf384(int part, Subbands& out) const;

  base::HighBitReader bs_;
  bool layer1_;
  int channels_;
  int totalBands_ = 32, stereoBands_ = 0;  // above the latter both channels share their samples
  uint8_t bitalloc_[32][2] = {};
  float scf_[32][2][3] = {};
};

}  // namespace zoruduzo::mp3
