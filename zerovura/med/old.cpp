// The formats of MED before OctaMED are streams, read from front to back. Bytes that are
// missing read as zeros, and each format tells where that is a fault.
//
// Notes and commands lie in units of four bits, with masks of the rows and tracks that have
// any. Only the commands that already did then what they do today are kept.

#include <algorithm>
#include <array>
#include <cmath>

#include "base/bits.h"
#include "base/text.h"
#include "base/words.h"
#include "zerovura/med/reader.h"

namespace zerovura::med {
namespace {

using base::ByteReader;
using base::Err;
using base::Result;

constexpr int kMostBlocks = 256, kMostOrder = 256;

// What a module says of an instrument.
struct Stored {
  std::string name;
  int volume = 0, transpose = 0;
  int loopStart = 0, loopLen = 0;
  bool present = false;
};

// The next n bytes. Those that are missing are left out, and the reader is truncated.
Bytes upto(ByteReader& r, size_t n) {
  const Bytes bytes = r.take(std::min(n, r.left()));
  if (bytes.size() < n) r.skip(n - bytes.size());
  return bytes;
}

// 32 values, of which a mask tells the ones that are there.
template <class T>
std::array<int, 32> masked(ByteReader& r) {
  std::array<int, 32> values = {};
  const auto mask = r.becut<uint32_t>();
  for (int i = 0; i < 32; i++)
    if (mask >> (31 - i) & 1) values[i] = r.becut<T>();
  return values;
}

int periodNote(int period) {
  if (period <= 0) return 0;
  return std::clamp(int(std::lround(12 * std::log2(856. / period))) + 1, 1, 63);
}

// Whether a command was the same as today.
bool oldCommand(int cmd, int param, bool med4) {
  if (cmd == 9) return med4 && param >= 1 && param <= 32;
  if (cmd == 15) return param < 244 || param > 254;
  return cmd <= 4 || cmd == 12 || cmd == 13;
}

std::vector<Command> kept(int cmd, int param, bool med4) {
  if (!oldCommand(cmd, param, med4)) return {};
  return {{uint8_t(cmd), uint8_t(param)}};
}

struct Old {
  Module& m;
  ByteReader r;
  Limits limits;
  std::vector<Stored> stored;

  Result<Song> readMED2();
  Result<Song> readMED3();
  Result<Song> readMED4(Bytes file);
  void readMED4Records();
  void addInstruments();
  void readSample(Instrument& in, size_t size);
  Err readMED4Samples(Bytes file);
  void readComment(Song& song);
};

void Old::addInstruments() {
  for (const Stored& s : stored) {
    Instrument in{.Name = s.name, .Volume = std::min(s.volume, 64), .Transpose = s.transpose};
    if (s.loopLen > 2) {
      in.LoopStart = s.loopStart;
      in.LoopLen = s.loopLen;
    }
    m.Instruments.push_back(std::move(in));
  }
}

// A sample that is cut short ends in silence, so that what repeats of it still does.
void Old::readSample(Instrument& in, size_t size) {
  Samples samples = samplesOf(upto(r, size));
  if (samples.size() < size && limits.samples(int64_t(size))) samples.resize(size);
  in.Octaves = {std::move(samples)};
}

// ---- MED2 ----

Result<Song> Old::readMED2() {
  stored.resize(31);
  r.skip(40);
  for (Stored& s : stored) {
    s.name = cString(upto(r, 40));
    s.present = true;
  }
  r.skip(1);
  for (Stored& s : stored) s.volume = r.u8();
  r.skip(2);
  for (Stored& s : stored) s.loopStart = r.be<uint16_t>();
  r.skip(2);
  for (Stored& s : stored) s.loopLen = r.be<uint16_t>();
  const int blocks = r.be<uint16_t>();
  const Bytes order = r.take(100);
  const int length = r.be<uint16_t>(), tempo = r.be<uint16_t>();
  r.skip(2);
  const int slides = r.be<uint16_t>();
  r.skip(20);
  if (r.truncated() || blocks > kMostBlocks || length > 100 || tempo == 0)
    return Err("the MED2 header is damaged");

  Song song{.Order = {order.begin(), order.begin() + length},
            .Tempo = tempo,
            .Speed = 6,
            .Flags = Song::kHexVolumes,
            .TrackVol = {64, 64, 64, 64}};
  if (slides != 6) song.Flags |= Song::kSlidesSkipFirstTick;
  for (int b = 0; b < blocks; b++) {
    r.skip(4);
    BlockWriter writer(4, 64);
    for (int i = 0; i < 4 * 64; i++) {
      const int period = r.be<uint16_t>(), high = r.u8(), param = r.u8();
      int cmd = high & 15;
      if (cmd == 14) cmd = 13;
      const bool none = cmd == 15 && (param == 0 || param > 240);
      writer.add({.Note = int16_t(periodNote(period)), .Instr = uint8_t(high >> 4)},
                 none ? std::vector<Command>() : kept(cmd, param, false));
    }
    if (r.truncated()) return kEndsEarly;
    song.Blocks.push_back(writer.take());
  }
  addInstruments();
  return song;
}

// ---- MED3 ----

std::shared_ptr<const Block> unpackMED3(const std::array<uint32_t, 4>& lines, Bytes data,
                                        int transpose) {
  base::HighBitReader units(data);
  BlockWriter writer(4, 64);
  for (int row = 0; row < 64; row++) {
    Cell cells[4];
    std::vector<Command> commands[4];
    auto has = [&](int kind) { return lines[kind + row / 32] >> (31 - row % 32) & 1; };
    if (has(0)) {
      const uint32_t tracks = units.bits(4);
      for (int t = 0; t < 4; t++) {
        if (!(tracks >> (3 - t) & 1)) continue;
        const int note = int(units.bits(8)), instrument = int(units.bits(4));
        if (note) cells[t].Note = int16_t(transpose + note);
        if (instrument) cells[t].Instr = uint8_t(instrument + 1);
      }
    }
    if (has(2)) {
      const uint32_t tracks = units.bits(4);
      for (int t = 0; t < 4; t++) {
        if (!(tracks >> (3 - t) & 1)) continue;
        const int cmd = int(units.bits(4)), param = int(units.bits(8));
        commands[t] = kept(cmd, param, false);
      }
    }
    for (int t = 0; t < 4; t++) writer.add(cells[t], commands[t]);
  }
  return units.truncated() ? nullptr : writer.take();
}

Result<Song> Old::readMED3() {
  stored.resize(32);
  for (Stored& s : stored) {
    std::vector<uint8_t> name;
    while (name.size() < 40 && !r.truncated()) {
      name.push_back(r.u8());
      if (!name.back()) break;
    }
    s.name = cString(name);
  }
  const auto volumes = masked<uint8_t>(r), starts = masked<uint16_t>(r);
  const auto lengths = masked<uint16_t>(r);
  for (int i = 0; i < 32; i++) {
    stored[i].volume = volumes[i];
    stored[i].loopStart = starts[i];
    stored[i].loopLen = lengths[i];
  }
  const int blocks = r.becut<uint16_t>(), length = r.becut<uint16_t>();
  if (r.truncated() || blocks > kMostBlocks || length > kMostOrder)
    return Err("the MED3 header is damaged");

  const Bytes order = upto(r, length);
  Song song{.Order = {order.begin(), order.end()}, .Speed = 6, .TrackVol = {64, 64, 64, 64}};
  song.Order.resize(length);
  song.Tempo = r.becut<uint16_t>();
  song.Transpose = int8_t(r.u8());
  const int flags = r.u8();
  if (r.becut<uint16_t>() != 6) song.Flags = Song::kSlidesSkipFirstTick;
  r.skip(20);
  masked<uint8_t>(r);
  masked<uint8_t>(r);

  for (int b = 0; b < blocks; b++) {
    r.skip(1);
    const int masks = r.u8(), size = r.be<uint16_t>();
    std::array<uint32_t, 4> lines;
    for (int k = 0; k < 4; k++)
      lines[k] = masks >> (4 + k) & 1 ? 0 : masks >> k & 1 ? ~0u : r.be<uint32_t>();
    const Bytes data = r.take(size);
    auto block = unpackMED3(lines, data, int(song.Transpose));
    if (r.truncated() || !block) return Err("a MED3 block is damaged");
    song.Blocks.push_back(std::move(block));
  }

  const uint32_t present = r.left() < 4 ? ~0u : r.be<uint32_t>();
  for (int i = 0; i < 32; i++) stored[i].present = present >> (31 - i) & 1;
  addInstruments();
  for (int i = 0; i < 32 && flags & 8; i++) {
    if (!stored[i].present) continue;
    const size_t size = r.be<uint32_t>() & 0x7FFFFFFF;
    if (r.be<uint16_t>() != 0 || r.truncated()) break;
    readSample(m.Instruments[i], size);
  }
  return song;
}

// ---- MED4 ----

// The version of the editor, which some files tell near their end.
int editorVersion(Bytes file) {
  constexpr std::string_view kMark{"MEDV\0\0\0\4", 8};
  if (file.size() <= 2000) return 2;
  const Bytes end = file.last(1024);
  const auto at = std::search(end.begin(), end.end(), kMark.begin(), kMark.end(),
                              [](uint8_t a, char b) { return a == uint8_t(b); });
  return end.end() - at < 12 ? 2 : at[10];
}

void Old::readMED4Records() {
  uint64_t mask = 0;
  const int map = r.u8();
  for (int bit = 7, shift = 56; bit >= 0; bit--) {
    if (!(map >> bit & 1)) continue;
    mask |= uint64_t(r.u8()) << shift;
    shift -= 8;
  }
  for (int j = 0; mask; j++, mask <<= 1) {
    if (!(mask >> 63)) continue;
    stored.resize(j + 1);
    Stored& s = stored[j];
    const int absent = r.u8();
    s.name = cString(upto(r, r.u8()));
    s.present = true;
    s.volume = 64;
    if (!(absent & 0x01)) s.loopStart = 2 * r.becut<uint16_t>();
    if (!(absent & 0x02)) s.loopLen = 2 * r.becut<uint16_t>();
    if (!(absent & 0x04)) r.skip(1);
    if (!(absent & 0x08)) r.skip(1);
    if (!(absent & 0x30)) s.volume = r.u8();
    if (!(absent & 0x40)) s.transpose = int8_t(r.u8());
  }
}

Result<std::shared_ptr<const Block>> readMED4Block(ByteReader& r) {
  const int head = r.u8();
  ByteReader behind = r;  // the head's length counts, whatever the head seems to hold
  behind.skip(head);
  const int tracks = r.u8(), rows = r.u8() + 1, size = r.be<uint16_t>();
  if (r.truncated() || tracks > 16) return Err("a MED4 block is damaged");

  uint8_t controls[4] = {};
  for (int i = 0; i * 64 < rows; i++) controls[i] = r.u8();
  uint32_t lines[2][8] = {};  // the rows with notes, and those with commands
  for (int y = 0; y * 32 < rows; y++) {
    const int control = y % 2 ? controls[y / 2] & 15 : controls[y / 2] >> 4;
    for (int kind = 0; kind < 2; kind++) {
      const int all = kind ? 2 : 8, none = kind ? 1 : 4;
      if (control & all) {
        lines[kind][y] = ~0u;
      } else if (!(control & none)) {
        lines[kind][y] = r.be<uint32_t>();
      }
    }
  }
  const bool cut = r.truncated();
  r = behind;
  const Bytes data = r.take(size);
  if (cut || r.truncated()) return kEndsEarly;

  base::HighBitReader units(data);
  const int width = std::max((tracks + 3) / 4, 1) * 4, count = std::max(tracks, 1);
  BlockWriter writer(count, rows);
  for (int row = 0; row < rows; row++) {
    int entries[2][16] = {};
    for (int kind = 0; kind < 2; kind++) {
      if (!(lines[kind][row / 32] >> (31 - row % 32) & 1)) continue;
      const uint32_t mask = units.bits(width) << (16 - width);
      for (int t = 0; t < 16; t++)
        if (mask >> (15 - t) & 1) entries[kind][t] = int(units.bits(12));
    }
    for (int t = 0; t < count; t++) {
      const int note = entries[0][t], command = entries[1][t];
      writer.add({.Note = int16_t(note >> 4), .Instr = uint8_t(note & 15)},
                 kept(command >> 8, command & 0xFF, true));
    }
  }
  return writer.take();
}

Result<Song> Old::readMED4(Bytes file) {
  readMED4Records();
  const int blocks = r.becut<uint16_t>(), length = r.becut<uint16_t>();
  if (r.truncated() || blocks > kMostBlocks || length > kMostOrder)
    return Err("the MED4 header is damaged");
  const Bytes order = upto(r, length);
  Song song{.Order = {order.begin(), order.end()}};
  song.Order.resize(length);
  song.Tempo = r.becut<uint16_t>();
  const int transpose = int8_t(r.u8()), flags = r.u8(), speed = r.becut<uint16_t>();
  song.Speed = editorVersion(file) == 2 ? (flags & 0x20 ? 5 : 6) : std::clamp(speed, 1, 32);
  song.Flags = flags & (Song::kHexVolumes | Song::kSlidesSkipFirstTick);
  for (Stored& s : stored) s.transpose += transpose;
  r.skip(20);
  const Bytes volumes = upto(r, 16);
  r.skip(1);

  for (int b = 0; b < blocks; b++) {
    auto block = readMED4Block(r);
    if (!block) return block.err();
    song.Tracks = std::max(song.Tracks, (*block)->Tracks);
    song.Blocks.push_back(std::move(*block));
  }
  song.TrackVol.resize(song.Tracks, 64);
  for (int t = 0; t < std::min<int>(16, int(song.Tracks)); t++)
    song.TrackVol[t] = t < std::ssize(volumes) ? std::min<int>(volumes[t], 64) : 0;

  addInstruments();
  if (flags & 8) {
    if (Err err = readMED4Samples(file)) return err;
  }
  readComment(song);
  return song;
}

Err Old::readMED4Samples(Bytes file) {
  const uint64_t high = r.becut<uint32_t>();
  if (high == 0x4D454456) return Err("a MED4 module without its samples");  // "MEDV"
  uint64_t mask = (high << 32 | r.becut<uint32_t>()) << 1;
  for (size_t l = 0; l < stored.size() && mask; l++, mask <<= 1) {
    if (!(mask >> 63)) continue;
    const size_t size = r.be<uint32_t>() & 0x7FFFFFFF;
    const int type = int16_t(r.be<uint16_t>());
    if (r.truncated() || size > file.size()) return Err("a MED4 sample is damaged");
    if (type == 0) {
      readSample(m.Instruments[l], size);
      continue;
    }
    const Bytes rest = file.subspan(file.size() - r.left());
    upto(r, size);
    if (type == -1 || type == -2) {
      if (!marked(rest, "MSH", 0, 0)) return Err("a MED4 synthetic instrument is damaged");
      readMSH(m.Instruments[l], rest, type, limits);
    }
  }
  return {};
}

void Old::readComment(Song& song) {
  while (r.left() >= 8) {
    const uint32_t type = r.be<uint32_t>(), size = r.be<uint32_t>();
    if (type >> 31 || !type || !size) return;
    const Bytes body = upto(r, size);
    if (type == 0x414E4E4F)  // "ANNO"
      song.Comment = cString(body.first(std::min<size_t>(body.size(), 1023)));
  }
}

}  // namespace

std::string cString(Bytes bytes) {
  const auto end = std::ranges::find(bytes, uint8_t(0));
  std::string_view left(reinterpret_cast<const char*>(bytes.data()), end - bytes.begin());
  std::string text;
  for (bool bad = false; !left.empty();) {
    const base::Decoded c = base::decoderune(left);
    if (c.valid) {
      text += left.substr(0, c.length);
    } else if (!bad) {
      text += '?';
    }
    bad = !c.valid;
    left.remove_prefix(c.length);
  }
  return std::string(base::trim(text));
}

music::Opened parseOld(Bytes data, music::Folder* folder) {
  auto module = std::make_shared<Module>();
  module->Old = data[3];
  Old old{*module, ByteReader(data), Limits(data.size())};
  old.r.skip(4);
  Result<Song> song = data[3] == 2   ? old.readMED2()
                      : data[3] == 3 ? old.readMED3()
                                     : old.readMED4(data);
  if (!song) return song.err();
  if (song->Order.empty()) return Err("the MED song has an empty play sequence");
  for (int64_t b : song->Order)
    if (b >= std::ssize(song->Blocks))
      return base::errorf("the play sequence names block {} of {}", b, song->Blocks.size());

  for (size_t j = 0; j < old.stored.size(); j++) {
    Instrument& in = module->Instruments[j];
    const Stored& s = old.stored[j];
    if (!in.Octaves.empty() || !in.Waves.empty() || s.name.empty() || !s.present) continue;
    if (!loadExternal(module->Old, in, s.name, folder, old.limits))
      module->Missing.push_back(s.name);
  }
  module->Songs.push_back(std::move(*song));
  module->describe();
  return music::Opened(module);
}

}  // namespace zerovura::med
