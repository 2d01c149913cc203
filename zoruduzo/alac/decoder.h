// Decodes Apple Lossless: each packet of its own, so they come in any order.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/bits.h"
#include "base/error.h"

namespace zoruduzo::alac {

// What the magic cookie, which MP4 files keep beside the track, says of its packets.
struct Config {
  uint32_t frameLength = 0;         // samples a channel in a full packet
  int bitDepth = 0;                 // 16, 20, 24 or 32
  uint32_t pb = 0, mb = 0, kb = 0;  // how the codes of the residuals adapt
  int numChannels = 0;              // 1 to 8
  int maxRun = 0;                   // of zeros; 0: not told
  uint32_t sampleRate = 0;
};
base::Result<Config> parseCookie(std::span<const uint8_t> cookie);

// Used by one task at a time.
class Decoder {
 public:
  explicit Decoder(const Config& config);

  // The packet's channels, in ALAC's order, go to samples(0), samples(1), ... Those of 20
  // bits have the scale of 24. Gives the number of frames.
  base::Result<int64_t> Decode(std::span<const uint8_t> packet);
  const int32_t* samples(int channel) const { return &channels_[channel * cfg_.frameLength]; }

 private:
  using Bits = base::HighBitReader;
  bool element(Bits& bits, int channels);
  template <bool Beyond>
  bool residuals(Bits& bits, uint32_t pb, unsigned size);
  void finish(std::span<int32_t> samples, const uint16_t* shifted, int step, int shift) const;
  int32_t* row(int channel) { return &channels_[channel * cfg_.frameLength]; }

  Config cfg_;
  std::vector<int32_t> channels_;  // one row each
  std::vector<int32_t> pred_;      // the residuals of one channel
  std::vector<uint16_t> shft_;     // low bits that were left out of the prediction
  uint32_t frames_ = 0;            // that elements of this packet have
  int next_ = 0;                   // the channel that the next element fills
};

}  // namespace zoruduzo::alac
