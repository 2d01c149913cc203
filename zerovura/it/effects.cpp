// What the entries of a row do: initCommand() when the row is read, command() in each of its
// later ticks. The volume column has commands of its own, which run beside the others.
//
// The handling of a note works on a copy of the channel's flags and writes it back at its
// end, so what is set in between is gone. Songs were made with that, and it stays.

#include <algorithm>

#include "zerovura/internal/amiga/tables.h"
#include "zerovura/it/player.h"

namespace zerovura::it {
namespace {

constexpr uint8_t kSlides[] = {1, 4, 8, 16, 32, 64, 96, 128, 255};  // of the volume column's G

// As far as a wave of this depth moves something.
int swing(int8_t value, uint8_t depth) { return (value * depth * 4 + 128) >> 8; }

// A value that a step moves, but not past the end that it goes to.
int moved(int value, int step, int highest) {
  return step > 0 ? std::min(value + step, highest) : std::max(value + step, 0);
}

// Counts down; true when it is time.
bool counted(uint8_t& counter) { return int8_t(--counter) <= 0; }

// A volume that wraps below 0.
uint8_t clampVolume(uint8_t volume) { return volume >= 128 ? 0 : std::min<uint8_t>(volume, 64); }

void remember(uint8_t& memory, uint8_t value) {
  if (value) memory = value;
}

}  // namespace

// ---- Notes ----

void Player::initNoCommand(HostChn& c) {
  auto hcFlags = uint8_t(c.flags);
  SlaveChn* v = c.voice();
  if (!c.has(HostChn::Note | HostChn::Ins)) return noOldEffect(c, hcFlags);
  if (c.translatedNote >= 120) {
    if (!v) return noOldEffect(c, hcFlags);
    if (c.translatedNote == 255) {
      v->flags |= SlaveChn::NoteOff;
      return initNoCommand11(c, *v, hcFlags);
    }
    if (c.translatedNote == 254) {
      hcFlags &= ~HostChn::ChanOn;
      v->flags |= SlaveChn::NoteStop;
    } else {
      v->flags |= SlaveChn::Fading;
    }
    return noOldEffect(c, hcFlags);
  }
  if (v) {
    if (!c.has(HostChn::Note) && v->note == c.rawNote && v->insNum == c.ins)
      return noOldEffect(c, hcFlags);
    if (c.has(HostChn::Vol) && c.rawVolColumn >= 193 && c.rawVolColumn <= 202)
      return initVolumeEffect(c);
  }

  v = allocateChannel(c, hcFlags);
  if (!v) return noOldEffect(c, hcFlags);
  v->vol = v->volSet = c.volSet;
  const Sample& s = *v->smpPtr;
  if (!instrumentMode() && s.defPan & 0x80) c.chnPan = v->pan = s.defPan & 0x7F;
  v->restart();
  v->frequency = v->frequencySet =
      int32_t(uint64_t(s.c5Speed) * t_.pitchTable[c.translatedNote] >> 16);
  hcFlags = uint8_t((hcFlags | HostChn::ChanOn) & ~HostChn::TonePortaOn);
  initNoCommand11(c, *v, hcFlags);
}

void Player::initNoCommand11(HostChn& c, SlaveChn& v, uint8_t hcFlags) {
  getLoopInformation(v);
  if (!c.has(HostChn::Ins | HostChn::Vol)) return initNoCommand3(c, hcFlags);
  if (instrumentMode() && mode(Header::OldEffects) && c.has(HostChn::Ins) && c.ins >= 1 &&
      c.ins <= kInstruments) {
    v.fadeOut = 1024;
    initPlayInstrument(c, v, m.ins[c.ins - 1]);
  }
  noOldEffect(c, hcFlags);
}

void Player::noOldEffect(HostChn& c, uint8_t hcFlags) {
  auto setVolume = [&](uint8_t volume) {
    c.volSet = volume;
    if (hcFlags & HostChn::ChanOn) c.slave->setVol(volume);
  };
  if (c.has(HostChn::Vol)) {
    if (c.rawVolColumn <= 64) {
      setVolume(c.rawVolColumn);
      return initNoCommand3(c, hcFlags);
    }
    if (c.rawVolColumn >= 128 && c.rawVolColumn <= 192) {
      c.flags = uint16_t((c.flags & 0xFF00) | hcFlags);
      setPan(c, c.rawVolColumn - 128);
    }
  }
  if (c.has(HostChn::Ins) && c.smp >= 1 && c.smp <= kSamples) setVolume(m.smp[c.smp - 1].vol);
  initNoCommand3(c, hcFlags);
}

void Player::initNoCommand3(HostChn& c, uint8_t hcFlags) {
  const bool random = c.is(HostChn::ApplyRandom);
  c.flags = uint16_t((c.flags & 0xFF00) | hcFlags);
  if (random) applyRandomValues(c);
  initVolumeEffect(c);
}

// ---- The volume column ----

void Player::initVolumeEffect(HostChn& c) {
  if (!c.has(HostChn::Vol)) return;
  int x = (c.rawVolColumn & 0x7F) - 65;
  if (x < 0) return;  // a plain volume or pan
  if (c.rawVolColumn >= 128) x = (c.rawVolColumn & 0x7F) - 5;
  c.volCmd = uint8_t(x / 10);
  const auto p = uint8_t(x % 10);
  if (p) {
    if (c.volCmd < 4) c.volCmdVal = p;
    if (c.volCmd == 4 || c.volCmd == 5) c.efxEFG = 4 * p;
    if (c.volCmd == 6) portaMemory(c) = kSlides[p - 1];
  }

  const bool on = c.voice();
  if (on) {
    if (c.volCmd == 0) return setVol(c, std::min(c.volSet + c.volCmdVal, 64));
    if (c.volCmd == 1) return setVol(c, std::max(c.volSet - c.volCmdVal, 0));
    c.flags |= HostChn::VolEffectTicks;
    if (c.volCmd == 6) return initG11(c);
  }
  if (c.volCmd < 7) return;
  if (p) c.vibratoDepth = 4 * p;
  if (on) initVibrato(c);
}

void Player::volumeEffect(HostChn& c) {
  switch (c.volCmd & 7) {
    case 2:
    case 3: {
      const int volume = c.volSet + (c.volCmd & 1 ? -c.volCmdVal : c.volCmdVal);
      if (volume < 0 || volume > 64) c.flags &= ~HostChn::VolEffectTicks;
      return setVol(c, std::clamp(volume, 0, 64));
    }
    case 4:
      return slide(c, *c.slave, -4 * c.efxEFG);
    case 5:
      return slide(c, *c.slave, 4 * c.efxEFG);
    case 6:
      return volumeCommandG(c);
    case 7:
      return commandH(c);
  }
}

// ---- What commands share ----

void Player::setVol(HostChn& c, int volume) {
  c.volSet = uint8_t(volume);
  if (SlaveChn* v = c.voice()) v->setVol(c.volSet);
}

void Player::setPan(HostChn& c, uint8_t pan) {
  c.chnPan = pan;
  if (SlaveChn* v = c.voice()) v->setPan(pan);
}

void Player::setChnVol(HostChn& c, uint8_t volume) {
  c.chnVol = volume;
  SlaveChn* v = c.voice();
  if (!v) return;
  v->chnVol = volume;
  v->flags |= SlaveChn::RecalcVol;
}

void Player::setGlobalVolume(int volume) {
  globalVolume_ = uint16_t(volume);
  recalcAll_ = true;
}

// A slide of the pitch that stays.
void Player::slide(HostChn& c, SlaveChn& v, int by) {
  pitchSlideUp(c, v, by);
  v.frequencySet = v.frequency;
}

uint8_t& Player::portaMemory(HostChn& c) {
  return mode(Header::CompatibleGxx) ? c.efxGCompat : c.efxEFG;
}

// ---- The commands ----

void Player::initCommand(HostChn& c) {
  const uint8_t xx = c.cmdVal;
  switch (c.cmd & 31) {
    case 1:  // A: speed
      if (xx) {
        currentTick_ += xx - currentSpeed_;
        currentSpeed_ = xx;
      }
      return initNoCommand(c);
    case 2:  // B: position
      processOrder_ = uint16_t(xx - 1);
      processRow_ = 0xFFFE;
      return initNoCommand(c);
    case 3:  // C: row of the next pattern
      if (!patternLooping_) {
        breakRow_ = xx;
        processRow_ = 0xFFFE;
      }
      return initNoCommand(c);
    case 4:  // D: volume slide
      remember(c.efxDKL, xx);
      initNoCommand(c);
      if (c.voice()) initD7(c);
      return;
    case 5:  // E and F: pitch
      return initEF(c, -1);
    case 6:
      return initEF(c, 1);
    case 7:  // G: slide to a note
      remember(portaMemory(c), xx);
      return c.voice() ? initG11(c) : initNoCommand(c);
    case 8:  // H: vibrato
      return initH(c, false);
    case 9:  // I: tremor
      remember(c.efxI, xx);
      initNoCommand(c);
      if (!c.voice()) return;
      c.flags |= HostChn::TickEffectWhileOn;
      c.tremorOn = (c.efxI >> 4) + mode(Header::OldEffects);
      c.tremorOff = (c.efxI & 15) + mode(Header::OldEffects);
      return commandI(c);
    case 10:  // J: arpeggio
      remember(c.efxJ, xx);
      initNoCommand(c);
      c.arpeggioStep = 0;
      if (!c.voice()) return;
      c.flags |= HostChn::TickEffectWhileOn;
      c.arpeggio = {uint8_t(60 + (c.efxJ >> 4)), uint8_t(60 + (c.efxJ & 15))};
      return;
    case 11:  // K: vibrato and volume slide
      remember(c.efxDKL, xx);
      initNoCommand(c);
      if (!c.voice()) return;
      initVibrato(c);
      initD7(c);
      c.flags |= HostChn::TickEffectAlways;
      return;
    case 12:  // L: slide to a note and volume slide
      remember(c.efxDKL, xx);
      if (!c.voice()) return;
      initG11(c);
      return initD7(c);
    case 13:  // M: channel volume
      initNoCommand(c);
      if (xx <= 64) setChnVol(c, xx);
      return;
    case 14:  // N: its slide
      return initN(c);
    case 15:  // O: sample offset
      return initO(c);
    case 16:  // P: pan slide
      return initP(c);
    case 17:  // Q: retrigger
      remember(c.efxQ, xx);
      initNoCommand(c);
      if (!c.voice()) return;
      c.flags |= HostChn::TickEffectWhileOn;
      if (!c.has(HostChn::Note)) return commandQ(c);
      c.retrigCount = c.efxQ & 15;
      return;
    case 18:  // R: tremolo
      return initR(c);
    case 19:  // S: all others
      return initS(c);
    case 20:  // T: tempo
      remember(c.efxT, xx);
      if (c.efxT >= 0x20) tempo_ = c.efxT;
      initNoCommand(c);
      if (c.efxT < 0x20) c.flags |= HostChn::TickEffectAlways;
      return;
    case 21:  // U: fine vibrato
      return initH(c, true);
    case 22:  // V: global volume
      if (xx <= 128) setGlobalVolume(xx);
      return initNoCommand(c);
    case 23:  // W: its slide
      return initW(c);
    case 24:  // X: pan
      initNoCommand(c);
      return setPan(c, uint8_t((xx + 2) / 4));
    case 25:  // Y: panbrello
      remember(c.panbrelloSpeed, xx >> 4);
      remember(c.panbrelloDepth, 2 * (xx & 15));
      initNoCommand(c);
      if (!c.voice()) return;
      c.flags |= HostChn::TickEffectWhileOn;
      return commandY(c);
    case 26:  // Z: macro
      initNoCommand(c);
      return midiTranslate(
          &c, c.voice(),
          xx & 0x80 ? kFixedMacros + 32 * (xx & 0x7F) : kParameterMacros + 32 * (c.efxSFx & 15));
    default:
      return initNoCommand(c);
  }
}

void Player::command(HostChn& c) {
  SlaveChn* v = c.slave;
  switch (c.cmd & 31) {
    case 4:
      return commandD(c, c.volSlideDelta);
    case 5:
      return slide(c, *v, -c.slideSpeed);
    case 6:
      return slide(c, *v, c.slideSpeed);
    case 7:
      return commandG(c);
    case 8:
    case 21:
      return commandH(c);
    case 9:
      return commandI(c);
    case 10:
      return commandJ(c);
    case 11:
      commandH(c);
      return commandD(c, c.volSlideDelta);
    case 12:
      if (c.is(HostChn::TonePortaOn)) {
        commandG(c);
        c.flags |= HostChn::TickEffectWhileOn;
      }
      return commandD(c, c.volSlideDelta);
    case 14:
      return setChnVol(c, uint8_t(std::clamp(c.chnVol + c.slideDelta, 0, 64)));
    case 16: {
      const int pan = c.voice() ? v->panSet : c.chnPan;
      return setPan(c, uint8_t(std::clamp(pan - c.slideDelta, 0, 64)));
    }
    case 17:
      return commandQ(c);
    case 18:
      return commandR(c);
    case 19:
      return commandS(c);
    case 20:
      return commandT(c);
    case 23:
      return setGlobalVolume(std::clamp(globalVolume_ + c.slideDelta, 0, 128));
    case 25:
      return commandY(c);
  }
}

void Player::initD7(HostChn& c) {
  const int up = c.efxDKL >> 4, down = c.efxDKL & 15;
  c.slave->flags |= SlaveChn::RecalcVol;
  if (!up || !down) {
    c.volSlideDelta = int8_t(up ? up : -down);
    c.flags |= HostChn::TickEffectWhileOn;
    if (up + down == 15) commandD(c, c.volSlideDelta);
  } else if (down == 15) {
    setVol(c, std::min(c.volSet + up, 64));
    c.volSlideDelta = 0;
  } else if (up == 15) {
    setVol(c, std::max(c.volSet - down, 0));
    c.volSlideDelta = 0;
  }
}

void Player::commandD(HostChn& c, int change) {
  const auto volume = uint8_t(c.volSet + change);
  if (volume > 64) c.flags &= ~HostChn::TickEffectWhileOn;
  setVol(c, clampVolume(volume));
}

void Player::initEF(HostChn& c, int way) {
  remember(c.efxEFG, c.cmdVal);
  initNoCommand(c);
  SlaveChn* v = c.voice();
  if (!v || !c.efxEFG) return;
  if (c.efxEFG < 0xE0) {
    c.slideSpeed = 4 * c.efxEFG;
    c.flags |= HostChn::TickEffectWhileOn;
  } else {
    slide(c, *v, way * (c.efxEFG & 15) * (c.efxEFG < 0xF0 ? 1 : 4));
  }
}

// ---- G: slides to a note ----

// Takes the entry for a channel that has a voice, which plays on.
void Player::initG11(HostChn& c) {
  SlaveChn& v = *c.slave;
  if (c.has(HostChn::Ins) && c.smp) {
    bool changed = mode(Header::CompatibleGxx);
    if (changed) {
      c.smp = v.smp + 1;
      v.smpVol = uint8_t(2 * v.smpPtr->globVol);
    } else if (c.smp != HostChn::MidiNote) {
      changed = v.insNum != c.ins;
      v.note = c.rawNote;
      v.insNum = c.ins;
      if (v.smp != c.smp - 1) {
        if (!gxxChangeSample(c, v, c.smp - 1)) return;
        changed = true;
      }
    }
    if (instrumentMode() && changed && c.ins >= 1 && c.ins <= kInstruments) {
      const bool on = v.is(SlaveChn::On);
      v.fadeOut = 1024;
      initPlayInstrument(c, v, m.ins[c.ins - 1]);
      if (on) v.flags &= ~SlaveChn::NewNote;
      v.smpVol = uint8_t(m.ins[c.ins - 1].globVol * v.smpVol / 128);
    }
  }

  if (instrumentMode() || c.has(HostChn::Note)) {
    if (c.translatedNote < 120) {
      if (c.smp != HostChn::MidiNote) v.note = c.rawNote;
      c.portaFreq = int32_t(uint64_t(v.smpPtr->c5Speed) * t_.pitchTable[c.translatedNote] >> 16);
      c.flags |= HostChn::TonePortaOn;
    } else if (c.voice()) {
      if (c.translatedNote == 254) {
        c.flags &= ~HostChn::ChanOn;
        v.flags = SlaveChn::NoteStop;
      } else if (c.translatedNote == 255) {
        v.flags |= SlaveChn::NoteOff;
        getLoopInformation(v);
      } else {
        v.flags |= SlaveChn::Fading;
      }
    }
  }

  if (c.has(HostChn::Vol) && c.rawVolColumn <= 64) {
    setVol(c, c.rawVolColumn);
  } else if (c.has(HostChn::Vol) && c.rawVolColumn >= 128 && c.rawVolColumn <= 192) {
    setPan(c, c.rawVolColumn - 128);
  } else if (c.has(HostChn::Ins)) {
    setVol(c, v.smpPtr->vol);
  }

  const int speed = 4 * portaMemory(c);
  if (c.is(HostChn::TonePortaOn) && speed) {
    c.slideSpeed = uint16_t(speed);
    if (v.frequencySet != c.portaFreq) {
      c.slideUp = c.portaFreq >= v.frequencySet;
      if (!c.is(HostChn::VolEffectTicks)) c.flags |= HostChn::TickEffectWhileOn;
    }
  }
  if (!c.is(HostChn::VolEffectTicks)) initVolumeEffect(c);
}

// Gives whether there is such a sample; else the voice ends.
bool Player::gxxChangeSample(HostChn& c, SlaveChn& v, uint8_t smp) {
  v.flags = uint16_t((v.flags & 0x1FF) | SlaveChn::NewNote);
  v.smpPtr = &m.smp[smp % kSamples];
  v.smp = smp;
  v.autoVibratoDepth = 0;
  v.loopDirection = false;
  v.restart();
  v.smpVol = uint8_t(2 * v.smpPtr->globVol);
  if (v.smpPtr->flags & Sample::HasData) {
    getLoopInformation(v);
    return true;
  }
  v.flags = SlaveChn::NoteStop;
  c.flags &= ~HostChn::ChanOn;
  return false;
}

// Gives whether the note is reached, even if the slide went out of all bounds on its way up.
bool Player::portaTick(HostChn& c, int speed, bool up) {
  SlaveChn& v = *c.slave;
  pitchSlideUp(c, v, up ? speed : -speed);
  const bool stopped = up && v.is(SlaveChn::NoteStop);
  if (!stopped && (up ? v.frequency < c.portaFreq : v.frequency > c.portaFreq)) {
    v.frequencySet = v.frequency;
    return false;
  }
  if (stopped) {
    v.flags &= ~SlaveChn::NoteStop;
    c.flags |= HostChn::ChanOn;
  }
  v.frequency = v.frequencySet = c.portaFreq;
  c.flags &= ~HostChn::TonePortaOn;
  return true;
}

void Player::commandG(HostChn& c) {
  if (c.is(HostChn::TonePortaOn) && portaTick(c, c.slideSpeed, c.slideUp))
    c.flags &= ~(HostChn::TickEffectWhileOn | HostChn::TickEffectAlways);
}

void Player::volumeCommandG(HostChn& c) {
  if (c.is(HostChn::TonePortaOn) && portaTick(c, 4 * portaMemory(c), c.slideUp))
    c.flags &= ~HostChn::VolEffectTicks;
}

// ---- Waves ----

void Player::initH(HostChn& c, bool fine) {
  if (c.has(HostChn::Note) && (fine || c.rawNote < 120)) {
    c.vibratoPos = 0;
    c.lastVibratoData = 0;
  }
  remember(c.vibratoSpeed, 4 * (c.cmdVal >> 4));
  remember(c.vibratoDepth, (c.cmdVal & 15) * (fine ? 1 : 4) * (mode(Header::OldEffects) ? 2 : 1));
  initNoCommand(c);
  if (!c.voice()) return;
  c.flags |= HostChn::TickEffectWhileOn;
  initVibrato(c);
}

void Player::initVibrato(HostChn& c) {
  if (mode(Header::OldEffects)) {
    commandH5(c, c.lastVibratoData);
  } else {
    commandH(c);
  }
}

void Player::commandH(HostChn& c) {
  c.vibratoPos += c.vibratoSpeed;
  c.lastVibratoData = wave(c.vibratoWaveform, c.vibratoPos);
  commandH5(c, c.lastVibratoData);
}

void Player::commandH5(HostChn& c, int8_t v) {
  const int by = swing(v, c.vibratoDepth);
  pitchSlideUp(c, *c.slave, int8_t(mode(Header::OldEffects) ? -by : by));
}

void Player::initR(HostChn& c) {
  remember(c.tremoloSpeed, 4 * (c.cmdVal >> 4));
  remember(c.tremoloDepth, 2 * (c.cmdVal & 15));
  initNoCommand(c);
  if (!c.voice()) return;
  c.flags |= HostChn::TickEffectWhileOn;
  if (mode(Header::OldEffects)) {
    tremolo(c, SlaveChn::RecalcFinalVol);
  } else {
    commandR(c);
  }
}

void Player::commandR(HostChn& c) {
  c.tremoloPos += c.tremoloSpeed;
  c.lastTremoloData = wave(c.tremoloWaveform, c.tremoloPos);
  tremolo(c, SlaveChn::RecalcVol);
}

void Player::tremolo(HostChn& c, uint16_t recalc) {
  const auto by = int8_t(swing(c.lastTremoloData, c.tremoloDepth));
  c.slave->vol = uint8_t(std::clamp(c.slave->vol + by, 0, 64));
  c.slave->flags |= recalc;
}

void Player::commandY(HostChn& c) {
  SlaveChn* v = c.voice();
  if (!v) return;
  if (c.panbrelloWaveform < 3) {
    c.panbrelloPos += c.panbrelloSpeed;
    c.lastPanbrelloData = wave(c.panbrelloWaveform, c.panbrelloPos);
  } else if (counted(c.panbrelloPos)) {  // noise that changes only so often
    c.panbrelloPos = c.panbrelloSpeed;
    c.lastPanbrelloData = wave(3, 0);
  }
  if (v->panSet == SlaveChn::Surround) return;
  v->pan = uint8_t(std::clamp(v->panSet + swing(c.lastPanbrelloData, c.panbrelloDepth), 0, 64));
  v->flags |= SlaveChn::RecalcPan;
}

void Player::commandI(HostChn& c) {
  c.slave->flags |= SlaveChn::RecalcVol;
  if (counted(c.tremorCount)) {
    c.tremorOnOff = !c.tremorOnOff;
    c.tremorCount = c.tremorOnOff ? c.tremorOn : c.tremorOff;
  }
  if (!c.tremorOnOff) c.slave->vol = 0;
}

void Player::commandJ(HostChn& c) {
  c.arpeggioStep = uint8_t((c.arpeggioStep + 1) % 3);
  if (!c.arpeggioStep) return;
  SlaveChn& v = *c.slave;
  const uint64_t product =
      uint64_t(uint32_t(v.frequency)) * t_.pitchTable[c.arpeggio[c.arpeggioStep - 1]];
  v.frequency = product >> 48 ? 0 : int32_t(uint32_t(product >> 16));
  v.flags |= SlaveChn::FreqChanged;
}

// ---- Slides of channels and of all ----

// Begins a slide for the row's later ticks. Of a parameter for this tick only, it gives how far.
int Player::beginSlide(HostChn& c, uint8_t param) {
  const int up = param >> 4, down = param & 15;
  if (up && down) return down == 15 ? up : up == 15 ? -down : 0;
  c.slideDelta = int8_t(up - down);
  c.flags |= HostChn::TickEffectAlways;
  return 0;
}

void Player::initN(HostChn& c) {
  remember(c.efxN, c.cmdVal);
  initNoCommand(c);
  if (const int by = beginSlide(c, c.efxN)) setChnVol(c, uint8_t(moved(c.chnVol, by, 64)));
}

void Player::initP(HostChn& c) {
  remember(c.efxP, c.cmdVal);
  initNoCommand(c);
  const int pan = c.voice() ? c.slave->panSet : c.chnPan;
  if (pan == SlaveChn::Surround) return;
  if (const int left = beginSlide(c, c.efxP)) setPan(c, uint8_t(moved(pan, -left, 64)));
}

void Player::initW(HostChn& c) {
  remember(c.efxW, c.cmdVal);
  initNoCommand(c);
  if (!c.efxW) return;
  if (const int by = beginSlide(c, c.efxW)) setGlobalVolume(moved(globalVolume_, by, 128));
}

void Player::commandT(HostChn& c) {
  tempo_ = uint16_t(c.efxT & 0x10 ? std::min(tempo_ + (c.efxT & 15), 255)
                                  : std::max(tempo_ - (c.efxT & 15), 32));
}

// ---- Samples ----

void Player::initO(HostChn& c) {
  remember(c.efxO, c.cmdVal);
  initNoCommand(c);
  SlaveChn* v = c.voice();
  if (!v || !c.has(HostChn::Note | HostChn::Ins) || c.translatedNote >= 120) return;
  uint32_t offset = (c.highSmpOffs << 8 | c.efxO) << 8;
  const auto end = uint32_t(v->loopEnd);
  if (offset >= end) {
    if (!mode(Header::OldEffects)) return;
    offset = end - 1;
  }
  v->samplingPosition = int32_t(offset);
  v->hq.frac = 0;
}

// Starts the sample again, and fades what it has played out on another voice.
void Player::commandQ(HostChn& c) {
  if (!counted(c.retrigCount)) return;
  c.retrigCount = c.efxQ & 15;
  SlaveChn* v = c.slave;
  SlaveChn* old = nullptr;
  if (!instrumentMode()) {
    old = v + kChannels;
    *old = *v;
  } else if (SlaveChn* other = freeVoice()) {
    *other = *v;
    old = v;
    c.slave = v = other;
  }
  if (old) {
    old->flags |= SlaveChn::NoteStop;
    old->hostChnNum |= SlaveChn::Background;
  }
  v->restart();
  v->flags |= SlaveChn::LoopChanged | SlaveChn::NewNote | SlaveChn::RecalcFinalVol;

  const int action = c.efxQ >> 4, volume = c.volSet;
  if (action == 0 || action == 8) return;
  setVol(c, clampVolume(uint8_t(amiga::Retriggered(volume, action, volume * 43691 >> 16))));
}

// ---- S ----

void Player::initS(HostChn& c) {
  remember(c.efxS, c.cmdVal);
  const uint8_t x = c.efxS & 15;
  c.special = c.efxS >> 4;
  c.specialCount = x;
  if (c.special == 0xD) {  // the note comes later
    c.flags |= HostChn::TickEffectAlways;
    return;
  }
  if (c.special == 0xC) c.flags |= HostChn::TickEffectWhileOn;
  if (c.special == 3 && x < 4) c.vibratoWaveform = x;  // for a vibrato of the volume column too
  initNoCommand(c);
  switch (c.special) {
    case 4:
      if (x < 4) c.tremoloWaveform = x;
      return;
    case 5:
      if (x > 3) return;
      c.panbrelloWaveform = x;
      c.panbrelloPos = 0;
      return;
    case 6:
      currentTick_ += x;
      return;
    case 7:
      return initPastNotes(c, x);
    case 8:
      return setPan(c, uint8_t((x * 17 + 2) / 4));
    case 9:
      if (x == 1) setPan(c, SlaveChn::Surround);
      return;
    case 0xA:
      c.highSmpOffs = x;
      return;
    case 0xB:
      return patternLoop(c, x);
    case 0xE:
      if (rowDelayOn_) return;
      rowDelay_ = x + 1;
      rowDelayOn_ = true;
      return;
    case 0xF:
      c.efxSFx = x;
  }
}

// Ends the notes that sound on in the background, or changes the one that would join them.
void Player::initPastNotes(HostChn& c, uint8_t action) {
  if (action < 3) {
    if (silent_) return;
    constexpr uint16_t kEnds[] = {SlaveChn::NoteStop, SlaveChn::NoteOff, SlaveChn::Fading};
    for (SlaveChn& v : sc)
      if (v.hostChnNum == (c.hostChnNum | SlaveChn::Background)) v.flags |= kEnds[action];
    return;
  }
  SlaveChn* v = c.voice();
  if (!v || action > 12) return;
  if (action < 7) {
    v->nna = action - 3;
    return;
  }
  constexpr uint16_t kEnvelopes[] = {SlaveChn::VolEnvOn, SlaveChn::PanEnvOn, SlaveChn::PitchEnvOn};
  const uint16_t envelope = kEnvelopes[(action - 7) / 2];
  v->flags = uint16_t(action & 1 ? v->flags & ~envelope : v->flags | envelope);
}

void Player::patternLoop(HostChn& c, uint8_t count) {
  if (!count) {
    c.pattLoopStartRow = uint8_t(currentRow);
    return;
  }
  if (!c.pattLoopCount) {
    c.pattLoopCount = count;
  } else if (--c.pattLoopCount == 0) {
    c.pattLoopStartRow = uint8_t(currentRow + 1);
    return;
  }
  processRow_ = uint16_t(c.pattLoopStartRow - 1);
  patternLooping_ = true;
}

void Player::commandS(HostChn& c) {
  if (c.special == 0xC && c.voice() && counted(c.specialCount)) {
    c.slave->flags |= SlaveChn::NoteStop;
    c.flags &= ~HostChn::ChanOn;
  }
  if (c.special == 0xD && counted(c.specialCount)) {
    c.flags &= ~(HostChn::TickEffectWhileOn | HostChn::TickEffectAlways);
    initNoCommand(c);
    c.flags |= HostChn::RowUpdated;
    muteDisabled(c);
  }
}

}  // namespace zerovura::it
