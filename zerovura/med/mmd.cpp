// OctaMED's files are trees of offsets: a header leads to the song, the song to its blocks and
// instruments, and an expansion to names, texts and the next song. Every offset may be wrong.
// Only a damaged head refuses the file; a block or an instrument that cannot be read is empty.

#include <algorithm>

#include "base/words.h"
#include "zerovura/internal/powerpacker/powerpacker.h"
#include "zerovura/med/reader.h"
#include "zerovura/music/text.h"

namespace zerovura::med {
namespace {

using base::Err;
using base::errorf;
using base::Result;

constexpr size_t kHead = 52, kSongHead = 788;
constexpr size_t kMostSongs = 64, kMostInstruments = 63;
constexpr int kMostTracks = 64, kMostRows = 3200;

class Reader {
 public:
  Reader(Bytes data, Module& module) : data_(data), m_(module), limits_(data.size()) {}

  Err read();

 private:
  // A number that is not wholly there is 0.
  template <class T>
  T number(uint64_t at) const {
    return at + sizeof(T) <= data_.size() ? base::be<T>(&data_[at]) : 0;
  }
  uint8_t byte(uint64_t at) const { return number<uint8_t>(at); }
  uint16_t word(uint64_t at) const { return number<uint16_t>(at); }
  uint64_t offset(uint64_t at) const { return number<uint32_t>(at) & 0x7FFFFFFF; }
  bool inside(uint64_t at, uint64_t size) const { return at + size <= data_.size(); }
  // As much of it as is there.
  Bytes bytes(uint64_t at, uint64_t size) const {
    if (at >= data_.size()) return {};
    return data_.subspan(at, std::min<uint64_t>(size, data_.size() - at));
  }
  std::string text(uint64_t at, uint64_t size) const;

  void readInstrument(uint64_t song, size_t i);
  void extend(Instrument& in, size_t i, uint64_t expansion);
  void readSample(Instrument& in, int type, Bytes body, int start, int length);
  Err readSynth(Instrument& in, uint64_t at);
  std::shared_ptr<const Samples> wave(uint64_t at, uint64_t size);
  Result<Song> readSong(uint64_t module);
  void readSections(Song& song, uint64_t head, int count);
  std::shared_ptr<const Block> block(uint64_t at, int transpose);
  std::shared_ptr<const Block> readBlock(uint64_t at, int transpose);

  const Bytes data_;
  Module& m_;
  Limits limits_;
  std::map<std::pair<uint64_t, int>, std::shared_ptr<const Block>> blocks_;
  std::map<std::pair<uint64_t, uint64_t>, std::shared_ptr<const Samples>> waves_;
  std::shared_ptr<const Block> empty_;  // in place of those that cannot be read
};

std::string Reader::text(uint64_t at, uint64_t size) const {
  return std::string(base::trim(music::Latin(bytes(at, size), 127)));
}

Err Reader::read() {
  const uint64_t song = offset(8);
  if (song < kHead || !inside(song, kSongHead))
    return Err("the module's song header is outside the file");
  const size_t instruments = byte(song + 787);
  if (instruments > kMostInstruments)
    return errorf("the module has {} instruments: at most {} exist", instruments, kMostInstruments);

  BlockWriter empty(4, 64);
  for (int i = 0; i < 4 * 64; i++) empty.add({}, {});
  empty_ = empty.take();

  for (size_t i = 0; i < instruments; i++) readInstrument(song, i);

  uint64_t at = 0;
  while (m_.Songs.size() < kMostSongs && inside(at, kHead)) {
    const std::string_view mark = base::textof(bytes(at, 3));
    if (at > 0 && mark != "MCN" && mark != "MMD") break;
    Result<Song> next = readSong(at);
    if (!next && m_.Songs.empty()) return next.err();
    if (!next) break;
    m_.Songs.push_back(std::move(*next));

    const uint64_t expansion = offset(at + 32);
    if (!expansion || (at == 0 && !byte(51))) break;
    const uint64_t following = offset(expansion);
    if (following <= at) break;
    at = following;
  }
  return {};
}

// ---- Instruments ----

void Reader::readInstrument(uint64_t song, size_t i) {
  Instrument in;
  const uint64_t entry = song + 8 * i;
  const int start = 2 * word(entry), length = 2 * word(entry + 2);
  in.Volume = std::min<int>(byte(entry + 6), 64);
  in.Transpose = int8_t(byte(entry + 7));

  const uint64_t table = offset(24), at = table ? offset(table + 4 * i) : 0;
  if (at && inside(at, 6)) {
    const int type = int16_t(word(at + 4));
    in.Type = type < 0 ? type : type & 15;
    if (type == -1 || type == -2) {
      if (type == -2 && length > 2) {
        in.LoopStart = start;
        in.LoopLen = length;
      }
      if (readSynth(in, at)) {
        in.Type = -1;
        in.VolTable.clear();
        in.WaveTable.clear();
      }
    } else if (type >= 0) {
      readSample(in, type, bytes(at + 6, offset(at)), start, length);
    }
  }
  if (const uint64_t expansion = offset(32)) extend(in, i, expansion);
  m_.Instruments.push_back(std::move(in));
}

void Reader::extend(Instrument& in, size_t i, uint64_t expansion) {
  const uint64_t extensions = offset(expansion + 4);
  const size_t size = word(expansion + 10);
  if (i < word(expansion + 8) && extensions && size) {
    const uint64_t e = extensions + i * size;
    auto field = [&](size_t at) { return at < size ? byte(e + at) : uint8_t(0); };
    in.Hold = field(0);
    in.Decay = field(1);
    in.Finetune = int8_t(field(3));
    if (size > 5) {
      if (!(field(5) & 1) && in.Type >= 0) in.LoopLen = 0;
      in.Disabled = field(5) & 4;
    }
    if (size >= 18 && number<uint32_t>(e + 14) > 2) {
      in.LoopStart = number<uint32_t>(e + 10);
      in.LoopLen = number<uint32_t>(e + 14);
    }
    if (size >= 19) in.Global = (field(18) + 1) / 2;
  }
  const uint64_t infos = offset(expansion + 20);
  const size_t infosize = word(expansion + 26);
  if (i < word(expansion + 24) && infos && infosize)
    in.Name = text(infos + i * infosize, std::min<size_t>(infosize, 40));
}

void Reader::readSample(Instrument& in, int type, Bytes body, int start, int length) {
  constexpr int kOctaves[8] = {1, 5, 3, 2, 4, 6, 7, 1};
  const bool wide = type & 0x10, differences = type & 0x40;
  const size_t count = wide ? body.size() / 2 : body.size();
  if (type & 0x80 || !limits_.samples(int64_t(count))) return;

  Samples samples(count);
  uint16_t sum = 0;
  for (size_t i = 0; i < count; i++) {
    const auto v = wide ? base::be<uint16_t>(&body[2 * i]) : uint16_t(body[i] << 8);
    sum = differences ? uint16_t(sum + v) : v;
    samples[i] = int8_t(sum >> 8);
  }

  const int octaves = type & 8 ? 1 : kOctaves[type & 7];
  if (octaves == 1) {
    in.Octaves.push_back(std::move(samples));
  } else {
    const size_t base = count / ((1 << octaves) - 1);
    size_t at = 0;
    for (int k = 0; k < octaves; k++) {
      const size_t size = std::min(base << k, count - at);
      in.Octaves.emplace_back(samples.begin() + at, samples.begin() + at + size);
      at += size;
    }
  }
  if (length > 2) {
    in.LoopStart = start;
    in.LoopLen = length;
  }
}

Err Reader::readSynth(Instrument& in, uint64_t at) {
  const int volumes = word(at + 14), waves = word(at + 16), count = word(at + 20);
  auto program = [&](uint64_t from, int size) {
    const Bytes b = bytes(from, std::min(size, kMostProgram));
    return std::vector<uint8_t>(b.begin(), b.end());
  };
  in.VolTable = program(at + 22, volumes);
  in.WaveTable = program(at + 150, waves);
  in.VolSpeed = byte(at + 18);
  in.WaveSpeed = byte(at + 19);
  if (count == 0xFFFF) return {};
  if (count > kMostWaves || volumes > kMostProgram || waves > kMostProgram)
    return Err("damaged synthetic instrument");

  for (int j = 0; j < count; j++) {
    const uint64_t w = at + offset(at + 278 + 4 * j);
    if (j > 0 || in.Type != -2) {
      in.Waves.push_back(wave(w + 2, 2 * word(w)));
    } else if (word(w + 4) != 0) {
      return Err("a hybrid's sample must be a plain sample");
    } else {
      in.Waves.push_back(wave(w + 6, offset(w)));
    }
  }
  return in.Waves.empty() ? Err("a synthetic instrument without waveforms") : Err();
}

std::shared_ptr<const Samples> Reader::wave(uint64_t at, uint64_t size) {
  auto& wave = waves_[{at, size}];
  if (wave) return wave;
  Bytes body = bytes(at, size);
  if (!limits_.samples(std::ssize(body))) body = {};
  return wave = std::make_shared<const Samples>(samplesOf(body));
}

// ---- Songs ----

Result<Song> Reader::readSong(uint64_t module) {
  const uint64_t head = offset(module + 8);
  if (!head || !inside(head, kSongHead)) return Err("the song header is outside the file");
  Song song;
  song.Tempo = word(head + 764);
  song.Transpose = int8_t(byte(head + 766));
  song.Flags = byte(head + 767);
  song.Flags2 = byte(head + 768);
  song.Speed = std::clamp<int>(byte(head + 769), 1, 32);
  song.MasterVol = std::min<int>(byte(head + 786), 64);
  if (!song.MasterVol) song.MasterVol = 64;

  const int blocks = word(head + 504);
  if (blocks >= 32768) return Err("the song has too many blocks");
  const uint64_t table = offset(module + 16);
  for (int b = 0; b < blocks; b++) {
    song.Blocks.push_back(block(offset(table + 4 * b), int(song.Transpose)));
    song.Tracks = std::max(song.Tracks, song.Blocks.back()->Tracks);
  }

  const int length = word(head + 506);
  if (m_.Version >= 2) {
    readSections(song, head, length);
  } else {
    if (length > 256) return Err("the song's play sequence is over 256 long");
    const Bytes order = bytes(head + 508, length);
    if (limits_.positions(length)) song.Order.assign(order.begin(), order.end());
    for (int t = 0; t < 16; t++) song.TrackVol.push_back(std::min<int>(byte(head + 770 + t), 64));
  }
  if (std::ssize(song.TrackVol) < song.Tracks) song.TrackVol.resize(song.Tracks, 64);

  if (const uint64_t expansion = offset(module + 32)) {
    if (const uint64_t name = offset(expansion + 44))
      song.Name = text(name, offset(expansion + 48));
    const uint64_t note = offset(expansion + 12), size = offset(expansion + 16);
    if (note && size > 1) song.Comment = text(note, size - 1);
  }
  return song;
}

// The order of a song in sections: each names a sequence, which may hold commands too.
void Reader::readSections(Song& song, uint64_t head, int count) {
  const uint64_t sequences = offset(head + 508), sections = offset(head + 512);
  const uint64_t volumes = offset(head + 516);
  for (int t = 0; t < std::min<int>(word(head + 520), kMostTracks); t++)
    song.TrackVol.push_back(volumes ? std::min<int>(byte(volumes + t), 64) : 64);

  for (int i = 0; i < count; i++) {
    const int s = word(sections + 2 * i);
    const uint64_t sequence = offset(sequences + 4 * s);
    if (s > word(head + 522) || !sequence) continue;
    const int64_t first = std::ssize(song.Order);
    const int length = word(sequence + 40);
    if (!limits_.positions(length + 1)) return;
    for (int j = 0; j < length; j++)
      if (const int b = word(sequence + 42 + 2 * j); b < 0x8000) song.Order.push_back(b);

    uint64_t at = offset(sequence + 32);
    if (!at) continue;
    while (inside(at, 4) && limits_.positions(1)) {
      const int position = word(at);
      if (position == 0xFFFF || first + position >= std::ssize(song.Order)) break;
      if (byte(at + 2) == 1) song.Order[first + position] = Song::kStop;
      if (byte(at + 2) == 2) song.Order[first + position] = Song::kJump - word(at + 4);
      at += 4 + byte(at + 3);
    }
  }
}

std::shared_ptr<const Block> Reader::block(uint64_t at, int transpose) {
  if (!at) return empty_;
  auto& block = blocks_[{at, transpose}];
  if (!block) block = readBlock(at, transpose);
  if (!block) block = empty_;
  return block;
}

// None when it cannot be read.
std::shared_ptr<const Block> Reader::readBlock(uint64_t at, int transpose) {
  const bool old = m_.Version == 0;
  if (at >= data_.size()) return nullptr;
  const int tracks = old ? byte(at) : word(at);
  const int rows = (old ? byte(at + 1) : word(at + 2)) + 1;
  if (tracks < 1 || tracks > kMostTracks || rows > kMostRows) return nullptr;
  const uint64_t cells = uint64_t(tracks) * rows, first = at + (old ? 2 : 8);
  const int size = old ? 3 : 4;
  if (!inside(first, cells * size) || !limits_.cells(int64_t(cells))) return nullptr;

  BlockWriter writer(tracks, rows);
  Block& b = writer.block();
  std::vector<std::pair<uint64_t, uint64_t>> pages;  // where each lies, and its number
  Bytes extension;
  if (const uint64_t info = old ? 0 : offset(at + 4)) {
    if (const uint64_t name = offset(info + 4)) b.Name = text(name, offset(info + 8));
    const uint64_t table = offset(info + 12);
    const uint64_t count = table ? word(table) : 0;
    for (uint64_t p = 0; p < count; p++) {
      const uint64_t page = offset(table + 4 + 4 * p);
      if (page && inside(page, 2 * cells) && limits_.commands(int64_t(cells)))
        pages.emplace_back(page, p + 1);
    }
    const uint64_t extensions = offset(info + 16);
    if (const uint64_t e = extensions ? offset(extensions) : 0) {
      extension = bytes(e, cells * (count + 1));
      b.vol7 = true;
    }
  }

  std::vector<Command> commands;
  for (uint64_t i = 0; i < cells; i++) {
    auto extended = [&](uint64_t page) {
      const uint64_t at = cells * page + i;
      return at < extension.size() ? extension[at] : uint8_t(0);
    };
    const uint8_t* c = &data_[first + i * size];
    Cell cell;
    commands.clear();
    if (old) {
      if (const int note = c[0] & 0x3F) cell.Note = int16_t(transpose + note);
      cell.Instr = uint8_t(c[1] >> 4 | (c[0] & 0x80) >> 3 | (c[0] & 0x40) >> 1);
      commands.push_back({uint8_t(c[1] & 15), c[2]});
    } else {
      const int note = c[0] & 0x7F;
      if (note) cell.Note = int16_t(transpose + note - (m_.Version == 3 ? 24 : 0));
      if (c[0] == 0x80) cell.Note = -1;
      cell.Instr = c[1] & 0x3F;
      commands.push_back({c[2], c[3], extended(0)});
    }
    for (auto [page, number] : pages) {
      const uint8_t* p = &data_[page + 2 * i];
      commands.push_back({p[0], p[1], extended(number)});
    }
    writer.add(cell, commands);
  }
  return writer.take();
}

}  // namespace

BlockWriter::BlockWriter(int64_t tracks, int64_t rows) : block_(std::make_shared<Block>()) {
  block_->Tracks = tracks;
  block_->Rows = rows;
  block_->Cells.reserve(tracks * rows);
}

void BlockWriter::add(Cell cell, std::span<const Command> commands) {
  block_->Cells.push_back(cell);
  for (const Command& c : commands)
    if (c.Cmd || c.Param) block_->Commands.push_back(c);
  ends_.push_back(block_->Commands.size());
}

std::shared_ptr<const Block> BlockWriter::take() {
  const std::span<const Command> all = block_->Commands;
  size_t at = 0;
  for (size_t i = 0; i < ends_.size(); i++) {
    block_->Cells[i].Cmds = all.subspan(at, ends_[i] - at);
    at = ends_[i];
  }
  return std::move(block_);
}

Samples samplesOf(Bytes bytes) { return Samples(bytes.begin(), bytes.end()); }

music::Opened ParseIn(const music::Data& data, music::Folder* folder) {
  Bytes file = *data;
  if (marked(file, "MED", 2, 4)) return parseOld(file, folder);

  auto module = std::make_shared<Module>();
  std::vector<uint8_t> unpacked;
  if (powerpacker::IsPacked(file)) {
    auto result = powerpacker::Unpack(file);
    if (!result) return result.err();
    unpacked = std::move(*result);
    file = unpacked;
    module->Packed = true;
  }
  if (file.size() < kHead || !marked(file, "MMD", '0', '3'))
    return Err("not an OctaMED module: no MMD0 to MMD3 header");
  module->Version = file[3] - '0';
  if (Err err = Reader(file, *module).read()) return err;
  module->describe();
  return music::Opened(module);
}

}  // namespace zerovura::med
