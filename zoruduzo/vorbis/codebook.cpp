// A codebook is a list of code lengths, from which the codes follow, and maybe a vector for
// each entry. The vectors either stand there one by one, or all are made from a few values:
// then each digit of the entry's number picks one.
//
// Lengths can be told in runs, so a tiny header may claim millions of entries. `Room` ends
// that before they are made.

#include "zoruduzo/vorbis/codebook.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>

namespace zoruduzo::vorbis {
namespace {

using base::Err;
using base::errorf;

constexpr uint32_t kSync = 0x564342;  // "BCV"
constexpr uint64_t kMostStored = 1 << 24;
constexpr int kLeastEntries = 256;  // that a book counts for: its table has some kilobytes

Err tooBig() {
  return Err("the Vorbis setup header has a codebook that is too big: the file is damaged");
}

// Of each entry; 0 for one that is not used.
base::Result<std::vector<uint8_t>> readLengths(BitReader& r, int entries, Room& room) {
  const bool ordered = r.bit();
  if (!ordered && r.left() < entries) return errTruncatedHeader;
  if ((room.entries -= std::max(entries, kLeastEntries)) < 0) return tooBig();

  std::vector<uint8_t> lengths(entries);
  if (!ordered) {
    const bool sparse = r.bit();
    for (uint8_t& length : lengths)
      if (!sparse || r.bit()) length = uint8_t(r.bits(5) + 1);
    return lengths;
  }
  unsigned length = r.bits(5) + 1;
  for (int done = 0; done < entries; length++) {
    const auto count = int64_t(r.bits(std::bit_width(unsigned(entries - done))));
    if (r.truncated()) return errTruncatedHeader;
    if (count > entries - done || length > 32)
      return Err(
          "the Vorbis setup header has a codebook with more entries than it declares: the file is "
          "damaged");
    std::fill_n(lengths.begin() + done, count, uint8_t(length));
    done += int(count);
  }
  return lengths;
}

base::Result<codes::LowBitCodes> makeCodes(const std::vector<uint8_t>& lengths) {
  std::optional<size_t> single;
  size_t used = 0;
  for (size_t i = 0; i < lengths.size(); i++)
    if (lengths[i] && ++used == 1) single = i;
  if (used == 0) return codes::LowBitCodes();
  if (used == 1) {
    if (lengths[*single] != 1)
      return Err(
          "the Vorbis setup header has a codebook of one entry whose code is not one bit: the file "
          "is damaged");
    return codes::LowBitCodes::single(uint32_t(*single));
  }
  const auto codes = codes::assign(lengths);
  if (!codes)
    return Err(
        "the Vorbis setup header has a codebook with too many short codewords (an overspecified "
        "Huffman tree): the file is damaged");
  return codes::LowBitCodes(lengths, *codes);
}

Err readVectors(BitReader& r, Codebook& book, Room& room) {
  const double minimum = float32Unpack(r.bits(32)), delta = float32Unpack(r.bits(32));
  const unsigned width = r.bits(4) + 1;
  const bool sequence = r.bit();
  const uint64_t values = uint64_t(book.entries) * book.dim;
  const uint64_t n = book.lookupType == 1 ? lookup1Values(book.entries, book.dim) : values;
  if (n > kMostStored)
    return Err(
        "the Vorbis setup header has a codebook with a lookup table that is too big: the file is "
        "damaged");
  if (r.truncated() || r.left() < int64_t(n * width)) return errTruncatedHeader;
  if (values > uint64_t(room.values)) return tooBig();
  room.values -= int64_t(values);

  auto next = [&] { return r.bits(width) * delta + minimum; };
  std::vector<double> shared(book.lookupType == 1 ? n : 0);
  for (double& value : shared) value = next();
  book.vectors.resize(values);
  float* out = book.vectors.data();
  for (int e = 0; e < book.entries; e++) {
    double last = 0;
    for (uint64_t i = 0, digits = e; i < uint64_t(book.dim); i++, digits /= n) {
      const double value = (shared.empty() ? next() : shared[digits % n]) + last;
      *out++ = float(value);
      if (sequence) last = value;
    }
  }
  return {};
}

}  // namespace

double float32Unpack(uint32_t x) {
  const double v = std::ldexp(x & 0x1FFFFF, int(x >> 21 & 0x3FF) - 788);
  return x >> 31 ? -v : v;
}

int lookup1Values(int entries, int dim) {
  // The root may come out a little too small or too large.
  auto fits = [&](int64_t r) {
    int64_t power = 1;
    for (int i = 0; i < dim && power <= entries && r > 1; i++) power *= r;
    return power <= entries;
  };
  int r = std::max(int(std::pow(entries, 1.0 / dim)) - 1, 0);
  while (r < entries && fits(r + 1)) r++;
  return r;
}

base::Result<Codebook> readCodebook(BitReader& r, Room& room) {
  if (r.bits(24) != kSync)
    return Err(
        "the Vorbis setup header has a codebook with no sync pattern (BCV): the file is damaged");
  Codebook book;
  book.dim = int(r.bits(16));
  book.entries = int(r.bits(24));
  if (r.truncated()) return errTruncatedHeader;
  if (book.dim == 0)
    return Err("the Vorbis setup header has a codebook of no dimensions: the file is damaged");

  auto lengths = readLengths(r, book.entries, room);
  if (!lengths) return lengths.err();
  if (r.truncated()) return errTruncatedHeader;
  auto codes = makeCodes(*lengths);
  if (!codes) return codes.err();
  book.codes = std::move(*codes);

  book.lookupType = int(r.bits(4));
  if (book.lookupType > 2)
    return errorf(
        "the Vorbis setup header has a codebook lookup type {}, which Vorbis I does not have: the "
        "file is damaged",
        book.lookupType);
  if (book.lookupType)
    if (Err err = readVectors(r, book, room)) return err;
  if (r.truncated()) return errTruncatedHeader;
  return book;
}

}  // namespace zoruduzo::vorbis
