// A tick has two halves: the commands change what a channel remembers, and then the output is
// computed from that, with what only lasts for this tick. So arpeggio, vibrato and the
// programs of synthetic instruments never spoil the note they start from.

#include "zerovura/med/player.h"

#include <algorithm>
#include <cmath>

#include "zerovura/internal/amiga/tables.h"

namespace zerovura::med {
namespace {

constexpr int kLowest = 13696;  // period
constexpr int kSynthetic = -1, kHybrid = -2;
constexpr double kQuickest = 2040;  // beats a minute, which no command reaches

// For instruments of 2 to 7 octaves, by the note's octave: which of the samples plays, and
// how many semitones higher.
constexpr int8_t octSample[6][6] = {{1, 1, 0, 0, 0, 0}, {2, 2, 1, 1, 0, 0}, {3, 3, 2, 2, 1, 0},
                                    {4, 3, 2, 1, 1, 0}, {5, 4, 3, 2, 1, 0}, {6, 5, 4, 3, 2, 1}};
constexpr int8_t octTranspose[6][6] = {{0, 0, -12, -12, -24, -36},  {0, 0, -12, -12, -24, -36},
                                       {0, 0, -12, -12, -24, -36},  {12, 0, -12, -24, -24, -36},
                                       {12, 0, -12, -24, -36, -48}, {12, 0, -12, -24, -36, -48}};

int higher(int period, int semitones) {
  return int(std::lround(period * std::exp2(-semitones / 12.)));
}

// Half a wave up and half a wave down.
int swing(uint8_t pos, int depth, int shift) {
  const int d = amiga::VibratoTable[pos >> 2 & 31] * depth >> shift;
  return pos < 128 ? d : -d;
}

// How loud a note still is, which is held and then decays.
double fade(const Instrument& in, int ticks) {
  const int hold = int(in.Hold);
  if (!hold) return 1;
  const int end = hold + (in.Decay ? 64 / int(in.Decay) : 0);
  if (ticks - 1 < hold) return 1;
  if (ticks - 1 >= end) return 0;
  return 1 - double(ticks - hold) / (end - hold + 1);
}

}  // namespace

double bpm(int64_t tempo, const Song& song) {
  constexpr double kEight[10] = {179, 164, 152, 141, 131, 123, 116, 110, 104, 99};
  const auto t = double(tempo);
  const bool eight = song.Flags & Song::kEightChannels;
  if (song.Flags2 & Song::kBPM && !eight)
    return std::clamp(t * double((song.Flags2 & 0x1F) + 1) / 4, 1., kQuickest);
  if (eight && tempo > 0) return kEight[std::min<int64_t>(tempo, 10) - 1];
  if (!(song.Flags2 & Song::kMixing)) {
    if (tempo >= 1 && tempo <= 10) return 733.8401379310345 / t;
  } else if (tempo < 8) {
    return 157.86;
  }
  return std::clamp(t / 0.264, 1., kQuickest);
}

int periodOf(int note, int finetune) {
  const int16_t* row = &amiga::PeriodTable[(finetune & 15) * 37];
  if (note >= 0 && note < 36) return row[note];
  const int octave = int(std::floor(note / 12.));
  return int(std::lround(row[note - 12 * octave] * std::exp2(-octave)));
}

Player::Player(const Module& module, int64_t song, paula::Paula* chip)
    : m_(module),
      s_(module.Songs[song]),
      paula_(chip),
      ch_(s_.Tracks),
      speed_(int(s_.Speed)),
      tick_(speed_ - 1),
      bpm_(bpm(s_.Tempo, s_)),
      playable_(s_.Order.size(), -2),
      fast_(!(s_.Flags & Song::kSlidesSkipFirstTick)),
      hwMix_(module.Version < 2 || !(s_.Flags2 & Song::kMixing)),
      minPer_(hwMix_ ? 113 : 55) {
  for (int64_t i = 0; i < s_.Tracks; i++) ch_[i] = {.voice = int(i), .cell = &empty_};
  nextPosition(0);
}

// ---- The way through the song ----

// The position whose block plays when the song comes to this one: others are skipped, or lead
// elsewhere. -1 where it stops, also in a circle without a block.
int64_t Player::playable(int64_t position) {
  const int64_t size = std::ssize(s_.Order);
  std::vector<int64_t> way;
  int64_t found = -1;
  while (size > 0) {
    if (position >= size) position = 0;
    if (playable_[position] != -2) {
      found = playable_[position];
      break;
    }
    playable_[position] = -1;  // coming back here is such a circle
    way.push_back(position);
    const int64_t entry = s_.Order[position];
    if (entry == Song::kStop) break;
    if (entry >= 0 && entry < std::ssize(s_.Blocks)) {
      found = position;
      break;
    }
    position = entry <= Song::kJump ? Song::kJump - entry : position + 1;
  }
  for (int64_t p : way) playable_[p] = int32_t(found);
  commands_ += std::ssize(way);
  return found;
}

void Player::nextPosition(int64_t row) {
  pos_ = playable(pos_ + 1);
  if (pos_ < 0) {
    stopped_ = true;
    return;
  }
  block_ = s_.Blocks[s_.Order[pos_]].get();
  row_ = std::min(row, block_->Rows - 1);
}

void Player::step(double now) {
  commands_ = 0;
  if (stopped_) return;
  if (++tick_ >= speed_) {
    tick_ = 0;
    if (!patDelayNow_) {
      auto [visit, fresh] = visited_.try_emplace(pos_ << 16 | row_, Visit{true, now});
      if (visit->second.marked && !fresh && !looped_) {
        looped_ = true;
        loopAt_ = visit->second.first;
      }
      if (looped_ && !paula_) return;
      visit->second.marked = true;
      readRow();
    }
  }
  for (Channel& c : ch_) effects(c);
  for (Channel& c : ch_) output(c);
  if (tick_ == speed_ - 1) endRow();
}

void Player::endRow() {
  if (patDelay_) {
    patDelayNow_ = patDelay_;
    patDelay_ = 0;
  }
  if (patDelayNow_ > 0 && --patDelayNow_ > 0) return;
  if (jump_) {
    const int64_t row = std::max<int64_t>(breakRow_, 0);
    jump_ = false;
    breakRow_ = -1;
    nextPosition(row);
  } else if (++row_ >= block_->Rows) {
    nextPosition(0);
  }
}

// ---- Notes ----

void Player::readRow() {
  playing_ = pos_;
  for (Channel& c : ch_) {
    c.cell = c.voice < block_->Tracks ? &block_->Cells[row_ * block_->Tracks + c.voice] : &empty_;
    c.delay = -1;
    bool porta = false;
    for (const Command& command : c.cell->Cmds) {
      if (command.Cmd == 0x03 || command.Cmd == 0x05) porta = true;
      if (command.Cmd == 0x0F && command.Param == 0xF2) c.delay = 3;
      if (command.Cmd == 0x1F && command.Param >> 4) c.delay = command.Param >> 4;
      if (command.Cmd == 0x19) c.offset = command.Param * 256;
    }
    if (c.delay < 0) trigger(c, porta);
    for (const Command& command : c.cell->Cmds) rowCommand(c, command);
  }
}

void Player::trigger(Channel& c, bool porta) {
  const Cell& cell = *c.cell;
  if (cell.Instr >= 1 && cell.Instr <= std::ssize(m_.Instruments)) {
    c.in = &m_.Instruments[cell.Instr - 1];
    c.volume = c.in->Disabled ? 0 : int(c.in->Volume);
    c.finetune = int(c.in->Finetune);
    c.syn.reset(*c.in);
  }
  for (const Command& command : cell.Cmds)
    if (command.Cmd == 0x15) c.finetune = int8_t(command.Param << 4) >> 4;
  if (cell.Note == -1) c.volume = 0;
  if (cell.Note <= 0 || !c.in) return;

  Channel next = c;
  const int note = choose(next, cell.Note + int(c.in->Transpose));
  const int period = periodOf(note, c.finetune);
  if (porta && c.period) {
    c.portaTarget = period;
    return;
  }
  c = next;
  c.period = period;
  c.wave = 0;
  c.ticks = 0;
  c.vibPos = c.tremPos = 0;
  c.syn.note();
  start(c, std::exchange(c.offset, 0));
}

// Chooses the sound that the instrument has for a note, and gives the note at which that plays.
int Player::choose(Channel& c, int note) const {
  const Instrument& in = *c.in;
  const int octaves = int(in.Octaves.size());
  c.data = nullptr;
  if (in.Type == kSynthetic || in.Type == kHybrid) {
    if (!in.Waves.empty()) c.data = in.Waves[0].get();
    return in.Type == kSynthetic ? note - 25 : note - 1;
  }
  if (!octaves) return note - 1;
  if (octaves > 1) {
    const int q = std::clamp(int(std::floor((note - 1) / 12.)), 0, 5);
    c.data = &in.Octaves[std::min<int>(octSample[octaves - 2][q], octaves - 1)];
    return note - 1 + octTranspose[octaves - 2][q];
  }
  c.data = &in.Octaves[0];
  if (in.Type == 7) return note - 25;
  const int limit = hwMix_ ? 36 : 48, n = note - 1;
  if (n < limit || (!hwMix_ && !in.Transpose)) return n;
  return limit - 12 + n % 12;
}

void Player::start(Channel& c, int offset) {
  if (!paula_) return;
  paula_->Stop(c.voice);
  if (!c.data || c.data->size() < 2 || offset >= std::ssize(*c.data)) return;
  paula_->SetData(c.voice, *c.data, offset);
  paula_->SetLength(c.voice, (std::ssize(*c.data) - offset) / 2);
  paula_->SetPeriod(c.voice, c.period);
  paula_->Start(c.voice);
  setLoop(c);
}

// What plays when the chip comes to the data's end.
void Player::setLoop(const Channel& c) {
  if (!paula_ || !c.data) return;
  const Instrument& in = *c.in;
  const int64_t size = std::ssize(*c.data);
  int64_t begin = 0, length = size;
  if (in.Type != kSynthetic && (in.Type != kHybrid || c.wave == 0)) {
    int64_t scale = 1;
    if (in.Octaves.size() > 1 && !in.Octaves[0].empty()) scale = size / std::ssize(in.Octaves[0]);
    begin = in.LoopStart * scale;
    length = in.LoopLen * scale;
  }
  if (length <= 2 || begin + length > size) {
    paula_->SetData(c.voice, {}, 0);
    paula_->SetLength(c.voice, 1);
  } else {
    paula_->SetData(c.voice, *c.data, begin);
    paula_->SetLength(c.voice, length / 2);
  }
}

// ---- Commands ----

// What a command does once, when its row is read.
void Player::rowCommand(Channel& c, const Command& command) {
  const int param = command.Param, x = param >> 4, y = param & 15, low = std::min(param, 15);
  switch (command.Cmd) {
    case 0x03:
      if (param) c.portaSpeed = param;
      break;
    case 0x04:
    case 0x14:
      if (y) c.vibDepth = command.Cmd == 0x04 ? std::min(2 * y, 15) : y;
      if (x) c.vibSpeed = x;
      break;
    case 0x07:
      if (y) c.tremDepth = y;
      if (x) c.tremSpeed = x;
      break;
    case 0x09:
      if (param >= 1 && param <= 32) speed_ = param;
      break;
    case 0x0B:
      pos_ = param - 1;
      breakRow_ = 0;
      jump_ = true;
      break;
    case 0x0C:
      if (!(s_.Flags & Song::kHexVolumes)) {
        c.volume = param >= 0x99 ? 64 : std::min(10 * x + y, 64);
      } else if (block_->vol7) {
        c.volume = ((param & 0x7F) + 1) >> 1;
      } else {
        c.volume = std::min(param & 0x7F, 64);
      }
      break;
    case 0x0F:
      tempoCommand(c, param);
      break;
    case 0x11:
      c.period = std::max(c.period - low, minPer_);
      break;
    case 0x12:
      c.period = std::min(c.period + low, kLowest);
      break;
    case 0x16:
      loopCommand(c, low);
      break;
    case 0x1A:
      c.volume = std::min(c.volume + low, 64);
      break;
    case 0x1B:
      c.volume = std::max(c.volume - low, 0);
      break;
    case 0x1D:
      breakRow_ = param;
      jump_ = true;
      break;
    case 0x1E:
      if (!patDelayNow_) patDelay_ = low + 1;
  }
}

void Player::tempoCommand(Channel& c, int param) {
  if (param == 0) {
    breakRow_ = 0;
    jump_ = true;
  } else if (param <= 2) {
    bpm_ = 112;
  } else if (param <= 0xF0) {
    bpm_ = bpm(param, s_);
  } else if (param == 0xFE) {
    stopped_ = true;
  } else if (param == 0xFF) {
    c.volume = 0;
  }
}

void Player::loopCommand(Channel& c, int count) {
  if (!count) {
    c.loopRow = int(row_);
    return;
  }
  if (!c.loopCount) {
    c.loopCount = count;
  } else if (--c.loopCount == 0) {
    return;
  }
  // These rows come again without the song having come back to them. When they came first
  // still tells where a loop of the song begins.
  for (int64_t row = c.loopRow; row <= row_; row++) {
    auto visit = visited_.find(playing_ << 16 | row);
    if (visit != visited_.end()) visit->second.marked = false;
  }
  breakRow_ = c.loopRow;
  pos_ = playing_ - 1;
  jump_ = true;
}

// What commands do in every tick.
void Player::effects(Channel& c) {
  if (c.delay == tick_) {
    trigger(c, false);
    c.delay = -1;
  }
  const bool slides = tick_ || fast_;
  commands_ += 1 + std::ssize(c.cell->Cmds);
  for (const Command& command : c.cell->Cmds) {
    const int param = command.Param;
    switch (command.Cmd) {
      case 0x01:
        if (slides && param) c.period = std::max(c.period - param, minPer_);
        break;
      case 0x02:
        if (slides && param) c.period = std::min(c.period + param, kLowest);
        break;
      case 0x03:
        portamento(c);
        break;
      case 0x05:
        portamento(c);
        if (slides) volumeSlide(c, param);
        break;
      case 0x06:
        if (tick_) c.vibPos += c.vibSpeed * 4;
        if (slides) volumeSlide(c, param);
        break;
      case 0x0A:
      case 0x0D:
        if (slides) volumeSlide(c, param);
        break;
      case 0x0F:
        if ((param == 0xF1 && tick_ == 3) || (param == 0xF3 && tick_ && tick_ % 2 == 0))
          start(c, 0);
        break;
      case 0x18:
        if (tick_ == std::min(param, 15)) c.volume = 0;
        break;
      case 0x1F:
        if (param && param < 16 && tick_ && tick_ % param == 0) start(c, 0);
    }
  }
  c.ticks++;
}

void Player::portamento(Channel& c) const {
  if (!tick_ || !c.portaTarget) return;
  c.period = c.period < c.portaTarget ? std::min(c.period + c.portaSpeed, c.portaTarget)
                                      : std::max(c.period - c.portaSpeed, c.portaTarget);
}

void Player::volumeSlide(Channel& c, int param) const {
  c.volume =
      param >> 4 ? std::min(c.volume + (param >> 4), 64) : std::max(c.volume - (param & 15), 0);
}

void Player::output(Channel& c) {
  if (!c.in) return;
  const Instrument& in = *c.in;
  int period = c.period, volume = c.volume;
  for (const Command& command : c.cell->Cmds) {
    switch (command.Cmd) {
      case 0x00: {
        const int up[3] = {0, command.Param >> 4, command.Param & 15};
        period = higher(period, up[tick_ % 3]);
        break;
      }
      case 0x04:
      case 0x14:
        if (tick_) c.vibPos += c.vibSpeed * 4;
        [[fallthrough]];
      case 0x06:
        period += swing(c.vibPos, c.vibDepth, 7);
        break;
      case 0x07:
        volume = std::clamp(volume + swing(c.tremPos, c.tremDepth, 6), 0, 64);
        if (tick_) c.tremPos += c.tremSpeed * 4;
    }
  }

  if (in.Type == kSynthetic || in.Type == kHybrid) {
    if (c.syn.tick(in) && c.syn.wave < std::ssize(in.Waves)) {
      c.wave = c.syn.wave;
      c.data = in.Waves[c.wave].get();
      setLoop(c);
    }
    period += c.syn.bend();
    if (const int up = c.syn.arpeggio(in)) period = higher(period, up);
    volume = c.syn.volume * volume / 64;
  }
  if (!paula_) return;

  const int64_t track = s_.TrackVol[std::min<size_t>(c.voice, s_.TrackVol.size() - 1)];
  const double level = volume * fade(in, c.ticks) * double(track * s_.MasterVol) / (64 * 64);
  paula_->SetPeriod(c.voice, std::max(period, minPer_));
  paula_->SetVolume(c.voice, std::lround(double(in.Global) * level / 64));
}

}  // namespace zerovura::med
