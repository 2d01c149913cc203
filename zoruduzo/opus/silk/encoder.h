// The SILK layer of one Opus stream: packets of speech, one or two channels, at a constant rate.
//
//   silkEncoder silk(channels, bytes, 16, 20);
//   std::vector<uint8_t> body = silk.encodePacket(pcm);  // all behind the TOC byte
//
// Or, for the lower band of a hybrid packet, whose upper band the same range coder then takes:
//
//   bool voiced = silk.encodeInto(enc, pcm, rate, maxBits);
//
// pcm is at 48 kHz, interleaved, packetMS * 48 samples a channel; beyond -1 to 1 it is clipped, and
// what is no number is silence. The sound comes out of a decoder silkDelay(fsKHz) samples later.
//
// Used by one task at a time.
#pragma once

#include "zoruduzo/opus/silk/encoding.h"
#include "zoruduzo/opus/silk/stereo.h"

namespace zoruduzo::opus {

class silkEncoder {
 public:
  // `bytes` is what a body may take, at most 1275; fsKHz, the rate inside, is 8, 12 or 16, and
  // packetMS 10, 20, 40 or 60.
  silkEncoder(int channels, int bytes, int fsKHz, int packetMS);

  // At least 2 bytes.
  std::vector<uint8_t> encodePacket(std::span<const float> pcm);

  // `rate` is in bits a second, maxBits what the packet may have when this is done. Tells whether
  // a frame of the (first) channel has a pitch.
  bool encodeInto(ecEnc& enc, std::span<const float> pcm, int rate, int maxBits);

  // The coder's `rng` behind the last packet. A decoder that read it rightly has the same.
  uint32_t finalRange() const { return finalRange_; }

 private:
  struct Heard;  // a frame before it is coded

  bool encode(ecEnc& enc, std::span<const float> pcm, int rate, int maxBits, bool hybrid);
  void hear(Heard* frames, std::span<const float> pcm, int rate, int target, bool hybrid);
  void split(Heard& h, int rate, int target, bool hybrid);

  const int bytes_, packetMS_, nFrames_;
  std::vector<silkChanEnc> ch_;
  stereoEncState stereo_;
  int32_t speechQ8_ = 0;      // of the frame before
  bool prevMidOnly_ = false;  // the frame before had no side
  int nBitsExceeded_ = 0;     // spent beyond the rate so far
  uint32_t finalRange_ = 0;
};

}  // namespace zoruduzo::opus
