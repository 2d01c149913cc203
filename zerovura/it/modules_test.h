// For the tests of Impulse Tracker modules: songs written byte by byte.
#pragma once

#include "zerovura/it/it.h"
#include "zerovura/music/players_test.h"

namespace zerovura::it {

using Bytes = std::vector<uint8_t>;

inline constexpr int kOff = 255, kCut = 254, kFade = 200;  // notes that end others

struct Cell {
  int row;
  int note = -1, ins = -1, vol = -1;  // -1: none
  std::string cmd;                    // as people write it: "SB2"
  int channel = 0, pattern = 0;
};

struct SampleHead {
  int flags = Sample::HasData | Sample::Loop;
  int cvt = Sample::Signed;
  uint32_t length = 32, begin = 0, end = 32, susBegin = 0, susEnd = 0;
  int vol = 64, pan = 0;
  std::array<uint8_t, 4> vibrato = {};  // speed, depth, rate, form
};

// Its samples are looped sines.
struct Song {
  std::vector<Cell> cells;
  Bytes order = {0, 255, 255};
  int flags = Header::StereoOutput | Header::LinearSlides;
  std::vector<Instrument> instruments;
  std::vector<SampleHead> samples = {{}};
  Bytes sound = music::SineWave();
  int speed = 6, tempo = 125, patterns = 1, rows = 64;
  int cwtv = 0x214, cmwt = 0x214, special = 0;
  Bytes pans = Bytes(64, 32);
  uint32_t c5Speed = 8363;

  Bytes packed(int pattern) const {
    music::FileWriter data;
    for (int row = 0; row < rows; row++) {
      for (const Cell& c : cells) {
        if (c.row != row || c.pattern != pattern) continue;
        const int mask =
            (c.note >= 0) | (c.ins >= 0) << 1 | (c.vol >= 0) << 2 | !c.cmd.empty() << 3;
        data.u8((c.channel + 1) | 0x80, mask);
        for (int value : {c.note, c.ins, c.vol})
          if (value >= 0) data.u8(value);
        if (!c.cmd.empty()) data.u8(c.cmd[0] - 'A' + 1, std::stoi(c.cmd.substr(1), nullptr, 16));
      }
      data.u8(0);
    }
    return data.raw();
  }

  music::Data file() const {
    music::FileWriter file;
    std::vector<uint32_t> offsets;
    const auto instrumentMode = instruments.empty() ? 0 : Header::InstrumentMode;
    file.text("IMPM").text("a song", 28);
    for (size_t word :
         {order.size(), instruments.size(), samples.size(), size_t(patterns), size_t(cwtv),
          size_t(cmwt), size_t(flags | instrumentMode), size_t(special)})
      file.le<uint16_t>(word);
    file.u8(128, 128, speed, tempo, 128).at(64).bytes(pans).fill(64, 64).bytes(order);
    const size_t tables = file.position();
    file.fill(4 * (instruments.size() + samples.size() + patterns));

    for (const Instrument& ins : instruments) {
      const size_t at = file.position();
      offsets.push_back(uint32_t(at));
      file.text("IMPI", 17).u8(ins.nna, ins.dct, ins.dca).le<uint16_t>(ins.fadeOut);
      file.u8(ins.pitchPanSep, ins.pitchPanCenter, ins.globVol, ins.defPan, ins.randVol);
      file.u8(ins.randPan).fill(4).text("lead", 26);
      file.u8(ins.filterCutoff, ins.filterResonance, ins.midiChn, 0, 0, 0);
      for (int note = 0; note < 120; note++)
        file.u8(note, ins.smpNoteTable[note] ? ins.smpNoteTable[note] >> 8 : 1);
      for (const Envelope* e : {&ins.volEnv, &ins.panEnv, &ins.pitchEnv}) {
        file.u8(e->flags, e->num, e->loopBegin, e->loopEnd, e->susBegin, e->susEnd);
        for (EnvNode node : e->nodes) file.u8(node.magnitude).le<uint16_t>(node.tick);
        file.u8(0);
      }
    }
    const auto data = uint32_t(file.position() + 80 * samples.size());
    for (const SampleHead& s : samples) {
      offsets.push_back(uint32_t(file.position()));
      file.text("IMPS", 17).u8(64, s.flags, s.vol).text("sine", 26).u8(s.cvt, s.pan);
      for (uint32_t value : {s.length, s.begin, s.end, c5Speed, s.susBegin, s.susEnd, data})
        file.le<uint32_t>(value);
      file.bytes(s.vibrato);
    }
    file.bytes(sound);
    for (int i = 0; i < patterns; i++) {
      const Bytes rowsData = packed(i);
      offsets.push_back(uint32_t(file.position()));
      file.le<uint16_t>(rowsData.size()).le<uint16_t>(rows).fill(4).bytes(rowsData);
    }
    file.at(tables);
    for (uint32_t offset : offsets) file.le<uint32_t>(offset);
    return file.file();
  }

  music::Opened open() const { return Module::Parse(file()); }
};

}  // namespace zerovura::it
