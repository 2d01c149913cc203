// Sound at 48 kHz to Opus packets of one length, all in one mode.
//
//   auto encoder = newEncoder(2, 96000, Mode::CELT);
//   base::Result<std::vector<uint8_t>> packet = (*encoder)->Encode(pcm);
//
// Used by one task at a time. Packets are made in order; a decoder gives their sound Delay()
// samples later.
#pragma once

#include <memory>
#include <optional>

#include "zoruduzo/opus/celt/encoder.h"
#include "zoruduzo/opus/packet.h"
#include "zoruduzo/opus/silk/encoder.h"

namespace zoruduzo::opus {

class Encoder {
 public:
  // 20 ms at first. SILK has 10, 20, 40 and 60, the hybrid mode 10 and 20, CELT 5, 10 and 20. To be
  // called before the first packet.
  base::Err SetPacketMS(int ms);
  // Packets as long as their sound needs, and the bit rate on average. Only CELT does that.
  void SetVBR(bool on);

  int Delay() const;  // samples, like PacketSamples
  int PacketSamples() const { return packetMS_ * 48; }

  // PacketSamples() interleaved frames.
  base::Result<std::vector<uint8_t>> Encode(std::span<const float> pcm);

  // The range coder's state after the last packet. A decoder that has read it comes to the same.
  uint32_t finalRange() const { return celt_ ? celt_->rng() : silk_->finalRange(); }

 private:
  friend base::Result<std::unique_ptr<Encoder>> newEncoder(int channels, int64_t bitrate,
                                                           Mode mode);
  Encoder(int channels, int bitrate, Mode mode);

  void setup();
  uint8_t toc() const;
  std::span<const float> holdBack(std::span<const float> pcm);
  base::Result<std::vector<uint8_t>> encodeHybrid(std::span<const float> pcm,
                                                  std::span<const float> celtIn);

  const int channels_, bitrate_;
  const Mode mode_;
  const int silkKHz_;  // the rate inside SILK
  int packetMS_ = 0;
  int stream_ = 0;  // channels that are coded
  int bytes_ = 0;   // of a packet behind its first one
  bool vbr_ = false;
  std::optional<celtEncoder> celt_;
  std::optional<silkEncoder> silk_;
  analysisState analysis_;
  std::vector<float> celtPending_, celtIn_;  // what CELT gets later than SILK
};

// 1 or 2 channels, 6000 to 510000 bits a second.
base::Result<std::unique_ptr<Encoder>> newEncoder(int channels, int64_t bitrate, Mode mode);

// The part of a hybrid packet's rate that goes to SILK, with `swb` for a packet without the highest
// bands.
int computeSilkRateForHybrid(int rate, bool swb, bool frame20, int channels);

}  // namespace zoruduzo::opus
