// The sound chip of the Commodore 64, in both of its models: three voices, a filter, and a
// volume register whose changes can be heard.
//
// It runs with the machine's clock, a million cycles a second, so all that a cycle does stands
// here, for the player's loop to be one piece.
#pragma once

#include <cstdint>

namespace zerovura::sid {

enum class Model : uint8_t { MOS6581, MOS8580 };

class Chip {
 public:
  Chip(Model model, double clock);

  void write(int reg, uint8_t v);
  uint8_t read(int reg);

  double clock();  // one cycle, and what comes out in it

  // While the player skips, cycles are only owed: they run when somebody needs to know.
  void owe(int64_t cycles) { owed_ += cycles; }
  void settle();  // afterwards the filter is at rest

 private:
  enum class State : uint8_t { attack, decay, release };
  enum Control : uint8_t {
    kGate = 1,
    kSync = 2,
    kRing = 4,
    kTest = 8,
    kTriangle = 16,
    kSawtooth = 32,
    kPulse = 64,
    kNoise = 128,
  };

  struct Voice {
    uint32_t freq = 0, pw = 0;
    uint8_t ctrl = 0, ad = 0, sr = 0;
    uint32_t acc = 0;           // phase: 24 bits
    uint32_t shift = 0x7FFFF8;  // noise: 23 bits
    bool msbRose = false;       // in the last cycle
    uint32_t out = 0;           // 12 bits
    // The envelope takes a step when `rate` has counted up to its period; falling, only at
    // every expPer-th.
    uint32_t env = 0;
    uint16_t rate = 0, period = 0;
    uint32_t exp = 0, expPer = 1;
    State state = State::release;
    bool holdZero = true;

    void setPeriod();
    void clockEnvelope() {
      if (++rate == 0x8000) rate = 1;
      if (rate == period) stepEnvelope();
    }
    void stepEnvelope();
    void skipEnvelope(int64_t cycles);
    void clockNoise() { shift = (shift << 1 & 0x7FFFFF) | ((shift >> 17 ^ shift >> 22) & 1); }
    void skipPhase(int64_t cycles);
    uint32_t waveform(const Voice& source) const;
  };

  void clockOscillators();
  void waveforms() {
    for (int i = 0; i < 3; i++) v_[i].out = v_[i].waveform(v_[(i + 2) % 3]);
  }
  void catchUp();
  void skip(int64_t cycles);
  void setFilter();
  double cutoff() const;

  Voice v_[3];
  const Model model_;
  const double hz_;
  uint32_t fc_ = 0;
  uint8_t resFil_ = 0, modVol_ = 0;
  uint8_t last_ = 0;              // the last value written to any register
  double lp_ = 0, bp_ = 0;        // what comes out of the filter's two stages
  double w_ = 0, q_ = 0;          // its frequency and damping
  double volume_ = 0, gain_ = 0;  // of the voices' middle, and of their sound
  const int32_t waveZero_;        // the middle of a waveform
  const double voiceDC_;
  int64_t owed_ = 0;
};

inline uint32_t Chip::Voice::waveform(const Voice& source) const {
  if (!(ctrl & 0xF0)) return out;
  uint32_t wave = 0xFFF;
  if (ctrl & kTriangle) {
    const uint32_t flip = ctrl & kRing ? acc ^ source.acc : acc;
    wave &= (acc >> 11 ^ (flip >> 23 & 1 ? 0xFFF : 0)) & 0xFFF;
  }
  if (ctrl & kSawtooth) wave &= acc >> 12;
  if (ctrl & kPulse && !(ctrl & kTest) && acc >> 12 < pw) wave = 0;
  if (ctrl & kNoise) {
    const uint32_t s = shift;
    wave &= (s >> 20 & 1) << 11 | (s >> 18 & 1) << 10 | (s >> 14 & 1) << 9 | (s >> 11 & 1) << 8 |
            (s >> 9 & 1) << 7 | (s >> 5 & 1) << 6 | (s >> 2 & 1) << 5 | (s & 1) << 4;
  }
  return wave;
}

inline void Chip::clockOscillators() {
  for (Voice& v : v_) {
    if (v.ctrl & kTest) {
      v.msbRose = false;
    } else {
      const uint32_t next = v.acc + v.freq;
      const uint32_t rose = ~v.acc & next;
      v.msbRose = rose >> 23 & 1;
      if (rose >> 19 & 1) v.clockNoise();
      v.acc = next & 0xFFFFFF;
    }
    v.clockEnvelope();
  }
  for (int i = 0; i < 3; i++)
    if (v_[i].ctrl & kSync && v_[(i + 2) % 3].msbRose) v_[i].acc = 0;
}

inline double Chip::clock() {
  clockOscillators();
  waveforms();

  const double k = model_ == Model::MOS6581 ? 0.767 : 1;
  const bool low = modVol_ & 0x10;
  int32_t direct = 0, filtered = 0;
  double middle = 0;
  for (int i = 0; i < 3; i++) {
    const int32_t a = (int32_t(v_[i].out) - waveZero_) * int32_t(v_[i].env);
    if (resFil_ >> i & 1) {
      filtered += a;
      if (low) middle += k * voiceDC_;
    } else if (i < 2 || !(modVol_ & 0x80)) {
      direct += a;
      middle += voiceDC_;
    }
  }
  const double high = k * filtered - lp_ - q_ * bp_;
  bp_ += w_ * high;
  lp_ += w_ * bp_;
  double x = direct;
  if (low) x += lp_;
  if (modVol_ & 0x20) x += bp_;
  if (modVol_ & 0x40) x += high;
  return middle * volume_ + x * gain_;
}

}  // namespace zerovura::sid
