// The chip has nine voices and knows nothing of notes. So each note borrows the voice that has been
// free the longest and writes the instrument's registers into it. When all nine sound, it takes
// the oldest drum's; without a drum it is not heard.
//
// The chip has a rate of its own, and frames are read from between its samples.

#include "zerovura/oplmidi/oplmidi.h"

#include <algorithm>
#include <cmath>

#include "zerovura/music/fold.h"

namespace zerovura::oplmidi {
namespace {

constexpr int kDrums = 9;  // their channel

// The chip's frequency for a semitone and 32nds of one above it.
constexpr auto notePitch = [] {
  // 12 semitones of 32 steps make 384 to the octave. The highest entry is int(647 * 2^(31/384)) =
  // 684, which fits the ten bits of the frequency and stays below 2 * 343, where the next block
  // begins.
  constexpr int rootPitch[12] = {343, 363, 385, 408, 432, 458, 485, 514, 544, 577, 611, 647};
  std::array<std::array<int, 12>, 32> table{};
  for (int detune = 0; detune < 32; detune++)
    for (int key = 0; key < 12; key++)
      table[detune][key] = int(rootPitch[key] * std::exp2(detune / 384.));
  return table;
}();

}  // namespace

// ---- Banks ----

music::Result<std::shared_ptr<const Bank>> ReadTMB(std::span<const uint8_t> file) {
  constexpr size_t kRecord = 13;
  auto bank = std::make_shared<Bank>();
  // Only the exact length, 256 * 13 = 3328 bytes, is accepted, so the loop below needs no bounds
  // check.
  if (file.size() != bank->size() * kRecord)
    return base::errorf("oplmidi: a TMB file of {} bytes: it is {}", file.size(),
                        bank->size() * kRecord);
  for (size_t i = 0; i < bank->size(); i++) {
    const uint8_t* b = &file[i * kRecord];
    (*bank)[i] = {{b[0], b[1]}, {b[2], b[3]}, {b[4], b[5]},  {b[6], b[7]},
                  {b[8], b[9]}, b[10],        int8_t(b[11]), int8_t(b[12])};
  }
  return std::shared_ptr<const Bank>(std::move(bank));
}

music::SynthFactory NewSynth(std::shared_ptr<const Bank> bank) {
  return [bank](int64_t rate) { return std::make_unique<Synth>(bank, rate); };
}

// Folding both sides lets PIANO.TMB match. A file that can't be read or has the wrong length is
// passed over and the search goes on; with none left the factory is empty.
music::SynthFactory FindBank(music::Folder& folder) {
  auto names = folder.Names();
  if (!names) return {};
  for (const std::string& name : *names) {
    if (!music::fold(name).ends_with(music::fold(".tmb"))) continue;
    auto file = music::ReadNear(&folder, name);
    if (!file) continue;
    if (auto bank = ReadTMB(*file)) return NewSynth(*bank);
  }
  return {};
}

void init() { music::RegisterBankFinder(FindBank); }

// ---- The chip ----

Synth::Synth(std::shared_ptr<const Bank> bank, int64_t rate)
    : bank_(std::move(bank)), step_(opl::Chip::kRate / double(rate)) {
  // Writes is still empty here, so a listener set later hears nothing of this setup.
  write(0x01, 0x20);  // all waveforms
  write(0x08, 0);
  write(0xBD, 0);
  for (int v = 0; v < std::ssize(voice_); v++) {
    write(0xA0 + v, 0);
    write(0xB0 + v, 0);
    for (auto [reg, data] : {std::pair{0xE0, 0}, {0x60, 0xFF}, {0x80, 0xFF}, {0x40, 0xFF}})
      for (int op : {0, 1}) write(reg, v, op, data);
    pool_.push_back(v);
  }
}

void Synth::write(int reg, int data) {
  if (Writes) Writes(uint8_t(reg), uint8_t(data));
  chip_.Write(uint8_t(reg), uint8_t(data));
}

// A register that each operator has for itself.
void Synth::write(int reg, int voice, int op, int data) {
  // Operators lie in groups of six, eight registers apart, the second operator three after the
  // first. Voice 3 thus has 0x48 and 0x4B for its levels.
  write(reg + voice / 3 * 8 + voice % 3 + op * 3, data);
}

void Synth::Render(std::span<float> samples) {
  for (size_t i = 0; i + 1 < samples.size(); i += 2) {
    // At 44100 Hz the step is about 1.127, so a frame takes one or two chip samples. The fraction
    // left in pos_ carries over to the next call, which keeps the sound unbroken between buffers.
    for (pos_ += step_; pos_ >= 1; pos_--) {
      last_ = cur_;
      cur_ = chip_.Sample() / 32768.f;
    }
    samples[i] = samples[i + 1] = last_ + float(pos_) * (cur_ - last_);
  }
}

void Synth::setTimbre(int v) {
  Voice& voice = voice_[v];
  const int number = voice.channel == kDrums ? (128 + voice.key) & 255 : ch_[voice.channel].timbre;
  // A voice keeps its timbre after release, so the same instrument costs no register writes the
  // next time.
  if (voice.timbre == number) return;
  voice.timbre = number;
  const Timbre& timbre = (*bank_)[number];
  for (int op : {0, 1}) {
    // The chip counts attenuation, but setVolume scales loudness: 0x4A has attenuation 10, so
    // level 53, and 0x40 goes to ksl.
    voice.level[op] = 63 - (timbre.Level[op] & 63);
    voice.ksl[op] = timbre.Level[op] & 0xC0;
    if (op == 0) {
      write(0xA0 + v, 0);
      write(0xB0 + v, 0);
    } else {
      write(0xC0 + v, timbre.Feedback & 15);
      write(0x40, v, op, 63);
    }
    write(0x80, v, op, 0xFF);  // what still sounds ends
    write(0x60, v, op, timbre.Env1[op]);
    write(0x80, v, op, timbre.Env2[op]);
    write(0x20, v, op, timbre.SAVEK[op]);
    write(0xE0, v, op, timbre.Wave[op]);
    if (op == 0) write(0x40, v, op, timbre.Level[op]);
  }
}

// The second operator is always heard, and the first one only where both are added.
void Synth::setVolume(int v) {
  const Voice& voice = voice_[v];
  const Timbre& timbre = (*bank_)[voice.timbre];
  // Velocity 127 gives force 255. With level 63 and volume 90 that is 255 * 63 * 90 >> 15 = 44,
  // and 44 ^ 63 turns it back into attenuation 19. The result stays within 0 to 62, so the xor
  // can't touch the ksl bits.
  const int force = std::min(voice.velocity + timbre.Velocity, 127) + 128;
  for (int op : {1, 0}) {
    // Otherwise the first operator's level sets how far it bends the second, and scaling it would
    // change the timbre with the volume.
    if (op == 0 && !timbre.additive()) continue;
    const int level = force * voice.level[op] * ch_[voice.channel].volume >> 15;
    write(0x40, v, op, (level ^ 63) | voice.ksl[op]);
  }
}

void Synth::setPitch(int v) {
  Voice& voice = voice_[v];
  const Channel& ch = ch_[voice.channel];
  int note = voice.channel == kDrums ? (*bank_)[voice.timbre].Transpose
                                     : voice.key + (*bank_)[ch.timbre].Transpose;
  // The clamp keeps the block within its three bits and the table index from going negative. Note
  // 48 becomes block 4 with 343, the registers 0x57 and 0x11, plus 0x20 while the key is on.
  note = std::clamp(note + ch.keyOffset - 12, 0, 95);
  voice.pitch = note / 12 << 10 | notePitch[ch.keyDetune][note % 12];
  write(0xA0 + v, voice.pitch & 255);
  write(0xB0 + v, voice.pitch >> 8 | voice.on << 5);
}

// ---- Messages ----

void Synth::Message(std::span<const uint8_t> message) {
  // Missing data bytes count as 0, so a note-on without a velocity ends the note.
  if (message.empty() || message[0] < 0x80 || message[0] >= 0xF0) return;
  const int channel = message[0] & 15;
  const int first = message.size() > 1 ? message[1] : 0;
  const int second = message.size() > 2 ? message[2] : 0;
  switch (message[0] >> 4) {
    case 8:
      return noteOff(channel, first);
    case 9:
      return second ? noteOn(channel, first, second) : noteOff(channel, first);
    case 11:
      return control(channel, first, second);
    case 12:
      ch_[channel].timbre = first;
      return;
    case 14:
      return bend(channel, first, second);
  }
}

void Synth::noteOn(int channel, int key, int velocity) {
  // release puts the drum's voice into the empty pool, where it is at once the front. Each voice
  // is either in the pool or in one channel's list.
  if (pool_.empty() && !ch_[kDrums].voices.empty()) release(ch_[kDrums].voices.front());
  if (pool_.empty()) return;
  const int v = pool_.front();
  pool_.erase(pool_.begin());
  Voice& voice = voice_[v];
  voice.key = key;
  voice.velocity = velocity;
  voice.channel = channel;
  voice.on = true;
  ch_[channel].voices.push_back(v);
  setTimbre(v);
  setVolume(v);
  // Last, as this sets the key bit, and timbre and level must be in place before the sound starts.
  setPitch(v);
}

void Synth::noteOff(int channel, int key) {
  const std::vector<int>& voices = ch_[channel].voices;
  // The list is oldest first, so a key struck twice loses its older voice first.
  auto v = std::ranges::find(voices, key, [&](int v) { return voice_[v].key; });
  if (v != voices.end()) release(*v);
}

void Synth::release(int v) {
  Voice& voice = voice_[v];
  // Needs voice.channel, so it comes before that is cleared.
  std::erase(ch_[voice.channel].voices, v);
  pool_.push_back(v);
  voice.channel = -1;
  voice.on = false;
  write(0xB0 + v, voice.pitch >> 8);
}

void Synth::bend(int channel, int first, int second) {
  Channel& ch = ch_[channel];
  // With the range of 200 the middle, second = 64, gives 3276800: offset 2 - 2 = 0 and detune 64 %
  // 32 = 0. At second = 66 the detune is 2.
  const int x = (first + second * 256) * ch.bendRange();
  ch.keyOffset = x / 1638400 - ch.bendSemitones;
  ch.keyDetune = x / 51200 % 32;
  for (int v : ch.voices) setPitch(v);
}

void Synth::control(int channel, int number, int value) {
  Channel& ch = ch_[channel];
  switch (number) {
    case 6:
      if (ch.rpn == 0) ch.bendSemitones = value;
      break;
    case 7:
      ch.volume = std::min(value, 127);
      for (int v : ch.voices) setVolume(v);
      break;
    case 38:
      if (ch.rpn == 0) ch.bendHundreds = value;
      break;
    case 100:
      ch.rpn = (ch.rpn & 0x00FF) | value << 8;
      break;
    case 101:
      ch.rpn = (ch.rpn & 0xFF00) | value;
      break;
    case 120:
    case 121:
    case 123:
      while (!ch.voices.empty()) release(ch.voices.front());
      // Only after the releases: this empties the list, and voices still in it would never return
      // to the pool.
      if (number == 121) ch = {.timbre = ch.timbre};
      break;
  }
}

}  // namespace zerovura::oplmidi
