// What an instrument does to a note: envelopes for volume and panning, a fade after the key's
// release, and a vibrato of its own.

#include <algorithm>
#include <cmath>

#include "zerovura/xm/player.h"
#include "zerovura/xm/tables.h"

namespace zerovura::xm {
namespace {

// What an envelope gains in a tick between two points.
int16_t slope(const Envelope& e, int from, int to, int ticks) {
  return int16_t(int8_t(e.y(to) - e.y(from)) * 256 / ticks);
}
uint16_t value(const Envelope& e, int i) { return uint16_t(int8_t(e.y(i)) * 256); }

}  // namespace

void Player::retrigEnvelopeVibrato(Channel& c) {
  if (!(c.vibForm & 4)) c.vibPos = 0;
  if (!(c.tremForm & 4)) c.tremPos = 0;
  c.retrigCnt = c.tremorPos = 0;
  c.envSustainActive = true;
  if (c.ins->volume.on()) c.volume.restart();
  if (c.ins->panning.on()) c.panning.restart();
  c.fadeOutSpeed = c.ins->fadeOut;
  c.fadeOutAmp = 0x8000;
  if (!c.ins->vibDepth) return;
  const int depth = c.ins->vibDepth * 256, sweep = c.ins->vibSweep;
  c.eVibPos = 0;
  c.eVibAmp = uint16_t(sweep ? 0 : depth);
  c.eVibSweep = uint16_t(sweep ? depth / sweep : 0);
}

void Player::keyOff(Channel& c) {
  // As in FastTracker: a panning envelope that is on is left alone.
  if (!c.ins->panning.on()) c.panning.release(c.ins->panning);
  if (c.ins->volume.on()) {
    c.volume.release(c.ins->volume);
  } else {
    c.setVol(0);
    c.status |= kQuick;
  }
  c.envSustainActive = false;
}

void Player::setEnvelopePos(Channel& c, int p) {
  if (c.ins->volume.on()) c.volume.seek(c.ins->volume, p);
  // The flag of the volume's envelope decides for both.
  if (c.ins->volume.typ & Envelope::kSustain) c.panning.seek(c.ins->panning, p);
}

void Player::EnvelopeState::release(const Envelope& e) {
  const auto x = uint16_t(e.x(pos));
  if (cnt >= x) cnt = uint16_t(x - 1);
}

void Player::EnvelopeState::seek(const Envelope& e, int p) {
  cnt = uint16_t(p - 1);
  int k = 0;
  bool between = false;  // value and slope are known
  if (e.count >= 2) {
    for (k = 1; k < e.count; k++) {
      if (e.x(k) <= p) continue;
      const int b = k - 1, gone = int16_t(p - e.x(b)), ticks = int16_t(e.x(k) - e.x(b));
      between = true;
      if (gone == 0) {
        k = b;
      } else if (ticks <= 0) {
        k = b;
        between = false;
      } else {
        ipv = slope(e, b, k, ticks);
        amp = uint16_t(value(e, b) + ipv * (gone - 1));
      }
      break;
    }
    if (!between) k--;
  }
  if (!between) {
    ipv = 0;
    amp = value(e, k);
  }
  pos = uint8_t(int8_t(k) < e.count ? k : std::max<int>(int8_t(e.count - 1), 0));
}

// The next tick's value, up to 64 * 256.
int16_t Player::EnvelopeState::tick(const Envelope& e, bool held) {
  cnt++;
  if (cnt == uint16_t(e.x(pos))) {
    amp = value(e, pos);
    int next = pos + 1;
    const bool sustain = e.typ & Envelope::kSustain;
    if (e.typ & Envelope::kLoop && pos == e.loopEnd && !(sustain && e.sustain == pos && !held)) {
      cnt = uint16_t(e.x(e.loopStart));
      amp = value(e, e.loopStart);
      next = e.loopStart + 1;
    }
    ipv = 0;
    if (next < e.count && !(sustain && held && e.sustain == next - 1)) {
      pos = uint8_t(next);
      const auto ticks = int16_t(e.x(next) - e.x(next - 1));
      if (ticks > 0) {
        ipv = slope(e, next - 1, next, ticks);
        return int16_t(amp);
      }
    }
  }
  amp = uint16_t(amp + ipv);
  const int high = amp >> 8;
  if (high <= 64) return int16_t(amp);
  ipv = 0;
  return high <= 160 ? 0x4000 : 0;
}

// What the voices get of a channel, after each tick.
void Player::fixaEnvelopeVibrato(Channel& c) {
  const Instrument& in = *c.ins;
  if (!c.envSustainActive) {
    c.status |= kVolume;
    if (c.fadeOutAmp < c.fadeOutSpeed) {
      c.fadeOutAmp = c.fadeOutSpeed = 0;
    } else {
      c.fadeOutAmp -= c.fadeOutSpeed;
    }
  }

  if (c.mute) {
    c.finalVol = 0;
  } else if (in.volume.on()) {
    const int v = c.volume.tick(in.volume, c.envSustainActive) >> 8;
    c.finalVol = uint16_t((v * c.outVol * c.fadeOutAmp >> 18) * s_.globVol >> 7);
    c.status |= kVolume;
  } else {
    c.finalVol = uint16_t((c.outVol * 16 * c.fadeOutAmp >> 16) * s_.globVol >> 7);
  }

  c.finalPan = c.outPan;
  if (in.panning.on()) {
    const auto v = int16_t(c.panning.tick(in.panning, c.envSustainActive) - 8192);
    const int room = 128 - std::abs(c.outPan - 128);
    c.finalPan = uint8_t(c.outPan + (room * 8 * v >> 16));
    c.status |= kPanning;
  }
  c.finalPeriod = c.outPeriod;
  if (in.vibDepth) autoVibrato(c);
}

void Player::autoVibrato(Channel& c) {
  const Instrument& in = *c.ins;
  uint16_t a = c.eVibAmp;
  if (c.eVibSweep) {
    a = c.eVibSweep;
    if (c.envSustainActive) {
      a += c.eVibAmp;
      if (a >> 8 > in.vibDepth) {
        a = uint16_t(in.vibDepth * 256);
        c.eVibSweep = 0;
      }
    }
    c.eVibAmp = a;
  }
  c.eVibPos += in.vibRate;
  int w;
  switch (in.vibTyp) {
    case 1:
      w = c.eVibPos > 127 ? 64 : -64;
      break;
    case 2:
      w = (((c.eVibPos >> 1) + 64) & 127) - 64;
      break;
    case 3:
      w = ((64 - (c.eVibPos >> 1)) & 127) - 64;
      break;
    default:
      w = vibSineTab[c.eVibPos];
  }
  const auto period = uint16_t(c.outPeriod + (int16_t(a) * 4 * w >> 16));
  c.finalPeriod = period < 32000 ? period : 0;
  c.status |= kPeriod;
}

}  // namespace zerovura::xm
