// The packets of one Opus stream to samples.
//
//   auto decoder = NewDecoderRate(2, 48000);
//   base::Result<int> frames = (*decoder)->Decode(packet, pcm);
//
// Used by one task at a time. Packets come in order; a lost one is an empty one.
#pragma once

#include <memory>

#include "zoruduzo/opus/celt/decoder.h"
#include "zoruduzo/opus/packet.h"
#include "zoruduzo/opus/silk/decoder.h"

namespace zoruduzo::opus {

inline constexpr base::ErrorValue errOutputSize{
    "opus: the output buffer is too small for the packet"};

class Decoder {
 public:
  int Rate() const { return rate_; }
  int Channels() const { return channels_; }
  void Reset();

  // Both give samples a channel; pcm takes them interleaved, with 1.0 as full scale and no limit.
  // 120 ms are enough for any packet. After an error nothing counts.
  base::Result<int> Decode(std::span<const uint8_t> packet, std::span<float> pcm);
  // Fills all of pcm: 2.5, 5, 10 ms, or a multiple of 20.
  base::Result<int> DecodeLost(std::span<float> pcm);

  // The range coder's state after the last frame, as its encoder had it.
  uint32_t finalRange() const { return finalRange_; }

 private:
  friend base::Result<std::unique_ptr<Decoder>> NewDecoderRate(int channels, int rate);
  Decoder(int channels, int rate);

  // A CELT frame of 5 ms beside the main one, where the mode changes.
  struct Redundant {
    std::span<const uint8_t> data;  // none: empty
    bool first = false;             // from CELT to SILK: it stands for the beginning
    uint32_t rng = 0;
    float pcm[2 * 240];
  };

  base::Result<int> frame(std::span<const uint8_t> data, std::span<float> pcm);
  base::Err lost(std::span<float> pcm);
  base::Err silk(ecDec* dec, const silkDecoder::Packet& packet, int n);
  void addSilk(std::span<float> pcm) const;
  void findRedundant(ecDec& dec, Redundant& extra) const;
  base::Err decodeRedundant(Redundant& extra);
  void setBands(int start);
  void fade(const float* from, const float* to, float* out) const;

  const int channels_, rate_, ds_;
  celtDecoder celt_;
  silkDecoder silk_;
  int16_t silkOut_[2 * 2880];  // 60 ms
  Mode prevMode_ = Mode::SILK, mode_ = Mode::SILK;
  Bandwidth bandwidth_ = Bandwidth::narrowband;
  bool havePrev_ = false;        // since the last reset
  bool prevRedundancy_ = false;  // the last frame ended with a redundant one
  int frameSize_, streamChannels_;
  uint32_t finalRange_ = 0;
};

// 1 or 2 channels, whatever packets have; 8000, 12000, 16000, 24000 or 48000 Hz.
base::Result<std::unique_ptr<Decoder>> NewDecoderRate(int channels, int rate);

}  // namespace zoruduzo::opus
