// The SILK layer of an Opus stream, written: speech at 48 kHz to the whole body of a packet, or
// to the part below 8 kHz of a hybrid one.
//
//   silkEncoder silk(1, 60, 16, 20);                        // mono, 60 bytes, 16 kHz, 20 ms
//   std::vector<uint8_t> body = silk.encodeLib(pcm, nullptr, 59);
//
//   silk.hybridRate = 18000, silk.hybridMaxBits = 500;      // a hybrid packet
//   silk.encodeLib(pcm, &enc, 90);                          // CELT goes on in the same coder
//
// Used by one task at a time. A packet shapes the next ones, so all are encoded in order.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "zoruduzo/opus/range/range.h"

namespace zoruduzo::opus {

class silkEncoder {
 public:
  // Coded channels, 1 or 2; bytes of a whole packet with its first one; the internal rate of 8, 12
  // or 16 kHz; packets of 10, 20, 40 or 60 ms.
  silkEncoder(int channels, int budget, int fs, int packetMS);
  ~silkEncoder();

  // One packet of interleaved samples, within -1 to 1, which may take `budget` bytes. Without a
  // coder gives the body: at least two bytes, and no zeros at its end. With one, gives nothing.
  std::vector<uint8_t> encodeLib(std::span<const float> pcm, ecEnc* enc, int budget);

  // For the next hybrid packet: bits a second, and the most bits. 0: it is SILK alone.
  int hybridRate = 0, hybridMaxBits = 0;

  int voiced() const;    // frames of the first channel that were coded as voiced, so far
  uint32_t rng() const;  // the coder's final one of the last packet that was SILK alone

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace zoruduzo::opus
