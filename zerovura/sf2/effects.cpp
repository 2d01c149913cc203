// The room is eight echoes side by side, of lengths that have no common measure, and then four
// all-pass filters, which make them so dense that no single one is heard. The other ear has lines
// that are a little longer. The chorus is the sound itself a moment ago, which comes and goes in
// pitch because the moment does in length.

#include "zerovura/sf2/effects.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <utility>

namespace zerovura::sf2 {
namespace {

constexpr int combTuning[8] = {1116, 1188, 1277, 1356, 1422, 1491, 1557, 1617};
constexpr int allpassTuning[4] = {556, 441, 341, 225};  // frames at 44100 Hz
constexpr int stereoSpread = 23;
constexpr float kFeedback = 0.756f, kGain = 0.015f, wet1 = 1.35f, wet2 = 0.45f;

// Runs f on each delayed sample, which it may change, along with the sample of its index.
template <class Line, class F>
void run(Line& line, F f) {
  for (size_t n = 0; n < kBlock;) {
    const size_t end = std::min<size_t>(kBlock, n + line.buf.size() - line.i);
    for (; n < end; n++) f(line.buf[line.i++], n);
    if (line.i == line.buf.size()) line.i = 0;
  }
}

}  // namespace

bool Silence::lasts(const Block& in) {
  const bool silent = std::ranges::all_of(in, [](float x) { return x == 0; });
  now_ = silent ? std::min(now_ + kBlock, frames_) : 0;
  return now_ == frames_;
}

Reverb::Reverb(int64_t rate) : silence_(5 * rate) {
  auto resize = [&](Line& line, int frames) {
    line.buf.resize(std::max<int64_t>(int64_t(frames * double(rate) / 44100), 1));
  };
  for (size_t i = 0; i < std::size(combTuning); i++) {
    resize(left_.combs[i], combTuning[i]);
    resize(right_.combs[i], combTuning[i] + stereoSpread);
  }
  for (size_t i = 0; i < std::size(allpassTuning); i++) {
    resize(left_.allpasses[i], allpassTuning[i]);
    resize(right_.allpasses[i], allpassTuning[i] + stereoSpread);
  }
}

void Reverb::Side::clear() {
  for (Line& line : combs) std::ranges::fill(line.buf, 0.f);
  for (Line& line : allpasses) std::ranges::fill(line.buf, 0.f);
}

void Reverb::Side::process(const Block& in, Block& out) {
  for (Line& comb : combs)
    run(comb, [&](float& delayed, size_t n) {
      out[n] += delayed;
      delayed = kFeedback * delayed + kGain * in[n];
    });
  for (Line& allpass : allpasses)
    run(allpass, [&](float& delayed, size_t n) {
      const float b = delayed;
      delayed = 0.5f * b + out[n];
      out[n] = b - out[n];
    });
}

void Reverb::process(const Block& in, Block& l, Block& r) {
  if (silence_.lasts(in)) {
    // What is left in the lines, at -300 dB, would never end; and numbers so small are slow.
    if (std::exchange(sounds_, false))
      for (Side* side : {&left_, &right_}) side->clear();
    return;
  }
  sounds_ = true;
  Block left{}, right{};
  left_.process(in, left);
  right_.process(in, right);
  for (int n = 0; n < kBlock; n++) {
    l[n] += wet1 * left[n] + wet2 * right[n];
    r[n] += wet1 * right[n] + wet2 * left[n];
  }
}

Chorus::Chorus(int64_t rate)
    : buf_(size_t(0.02 * double(rate)) + 4),
      rate_(double(rate)),
      silence_(std::ssize(buf_) + kBlock) {}

// Three taps run through the last 12 to 20 ms, a third of a circle apart. Within a block,
// each sample turns the circle a little further.
void Chorus::process(const Block& in, Block& l, Block& r) {
  if (silence_.lasts(in)) {
    i_ = (i_ + kBlock) % buf_.size();
    return sweep();
  }
  constexpr double kCircle = 2 * std::numbers::pi;
  constexpr double kTaps[3][2] = {
      {1, 0}, {-0.5, std::numbers::sqrt3 / 2}, {-0.5, -std::numbers::sqrt3 / 2}};
  const std::complex<double> turn = std::polar(1., kCircle * 0.3 / rate_);
  std::complex<double> circle = std::polar(1., kCircle * phase_);
  for (int n = 0; n < kBlock; n++) {
    buf_[i_] = in[n];
    float taps[3];
    for (int k = 0; k < 3; k++) {
      const double height = circle.imag() * kTaps[k][0] + circle.real() * kTaps[k][1];
      double at = double(i_) - (0.012 + 0.004 * (height + 1)) * rate_;
      if (at < 0) at += double(buf_.size());
      const size_t j = std::min(size_t(at), buf_.size() - 1);  // the sum may have been rounded up
      const auto part = float(at - double(j));
      const size_t next = j + 1 < buf_.size() ? j + 1 : 0;
      taps[k] = (1 - part) * buf_[j] + part * buf_[next];
    }
    l[n] += (taps[0] + 0.7f * taps[2]) * (2 / 3.f);
    r[n] += (taps[1] + 0.7f * taps[2]) * (2 / 3.f);
    if (++i_ == buf_.size()) i_ = 0;
    circle = {circle.real() * turn.real() - circle.imag() * turn.imag(),
              circle.real() * turn.imag() + circle.imag() * turn.real()};
  }
  sweep();
}

void Chorus::sweep() {
  phase_ += 0.3 * kBlock / rate_;
  phase_ -= std::floor(phase_);
}

}  // namespace zerovura::sf2
