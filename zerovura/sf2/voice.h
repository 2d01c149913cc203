// A voice plays one sample for one note: read at the note's pitch, through a filter, and
// shaped by two envelopes and two slow waves.
#pragma once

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
  bool render();    // the next block; false: it has ended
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
  double G(int gen) const { return gens[gen] + modv_[gen]; }
  Envelope envelope(int delay, double shortest, double ceiling) const;
  double increment(double cents) const;
  void advance(double frames);
  void wrap();
  int interpolate(double incr, bool looping);
  void filterCoeffs(double mod);
  void coeffs();
  void filter(int count);

  Gens modv_{};

  int64_t start_ = 0, end_ = 0, loopStart_ = 0, loopEnd_ = 0;
  int mode_ = unlooped;
  double phase_ = 0;
  double rootHz_ = 0;

  double attenuation_ = 0, filterFc_ = 0, filterQ_ = 0;
  double modLfoToPitch_ = 0, vibLfoToPitch_ = 0, modEnvToPitch_ = 0;
  double modLfoToFc_ = 0, modEnvToFc_ = 0, modLfoToVol_ = 0;
  Envelope volenv_, modenv_;
  LFO modlfo_, viblfo_;

  double amp_ = 0, ampIncr_ = 0;
  double h1_ = 0, h2_ = 0;                     // the filter's state
  double a1_ = 0, a2_ = 0, b02_ = 0, b1_ = 0;  // and its coefficients
  bool filterStarted_ = false;
  double fres_ = 0, fresIncr_ = 0;  // its cutoff, in cents, on its way
  int fresCount_ = 0;
  bool done_ = false;
};

}  // namespace zerovura::sf2
