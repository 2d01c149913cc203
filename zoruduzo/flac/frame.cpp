// A frame holds some thousand samples of each channel. A channel's subframe is a predictor,
// either one of five fixed ones or up to 32 coefficients of its own, and the residual: what
// the prediction misses, in Rice codes. A Rice code is a number's high part in unary and its
// low bits as they are. One look at the next 32 bits gives nearly every code whole.
//
// Stereo may come as one channel and the difference, or as middle and difference. The
// difference needs a bit more than the samples: for those of 32 bits it is the only thing
// here that does not fit into 32 bits. All else wraps around in 32, so that damage stays
// harmless, and sums of products are as wide as their factors ask for.

#include "zoruduzo/flac/frame.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/numbers.h"

namespace zoruduzo::flac {
namespace {

using base::HighBitReader;

// ---- Checksums ----

constexpr auto crc8Table = [] {
  std::array<uint8_t, 256> table = {};
  for (int i = 0; i < 256; i++) {
    int crc = i;
    for (int bit = 0; bit < 8; bit++) crc = crc << 1 ^ (crc & 0x80 ? 0x107 : 0);
    table[i] = uint8_t(crc);
  }
  return table;
}();

// Entry [n][i] is the checksum of the byte i with n zeros behind it, for eight bytes at once.
constexpr auto crc16Table = [] {
  std::array<std::array<uint16_t, 256>, 8> table = {};
  for (int i = 0; i < 256; i++) {
    int crc = i << 8;
    for (int bit = 0; bit < 8; bit++) crc = crc << 1 ^ (crc & 0x8000 ? 0x18005 : 0);
    table[0][i] = uint16_t(crc);
  }
  for (int n = 1; n < 8; n++)
    for (int i = 0; i < 256; i++) {
      const uint16_t crc = table[n - 1][i];
      table[n][i] = uint16_t(crc << 8 ^ table[0][crc >> 8]);
    }
  return table;
}();

// ---- Subframes ----

constexpr size_t kMostZeros = 1 << 28;  // in one code

template <class Sample>
Err readResidual(HighBitReader& reader, std::span<Sample> out, size_t order) {
  const unsigned method = reader.bits(2), partorder = reader.bits(4);
  if (method > 1) return Err("a FLAC subframe has a reserved residual coding");
  const size_t part = out.size() >> partorder;
  if (part << partorder != out.size() || part < order) return errCorrupt;

  const unsigned width = method == 0 ? 4 : 5, escape = (1 << width) - 1;
  HighBitReader r = reader;  // a copy of its own stays in registers
  Sample* to = out.data() + order;
  for (size_t p = 1; p <= size_t{1} << partorder; p++) {
    Sample* const end = out.data() + p * part;
    const unsigned k = r.bits(width);
    if (k == escape) {
      const unsigned bits = r.bits(5);
      while (to < end) *to++ = Sample(r.sbits(bits));
    }
    for (; to < end; to++) {
      const uint64_t word = r.ahead();
      const auto zeros = unsigned(std::countl_zero(word));
      uint64_t folded;
      if (zeros + 1 + k <= 32) [[likely]] {
        folded = (word >> (63 - zeros - k)) + (uint64_t(zeros) << k) - (uint64_t(1) << k);
        r.drop(zeros + 1 + k);
      } else {
        const size_t high = r.zeros(kMostZeros + 1);
        if (high > kMostZeros) return errCorrupt;
        folded = uint64_t(high) << k | r.bits(k);
      }
      *to = Sample(folded >> 1 ^ -(folded & 1));
    }
    if (r.truncated()) break;
  }
  reader = r;
  return {};
}

// The fixed predictors continue a constant, a line, a parabola and so on. They have no
// rounding, so they are right in arithmetic that wraps around.
template <class Sample>
void fixedPredict(std::span<Sample> out, size_t order) {
  using U = std::make_unsigned_t<Sample>;
  auto* s = reinterpret_cast<U*>(out.data());
  const size_t n = out.size();
  switch (order) {
    case 1:
      for (size_t i = 1; i < n; i++) s[i] += s[i - 1];
      break;
    case 2:
      for (size_t i = 2; i < n; i++) s[i] += 2 * s[i - 1] - s[i - 2];
      break;
    case 3:
      for (size_t i = 3; i < n; i++) s[i] += 3 * (s[i - 1] - s[i - 2]) + s[i - 3];
      break;
    case 4:
      for (size_t i = 4; i < n; i++) s[i] += 4 * (s[i - 1] + s[i - 3]) - 6 * s[i - 2] - s[i - 4];
      break;
  }
}

// With the order known to the compiler, the coefficients stay in registers. The newest
// sample comes last into the sum: the others need not wait for it.
template <class Sum, class Sample, size_t... J>
void restore(std::span<Sample> out, const int32_t* coef, int shift, std::index_sequence<J...>) {
  using U = std::make_unsigned_t<Sum>;
  constexpr size_t order = sizeof...(J) + 1;
  const U c[order] = {U(Sum(coef[J]))..., U(Sum(coef[order - 1]))};
  Sample* s = out.data();
  U last = U(Sum(s[order - 1]));
  for (size_t i = order; i < out.size(); i++) {
    U sum = 0;
    ((sum += c[J + 1] * U(Sum(s[i - J - 2]))), ...);
    sum += c[0] * last;
    s[i] = Sample(std::make_unsigned_t<Sample>(s[i]) + U(Sum(sum) >> shift));
    last = U(Sum(s[i]));
  }
}

template <class Sum, class Sample>
void restoreAny(std::span<Sample> out, std::span<const int32_t> coef, int shift) {
  using U = std::make_unsigned_t<Sum>;
  for (size_t i = coef.size(); i < out.size(); i++) {
    U sum = 0;
    for (size_t j = 0; j < coef.size(); j++) sum += U(Sum(coef[j])) * U(Sum(out[i - j - 1]));
    out[i] = Sample(std::make_unsigned_t<Sample>(out[i]) + U(Sum(sum) >> shift));
  }
}

template <class Sum>
void restoreSum(std::span<int32_t> out, std::span<const int32_t> coef, int shift) {
  using Restore = void (*)(std::span<int32_t>, const int32_t*, int);
  constexpr size_t kMost = 12;  // more are rare
  constexpr auto table = []<size_t... N>(std::index_sequence<N...>) {
    return std::array<Restore, kMost>{[](std::span<int32_t> out, const int32_t* coef, int shift) {
      restore<Sum>(out, coef, shift, std::make_index_sequence<N>());
    }...};
  };
  static constexpr auto restores = table(std::make_index_sequence<kMost>());
  if (coef.size() <= kMost) return restores[coef.size() - 1](out, coef.data(), shift);
  restoreAny<Sum>(out, coef, shift);
}

template <class Sample>
Err readLPC(HighBitReader& r, std::span<Sample> out, size_t order, unsigned width) {
  const unsigned precision = r.bits(4) + 1;
  if (precision == 16) return errCorrupt;
  const auto shift = int(r.sbits(5));
  if (shift < 0) return Err("a FLAC subframe has a negative prediction shift");
  std::array<int32_t, 32> values;
  const auto coef = std::span(values).first(order);
  for (int32_t& c : coef) c = int32_t(r.sbits(precision));
  if (Err err = readResidual(r, out, order)) return err;

  if constexpr (sizeof(Sample) == 8)
    restoreAny<int64_t>(out, coef, shift);
  else
    restoreLPC(out, coef, shift, width);
  return {};
}

template <class Sample>
Err readSubframe(HighBitReader& r, std::span<Sample> out, unsigned bps) {
  if (r.bit()) return errCorrupt;
  const unsigned type = r.bits(6);
  const size_t wasted = r.bit() ? r.zeros(kMostZeros + 1) + 1 : 0;
  if (wasted >= bps) return errCorrupt;
  const auto width = unsigned(bps - wasted);

  const bool fixed = type >= 8 && type <= 12, lpc = type >= 32;
  if (type == 0) {
    std::ranges::fill(out, Sample(r.sbits(width)));
  } else if (type == 1) {
    for (Sample& s : out) s = Sample(r.sbits(width));
  } else if (fixed || lpc) {
    const size_t order = fixed ? type - 8 : type - 31;
    if (out.size() < order) return errCorrupt;
    for (Sample& s : out.first(order)) s = Sample(r.sbits(width));
    if (Err err = lpc ? readLPC(r, out, order, width) : readResidual(r, out, order)) return err;
    if (fixed) fixedPredict(out, order);
  } else {
    return Err("a FLAC subframe has a reserved type");
  }
  if (wasted)
    for (Sample& s : out) s = base::shl(s, unsigned(wasted));
  return {};
}

// Left and right from what a frame with a side channel has in their places.
template <class Side>
void decorrelate(int assign, std::span<uint32_t> first, std::span<uint32_t> second,
                 std::span<const Side> side) {
  for (size_t i = 0; i < side.size(); i++) {
    const auto s = uint32_t(side[i]);
    if (assign == leftSide) {
      second[i] = first[i] - s;
    } else if (assign == sideRight) {
      first[i] = s + second[i];
    } else {
      second[i] = first[i] - uint32_t(side[i] >> 1);
      first[i] = second[i] + s;
    }
  }
}

std::span<uint32_t> wrapping(std::vector<int32_t>& samples) {
  return {reinterpret_cast<uint32_t*>(samples.data()), samples.size()};
}

}  // namespace

uint8_t crc8(std::span<const uint8_t> bytes) {
  uint8_t crc = 0;
  for (uint8_t b : bytes) crc = crc8Table[crc ^ b];
  return crc;
}

uint16_t crc16(std::span<const uint8_t> bytes) {
  uint16_t crc = 0;
  for (; bytes.size() >= 8; bytes = bytes.subspan(8)) {
    uint16_t next = crc16Table[7][bytes[0] ^ crc >> 8] ^ crc16Table[6][bytes[1] ^ (crc & 0xFF)];
    for (int i = 2; i < 8; i++) next ^= crc16Table[7 - i][bytes[i]];
    crc = next;
  }
  for (uint8_t b : bytes) crc = uint16_t(crc << 8 ^ crc16Table[0][crc >> 8 ^ b]);
  return crc;
}

std::optional<FrameHeader> parseHeader(std::span<const uint8_t> b, const StreamInfo& si) {
  if (b.size() < 6 || b[0] != 0xFF || (b[1] & 0xFE) != 0xF8) return {};
  const int blockcode = b[2] >> 4, ratecode = b[2] & 15, assign = b[3] >> 4;
  const int bitscode = b[3] >> 1 & 7;
  if (b[3] & 1 || ratecode == 15 || blockcode == 0 || assign > midSide || bitscode == 3) return {};

  FrameHeader h{.variable = bool(b[1] & 1), .assign = assign};
  h.channels = assign < leftSide ? assign + 1 : 2;
  h.bps = bitscode ? kBits[bitscode] : si.bps;

  // The number: the first byte has as many 1 bits as there are bytes, or none for one.
  base::ByteReader r(b.subspan(4));
  const uint8_t first = r.u8();
  const int ones = std::countl_one(first);
  if (ones == 1 || ones == 8) return {};
  h.number = first & 0x7F >> ones;
  for (int i = 1; i < ones; i++) {
    const uint8_t next = r.u8();
    if (next >> 6 != 2) return {};
    h.number = h.number << 6 | (next & 0x3F);
  }

  h.blockSize = blockcode == 1   ? 192
                : blockcode <= 5 ? 576 << (blockcode - 2)
                : blockcode == 6 ? r.u8() + 1
                : blockcode == 7 ? r.be<uint16_t>() + 1
                                 : 256 << (blockcode - 8);
  h.rate = ratecode == 0    ? si.rate
           : ratecode < 12  ? kRates[ratecode]
           : ratecode == 12 ? r.u8() * 1000
           : ratecode == 13 ? r.be<uint16_t>()
                            : r.be<uint16_t>() * 10;
  const size_t before = 4 + r.position();
  const uint8_t crc = r.u8();
  if (r.truncated() || crc != crc8(b.first(before))) return {};
  h.length = int64_t(before) + 1;
  return h;
}

void restoreLPC(std::span<int32_t> out, std::span<const int32_t> coef, int shift, unsigned width) {
  int64_t most = 0;  // that the sum can be
  for (int32_t c : coef) most += int64_t(std::abs(c)) << (width - 1);
  if (most <= INT32_MAX)
    restoreSum<int32_t>(out, coef, shift);
  else
    restoreSum<int64_t>(out, coef, shift);
}

Err FrameDecoder::Decode(const FrameHeader& h, std::span<const uint8_t> bytes) {
  HighBitReader r(bytes);
  r.skip(h.length * 8);
  const int sidechannel = h.assign < leftSide ? -1 : h.assign == sideRight ? 0 : 1;
  const bool wide = sidechannel >= 0 && h.bps == 32;
  samples = 0;
  for (int c = 0; c < h.channels; c++) {
    pcm[c].resize(h.blockSize);
    samples += h.blockSize;
    Err err;
    if (c == sidechannel && wide) {
      wide_.resize(h.blockSize);
      err = readSubframe<int64_t>(r, wide_, 33);
    } else {
      err = readSubframe<int32_t>(r, pcm[c], unsigned(h.bps + (c == sidechannel)));
    }
    length = int64_t(r.position() / 8);
    if (r.truncated()) return format::ErrUnexpectedEOF;
    if (err) return err;
  }

  r.align();
  const size_t end = r.position() / 8;
  const auto crc = uint16_t(r.bits(16));
  if (r.truncated()) return format::ErrUnexpectedEOF;
  length = int64_t(end) + 2;
  if (crc != crc16(bytes.first(end))) return Err("a FLAC frame fails its CRC");

  if (wide)
    decorrelate<int64_t>(h.assign, wrapping(pcm[0]), wrapping(pcm[1]), wide_);
  else if (sidechannel >= 0)
    decorrelate<int32_t>(h.assign, wrapping(pcm[0]), wrapping(pcm[1]), pcm[sidechannel]);
  return {};
}

void addMD5(MD5& md5, std::span<const std::vector<int32_t>> channels, int64_t bps, int64_t n,
            std::vector<uint8_t>& scratch) {
  const int64_t width = (bps + 7) / 8, stride = width * std::ssize(channels);
  scratch.resize(n * stride + 4);  // each sample is written with four bytes
  if (width == 2 && channels.size() == 2) {
    const int32_t *left = channels[0].data(), *right = channels[1].data();
    for (int64_t i = 0; i < n; i++)
      base::putle<uint32_t>(&scratch[i * 4], uint32_t(left[i] & 0xFFFF) | uint32_t(right[i]) << 16);
  } else {
    uint8_t* to = scratch.data();
    for (int64_t i = 0; i < n; i++)
      for (auto& channel : channels) {
        base::putle<uint32_t>(to, uint32_t(channel[i]));
        to += width;
      }
  }
  md5.add(std::span(scratch).first(n * stride));
}

}  // namespace zoruduzo::flac
