// While the source has the format that is wanted, its frames go straight through. From the
// first change on they are mixed to the wanted channels, then resampled. The resampler is told of a
// new rate, not made anew: it continues across the seam, where two that know nothing of each other
// would leave a step.

#include "zoruduzo/format/steady.h"

#include <algorithm>

#include "zoruduzo/internal/chmix/chmix.h"

namespace zoruduzo::format {
namespace {

// Resampling between rates that lie farther apart would take any amount of memory.
constexpr int64_t kFarthest = 500;
constexpr int64_t kFrames = 4096;  // read at a time, at most

bool apart(int64_t a, int64_t b) { return a / kFarthest > b || b / kFarthest > a; }

Err norate() { return Err("the audio changes to no sample rate or channels"); }

// The format for a source of several parts.
Info common(const Info& first, const std::vector<Info>& parts, int64_t maxchannels,
            std::span<const int64_t> rates) {
  Info all = first;
  for (const Info& part : parts) {
    all.SampleRate = std::max(all.SampleRate, part.SampleRate);
    all.Channels = std::max(all.Channels, part.Channels);
    all.Bits = std::max(all.Bits, part.Bits);
  }
  if (maxchannels > 0) all.Channels = std::max(std::min(all.Channels, maxchannels), first.Channels);
  if (!rates.empty()) {
    int64_t best = first.SampleRate;
    for (int64_t rate : rates)
      if (rate <= all.SampleRate) best = std::max(best, rate);
    all.SampleRate = best;
  }

  __int128 frames = 0;
  for (const Info& part : parts) {
    if (part.Frames < 0 || part.SampleRate <= 0) frames = -1;
    if (frames < 0) break;
    frames += (__int128(part.Frames) * all.SampleRate + part.SampleRate / 2) / part.SampleRate;
  }
  all.Frames = frames > INT64_MAX ? -1 : int64_t(frames);
  return all;
}

}  // namespace

Steady::Steady(Stream& source, int64_t maxchannels, std::span<const int64_t> rates)
    : source_(source), info_(source.info()), channels_(info_.Channels), rate_(info_.SampleRate) {
  if (auto* parted = dynamic_cast<Parted*>(&source))
    if (const std::vector<Info> parts = parted->Parts(); parts.size() > 1)
      info_ = common(info_, parts, maxchannels, rates);
  if (channels_ <= 0 || rate_ <= 0 || apart(rate_, info_.SampleRate))
    end_ = norate();
  else if (rate_ != info_.SampleRate)
    resampler_.emplace(info_.Channels, rate_, info_.SampleRate);
}

ReadResult Steady::Read(std::span<float> samples) {
  const size_t channels = std::max<int64_t>(info_.Channels, 1);
  while (given_ == out_.size() && !end_) {
    if (resampler_ || channels_ != info_.Channels) {
      fill();
      continue;
    }
    ReadResult read = ReadSome(source_, samples);
    if (!is(read.err, ErrChanged)) return read;
    end_ = change();
  }
  const size_t n = std::min(out_.size() - given_, samples.size() / channels * channels);
  if (n == 0) return {0, given_ == out_.size() ? end_ : Err()};
  std::copy_n(out_.begin() + given_, n, samples.begin());
  given_ += n;
  return {int64_t(n / channels), {}};
}

void Steady::fill() {
  out_.clear();
  given_ = 0;
  // Few where each becomes many.
  const int64_t want = std::clamp<int64_t>(4 * kFrames * rate_ / info_.SampleRate, 1, kFrames);
  buf_.resize(want * channels_);
  auto [frames, err] = ReadSome(source_, buf_);
  if (is(err, ErrChanged)) {
    end_ = change();
    return;
  }
  end_ = err;
  auto mixed =
      chmix::Mix(std::span(buf_).first(frames * channels_), channels_, info_.Channels, mixed_);
  if (resampler_)
    resampler_->AppendProcess(out_, mixed, bool(end_));
  else
    out_.assign(mixed.begin(), mixed.end());
}

Err Steady::change() {
  const Info now = source_.info();
  if (now.Channels <= 0 || now.SampleRate <= 0 || apart(now.SampleRate, info_.SampleRate))
    return norate();
  if (now.SampleRate != rate_) {
    if (!resampler_) resampler_.emplace(info_.Channels, rate_, info_.SampleRate);
    auto [last, next] = resampler_->Change(now.SampleRate);
    out_.insert(out_.end(), last.begin(), last.end());
    resampler_ = std::move(next);
  }
  channels_ = now.Channels;
  rate_ = now.SampleRate;
  return {};
}

}  // namespace zoruduzo::format
