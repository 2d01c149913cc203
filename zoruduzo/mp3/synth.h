// The synthesis filterbank: 32 subbands become sound.
#pragma once

#include <cstdint>

namespace zoruduzo::mp3 {

// The samples of 32 subbands for up to 18 slots of time, each a pair of left and right. Of a
// single channel the right ones are 0.
struct alignas(16) Subbands {
  float at[32][18][2];
};

class Synth {
 public:
  // Writes 32 samples a channel for each slot, in turn of the `channels`. There are 12 slots
  // or 18.
  void synthGranule(const Subbands& in, int slots, int channels, int16_t* out);

 private:
  // The transformed subbands: 15 slots of before, and those of now. Row 32 stays 0.
  alignas(16) float qmfState_[33][15 + 18][2] = {};
};

}  // namespace zoruduzo::mp3
