// The SILK layer of an Opus stream: frames of 10 or 20 ms to 16-bit samples, one or two channels.
//
// Used by one task at a time. Stereo is coded as mid and side; a packet may leave the side out.
#pragma once

#include "zoruduzo/opus/silk/channel.h"

namespace zoruduzo::opus {

inline constexpr base::ErrorValue errSilkFrames{"opus: invalid SILK frame size"};

class silkDecoder {
 public:
  explicit silkDecoder(int apiRate) : apiRate_(apiRate) { reset(); }
  void reset();

  struct Packet {
    int internalHz;  // 8000, 12000 or 16000
    int payloadMS;   // 10, 20, 40 or 60
    int nInternal;   // channels in the packet
  };
  // What a lost packet is taken for.
  Packet like(int payloadMS) const { return {ch_[0].fsKHz * 1000, payloadMS, nChannelsInternal_}; }

  // The next frame of a packet, interleaved, for nAPI channels; gives the samples a channel. A lost
  // packet has no `dec`. `first` begins a packet.
  base::Result<int> decode(ecDec* dec, const Packet& packet, int nAPI, bool first,
                           std::span<int16_t> out);

 private:
  base::Err begin(const Packet& packet);
  void readFlags(ecDec& dec, int nInternal);
  void msToLR(int16_t* x1, int16_t* x2, const int32_t* predQ13, int frameLength);

  silkChannel ch_[2];
  // Of the frame before: the weights that predict the side from the mid, and the last two samples.
  struct Stereo {
    int16_t predPrevQ13[2] = {}, sMid[2] = {}, sSide[2] = {};
  } stereo_;
  int nChannelsAPI_ = 0, nChannelsInternal_ = 0;  // of the call before
  bool prevDecodeOnlyMiddle_ = false;
  const int apiRate_;
};

}  // namespace zoruduzo::opus
