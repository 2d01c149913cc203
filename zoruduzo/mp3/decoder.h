// Turns the frames of all layers into samples.
#pragma once

#include <array>

#include "zoruduzo/mp3/layer3.h"

namespace zoruduzo::mp3 {

inline constexpr int kMostSamples = 1152;  // of a frame, a channel

// Takes frames in order: what one leaves in the filters and in the store of bits belongs to the
// next.
class Decoder {
 public:
  // Writes the samples of exactly one frame, with a valid header, in turn of its channels. Gives
  // their number a channel, or 0 when the frame can't be decoded; then `out` holds nothing of use.
  int decodeFrame(Bytes frame, std::span<int16_t, 2 * kMostSamples> out);

 private:
  int decode(Bytes frame, int16_t* out);

  std::array<uint8_t, 4> header_ = {};  // of the last frame
  Layer3 layer3_;
  Synth synth_;
};

}  // namespace zoruduzo::mp3
