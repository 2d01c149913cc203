// The two small programs of a synthetic instrument: one moves the volume, the other one
// chooses waveforms and bends the pitch. Both take a step every few ticks.
#pragma once

#include "zerovura/med/module.h"

namespace zerovura::med {

class Synth {
 public:
  void reset(const Instrument& in);    // a cell names the instrument
  void note() { periodChange_ = 0; }   // a note begins; the programs go on
  bool tick(const Instrument& in);     // true when the waveform has changed
  int arpeggio(const Instrument& in);  // semitones, in the next tick
  int bend();                          // what the next tick adds to the period

  int volume = 0;  // to 64
  int wave = 0;

 private:
  void stepVolume(const Instrument& in, int& jump);
  void stepWave(const Instrument& in, int& jump);

  size_t vp_ = 0, wp_ = 0;  // where the programs are
  int vc_ = 0, vs_ = 0;     // ticks up to the next step, and from one to the other
  int vw_ = 0, ww_ = 0;     // steps to wait
  int vv_ = 0, wv_ = 0;     // what each step adds to volume and period
  int envWave_ = -1;        // the waveform that is the volume's envelope
  size_t envIdx_ = 0;
  bool envLoop_ = false;
  size_t arp_ = 0, aidx_ = 0;  // where the arpeggio lies in the second program; 0: none
  int vibSpeed_ = 0, vibDepth_ = 0, vibIdx_ = 0;
  int periodChange_ = 0;
};

}  // namespace zerovura::med
