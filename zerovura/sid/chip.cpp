// In a cycle the phases and envelopes of the voices go on, and the filter takes their sum.
//
// A million a second are too many to make one by one. So a run of cycles is made voice by voice,
// four cycles side by side, and ends exactly where single ones would. Where one voice makes
// another's phase begin anew, a single cycle stands between two runs. The filter comes last, when
// somebody listens, with the settings of each cycle.

#include "zerovura/sid/chip.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "base/vectors.h"

namespace zerovura::sid {
namespace {

// Cycles from one step of the envelope to the next.
constexpr uint16_t envRates[16] = {9,   32,  63,   95,   149,  220,   267,   313,
                                   392, 977, 1954, 3126, 3907, 11720, 19532, 31251};

constexpr double volGain[2][16] = {{0.693, 0.645, 0.603, 0.573, 0.529, 0.534, 0.552, 0.582, 0.615,
                                    0.663, 0.715, 0.769, 0.826, 0.884, 0.942, 1},
                                   {0.263, 0.288, 0.315, 0.358, 0.4, 0.447, 0.497, 0.553, 0.607,
                                    0.661, 0.717, 0.773, 0.829, 0.886, 0.943, 1}};

// Four cycles side by side.
using base::Floats, base::four, base::Ints;
typedef uint32_t Words __attribute__((vector_size(16), may_alias));
constexpr uint32_t kLanes = 4;
constexpr int64_t kLongestRun = 256;

struct Point {
  double fc, hz;
};
constexpr Point cutoff6581[] = {
    {0, 328},     {64, 382},    {128, 457},    {192, 672},    {256, 925},    {320, 1205},
    {384, 1792},  {448, 2158},  {512, 2444},   {640, 3703},   {768, 5496},   {896, 6637},
    {1024, 7402}, {1152, 9291}, {1280, 11563}, {1408, 15084}, {1536, 15256}, {2047, 15520}};

}  // namespace

Chip::Chip(Model model, double clock)
    : model_(model),
      hz_(clock),
      waveZero_(model == Model::MOS6581 ? 0x380 : 0x800),
      voiceDC_(model == Model::MOS6581 ? 0x7F800 : 0x1D533),
      filter_{.k = model == Model::MOS6581 ? 0.767 : 1} {
  for (Voice& v : v_) v.setPeriod();
  setFilter();
  setVolume();
}

void Chip::write(int reg, uint8_t v) {
  catchUp();
  last_ = v;
  if (reg < 21) {
    Voice& voice = v_[reg / 7];
    switch (reg % 7) {
      case 0:
        voice.freq = (voice.freq & 0xFF00) | v;
        return;
      case 1:
        voice.freq = (voice.freq & 0xFF) | v << 8;
        return;
      case 2:
        voice.pw = (voice.pw & 0xF00) | v;
        return;
      case 3:
        voice.pw = (voice.pw & 0xFF) | (v & 15) << 8;
        return;
      case 4: {
        const uint8_t before = std::exchange(voice.ctrl, v);
        if (v & kTest) {
          voice.acc = 0;
          voice.shift = 0x7FFFF8;
        }
        if ((v ^ before) & kGate) {
          voice.state = v & kGate ? State::attack : State::release;
          if (v & kGate) voice.holdZero = false;
        }
        break;
      }
      case 5:
        voice.ad = v;
        break;
      case 6:
        voice.sr = v;
    }
    voice.setPeriod();
    return;
  }
  switch (reg) {
    case 21:
      fc_ = (fc_ & 0x7F8) | (v & 7);
      break;
    case 22:
      fc_ = (fc_ & 7) | v << 3;
      break;
    case 23:
      resFil_ = v;
      setVolume();
      break;
    case 24:
      modVol_ = v;
      setVolume();
      return;
    default:
      return;
  }
  setFilter();
}

uint8_t Chip::read(int reg) {
  catchUp();
  switch (reg) {
    case 25:
    case 26:
      return 0xFF;  // no paddles
    case 27:
      return uint8_t(v_[2].out >> 4);
    case 28:
      return uint8_t(v_[2].env);
    default:
      return last_;
  }
}

// ---- Cycles ----

double Chip::clock() {
  const auto sums = clockVoices();
  return filter_.clock(settings_.back(), sums[kDirect], sums[kFiltered]);
}

Chip::Way Chip::way(int voice) const {
  if (resFil_ >> voice & 1) return kFiltered;
  return voice == 2 && modVol_ & 0x80 ? kOff : kDirect;
}

std::array<float, Chip::kWays> Chip::clockVoices() {
  bool rose[3];  // the phase came into its second half
  for (int i = 0; i < 3; i++) {
    rose[i] = v_[i].clockPhase();
    v_[i].clockEnvelope();
  }
  for (int i = 0; i < 3; i++)
    if (v_[i].ctrl & kSync && rose[(i + 2) % 3]) v_[i].acc = 0;
  waveforms();

  std::array<float, kWays> sums{};
  for (int i = 0; i < 3; i++)
    sums[way(i)] += float((int32_t(v_[i].out) - waveZero_) * int32_t(v_[i].env));
  return sums;
}

bool Chip::Voice::clockPhase() {
  const uint32_t next = acc + step(), rose = ~acc & next;
  if (rose >> 19 & 1) clockNoise();
  acc = next & 0xFFFFFF;
  return rose >> 23 & 1;
}

void Chip::waveforms() {
  for (int i = 0; i < 3; i++) v_[i].out = v_[i].waveform(v_[i].acc, source(i).acc, v_[i].shift);
}

// In one cycle, or in several side by side.
template <class T>
[[gnu::always_inline]] inline T Chip::Voice::waveform(T phase, T source, T shift) const {
  if (!(ctrl & 0xF0)) return T{} + out;
  T wave = T{} + 0xFFF;
  if (ctrl & kTriangle) {
    const T falls = (ctrl & kRing ? phase ^ source : phase) >> 23 & 1;
    wave &= phase >> 11 ^ -falls;
  }
  if (ctrl & kSawtooth) wave &= phase >> 12;
  if (ctrl & kPulse && !(ctrl & kTest)) wave &= (((phase >> 12) - pw) >> 31) - 1;
  if (ctrl & kNoise) {
    T noise = {};
    for (int bit : {20, 18, 14, 11, 9, 5, 2, 0}) noise = noise << 1 | (shift >> bit & 1);
    wave &= noise << 4;
  }
  return wave;
}

// ---- Many cycles at once ----

void Chip::catchUp() {
  while (owed_) {
    int64_t cycles = std::min(owed_, untilSync());
    if (!cycles) {
      const auto sums = clockVoices();
      for (int way = 0; !skipping_ && way < kWays; way++) sums_[way].push_back(sums[way]);
      cycles = 1;
    } else if (skipping_) {
      skip(cycles);
    } else {
      cycles = std::min(cycles, kLongestRun);
      run(cycles);
    }
    owed_ -= cycles;
  }
}

// How many cycles pass before one in which a voice's phase begins anew.
int64_t Chip::untilSync() const {
  int64_t cycles = INT64_MAX;
  for (int i = 0; i < 3; i++)
    if (const uint32_t step = source(i).step(); v_[i].ctrl & kSync && step)
      cycles = std::min<int64_t>(cycles, ((0x7FFFFF - source(i).acc) & 0xFFFFFF) / step);
  return cycles;
}

void Chip::run(int64_t cycles) {
  const size_t at = sums_[0].size();
  for (auto& sum : sums_) sum.resize(at + cycles + kLanes);  // whole vectors fit
  for (int i = 0; i < 3; i++) addVoice(i, cycles, &sums_[way(i)][at]);
  for (auto& sum : sums_) sum.resize(at + cycles);
  for (Voice& v : v_) v.skipPhase(cycles);
  waveforms();
}

// Adds what a voice gives in each cycle. Its phase stays behind, since the voice that follows it
// needs that.
void Chip::addVoice(int voice, int64_t cycles, float* sum) {
  alignas(16) float levels[kLongestRun + kLanes];
  v_[voice].skipEnvelope(cycles, levels);
  const Voice v = v_[voice];

  alignas(16) uint32_t shifts[kLongestRun] = {};
  Voice ahead = v;
  for (int64_t c = 0; v.ctrl & kNoise && c < cycles; c++) {
    ahead.clockPhase();
    shifts[c] = ahead.shift;
  }

  constexpr Words lanes = {1, 2, 3, 4};
  const uint32_t step = v.step(), otherStep = source(voice).step();
  Words phase = v.acc + lanes * step, other = source(voice).acc + lanes * otherStep;
  for (int64_t c = 0; c < cycles; c += kLanes) {
    const auto wave = Ints(v.waveform(phase & 0xFFFFFF, other, *(const Words*)(shifts + c)));
    four(sum + c) += __builtin_convertvector(wave - waveZero_, Floats) * four(levels + c);
    phase += kLanes * step;
    other += kLanes * otherStep;
  }
}

void Chip::skip(int64_t cycles) {
  for (Voice& v : v_) {
    v.skipPhase(cycles);
    v.skipEnvelope(cycles);
  }
  waveforms();
}

void Chip::Voice::skipPhase(int64_t cycles) {
  const uint64_t end = acc + uint64_t(cycles) * step();
  constexpr uint64_t half = 1 << 19;  // bit 19 rises once in twice as much
  for (uint64_t n = ((end + half) >> 20) - ((acc + half) >> 20); n > 0; n--) clockNoise();
  acc = end & 0xFFFFFF;
}

void Chip::endSkip() {
  catchUp();
  skipping_ = false;
  filter_.lp = filter_.bp = 0;
}

// ---- Envelopes ----

void Chip::Voice::setPeriod() {
  const int value = state == State::attack ? ad >> 4 : state == State::decay ? ad & 15 : sr & 15;
  period = envRates[value];
}

void Chip::Voice::stepEnvelope() {
  rate = 0;
  if (state != State::attack && ++exp != expPer) return;
  exp = 0;
  if (holdZero) return;
  switch (state) {
    case State::attack:
      env = (env + 1) & 0xFF;
      if (env == 0xFF) {
        state = State::decay;
        setPeriod();
      }
      break;
    case State::decay:
      if (rests()) return;
      [[fallthrough]];
    case State::release:
      env = (env - 1) & 0xFF;
  }
  // It falls ever more slowly, as a discharge does.
  constexpr struct {
    uint8_t env, period;
  } steps[] = {{255, 1}, {93, 2}, {54, 4}, {26, 8}, {14, 16}, {6, 30}, {0, 1}};
  for (auto& step : steps)
    if (env == step.env) expPer = step.period;
  if (env == 0) holdZero = true;
}

// Whether its level stays until a register is written.
bool Chip::Voice::rests() const {
  return state != State::attack && (holdZero || (state == State::decay && env == sustain()));
}

// Jumps over the cycles in which nothing but counters goes on. `levels` gets the level in each
// cycle; up to three values behind them may be overwritten.
void Chip::Voice::skipEnvelope(int64_t cycles, float* levels) {
  while (cycles > 0) {
    if (rests() && rate < period) {
      const int64_t end = rate + cycles;
      rate = uint16_t(end % period);
      exp = uint32_t((exp + end / period) % expPer);
      for (int64_t c = 0; levels && c < cycles; c += kLanes)
        four(levels + c) = Floats{} + float(env);
      return;
    }
    const int64_t target = rate < period ? period : 0x8000;
    const int64_t still = std::min(target - rate - 1, cycles);
    rate += uint16_t(still);
    cycles -= still;
    if (levels) levels = std::fill_n(levels, still, float(env));
    if (cycles > 0) {
      clockEnvelope();
      cycles--;
      if (levels) *levels++ = float(env);
    }
  }
}

// ---- The filter ----

double Chip::cutoff() const {
  if (model_ == Model::MOS8580) return std::max(30., 6.6 * fc_);
  const Point* b = &cutoff6581[1];
  while (b->fc < fc_) b++;
  const Point* a = b - 1;
  return a->hz * std::pow(b->hz / a->hz, (fc_ - a->fc) / (b->fc - a->fc));
}

// The settings from this cycle on.
Chip::Settings& Chip::change() {
  if (settings_.back().from < sums_[0].size()) {
    settings_.push_back(settings_.back());
    settings_.back().from = sums_[0].size();
  }
  return settings_.back();
}

void Chip::setFilter() {
  Settings& s = change();
  s.w = 2 * std::sin(std::numbers::pi * std::min(cutoff(), hz_ / 6) / hz_);
  const double r = (resFil_ >> 4) / 15.;
  s.q = 1 / (model_ == Model::MOS6581 ? 0.6 + 1.4 * r * r : 0.707 * std::exp2(1.93 * r));
}

void Chip::setVolume() {
  Settings& s = change();
  const int volume = modVol_ & 15;
  s.gain = volGain[int(model_)][volume] * 15;
  s.low = modVol_ & 0x10;
  s.band = modVol_ & 0x20;
  s.high = modVol_ & 0x40;
  double middle = 0;
  for (int i = 0; i < 3; i++)
    if (way(i) == kDirect)
      middle += voiceDC_;
    else if (way(i) == kFiltered && s.low)
      middle += filter_.k * voiceDC_;
  s.middle = middle * volume;
}

}  // namespace zerovura::sid
