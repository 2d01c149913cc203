// Plays a tune call by call, 50 times a second and up to four times as often.
#pragma once

#include "zerovura/hvl/tune.h"
#include "zerovura/hvl/waves.h"

namespace zerovura::hvl {

inline constexpr int kBuffer = 640;  // samples: any wave fits in several times

// A wave that plays round and round, by fixed-point numbers with 16 bits behind the point.
struct Generator {
  static constexpr uint32_t kEnd = kBuffer << 16;

  std::array<int8_t, kBuffer> wave{};
  uint32_t at = 0, step = 1;

  void setperiod(int period, int64_t rate);
};

// Numbers have the widths that the music was written for.
struct Voice {
  uint8_t track = 0, nexttrack = 0;
  int8_t transpose = 0;
  static constexpr int16_t kNoOverride = 1000;
  int16_t overridetranspose = kNoOverride;

  const Instrument* instrument;
  int32_t adsrvolume = 0;  // times 256
  Envelope adsr;           // frames that are left, and steps of the volume
  int16_t notemaxvolume = 0, perfsubvolume = 0;
  uint8_t trackmastervolume = 64;
  int16_t volumeslideup = 0, volumeslidedown = 0;

  uint8_t wavelength = 0;
  uint8_t waveform = 0;  // 0 triangle, 1 sawtooth, 2 square, 3 noise
  bool newwaveform = false;
  int32_t noise = 640;  // where the next one begins

  int16_t instrumentperiod = 0, trackperiod = 0, vibratoperiod = 0;
  bool plantperiod = false, fixednote = false;
  bool slideon = false, slidewithlimit = false;
  int16_t slidespeed = 0, slideperiod = 0, slidelimit = 0;
  bool perfslideon = false;
  int16_t perfslidespeed = 0, perfslideperiod = 0;
  int16_t vibratodelay = 0, vibratospeed = 0, vibratocurrent = 0, vibratodepth = 0;

  int16_t hardcut = 0, hardcutframes = 0;
  bool hardcutrelease = false;
  bool notedelayon = false, notecuton = false;
  int16_t notedelaywait = 0, notecutwait = 0;

  // A value that wanders between two limits.
  struct Sweep {
    bool on = false, init = false, slidingin = false;
    int16_t wait = 0, lower = 0, upper = 0, at = 0, sign = 0;
    void begin();
    void turn();
  };
  Sweep square, filter;
  bool plantsquare = false, ignoresquare = false;
  uint8_t ignorefilter = 0;
  int16_t filterspeed = 0;

  bool perflist = false;
  int16_t perfcurrent = 0, perfspeed = 0, perfwait = 0;

  bool ringmix = false, ringplantperiod = false, ringnewwaveform = false;
  bool ringfixed = false;
  uint8_t ringwaveform = 0;
  int16_t ringbaseperiod = 0, ringaudioperiod = 0;

  // What sounds.
  int16_t audioperiod = 0;
  uint8_t audiovolume = 0;
  uint8_t pan = 128, setpan = 128;
  Generator generator, ring;
};

class Player {
 public:
  // A silent player only follows the song: that is how songs are measured.
  Player(const Tune& tune, int64_t song, int64_t rate, bool silent = false);

  void Call();
  // Adds the next frames to both sides.
  void Mix(std::span<int32_t> left, std::span<int32_t> right);

  bool stopped() const { return stopped_; }
  bool songend = false;  // set when the song jumps back or stops
  std::vector<Voice> voices;

 private:
  void loadposition();
  void advance();
  void processstep(int channel);
  bool delaynote(Voice& v, const Step& step);
  void loadinstrument(Voice& v, const Instrument& instrument);
  void before(Voice& v, Effect e);
  void portamento(Voice& v, Effect e, uint8_t& note);
  void after(Voice& v, Effect e);

  void processframe(int channel);
  void cutnote(Voice& v);
  void runlist(Voice& v);
  void command(Voice& v, Effect e);
  void sweepsquare(Voice& v);
  void sweepfilter(Voice& v);
  void setwave(Voice& v);
  int16_t period(const Voice& v, int note, bool fixed) const;

  const Tune& tune_;
  const int64_t rate_;
  const bool silent_;
  int16_t position_ = 0, step_ = 0;
  int16_t jumpposition_ = 0, jumpstep_ = 0;
  bool jump_ = false, newposition_ = true, stopped_ = false;
  int16_t tempo_ = 6, wait_ = 0;  // frames of a step, and those left
};

}  // namespace zerovura::hvl
