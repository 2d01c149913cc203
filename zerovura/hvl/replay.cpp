// Every few frames each voice reads a step: a note, an instrument, two effects. In each frame
// its instrument changes the volume, the pitch and the wave, in an order that the music relies
// on: what one part sets, a later part of the same frame sees.
//
// Where a song goes depends on its steps alone. So a silent player skips the frames' work.

#include "zerovura/hvl/replay.h"

#include <algorithm>

#include "base/numbers.h"
#include "zerovura/internal/amiga/tables.h"

namespace zerovura::hvl {
namespace {

// Call() moves the song on by one frame, and Mix() then adds samples from what Call() left in the
// voices: waves, their steps, volumes and places. When the frames of a step are used up,
// processstep() turns the next step into settings of a voice, and processframe() works these out
// into one volume and one period. Steps also leave jumps and a tempo in the player, which are
// taken up once all channels are done. Flags such as plantperiod and newposition_ carry a change
// from the part that makes it to the later part that acts on it.
constexpr int kNotes = std::size(amiga::FiveOctaves);  // from 1 on
// period() clamps to this range, so a note outside the table, for which noteperiod() gives 0, ends
// at 113 unless slides or vibrato add more.
constexpr int kShortest = 113, kLongest = 3424;

// Indexed by tune.stereo: at 0 both sides are 128, the middle, and at 4 they are 0 and 255.
// Parse() refuses greater numbers.
constexpr uint8_t kLeft[] = {128, 96, 64, 32, 0}, kRight[] = {128, 160, 193, 225, 255};

int noteperiod(int note) { return note >= 1 && note <= kNotes ? amiga::FiveOctaves[note - 1] : 0; }
// 0x25 is 25. A digit above 9 carries over, so 0x1F gives 10 + 15 = 25.
int decimal(uint8_t param) { return 10 * (param >> 4) + (param & 0xF); }
uint8_t place(uint8_t param) { return uint8_t(int8_t(param) + 128); }

// How much a volume changes in each of some frames.
int16_t slope(int distance, int whole, int frames) {
  // The division drops the rest: from 0 to 64 in 3 frames it gives 16384 / 3 = 5461, or 16383 in
  // all. runenvelope() makes up for it by setting the target itself in the last frame.
  return int16_t(frames ? distance * 256 / frames : whole * 256);
}

}  // namespace

// The player refers to the tune and its voices point into the tune's instruments, so the tune must
// outlive it unchanged. The song must not exceed the number of subsongs. Each voice starts at the
// empty instrument 0, because frames read the instrument before any step has loaded one.
Player::Player(const Tune& tune, int64_t song, int64_t rate, bool silent)
    : voices(tune.channels), tune_(tune), rate_(rate), silent_(silent) {
  if (song > 0) position_ = int16_t(tune.subsongs[song - 1]);
  for (int i = 0; i < tune.channels; i++) {
    Voice& v = voices[i];
    v.instrument = &tune.instruments[0];
    v.filter.at = 32;
    v.pan = v.setpan = (i % 4 == 0 || i % 4 == 3 ? kLeft : kRight)[tune.stereo];
  }
}

// ---- The way through the song ----

void Player::Call() {
  // With tempo 6 the first call reads a step, the sixth brings wait_ to 0 and advances, and the
  // seventh reads the next step.
  if (wait_ == 0) {
    if (newposition_) loadposition();
    newposition_ = false;
    for (int i = 0; i < tune_.channels; i++) processstep(i);
    // Set after all channels, since any of their steps may change tempo_. A delayed step runs
    // later, in processframe(), so its tempo counts from the next step on.
    wait_ = tempo_;
  }
  for (int i = 0; i < tune_.channels; i++) processframe(i);
  if (--wait_ == 0) advance();
  if (silent_) return;
  for (Voice& v : voices) {
    if (v.plantperiod) v.generator.setperiod(v.audioperiod, rate_);
    if (v.ringplantperiod) v.ring.setperiod(v.ringaudioperiod, rate_);
    v.plantperiod = v.ringplantperiod = false;
  }
}

void Player::loadposition() {
  const Position& now = tune_.position(position_);
  const Position& next =
      tune_.position(position_ + 1 == std::ssize(tune_.positions) ? 0 : position_ + 1);
  for (int i = 0; i < tune_.channels; i++) {
    voices[i].track = now.track[i];
    voices[i].transpose = now.transpose[i];
    // For cutnote(), which looks one step ahead and so needs this track at the last step of the
    // current one.
    voices[i].nexttrack = next.track[i];
  }
}

void Player::advance() {
  // The end of a track becomes a jump to step 0 of the next position, so that both cases share the
  // code below. A jump that a step asked for goes first.
  if (!jump_ && ++step_ >= tune_.tracklength) {
    jumpposition_ = position_ + 1;
    jumpstep_ = 0;
    jump_ = true;
  }
  if (!jump_) return;
  jump_ = false;
  position_ = jumpposition_;
  step_ = jumpstep_;
  if (position_ == std::ssize(tune_.positions)) {
    songend = true;
    position_ = int16_t(tune_.restart);
  }
  // Hundreds left by effect 0 must not reach a later jump, because effect B multiplies what it
  // finds here by 100.
  jumpposition_ = jumpstep_ = 0;
  newposition_ = true;
}

// ---- Steps ----

// Whether the step waits for some frames. When they are over, it runs as a whole.
bool Player::delaynote(Voice& v, const Step& step) {
  for (Effect e : step.effects) {
    if (e.fx != 0xE || e.param >> 4 != 0xD) continue;
    // The wait is over and processframe() has called processstep() again: the flag lets the step
    // through instead of delaying it anew.
    if (v.notedelayon) {
      v.notedelayon = false;
      return false;
    }
    if ((e.param & 0xF) >= tempo_) continue;
    v.notedelaywait = e.param & 0xF;
    if (v.notedelaywait) return v.notedelayon = true;
  }
  return false;
}

// The effects run in three rounds because loadinstrument() resets what some of them set. before()
// stores the place, which loading copies; portamento() needs the new wavelength and may take the
// note away; after() sets volumes and the filter, which loading would overwrite.
void Player::processstep(int channel) {
  Voice& v = voices[channel];
  v.volumeslideup = v.volumeslidedown = 0;
  const Position& position = tune_.position(position_);
  const Step& step = tune_.step(position.track[channel], step_);
  if (delaynote(v, step)) return;

  uint8_t note = step.note;
  if (note) v.overridetranspose = Voice::kNoOverride;
  for (Effect e : step.effects) before(v, e);
  if (step.instrument && step.instrument < std::ssize(tune_.instruments))
    loadinstrument(v, tune_.instruments[step.instrument]);
  v.slideon = false;
  for (Effect e : step.effects) portamento(v, e, note);
  if (note) {
    // This holds a note number from 1 on, not a period: period() looks that up after transposing.
    v.trackperiod = note;
    v.plantperiod = true;
  }
  for (Effect e : step.effects) after(v, e);
}

void Player::before(Voice& v, Effect e) {
  const uint8_t param = e.param, low = param & 0xF;
  switch (e.fx) {
    case 0x0:  // hundreds for the next jump
      if (low >= 1 && low <= 9) jumpposition_ = low;
      break;
    case 0x5:
    case 0xA:
      v.volumeslideup = param >> 4;
      v.volumeslidedown = low;
      break;
    case 0x7:
      v.pan = v.setpan = place(param);
      break;
    case 0xB:
      // Effect 0 with 2 and then this one with 0x15 lead to position 15 + 2 * 100 = 215.
      jumpposition_ = int16_t(decimal(param) + jumpposition_ * 100);
      jump_ = true;
      if (position_ >= jumpposition_) songend = true;
      break;
    case 0xD:
      jumpposition_ = position_ + 1;
      jumpstep_ = int16_t(decimal(param) > tune_.tracklength ? 0 : decimal(param));
      jump_ = true;
      break;
    case 0xE:
      if (param >> 4 != 0xC || low >= tempo_) break;
      v.notecutwait = low;
      if (!low) break;
      v.notecuton = true;
      v.hardcutrelease = false;
      break;
    case 0xF:
      tempo_ = param;
      if (param == 0) songend = stopped_ = true;
      break;
  }
}

void Player::loadinstrument(Voice& v, const Instrument& i) {
  v.instrument = &i;
  v.pan = v.setpan;
  v.slidespeed = v.slideperiod = v.slidelimit = 0;
  v.perfsubvolume = 64;
  v.adsrvolume = 0;
  v.generator.at = 0;
  const Envelope& e = i.envelope;
  // The copy counts down the frames that are left, and its volumes become changes per frame. The
  // targets stay in the instrument, where runenvelope() reads them.
  v.adsr = e;
  v.adsr.attackvolume = slope(e.attackvolume, e.attackvolume, e.attackframes);
  v.adsr.decayvolume = slope(e.decayvolume - e.attackvolume, e.decayvolume, e.decayframes);
  v.adsr.releasevolume = slope(e.releasevolume - e.decayvolume, e.releasevolume, e.releaseframes);
  v.wavelength = i.wavelength;
  v.notemaxvolume = i.volume;
  v.vibratocurrent = v.vibratoperiod = 0;
  v.vibratodelay = i.vibratodelay;
  v.vibratodepth = i.vibratodepth;
  v.vibratospeed = i.vibratospeed;
  v.hardcutrelease = i.hardcutrelease;
  v.hardcut = i.hardcutframe;

  auto limits = [](Voice::Sweep& sweep, int a, int b) {
    sweep.on = sweep.slidingin = false;
    sweep.wait = 0;
    sweep.lower = int16_t(std::min(a, b));
    sweep.upper = int16_t(std::max(a, b));
  };
  v.ignoresquare = false;
  // The widths are meant for the longest wave and shrink with shorter ones: at wavelength 3 the
  // shift is 2, and 0x20 becomes 8. setwave() shifts back by as much.
  limits(v.square, i.squarelower >> (5 - i.wavelength), i.squareupper >> (5 - i.wavelength));
  v.ignorefilter = 0;
  limits(v.filter, i.filterlower, i.filterupper);
  v.filter.at = 32;
  v.filterspeed = i.filterspeed;

  v.perfwait = v.perfcurrent = 0;
  v.perfspeed = i.speed;
  v.perflist = true;
  v.ringmix = v.ringplantperiod = v.ringnewwaveform = false;
  v.ring.at = 0;
}

void Player::portamento(Voice& v, Effect e, uint8_t& note) {
  if (e.fx == 0x9) {
    v.square.at = e.param >> (5 - v.wavelength);
    v.ignoresquare = true;
  }
  if (e.fx != 0x3 && e.fx != 0x5) return;
  if (e.fx == 0x3 && e.param) v.slidespeed = e.param;
  // The slide leads to the note, so it is taken away here and trackperiod stays the base. The
  // limit counts from that base: from a period of 400 to one of 300 it is -100.
  if (note) {
    const int to = noteperiod(note), from = noteperiod(v.trackperiod);
    if (from + v.slideperiod != to) v.slidelimit = int16_t(to - from);
    note = 0;
  }
  v.slideon = v.slidewithlimit = true;
}

void Player::after(Voice& v, Effect e) {
  const uint8_t param = e.param, low = param & 0xF;
  switch (e.fx) {
    case 0x1:
    case 0x2:
      v.slidespeed = e.fx == 1 ? -param : param;
      v.slideon = true;
      v.slidewithlimit = false;
      break;
    case 0x4:
      // The first range waits and replaces the value of the next command 0 in the instrument's
      // list. The second sets the filter at once: 0x50 gives 0x10.
      if (param >= 0x01 && param <= 0x3F) v.ignorefilter = param;
      if (param >= 0x41 && param <= 0x7F) v.filter.at = param - 0x40;
      break;
    case 0xC:
      if (param <= 0x40) v.notemaxvolume = param;
      if (param >= 0x50 && param <= 0x90)
        for (Voice& each : voices) each.trackmastervolume = param - 0x50;
      if (param >= 0xA0 && param <= 0xE0) v.trackmastervolume = param - 0xA0;
      break;
    case 0xE:
      switch (param >> 4) {
        case 0x1:
          v.slideperiod -= low;
          v.plantperiod = true;
          break;
        case 0x2:
          v.slideperiod += low;
          v.plantperiod = true;
          break;
        case 0x4:
          v.vibratodepth = low;
          break;
        case 0xA:
          v.notemaxvolume = std::min(v.notemaxvolume + low, 64);
          break;
        case 0xB:
          v.notemaxvolume = std::max(v.notemaxvolume - low, 0);
          break;
        case 0xF:
          // Holds the present transposition until the next note, even if loadposition() brings
          // another one meanwhile.
          if (low == 1 && !tune_.ahx && tune_.version >= 1) v.overridetranspose = v.transpose;
          break;
      }
      break;
  }
}

// ---- Frames ----

// An instrument may end its notes some frames before the next one begins.
void Player::cutnote(Voice& v) {
  // With tempo 6 and hardcut 2, the first frame sets a wait of 4, frames 1 to 4 count it down, and
  // the cut comes in frame 5, so that 2 frames remain. Clearing hardcut in the second frame keeps
  // the wait from being set again. A cut that the step itself asked for goes first.
  if (v.hardcut) {
    const bool here = step_ + 1 < tune_.tracklength;
    if (tune_.step(here ? v.track : v.nexttrack, here ? step_ + 1 : 0).instrument) {
      if (v.notecuton) {
        v.hardcut = 0;
      } else {
        v.notecuton = true;
        v.notecutwait = int16_t(std::max(0, tempo_ - v.hardcut));
        v.hardcutframes = tempo_ - v.notecutwait;
      }
    }
  }
  if (!v.notecuton) return;
  if (v.notecutwait > 0) {
    v.notecutwait--;
    return;
  }
  v.notecuton = false;
  if (!v.hardcutrelease) {
    v.notemaxvolume = 0;
    return;
  }
  const int distance = v.instrument->envelope.releasevolume * 256 - v.adsrvolume;
  // The other stages get 0 frames, so runenvelope() starts the release in this same frame. From 64
  // * 256 to 0 in 2 frames, each step is -8192.
  v.adsr = {.releaseframes = v.hardcutframes,
            .releasevolume = int16_t(v.hardcutframes ? distance / v.hardcutframes : 0)};
}

namespace {

void runenvelope(Voice& v) {
  Envelope& left = v.adsr;
  const Envelope& e = v.instrument->envelope;
  // Returns whether the stage still had frames, so that one stage at most moves the volume in a
  // frame. A stage of 0 frames is skipped, and its target is not set.
  auto stage = [&](int16_t& frames, int16_t step, int16_t target) {
    if (frames == 0) return false;
    v.adsrvolume += step;
    if (--frames == 0) v.adsrvolume = target * 256;
    return true;
  };
  if (stage(left.attackframes, left.attackvolume, e.attackvolume)) return;
  if (stage(left.decayframes, left.decayvolume, e.decayvolume)) return;
  if (left.sustainframes)
    left.sustainframes--;
  else
    stage(left.releaseframes, left.releasevolume, e.releasevolume);
}

void slide(Voice& v) {
  if (!v.slidewithlimit) {
    v.slideperiod += v.slidespeed;
    v.plantperiod = true;
    return;
  }
  const int distance = v.slidelimit - v.slideperiod;
  if (distance == 0) return;
  const int step = distance > 0 ? v.slidespeed : -v.slidespeed;
  // Keeps the slide from passing its limit: towards -100 at speed 30 it goes -30, -60, -90 and
  // then -100.
  const bool crosses = distance > 0 ? step > distance : step < distance;
  v.slideperiod = int16_t(crosses ? v.slidelimit : v.slideperiod + step);
  v.plantperiod = true;
}

void vibrate(Voice& v) {
  if (v.vibratodelay > 0) {
    v.vibratodelay--;
    return;
  }
  v.vibratoperiod = int16_t(amiga::Sine(v.vibratocurrent) * v.vibratodepth >> 7);
  v.plantperiod = true;
  v.vibratocurrent = (v.vibratocurrent + v.vibratospeed) & 63;
}

}  // namespace

void Player::processframe(int channel) {
  Voice& v = voices[channel];
  if (v.notedelayon) {
    // A delay of 2 is counted down in this call and the next; the third call runs the step, and
    // its frame follows at once.
    if (v.notedelaywait <= 0)
      processstep(channel);
    else
      v.notedelaywait--;
  }
  // Delayed steps had to run before this, as they may hold a jump or a tempo.
  if (silent_) return;

  cutnote(v);
  runenvelope(v);
  v.notemaxvolume =
      int16_t(std::clamp(v.notemaxvolume + v.volumeslideup - v.volumeslidedown, 0, 64));
  if (v.slideon) slide(v);
  if (v.vibratodepth) vibrate(v);
  if (v.perflist) runlist(v);
  if (v.perfslideon) {
    v.perfslideperiod -= v.perfslidespeed;
    if (v.perfslideperiod) v.plantperiod = true;
  }
  if (v.waveform == 2 && v.square.on) sweepsquare(v);
  if (v.filter.on) sweepfilter(v);
  setwave(v);

  // Must follow setwave(), which switches ringmix on: so the ring has its period from its first
  // frame.
  if (v.ringmix) v.ringaudioperiod = period(v, v.ringbaseperiod, v.ringfixed);
  v.audioperiod = period(v, v.instrumentperiod, v.fixednote);
  // Each factor is full at 64: an envelope of 64, a note volume of 32, a list volume of 64 and a
  // master volume of 32 give 16.
  const int volume = (v.adsrvolume >> 8) * v.notemaxvolume >> 6;
  v.audiovolume = uint8_t((volume * v.perfsubvolume >> 6) * v.trackmastervolume >> 6);
}

int16_t Player::period(const Voice& v, int note, bool fixed) const {
  if (!fixed) {
    const bool over = v.overridetranspose != Voice::kNoOverride;
    // Both notes count from 1, hence the -1: entry note 13 over track note 25 is note 37.
    note += (over ? v.overridetranspose : v.transpose) + v.trackperiod - 1;
  }
  int period = noteperiod(std::min(note, kNotes)) + v.perfslideperiod + v.vibratoperiod;
  if (!fixed) period += v.slideperiod;
  return int16_t(std::clamp(period, kShortest, kLongest));
}

// ---- The instrument's list ----

void Player::runlist(Voice& v) {
  const std::vector<Entry>& list = v.instrument->list;
  if (v.perfcurrent >= std::ssize(list)) {
    if (v.perfwait)
      v.perfwait--;
    else
      v.perfslidespeed = 0;
    return;
  }
  const int before = v.perfwait--;
  // The wait counts as a signed byte, so 128 and above do not wait. 128 itself needs its own test,
  // since it has just become 127. A speed of 3 gives an entry 3 frames.
  if (before != 128 && int8_t(v.perfwait) > 0) return;
  const Entry& entry = list[v.perfcurrent++];
  // The wait and the next index are set before the commands run, because command F may replace the
  // wait and command 5 the index.
  v.perfwait = v.perfspeed;
  if (entry.waveform) {
    v.waveform = entry.waveform - 1;
    v.newwaveform = true;
    v.perfslidespeed = v.perfslideperiod = 0;
  }
  v.perfslideon = false;
  for (Effect e : entry.effects) command(v, e);
  if (!entry.note) return;
  v.instrumentperiod = entry.note;
  v.plantperiod = true;
  v.fixednote = entry.fixed;
}

void Player::command(Voice& v, Effect e) {
  const uint8_t param = e.param;
  auto toggle = [](Voice::Sweep& sweep, int digit) {
    sweep.init = sweep.on = !sweep.on;
    sweep.sign = digit == 0xF ? -1 : 1;
  };
  switch (e.fx) {
    case 0x0:
      if (param < 1 || param > 63) break;
      v.filter.at = v.ignorefilter ? v.ignorefilter : param;
      v.ignorefilter = 0;
      v.newwaveform = true;
      break;
    case 0x1:
    case 0x2:
      v.perfslidespeed = e.fx == 1 ? param : -param;
      v.perfslideon = true;
      break;
    case 0x3:
      if (!v.ignoresquare) v.square.at = param >> (5 - v.wavelength);
      v.ignoresquare = false;
      break;
    case 0x4:
      // 0x00 and 0x01 switch the square's sweep, 0x10 the filter's, and 0x11 both.
      if (param == 0 || param & 0xF) toggle(v.square, param & 0xF);
      if (param >> 4) toggle(v.filter, param >> 4);
      break;
    case 0x5:
      v.perfcurrent = param;
      break;
    case 0x7:
    case 0x8: {
      const int note = param & 0x7F;
      if (note < 1 || note > 60) {
        v.ringbaseperiod = 0;
        v.ringfixed = v.ringnewwaveform = v.ringmix = false;
        break;
      }
      v.ringbaseperiod = int16_t(note);
      // From 0x80 on, the ring follows the track's note and its slides; below, it keeps its own
      // note.
      v.ringfixed = param < 0x80;
      v.ringwaveform = e.fx - 7;
      v.ringnewwaveform = v.ringplantperiod = true;
      break;
    }
    case 0x9:
      v.pan = place(param);
      break;
    case 0xC:
      if (param <= 64) v.notemaxvolume = param;
      if (param >= 80 && param <= 144) v.perfsubvolume = param - 80;
      if (param >= 160 && param <= 224) v.trackmastervolume = param - 160;
      break;
    case 0xF:
      v.perfspeed = v.perfwait = param;
      break;
  }
}

// ---- Waves ----

// The first step leads from wherever the value is towards the limits.
void Voice::Sweep::begin() {
  if (!init) return;
  init = false;
  if (at <= lower)
    slidingin = true, sign = 1;
  else if (at >= upper)
    slidingin = true, sign = -1;
}

void Voice::Sweep::turn() {
  if (at == lower || at == upper) {
    // Coming from outside, the value must go on past the first limit it meets. With limits 8 and
    // 20 and a start at 3, it passes 8 to 9 and first turns at 20; without the flag it would turn
    // back at 8.
    if (slidingin)
      slidingin = false;
    else
      sign = -sign;
  }
  at += sign;
}

void Player::sweepsquare(Voice& v) {
  if (--v.square.wait > 0) return;
  v.square.begin();
  v.square.turn();
  v.plantsquare = true;
  v.square.wait = v.instrument->squarespeed;
}

void Player::sweepfilter(Voice& v) {
  if (--v.filter.wait > 0) return;
  v.filter.begin();
  // Speeds below 4 take several steps in a frame, 5 at speed 0 and 2 at speed 3. From 4 on it is
  // one step every speed - 3 frames.
  for (int n = v.filterspeed < 4 ? 5 - v.filterspeed : 1; n; n--) v.filter.turn();
  v.filter.at = std::clamp<int16_t>(v.filter.at, 1, 63);
  v.newwaveform = true;
  v.filter.wait = std::max(v.filterspeed - 3, 1);
}

namespace {

// Fills the buffer with a wave of 4 << length samples.
void repeat(std::array<int8_t, kBuffer>& buffer, const int8_t* wave, int length) {
  const int size = 4 << length;
  // Sizes run from 4 to 128 and all divide 640, so the last copy ends exactly at the end of the
  // buffer.
  for (int at = 0; at < kBuffer; at += size) std::copy_n(wave, size, &buffer[at]);
}

}  // namespace

void Player::setwave(Voice& v) {
  const Waves& waves = Waves::get();
  const int filter = v.filter.at;
  if (v.waveform == 2 || v.plantsquare) v.waveform = 2, v.newwaveform = true;
  if (v.waveform == 3) v.newwaveform = true;
  v.plantsquare = false;

  if (v.ringnewwaveform) {
    v.ringmix = true;
    const int plain = 32;
    repeat(
        v.ring.wave,
        v.ringwaveform ? waves.sawtooth(plain, v.wavelength) : waves.triangle(plain, v.wavelength),
        v.wavelength);
  }
  if (!v.newwaveform) return;
  switch (v.waveform) {
    case 0:
      repeat(v.generator.wave, waves.triangle(filter, v.wavelength), v.wavelength);
      break;
    case 1:
      repeat(v.generator.wave, waves.sawtooth(filter, v.wavelength), v.wavelength);
      break;
    case 2: {
      // The second half of the widths sounds like the first.
      int width = base::shl<int>(v.square.at, 5 - v.wavelength);
      if (width > 32) width = 64 - width;
      const int8_t* square = waves.square(filter, std::max(width, 1));
      std::array<int8_t, 128> wave;
      // Thins 128 samples out to the wave's length: at wavelength 3 it takes every fourth, 32 in
      // all.
      for (int i = 0; i < 4 << v.wavelength; i++) wave[i] = square[i * (32 >> v.wavelength)];
      repeat(v.generator.wave, wave.data(), v.wavelength);
      break;
    }
    case 3: {
      // The mask allows starts up to 1278, so each noise must hold at least 1278 + 640 samples.
      // The first start, from 640, is 128.
      std::copy_n(waves.noise(filter) + (v.noise & 0x4FE), kBuffer, v.generator.wave.begin());
      const uint32_t seed = uint32_t(v.noise) + 2239384;
      // The right shift is signed and fills with the sign bit, so this is not a plain rotation.
      // The sums are unsigned so that they may wrap.
      const uint32_t turned = uint32_t(int32_t(seed) >> 8) | seed << 24;
      v.noise = int32_t(((turned + 782323) ^ 75) - 6735);
      break;
    }
    default:
      v.generator.wave.fill(0);
  }
}

// ---- Sound ----

void Generator::setperiod(int period, int64_t rate) {
  const float samples = 232449441792.f / float(std::max(period, 1));
  step = uint32_t(double(samples) / double(rate));
  if (step > kEnd) step -= kEnd;
  // Mix() divides by the step, so it must not be 0.
  step = std::max<uint32_t>(step, 1);
}

void Player::Mix(std::span<int32_t> left, std::span<int32_t> right) {
  const Panning& panning = Panning::get();
  for (Voice& v : voices) {
    const int l = panning.left[v.pan], r = panning.right[v.pan], volume = v.audiovolume;
    Generator &a = v.generator, &b = v.ring;
    for (size_t i = 0; i < left.size();) {
      // As far as neither wave ends.
      auto run = [](Generator& g) {
        if (g.at >= Generator::kEnd) g.at -= Generator::kEnd;
        // Counts the samples until the position reaches the end: 10 before it with step 4, that is
        // 9 / 4 + 1 = 3. The inner loop can then read without testing, and the next run wraps the
        // position.
        return (Generator::kEnd - 1 - g.at) / g.step + 1;
      };
      size_t end = std::min<size_t>(left.size(), i + run(a));
      if (v.ringmix) end = std::min<size_t>(end, i + run(b));
      for (; i < end; i++) {
        int sample = a.wave[a.at >> 16];
        a.at += a.step;
        if (v.ringmix) {
          sample = sample * b.wave[b.at >> 16] >> 7;
          b.at += b.step;
        }
        left[i] += sample * volume * l >> 7;
        right[i] += sample * volume * r >> 7;
      }
    }
  }
}

}  // namespace zerovura::hvl
