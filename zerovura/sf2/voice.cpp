// Most of a synthesizer's time goes into reading samples and into filters. So samples are read
// for four frames at once, wherever no end of the sample or of its loop is near. In a filter each
// value waits for the one before it, so four voices take a frame each at once, unless a cutoff is
// on its way.

#include "zerovura/sf2/voice.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "base/numbers.h"
#include "base/vectors.h"

namespace zerovura::sf2 {
namespace {

using base::Floats, base::Ints;
typedef uint32_t Words __attribute__((vector_size(16)));
typedef uint64_t Places __attribute__((vector_size(16)));
typedef double Doubles __attribute__((vector_size(16)));
typedef float Two __attribute__((vector_size(8)));

constexpr int64_t kForever = INT64_MAX;

double clip(double x, double lo, double hi) { return std::max(lo, std::min(hi, x)); }
int64_t whole(double x) { return base::saturate<int64_t>(x); }

double pitchHz(double c) {
  if (c >= 0) c = std::trunc(c + 0.000001);
  return 440 * std::exp2((c - 6900) / 1200);
}
double cb2amp(double cb) {
  static const auto table = [] {
    std::array<double, 1440> table;
    for (size_t i = 0; i < table.size(); i++) table[i] = std::pow(10, -double(i) / 200);
    return table;
  }();
  if (cb < 0) return std::pow(10, -cb / 200);
  return cb < 1440 ? table[size_t(cb)] : 0;
}
double tc2sec(double tc, double lo, double hi) {
  return tc <= -32768 ? 0 : std::exp2(clip(tc, lo, hi) / 1200);
}
double panGain(double c) {
  if (c <= -500) return 0;
  if (c >= 500) return 1;
  return std::sin((std::trunc(c) + 500) * std::numbers::pi / 2 / 1001);
}

// The curve through four frames, between the inner ones.
template <class T>
[[gnu::always_inline]] inline T cubic(T a, T b, T c, T d, T t) {
  const T before = b - a, step = c - b;
  const T third = d - a - 3 * step;
  return b + 0.5f * t * (before + step + t * (step - before - third + t * third));
}

// Four frames in a row from each of four places, as four frames of all places, 2^16 times as
// large: in the upper half of a number each keeps its sign.
struct Taps {
  Floats a, b, c, d;

  [[gnu::always_inline]] explicit Taps(std::array<const int16_t*, 4> from) {
    auto rows = [&](int k) {
      Places frames;
      __builtin_memcpy(&frames[0], from[k], 8);
      __builtin_memcpy(&frames[1], from[k + 1], 8);
      return Ints(frames);
    };
    const Ints early = rows(0), late = rows(2);
    const Ints ab = __builtin_shufflevector(early, late, 0, 2, 4, 6);
    const Ints cd = __builtin_shufflevector(early, late, 1, 3, 5, 7);
    a = __builtin_convertvector(ab << 16, Floats);
    b = __builtin_convertvector(ab & ~0xFFFF, Floats);
    c = __builtin_convertvector(cd << 16, Floats);
    d = __builtin_convertvector(cd & ~0xFFFF, Floats);
  }
};

// Fills `to`, four at a time. The first place lies `part` of a frame behind the second of `from`.
void read(std::span<float> to, const int16_t* from, double part, double incr) {
  constexpr double kOne = 1ll << 32;  // of a place
  const auto step = int64_t(incr * kOne);
  auto place = int64_t(part * kOne);
  Words parts = {uint32_t(place), uint32_t(place + step), uint32_t(place + 2 * step),
                 uint32_t(place + 3 * step)};
  auto next = [&] { return from + (std::exchange(place, place + step) >> 32); };
  for (size_t i = 0; i < to.size(); i += 4) {
    const Floats t = __builtin_convertvector(Ints(parts >> 8), Floats) * 0x1p-24f;
    parts += uint32_t(4 * step);
    const Taps taps({next(), next(), next(), next()});
    base::four(&to[i]) = cubic(taps.a, taps.b, taps.c, taps.d, t) * 0x1p-31f;
  }
}

}  // namespace

// ---- What moves ----

void Envelope::calc() {
  auto next = [&] {
    section++;
    count = 0;
  };
  while (count >= data[section].count) {
    if (section == envDecay) val = data[section].coeff * data[section].lo;
    next();
  }
  const Part& part = data[section];
  val = val * part.coeff + part.incr;
  if (val < part.lo) {
    val = part.lo;
    next();
  } else if (val > part.hi) {
    val = part.hi;
    next();
  } else {
    count++;
  }
}

void Envelope::release() {
  section = envRelease;
  count = 0;
}

void LFO::calc(int64_t ticks) {
  if (ticks < delay) return;
  val += incr;
  if (std::abs(val) <= 1) return;
  val = clip((val > 0 ? 2 : -2) - val, -1, 1);
  incr = -incr;
}

// The generators of both envelopes stand in the same order.
Envelope Voice::envelope(int delay, double shortest, double ceiling) const {
  enum { kDelay, kAttack, kHold, kDecay, kSustain, kRelease, kKeyToHold, kKeyToDecay };
  const double blocks = double(rate) / kBlock;
  auto blocksOf = [&](int gen, double shortest, double longest) {
    return whole(tc2sec(G(delay + gen), shortest, longest) * blocks);
  };
  auto scaled = [&](int gen, int byKey, double longest) -> int64_t {
    const double tc = G(delay + gen) + (60 - note.actualKey) * G(delay + byKey);
    return tc <= -32768 ? 0 : whole(0.5 + std::exp2(clip(tc, -12000, longest) / 1200) * blocks);
  };
  const int64_t attack = blocksOf(kAttack, -12000, 8000) + 1;
  const int64_t decay = std::max<int64_t>(scaled(kDecay, kKeyToDecay, 8000), 0);
  const int64_t release = blocksOf(kRelease, shortest, 8000) + 1;
  const double sustain = clip(1 - 0.001 * G(delay + kSustain), 0, 1);
  return {{{{blocksOf(kDelay, -12000, 5000), 0, 0},
            {attack, 1, 1 / double(attack)},
            {scaled(kHold, kKeyToHold, 5000), 1, 0, -1, 2},
            {decay, 1, decay ? -1 / double(decay) : 0, sustain, 2},
            {kForever, 1, 0, -1, 2},
            {release, 1, -1 / double(release), 0, ceiling},
            {kForever, 0, 0}}}};
}

// ---- Notes ----

void Voice::setup() {
  auto instead = [&](int gen, int least, int& number) {
    const int64_t other = whole(gens[gen]);
    if (other >= least && other <= 127) number = int(other);
  };
  note.actualKey = note.key;
  note.actualVel = note.vel;
  instead(genKeynum, 0, note.actualKey);
  instead(genVelocity, 1, note.actualVel);
  modulate();

  const int64_t size = std::ssize(bank->data);
  auto place = [&](int gen, int coarse, int64_t of) {
    return int64_t(
        clip(std::trunc(G(gen)) + 32768 * std::trunc(G(coarse)) + double(of), -1e15, 1e15));
  };
  start_ =
      std::clamp<int64_t>(place(genStartAddrOfs, genStartAddrCoarseOfs, sample->Start), 0, size);
  end_ = std::clamp(place(genEndAddrOfs, genEndAddrCoarseOfs, sample->End), start_, size);
  loopStart_ = place(genStartLoopAddrOfs, genStartLoopCoarseOfs, sample->LoopStart);
  loopEnd_ = place(genEndLoopAddrOfs, genEndLoopCoarseOfs, sample->LoopEnd);
  mode_ = int(whole(gens[genSampleModes]) & 3);
  if (mode_ == 2 || loopStart_ < start_ || loopEnd_ > end_ || loopEnd_ - loopStart_ < 2)
    mode_ = unlooped;
  phase_ = double(start_);
  done_ = start_ == end_;

  const double root =
      (gens[genOverrideRootKey] >= 0 ? gens[genOverrideRootKey] : sample->OriginalKey) * 100 -
      sample->Correction;
  rootHz_ = 440 * std::exp2((root - 6900) / 1200) * double(rate) /
            (sample->Rate < 400 ? 44100 : sample->Rate);
  gens[genPitch] = root + (note.actualKey - root / 100) * gens[genScaleTuning];
  excl = int(whole(gens[genExclusiveClass]));
  volenv_ = envelope(genVolEnvDelay, -7200, 1);
  modenv_ = envelope(genModEnvDelay, -12000, 2);
}

void Voice::modulate() {
  modv_.fill(0);
  for (const Mod& mod : mods) modv_[mod.Dest] += modValue(mod, note, *channel);
  modv_[genFineTune] += channel->fineTune;
  modv_[genCoarseTune] += channel->coarseTune;

  attenuation_ = clip(G(genAttenuation), 0, 1440);
  panL = float(panGain(-G(genPan)));
  panR = float(panGain(G(genPan)));
  reverb = float(clip(G(genReverbSend) / 1000, 0, 1));
  chorus = float(clip(G(genChorusSend) / 1000, 0, 1));
  filterFc_ = G(genFilterFc);
  filterQ_ = std::pow(10, (clip(G(genFilterQ) / 10, 0, 96) - 3.01) / 20);
  modLfoToPitch_ = clip(G(genModLfoToPitch), -12000, 12000);
  vibLfoToPitch_ = clip(G(genVibLfoToPitch), -12000, 12000);
  modEnvToPitch_ = clip(G(genModEnvToPitch), -12000, 12000);
  modLfoToFc_ = clip(G(genModLfoToFilterFc), -12000, 12000);
  modEnvToFc_ = clip(G(genModEnvToFilterFc), -12000, 12000);
  modLfoToVol_ = clip(G(genModLfoToVolume), -960, 960);

  auto lfo = [&](LFO& lfo, int delay, int freq) {
    lfo.delay = whole(tc2sec(G(delay), -12000, 5000) * double(rate));
    const double hz = 440 * std::exp2((clip(G(freq), -16000, 4500) - 6900) / 1200);
    lfo.incr = std::copysign(4 * kBlock * hz / double(rate), lfo.incr);
  };
  lfo(modlfo_, genModLfoDelay, genModLfoFreq);
  lfo(viblfo_, genVibLfoDelay, genVibLfoFreq);
}

void Voice::release() {
  noteoffTicks = 0;
  if (releasing()) return;
  // An attack is a level, and what follows are centibels: it goes on as loud as it is.
  if (volenv_.section == envAttack && volenv_.val > 0)
    volenv_.val = clip(1 + 200 / 960. * std::log10(volenv_.val), 0, 1);
  if (modenv_.section == envAttack && modenv_.val > 0)
    modenv_.val = clip(convex(127 * modenv_.val), 0, 1);
  volenv_.release();
  modenv_.release();
}

void Voice::kill() {
  killed = true;
  const int64_t blocks =
      whole(tc2sec(modv_[genVolEnvRelease] - 2000, -7200, 8000) * double(rate) / kBlock) + 1;
  volenv_.data[envRelease] = {blocks, 1, -1 / double(blocks), 0, 1};
  if (volenv_.section == envRelease) volenv_.count = 0;
  release();
}

// ---- Blocks ----

double Voice::increment(double cents) {
  return pitch_(cents, [&](double cents) {
    const double incr = pitchHz(cents) / rootHz_;
    return incr > 1e-9 ? std::min(incr, 1024.) : 1e-9;
  });
}

bool Voice::render() {
  if (done_) return false;
  if (noteoffTicks && ticks >= noteoffTicks) release();
  const int64_t t = ticks;
  ticks += kBlock;
  volenv_.calc();
  if (volenv_.section == envFinished) return false;
  modenv_.calc();
  modlfo_.calc(t);
  viblfo_.calc(t);

  const double pitch = G(genPitch) + 100 * G(genCoarseTune) + G(genFineTune);
  made_ = 0;
  if (volenv_.section == envDelay) {
    buf.fill(0);
    advance(kBlock * increment(pitch));
    return true;
  }

  const double tremolo = modLfoToVol_ * modlfo_.val;
  const double target = volenv_.section == envAttack
                            ? cb2amp(attenuation_) * std::pow(10, tremolo / 200) * volenv_.val
                            : cb2amp(960 * (1 - volenv_.val) + attenuation_ - tremolo);
  if (volenv_.section >= envDecay && target < 1e-7 && ampIncr_ <= 0 && amp_ < 1e-7) return false;
  ampIncr_ = (target - amp_) / kBlock;

  const double e = modenv_.section == envAttack ? convex(127 * modenv_.val) : modenv_.val;
  filterCoeffs(modLfoToFc_ * modlfo_.val + e * modEnvToFc_);
  const bool looping = mode_ == loopAlways || (mode_ == loopTilRelease && !releasing());
  made_ = interpolate(increment(pitch + modLfoToPitch_ * modlfo_.val +
                                vibLfoToPitch_ * viblfo_.val + modEnvToPitch_ * e),
                      looping);
  if (made_ < kBlock) {
    std::fill(buf.begin() + made_, buf.end(), 0);
    done_ = true;
  }
  return true;
}

void Voice::wrap() {
  if (phase_ >= double(loopEnd_))
    phase_ =
        double(loopStart_) + std::fmod(phase_ - double(loopEnd_), double(loopEnd_ - loopStart_));
}

// Goes on without sound. No release is heard yet, so every loop counts.
void Voice::advance(double frames) {
  phase_ += frames;
  if (mode_ != unlooped)
    wrap();
  else
    done_ = phase_ >= double(end_);
}

// Reads the block; gives fewer frames when the sample ends.
int Voice::interpolate(double incr, bool looping) {
  const std::vector<int16_t>& data = bank->data;
  const std::vector<uint8_t>& data24 = bank->data24;
  const int64_t limit = looping ? loopEnd_ : end_;
  auto frame = [&](int64_t k) -> float {
    if (k >= limit) {
      if (!looping) return 0;
      k -= loopEnd_ - loopStart_;
    }
    k = std::max(k, start_);
    const int low = size_t(k) < data24.size() ? data24[k] : 0;
    return float(data[k] * 256 + low) / (1 << 23);
  };
  for (int n = 0; n < kBlock;) {
    if (looping) wrap();
    if (phase_ >= double(limit)) return n;
    const auto i = int64_t(phase_);

    // As many frames as need nothing from beyond the ends.
    const double room = double(limit - 3) - phase_;
    int quick = kBlock - n;
    if (quick * incr > room) quick = int(std::max(room / incr, 0.));
    quick &= ~3;
    if (quick && i > start_ && data24.empty()) {
      read(std::span(buf).subspan(n, quick), &data[i - 1], phase_ - double(i), incr);
      n += quick;
      phase_ += quick * incr;
      continue;
    }
    buf[n++] = cubic(frame(i - 1), frame(i), frame(i + 1), frame(i + 2), float(phase_ - double(i)));
    phase_ += incr;
  }
  return kBlock;
}

void Voice::filterCoeffs(double mod) {
  const double target = cutoff_(mod + filterFc_, [&](double cents) {
    const double hz = 440 * std::exp2((clip(cents, 1500, 13500) - 6900) / 1200);
    return 6900 + 1200 * std::log2(clip(hz, 5, 0.45 * double(rate)) / 440);
  });
  if (!filterStarted_) {
    filterStarted_ = true;
    fres_ = target;
    coeffs();
  } else if (std::abs(target - fres_) > 0.01) {
    const double q = clip(filterQ_, 1, 5);
    fresIncr_ = (target - fres_) / (kBlock * q);
    fresCount_ = int(0.5 + kBlock * q);
  }
}

void Voice::coeffs() {
  const double hz = 440 * std::exp2((clip(std::floor(fres_), 1500, 13500) - 6900) / 1200);
  const double w = 2 * std::numbers::pi * hz / double(rate);
  const double alpha = std::sin(w) / (2 * filterQ_), k = 1 / (1 + alpha);
  a1_ = -2 * std::cos(w) * k;
  a2_ = (1 - alpha) * k;
  b_ = (1 - std::cos(w)) * k / std::sqrt(filterQ_) / 2;
}

// Two filters, which take a frame each at once.
struct Voice::Pair {
  Voice &a, &b;
  Doubles h1{a.h1_, b.h1_}, h2{a.h2_, b.h2_}, amp{a.amp_, b.amp_};
  const Doubles a1{a.a1_, b.a1_}, a2{a.a2_, b.a2_}, gain{a.b_, b.b_};
  Doubles last = h1 + h2;
  const Doubles incr{a.ampIncr_, b.ampIncr_};

  [[gnu::always_inline]] void frame(int n) {
    const Doubles w = Doubles{a.buf[n], b.buf[n]} - a2 * h2 - a1 * h1;
    const Doubles sum = w + h1;
    const Two sound = __builtin_convertvector(gain * (sum + last) * amp, Two);
    last = sum;
    a.buf[n] = sound[0];
    b.buf[n] = sound[1];
    amp += incr;
    h2 = h1;
    h1 = w;
  }
  void end() {
    a.filtered(h1[0], h2[0], amp[0]);
    b.filtered(h1[1], h2[1], amp[1]);
  }
};

void Voice::filter(const std::array<Voice*, 4>& voices) {
  Pair one{*voices[0], *voices[1]}, other{*voices[2], *voices[3]};
  for (int n = 0; n < kBlock; n++) {
    one.frame(n);
    other.frame(n);
  }
  one.end();
  other.end();
}

void Voice::filter() {
  double h1 = h1_, h2 = h2_, amp = amp_;
  for (int n = 0; n < made_; n++) {
    const double w = buf[n] - a2_ * h2 - a1_ * h1;
    buf[n] = float(b_ * ((w + h1) + (h1 + h2)) * amp);
    amp += ampIncr_;
    h2 = h1;
    h1 = w;
    if (fresCount_ > 0) {
      fresCount_--;
      const double before = std::floor(fres_);
      fres_ += fresIncr_;
      if (std::floor(fres_) != before) coeffs();
    }
  }
  filtered(h1, h2, amp);
}

void Voice::filtered(double h1, double h2, double amp) {
  h1_ = std::abs(h1) < 1e-20 ? 0 : h1;
  h2_ = h2;
  amp_ = amp;
  // A cutoff that swings quickly, with much resonance, rocks it up without an end. The room
  // would keep such a sound for ever.
  if (!(std::abs(h1) + std::abs(h2) < 1e12)) {
    buf.fill(0);
    done_ = true;
  }
}

}  // namespace zerovura::sf2
