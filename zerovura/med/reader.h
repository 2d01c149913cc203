// What the readers of all MED files share.
#pragma once

#include <map>

#include "base/bytes.h"
#include "zerovura/med/module.h"

namespace zerovura::med {

using Bytes = std::span<const uint8_t>;

inline constexpr base::ErrorValue kEndsEarly{"the MED file ends early"};
inline constexpr int kMostProgram = 128, kMostWaves = 64;  // of a synthetic instrument

// Whether the data begins with these three letters, and then a byte in this range.
inline bool marked(Bytes data, std::string_view letters, uint8_t from, uint8_t to) {
  return data.size() > 3 && base::textof(data).starts_with(letters) && data[3] >= from &&
         data[3] <= to;
}

// Reads any MED or OctaMED file. There may be no folder.
music::Opened ParseIn(const music::Data& data, music::Folder* folder);
// Those before OctaMED: marked MED and a 2, 3 or 4.
music::Opened parseOld(Bytes data, music::Folder* folder);

// A small file can name one part of it thousands of times. So each is read once, and all
// together take no more than a file of this size can mean. What is over stays empty.
class Limits {
 public:
  explicit Limits(size_t size) : cells_(int64_t(size)), commands_(cells_) {
    samples_ = std::max<int64_t>(4 * cells_, 16 << 20);
  }
  // Whether there is room for so many more.
  bool cells(int64_t n) { return take(cells_, n); }
  bool commands(int64_t n) { return take(commands_, n); }
  bool samples(int64_t n) { return take(samples_, n); }
  bool positions(int64_t n) { return take(positions_, n); }

 private:
  static bool take(int64_t& left, int64_t n) {
    if (n > left) return false;
    left -= n;
    return true;
  }
  int64_t cells_, commands_, samples_, positions_ = 1'000'000;
};

// Makes a block, cell by cell.
class BlockWriter {
 public:
  BlockWriter(int64_t tracks, int64_t rows);
  // The next cell. Empty commands are left out.
  void add(Cell cell, std::span<const Command> commands);
  std::shared_ptr<const Block> take();

  Block& block() { return *block_; }

 private:
  std::shared_ptr<Block> block_;
  std::vector<size_t> ends_;  // of each cell's commands
};

Samples samplesOf(Bytes bytes);

// A text that ends at the first zero byte. What is no UTF-8 becomes a question mark.
std::string cString(Bytes bytes);

// Fills an instrument from the file of its name in the folder; false when there is none.
bool loadExternal(int64_t old, Instrument& in, const std::string& name, music::Folder* folder,
                  Limits& limits);
// Fills a synthetic or hybrid instrument from its record, which begins `data`.
void readMSH(Instrument& in, Bytes data, int type, Limits& limits);

}  // namespace zerovura::med
