// Where a source is and how loud decides its gain for each speaker. That is worked out once
// for every 64 frames; from one such step to the next the gains change in a straight line.

#include "zoruduzo/spatial/mixer.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace zoruduzo::spatial {
namespace {

constexpr double kGlide = 0.020;  // seconds
constexpr int64_t kStep = 64;     // frames

float between(float a, float b, double part) { return a + float(part) * (b - a); }

// The shorter way round.
Position between(const Position& a, const Position& b, double part) {
  auto distance = [](const Position& p) { return p.Distance > 0 ? p.Distance : 1; };
  return {wrap(a.Azimuth + wrap(b.Azimuth - a.Azimuth) * part),
          a.Elevation + (b.Elevation - a.Elevation) * part,
          distance(a) + (distance(b) - distance(a)) * part};
}

}  // namespace

template <class T>
T Glide<T>::at(int64_t time) const {
  if (time >= end) return to;
  if (time <= begin) return from;
  return between(from, to, double(time - begin) / double(end - begin));
}

template struct Glide<float>;  // for other renderers
template struct Glide<Position>;

template <class T>
void Mixer::glide(Glide<T>& value, const T& to) const {
  value = {value.at(time_), to, time_, time_ + std::llround(kGlide * double(rate_))};
}

void Source::SetLevel(float gain) {
  std::lock_guard lock(mixer_->mu_);
  mixer_->glide(level_, gain > 0 ? gain : 0);  // also for what is no number
}

void Source::SetPosition(const Position& place) {
  std::lock_guard lock(mixer_->mu_);
  mixer_->glide(place_, place);
}

Mixer::Mixer(int64_t rate, const Layout& in, const Layout& out, std::vector<Position> at)
    : rate_(rate),
      out_(out),
      panner_(out, at.size() == out.size() ? at : Positions(out)),
      target_(out.size()) {
  const std::vector<Position> places = Positions(in);
  std::vector<float> loudest(out.size());  // each speaker, when all sources play
  for (size_t i = 0; i < in.size(); i++) {
    Source source(*this, places[i], in[i] == LFE);
    gains(source, places[i], target_);
    for (size_t o = 0; o < out.size(); o++) loudest[o] += target_[o];
    source.gains_ = target_;
    sources_.push_back(std::move(source));
  }

  auto has = [&](Speaker s) { return std::ranges::count(out, s) > 0; };
  if (in == Layout{FrontCenter} && !has(FrontCenter) && has(FrontLeft) && has(FrontRight))
    scale_ = std::numbers::sqrt2_v<float>;  // one channel alone is as loud on both
  else
    for (float sum : loudest) scale_ = std::min(scale_, 1 / sum);
  for (Source& source : sources_)
    for (float& gain : source.gains_) gain *= scale_;
}

std::vector<Source*> Mixer::Sources() {
  std::vector<Source*> all;
  for (Source& source : sources_) all.push_back(&source);
  return all;
}

void Mixer::SetLFE(float gain) {
  std::lock_guard lock(mu_);
  lfe_ = gain;
}

// What each speaker plays of a source that is somewhere, at level 1.
void Mixer::gains(const Source& source, const Position& place, std::span<float> gains) const {
  const auto woofer = std::ranges::find(out_.rbegin(), out_.rend(), LFE);
  if (!source.lfe_) {
    panner_.pan(place, gains);
  } else if (woofer != out_.rend()) {
    std::ranges::fill(gains, 0.f);
    gains[out_.rend() - woofer - 1] = 1;
  } else {
    panner_.pan({}, gains);
    for (float& gain : gains) gain *= std::max(lfe_, 0.f);
  }
  for (float& gain : gains) gain *= scale_;
}

void Mixer::Process(std::span<const float> in, std::span<float> out) {
  std::lock_guard lock(mu_);
  std::ranges::fill(out, 0.f);
  if (sources_.empty() || out_.empty()) return;
  const int64_t frames = in.size() / sources_.size();
  for (int64_t done = 0; done < frames;) {
    const int64_t n = std::min(kStep, frames - done);
    time_ += n;
    for (size_t s = 0; s < sources_.size(); s++)
      step(sources_[s], in.subspan(done * sources_.size() + s),
           out.subspan(done * out_.size(), n * out_.size()));
    done += n;
  }
}

// Adds a source's next frames, one in every sources_.size() samples of `in`, to `out`.
void Mixer::step(Source& source, std::span<const float> in, std::span<float> out) {
  const size_t outputs = out_.size(), frames = out.size() / outputs;
  gains(source, source.place_.at(time_), target_);
  const float level = source.level_.at(time_);
  for (size_t o = 0; o < outputs; o++) {
    const float end = target_[o] * level, begin = std::exchange(source.gains_[o], end);
    const float change = (end - begin) / float(frames);
    if (begin == 0 && end == 0) continue;
    for (size_t i = 0; i < frames; i++)
      out[i * outputs + o] += (begin + change * float(i + 1)) * in[i * sources_.size()];
  }
}

}  // namespace zoruduzo::spatial
