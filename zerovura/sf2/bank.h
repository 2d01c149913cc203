// Banks of sounds for MIDI: a preset for each program, made of zones of keys and velocities
// that play samples. Each zone says by its generators how its samples sound, and by its
// modulators what changes that.
//
// A bank never changes once it is read, so that any number of synthesizers play on it.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/error.h"

namespace zerovura::sf2 {

// Pitches in cents: 6900 are 440 Hz. Times in timecents: 0 are a second, 1200 are two.
// Levels in centibels.
enum Gen : uint8_t {
  genStartAddrOfs = 0,
  genEndAddrOfs = 1,
  genStartLoopAddrOfs = 2,
  genEndLoopAddrOfs = 3,
  genStartAddrCoarseOfs = 4,
  genModLfoToPitch = 5,
  genVibLfoToPitch = 6,
  genModEnvToPitch = 7,
  genFilterFc = 8,
  genFilterQ = 9,
  genModLfoToFilterFc = 10,
  genModEnvToFilterFc = 11,
  genEndAddrCoarseOfs = 12,
  genModLfoToVolume = 13,
  genChorusSend = 15,  // in 0.1 %, as the next two
  genReverbSend = 16,
  genPan = 17,
  genModLfoDelay = 21,
  genModLfoFreq = 22,
  genVibLfoDelay = 23,
  genVibLfoFreq = 24,
  genModEnvDelay = 25,  // the parts of an envelope follow each other
  genModEnvAttack = 26,
  genModEnvHold = 27,
  genModEnvDecay = 28,
  genModEnvSustain = 29,
  genModEnvRelease = 30,
  genKeyToModEnvHold = 31,
  genKeyToModEnvDecay = 32,
  genVolEnvDelay = 33,
  genVolEnvAttack = 34,
  genVolEnvHold = 35,
  genVolEnvDecay = 36,
  genVolEnvSustain = 37,
  genVolEnvRelease = 38,
  genKeyToVolEnvHold = 39,
  genKeyToVolEnvDecay = 40,
  genStartLoopCoarseOfs = 45,
  genKeynum = 46,
  genVelocity = 47,
  genAttenuation = 48,
  genEndLoopCoarseOfs = 50,
  genCoarseTune = 51,  // semitones
  genFineTune = 52,
  genSampleModes = 54,
  genScaleTuning = 56,
  genExclusiveClass = 57,
  genOverrideRootKey = 58,
  genPitch = 59,
  numGens = 60,
};
using Gens = std::array<double, numGens>;
extern const Gens genDefaults;

enum LoopMode { unlooped = 0, loopAlways = 1, loopTilRelease = 3 };

struct Mod {
  uint16_t Src, Dest, AmtSrc = 0, Trans = 0;
  double Amount;

  bool same(const Mod& m) const {  // but for the amount
    return Src == m.Src && Dest == m.Dest && AmtSrc == m.AmtSrc && Trans == m.Trans;
  }
};

struct Sample {
  static constexpr uint16_t kROM = 0x8000;  // in somebody's hardware

  std::string Name;
  int64_t Start = 0, End = 0, LoopStart = 0, LoopEnd = 0;  // frames of the bank
  uint32_t Rate = 0;
  int OriginalKey = 60;
  int Correction = 0;  // cents
  uint16_t Type = 1;
};

struct Instrument;
struct Bank;

struct Zone {
  int KeyLo = 0, KeyHi = 127, VelLo = 0, VelHi = 127;
  Gens gens{};
  uint64_t set = 0;  // a bit for each generator that it gives
  std::vector<Mod> Mods;
  const sf2::Instrument* Instrument = nullptr;  // of a preset's zone
  const sf2::Sample* Sample = nullptr;          // of an instrument's

  void put(int gen, double value) {
    gens[gen] = value;
    set |= uint64_t(1) << gen;
  }
  bool has(int gen) const { return set >> gen & 1; }
  bool plays(int key, int velocity) const {
    return KeyLo <= key && key <= KeyHi && VelLo <= velocity && velocity <= VelHi;
  }
};

// What the global zone gives holds where no other zone gives it.
struct Instrument {
  std::string Name;
  std::optional<Zone> Global;
  std::vector<Zone> Zones;
};
struct Preset {
  const sf2::Bank* bank = nullptr;  // whose it is
  std::string Name;
  int Bank = 0, Program = 0;
  std::optional<Zone> Global;
  std::vector<Zone> Zones;
};

struct Bank {
  static constexpr int drumBank = 128;

  std::string Name, Copyright, Comment, Version;
  std::deque<Preset> Presets;
  std::deque<Instrument> Instruments;
  std::deque<Sample> Samples;
  std::vector<int16_t> data;    // all frames
  std::vector<uint8_t> data24;  // and their low bytes, if there are any

  std::map<int, const Preset*> byProg;  // by bank * 128 + program
  const Preset* find(int bank, int program) const {
    auto preset = byProg.find(bank * 128 + program);
    return preset == byProg.end() ? nullptr : preset->second;
  }
};

// Reads a file of Downloadable Sounds.
base::Result<std::shared_ptr<const Bank>> LoadDLS(std::span<const uint8_t> data);

}  // namespace zerovura::sf2
