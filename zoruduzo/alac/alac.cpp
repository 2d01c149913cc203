// The track tells when each packet starts, so a seek is a search in its times, and the packet
// found is decoded whole. The sound may begin within a packet and end before the last one,
// where the file's edit says so.

#include "zoruduzo/alac/alac.h"

#include <algorithm>

#include "base/text.h"
#include "zoruduzo/alac/decoder.h"

namespace zoruduzo::alac {
namespace {

using base::Err;
using base::Result;
using namespace format;

// For each number of channels: which of the decoder's plays where, in the order of WAVE.
constexpr int8_t kOrder[8][8] = {
    {0},
    {0, 1},
    {1, 2, 0},
    {1, 2, 0, 3},
    {1, 2, 0, 3, 4},
    {1, 2, 0, 5, 3, 4},
    {1, 2, 0, 6, 5, 3, 4},
    {3, 4, 0, 7, 5, 6, 1, 2},
};

class ALACStream : public Stream {
 public:
  ALACStream(std::shared_ptr<ByteSource> source, mp4::Track track, const Config& config)
      : source_(std::move(source)), track_(std::move(track)), decoder_(config) {
    // A time scale other than the rate would be a mistake: times count frames.
    const int64_t scale = std::max<int64_t>(track_.timescale, 1);
    skip_ = std::min(track_.skip(scale), track_.duration);
    const int64_t frames = std::min(track_.duration - skip_, track_.limit(scale));
    info_ = {.SampleRate = config.sampleRate,
             .Channels = config.numChannels,
             .Frames = frames,
             .Bits = config.bitDepth,
             .Codec = "alac"};
    const int depth = config.bitDepth == 20 ? 24 : config.bitDepth;
    scale_ = 1.0f / float(int64_t(1) << (depth - 1));
  }

  Info info() override { return info_; }

  ReadResult Read(std::span<float> samples) override {
    const int64_t channels = info_.Channels, want = std::ssize(samples) / channels;
    int64_t done = 0;
    while (done < want && at_ < info_.Frames) {
      const int64_t time = at_ + skip_;
      if (!covers(time)) {
        if (Err err = load(time)) return {done, done ? Err() : err};
        if (!covers(time)) break;  // the table of times has a gap
      }
      const int64_t from = time - start_;
      const int64_t n = std::min({want - done, frames_ - from, info_.Frames - at_});
      copy(from, n, &samples[done * channels]);
      done += n;
      at_ += n;
    }
    return {done, done || !want ? Err() : Err(EndOfFile)};
  }

  Err SeekFrame(int64_t frame) override {
    if (Err err = CheckSeek(frame, info_.Frames, "an ALAC file")) return err;
    at_ = frame;
    return {};
  }

 private:
  bool covers(int64_t time) const { return time >= start_ && time - start_ < frames_; }

  // Decodes the packet that plays at this time.
  Err load(int64_t time) {
    frames_ = 0;
    const auto after = std::ranges::upper_bound(track_.times, time);
    const size_t i = std::max<int64_t>(after - track_.times.begin() - 1, 0);
    if (Err err = mp4::ReadPacket(*source_, track_.packets[i], packet_)) return err;
    const Result<int64_t> frames = decoder_.Decode(packet_);
    if (!frames) return frames.err();
    start_ = track_.times[i];
    frames_ = *frames;
    return {};
  }

  void copy(int64_t from, int64_t n, float* out) const {
    const int64_t channels = info_.Channels;
    for (int64_t c = 0; c < channels; c++) {
      const int32_t* in = decoder_.samples(kOrder[channels - 1][c]) + from;
      for (int64_t i = 0; i < n; i++) out[i * channels + c] = float(in[i]) * scale_;
    }
  }

  std::shared_ptr<ByteSource> source_;
  mp4::Track track_;
  Decoder decoder_;
  Info info_;
  int64_t skip_ = 0;  // media time of the first frame that plays
  float scale_ = 0;
  int64_t at_ = 0;                  // the next frame
  int64_t start_ = 0, frames_ = 0;  // media time of the decoded packet, and its length
  std::vector<uint8_t> packet_;
};

}  // namespace

Result<std::unique_ptr<Stream>> Open(std::shared_ptr<ByteSource> source, mp4::Track track) {
  if (track.codec != "alac")
    return base::errorf("the MP4 audio track is {} coded, not ALAC", base::quote(track.codec));
  const Result<Config> config = parseCookie(track.config);
  if (!config) return config.err();
  if (track.packets.empty()) return Err("the ALAC track has no packets");
  return std::unique_ptr<Stream>(new ALACStream(std::move(source), std::move(track), *config));
}

}  // namespace zoruduzo::alac
