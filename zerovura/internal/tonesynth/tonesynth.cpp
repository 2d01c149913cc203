// Each family of General MIDI's programs has its own mix of harmonics, and its own way to
// begin and to fade. The harmonics of a voice never leave their step, so one angle is enough:
// the others follow from its sine and cosine.

#include "zerovura/internal/tonesynth/tonesynth.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zerovura::tonesynth {
namespace {

constexpr size_t kMostVoices = 48;
constexpr int kDrums = 9;  // their channel
constexpr float kLevel = 0.18f;

struct Timbre {
  double partials[4] = {};
  double attack = 0, decay = 0, sustain = 0, release = 0;  // seconds, and a level
  double fade = 0;                                         // how fast that level falls
};

constexpr Timbre families[16] = {
    {{1, 0.5, 0.25, 0.1}, 0.002, 0.8, 0.3, 0.3, 0.5},  // piano
    {{1, 0.3, 0.4, 0.1}, 0.001, 0.3, 0.2, 0.4, 0.8},   // chromatic percussion
    {{1, 0.6, 0.5, 0.4}, 0.01, 0.05, 0.9, 0.08, 0},    // organ
    {{1, 0.5, 0.3, 0.15}, 0.002, 0.6, 0.2, 0.2, 0.6},  // guitar
    {{1, 0.4, 0.1, 0.05}, 0.005, 0.3, 0.5, 0.1, 0.3},  // bass
    {{1, 0.5, 0.35, 0.2}, 0.08, 0.2, 0.8, 0.3, 0},     // strings
    {{1, 0.45, 0.3, 0.2}, 0.1, 0.3, 0.8, 0.4, 0},      // ensemble
    {{1, 0.7, 0.5, 0.35}, 0.03, 0.1, 0.8, 0.15, 0},    // brass
    {{1, 0.6, 0.3, 0.2}, 0.03, 0.1, 0.8, 0.12, 0},     // reed
    {{1, 0.15, 0.05, 0.02}, 0.04, 0.1, 0.8, 0.15, 0},  // pipe
    {{1, 0.5, 0.33, 0.25}, 0.005, 0.2, 0.7, 0.2, 0},   // synth lead
    {{1, 0.4, 0.25, 0.15}, 0.2, 0.5, 0.7, 0.6, 0},     // synth pad
    {{1, 0.3, 0.3, 0.2}, 0.05, 0.5, 0.5, 0.5, 0.2},    // synth effects
    {{1, 0.4, 0.3, 0.1}, 0.005, 0.4, 0.3, 0.3, 0.5},   // ethnic
    {{1, 0.2, 0.4, 0.1}, 0.001, 0.2, 0.1, 0.2, 1.5},   // percussive
    {{1, 0.2, 0.1, 0.1}, 0.05, 0.3, 0.5, 0.3, 0},      // sound effects
};

struct Channel {
  int program = 0;
  double volume = 100 / 127., expression = 1, pan = 0.5;
  double bend = 0, bendRange = 2;  // semitones
  bool sustain = false;
  int rpn[2] = {127, 127};  // the parameter that data entry changes; this is none
};

struct Voice {
  int ch = 0, key = 0;
  bool on = true;     // the key is down
  bool held = false;  // it is up, but the pedal is down
  bool drum = false;
  double freq = 0;  // of a drum, how open its filter is
  double amp = 0, phase = 0, lp = 0;
  double t = 0;
  double rel = -1, relT = 0;  // the level at the release, and the time since
  double level = 0;
  Timbre timbre;

  double envelope() const;
  void release() {
    on = held = false;
    if (rel >= 0) return;
    rel = level;
    relT = 0;
  }
  bool over() const {
    return (rel >= 0 && (relT >= timbre.release || level == 0)) ||
           (drum && t > timbre.attack + timbre.decay + 0.01);
  }
};

double Voice::envelope() const {
  const Timbre& e = timbre;
  if (rel >= 0) return relT < e.release ? rel * (1 - relT / e.release) : 0;
  if (t < e.attack) return t / e.attack;
  const double since = t - e.attack;
  if (since < e.decay) return 1 - (1 - e.sustain) * since / e.decay;
  return e.fade > 0 ? e.sustain * std::exp(-(since - e.decay) * e.fade) : e.sustain;
}

class ToneSynth : public music::Synth {
 public:
  explicit ToneSynth(int64_t rate) : rate_(double(rate)) {}

  void Message(std::span<const uint8_t> message) override;
  void Render(std::span<float> samples) override;

 private:
  void noteOn(int ch, int key, int velocity);
  void noteOff(int ch, int key);
  void control(int ch, int controller, int value);
  void pedalUp(int ch);
  double pitchOf(const Voice& v) const {
    return 440 * std::exp2((v.key + ch_[v.ch].bend - 69) / 12);
  }
  double sample(Voice& v);
  template <class F>
  void each(int ch, F&& f) {
    for (Voice& v : voices_)
      if (v.ch == ch) f(v);
  }

  const double rate_;
  Channel ch_[16];
  std::vector<Voice> voices_;
  uint32_t noise_ = 0x12345678;
};

void ToneSynth::Message(std::span<const uint8_t> m) {
  if (m.empty()) return;
  if (m[0] == 0xF0) {  // General MIDI is switched on
    if (m.size() <= 4 || m[1] != 0x7E || m[3] != 9 || m[4] != 1) return;
    std::ranges::fill(ch_, Channel());
    voices_.clear();
    return;
  }
  const int d1 = m.size() > 1 ? m[1] & 0x7F : 0, d2 = m.size() > 2 ? m[2] & 0x7F : 0;
  const int ch = m[0] & 15;
  switch (m[0] & 0xF0) {
    case 0x80:
      noteOff(ch, d1);
      break;
    case 0x90:
      d2 ? noteOn(ch, d1, d2) : noteOff(ch, d1);
      break;
    case 0xB0:
      control(ch, d1, d2);
      break;
    case 0xC0:
      ch_[ch].program = d1;
      break;
    case 0xE0:
      ch_[ch].bend = (d1 + 128 * d2 - 8192) / 8192. * ch_[ch].bendRange;
      each(ch, [&](Voice& v) {
        if (!v.drum) v.freq = pitchOf(v);
      });
  }
}

void ToneSynth::noteOff(int ch, int key) {
  each(ch, [&](Voice& v) {
    if (v.key != key || !v.on) return;
    if (ch_[ch].sustain && !v.drum) {
      v.on = false;
      v.held = true;
    } else {
      v.release();
    }
  });
}

void ToneSynth::noteOn(int ch, int key, int velocity) {
  noteOff(ch, key);
  Voice v{.ch = ch, .key = key, .drum = ch == kDrums, .amp = velocity / 127. * velocity / 127.};
  if (v.drum) {
    v.freq = std::clamp(0.15 + (key - 30) / 60., 0., 0.9);
    v.timbre = {
        .attack = 0.001, .decay = std::max(0.03, 0.05 + (90 - key) / 400.), .release = 0.05};
  } else {
    v.freq = pitchOf(v);
    v.timbre = families[ch_[ch].program / 8];
  }
  if (voices_.size() < kMostVoices) {
    voices_.push_back(v);
  } else {
    *std::ranges::min_element(voices_, {}, &Voice::level) = v;
  }
}

void ToneSynth::pedalUp(int ch) {
  ch_[ch].sustain = false;
  each(ch, [](Voice& v) {
    if (v.held) v.release();
  });
}

void ToneSynth::control(int ch, int controller, int value) {
  Channel& c = ch_[ch];
  switch (controller) {
    case 6:
      if (!c.rpn[0] && !c.rpn[1]) c.bendRange = value;
      break;
    case 7:
      c.volume = value / 127.;
      break;
    case 10:
      c.pan = value / 127.;
      break;
    case 11:
      c.expression = value / 127.;
      break;
    case 64:
      if (value >= 64) {
        c.sustain = true;
      } else {
        pedalUp(ch);
      }
      break;
    case 100:
    case 101:
      c.rpn[controller - 100] = value;
      break;
    case 120:  // all sound off
      std::erase_if(voices_, [&](const Voice& v) { return v.ch == ch; });
      break;
    case 121:  // all controllers as at the start
      c.expression = 1;
      c.bend = 0;
      c.rpn[0] = c.rpn[1] = 127;
      pedalUp(ch);
      break;
    case 123:  // all notes off
      each(ch, [](Voice& v) {
        if (v.on) v.release();
      });
  }
}

double ToneSynth::sample(Voice& v) {
  if (v.drum) {
    noise_ = noise_ * 1664525 + 1013904223;
    v.lp += (int32_t(noise_) / 2147483648. - v.lp) * v.freq;
    return v.lp * 1.5;
  }
  const double angle = 2 * std::numbers::pi * v.phase, twice = 2 * std::cos(angle);
  const double s1 = std::sin(angle), s2 = twice * s1, s3 = twice * s2 - s1, s4 = twice * s3 - s2;
  const double* p = v.timbre.partials;
  v.phase += v.freq / rate_;
  v.phase -= std::floor(v.phase);
  return (p[0] * s1 + p[1] * s2 + p[2] * s3 + p[3] * s4) / 2;
}

void ToneSynth::Render(std::span<float> samples) {
  std::ranges::fill(samples, 0);
  for (Voice& v : voices_) {
    const Channel& c = ch_[v.ch];
    const double gain = v.amp * c.volume * c.volume * c.expression * kLevel;
    const double left = std::cos(c.pan * std::numbers::pi / 2);
    const double right = std::sin(c.pan * std::numbers::pi / 2);
    for (size_t i = 0; i + 1 < samples.size(); i += 2) {
      v.level = v.envelope();
      const double s = sample(v) * v.level * gain;
      samples[i] += float(s * left);
      samples[i + 1] += float(s * right);
      v.t += 1 / rate_;
      if (v.rel >= 0) v.relT += 1 / rate_;
    }
  }
  std::erase_if(voices_, [](const Voice& v) { return v.over(); });
}

}  // namespace

std::unique_ptr<music::Synth> New(int64_t rate) { return std::make_unique<ToneSynth>(rate); }

}  // namespace zerovura::tonesynth
