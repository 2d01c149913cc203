// Opus files as streams: 48000 frames a second, one or two channels.
#pragma once

#include "zoruduzo/format/format.h"
#include "zoruduzo/opus/decoder.h"
#include "zoruduzo/opus/head.h"

namespace zoruduzo::opus {

format::Result<std::unique_ptr<format::Stream>> Decode(std::shared_ptr<format::ByteSource> source);

class Reader : public format::Stream {
 public:
  static format::Result<std::unique_ptr<format::Stream>> New(Links links);  // not for family 1

  format::Info info() override { return info_; }
  format::ReadResult Read(std::span<float> samples) override;
  format::Err SeekFrame(int64_t frame) override;

 private:
  // One stream of the file. Positions within it count from its first decoded sample.
  struct Part {
    int64_t preSkip = 0;
    ogg::Stream packets;
    ogg::Timeline starts;  // of the packets
    int64_t total = 0;     // samples that are heard
    int64_t offset = 0;    // of these, in all parts before
    float gain = 1;
  };
  Reader() = default;
  static format::Result<Part> measure(Link link);
  void startPart(size_t part, int64_t at);
  format::Err fill();

  std::deque<Part> parts_;
  format::Info info_;
  std::unique_ptr<Decoder> decoder_;
  size_t part_ = 0, packet_ = 0;  // the next packet
  int64_t at_ = 0;                // where it begins
  int64_t want_ = 0;              // where to begin handing out
  std::vector<float> buf_;        // 120 ms
  std::span<const float> pending_;
  format::Err err_;  // stays until a seek
};

}  // namespace zoruduzo::opus
