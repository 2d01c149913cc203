// Rows, notes and effects. A channel has a real volume and period, which slides change, and
// from them comes what this tick plays; instrument.cpp and voice.cpp make sound of that.

#include "zerovura/xm/player.h"

#include <algorithm>
#include <cmath>

#include "zerovura/internal/amiga/tables.h"
#include "zerovura/xm/tables.h"

namespace zerovura::xm {
namespace {

constexpr int kKeyOff = 97;
constexpr int kLowestPitch = 31999;  // the largest period

// Effects count from 0 to 9 and go on with letters.
enum Effect {
  kArpeggio,
  kPortaUp,
  kPortaDown,
  kTonePorta,
  kVibrato,
  kTonePortaSlide,
  kVibratoSlide,
  kTremolo,
  kPan,
  kOffset,
  kVolumeSlide,
  kJump,
  kSetVolume,
  kBreak,
  kExtended,
  kSpeed,
  kGlobalVolume,
  kGlobalSlide,
  kKeyOffEffect = 20,
  kEnvelopePos,
  kPanSlide = 25,
  kMultiRetrig = 27,
  kTremor = 29,
  kExtraFine = 33,
};

constexpr Cell nilCell;

// Periods are compared as signed numbers of 16 bits.
int lower(uint16_t period, int by) {
  const auto p = int16_t(period - by);
  return p < 1 ? 1 : p;
}
int raised(uint16_t period, int by) {
  const auto p = int16_t(period + by);
  return p > kLowestPitch ? kLowestPitch : p;
}

// Up by the first digit of the parameter, or down by the second.
int slideOf(int param) { return param >> 4 ? param >> 4 : -param; }

}  // namespace

Player::Player(const Module& module, int64_t rate, bool measuring)
    : m_(module),
      note_(module.linear ? linearPeriods.data() : amigaPeriods),
      rate_(rate),
      measuring_(measuring),
      divFactor_(uint32_t(std::llround(112197632. / double(rate) * 8363))),
      mulFactor_(uint32_t(std::llround(16777216. / double(rate) * 8363))),
      quickVolSizeVal_(std::max(int(rate / 200), 1)),
      ch_(module.antChn),
      voices_(2 * module.antChn),
      second_(module.antChn) {
  for (Channel& c : ch_) c.ins = m_.instr[0].get();
  s_.tempo = uint16_t(m_.tempo);
  s_.pattNr = m_.songTab[0];
  setSpeed(m_.speed);
}

void Player::setSpeed(int bpm) { speedVal_ = std::max(int(rate_ * 5 / 2 / bpm), 1); }

void Player::tick() {
  for (Voice& v : voices_) v.settle();
  const bool row = s_.timer == 1;
  s_.timer--;
  if (row) s_.timer = s_.tempo;
  if (row && !s_.pattDelTime2) {
    if (measuring_) markRow();
    const Pattern& pattern = m_.patt[s_.pattNr];
    for (size_t i = 0; i < ch_.size(); i++) {
      const size_t at = s_.pattPos * ch_.size() + i;
      getNewNote(ch_[i], at < pattern.cells.size() ? pattern.cells[at] : nilCell);
      fixaEnvelopeVibrato(ch_[i]);
    }
  } else {
    for (Channel& c : ch_) {
      doEffects(c);
      fixaEnvelopeVibrato(c);
    }
  }
  if (s_.timer == 1) getNextPos();
  updateVolPanFrq();
}

void Player::markRow() {
  playing_ = s_.songPos;
  playingRow_ = s_.pattPos;
  if (!played_.insert(playing_ << 16 | playingRow_).second) repeats_ = true;
}

void Player::getNextPos() {
  s_.pattPos++;
  if (s_.pattDelTime) {
    s_.pattDelTime2 = s_.pattDelTime;
    s_.pattDelTime = 0;
  }
  if (s_.pattDelTime2 && --s_.pattDelTime2) s_.pattPos--;
  if (s_.pBreakFlag) {
    s_.pBreakFlag = false;
    s_.pattPos = s_.pBreakPos;
  }
  if (s_.pattPos < m_.patt[s_.pattNr].rows && !s_.posJumpFlag) return;
  s_.pattPos = s_.pBreakPos;
  s_.pBreakPos = 0;
  s_.posJumpFlag = false;
  if (++s_.songPos >= m_.len) s_.songPos = m_.repS;
  s_.pattNr = m_.songTab[s_.songPos];
}

// ---- Notes ----

void Player::getNewNote(Channel& c, const Cell& cell) {
  c.volKolVol = cell.vol;
  const bool wasarpeggio = c.effTyp == kArpeggio && c.eff;
  const bool wasvibrato = c.effTyp == kVibrato || c.effTyp == kVibratoSlide;
  const bool vibrato = cell.effTyp == kVibrato || cell.effTyp == kVibratoSlide;
  if (wasarpeggio || (wasvibrato && !vibrato)) {
    c.outPeriod = c.realPeriod;
    c.status |= kPeriod;
  }
  c.effTyp = cell.effTyp;
  c.eff = cell.eff;
  c.tonTyp = uint16_t(cell.ton | cell.instr << 8);
  const bool instrument = cell.instr >= 1 && cell.instr <= 128;
  if (instrument) c.instrNr = cell.instr;

  const int x = c.eff >> 4, y = c.eff & 15;
  if (c.effTyp == kExtended && x == 0xD && y) return;  // the note comes later

  if (c.effTyp != kExtended || c.eff != 0x90) {
    const bool slides = cell.vol >= 0xF0;
    if (slides || c.effTyp == kTonePorta || c.effTyp == kTonePortaSlide) {
      if (slides) {
        if (cell.vol & 15) c.portaSpeed = uint16_t((cell.vol & 15) * 64);
      } else if (c.effTyp == kTonePorta && c.eff) {
        c.portaSpeed = uint16_t(c.eff * 4);
      }
      fixTonePorta(c, cell, instrument);
      return checkEffects(c);
    }
    if (c.effTyp == kKeyOffEffect && !c.eff) {
      keyOff(c);
      if (instrument) c.defaults();
      return checkEffects(c);
    }
    if (!cell.ton) {
      if (instrument) {
        c.defaults();
        retrigEnvelopeVibrato(c);
      }
      return checkEffects(c);
    }
  }
  startTone(c, cell.ton, c.effTyp, c.eff);
  if (instrument) {
    c.defaults();
    if (cell.ton != kKeyOff) retrigEnvelopeVibrato(c);
  }
  checkEffects(c);
}

void Player::startTone(Channel& c, int ton, int effTyp, int eff) {
  if (ton == kKeyOff) return keyOff(c);
  if (!ton) ton = c.tonNr;
  if (!ton) return;
  c.tonNr = uint8_t(ton);
  c.ins = m_.instr[c.instrNr] ? m_.instr[c.instrNr].get() : m_.instr[0].get();
  c.mute = c.ins->mute;

  const Sample& s = c.ins->samp[ton <= 96 ? c.ins->ta[ton - 1] & 15 : 0];
  c.relTonNr = s.relTon;
  const auto higher = uint8_t(ton + s.relTon);
  if (higher >= 120) return;
  c.oldVol = s.vol;
  c.oldPan = s.pan;
  c.fineTune = effTyp == kExtended && eff >> 4 == 5 ? int8_t((eff & 15) * 16 - 128) : s.fine;
  if (higher) c.setPeriod(note_[(higher - 1) * 16 + (c.fineTune >> 3) + 16]);
  c.status |= kVolume | kPeriod | kStarted | kPanning | kQuick;
  int start = 0;
  if (effTyp == kOffset) start = 256 * Channel::memory(c.smpOffset, eff);
  startVoice(c, s, start);
}

// The note is where the one that plays slides to.
void Player::fixTonePorta(Channel& c, const Cell& cell, bool instrument) {
  if (cell.ton == kKeyOff) {
    keyOff(c);
  } else if (cell.ton) {
    const auto at = uint16_t((cell.ton + c.relTonNr - 1) * 16 + (c.fineTune >> 3) + 16);
    if (at < kPeriods) {
      c.wantPeriod = note_[at];
      c.portaDir = c.realPeriod == c.wantPeriod ? 0 : c.realPeriod < c.wantPeriod ? 1 : 2;
    }
  }
  if (!instrument) return;
  c.defaults();
  if (cell.ton != kKeyOff) retrigEnvelopeVibrato(c);
}

// ---- The first tick of a row ----

void Player::checkEffects(Channel& c) {
  uint8_t v = c.volKolVol;
  checkVolume(c, v);
  const int p = c.eff, x = p >> 4, y = p & 15;
  if (!c.effTyp && !p) return;
  switch (c.effTyp) {
    case kPan:
      c.setPan(p);
      break;
    case kJump:
      s_.songPos = p - 1;
      s_.pBreakPos = 0;
      s_.posJumpFlag = true;
      break;
    case kSetVolume:
      c.setVol(p);
      c.status |= kQuick;
      break;
    case kBreak:
      s_.posJumpFlag = true;
      s_.pBreakPos = x * 10 + y < 64 ? x * 10 + y : 0;
      break;
    case kExtended:
      checkExtended(c, x, y);
      break;
    case kSpeed:
      if (p < 32) {
        s_.tempo = s_.timer = uint16_t(p);
      } else {
        setSpeed(p);
      }
      break;
    case kGlobalVolume:
      s_.globVol = uint8_t(std::min(p, 64));
      for (Channel& each : ch_) each.status |= kVolume;
      break;
    case kEnvelopePos:
      setEnvelopePos(c, p);
      break;
    case kMultiRetrig:
      if (y) c.retrigSpeed = uint8_t(y);
      if (x) c.retrigVol = uint8_t(x);
      if (!v) doMultiRetrig(c);
      break;
    case kExtraFine:
      if (x == 1) c.setPeriod(lower(c.realPeriod, Channel::memory(c.ePortaUpSpeed, y)));
      if (x == 2) c.setPeriod(raised(c.realPeriod, Channel::memory(c.ePortaDownSpeed, y)));
  }
}

// `v` becomes what multiple retriggers see of the volume column.
void Player::checkVolume(Channel& c, uint8_t& v) {
  const int y = v & 15;
  switch (v >> 4) {
    case 1:
    case 2:
    case 3:
    case 4:
    case 5:
      c.setVol(v - 16);
      c.status |= kQuick;
      v = c.realVol;
      break;
    case 8:
      c.setVol(c.realVol - y);
      v = c.realVol;
      break;
    case 9:
      c.setVol(c.realVol + y);
      v = c.realVol;
      break;
    case 0xA:
      v = uint8_t(4 * y);
      if (v) c.vibSpeed = v;
      break;
    case 0xC:
      v = uint8_t(16 * y);
      c.setPan(v);
  }
}

void Player::checkExtended(Channel& c, int x, int y) {
  switch (x) {
    case 1:
      c.setPeriod(lower(c.realPeriod, 4 * Channel::memory(c.fPortaUpSpeed, y)));
      break;
    case 2:
      c.setPeriod(raised(c.realPeriod, 4 * Channel::memory(c.fPortaDownSpeed, y)));
      break;
    case 3:
      c.glissFunk = uint8_t(y);
      break;
    case 4:
      c.vibForm = uint8_t(y);
      break;
    case 6:
      patternLoop(c, y);
      break;
    case 7:
      c.tremForm = uint8_t(y);
      break;
    case 0xA:
      c.setVol(c.realVol + Channel::memory(c.fVolSlideUpSpeed, y));
      break;
    case 0xB:
      c.setVol(c.realVol - Channel::memory(c.fVolSlideDownSpeed, y));
      break;
    case 0xC:
      if (y) break;
      c.setVol(0);
      c.status |= kQuick;
      break;
    case 0xE:
      if (!s_.pattDelTime2) s_.pattDelTime = y + 1;
  }
}

void Player::patternLoop(Channel& c, int count) {
  if (!count) {
    c.pattPos = uint8_t(s_.pattPos);
    return;
  }
  if (!c.loopCnt) {
    c.loopCnt = uint8_t(count);
  } else if (--c.loopCnt == 0) {
    return;
  }
  s_.pBreakPos = c.pattPos;
  s_.pBreakFlag = true;
  // These rows come again without the song having come back to them.
  for (int row = c.pattPos; row <= playingRow_; row++) played_.erase(playing_ << 16 | row);
}

// ---- The other ticks ----

void Player::doEffects(Channel& c) {
  doVolume(c);
  const int p = c.eff, x = p >> 4, y = p & 15;
  if (!c.effTyp && !p) return;
  switch (c.effTyp) {
    case kArpeggio: {
      const int third = arpTab(s_.timer & 255);
      c.outPeriod = third ? relocateTon(c, c.realPeriod, third == 1 ? x : y) : c.realPeriod;
      c.status |= kPeriod;
      break;
    }
    case kPortaUp:
      c.setPeriod(lower(c.realPeriod, 4 * Channel::memory(c.portaUpSpeed, p)));
      break;
    case kPortaDown:
      c.setPeriod(raised(c.realPeriod, 4 * Channel::memory(c.portaDownSpeed, p)));
      break;
    case kTonePorta:
      tonePorta(c);
      break;
    case kVibrato:
      if (y) c.vibDepth = uint8_t(y);
      if (x) c.vibSpeed = uint8_t(4 * x);
      vibrato2(c);
      break;
    case kTonePortaSlide:
      tonePorta(c);
      volumeSlide(c);
      break;
    case kVibratoSlide:
      vibrato2(c);
      volumeSlide(c);
      break;
    case kTremolo:
      tremolo(c, p);
      break;
    case kVolumeSlide:
      volumeSlide(c);
      break;
    case kExtended:
      doExtended(c, x, y);
      break;
    case kGlobalSlide: {
      const int by = slideOf(Channel::memory(c.globVolSlideSpeed, p));
      s_.globVol = uint8_t(std::clamp(s_.globVol + by, 0, 64));
      for (Channel& each : ch_) each.status |= kVolume;
      break;
    }
    case kKeyOffEffect:
      if ((p & 31) == tickNumber()) keyOff(c);
      break;
    case kPanSlide:
      c.setPan(c.outPan + slideOf(Channel::memory(c.panningSlideSpeed, p)));
      break;
    case kMultiRetrig:
      doMultiRetrig(c);
      break;
    case kTremor:
      tremor(c);
  }
}

void Player::doVolume(Channel& c) {
  const int y = c.volKolVol & 15;
  switch (c.volKolVol >> 4) {
    case 6:
      c.setVol(c.realVol - y);
      break;
    case 7:
      c.setVol(c.realVol + y);
      break;
    case 0xB:
      if (y) c.vibDepth = uint8_t(y);
      vibrato2(c);
      break;
    case 0xD:
      c.setPan(y ? c.outPan - y : 0);
      break;
    case 0xE:
      c.setPan(c.outPan + y);
      break;
    case 0xF:
      tonePorta(c);
  }
}

void Player::doExtended(Channel& c, int x, int y) {
  switch (x) {
    case 9:
      if (!y || tickNumber() % y) break;
      startTone(c, 0, 0, 0);
      retrigEnvelopeVibrato(c);
      break;
    case 0xC:
      if (tickNumber() != y) break;
      c.setVol(0);
      c.status |= kQuick;
      break;
    case 0xD:
      if (tickNumber() != y) break;
      startTone(c, c.tonTyp & 0xFF, 0, 0);
      if (c.tonTyp >> 8) c.defaults();
      retrigEnvelopeVibrato(c);
      c.column();
  }
}

void Player::tonePorta(Channel& c) {
  if (!c.portaDir) return;
  if (c.portaDir == 1) {
    c.realPeriod += c.portaSpeed;
    if (c.realPeriod >= c.wantPeriod) c.realPeriod = c.wantPeriod;
  } else {
    c.realPeriod -= c.portaSpeed;
    if (int16_t(c.wantPeriod) >= int16_t(c.realPeriod)) {
      c.realPeriod = c.wantPeriod;
      c.portaDir = 1;
    }
  }
  c.outPeriod = c.glissFunk ? relocateTon(c, c.realPeriod, 0) : c.realPeriod;
  c.status |= kPeriod;
}

// The period of the nearest note, so many semitones higher.
uint16_t Player::relocateTon(const Channel& c, int period, int semitones) const {
  const int fine = c.fineTune >> 3;
  int low = 0, high = 1536;
  for (int i = 0; i < 8; i++) {
    const int middle = (low + high) >> 1 & ~15;
    (note_[std::max(0, middle + fine + 8)] > period ? low : high) = middle;
  }
  const int at = low + fine + 16 + 16 * semitones;
  return note_[at >= 1550 ? 1551 : at];
}

void Player::vibrato2(Channel& c) {
  const bool down = c.vibPos >= 128;
  const auto a = uint8_t(amiga::Wave(c.vibForm, c.vibPos, down) * c.vibDepth >> 5);
  c.outPeriod = uint16_t(down ? c.realPeriod - a : c.realPeriod + a);
  c.status |= kPeriod;
  c.vibPos += c.vibSpeed;
}

void Player::tremolo(Channel& c, int param) {
  if (param & 15) c.tremDepth = uint8_t(param & 15);
  if (param >> 4) c.tremSpeed = uint8_t(4 * (param >> 4));
  // The ramp turns with the vibrato.
  const auto a = uint8_t(amiga::Wave(c.tremForm, c.tremPos, c.vibPos >= 128) * c.tremDepth >> 6);
  c.outVol = uint8_t(std::clamp(c.realVol + (c.tremPos >= 128 ? -a : a), 0, 64));
  c.status |= kVolume;
  c.tremPos += c.tremSpeed;
}

void Player::volumeSlide(Channel& c) {
  c.setVol(c.realVol + slideOf(Channel::memory(c.volSlideSpeed, c.eff)));
}

void Player::tremor(Channel& c) {
  const int p = Channel::memory(c.tremorSave, c.eff);
  bool on = c.tremorPos & 0x80;
  int left = c.tremorPos & 0x7F;
  if (left) {
    left--;
  } else {
    on = !on;
    left = on ? p >> 4 : p & 15;
  }
  c.tremorPos = uint8_t((on ? 0x80 : 0) | left);
  c.outVol = on ? c.realVol : 0;
  c.status |= kVolume | kQuick;
}

void Player::doMultiRetrig(Channel& c) {
  if (c.retrigSpeed > uint8_t(c.retrigCnt + 1)) {
    c.retrigCnt++;
    return;
  }
  c.retrigCnt = 0;
  const int r = c.realVol;
  const int v = amiga::Retriggered(r, c.retrigVol, (r >> 1) + (r >> 3) + (r >> 4));
  c.realVol = c.outVol = uint8_t(std::clamp(v, 0, 64));
  c.column();
  startTone(c, 0, 0, 0);
}

}  // namespace zerovura::xm
