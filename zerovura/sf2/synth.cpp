// Sixteen channels remember what messages have set, and up to 256 voices play their notes: one
// for each zone of the program that has the note's key and velocity. A voice fades when its key
// goes up, but the damper holds all notes of a channel, and sostenuto those whose keys were down
// when it was pressed. Even the shortest note is heard for a moment.
//
// Sound is made in blocks, at whose begin the voices hear what has changed. Each makes its own
// sound, which goes to both sides, to the room and to the chorus. When it has ended, another
// note takes it over, so that steady playing needs no new memory.

#include "zerovura/sf2/synth.h"

#include <algorithm>

namespace zerovura::sf2 {
namespace {

enum Controller {
  kBankSelect = 0,
  kDataEntry = 6,
  kVolume = 7,
  kPan = 10,
  kExpression = 11,
  kDataEntryLow = 38,
  kDamper = 64,
  kSostenuto = 66,
  kNRPNLow = 98,
  kNRPNHigh = 99,
  kRPNLow = 100,
  kRPNHigh = 101,
  kAllSoundOff = 120,
  kResetControllers = 121,
  kAllNotesOff = 123,
};

// How much a block's notes may take: a zone that is looked at counts 1, and a voice that begins
// as much as this many of them.
constexpr size_t kVoiceWork = 256, kMostWork = 4 * Synth::Polyphony * kVoiceWork;

void mix(const Block& sound, Block& __restrict a, float gainA, Block& __restrict b, float gainB) {
  if (gainA == 0 && gainB == 0) return;
  for (int i = 0; i < kBlock; i++) {
    a[i] += gainA * sound[i];
    b[i] += gainB * sound[i];
  }
}

}  // namespace

music::SynthFactory NewBanks(std::vector<std::shared_ptr<const Bank>> banks) {
  return [banks = std::move(banks)](int64_t rate) { return std::make_unique<Synth>(rate, banks); };
}

Synth::Synth(int64_t rate, std::vector<std::shared_ptr<const Bank>> banks)
    : banks_(std::move(banks)), rate_(rate), minNoteTicks_(rate / 100), rev_(rate), cho_(rate) {
  reset();
}

// ---- Channels ----

void Synth::reset() {
  for (Channel& ch : ch_) resetChannel(ch);
  std::ranges::move(voices_, std::back_inserter(free_));
  voices_.clear();
}

void Synth::resetChannel(Channel& ch) {
  ch = {.drum = &ch == &ch_[9]};
  resetControllers(ch);
  ch.cc[kVolume] = 100;
  ch.cc[kPan] = 64;
  choosePreset(ch);
}

// What is part of a sound, and not of how it is played, stays.
void Synth::resetControllers(Channel& ch) {
  auto stays = [](int cc) {
    constexpr int some[] = {kBankSelect, kVolume, 8, kPan, 32, 39, 40, 42};
    return std::ranges::count(some, cc) || (cc >= 70 && cc <= 79) || (cc >= 91 && cc <= 95);
  };
  for (int cc = 0; cc < 120; cc++)
    if (!stays(cc)) ch.cc[cc] = 0;
  ch.cc[kExpression] = 127;
  for (int cc = kNRPNLow; cc <= kRPNHigh; cc++) ch.cc[cc] = 127;
  ch.rpn = -1;
  ch.rpnActive = false;
  ch.pressure = 0;
  ch.keyPressure.fill(0);
  ch.bend = 8192;
  if (ch.bendRange == 0) ch.bendRange = 2;
}

void Synth::choosePreset(Channel& ch) {
  auto find = [&](int bank, int program) {
    ch.preset = nullptr;
    for (const auto& b : banks_)
      if (!ch.preset) ch.preset = b->find(bank, program);
    return ch.preset != nullptr;
  };
  if (find(ch.drum ? Bank::drumBank : ch.bankMSB, ch.program)) return;
  ch.drum ? find(Bank::drumBank, 0) : find(0, ch.program);
}

// A song may send many messages at once, so the voices hear of them together.
void Synth::update(const Channel& ch) { changed_ |= 1 << (&ch - ch_.data()); }

// ---- Messages ----

void Synth::Message(std::span<const uint8_t> message) {
  if (message.empty() || message[0] < 0x80) return;
  if (message[0] == 0xF0) return sysex(message.subspan(1));
  Channel& ch = ch_[message[0] & 15];
  const int first = message.size() > 1 ? message[1] & 127 : 0;
  const int second = message.size() > 2 ? message[2] & 127 : 0;
  switch (message[0] >> 4) {
    case 0x8:
      return noteOff(ch, first);
    case 0x9:
      return second ? noteOn(ch, first, second) : noteOff(ch, first);
    case 0xA:
      ch.keyPressure[first] = uint8_t(second);
      return update(ch);
    case 0xB:
      return control(ch, first, second);
    case 0xC:
      ch.program = first;
      return choosePreset(ch);
    case 0xD:
      ch.pressure = first;
      return update(ch);
    case 0xE:
      ch.bend = first + second * 128;
      return update(ch);
  }
}

void Synth::sysex(std::span<const uint8_t> b) {
  if (!b.empty() && b.back() == 0xF7) b = b.first(b.size() - 1);
  auto is = [&](std::initializer_list<int> want) {  // below 0: anything
    return b.size() >= want.size() &&
           std::equal(want.begin(), want.end(), b.begin(),
                      [](int want, uint8_t byte) { return want < 0 || want == byte; });
  };
  constexpr int any = -1;
  const bool gm = is({0x7E, any, 9, 1}) || is({0x7E, any, 9, 3});
  const bool gs = is({0x41, any, 0x42, 0x12, 0x40, 0, 0x7F, any});
  const bool xg = is({0x43, any, 0x4C, 0, 0, 0x7E, any}) && b[1] >> 4 == 1;
  if (gm || gs || xg) return reset();
  if (is({0x41, any, 0x42, 0x12, 0x40, any, 0x15, any}) && b[5] >> 4 == 1) {
    // The rhythm part is the first one, and the tenth channel.
    const int part = b[5] & 15;
    Channel& ch = ch_[part == 0 ? 9 : part < 10 ? part - 1 : part];
    ch.drum = b[7] != 0;
    choosePreset(ch);
  }
}

void Synth::enterData(Channel& ch) {
  if (!ch.rpnActive) return;
  const int high = ch.cc[kDataEntry], low = ch.cc[kDataEntryLow];
  if (ch.rpn == 0) ch.bendRange = high + low / 100.;
  if (ch.rpn == 1) ch.fineTune = (128 * high + low - 8192) / 81.92;
  if (ch.rpn == 2) ch.coarseTune = high - 64;
}

void Synth::control(Channel& ch, int number, int value) {
  ch.cc[number] = uint8_t(value);
  switch (number) {
    case kBankSelect:
      ch.bankMSB = value;
      break;
    case kDataEntry:
    case kDataEntryLow:
      enterData(ch);
      break;
    case kDamper:
      if (value < 64) sustainOff(ch);
      break;
    case kSostenuto:
      sostenuto(ch, value >= 64);
      break;
    case kNRPNLow:
    case kNRPNHigh:
      ch.rpnActive = false;
      break;
    case kRPNLow:
    case kRPNHigh:
      ch.rpnActive = true;
      ch.rpn = ch.cc[kRPNHigh] * 128 + ch.cc[kRPNLow];
      break;
    case kAllSoundOff:
      std::erase_if(voices_, [&](VoicePtr& voice) {
        const bool ends = voice->channel == &ch;
        if (ends) free_.push_back(std::move(voice));
        return ends;
      });
      return;
    case kResetControllers:
      resetControllers(ch);
      sostenuto(ch, false);
      sustainOff(ch);
      break;
  }
  if (number >= kAllNotesOff) {
    each(ch, [&](Voice& voice) { keyUp(voice); });
    return;
  }
  update(ch);
}

// ---- Notes that end ----

void Synth::noteOff(const Channel& ch, int key) {
  each(ch, [&](Voice& voice) {
    if (voice.note.key == key) keyUp(voice);
  });
}

void Synth::keyUp(Voice& voice) {
  if (voice.keyup) return;
  voice.keyup = true;
  if (!voice.sosten) letGo(voice);
}

// The key is up and sostenuto does not hold it: the damper may, and every note is heard for
// a moment.
void Synth::letGo(Voice& voice) {
  voice.sustained = voice.channel->cc[kDamper] >= 64;
  if (voice.sustained) return;
  if (voice.ticks < minNoteTicks_)
    voice.noteoffTicks = minNoteTicks_;
  else
    voice.release();
}

void Synth::sustainOff(const Channel& ch) {
  each(ch, [&](Voice& voice) {
    if (voice.sustained && !voice.sosten) letGo(voice);
    voice.sustained = false;
  });
}

void Synth::sostenuto(const Channel& ch, bool down) {
  each(ch, [&](Voice& voice) {
    if (down) {
      voice.sosten |= !voice.releasing() && !voice.noteoffTicks;
    } else if (voice.sosten) {
      voice.sosten = false;
      if (voice.keyup && !voice.sustained) letGo(voice);
    }
  });
}

// ---- Notes that begin ----

void Synth::noteOn(Channel& ch, int key, int velocity) {
  // A song may have millions of notes at one moment, and a bank thousands of zones. But only a
  // few of these notes can sound.
  if (work_ > kMostWork) return;
  noteOff(ch, key);
  if (!ch.preset) return;
  group_++;
  const Note note{.key = key, .vel = velocity};
  size_t begun = 0;
  for (const Zone& outer : ch.preset->Zones) {
    if (!outer.plays(key, velocity) || !outer.Instrument) continue;
    work_ += outer.Instrument->Zones.size();
    for (const Zone& inner : outer.Instrument->Zones) {
      if (!inner.plays(key, velocity) || !inner.Sample || inner.Sample->Type & Sample::kROM)
        continue;
      if (begun == Polyphony) break;
      begun++;
      start(ch, note, *ch.preset, outer, inner);
    }
  }
  work_ += begun * kVoiceWork;
  // A closed hi-hat ends an open one.
  for (const VoicePtr& voice : voices_) {
    if (voice->group != group_ || !voice->excl) continue;
    each(ch, [&](Voice& other) {
      if (other.excl == voice->excl && other.group != group_ && !other.killed) other.kill();
    });
  }
}

void Synth::start(const Channel& ch, Note note, const Preset& preset, const Zone& outer,
                  const Zone& inner) {
  VoicePtr voice = newVoice();
  std::vector<Mod> mods = std::move(voice->mods);  // whose memory stays
  mods.assign(defaultMods.begin(), defaultMods.end());
  *voice = {};
  voice->mods = std::move(mods);
  voice->bank = preset.bank;
  voice->sample = inner.Sample;
  voice->channel = &ch;
  voice->note = note;
  voice->rate = rate_;
  voice->group = group_;

  // An instrument says what holds, and a preset adds to it.
  auto given = [](const Zone& zone, const std::optional<Zone>& global, int gen) -> const double* {
    if (zone.has(gen)) return &zone.gens[gen];
    return global && global->has(gen) ? &global->gens[gen] : nullptr;
  };
  for (int gen = 0; gen < numGens; gen++) {
    if (auto value = given(inner, outer.Instrument->Global, gen)) voice->gens[gen] = *value;
    if (auto value = given(outer, preset.Global, gen)) voice->gens[gen] += *value;
  }
  addMods(voice->mods, outer.Instrument->Global, inner, true);
  addMods(voice->mods, preset.Global, outer, false);
  voice->setup();
  voices_.push_back(std::move(voice));
}

// With too many voices, the quietest one gives way.
Synth::VoicePtr Synth::newVoice() {
  VoicePtr voice;
  if (voices_.size() >= Polyphony) {
    auto score = [](const VoicePtr& voice) { return voice->amplitude() - voice->releasing(); };
    auto quietest = std::ranges::min_element(voices_, {}, score);
    voice = std::move(*quietest);
    voices_.erase(quietest);
  } else if (!free_.empty()) {
    voice = std::move(free_.back());
    free_.pop_back();
  } else {
    voice = std::make_unique<Voice>();
  }
  return voice;
}

// ---- Sound ----

void Synth::renderBlock() {
  for (VoicePtr& voice : voices_)
    if (changed_ >> (voice->channel - ch_.data()) & 1) voice->modulate();
  changed_ = 0;
  work_ = 0;

  std::array<Voice*, 4> four;
  size_t waiting = 0;
  std::erase_if(voices_, [&](VoicePtr& voice) {
    if (!voice->render()) {
      free_.push_back(std::move(voice));
      return true;
    }
    if (voice->steady()) {
      four[waiting++] = voice.get();
      if (waiting == 4) Voice::filter(four);
      waiting %= 4;
    } else {
      voice->filter();
    }
    return false;
  });
  while (waiting) four[--waiting]->filter();

  Block l{}, r{}, room{}, chorus{};
  for (const VoicePtr& voice : voices_) {
    mix(voice->buf, l, voice->panL * Gain, r, voice->panR * Gain);
    mix(voice->buf, room, voice->reverb * Gain, chorus, voice->chorus * Gain);
  }
  if (Reverb) rev_.process(room, l, r);
  if (Chorus) cho_.process(chorus, l, r);
  for (int i = 0; i < kBlock; i++) {
    out_[2 * i] = l[i];
    out_[2 * i + 1] = r[i];
  }
}

void Synth::Render(std::span<float> samples) {
  while (!samples.empty()) {
    if (pos_ == out_.size()) {
      renderBlock();
      pos_ = 0;
    }
    const size_t n = std::min(samples.size(), out_.size() - pos_);
    std::copy_n(&out_[pos_], n, samples.begin());
    pos_ += n;
    samples = samples.subspan(n);
  }
}

}  // namespace zerovura::sf2
