// The first tick of a row reads its notes; the ticks after it move what slides and swings.
// A voice starts from the chip's registers, and right after that they get the sample's loop,
// which the chip takes when it has come to the end: so loops need no work.
//
// Periods are 12 bits for the chip, but plain numbers here: a slide may leave their range,
// and some songs rely on what they sound like then.

#include "zerovura/mod/player.h"

#include <algorithm>

#include "zerovura/internal/amiga/tables.h"

namespace zerovura::mod {
namespace {

constexpr int kRow = 37;  // of the period table, with the 0 at its end

// The first entry of a finetune's periods that is at most `period`; `none` when there is none.
int indexOf(int finetune, int period, int none = 36) {
  // The periods of a row fall, so the first match is the closest note that is not lower in pitch:
  // with finetune 0, a period of 430 gives 12, the place of 428. The 0 at the end matches whatever
  // is left, so `none` is for negative periods.
  const int16_t* row = &amiga::PeriodTable[finetune * kRow];
  const int16_t* at = std::find_if(row, row + kRow, [&](int p) { return p <= period; });
  return at == row + kRow ? none : int(at - row);
}

// A note beyond the table, as much higher or lower as its finetune is in the middle.
int scaled(int finetune, int note) {
  return int(note * double(amiga::PeriodTable[finetune * kRow + 12]) / 428 + 0.5);
}

}  // namespace

// tick_ begins one below speed_, so the first step() already reads a row. The order must not be
// empty. Each channel's `data` points into samples_, whose samples must not be resized or replaced
// while the song plays.
Player::Player(const Module& module, paula::Paula* chip)
    : m_(module),
      paula_(chip),
      ch_(module.Channels),
      bpm_(module.Tempo),
      pattern_(module.Order[0]),
      visited_(module.Order.size() * 64) {
  for (int i = 0; i < module.Channels; i++) ch_[i].voice = i;
  for (const Sample& sample : module.Samples) samples_.push_back(sample.Data);
}

void Player::step(double now) {
  // A tempo read from a row waits for the next step, so tickSeconds() still gives the old length
  // for the tick that read it.
  if (newBPM_ >= 0) bpm_ = newBPM_;
  newBPM_ = -1;

  if (++tick_ < speed_) {
    for (Channel& c : ch_) checkEffects(c);
    if (posJumpAssert_) nextPosition();
    return;
  }
  tick_ = 0;
  if (pattDelTime2_) {
    for (Channel& c : ch_) checkEffects(c);
  } else {
    readRow(now);
    if (looped_ && !paula_) return;
  }

  row_++;
  // EE2 makes pattDelTime_ 3. The count falls to 2 and to 1, and each time row_ goes back; at 0 it
  // moves on, so the row lasts three times as long.
  if (pattDelTime_ > 0) {
    pattDelTime2_ = pattDelTime_;
    pattDelTime_ = 0;
  }
  if (pattDelTime2_ > 0 && --pattDelTime2_ > 0) row_--;
  if (pBreakFlag_) {
    row_ = pBreakPos_;
    pBreakPos_ = 0;
    pBreakFlag_ = false;
  }
  if (row_ >= 64 || posJumpAssert_) nextPosition();
}

void Player::readRow(double now) {
  // Effect B changes pos_ while the row is being read, and jumpLoop() still needs the position
  // that the row came from.
  playing_ = pos_;
  Visit& visit = visited_[pos_ * 64 + row_];
  // With a chip the song plays on and loopAt_ keeps the first loop found. Without one, every later
  // step ends here too, before the row can change anything.
  if (visit.marked && !looped_) {
    looped_ = true;
    loopAt_ = visit.first;
  }
  if (looped_ && !paula_) return;
  visit.marked = true;
  if (visit.first < 0) visit.first = now;

  for (Channel& c : ch_) {
    playVoice(c);
    setVolume(c, c.volume);
  }
  setDMA();
}

void Player::nextPosition() {
  row_ = pBreakPos_;
  pBreakPos_ = 0;
  posJumpAssert_ = false;
  // Effect B leaves pos_ one below its target, so this step lands on it: B00 gives -1, then 0.
  // Past the end of the order the song starts over.
  pos_ = (pos_ + 1) & 127;
  if (pos_ >= std::ssize(m_.Order)) pos_ = 0;
  pattern_ = m_.Order[pos_];
}

void Player::playVoice(Channel& c) {
  if (!c.note && !c.cmd) setPeriod(c, c.period);
  const Note& cell = m_.Patterns[pattern_][row_ * m_.Channels + c.voice];
  c.note = cell.Period;
  c.cmd = cell.Effect << 8 | cell.Param;

  // A sample number without a note sets the volume but does not restart the voice: setDMA() just
  // hands over the new sample's loop.
  if (cell.Sample) {
    const Sample& s = m_.Samples[cell.Sample - 1];
    c.data = samples_[cell.Sample - 1];
    c.finetune = s.Finetune;
    c.volume = s.Volume;
    c.start = 0;
    c.length = int(c.data.size() / 2);
    c.replen = s.LoopLen / 2;
    const int repeat = s.LoopStart / 2;
    c.loopstart = c.wavestart = repeat * 2;
    // With LoopStart 100 and LoopLen 60 this is 50 + 30 = 80 words, so the first pass ends where
    // the loop does. A loop from the very beginning lets the whole sample sound once before it.
    if (repeat > 0) c.length = repeat + c.replen;
    if (c.data.empty()) {
      c.start = c.loopstart = c.wavestart = -1;
      c.replen = 1;
    }
  }

  if (!c.note) return checkMoreEffects(c);
  switch (c.effect()) {
    case 3:
    case 5:
      setTonePorta(c);
      return checkMoreEffects(c);
    case 9:
      checkMoreEffects(c);  // so the offset counts twice for whatever starts the sample again
      break;
    case 0xE:
      if (c.x() == 5) c.finetune = c.y();
  }
  setNotePeriod(c);
}

void Player::setNotePeriod(Channel& c) {
  c.period = m_.Extended && !inOctaves(c.note)
                 ? scaled(c.finetune, c.note)
                 : amiga::PeriodTable[c.finetune * kRow + indexOf(0, c.note)];
  // ED leaves the voice alone until doRetrg() starts it at the named tick. For other notes the
  // voice stops and gets its sample here, and setDMA() starts it when the cells of all channels
  // have been read.
  if (c.effect() != 0xE || c.x() != 0xD) {
    if (paula_) paula_->Stop(c.voice);
    if (!(c.wavecontrol & 0x04)) c.vibratopos = 0;
    if (!(c.wavecontrol & 0x40)) c.tremolopos = 0;
    setData(c, c.start, c.length);
    if (c.start < 0) {
      c.loopstart = -1;
      c.replen = 1;
    }
    setPeriod(c, c.period);
    c.dma = true;
  }
  checkMoreEffects(c);
}

void Player::setTonePorta(Channel& c) {
  int target;
  if (m_.Extended && !inOctaves(c.note)) {
    target = scaled(c.finetune, c.note);
  } else {
    int i = indexOf(c.finetune, c.note, 35);
    // Finetunes from 8 up are the flat ones, whose periods are longer, so the search ends one note
    // too high. In row 8 a note of 428 is found at 13; the step back gives 12, its own place, with
    // 453.
    if (c.finetune >= 8 && i > 0) i--;
    target = amiga::PeriodTable[c.finetune * kRow + i];
  }
  c.wantedperiod = target == c.period ? 0 : target;
  c.toneportdirec = target < c.period;
}

void Player::setDMA() {
  for (Channel& c : ch_) {
    // The loop has to follow the start: written earlier, it would take the place of the sample's
    // beginning.
    if (c.dma && paula_) paula_->Start(c.voice);
    c.dma = false;
    setData(c, c.loopstart, c.replen);
  }
}

// What an effect does when its row is read.
void Player::checkMoreEffects(Channel& c) {
  switch (c.effect()) {
    case 9:
      if (c.param()) c.sampleoffset = c.param();
      // The parameter counts 256 bytes, which are 128 words. Of 1000 words, 901 leaves 872 from
      // byte 256, and the second count leaves 744 from byte 512.
      if (c.sampleoffset * 128 < c.length) {
        c.length -= c.sampleoffset * 128;
        c.start += c.sampleoffset * 256;
      } else {
        c.length = 1;
      }
      break;
    case 0xB:
      // The order of the channels matters: B clears the row set by a D before it, while a D after
      // it keeps B's position and sets the row.
      pos_ = c.param() - 1;
      pBreakPos_ = 0;
      posJumpAssert_ = true;
      break;
    case 0xC:
      c.volume = std::min(c.param(), 64);
      break;
    case 0xD:
      // The digits are decimal: D32 goes to row 32, not 50, and D64 to row 0.
      pBreakPos_ = c.x() * 10 + c.y();
      if (pBreakPos_ > 63) pBreakPos_ = 0;
      posJumpAssert_ = true;
      break;
    case 0xE:
      eCommands(c);
      break;
    case 0xF:
      if (c.param() == 0) {
        stopped_ = true;
      } else if (c.param() < 32) {
        speed_ = c.param();
        tick_ = 0;
      } else {
        newBPM_ = c.param();
      }
      break;
    default:
      setPeriod(c, c.period);
  }
}

// What an effect does between rows.
void Player::checkEffects(Channel& c) {
  updateFunk(c);
  if (!c.cmd) return;
  switch (c.effect()) {
    case 0:
      arpeggio(c);
      break;
    case 1:
      portaUp(c);
      break;
    case 2:
      portaDown(c);
      break;
    case 3:
      if (c.param()) c.toneportspeed = c.param();
      // The effect stays but its parameter goes, so the later ticks of the row keep the speed
      // taken here.
      c.cmd &= ~0xFF;
      tonePortNoChange(c);
      break;
    case 4:
      if (c.y()) c.vibratocmd = (c.vibratocmd & 0xF0) | c.y();
      if (c.x()) c.vibratocmd = (c.vibratocmd & 0x0F) | c.x() << 4;
      vibrato2(c);
      break;
    case 5:
      tonePortNoChange(c);
      volumeSlide(c);
      break;
    case 6:
      vibrato2(c);
      volumeSlide(c);
      break;
    case 7:
      setPeriod(c, c.period);
      if (c.y()) c.tremolocmd = (c.tremolocmd & 0xF0) | c.y();
      if (c.x()) c.tremolocmd = (c.tremolocmd & 0x0F) | c.x() << 4;
      // The call of setVolume() below would undo the swing, so tremolo leaves early.
      return tremolo(c);
    case 0xA:
      setPeriod(c, c.period);
      volumeSlide(c);
      break;
    case 0xE:
      eCommands(c);
      break;
    default:
      setPeriod(c, c.period);
  }
  setVolume(c, c.volume);
}

// Called at tick 0 when the row is read, and by checkEffects() at the other ticks and at tick 0 of
// a delayed row's repeats. Fine slides therefore count again in each repeat.
void Player::eCommands(Channel& c) {
  const int x = c.y();
  switch (c.x()) {
    case 1:
      if (tick_) break;
      // The parameter of E13 is 0x13, of which the mask leaves 3. The slide itself sets the mask
      // back to 0xFF.
      lowMask_ = 15;
      portaUp(c);
      break;
    case 2:
      if (tick_) break;
      lowMask_ = 15;
      portaDown(c);
      break;
    case 3:
      c.glissfunk = (c.glissfunk & 0xF0) | x;
      break;
    case 4:
      c.wavecontrol = (c.wavecontrol & 0xF0) | x;
      break;
    case 5:
      c.finetune = x;
      break;
    case 6:
      if (!tick_) jumpLoop(c);
      break;
    case 7:
      c.wavecontrol = (c.wavecontrol & 0x0F) | x << 4;
      break;
    case 9:
      if (x && tick_ % x == 0 && (tick_ || !c.note)) doRetrg(c);
      break;
    case 0xA:
      if (!tick_) c.volume = std::min(c.volume + x, 64);
      break;
    case 0xB:
      if (!tick_) c.volume = std::max(c.volume - x, 0);
      break;
    case 0xC:
      if (tick_ == x) c.volume = 0;
      break;
    case 0xD:
      if (tick_ == x && c.note) doRetrg(c);
      break;
    case 0xE:
      if (!tick_ && !pattDelTime2_) pattDelTime_ = x + 1;
      break;
    case 0xF:
      if (tick_) break;
      c.glissfunk = (c.glissfunk & 0x0F) | x << 4;
      if (x) updateFunk(c);
  }
}

void Player::jumpLoop(Channel& c) {
  if (!c.y()) {
    c.pattpos = row_;
    return;
  }
  if (!c.loopcount) {
    // E62 stores 2 and jumps, counts down to 1 and jumps, then reaches 0 and goes on: three passes
    // in all.
    c.loopcount = c.y();
  } else if (--c.loopcount == 0) {
    return;
  }
  pBreakPos_ = c.pattpos;
  pBreakFlag_ = true;
  // These rows come again without the song having come back to them. When they came first
  // still tells where a loop of the song begins.
  for (int row = c.pattpos; row <= row_; row++) visited_[playing_ * 64 + row].marked = false;
}

void Player::doRetrg(Channel& c) {
  if (!paula_) return;
  paula_->Stop(c.voice);
  setData(c, c.start, c.length);
  setPeriod(c, c.period);
  paula_->Start(c.voice);
  setData(c, c.loopstart, c.replen);
}

// Turns one byte of the loop after the other upside down, for good.
void Player::updateFunk(Channel& c) {
  const int speed = c.glissfunk >> 4;
  if (!speed) return;
  c.funkoffset += amiga::FunkTable[speed];
  if (c.funkoffset < 128) return;
  c.funkoffset = 0;
  if (c.loopstart < 0) return;
  // The step comes before the flip, so the loop's first byte is turned last. The loop may reach
  // past the sample, hence the check below. Channels with the same sample share its changed bytes.
  if (++c.wavestart >= c.loopstart + c.replen * 2) c.wavestart = c.loopstart;
  if (c.wavestart < std::ssize(c.data)) c.data[c.wavestart] = int8_t(~c.data[c.wavestart]);
}

void Player::arpeggio(Channel& c) {
  const int third = tick_ % 3;
  if (!third) return setPeriod(c, c.period);
  // With 047 and a period of 428 at finetune 0, the place is 12, and the ticks play 12, 16 and 19
  // in turn. c.period itself stays.
  const int i = indexOf(c.finetune, c.period) + (third == 1 ? c.x() : c.y());
  setPeriod(c, amiga::PeriodTable[c.finetune * kRow + i]);
}

void Player::portaUp(Channel& c) {
  const int limit = m_.Extended ? kExtendedPeriod : 113;
  c.period -= c.param() & lowMask_;
  lowMask_ = 0xFF;
  // Just the low 12 bits are compared. 120 - 16 = 104 becomes 113, but 120 - 200 = -80 looks like
  // 4016 and stays, and the chip gets 4016.
  if ((c.period & 0xFFF) < limit) c.period = (c.period & ~0xFFF) | limit;
  setPeriod(c, c.period);
}

void Player::portaDown(Channel& c) {
  const int limit = m_.Extended ? 3424 : 856;
  c.period += c.param() & lowMask_;
  lowMask_ = 0xFF;
  if ((c.period & 0xFFF) > limit) c.period = (c.period & ~0xFFF) | limit;
  setPeriod(c, c.period);
}

void Player::tonePortNoChange(Channel& c) {
  if (!c.wantedperiod) return;
  c.period += c.toneportdirec ? -c.toneportspeed : c.toneportspeed;
  if (c.toneportdirec ? c.period <= c.wantedperiod : c.period >= c.wantedperiod) {
    c.period = c.wantedperiod;
    c.wantedperiod = 0;
  }
  const bool glissando = c.glissfunk & 15;
  // Glissando rounds what the chip gets to a note of the table, while c.period keeps the exact
  // place of the slide.
  setPeriod(c, glissando ? amiga::PeriodTable[c.finetune * kRow + indexOf(c.finetune, c.period, 35)]
                         : c.period);
}

void Player::vibrato2(Channel& c) {
  const bool down = c.vibratopos >= 128;
  // The position is a byte and wraps at 256, one full swing: speed 8 moves it by 32 a tick, so a
  // swing takes 8 ticks. c.period stays the middle.
  const int delta = amiga::Wave(c.wavecontrol, c.vibratopos, down) * (c.vibratocmd & 15) >> 7;
  setPeriod(c, c.period + (down ? -delta : delta));
  c.vibratopos += (c.vibratocmd >> 4) * 4;
}

void Player::tremolo(Channel& c) {
  // ProTracker looks at the vibrato here.
  const int d = amiga::Wave(c.wavecontrol >> 4, c.tremolopos, c.vibratopos >= 128);
  // The shift is one less than for the vibrato, so equal depths swing twice as far here. c.volume
  // is not changed.
  const int delta = d * (c.tremolocmd & 15) >> 6;
  setVolume(c, std::clamp(c.volume + (c.tremolopos < 128 ? delta : -delta), 0, 64));
  c.tremolopos += (c.tremolocmd >> 4) * 4;
}

void Player::volumeSlide(Channel& c) {
  c.volume = c.x() ? std::min(c.volume + c.x(), 64) : std::max(c.volume - c.y(), 0);
}

void Player::setPeriod(const Channel& c, int period) {
  if (paula_) paula_->SetPeriod(c.voice, period & 0xFFF);
}

void Player::setVolume(const Channel& c, int volume) {
  if (paula_) paula_->SetVolume(c.voice, volume);
}

void Player::setData(const Channel& c, int at, int words) {
  if (!paula_) return;
  // `at` counts bytes but `words` counts words; a negative `at` gives the voice an empty sample.
  if (at < 0) {
    paula_->SetData(c.voice, {}, 0);
  } else {
    paula_->SetData(c.voice, c.data, at);
  }
  paula_->SetLength(c.voice, words);
}

}  // namespace zerovura::mod
