// The stream of a FLAC file.
#pragma once

#include <set>

#include "zoruduzo/flac/frame.h"
#include "zoruduzo/format/window.h"

namespace zoruduzo::flac {

inline constexpr base::ErrorValue ErrChecksum{
    "the FLAC samples do not match the MD5 checksum in the file"};

format::Result<std::unique_ptr<format::Stream>> Decode(std::shared_ptr<format::ByteSource> source);

class Decoder : public format::Stream, public format::Parted {
 public:
  explicit Decoder(std::shared_ptr<format::ByteSource> source)
      : source_(std::move(source)), file_(source_) {}
  Err Open();  // first of all

  format::Info info() override { return info_; }
  format::ReadResult Read(std::span<float> samples) override;
  Err SeekFrame(int64_t sample) override;
  std::vector<format::Info> Parts() override;  // goes back to the start

  // What is wrong with the file without keeping it from playing.
  const std::vector<std::string>& warnings() const { return warn_; }

 private:
  struct Place {
    int64_t off = 0;
    FrameHeader header;
  };
  struct SeekPoint {
    int64_t sample = 0;
    int64_t offset = 0;  // of a frame: in the table from the first frame on
  };
  struct Restarts;

  // Opening, in this order.
  Err findFirst(int64_t off);
  format::Result<int64_t> metadata(int64_t pos);
  format::Result<std::span<const uint8_t>> read(int64_t off, int64_t n);
  Err parseBlock(int type, std::span<const uint8_t> body);
  void parseComments(std::span<const uint8_t> block);
  Err chooseFormat();
  void parseMask();
  void chooseNumbering();
  void measure();
  std::optional<int64_t> lastEnd();

  // Frames at any place.
  std::optional<Place> findFrame(format::Window& file, int64_t off, int64_t end) const;
  std::optional<FrameHeader> headerAt(int64_t off);
  format::Result<FrameHeader> decodeAt(int64_t off);
  bool probe(int64_t off);
  std::optional<Place> search(int64_t off, int64_t limit);
  int64_t sampleAt(const FrameHeader& h) const;
  int64_t step(const FrameHeader& h) const;

  // Reading and seeking.
  Err ready();
  Err frame();
  Err fail(Err err);
  SeekPoint locate(int64_t sample);
  std::optional<Place> frameNear(int64_t off, int64_t end);

  template <class... T>
  void warnf(fmt::format_string<T...> format, T&&... args) {
    const fmt::string_view text = format;
    if (warn_.size() < 32 && warned_.insert({text.data(), text.size()}).second)
      warn_.push_back(fmt::format(format, std::forward<T>(args)...));
  }

  std::shared_ptr<format::ByteSource> source_;
  format::Window file_;
  format::Info info_{.Codec = "flac"};
  StreamInfo si_;
  std::vector<SeekPoint> seek_;
  std::optional<std::string> mask_;  // the tag with the speakers
  int64_t first_ = 0;                // where the first frame lies
  int64_t base_ = 0;                 // the number of its first sample
  int64_t nominal_ = 0;              // samples a frame, where frames are numbered
  bool bySample_ = false;            // samples are numbered, although headers say frames
  std::vector<std::string> warn_;
  std::set<std::string_view> warned_;

  FrameDecoder decoder_;
  int64_t budget_ = 0;                         // what false frames may still cost
  int64_t longest_ = 1 << 14;                  // bytes that most frames fit in
  int64_t pos_ = 0;                            // of the next frame
  int64_t rate_ = 0, channels_ = 0, bps_ = 0;  // of the frame decoded last
  int64_t block_ = 0, outPos_ = 0;             // its samples, and how many were given out
  std::optional<MD5> md5_;                     // while the samples can still be checked
  std::vector<uint8_t> scratch_;
  Err err_;  // stays until a seek
};

}  // namespace zoruduzo::flac
