// The sound chip of the Commodore 64, in both of its models: three voices, a filter, and a
// volume register whose changes can be heard.
//
// It has the machine's clock, a million cycles a second. They are only owed until somebody needs
// to know what came of them, because many at once are made much faster.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace zerovura::sid {

enum class Model : uint8_t { MOS6581, MOS8580 };

class Chip {
 public:
  Chip(Model model, double clock);

  void write(int reg, uint8_t v);
  uint8_t read(int reg);

  // One cycle, and what comes out in it, while none is owed: the plain way, for tests.
  double clock();

  void owe(int64_t cycles) { owed_ += cycles; }
  // Tells what came out in each cycle that was owed since the last call: hear(number, value).
  template <class F>
  void play(F&& hear);

  // To the cycles that are owed between these nobody listens. Afterwards the filter is at rest.
  void beginSkip() { skipping_ = true; }
  void endSkip();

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
    uint32_t out = 0;           // 12 bits
    // The envelope takes a step when `rate` has counted up to its period; falling, only at
    // every expPer-th.
    uint32_t env = 0;
    uint16_t rate = 0, period = 0;
    uint32_t exp = 0, expPer = 1;
    State state = State::release;
    bool holdZero = true;

    uint32_t step() const { return ctrl & kTest ? 0 : freq; }  // of the phase
    bool clockPhase();
    void skipPhase(int64_t cycles);
    void clockNoise() { shift = (shift << 1 & 0x7FFFFF) | ((shift >> 17 ^ shift >> 22) & 1); }
    template <class T>
    T waveform(T phase, T source, T shift) const;

    uint32_t sustain() const { return uint32_t(sr >> 4) * 17; }
    bool rests() const;
    void setPeriod();
    void clockEnvelope() {
      if (++rate == 0x8000) rate = 1;
      if (rate == period) stepEnvelope();
    }
    void stepEnvelope();
    void skipEnvelope(int64_t cycles, float* levels = nullptr);
  };

  struct Settings {       // of the filter, and of what follows it
    size_t from = 0;      // the cycle
    double w = 0, q = 0;  // frequency and damping
    bool low = false, band = false, high = false;
    double gain = 0, middle = 0;  // the voices' middle can be heard when it changes
  };
  struct Filter {
    double k;               // for what goes in
    double lp = 0, bp = 0;  // what comes out of its two stages

    double clock(const Settings& s, double direct, double filtered) {
      const double high = k * filtered - lp - s.q * bp;
      bp += s.w * high;
      lp += s.w * bp;
      double x = direct;
      if (s.low) x += lp;
      if (s.band) x += bp;
      if (s.high) x += high;
      return s.middle + x * s.gain;
    }
  };

  enum Way { kDirect, kFiltered, kOff, kWays };  // of a voice
  Way way(int voice) const;
  const Voice& source(int voice) const { return v_[(voice + 2) % 3]; }  // which it follows
  std::array<float, kWays> clockVoices();
  void waveforms();

  void catchUp();
  int64_t untilSync() const;
  void run(int64_t cycles);
  void addVoice(int voice, int64_t cycles, float* sum);
  void skip(int64_t cycles);

  Settings& change();
  void setFilter();
  void setVolume();
  double cutoff() const;

  Voice v_[3];
  const Model model_;
  const double hz_;
  uint32_t fc_ = 0;
  uint8_t resFil_ = 0, modVol_ = 0;
  uint8_t last_ = 0;        // the last value written to any register
  const int32_t waveZero_;  // the middle of a waveform
  const double voiceDC_;
  Filter filter_;
  int64_t owed_ = 0;
  bool skipping_ = false;

  // What the voices gave in the cycles that nobody has heard yet, and the settings since then.
  std::vector<float> sums_[kWays];  // whole numbers below 2^24
  std::vector<Settings> settings_ = {{}};
};

template <class F>
void Chip::play(F&& hear) {
  catchUp();
  const float *direct = sums_[kDirect].data(), *filtered = sums_[kFiltered].data();
  Filter filter = filter_;
  for (size_t i = 0; i < settings_.size(); i++) {
    const Settings s = settings_[i];
    const size_t end = i + 1 < settings_.size() ? settings_[i + 1].from : sums_[0].size();
    for (size_t c = s.from; c < end; c++) hear(c, filter.clock(s, direct[c], filtered[c]));
  }
  filter_ = filter;
  for (auto& sum : sums_) sum.clear();
  settings_ = {settings_.back()};
  settings_[0].from = 0;
}

}  // namespace zerovura::sid
