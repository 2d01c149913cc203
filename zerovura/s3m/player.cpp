// Each tick runs the commands of the current row, whose first tick reads it. The commands
// leave their results in the channels, which the cards look at.
//
// Periods have 16 bits, and some comparisons take them as signed and others not: what slides
// too far comes out as it does in the tracker.

#include "zerovura/s3m/player.h"

#include <algorithm>
#include <cmath>

#include "zerovura/internal/amiga/tables.h"

namespace zerovura::s3m {
namespace {

constexpr int kNoNote = 255, kCut = 254;

// The notes of the lowest octave, and what the numbers behind them read.
constexpr int notespd[16] = {27392, 25856, 24384, 23040, 21696, 20480, 19328, 18240,
                             17216, 16256, 15360, 14512, 13696, 256,   2050,  2569};
constexpr int octavediv[16] = {0, 1, 2, 3, 4, 5, 6, 7, 0, 5, 11, 17, 27, 32, 42, 47};
constexpr uint16_t xfinetuneAmiga[16] = {8363, 8413, 8463, 8529, 8581, 8651, 8723, 8757,
                                         7895, 7941, 7985, 8046, 8107, 8169, 8232, 8280};

// Of the lowest octave, divided for its own one.
int dividedPeriod(int note) {
  const int shift = octavediv[note >> 4];
  return shift < 16 ? notespd[note & 15] >> shift : 0;
}

int vibramp(int i) { return i == 0 ? 0 : i < 32 ? 8 * i - 256 : 8 * (i - 32); }

}  // namespace

Player::Player(const Module& module, int64_t rate)
    : m_(module),
      measuring_(rate == 0),
      rate_(std::max<int64_t>(rate, 1)),
      stereo_(module.h.mastermul & 0x80),
      notemixingspeed_(module.card == Card::Ultrasound ? 38587
                       : stereo_                       ? 22000
                                                       : 43478) {
  loadheaderparms();
  for (int i = 0; i < kChannels; i++) ch_[i].channelnum = uint8_t(i);
  for (int i = 0; i < 32; i++)
    if (m_.defaultpan[i] & 0x20) ch_[i].apanpos = m_.defaultpan[i] | 0xF0;
  if (rate > 0 && m_.card == Card::Ultrasound) {
    const int voices = m_.h.ultraclick;
    gus_.emplace(voices == 24 || voices == 32 ? voices : 16, stereo_, double(rate));
  } else if (rate > 0) {
    sb_.emplace(ch_, m_.h.mastermul, double(rate));
  }
  neworder();
}

void Player::loadheaderparms() {
  const Header& h = m_.h;
  const int tempo = h.inittempo ? h.inittempo : 125;
  if (m_.card == Card::Ultrasound || tempo > 32) settempo(tempo);
  musicmax_ = h.initspeed == 255 ? 6 : h.initspeed;
  useglobalvol_ = h.globalvol == 255 ? 256 : std::min<int>(h.globalvol, 64) * 4;
  oldstvib_ = h.flags & 1;
  if (h.flags == 255) return;
  fastvolslide_ = h.flags & 0x40;
  zerocut_ = h.flags & 0x08;
  amigalimits_ = h.flags & 0x10;
  if (amigalimits_) {
    aspdmin_ = 453;
    aspdmax_ = 3424;
  }
}

// Ticks last whole steps of the computer's timer, or whole samples of the card.
void Player::settempo(int tempo) {
  const int t = std::max(tempo, 1);
  double ticks;
  if (m_.card == Card::Ultrasound) {
    ticks = 1193181.8181818181 / (1193180 / std::max(t * 50 / 125, 19));
  } else {
    ticks = notemixingspeed_ / double(notemixingspeed_ * 125 / (t * 50));
  }
  samplesPerTick_ = uint64_t(double(rate_) / ticks * 4294967296. + 0.5);
}

void Player::tick() {
  patmusicrand_ = uint16_t((patmusicrand_ * 52719u >> 16) + 5927);
  bytes_ = 0;
  if (!first()) {
    docmd2();
  } else if (patterndelay_ > 0) {
    npRow_--;
    docmd1();
    patterndelay_--;
  } else {
    if (measuring_ && !played_.insert(npOrd_ << 8 | (npRow_ & 255)).second) repeats_ = true;
    donotes();
    docmd1();
  }

  musiccount_++;
  if (musiccount_ >= musicmax_) {
    npRow_++;
    if (jumptorow_ >= 0) npRow_ = std::exchange(jumptorow_, -1);
    const bool next = npRow_ >= 64 || (!patloopcount_ && breakpat_);
    const int how = next ? std::exchange(breakpat_, 0) : 0;
    if (next && how != 255) {
      if (jmptoord_ >= 0) npOrd_ = std::exchange(jmptoord_, -1);
      npRow_ = neworder();
    }
    if (how != 255) musiccount_ = 0;
  }
  updateregs();
}

void Player::updateregs() {
  for (Channel& c : ch_) {
    c.achannelused &= 0x7F;
    if (gus_) gus_->update(c);
  }
  if (gus_) gus_->endTick();
}

// ---- Positions and rows ----

int Player::neworder() {
  for (int skips = 0;;) {
    const int o = npOrd_++;
    const int entry = o >= 0 && o <= 256 ? m_.order[o] : 255;
    if (entry == 254) {
      if (++skips >= m_.h.ordnum) return 0;
    } else if (entry == 255) {
      npOrd_ = 0;
      if (m_.order[0] == 255) return 0;
    } else {
      npPat_ = entry;
      patoff_ = -1;
      patmusicrand_ = 0;
      patloopstart_ = jumptorow_ = -1;
      npRow_ = std::exchange(startrow_, 0);
      return npRow_;
    }
  }
}

void Player::seekpat() {
  if (patoff_ >= 0) return;
  patseg_ = npPat_ <= 100 ? std::span<const uint8_t>(m_.patterns[npPat_]) : patseg_.first(0);
  patoff_ = 0;
  for (int row = 0; row < npRow_ && patoff_ < std::ssize(patseg_);) {
    const uint8_t what = patseg_[patoff_++];
    if (!what) row++;
    patoff_ += (what & 0x20 ? 2 : 0) + (what & 0x40 ? 1 : 0) + (what & 0x80 ? 2 : 0);
  }
}

// The next event of the row goes into its channel, whose number it gives; -1 at the end.
int Player::getnote1() {
  if (npPat_ >= m_.h.patnum) return -1;
  auto byte = [&] { return patoff_ < std::ssize(patseg_) ? patseg_[patoff_++] : uint8_t(0); };
  for (;;) {
    const uint8_t what = byte();
    if (!what) return -1;
    const int setting = m_.h.channel[what & 0x1F];
    Channel unused;
    Channel& c = setting < kChannels ? ch_[setting] : unused;
    if (what & 0x20) {
      c.note = byte();
      c.ins = byte();
      if (c.note != kNoNote) c.lastnote = c.note;
      if (c.ins) c.lastins = c.ins;
    }
    if (what & 0x40) c.vol = byte();
    if (what & 0x80) {
      c.cmd = byte();
      c.info = byte();
    }
    if (setting < kChannels) return setting;
  }
}

void Player::donotes() {
  for (Channel& c : ch_) {
    c.note = c.vol = 255;
    c.ins = c.cmd = c.info = 0;
  }
  const int before = std::max(patoff_, 0);
  seekpat();
  for (int i; (i = getnote1()) >= 0;) donewnote(ch_[i], false);
  bytes_ = patoff_ - before;
}

// ---- Notes ----

void Player::donewnote(Channel& c, bool delayed) {
  if (delayed) {
    c.achannelused = 0x81;
  } else {
    lastachannelused_ = std::max(lastachannelused_, c.channelnum + 1);
    c.achannelused = 1;
    if (c.cmd == 'S' - '@' && c.info >> 4 == 0xD) return;
  }
  if (c.ins > 101) c.ins = 0;
  if (c.vol != 255) c.vol = std::min<uint8_t>(c.vol, 63);
  if (c.channelnum < 16) doamiga(c);
}

void Player::setvol(Channel& c, int volume) {
  c.avol = int8_t(std::clamp(volume, 0, 63));
  c.mVol = uint8_t(useglobalvol_ * c.avol >> 8);
  c.achannelused |= 0x80;
}

void Player::selectInstrument(Channel& c) {
  c.astartoffset = 0;
  if (c.ins >= 99) return;
  c.lastins = c.ins;
  const Sample& s = m_.ins[c.ins - 1];
  if (!s.typ) return;
  if (s.typ > 1) {
    c.lastins = 0;
    return;
  }
  c.ac2spd = uint16_t(s.c2spd);
  setvol(c, int8_t(s.vol));
  c.aorgvol = c.avol;
  c.base = s.data.empty() ? nullptr : &s;
  const uint32_t begin = uint16_t(s.lbeg), end = uint16_t(s.lend);
  if (!s.looped || !end) {
    c.mEnd = s.length + 32;
    c.mLoop = kNoLoop;
    return;
  }
  c.mLoop = begin;
  c.mEnd = end;
  // Short loops were unrolled, and the sample goes on with copies of them.
  if (end > begin)
    while (c.mEnd + (end - begin) < 500) c.mEnd += end - begin;
}

void Player::doamiga(Channel& c) {
  if (c.ins) selectInstrument(c);
  if (!c.lastins) return;
  const char cmd = char('@' + c.cmd);
  if (cmd == 'O') {
    if (c.info) c.astartoffset00 = uint16_t(c.info * 256);
    c.astartoffset = c.astartoffset00;
  }
  if (c.note == kCut) {
    c.mPos = 1;
    c.mPoslow = 0;
    c.aspd = 0;
    setspd(c);
    setvol(c, 0);
    c.mEnd = 0;
    c.mLoop = kNoLoop;
    c.asldspd = -1;
  } else if (c.note != kNoNote) {
    const bool slides = cmd == 'G' || cmd == 'L';
    if (!slides) {
      c.mPos = c.astartoffset;
      c.mPoslow = 0;
      c.mOldpos = kNowhere;
    }
    c.lastnote = c.note;
    const int16_t period = periodOf(c.note, c.ac2spd);
    if (!c.aorgspd || !slides) {
      c.aspd = period;
      setspd(c);
      c.avibcnt = 0;
      c.aorgspd = period;
    }
    c.asldspd = period;
  }
  if (c.vol != 255) {
    setvol(c, c.vol);
    c.aorgvol = c.avol;
  }
}

int16_t Player::periodOf(int note, int c2spd) {
  const int64_t x = int64_t(dividedPeriod(note)) * 8363;
  if (x >> 16 >= c2spd) return 32767;
  return int16_t(std::min<int64_t>(x / c2spd, 32767));
}

void Player::setspd(Channel& c) {
  c.achannelused |= 0x80;
  auto limited = [&](int16_t p) {
    if (uint16_t(p) > uint16_t(aspdmax_)) p = aspdmax_;
    return p && p < aspdmin_ ? aspdmin_ : p;
  };
  const int16_t period = limited(c.aspd);
  if (amigalimits_) {
    if (uint16_t(c.aorgspd) > uint16_t(aspdmax_)) c.aorgspd = aspdmax_;
    c.aorgspd = std::max(c.aorgspd, aspdmin_);
    c.aspd = period;
  }
  c.mSpeed = period ? uint32_t(uint64_t(14317056 / period) * 65536 / notemixingspeed_) : 0;
}

// The period of the nearest semitone. It never is a B.
int16_t Player::roundspd(const Channel& c, int16_t period) {
  const uint64_t x = uint64_t(uint16_t(period)) * c.ac2spd;
  if (x >> 16 >= 8363) return period;
  const int b = int(x / 8363);
  int octave = 0;
  for (int between = (notespd[11] + notespd[12]) / 2; between >= b; between >>= 1)
    if (++octave > 31) return period;
  int nearest = 0;
  auto distance = [&](int i) { return std::abs((notespd[i] >> octave) - b); };
  for (int i = 1; i < 11; i++)
    if (distance(i) < distance(nearest)) nearest = i;
  const int note = (octave * 16 + nearest) & 255;
  const int64_t rounded = note == kCut ? 0 : int64_t(dividedPeriod(note)) * 8363;
  return rounded >> 16 < c.ac2spd ? int16_t(rounded / c.ac2spd) : period;
}

// ---- Commands ----

void Player::docmd1() {
  for (int i = 0; i <= lastachannelused_ && i < kChannels; i++) {
    Channel& c = ch_[i];
    if (!c.achannelused) continue;
    if (zerocut_) {
      if (c.cmd || c.avol || c.vol != 255 || c.ins || c.note != kNoNote) {
        c.a0volcut = 3;
      } else if (--c.a0volcut == 0) {
        c.mEnd = 0;
        c.mPos = 0xFFFF;
        c.achannelused = 0;
        continue;
      }
    }
    if (c.info) c.alastnfo = c.info;
    const char cmd = char('@' + c.cmd);
    if (c.cmd) c.achannelused |= 0x80;
    if (!c.cmd || cmd == 'D') {
      c.atrigcnt = 0;
      if (c.aspd != c.aorgspd) {
        c.aspd = c.aorgspd;
        setspd(c);
      }
      if (!c.cmd) continue;
    } else {
      if (cmd != 'I') {
        c.atremor = 0;
        c.atreon = true;
      }
      if (cmd != 'H' && cmd != 'K' && cmd != 'R' && cmd != 'U') c.avibcnt |= 0x80;
    }
    command(c);
  }
}

void Player::docmd2() {
  for (int i = 0; i <= lastachannelused_ && i < kChannels; i++) {
    Channel& c = ch_[i];
    if (!c.achannelused || !c.cmd) continue;
    c.achannelused |= 0x80;
    command(c);
  }
}

// Some commands work in every tick, the others in the first one of a row or in the rest.
void Player::command(Channel& c) {
  const int x = c.info >> 4, y = c.info & 15;
  const bool begins = first();
  switch ('@' + c.cmd) {
    case 'A':
      if (begins && c.info) musicmax_ = c.info;
      break;
    case 'B':
      if (!begins) break;
      breakpat_ = c.info == 255 ? 255 : 1;
      if (c.info != 255) jmptoord_ = c.info;
      break;
    case 'C':
      if (!begins || x > 9 || y > 9) break;
      startrow_ = 10 * x + y;
      breakpat_ = 1;
      break;
    case 'D':
      volslide(c, After::nothing);
      break;
    case 'E':
      slide(c, 1);
      break;
    case 'F':
      slide(c, -1);
      break;
    case 'G':
      if (!begins) toneslide(c, false);
      break;
    case 'H':
      if (!begins) vibrato(c, 5, false);
      break;
    case 'I':
      tremor(c);
      break;
    case 'J':
      arp(c);
      break;
    case 'K':
      if (!begins) volslide(c, After::vibrato);
      break;
    case 'L':
      if (!begins) volslide(c, After::toneslide);
      break;
    case 'Q':
      retrig(c);
      break;
    case 'R':
      if (!begins) tremolo(c);
      break;
    case 'S':
      begins ? scommand1(c) : countdown(c);
      break;
    case 'T':
      if (begins && (m_.card == Card::Ultrasound || c.info > 32)) settempo(c.info);
      break;
    case 'U':
      if (!begins) vibrato(c, 7, false);
      break;
    case 'V':
      if (!begins && c.info <= 64) useglobalvol_ = c.info * 4;
  }
}

void Player::volslide(Channel& c, After after) {
  const int info = infoOf(c), x = info >> 4, y = info & 15;
  int by = 0;
  if (y == 15 || x == 15) {
    if (!x || !y) {
      by = y ? -15 : 15;
    } else if (first()) {
      by = y == 15 ? x : -y;
    }
  } else if (!first() || fastvolslide_) {
    by = y ? -y : x;
  }
  setvol(c, c.avol + by);
  if (after == After::toneslide) toneslide(c, true);
  if (after == After::vibrato) vibrato(c, 5, true);
}

void Player::slide(Channel& c, int way) {
  if (!c.aorgspd) return;
  const int info = infoOf(c);
  int by = 0;
  if (!first()) {
    if (info < 0xE0) by = info * 4;
  } else if (info > 0xE0) {
    by = info <= 0xF0 ? info & 15 : (info & 15) * 4;
  }
  if (!by) return;
  c.aspd = int16_t(std::clamp(c.aspd + way * by, 0, 32767));
  c.aorgspd = c.aspd;
  setspd(c);
}

// `keep`: at the speed of the last slide.
void Player::toneslide(Channel& c, bool keep) {
  if (!keep) {
    if (!c.aorgspd) {
      if (!c.asldspd) return;
      c.aorgspd = c.aspd = c.asldspd;
    }
    if (c.info) c.alasteff1 = c.info;
  }
  if (c.aorgspd == c.asldspd) return;
  const int by = c.alasteff1 * 4;
  if (c.aorgspd < c.asldspd) {
    c.aorgspd = int16_t(c.aorgspd + by);
    if (uint16_t(c.aorgspd) > uint16_t(c.asldspd)) c.aorgspd = c.asldspd;
  } else {
    c.aorgspd = int16_t(c.aorgspd - by);
    if (c.aorgspd < c.asldspd) c.aorgspd = c.asldspd;
  }
  c.aspd = c.aglis ? roundspd(c, c.aorgspd) : c.aorgspd;
  setspd(c);
}

// The wave's value now, after which it moves on with the effect's speed.
int Player::wave(Channel& c, int form) {
  if (form & 4) {
    c.avibcnt &= 0x7F;
  } else if (c.avibcnt & 0x80) {
    c.avibcnt = 0;
  }
  const int at = c.avibcnt >> 1 & 63;
  switch (form & 3) {
    case 0:
      return amiga::Sine(at);
    case 1:
      return vibramp(at);
    case 2:
      return at < 32 ? 255 : 0;
    default:
      c.avibcnt += patmusicrand_ & 0x1E;
      return amiga::Sine(at);
  }
}

// An info of 0, and a speed of 0, stand for the last ones.
static int remembered(uint8_t& last, int info) {
  if (!info) info = last;
  if (!(info >> 4)) info |= last & 0xF0;
  return last = uint8_t(info);
}

void Player::vibrato(Channel& c, int shift, bool keep) {
  const int info = keep ? c.alasteff : remembered(c.alasteff, c.info);
  if (!c.aorgspd) return;
  const auto delta = int16_t((info & 15) * wave(c, c.vibform));
  c.aspd = int16_t(c.aorgspd + (delta >> (oldstvib_ ? shift - 1 : shift)));
  setspd(c);
  c.avibcnt = (c.avibcnt + (info >> 4) * 2) & 0x7E;
}

void Player::tremolo(Channel& c) {
  const int info = remembered(c.alastnfo, c.info);
  if (c.aorgvol <= 0) return;
  setvol(c, c.aorgvol + int8_t((info & 15) * wave(c, c.tremform) >> 7));
  c.avibcnt = (c.avibcnt + (info >> 4) * 2) & 0x7E;
}

void Player::tremor(Channel& c) {
  if (c.atremor) {
    c.atremor--;
    return;
  }
  const int info = infoOf(c);
  c.atreon = !c.atreon;
  setvol(c, c.atreon ? c.aorgvol : 0);
  c.atremor = uint8_t(c.atreon ? info >> 4 : info & 15);
}

void Player::arp(Channel& c) {
  const int info = infoOf(c), up[3] = {0, info >> 4, info & 15};
  const int semitone = (c.lastnote & 15) + up[musiccount_ % 3];
  const int note = ((c.lastnote >> 4) + semitone / 12) * 16 + semitone % 12;
  c.aspd = (note & 255) == kCut ? 0 : periodOf(note & 255, c.ac2spd);
  setspd(c);
}

void Player::retrig(Channel& c) {
  const int info = infoOf(c), y = info & 15;
  if (!y || c.atrigcnt < y) {
    c.atrigcnt++;
    return;
  }
  c.mPos = 0;
  c.mOldpos = kNowhere;
  setvol(c, amiga::Retriggered(c.avol, info >> 4, c.avol * 10 >> 4));
  c.atrigcnt = 1;
}

void Player::scommand1(Channel& c) {
  const int info = infoOf(c), x = info & 15;
  switch (info >> 4) {
    case 0x1:
      c.aglis = x;
      break;
    case 0x2:
      c.ac2spd = xfinetuneAmiga[x];
      break;
    case 0x3:
      c.vibform = x & 7;
      break;
    case 0x4:
      c.tremform = x & 7;
      break;
    case 0x8:
      c.apanpos = uint8_t(0xF0 | x);
      c.mOldpos = kNowhere;
      break;
    case 0xA:
      if (x <= 7) c.amixtype = int8_t(x);
      break;
    case 0xB:
      patternLoop(x);
      break;
    case 0xC:
      c.anotecutcnt = uint8_t(x);
      break;
    case 0xD:
      c.anotedelaycnt = uint8_t(x);
      break;
    case 0xE:
      if (patterndelay_ <= 0) patterndelay_ = x;
  }
}

// To the end of a note, or to its late beginning.
void Player::countdown(Channel& c) {
  const int what = infoOf(c) >> 4;
  if (what == 0xC && c.anotecutcnt && --c.anotecutcnt == 0) c.mSpeed = 0;
  if (what == 0xD && c.anotedelaycnt && --c.anotedelaycnt == 0) donewnote(c, true);
}

void Player::patternLoop(int count) {
  if (!count) {
    patloopstart_ = npRow_;
    return;
  }
  if (!patloopcount_) {
    patloopcount_ = count + 1;
    patloopstart_ = std::max(patloopstart_, 0);
  }
  if (patloopcount_ <= 1) {
    patloopcount_ = 0;
    patloopstart_ = npRow_ + 1;
    return;
  }
  patloopcount_--;
  jumptorow_ = patloopstart_;
  patoff_ = -1;
  // These rows come again without the song having come back to them.
  for (int row = patloopstart_; row <= npRow_; row++) played_.erase(npOrd_ << 8 | row);
}

}  // namespace zerovura::s3m
