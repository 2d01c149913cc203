// Decodes AAC: Low Complexity, and Main without prediction, in frames of 1024 samples; with
// what High Efficiency AAC adds to them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/bits.h"
#include "base/error.h"
#include "zoruduzo/aac/channel.h"
#include "zoruduzo/aac/filterbank.h"
#include "zoruduzo/aac/sbr/sbr.h"

namespace zoruduzo::aac {

// Keeps what goes on from one access unit to the next, so they come in order. Used by one task
// at a time.
class Decoder {
 public:
  // The numbers of an AudioSpecificConfig or an ADTS header.
  static base::Result<Decoder> New(int objectType, int srIndex, int channelConfig);

  // A decoder for another place of the same stream. It keeps what the stream may tell only once:
  // the order of its channels, and how its high band and its stereo are coded. It has no history
  // of sound, so the first units sound as at a start, and expects no SBR.
  Decoder restarted() const;

  // The stream has SBR, even if its first units bring none.
  void expectHE() { he_ = true; }
  bool HE() const { return he_; }           // SBR has come, or is expected
  bool PS() const { return sbr_.hasPS(); }  // Parametric Stereo has come

  int Channels() const;          // by the configuration; 0: the stream tells them
  uint32_t ChannelMask() const;  // their speakers, as in WAVE files
  int FrameSize() const { return he_ ? 2048 : 1024; }
  int SampleRate() const;

  // Decodes one access unit. `samples` becomes FrameSize() interleaved frames, in the order of
  // WAVE, and the result is their number of channels.
  base::Result<int> Decode(std::span<const uint8_t> unit, std::vector<float>& samples);

 private:
  Decoder(int objectType, int srIndex, int channelConfig);
  base::Err readChannels(base::HighBitReader& r, int id);
  base::Err readFill(base::HighBitReader& r);
  void readPCE(base::HighBitReader& r);
  base::Result<int> finish(std::vector<float>& samples);
  Channel& add();

  Config cfg_;
  int chConfig_;
  bool he_ = false;
  uint32_t rnd_;                // of the noise generator
  std::vector<uint8_t> order_;  // speakers, as the stream tells them
  std::vector<ChState> states_;
  Sbr sbr_;

  // The current unit, in memory that is used again.
  std::vector<std::unique_ptr<Channel>> chans_;
  size_t count_ = 0;  // of chans_
  std::vector<Element> elems_;
  int sbrCount_ = 0;  // of elems_ that can have SBR
  std::vector<float> pcm_, wide_;
};

}  // namespace zoruduzo::aac
