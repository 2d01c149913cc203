// A voice plays one sample for one note: read at the note's pitch, through a filter, and
// shaped by two envelopes and two slow waves.
#pragma once

#include <limits>

#include "zerovura/sf2/block.h"
#include "zerovura/sf2/modulators.h"

namespace zerovura::sf2 {

enum Section { envDelay, envAttack, envHold, envDecay, envSustain, envRelease, envFinished };

struct Envelope {
  struct Part {
    int64_t count;           // blocks
    double coeff, incr;      // what a block does to the value,
    double lo = -1, hi = 1;  // which ends the part beyond these
  };
  std::array<Part, 7> data;
  int section = envDelay;
  int64_t count = 0;
  double val = 0;

  void calc();
  void release();
};

struct LFO {
  int64_t delay = 0;  // frames
  double incr = 0, val = 0;
  void calc(int64_t ticks);
};

// What a slow function gave last, since most voices ask for the same again and again.
class Last {
 public:
  template <class F>
  double operator()(double x, F f) {
    if (x != x_) value_ = f(x_ = x);
    return value_;
  }

 private:
  double x_ = std::numeric_limits<double>::quiet_NaN(), value_ = 0;
};

class Voice {
 public:
  // What the zones say, the synthesizer puts together.
  const sf2::Bank* bank = nullptr;
  const sf2::Sample* sample = nullptr;
  const Channel* channel = nullptr;
  Note note;
  int64_t rate = 0;
  uint64_t group = 0;  // of the voices that one note began
  Gens gens = genDefaults;
  std::vector<Mod> mods;

  void setup();
  void modulate();  // when the channel's controllers have changed
  bool render();    // the next block, still to be filtered; false: it has ended
  void filter();
  static void filter(const std::array<Voice*, 4>& voices);  // steady ones, which is faster
  bool steady() const { return made_ == kBlock && !fresCount_; }
  void release();
  void kill();  // as another note of its class does

  Block buf;
  float panL = 0, panR = 0, reverb = 0, chorus = 0;

  int excl = 0;              // its class
  int64_t ticks = 0;         // frames that it has sounded
  int64_t noteoffTicks = 0;  // when a release that waits is due
  bool keyup = false;
  bool sustained = false, sosten = false;  // held by a pedal
  bool killed = false;
  bool releasing() const { return volenv_.section >= envRelease; }
  double amplitude() const { return amp_; }

 private:
  struct Pair;

  double G(int gen) const { return gens[gen] + modv_[gen]; }
  Envelope envelope(int delay, double shortest, double ceiling) const;
  double increment(double cents);
  void advance(double frames);
  void wrap();
  int interpolate(double incr, bool looping);
  void filterCoeffs(double mod);
  void coeffs();
  void filtered(double h1, double h2, double amp);

  Gens modv_{};

  int64_t start_ = 0, end_ = 0, loopStart_ = 0, loopEnd_ = 0;
  int mode_ = unlooped;
  double phase_ = 0;
  int made_ = 0;  // frames of the block that the sample had
  double rootHz_ = 0;
  Last pitch_, cutoff_;

  double attenuation_ = 0, filterFc_ = 0, filterQ_ = 0;
  double modLfoToPitch_ = 0, vibLfoToPitch_ = 0, modEnvToPitch_ = 0;
  double modLfoToFc_ = 0, modEnvToFc_ = 0, modLfoToVol_ = 0;
  Envelope volenv_, modenv_;
  LFO modlfo_, viblfo_;

  double amp_ = 0, ampIncr_ = 0;
  double h1_ = 0, h2_ = 0;          // the filter's state
  double a1_ = 0, a2_ = 0, b_ = 0;  // and its coefficients
  bool filterStarted_ = false;
  double fres_ = 0, fresIncr_ = 0;  // its cutoff, in cents, on its way
  int fresCount_ = 0;
  bool done_ = false;
};

}  // namespace zerovura::sf2
