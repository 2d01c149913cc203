// A sound reaches each ear through a filter that depends on where it comes from. Filters of
// some hundred taps are applied block by block: a block's spectrum times that of the filter is
// the spectrum of the result, which is twice as long and overlaps the next block's. So what
// comes out is one block late. The echo of a room is many blocks long; each of them is a filter
// for the sound of as many blocks ago.
//
// There is a filter for each of a thousand directions, and a source takes the nearest. When it
// gets another one, the difference between the two filters fades in over a block. That holds for
// the rest of the block before, too, which is already in the overlap with the old filter.
//
// A sound that fades away for ever would end in numbers so small that processors take a hundred
// times as long for them. So a block that nobody could hear counts as silence, which costs
// nothing. And a sample that is no sound at all must not spoil the blocks around it.

#include "zoruduzo/spatial/binaural.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zoruduzo::spatial {
namespace {

constexpr float kSilence = 1e-12f, kMost = 1e9f;

// In a straight line to the new value, which the last of n frames has.
float ramp(float from, float to, size_t k, size_t n) {
  return from + float(k + 1) * ((to - from) / float(n));
}

}  // namespace

base::Result<std::unique_ptr<Binaural>> Binaural::New(int64_t rate, const Layout& in, bool room) {
  auto set = loadSet(rate);
  if (!set) return set.err();
  return std::unique_ptr<Binaural>(new Binaural(rate, in, room, *set));
}

Binaural::Binaural(int64_t rate, const Layout& in, bool room, std::shared_ptr<const Filters> set)
    : mixer_(rate, in, DefaultLayout(2)),
      set_(std::move(set)),
      n_(size_t(set_->n)),
      fft_(fft::Fft<float>::of(2 * n_)),
      voices_(in.size()),
      echoes_(room ? set_->rooms.size() : 0),
      out_(n_),
      overlap_(n_),
      samples_(n_),
      lfe_(n_),
      rooms_(echoes_.size()),
      time_(2 * n_),
      moving_(2 * n_) {
  const size_t size = 2 * Half(n_);
  for (Voice& voice : voices_) {
    voice.in.resize(n_);
    voice.before.reserve(size);
  }
  for (Echo& echo : echoes_) {
    echo.in.resize(n_);
    echo.blocks.resize(set_->parts);
    for (Spectrum& block : echo.blocks) block.reserve(size);
  }
  for (Ears* ears : {&sum_, &change_, &tail_}) ears->fill(Spectrum(size));
  difference_.resize(size);
}

void Binaural::Process(std::span<const float> in, std::span<float> out) {
  const size_t sources = voices_.size();
  if (!sources) std::ranges::fill(out, 0.f);
  const size_t frames = sources ? in.size() / sources : 0;
  for (size_t done = 0; done < frames;) {
    const size_t count = std::min(frames - done, n_ - filled_);
    for (size_t s = 0; s < sources; s++)
      for (size_t i = 0; i < count; i++) {
        const float sample = in[(done + i) * sources + s];
        voices_[s].in[filled_ + i] = std::abs(sample) < kMost ? sample : 0;
      }
    for (size_t i = 0; i < count; i++) {
      out[2 * (done + i)] = out_[filled_ + i].real();
      out[2 * (done + i) + 1] = out_[filled_ + i].imag();
    }
    done += count;
    filled_ += count;
    if (filled_ == n_) {
      block();
      filled_ = 0;
    }
  }
}

void Binaural::block() {
  look();
  for (Spectrum& ear : sum_) std::ranges::fill(ear, 0.f);
  std::ranges::fill(lfe_, 0.f);
  moved_ = false;
  for (Voice& voice : voices_) play(voice);
  if (!echoes_.empty()) reverberate();

  sound(sum_, time_);
  if (moved_) move();
  for (size_t k = 0; k < n_; k++) {
    out_[k] = time_[k] + overlap_[k] + std::complex(lfe_[k], lfe_[k]);
    overlap_[k] = time_[k + n_];
  }
}

// Takes over where the sources are, and moves their clock on.
void Binaural::look() {
  std::lock_guard lock(mixer_.mu_);
  const int64_t begin = mixer_.time_, end = mixer_.time_ += set_->n;
  scale_ = mixer_.scale_;
  lfegain_ = std::max(mixer_.lfe_, 0.f);
  for (size_t i = 0; i < voices_.size(); i++) {
    const Source& source = mixer_.sources_[i];
    Voice& voice = voices_[i];
    voice.lfe = source.lfe_;
    voice.place = source.place_.at(end);
    voice.level = {source.level_.at(begin), source.level_.at(end)};
    voice.near = {distGain(source.place_.at(begin)), distGain(voice.place)};
  }
}

void Binaural::play(Voice& voice) {
  const auto [from, to] = voice.level;
  for (size_t k = 0; k < n_; k++) samples_[k] = ramp(from, to, k, n_) * scale_ * voice.in[k];
  if (voice.lfe) {  // from everywhere
    for (size_t k = 0; k < n_; k++) lfe_[k] += samples_[k] * lfegain_ * 0.70710677f;
    return;
  }
  if (!echoes_.empty()) send(voice);
  if (const auto [from, to] = voice.near; from != 1 || to != 1)
    for (size_t k = 0; k < n_; k++) samples_[k] *= ramp(from, to, k, n_);

  transform(samples_, spectrum_);
  const int direction = set_->nearest(voice.place);
  const int old = std::exchange(voice.direction, direction);
  const auto& filters = set_->directions[old < 0 ? direction : old].ears;
  for (size_t e = 0; e < 2; e++) mulAdd(sum_[e], spectrum_, filters[e]);
  if (old >= 0 && direction != old) {
    if (!std::exchange(moved_, true))
      for (Ears* ears : {&change_, &tail_})
        for (Spectrum& ear : *ears) std::ranges::fill(ear, 0.f);
    for (size_t e = 0; e < 2; e++) {
      std::ranges::transform(set_->directions[direction].ears[e], filters[e], difference_.begin(),
                             std::minus());
      mulAdd(change_[e], spectrum_, difference_);
      mulAdd(tail_[e], voice.before, difference_);
    }
  }
  std::swap(voice.before, spectrum_);
}

// Rooms get the sound as loud as it is at distance 1: how much of it they give back tells how
// far away it is.
void Binaural::send(Voice& voice) {
  set_->roomGains(voice.place.Azimuth, rooms_);
  if (voice.rooms.empty()) voice.rooms = rooms_;
  for (size_t r = 0; r < rooms_.size(); r++) {
    const float from = std::exchange(voice.rooms[r], rooms_[r]), to = rooms_[r];
    if (from == 0 && to == 0) continue;
    for (size_t k = 0; k < n_; k++) echoes_[r].in[k] += ramp(from, to, k, n_) * samples_[k];
  }
}

void Binaural::reverberate() {
  const size_t parts = set_->parts;
  newest_ = (newest_ + parts - 1) % parts;
  for (size_t r = 0; r < echoes_.size(); r++) {
    Echo& echo = echoes_[r];
    transform(echo.in, echo.blocks[newest_]);
    std::ranges::fill(echo.in, 0.f);
    for (size_t q = 0; q < parts; q++)
      for (size_t e = 0; e < 2; e++)
        mulAdd(sum_[e], echo.blocks[(newest_ + q) % parts], set_->rooms[r].ears[e][q]);
  }
}

// Fades to the new filters of all sources that have them.
void Binaural::move() {
  sound(change_, moving_);
  for (size_t k = 0; k < 2 * n_; k++) time_[k] += ramp(0, 1, std::min(k, n_ - 1), n_) * moving_[k];
  sound(tail_, moving_);
  for (size_t k = 0; k < n_; k++) time_[k] += ramp(0, 1, k, n_) * moving_[k + n_];
}

// The spectrum of a block and as much silence after it.
void Binaural::transform(std::span<const float> in, Spectrum& out) {
  out.clear();
  if (std::ranges::none_of(in, [](float s) { return std::abs(s) > kSilence; })) return;
  std::ranges::copy(in, moving_.begin());
  std::fill(moving_.begin() + n_, moving_.end(), 0);
  fft_.forward(moving_, moving_);
  out.resize(2 * Half(n_));
  for (size_t k = 0; k <= n_; k++) {
    out[k] = moving_[k].real();
    out[Half(n_) + k] = moving_[k].imag();
  }
}

// Both at once: left + i right is a complex sound, and the spectra of real sounds mirror
// themselves.
void Binaural::sound(const Ears& ears, Stereo& out) {
  const float scale = 1 / float(2 * n_);
  const auto& [left, right] = ears;
  for (size_t k = 0; k <= n_; k++) {
    const float lr = left[k] * scale, li = left[Half(n_) + k] * scale;
    const float rr = right[k] * scale, ri = right[Half(n_) + k] * scale;
    if (k) out[2 * n_ - k] = {lr + ri, rr - li};
    out[k] = {lr - ri, li + rr};
  }
  fft_.inverse(out, out);
}

}  // namespace zoruduzo::spatial
