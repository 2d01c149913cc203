// The voices' programs, and what goes on by itself between their commands: portamento,
// vibrato, the volume's envelope, and a start that wanders through the sample.

#include <algorithm>

#include "base/numbers.h"
#include "zerovura/tfmx/player.h"

namespace zerovura::tfmx {
namespace {

constexpr int kMostCommands = 256;  // in a tick
constexpr uint32_t kNothing = 0xF0000000;
constexpr int kHighest = 113, kLowest = 3424;  // periods of a slide

}  // namespace

const int16_t periods[64] = {
    1710, 1614, 1524, 1438, 1357, 1281, 1209, 1141, 1077, 1017, 960, 908, 856, 810, 764, 720,
    680,  642,  606,  571,  539,  509,  480,  454,  428,  404,  381, 360, 340, 320, 303, 286,
    270,  254,  240,  227,  214,  202,  191,  180,  170,  160,  151, 143, 135, 127, 120, 113,
    214,  202,  191,  180,  170,  160,  151,  143,  135,  127,  120, 113, 214, 202, 191, 180};

void Player::macroStep(int voice) {
  Voice& v = voices_[voice];
  if (v.locked > 0) v.locked--;
  if (v.macro < 0 || v.stopped) return;
  if (v.wait > 0) {
    v.wait--;
    return;
  }
  for (int n = 0; n < kMostCommands; n++, commands_++) {
    if (v.macro >= std::ssize(m_.macros)) {
      v.stopped = true;
      return;
    }
    const uint64_t at = m_.macros[v.macro] + 4 * uint64_t(v.pc++);
    if (!macroCommand(voice, Word(m_.command(at, kNothing)))) return;
  }
}

// False when the tick ends with it.
bool Player::macroCommand(int voice, const Word& c) {
  Voice& v = voices_[voice];
  switch (c.b0) {
    case 0x00:  // output off
      stop(voice);
      clearEffects(v);
      break;
    case 0x01:  // output on
      setData(voice, m_.samples, v.begin);
      setLength(voice, v.length);
      start(voice);
      return voice < 4;
    case 0x02:
      v.begin = c.l();
      setData(voice, m_.samples, v.begin);
      break;
    case 0x03:
      v.length = c.w;
      setLength(voice, v.length);
      break;
    case 0x04:
      v.wait = c.w;
      return false;
    case 0x10:  // a loop that the key's release ends
      if (v.keyUp) {
        v.loop = -1;
        break;
      }
      [[fallthrough]];
    case 0x05:  // a loop
      if (c.b1 == 0) {
        v.pc = c.w;
        break;
      }
      if (v.loop < 0) v.loop = c.b1;
      if (v.loop > 0) v.pc = c.w;
      v.loop--;
      break;
    case 0x15:  // a call
      v.retMacro = v.macro;
      v.retPC = v.pc;
      [[fallthrough]];
    case 0x06:  // a jump
      v.macro = c.b1;
      v.pc = c.w;
      break;
    case 0x07:
      v.stopped = true;
      return false;
    case 0x08:
      setPitch(voice, periods[(v.note + c.b1) & 63], c.s() + v.detune);
      return false;
    case 0x09:
      setPitch(voice, periods[c.b1 & 63], c.s() + v.detune);
      return false;
    case 0x0A:
      clearEffects(v);
      break;
    case 0x0B:
      v.portaSpeed = v.portaCount = c.b1;
      v.portaRate = c.s();
      v.portaTarget = 0;
      break;
    case 0x0C:
      v.vibLen = v.vibCount = c.b1;
      v.vibRate = int8_t(c.b3);
      v.vibOff = 0;
      break;
    case 0x0D:
      addVolume(v, int8_t(c.b3));
      break;
    case 0x0E:
      v.volume = std::min(c.b3, 64);
      break;
    case 0x0F:
      v.envStep = c.b1;
      v.envSpeed = v.envCount = c.b2 + 1;
      v.envTarget = c.b3;
      v.envOn = true;
      break;
    case 0x11:  // the start moves: again and again, or once
      if (c.b1) {
        v.addSteps = v.addCount = c.b1;
        v.addRate = c.s();
      } else {
        v.begin += c.s();
        setData(voice, m_.samples, std::max<int64_t>(v.begin, 0));
      }
      break;
    case 0x12:
      v.length += c.s();
      setLoop(voice);
      break;
    case 0x13:
      stop(voice);
      return voice >= 4 || c.b1;
    case 0x14:  // the release of the key, or so many ticks
      if (v.keyUp) break;
      if (c.b3 && v.loop < 0) v.loop = c.b3;
      if (c.b3 && v.loop-- == 0) break;
      v.pc--;
      return false;
    case 0x16:
      v.macro = v.retMacro;
      v.pc = v.retPC;
      break;
    case 0x17:
      v.period = c.w;
      setHWPeriod(voice, v.period + v.vibOff);
      return false;
    case 0x18:
      v.begin += c.l();
      v.length -= c.l() / 2;
      setLoop(voice);
      break;
    case 0x19:  // the sample plays once
      setData(voice, {}, 0);
      v.length = 1;
      setLength(voice, 1);
      v.addSteps = 0;
      break;
    case 0x1A: {  // so many passes of the sample
      const double samples = std::max(c.w, 1) * 2. * double(v.length);
      const double ticks = samples * std::max(v.period, kHighest) / paula::kClock * rate_;
      v.wait = std::max<int64_t>(base::saturate<int64_t>(ticks + 0.5) - 1, 0);
      return false;
    }
    case 0x1C:
      if (v.note > c.b1) v.pc = c.w;
      break;
    case 0x1D:
      if (v.volume < c.b1) v.pc = c.w;
      break;
    case 0x1E:
      addVolume(v, int8_t(c.b3));
      setPitch(voice, periods[(v.note + c.b1) & 63], v.detune);
      return false;
    case 0x1F:
      setPitch(voice, periods[(v.prev + c.b1) & 63], c.s() + v.detune);
      return false;
    case 0x21: {  // a macro on another voice
      Voice& other = voices_[voiceOf(c.b2, true)];
      if (other.locked > 0) break;
      other.prev = other.note;
      other.note = v.note;
      startMacro(other, c.b1, v.coarse, int8_t(c.b3));
    }
  }
  return true;
}

void Player::startMacro(Voice& v, int macro, int coarse, int detune) {
  v.macro = macro;
  v.pc = 0;
  v.wait = 0;
  v.stopped = false;
  v.loop = -1;
  v.coarse = coarse;
  v.detune = detune;
  v.keyUp = false;
  v.portaTarget = 0;
}

void Player::clearEffects(Voice& v) {
  v.portaSpeed = v.vibLen = v.addSteps = 0;
  v.vibOff = 0;
  v.envOn = false;
}

void Player::setPitch(int voice, int period, int detune) {
  voices_[voice].period = tune(period, detune);
  setHWPeriod(voice, voices_[voice].period + voices_[voice].vibOff);
}

void Player::addVolume(Voice& v, int by) { v.volume = std::clamp(v.coarse * 3 + by, 0, 64); }

void Player::effects(int voice) {
  Voice& v = voices_[voice];
  const bool slid = portamento(v);
  if (v.vibLen > 0) {
    v.vibOff += v.vibRate;
    if (--v.vibCount <= 0) {
      v.vibCount = v.vibOff == v.vibLen * v.vibRate ? v.vibLen : 2 * v.vibLen;
      v.vibRate = -v.vibRate;
    }
  }
  if ((slid || v.vibLen > 0) && v.period > 0) setHWPeriod(voice, v.period + v.vibOff);

  if (v.envOn && --v.envCount <= 0) {
    v.envCount = v.envSpeed;
    if (v.volume == v.envTarget) v.envOn = false;
    v.volume = v.volume < v.envTarget ? std::min(v.volume + v.envStep, v.envTarget)
                                      : std::max(v.volume - v.envStep, v.envTarget);
  }
  if (v.addSteps > 0) {
    v.begin += v.addRate;
    setData(voice, m_.samples, std::max<int64_t>(v.begin, 0));
    if (--v.addCount <= 0) {
      v.addCount = v.addSteps;
      v.addRate = -v.addRate;
    }
  }
}

// Whether the period took a step, toward a note or freely.
bool Player::portamento(Voice& v) {
  if (v.portaSpeed <= 0 || --v.portaCount > 0) return false;
  v.portaCount = v.portaSpeed;
  const int64_t p = v.period, r = v.portaRate, target = v.portaTarget;
  int64_t next;
  if (target == 0) {
    next = p * (256 + r) >> 8;
    if (next == p) next += (r > 0) - (r < 0);
  } else {
    next = target < p ? std::max((256 - r) * p >> 8, target) : std::min(p * (256 + r) >> 8, target);
    if (next == target) v.portaSpeed = 0;
  }
  v.period = int(std::clamp<int64_t>(next, kHighest, kLowest));
  return true;
}

// ---- A voice's output ----

void Player::setData(int voice, std::span<const int8_t> data, int64_t offset) {
  if (voice < 4) {
    if (paula_) paula_->SetData(voice, data, offset);
  } else if (v7_) {
    const bool inside = offset >= 0 && offset < std::ssize(data);
    mix_.voices[voice - 4].data = inside ? data : std::span<const int8_t>();
    mix_.voices[voice - 4].loc = inside ? offset : 0;
  }
}

void Player::setLength(int voice, int64_t words) {
  if (voice >= 4) {
    mix_.voices[voice - 4].length = uint16_t(words);
  } else if (paula_) {
    paula_->SetLength(voice, words);
  }
}

// The next block, from the sample's new start and length.
void Player::setLoop(int voice) {
  const Voice& v = voices_[voice];
  if (v.length > 0) {
    setData(voice, m_.samples, v.begin);
  } else {
    setData(voice, {}, 0);
  }
  setLength(voice, std::max<int64_t>(v.length, 1));
}

void Player::setHWPeriod(int voice, int64_t period) {
  if (voice >= 4) {
    mix_.voices[voice - 4].period = uint16_t(period);
  } else if (paula_) {
    paula_->SetPeriod(voice, period);
  }
}

void Player::start(int voice) {
  if (voice >= 4) {
    mix_.voices[voice - 4].on = true;
    mix_.voices[voice - 4].latch();
  } else if (paula_) {
    paula_->Start(voice);
  }
}

void Player::stop(int voice) {
  if (voice >= 4) {
    mix_.voices[voice - 4].on = false;
    mix_.voices[voice - 4].latch();
  } else if (paula_ && active(voice)) {
    paula_->Stop(voice);
  }
}

void Player::stopVoice(int voice) {
  voices_[voice].macro = -1;
  voices_[voice].stopped = true;
  stop(voice);
}

}  // namespace zerovura::tfmx
