// Every channel has a voice of its own here, also those that shared one on the Amiga.
//
// Periods are kept in quarters, so that the highest notes stay in tune while they slide.

#include "zerovura/okt/player.h"

#include <algorithm>

namespace zerovura::okt {
namespace {

constexpr int kSilence = -1;      // a place in no sample
constexpr int kLowest = 4 * 113;  // period
constexpr int kNotes = 120;       // ten octaves

// The commands of a cell; other numbers do nothing. For the period commands, down means a smaller
// period and so a higher pitch, while for the note commands it means a lower pitch.
enum Effect : uint8_t {
  kPeriodDown = 1,
  kPeriodUp = 2,
  kArpeggio3 = 10,
  kArpeggio4 = 11,
  kArpeggio5 = 12,
  kNoteDown = 13,
  kNoteUpOnce = 17,
  kNoteDownOnce = 21,
  kJump = 25,
  kRelease = 27,
  kSpeed = 28,
  kNoteUp = 30,
  kVolume = 31,
};

// clang-format off
constexpr int16_t kPeriods[7 * 12] = {
    3424, 3232, 3048, 2880, 2712, 2560, 2416, 2280, 2152, 2032, 1920, 1812,
    1712, 1616, 1524, 1440, 1356, 1280, 1208, 1140, 1076, 1016, 960, 907,
    856, 808, 762, 720, 678, 640, 604, 570, 538, 508, 480, 453,
    428, 404, 381, 360, 339, 320, 302, 285, 269, 254, 240, 226,
    214, 202, 190, 180, 170, 160, 151, 143, 135, 127, 120, 113,
    107, 101, 95, 90, 85, 80, 75, 71, 67, 63, 60, 56,
    53, 50, 47, 45, 42, 40, 37, 35, 33, 31, 30, 28};
// clang-format on

// In quarters; 0 for what is no note from 1 to 120. The table's octaves begin at note 25.
int periodOf(int note) {
  if (note < 1 || note > kNotes) return 0;
  if (note > 24 && note <= 108) return kPeriods[note - 25] * 4;
  // Scales one octave of the table to the others: note 1 gets 1712 * 32 = 54784 quarters, or
  // period 13696, two octaves below the table's 3424.
  return kPeriods[12 + (note - 1) % 12] * 32 >> (note - 1) / 12;
}

// The lowest note whose period is not above this one.
int noteOf(int period) {
  if (period == 0) return 0;
  int note = 1;
  while (note <= kNotes && periodOf(note) > period) note++;
  return note;
}

// A volume after this parameter's command.
int changed(int volume, uint8_t param, bool first) {
  const int x = param & 15, fine = std::min(x, 14);
  // In the first tick, values to 0x40 set the volume, and 0x6x and 0x7x move it once. Later ticks
  // serve 0x41 to 0x4F and 0x5x: from 32, 0x53 gives 32, 35, 38.
  if (first) {
    if (param <= 0x40) return param;
    if (param >> 4 == 6) return std::max(volume - fine, 0);
    if (param >> 4 == 7) return std::min(volume + fine, 64);
  } else {
    if (param > 0x40 && param < 0x50) return std::max(volume - x, 0);
    if (param >> 4 == 5) return std::min(volume + x, 64);
  }
  return volume;
}

// An arpeggio's semitones down, as ones up.
int upward(int down) { return down == 0 ? 0 : (down <= 12 ? 12 : 24) - down; }

}  // namespace

Player::Player(const Module& module, paula::Paula* chip)
    : m_(module),
      paula_(chip),
      ch_(module.Channels.size()),
      chanVol_(module.Channels.size(), 64),
      speed_(module.Speed),
      order_(nextOrder(0)) {
  for (size_t c = 0; paula_ && c < ch_.size(); c++) paula_->Voices[c].Pan = module.Channels[c].Pan;
}

void Player::step() {
  if (order_ < 0) return;
  if (tick_ == 0) readRow();
  effects();
  // The row moves on in the same call as its last tick. Whenever atRow() holds, position() and
  // row() thus already name the row to be read next, which Module::measure relies on.
  if (++tick_ >= speed_) {
    tick_ = 0;
    nextRow();
  }
}

// The first position from here on that has a pattern; behind the last one, from the start.
int Player::nextOrder(int position) const {
  const int size = int(m_.Order.size());
  for (int i = 0; i < size; i++) {
    // A position behind the end counts as `size` and wraps to 0: with three entries, 200 tries 0,
    // 1 and 2.
    const int at = (std::min(position, size) + i) % size;
    if (m_.Order[at] >= 0 && m_.Order[at] < std::ssize(m_.Patterns)) return at;
  }
  return -1;
}

void Player::nextRow() {
  if (jump_ >= 0) {
    order_ = nextOrder(jump_);
    row_ = 0;
    jump_ = -1;
  } else if (++row_ >= std::ssize(m_.Patterns[m_.Order[order_]])) {
    row_ = 0;
    order_ = nextOrder(order_ + 1);
  }
}

void Player::readRow() {
  const Row& row = m_.Patterns[m_.Order[order_]][row_];
  for (int i = 0; i < std::ssize(ch_); i++) {
    Channel& c = ch_[i];
    const Cell& cell = row[i];
    c.effect = cell.Effect;
    c.param = cell.Param;
    // Comes before the command, so that a volume command overrides the sample's own volume.
    if (cell.Note >= 1 && cell.Note <= 36) trigger(i, cell);
    const int high = c.param >> 4, low = c.param & 15;
    switch (c.effect) {
      case kArpeggio3:
      case kArpeggio4:
      case kArpeggio5:
        // Steps down become steps up to the same note in a higher octave: 5 down is 7 up.
        c.arpeggio[0] = c.effect == kArpeggio3 ? upward(high) : high;
        c.arpeggio[1] = c.effect == kArpeggio4 ? upward(low) : low;
        break;
      case kNoteDown:
      case kNoteUp:
      case kNoteUpOnce:
      case kNoteDownOnce:
        if (!c.param) break;
        c.slide = std::min<int>(c.param, 15);
        c.everytick = c.effect == kNoteDown || c.effect == kNoteUp;
        break;
      case kJump:
        jump_ = c.param;
        break;
      case kRelease:
        release(i);
        break;
      case kSpeed:
        if (c.param >= 1 && c.param <= 31) speed_ = c.param;
        break;
      case kVolume:
        if (!m_.Channels[i].Mixed) c.volume = changed(c.volume, c.param, true);
    }
  }
  // Waits until both channels of a pair have their new command.
  for (int i = 0; i < std::ssize(ch_); i++) mixedVolume(i, true);
}

void Player::effects() {
  for (int i = 0; i < std::ssize(ch_); i++) {
    Channel& c = ch_[i];
    switch (c.effect) {
      case kPeriodDown:
        c.period -= 4 * c.param;
        break;
      case kPeriodUp:
        c.period += 4 * c.param;
        break;
      case kArpeggio3:
      case kArpeggio4:
      case kArpeggio5:
        // Every third tick has no step and leaves the period as it is. The others count from the
        // triggered note, not from the current period.
        if (const int up = tick_ % 3 ? c.arpeggio[tick_ % 3 - 1] : 0; c.param && up)
          c.period = periodOf(c.note + up);
        break;
      case kNoteUp:
      case kNoteUpOnce:
        noteSlide(c, 1);
        break;
      case kNoteDown:
      case kNoteDownOnce:
        noteSlide(c, -1);
        break;
      case kVolume:
        if (tick_ == 0) break;
        if (!m_.Channels[i].Mixed) c.volume = changed(c.volume, c.param, false);
    }
    // This also lifts the 0 of a channel that has had no note yet.
    c.period = std::max(c.period, kLowest);
    // Tick 0 was served in readRow. A pair's first channel has its turn first, so both go out with
    // the new volume.
    if (tick_) mixedVolume(i, false);
    out(i);
  }
}

// Two channels on one voice have one volume. Where both change it, the second one counts.
// Called for each channel, it does so once for each voice.
void Player::mixedVolume(int channel, bool first) {
  const int pair = m_.Channels[channel].Pair;
  if (!m_.Channels[channel].Mixed || channel != pair) return;
  for (int i : {pair + 1, pair}) {
    if (ch_[i].effect != kVolume) continue;
    chanVol_[pair] = changed(chanVol_[pair], ch_[i].param, first);
    return;
  }
}

void Player::trigger(int channel, const Cell& cell) {
  Channel& c = ch_[channel];
  const bool mixed = m_.Channels[channel].Mixed;
  const Sample* s = cell.Sample < m_.Samples.size() ? &m_.Samples[cell.Sample] : nullptr;
  // Type 1 does not fit shared voices, nor type 0 the others. Such a note stops the channel, as an
  // unknown or empty sample does.
  if (!s || s->Data.empty() || s->Type == (mixed ? 1 : 0)) {
    c.sample = nullptr;
    if (paula_) paula_->Stop(channel);
    return;
  }
  c.sample = s;
  // Note 13 becomes 61, period 428. Shared voices end at 82, period 127.
  c.note = cell.Note + 48;
  if (mixed) c.note = std::min(c.note, 82);
  c.period = periodOf(c.note);
  c.looped = s->LoopLen > 0 && !(mixed && s->Type == 2);
  c.volume = mixed ? 64 : s->Volume;
  if (!paula_) return;

  paula_->SetPeriodF(channel, c.period / 4.);
  // Start begins with the data and length set before it; what is set afterwards follows when that
  // has played. With LoopStart 100 and LoopLen 40, the first pass is 70 words from 0, and each
  // repeat 20 words from 100.
  paula_->SetData(channel, s->Data, 0);
  if (c.looped) {
    paula_->SetLength(channel, (s->LoopStart + s->LoopLen) / 2);
    paula_->Start(channel);
    paula_->SetData(channel, s->Data, s->LoopStart);
    paula_->SetLength(channel, s->LoopLen / 2);
  } else {
    paula_->SetLength(channel, std::ssize(s->Data) / 2);
    paula_->Start(channel);
    paula_->SetData(channel, {}, kSilence);
    paula_->SetLength(channel, 1);
  }
}

// The loop ends, and what stands behind it plays once.
void Player::release(int channel) {
  Channel& c = ch_[channel];
  if (c.sample && c.looped && paula_) {
    const int end = c.sample->LoopStart + c.sample->LoopLen;
    const int tail = int(c.sample->Data.size()) - end;
    // A tail under two bytes has no whole word to play. What is set here begins when the loop's
    // current pass ends.
    if (tail < 2) {
      paula_->SetData(channel, {}, kSilence);
      paula_->SetLength(channel, 1);
    } else {
      paula_->SetData(channel, c.sample->Data, end);
      paula_->SetLength(channel, tail / 2);
      paula_->Then(channel, {}, kSilence, 1);
    }
  }
  // A second release then finds nothing to end.
  c.looped = false;
}

void Player::noteSlide(Channel& c, int way) {
  if (!c.param || (tick_ && !c.everytick)) return;
  c.period = periodOf(noteOf(c.period) + way * c.slide);
}

void Player::out(int channel) {
  if (!paula_) return;
  const Channel& c = ch_[channel];
  paula_->SetPeriodF(channel, c.period / 4.);
  // Once a note was triggered, one of the factors is 64: the channel's own volume on a shared
  // voice, and the voice's on any other.
  paula_->SetVolume(channel, c.volume * chanVol_[m_.Channels[channel].Pair] / 64);
}

}  // namespace zerovura::okt
