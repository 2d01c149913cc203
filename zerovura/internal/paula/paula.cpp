// A voice fetches words of two samples and counts them. Its output is a staircase: each edge
// falls between two frames, and its Blep makes a band-limited step of it. At high pitches a
// frame can pass several edges.

#include "zerovura/internal/paula/paula.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zerovura::paula {
namespace {

constexpr int8_t kSilence[2] = {};
constexpr int64_t kMostWords = 65536;

// What is not there plays as silence.
Block block(std::span<const int8_t> data, int64_t at, int64_t words) {
  // A start outside the data is replaced, but the length stays, so the silence lasts as long as
  // the block would have. A block that starts inside and runs past the end is left alone here;
  // fetch reads zeros there.
  if (at < 0 || at >= std::ssize(data)) data = kSilence, at = 0;
  return {data, at, words > 0 ? words : kMostWords};
}

// The filters' memory fades towards zero. Near it, processors compute slowly.
double faded(double x) { return std::abs(x) < 1e-30 ? 0 : x; }

}  // namespace

template <class Real>
void BasicVoice<Real>::fetch() {
  if (inword_ == 0) {
    // `words` still counts the word that has just been played. Start has filled playing_ itself,
    // so its first word must not be counted down: with 2 words, the third fetch of a word finds 0
    // and changes the block.
    if (!juststarted_ && --playing_.words <= 0) {
      playing_ = block;
      // Comes after the registers were copied, so the block that they named plays once before
      // then_ takes its turn.
      if (hasthen_) block = then_;
      hasthen_ = false;
    }
    juststarted_ = false;
    for (int8_t& sample : word_) {
      const bool inside = playing_.at < std::ssize(playing_.data);
      sample = inside ? playing_.data[playing_.at] : 0;
      playing_.at++;
    }
    inword_ = 2;
  }
  sample_ = float(word_[0]) * float(volume) / 8192;
  word_[0] = word_[1];
  inword_--;
  if (sample_ == blep_.last()) return;
  // The edge lies began_ / before_ frames back, measured at the speed of the sample that ended:
  // 0.1 at speed 0.4 is a quarter of a frame. Where that is not less than one frame, or there was
  // no speed yet, the value changes without a step.
  if (before_ > began_)
    blep_.Step(sample_, float(began_ / before_));
  else
    blep_.jump(sample_);
}

// The current sample ends, at phase_ samples before the next frame.
template <class Real>
void BasicVoice<Real>::edge() {
  began_ = phase_;
  before_ = now_;
  // A new period takes effect here and not earlier, so the sample that was playing keeps its speed
  // to its end.
  now_ = step_;
  due_ = true;
}

template <class Real>
void BasicVoice<Real>::render(std::span<float> left, std::span<float> right) {
  const float l = float(1 - Pan), r = float(Pan);
  for (size_t i = 0; i < left.size();) {
    if (due_) fetch();
    due_ = false;

    // The sample lasts until the phase reaches 1.
    const Real step = now_;
    Real phase = phase_;
    size_t end = i;
    // At least one frame is made, so the loop outside moves on. The phase is added up frame by
    // frame in Real, since a multiplication would round differently.
    do phase += step;
    while (++end < left.size() && phase < 1);

    const float sample = sample_;
    for (float rest : blep_.Next(end - i)) {
      left[i] += (sample + rest) * l;
      right[i++] += (sample + rest) * r;
    }
    for (; i < end; i++) {
      left[i] += sample * l;
      right[i] += sample * r;
    }

    // With a step of 2.5 from phase 0, one frame passes two edges. The first leaves 1.5 and is
    // fetched by the next turn, 0.6 frames back; the second leaves 0.5 and stays due until the
    // next frame is made. Registers written between two calls of Render therefore still count for
    // it.
    for (phase_ = phase; phase_ >= 1;) {
      if (due_) fetch();
      phase_ -= 1;
      edge();
    }
  }
}

template <class Real>
BasicPaula<Real>::BasicPaula(int64_t voices, int64_t rate, Model model)
    : Voices(voices), rate_(double(rate)), model_(model) {
  for (int64_t i = 0; i < voices; i++) Voices[i].Pan = i % 4 == 1 || i % 4 == 2;

  // Twice pi times the frequency at which each filter begins.
  constexpr double kLow = 27777.777777777774;
  const double high = model == Model::A1200 ? 33.42245989304813 : 32.21784417517486;
  // The share of the old output that is kept for one frame: at 44100 frames a second, about 0.53
  // here and 0.999 for high_.
  low_ = std::exp(-kLow / rate_);
  high_ = std::exp(-high / rate_);

  // A low pass of second order at about 3090 Hz. All is divided by a0, so that filter needs no
  // division, and a constant input passes unchanged.
  const double w = 2 * std::numbers::pi * 3090.5329041189802 / rate_;
  const double alpha = std::sin(w) / (2 * 0.6602252917735248), a0 = 1 + alpha;
  led_.a1 = -2 * std::cos(w) / a0;
  led_.a2 = (1 - alpha) / a0;
  led_.b0 = led_.b2 = (1 - std::cos(w)) / (2 * a0);
  led_.b1 = (1 - std::cos(w)) / a0;
}

template <class Real>
void BasicPaula<Real>::SetData(int64_t voice, std::span<const int8_t> data, int64_t at) {
  Voice& v = Voices[voice];
  v.block = block(data, at, v.block.words);
}

template <class Real>
void BasicPaula<Real>::SetLength(int64_t voice, int64_t words) {
  Voices[voice].block.words = words > 0 ? words : kMostWords;
}

template <class Real>
void BasicPaula<Real>::setstep(Voice& voice, double period) {
  voice.period = period;
  // Samples a frame: period 428 at 44100 gives 3546895 / 428 / 44100, about 0.188. edge copies it
  // into now_.
  voice.step_ = Real(kClock / rate_) / Real(period);
  if (voice.before_ == 0) voice.before_ = voice.now_;
}

template <class Real>
void BasicPaula<Real>::SetPeriod(int64_t voice, int64_t period) {
  // 0 is replaced before the minimum applies, so it is the longest period and not the shortest. In
  // SetPeriodF a 0 becomes MinPeriod.
  setstep(Voices[voice], double(period == 0 ? 65536 : std::max(period, MinPeriod)));
}

template <class Real>
void BasicPaula<Real>::SetPeriodF(int64_t voice, double period) {
  setstep(Voices[voice], std::max(period, double(MinPeriod)));
}

template <class Real>
void BasicPaula<Real>::SetVolume(int64_t voice, int64_t volume) {
  // 200 loses its top bit, becomes 72 and counts as 64; 128 becomes 0. It is heard from the next
  // sample on, when fetch multiplies by it.
  Voices[voice].volume = std::min<int64_t>(volume & 0x7F, 64);
}

template <class Real>
void BasicPaula<Real>::Start(int64_t voice) {
  Voice& v = Voices[voice];
  v.block = v.playing_ = block(v.block.data, v.block.at, v.block.words);
  v.hasthen_ = false;
  v.inword_ = 0;
  v.juststarted_ = true;
  // Has to run before the phase is cleared: the old phase and speed tell fetch whether to step or
  // to jump. It also copies step_, so a voice needs its period before Start; with a step of 0 the
  // phase would stand still.
  v.edge();
  v.phase_ = 0;
  v.active = true;
}

template <class Real>
void BasicPaula<Real>::Stop(int64_t voice) {
  Voices[voice].active = false;
}

template <class Real>
void BasicPaula<Real>::Then(int64_t voice, std::span<const int8_t> data, int64_t at,
                            int64_t words) {
  Voices[voice].then_ = block(data, at, words);
  Voices[voice].hasthen_ = true;
}

template <class Real>
void BasicPaula<Real>::filter(Side& side, std::span<float> samples) const {
  for (float& sample : samples) {
    double x = sample;
    if (model_ == Model::A500) x = side.low = faded((1 - low_) * x + low_ * side.low);
    if (LED) {
      const double y = led_.b0 * x + led_.b1 * side.x1 + led_.b2 * side.x2 - led_.a1 * side.y1 -
                       led_.a2 * side.y2;
      // The older value moves on before the newer one overwrites it.
      side.x2 = side.x1;
      side.x1 = x;
      side.y2 = side.y1;
      x = side.y1 = faded(y);
    }
    // side.high follows the slow part of the wave, and taking it away removes a constant offset.
    side.high = faded(high_ * side.high + (1 - high_) * x);
    sample = float(x - side.high);
  }
}

template <class Real>
void BasicPaula<Real>::Render(std::span<float> left, std::span<float> right) {
  std::ranges::fill(left, 0.f);
  std::ranges::fill(right, 0.f);
  for (Voice& voice : Voices)
    if (voice.active) voice.render(left, right);
  // Returns before the LED is looked at, so the switch does nothing in this model.
  if (model_ == Model::NoFilters) return;
  filter(sides_[0], left);
  filter(sides_[1], right);
}

// The members are defined in this source file, so another Real would need its own line here to
// link.
template class BasicPaula<double>;
template class BasicPaula<float>;

}  // namespace zerovura::paula
