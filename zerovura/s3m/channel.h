// A channel of the player, as the cards see it. Its fields have Scream Tracker's names, and
// its widths, since some of them wrap around.
#pragma once

#include "zerovura/s3m/s3m.h"

namespace zerovura::s3m {

constexpr int kChannels = 48;  // the first 16 play samples
constexpr uint32_t kNoLoop = 0xFFFF;
constexpr uint32_t kNowhere = 0xFFFFFFFF;  // a position that no sample has

struct Channel {
  uint8_t channelnum = 0;
  uint8_t achannelused = 0x80;  // in use; the highest bit: changed in this tick
  int8_t aorgvol = 0, avol = 0;
  bool atreon = false, aglis = false;
  uint8_t atremor = 0, atrigcnt = 0, anotecutcnt = 0, anotedelaycnt = 0, a0volcut = 0;
  uint8_t vibform = 0, tremform = 0;  // the third bit: the wave goes on at new notes

  uint8_t note = 255, ins = 0, vol = 255, cmd = 0, info = 0;  // of the row
  uint8_t lastins = 0, lastnote = 0;
  uint8_t alastnfo = 0, alasteff = 0, alasteff1 = 0;
  int16_t avibcnt = 0;
  int16_t asldspd = 0, aspd = 0, aorgspd = 0;  // periods: where it slides, now, without effects
  uint16_t astartoffset = 0, astartoffset00 = 0;
  uint16_t ac2spd = 0;
  int8_t amixtype = 0;
  uint8_t apanpos = 0;
  const Sample* base = nullptr;

  uint8_t mVol = 0;
  uint32_t mPos = 0, mPoslow = 0;  // in the sample, with a fraction of 16 bits
  uint32_t mEnd = 0, mLoop = 0;
  uint32_t mSpeed = 0;  // the step of one of the card's samples, in 65536ths

  // What the Ultrasound was told last.
  int8_t aguschannel = -1;  // its voice
  uint8_t mOldvol = 255;
  uint32_t mOldpos = kNowhere;
};

}  // namespace zerovura::s3m
