// The interpreters of the trackstep and of the patterns. Damaged data may hold loops without
// a wait, so each of them runs a limited number of commands in a tick and then goes on with
// the next one. macros.cpp has the voices' own programs.

#include "zerovura/tfmx/player.h"

#include <algorithm>

namespace zerovura::tfmx {
namespace {

constexpr int kMostLines = 1024, kMostRounds = 16, kMostCommands = 512;
constexpr int kQuickest = 2500;  // beats a minute, which no song needs
constexpr uint32_t kPatternEnd = 0xF0000000;

double ticksPerSecond(int tempo) { return std::min(tempo, kQuickest) * 24 / 60.; }

}  // namespace

Player::Player(const Module& module, int song, paula::Paula* chip)
    : m_(module), paula_(chip), song_(module.Songs[song]), pos_(song_.Start), visited_(0x10000) {
  if (song_.Tempo <= 15 || m_.sevenV) {
    speed_ = song_.Tempo;
  } else {
    rate_ = ticksPerSecond(song_.Tempo);
  }
  loadLine();
}

void Player::step() {
  commands_ = 0;
  if (count_ <= 0) {
    count_ = speed_;
    patternStep();
  } else {
    count_--;
  }
  for (int c = 0; c < 8; c++) {
    if (!active(c)) continue;
    macroStep(c);
    effects(c);
  }

  if (fade_.speed > 0 && --fade_.count <= 0) {
    fade_.count = fade_.speed;
    if (master_ == fade_.target) fade_.speed = 0;
    master_ += (master_ < fade_.target) - (master_ > fade_.target);
  }
  if (!paula_) return;
  for (int c = 0; c < 8; c++) {
    if (!active(c)) continue;
    if (c < 4) {
      paula_->SetVolume(c, voices_[c].volume * master_ / 64);
    } else {
      mix_.voices[c - 4].volume = voices_[c].volume;
    }
  }
  if (!v7_) return;
  paula_->SetVolume(3, master_);
  mix_.jiffy(rate_);
}

// The first track that comes to its pattern's end brings the next line, and all begin again.
void Player::patternStep() {
  for (int round = 0; round < kMostRounds && commands_ < kMostCommands; round++) {
    if (std::ranges::none_of(tracks_, [&](Track& t) { return trackStep(t); })) break;
    pos_++;
    loadLine();
  }
  over_ = std::ranges::all_of(tracks_, [](Track& t) { return t.pattern < 0 || t.stopped; });
}

void Player::loadLine() {
  for (int lines = 0; lines < kMostLines; lines++, commands_++) {
    // The last line lies in the file, as the module's reader has seen.
    if (pos_ > song_.End) {
      pos_ = song_.Start;
      ended_ = true;
    }
    visited_[pos_] = true;
    const uint64_t line = m_.trackstep + 16 * uint64_t(pos_);
    if (m_.word(line) != kCommandLine) return startTracks(line);
    if (!lineCommand(m_.word(line + 2), m_.word(line + 4), m_.word(line + 6))) return;
  }
}

void Player::startTracks(uint64_t line) {
  for (int i = 0; i < 8; i++) {
    const int word = m_.word(line + 2 * i), high = word >> 8;
    if (high < 0x80) {
      tracks_[i] = {.pattern = high, .transpose = int8_t(word)};
    } else if (high == 0x80) {
      tracks_[i].transpose = int8_t(word);
    } else {
      tracks_[i].pattern = -1;
      tracks_[i].stopped = true;
      if (high == 0xFE) stopVoice(voiceOf(word & 0xFF, false));
    }
  }
}

// False when no other line follows in this tick.
bool Player::lineCommand(int command, int a, int b) {
  if (command == 3 && !m_.sevenV) command = 4;
  switch (command) {
    case 0:  // the end
      ended_ = true;
      for (Track& t : tracks_) t = {.stopped = true};
      for (int c = 0; c < 8; c++) stopVoice(c);
      mixOn(false);
      pos_ = song_.Start;
      return false;
    case 1:  // a loop
      if (loopCnt_ < 0 && (b == 0 || b >= 0x8000)) {
        ended_ |= visited_[a];
        pos_ = a;
        return true;
      }
      if (loopCnt_ < 0) loopCnt_ = b;
      if (loopCnt_ > 0) {
        loopCnt_--;
        pos_ = a;
        return true;
      }
      loopCnt_ = -1;
      break;
    case 2:  // the speed
      speed_ = a;
      if (b >= 1 && b < 0x8000) rate_ = ticksPerSecond(b);
      break;
    case 3:  // more voices
      if (b < 0x8000) slow_ = std::max<int>(int8_t(b), -32);
      mixOn(true);
      break;
    case 4:
      fade(a, b & 0x7F);
      if (a == 0) master_ = std::min(b & 0x7F, 64);
  }
  pos_++;
  return true;
}

void Player::fade(int speed, int target) { fade_ = {speed, speed, target}; }

// True at the end of the track's pattern.
bool Player::trackStep(Track& t) {
  if (t.pattern < 0 || t.stopped) return false;
  if (t.wait > 0) {
    t.wait--;
    return false;
  }
  for (int n = 0; n < kMostCommands; n++, commands_++) {
    if (t.pattern >= std::ssize(m_.patterns)) {
      t.stopped = true;
      return false;
    }
    const Word c(m_.command(m_.patterns[t.pattern] + 4 * uint64_t(t.pc++), kPatternEnd));
    if (c.b0 < 0xF0) {
      note(c, t.transpose);
      if (c.b0 >> 6 != 2) continue;
      t.wait = c.b3;
      return false;
    }
    Voice& v = voices_[voiceOf(c.b2, false)];  // that some commands name
    switch (c.b0) {
      case 0xF0:
        return true;
      case 0xF1:  // a loop
        if (c.b1 == 0) {
          t.pc = c.w;
        } else if (t.loop != 0) {
          t.loop = t.loop < 0 ? c.b1 - 1 : t.loop - 1;
          t.pc = c.w;
        } else {
          t.loop = -1;
        }
        break;
      case 0xF8:  // a call
        t.retPat = t.pattern;
        t.retPC = t.pc;
        [[fallthrough]];
      case 0xF2:  // a jump
        t.pattern = c.b1;
        t.pc = c.w;
        break;
      case 0xF3:
        t.wait = c.b1;
        return false;
      case 0xF4:
      case 0xFE:
        t.stopped = true;
        return false;
      case 0xF5:
        v.keyUp |= v.macro >= 0 && !v.stopped;
        break;
      case 0xF6:
        v.vibLen = v.vibCount = c.b1;
        v.vibRate = c.b3;
        v.vibOff = 0;
        break;
      case 0xF7:
        v.envStep = c.b1;
        v.envSpeed = v.envCount = (c.b2 >> 4) + 2;
        v.envTarget = c.b3;
        v.envOn = true;
        break;
      case 0xF9:
        t.pattern = t.retPat;
        t.pc = t.retPC;
        break;
      case 0xFA:
        fade(c.b1, c.b3 & 0x7F);
        break;
      case 0xFB:
        tracks_[c.b2 & 7] = {.pattern = c.b1, .transpose = int8_t(c.b3)};
        break;
      case 0xFC:
        v.portaSpeed = v.portaCount = c.b1;
        v.portaRate = c.b3;
        v.portaTarget = 0;
        break;
      case 0xFD:
        voices_[voiceOf(c.b1, false)].locked = c.w;
    }
  }
  return false;
}

// Notes come in three kinds: with a detune, with a wait, and ones that a voice slides to.
void Player::note(const Word& c, int transpose) {
  Voice& v = voices_[voiceOf(c.b2, true)];
  const int note = (c.b0 + transpose) & 63, kind = c.b0 >> 6;
  if (kind == 3) {
    v.portaTarget = tune(periods[note], v.detune);
    v.portaSpeed = v.portaCount = 1;
    v.portaRate = c.b3;
  } else if (v.locked > 0) {
    return;
  } else {
    startMacro(v, c.b1, c.b2 >> 4, kind == 2 ? 0 : int8_t(c.b3));
  }
  v.prev = v.note;
  v.note = note;
}

// `turn`: naming a voice makes it one that sounds.
int Player::voiceOf(int channel, bool turn) {
  if (!m_.sevenV) return channel & 3;
  int c = channel & 15;
  if (c >= 8) c &= 3;
  if (turn && !active(c)) mixOn(c != 3);
  return c;
}

void Player::mixOn(bool on) {
  if (!m_.sevenV || (!on && !v7_)) return;
  const bool first = !v7_;
  v7_ = on;
  if (on) {
    rate_ = ticksPerSecond(12500 / (slow_ + 100));
    if (paula_) mix_.start(*paula_, slow_, first);
    return;
  }
  for (Mixer::Voice& v : mix_.voices) v.off();
  stopVoice(3);
}

}  // namespace zerovura::tfmx
