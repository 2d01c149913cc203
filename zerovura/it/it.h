// Impulse Tracker modules: up to 64 channels whose notes may sound on in the background, on
// 256 voices, with envelopes, resonant filters and compressed samples.
#pragma once

#include <array>
#include <bitset>
#include <string>
#include <vector>

#include "zerovura/music/song.h"

namespace zerovura::it {

inline constexpr int kChannels = 64, kInstruments = 100, kSamples = 100, kPatterns = 200;

struct EnvNode {
  int8_t magnitude = 0;  // 0 to 64 of volumes, -32 to 32 of pan and pitch
  uint16_t tick = 0;
};

struct Envelope {
  enum : uint8_t { On = 0x01, Loop = 0x02, Sustain = 0x04, Carry = 0x08, Filter = 0x80 };

  uint8_t flags = 0;  // Filter: the pitch envelope moves the filter instead
  uint8_t num = 0;    // how many nodes it has
  uint8_t loopBegin = 0, loopEnd = 0, susBegin = 0, susEnd = 0;  // nodes
  std::array<EnvNode, 25> nodes;

  // Of any number: a file may name nodes that an envelope can't have.
  EnvNode node(int i) const { return i < std::ssize(nodes) ? nodes[i] : EnvNode(); }
};

struct Instrument {
  std::string name;
  uint8_t nna = 0;              // what a new note does to the last: cut, continue, off, fade
  uint8_t dct = 0, dca = 0;     // which notes count as duplicates, and what ends them
  uint16_t fadeOut = 0;         // a tick, of 1024
  int8_t pitchPanSep = 0;       // eighths of a pan step for each semitone
  uint8_t pitchPanCenter = 60;  // above this note
  uint8_t globVol = 128;        // to 128
  uint8_t defPan = 0xA0;        // 0x80: none
  int8_t randVol = 0;
  uint8_t randPan = 0;
  uint8_t filterCutoff = 0, filterResonance = 0;  // 0x80: they have a value
  uint8_t midiChn = 0, midiProg = 0;              // 17: the number of the channel it plays in
  uint16_t midiBank = 0;
  std::array<uint16_t, 120> smpNoteTable = {};  // for each note: sample * 256 + note to play
  Envelope volEnv, panEnv, pitchEnv;
};

struct Sample {
  enum : uint8_t {
    HasData = 0x01,
    Is16Bit = 0x02,
    Stereo = 0x04,
    Compressed = 0x08,
    Loop = 0x10,
    Sustain = 0x20,
    PingPong = 0x40,
    PingPongSustain = 0x80,
  };
  enum : uint8_t { Signed = 0x01, Delta = 0x04 };

  std::string name;
  uint8_t globVol = 0, flags = 0, vol = 0;  // volumes to 64
  uint8_t cvt = 0;                          // how its data is stored: Signed, Delta
  uint8_t defPan = 0;                       // 0x80: it has one
  uint32_t length = 0, loopBegin = 0, loopEnd = 0, c5Speed = 0, susBegin = 0, susEnd = 0;
  uint8_t avSpeed = 0, avDepth = 0, avRate = 0, avWave = 0;  // a vibrato of its own

  // Left and right, in 16 bits whatever the file has. Silence follows where it ends before
  // `length`. Without a right side both play the left one.
  std::array<std::vector<int16_t>, 2> data;
};

struct Pattern {
  uint16_t rows = 0;
  std::vector<uint8_t> data;  // packed; without any it plays as 64 empty rows
};

struct Header {
  enum : uint16_t {
    StereoOutput = 0x01,
    InstrumentMode = 0x04,
    LinearSlides = 0x08,
    OldEffects = 0x10,
    CompatibleGxx = 0x20,
    WideFilters = 0x1000,  // their range has an octave more
  };
  enum : uint16_t { Message = 0x01, History = 0x02, Midi = 0x08 };

  std::string songName;
  uint16_t ordNum = 0, insNum = 0, smpNum = 0, patNum = 0;
  uint16_t cwtv = 0, cmwt = 0;  // the versions of the program and of the format
  uint16_t flags = 0, special = 0;
  uint8_t globalVol = 0, mixVolume = 0, initialSpeed = 0, initialTempo = 0, panSep = 0;
  std::array<uint8_t, kChannels> chnlPan = {}, chnlVol = {};  // pan: 100 surround, 0x80 mute
};

// The texts that filters are controlled with, 32 bytes each.
using MidiData = std::array<uint8_t, 153 * 32>;
inline constexpr size_t kParameterMacros = 9 * 32, kFixedMacros = 25 * 32;

class Module : public music::Music {
 public:
  static music::Opened Parse(const music::Data& data);

  music::Info info() const override { return info_; }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  Header h;
  std::array<uint8_t, 256> orders;
  std::array<Instrument, kInstruments> ins;  // number 1 comes first
  std::array<Sample, kSamples> smp;          // and here
  std::array<Pattern, kPatterns> patt;
  MidiData midiData;
  std::string message;
  std::bitset<kChannels> usedChannels;  // that have entries in some pattern

 private:
  void describe();
  music::Song measure() const;

  music::Info info_;
};

void init();  // registers the format

}  // namespace zerovura::it
