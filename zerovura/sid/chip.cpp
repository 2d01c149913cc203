// The registers, the envelopes' steps, and the fast way through many cycles at once, which
// ends exactly where single ones would.

#include "zerovura/sid/chip.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace zerovura::sid {
namespace {

// Cycles from one step of the envelope to the next.
constexpr uint16_t envRates[16] = {9,   32,  63,   95,   149,  220,   267,   313,
                                   392, 977, 1954, 3126, 3907, 11720, 19532, 31251};

constexpr double volGain[2][16] = {{0.693, 0.645, 0.603, 0.573, 0.529, 0.534, 0.552, 0.582, 0.615,
                                    0.663, 0.715, 0.769, 0.826, 0.884, 0.942, 1},
                                   {0.263, 0.288, 0.315, 0.358, 0.4, 0.447, 0.497, 0.553, 0.607,
                                    0.661, 0.717, 0.773, 0.829, 0.886, 0.943, 1}};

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
      voiceDC_(model == Model::MOS6581 ? 0x7F800 : 0x1D533) {
  for (Voice& v : v_) v.setPeriod();
  write(24, 0);
  setFilter();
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
      break;
    case 24:
      modVol_ = v;
      volume_ = v & 15;
      gain_ = volGain[int(model_)][v & 15] * 15;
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

// A voice that loses its waveform keeps the last one, so that is brought up to date too.
void Chip::catchUp() {
  if (!owed_) return;
  skip(std::exchange(owed_, 0));
  waveforms();
}

void Chip::settle() {
  catchUp();
  lp_ = bp_ = 0;
}

void Chip::skip(int64_t cycles) {
  if ((v_[0].ctrl | v_[1].ctrl | v_[2].ctrl) & kSync) {
    for (; cycles > 0; cycles--) clockOscillators();
    return;
  }
  for (Voice& v : v_) {
    v.skipPhase(cycles);
    v.skipEnvelope(cycles);
  }
}

void Chip::Voice::skipPhase(int64_t cycles) {
  msbRose = false;
  if (ctrl & kTest || !cycles) return;
  const uint64_t end = acc + uint64_t(cycles) * freq;
  constexpr uint64_t half = 1 << 19;  // bit 19 rises once in twice as much
  for (uint64_t n = ((end + half) >> 20) - ((acc + half) >> 20); n > 0; n--) clockNoise();
  msbRose = ~(end - freq) >> 23 & end >> 23 & 1;
  acc = end & 0xFFFFFF;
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
      if (env == uint32_t(sr >> 4) * 17) return;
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

// Jumps over the cycles in which only `rate` counts.
void Chip::Voice::skipEnvelope(int64_t cycles) {
  while (cycles > 0) {
    const int64_t target = rate < period ? period : 0x8000;
    const int64_t still = std::min(target - rate - 1, cycles);
    rate += uint16_t(still);
    cycles -= still;
    if (cycles > 0) {
      clockEnvelope();
      cycles--;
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

void Chip::setFilter() {
  w_ = 2 * std::sin(std::numbers::pi * std::min(cutoff(), hz_ / 6) / hz_);
  const double r = (resFil_ >> 4) / 15.;
  q_ = 1 / (model_ == Model::MOS6581 ? 0.6 + 1.4 * r * r : 0.707 * std::exp2(1.93 * r));
}

}  // namespace zerovura::sid
