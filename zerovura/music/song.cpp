// A song's stream has a fixed length, since most songs would play for ever. Players only go
// forward, so seeking back starts another one.

#include "zerovura/music/song.h"

#include <algorithm>

namespace zerovura::music {
namespace {

using zoruduzo::format::EndOfFile;
using zoruduzo::format::ReadResult;

class SongStream : public Stream {
 public:
  SongStream(zoruduzo::format::Info info, std::function<std::unique_ptr<Renderer>()> start)
      : info_(std::move(info)), start_(std::move(start)), renderer_(start_()) {}

  zoruduzo::format::Info info() override { return info_; }

  ReadResult Read(std::span<float> samples) override {
    int64_t wanted = std::ssize(samples) / 2;
    if (endless()) {
      if (ended_) wanted = 0;
    } else {
      wanted = std::min(wanted, info_.Frames - at_);
    }
    if (wanted <= 0) return {0, EndOfFile};

    samples = samples.first(wanted * 2);
    int64_t frames = renderer_->Render(samples);
    if (frames <= 0) {
      if (endless()) {
        ended_ = true;
        return {0, EndOfFile};
      }
      std::ranges::fill(samples, 0.f);
      frames = wanted;
    }
    for (float& sample : samples.first(frames * 2))
      sample = sample != sample ? 0 : std::clamp(sample, -1.f, 1.f);
    at_ += frames;
    return {frames, {}};
  }

  Err SeekFrame(int64_t frame) override {
    if (frame < 0 || (!endless() && frame > info_.Frames))
      return Err("seeking past the end of the song");
    if (frame < at_ || ended_) {
      renderer_ = start_();
      at_ = 0;
      ended_ = false;
    }
    if (auto* skipper = dynamic_cast<Skipper*>(renderer_.get())) {
      if (at_ < frame) skipper->Skip(frame - at_);
      at_ = frame;
      return {};
    }
    scratch_.resize(4096 * 2);
    while (at_ < frame) {
      const int64_t wanted = std::min<int64_t>(frame - at_, 4096);
      const int64_t frames = renderer_->Render(std::span(scratch_).first(wanted * 2));
      at_ = frames > 0 ? at_ + frames : frame;
    }
    return {};
  }

 private:
  bool endless() const { return info_.Frames < 0; }

  const zoruduzo::format::Info info_;
  const std::function<std::unique_ptr<Renderer>()> start_;
  std::unique_ptr<Renderer> renderer_;
  int64_t at_ = 0;
  bool ended_ = false;
  std::vector<float> scratch_;
};

}  // namespace

int64_t Blocks::Render(std::span<float> samples) {
  size_t made = 0;
  while (made < samples.size()) {
    if (rest_.empty()) rest_ = next_();
    if (rest_.empty()) break;
    const size_t n = std::min(rest_.size(), samples.size() - made);
    std::copy_n(rest_.begin(), n, samples.begin() + made);
    rest_ = rest_.subspan(n);
    made += n;
  }
  return int64_t(made / 2);
}

std::unique_ptr<Stream> NewStream(int64_t rate, int64_t frames, std::string codec,
                                  std::function<std::unique_ptr<Renderer>()> start) {
  return std::make_unique<SongStream>(
      zoruduzo::format::Info{
          .SampleRate = rate, .Channels = 2, .Frames = frames, .Codec = std::move(codec)},
      std::move(start));
}

}  // namespace zerovura::music
