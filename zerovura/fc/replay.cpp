// Each voice reads patterns of notes, and each note runs two small programs of its instrument:
// one chooses sounds and shifts the pitch, the other sets the volume. Offsets and numbers in
// them come from the file; Image makes any of them harmless.
//
// A sound starts with its first part in the chip's registers. One tick later they get the part
// that repeats.

#include "zerovura/fc/replay.h"

#include <algorithm>

#include "zerovura/internal/amiga/tables.h"

namespace zerovura::fc {
namespace {

constexpr int kStepSize = 13;
constexpr int kPatternEnd = 73;
constexpr int kMostCommands = 64;       // of a program in a tick
constexpr uint32_t kPack = 0x53534D50;  // "SSMP", before several sounds in one sample
constexpr int kPackEntries = 20, kPackHeader = 4 + 16 * kPackEntries;

// Notes from 60 on begin again, an octave lower than the first.
int16_t period(int note) {
  if (note < 48) return amiga::FiveOctaves[note + 12];
  return note >= 60 && note < 120 ? amiga::FiveOctaves[note - 60] : 113;
}

}  // namespace

Player::Player(std::span<const uint8_t> file, Chip* chip)
    : image_(file), chip_(chip), v14_(image_.u8(image_.file()) == 'F') {
  const int64_t base = image_.file();
  sequence_ = base + (v14_ ? 180 : 100);
  steps_ = image_.be32(base + 4) / kStepSize * kStepSize;
  patterns_ = base + image_.be32(base + 8);
  frequencies_ = base + image_.be32(base + 16);
  volumes_ = base + image_.be32(base + 24);
  findsounds();

  for (int voice = 0; voice < 4; voice++) {
    Channel& c = channels_[voice];
    c.freqtab = c.voltab = image_.program();
    c.column = sequence_ + 3 * voice;
    c.pattern = patterns_ + 64 * image_.u8(c.column);
    c.notetranspose = int8_t(image_.u8(c.column + 1));
    c.soundtranspose = int8_t(image_.u8(c.column + 2));
    c.seqpos = kStepSize;
  }
  if (const uint8_t speed = image_.u8(sequence_ + kStepSize - 1)) speed_ = rowticks_ = speed;
}

void Player::findsounds() {
  const int64_t base = image_.file();
  int64_t at = base + image_.be32(base + 32);
  for (int i = 0; i < kSamples; i++) {
    const int64_t entry = base + 40 + 6 * i;
    Sound& sound = sounds_[i];
    sound = {at, at + image_.be16(entry + 2), image_.be16(entry), image_.be16(entry + 4)};
    if (sound.repeatwords <= 1) {
      // It plays once, and then repeats its silent beginning.
      sound.repeatwords = 1;
      if (sound.words && image_.be32(at) != kPack) image_.silence(at);
    }
    at += 2 * sound.words + 2;
  }

  at = v14_ ? base + image_.be32(base + 36) : 0;
  for (int i = 0; i < (v14_ ? kWaves : Image::kWaves); i++) {
    const auto words = uint16_t(v14_ ? image_.u8(base + 100 + i) : Image::wavewords(i));
    sounds_[kSamples + i] = {at, at, words, words};
    at += 2 * words;
  }
}

void Player::Tick() {
  if (--rowticks_ == 0) {
    rowticks_ = speed_;
    for (int voice = 0; voice < 4; voice++) readrow(voice);
  }
  starts_ = 0;
  for (int voice = 0; voice < 4; voice++) {
    runfrequency(voice);
    runvolume(voice);
    setpitch(voice);
  }
  for (int voice = 0; voice < 4; voice++)
    if (chip_ && starts_ >> voice & 1) chip_->Start(voice);

  for (int voice = 0; voice < 4; voice++) {
    Channel& c = channels_[voice];
    if (c.looptimer == 0 || --c.looptimer != 1) continue;
    c.looptimer = 0;
    play(voice, c.loopstart, c.loopwords);
  }
}

// ---- Notes ----

void Player::nextpattern(int voice) {
  Channel& c = channels_[voice];
  c.patpos = 0;
  if (c.seqpos >= steps_) {
    if (voice == 3) wrapped_ = true;
    c.seqpos = 0;
  }
  const int64_t step = c.column + c.seqpos;
  c.pattern = patterns_ + 64 * image_.u8(step);
  c.notetranspose = int8_t(image_.u8(step + 1));
  c.soundtranspose = int8_t(image_.u8(step + 2));
  c.seqpos += kStepSize;

  if (++patternsended_ == 4) {
    patternsended_ = 0;
    if (++speedstep_ == steps_ / kStepSize) speedstep_ = 0;
  }
  if (const uint8_t speed = image_.u8(sequence_ + kStepSize * speedstep_ + kStepSize - 1))
    speed_ = rowticks_ = speed;
}

void Player::readrow(int voice) {
  Channel& c = channels_[voice];
  if (c.patpos == 64 || (v14_ && (image_.u8(c.pattern + c.patpos) & 0x7F) == kPatternEnd))
    nextpattern(voice);
  const int64_t row = c.pattern + c.patpos;
  const uint8_t note = image_.u8(row), info = image_.u8(row + 1);
  c.patpos += 2;

  if (note) c.slid = 0;
  if (note || info & 0xC0) c.porta = info & 0x80 ? image_.u8(row + 3) : 0;
  if (!(note & 0x7F)) return;

  const int64_t instrument = volumes_ + 64 * ((info & 0x3F) + c.soundtranspose);
  c.note = int8_t(note & 0x7F);
  c.voldelay = c.volspeed = image_.u8(instrument);
  c.freqtab = frequencies_ + 64 * (image_.u8(instrument + 1) & 0x3F);
  c.vibratospeed = image_.u8(instrument + 2);
  c.vibratodepth = c.vibrato = image_.u8(instrument + 3);
  c.vibratodelay = image_.u8(instrument + 4);
  c.vibratorises = true;
  c.voltab = instrument + 5;
  c.freqpos = c.volpos = 0;
  c.freqsustain = c.volsustain = 0;
  if (chip_) chip_->Stop(voice);
}

// ---- Sounds ----

void Player::play(int voice, int64_t data, uint16_t words) {
  if (!chip_) return;
  chip_->SetData(voice, image_.samples(), data);
  chip_->SetLength(voice, words);
}

void Player::restart(int voice) {
  Channel& c = channels_[voice];
  starts_ |= 1 << voice;
  if (chip_) chip_->Stop(voice);
  c.volpos = 0;
  c.voldelay = 1;
}

void Player::setsound(int voice, int number, bool again) {
  if (number >= std::ssize(sounds_)) return;
  Channel& c = channels_[voice];
  const Sound& sound = sounds_[number];
  c.loopstart = sound.repeat;
  c.loopwords = sound.repeatwords;
  c.looptimer = 3;
  if (again) restart(voice);
  play(voice, sound.data, sound.words);
}

void Player::setpacked(int voice, int number, int index) {
  if (number >= std::ssize(sounds_) || index >= kPackEntries) return;
  const int64_t pack = sounds_[number].data;
  if (pack == kNone || image_.be32(pack) != kPack) return;
  const int64_t entry = pack + 4 + 16 * index;
  const int64_t data = pack + kPackHeader + image_.be32(entry);
  const uint16_t words = image_.be16(entry + 4);

  Channel& c = channels_[voice];
  c.loopstart = data + image_.be16(entry + 6);
  c.loopwords = image_.be16(entry + 8);
  if (c.loopwords <= 1) {
    c.loopwords = 1;
    if (words) image_.silence(data);
  }
  c.looptimer = 3;
  restart(voice);
  if (!chip_) return;
  chip_->SetData(voice, image_.samples(), data);
  if (words) chip_->SetLength(voice, words);
}

// ---- Programs ----

void Player::runfrequency(int voice) {
  Channel& c = channels_[voice];
  if (c.freqsustain) {
    c.freqsustain--;
    return;
  }
  for (int n = 0; n < kMostCommands; n++) {
    auto argument = [&](int i) { return image_.u8(c.freqtab + c.freqpos + i); };
    int command = argument(0);
    if (command == 0xE1) return;
    if (command == 0xE0) {
      c.freqpos = argument(1) & 0x3F;
      command = argument(0);
      if (command == 0xE0 || command == 0xE1) command = 0;  // here they are transposes
    }
    switch (command) {
      case 0xE2:
      case 0xE4:
        setsound(voice, argument(1), command == 0xE2);
        c.freqpos += 2;
        break;
      case 0xE3:
        c.vibratospeed = argument(1);
        c.vibratodepth = argument(2);
        c.freqpos += 3;
        break;
      case 0xE7:
        c.freqtab = frequencies_ + 64 * (argument(1) & 0x3F);
        c.freqpos = 0;
        continue;
      case 0xE8:
        c.freqsustain = argument(1);
        c.freqpos += 2;
        if (!c.freqsustain) continue;
        c.freqsustain--;
        return;
      case 0xE9:
        setpacked(voice, argument(1), argument(2));
        c.freqpos += 3;
        break;
      case 0xEA:
        c.bend = int8_t(argument(1));
        c.bendticks = int8_t(argument(2));
        c.freqpos += 3;
        break;
    }
    c.transpose = argument(0);
    c.freqpos++;
    return;
  }
}

void Player::slidevolume(Channel& c) {
  if (!c.volslide) return;
  c.volslidewaits = !c.volslidewaits;
  if (!c.volslidewaits) return;
  c.volslide--;
  c.volume += c.volslidespeed;
  if (c.volume >= 0x80) c.volume = c.volslide = 0;
}

void Player::runvolume(int voice) {
  Channel& c = channels_[voice];
  if (c.volsustain) {
    c.volsustain--;
    return;
  }
  if (c.volslide) return slidevolume(c);
  if (--c.voldelay) return;
  c.voldelay = c.volspeed;

  for (int n = 0; n < kMostCommands; n++) {
    auto argument = [&](int i) { return image_.u8(c.voltab + c.volpos + i); };
    const uint8_t command = argument(0);
    switch (command) {
      case 0xE0:  // it counts from the start of the instrument, the program begins 5 behind it
        c.volpos = uint8_t((argument(1) & 0x3F) - 5);
        continue;
      case 0xE1:
        return;
      case 0xE8:
        c.volsustain = argument(1);
        c.volpos += 2;
        return;
      case 0xEA:
        c.volslidespeed = argument(1);
        c.volslide = argument(2);
        c.volpos += 3;
        return slidevolume(c);
      default:
        c.volume = command;
        c.volpos++;
        return;
    }
  }
}

// ---- Pitch and volume ----

void Player::setpitch(int voice) {
  Channel& c = channels_[voice];
  uint8_t note = c.transpose;
  if (note < 0x80) note += c.note + c.notetranspose;
  note &= 0x7F;
  int offset = 0;

  if (c.vibratodelay) {
    c.vibratodelay--;
  } else {
    int at = c.vibrato;
    const int top = 2 * c.vibratodepth;
    if (c.vibratorises) {
      at += c.vibratospeed;
      if (at > top) at = top, c.vibratorises = false;
    } else {
      at -= c.vibratospeed;
      if (at < 0) at = 0, c.vibratorises = true;
    }
    c.vibrato = uint8_t(at);
    offset = at - c.vibratodepth;
    for (int low = 2 * note; low < 96; low += 24) offset *= 2;  // low notes need more
  }

  c.portawaits = !c.portawaits;
  if (c.porta && (!v14_ || c.portawaits)) c.slid += c.porta < 32 ? -c.porta : c.porta & 0x1F;
  c.bendwaits = !c.bendwaits;
  if (c.bendwaits && c.bendticks > 0) {
    c.bendticks--;
    c.slid -= c.bend;
  }

  if (!chip_) return;
  const auto sum = int16_t(period(note) + offset + c.slid);
  chip_->SetPeriod(voice, std::clamp<int16_t>(sum, 113, v14_ ? 3424 : 1712));
  chip_->SetVolume(voice, c.volume);
}

}  // namespace zerovura::fc
