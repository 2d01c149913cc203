// A channel comes in this order: the windows; a codebook for each band, as runs; a number for each
// band, as differences; single pulses; filters over the spectrum; and the spectrum itself, in codes
// for two or four values.
//
// Most of the time goes into these codes. A table gives the values of a code with every pattern of
// signs that can follow it, so a code costs two look-ups and one store.
//
// A group of short windows is coded band by band, and within a band window by window. The values
// go to their window at once: bands are multiples of four wide, so no code crosses a border.

#include "zoruduzo/aac/channel.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/once.h"
#include "zoruduzo/aac/sbr/sbr.h"
#include "zoruduzo/aac/tables.h"
#include "zoruduzo/internal/codes/codes.h"

namespace zoruduzo::aac {
namespace {

using base::Err;
using base::errorf;
using base::ErrorValue;
using base::HighBitReader;
using codes::HighBitCodes;

// Each of these goes back up to Decoder::Decode(), which returns it before finish() runs, so a
// damaged or unsupported unit gives no samples at all.
constexpr ErrorValue errReserved{
    "the AAC frame has the reserved bit of ics_info set (the file is damaged)"};
constexpr ErrorValue errPrediction{
    "this AAC file uses the Main profile prediction tool, which this reader does not read: "
    "convert it with another program"};
constexpr ErrorValue errLTP{
    "this AAC file uses long-term prediction, which this reader does not read: "
    "convert it with another program"};
constexpr ErrorValue errBands{
    "the AAC frame has more scalefactor bands than its sampling rate has (the file is damaged)"};
constexpr ErrorValue errPulseShort{
    "the AAC frame has pulse data in short windows, which the standard does not allow "
    "(the file is damaged)"};
constexpr ErrorValue errPulseBand{
    "the AAC frame has pulse data past its last scalefactor band (the file is damaged)"};
constexpr ErrorValue errGainControl{
    "this AAC file uses gain control (the SSR profile), which this reader does not read"};
constexpr ErrorValue errCodebook{
    "the AAC frame uses the reserved codebook 12 (the file is damaged)"};
constexpr ErrorValue errSection{
    "the AAC frame has a section past its last scalefactor band (the file is damaged)"};
constexpr ErrorValue errScalefactor{
    "the AAC frame has a scalefactor out of range (the file is damaged)"};
constexpr ErrorValue errScalefactorCode{
    "the AAC frame has a scalefactor code that is not in the table (the file is damaged)"};
constexpr ErrorValue errSpectralCode{
    "the AAC frame has a spectral code that is not in the table (the file is damaged)"};
constexpr ErrorValue errEscape{"the AAC frame has a bad escape sequence (the file is damaged)"};

// ---- Codebooks ----

constexpr int kFirstPairBook = 5, kEscapeBook = 11, kEscape = 16;
// The largest magnitude in each book, by its number. A symbol counts its values in base lav + 1
// where signs are sent apart, and in base 2 * lav + 1 where the book has them itself.
constexpr int hcbLAV[12] = {0, 1, 1, 2, 2, 4, 4, 7, 7, 12, 12, 16};
constexpr bool hcbUnsigned[12] = {0, 0, 0, 1, 1, 0, 0, 1, 1, 1, 1, 1};

template <int Dim>
using Values = std::array<int16_t, Dim>;

// A code of `Dim` values, and a sign for each that is not 0, where the book has none itself.
template <int Dim>
struct Book {
  HighBitCodes codes;               // a symbol has the number of its signs in the last three bits
  std::vector<Values<Dim>> values;  // by the rest of it and the signs, the first one highest

  // A symbol's number is its values as digits in base m, the last one lowest. Book 7 has no signs
  // and values up to 7, so m is 8 and symbol 10 is (1, 2). Its two signs fill entries 40 to 43 of
  // `values` with (1, 2), (1, -2), (-1, 2) and (-1, -2).
  explicit Book(int number) : values(specCodes[number].lengths.size() << Dim) {
    const auto& [lengths, words] = specCodes[number];
    std::vector<uint8_t> lengthOf(lengths.size() << 3);
    std::vector<uint32_t> wordOf(lengthOf.size());
    const int lav = hcbLAV[number], least = hcbUnsigned[number] ? 0 : -lav, m = lav - least + 1;
    for (size_t symbol = 0; symbol < lengths.size(); symbol++) {
      Values<Dim> plain;
      for (int i = Dim - 1, rest = int(symbol); i >= 0; i--, rest /= m)
        plain[i] = int16_t(rest % m + least);
      const size_t signs = hcbUnsigned[number] ? Dim - std::ranges::count(plain, 0) : 0;
      for (size_t pattern = 0; pattern < size_t(1) << signs; pattern++) {
        Values<Dim> signedvalues = plain;
        size_t left = signs;
        // Only values other than 0 use up a bit of the pattern, so `v` has to be tested before
        // `left` goes down.
        for (int16_t& v : signedvalues)
          if (left && v && pattern >> --left & 1) v = int16_t(-v);
        values[(symbol << Dim) + pattern] = signedvalues;
      }
      lengthOf[symbol << 3 | signs] = lengths[symbol];
      wordOf[symbol << 3 | signs] = words[symbol];
    }
    codes = {lengthOf, wordOf};
  }
};

struct Books {
  HighBitCodes sf{sfCodes.lengths, sfCodes.codes};
  std::vector<Book<4>> fours;  // books 1 to 4
  std::vector<Book<2>> pairs;  // books 5 to 11

  Books() {
    for (int i = 1; i < kFirstPairBook; i++) fours.emplace_back(i);
    for (int i = kFirstPairBook; i <= kEscapeBook; i++) pairs.emplace_back(i);
  }
};

// ---- Bands ----

Err readSections(HighBitReader& r, Channel& c) {
  const unsigned width = c.info.isShort() ? 3 : 5, escape = (1u << width) - 1;
  for (int g = 0; g < c.info.numGroups; g++) {
    for (int sfb = 0; sfb < c.info.maxSfb;) {
      const uint32_t book = r.bits(4);
      if (book == 12) return errCodebook;
      int length = 0;
      const int most = c.info.maxSfb - sfb;
      // A piece with all bits set says that another follows: in short windows 7 and 3 make 10
      // bands, and 7 and 0 make 7. The loop also stops once the length is past `most`, so a
      // damaged run of pieces doesn't go on.
      for (uint32_t more = escape; more == escape && length <= most && !r.truncated();) {
        more = r.bits(width);
        length += int(more);
      }
      // A length of 0 would leave `sfb` where it is, and a longer one than `most` would write past
      // the coded bands. What passes gives every coded band of the group exactly one codebook, as
      // the readers below expect.
      if (length == 0 || length > most) return errSection;
      std::fill_n(&c.sfbCb[g][sfb], length, uint8_t(book));
      sfb += length;
    }
  }
  return {};
}

// Scalefactors, intensity positions and noise energies each have a running value, which only codes
// of their own kind change and which goes on from group to group. Bands of book 0 have no code and
// change none. Symbol 60 is a difference of 0: with a gain of 120, symbols 62 and 55 give 122 and
// 117.
Err readScalefactors(HighBitReader& r, Channel& c) {
  const HighBitCodes& codes = base::once<Books>().sf;
  int scalefactor = c.gain, position = 0, noise = c.gain - 90 - 256;
  bool first = true;  // band of noise
  for (int g = 0; g < c.info.numGroups; g++) {
    for (int sfb = 0; sfb < c.info.maxSfb; sfb++) {
      const uint8_t book = c.sfbCb[g][sfb];
      int& sf = c.sf[g][sfb];
      if (book == kZeroBook) {
        sf = 0;
        continue;
      }
      // The channel's first noise band has a plain number of 9 bits in place of a code, and
      // reading it as a code would put the reader out of step. With a gain of 120 the noise starts
      // at -226, so 256 gives 30.
      if (book == kNoiseBook && first) {
        first = false;
        sf = noise += int(r.bits(9));
        continue;
      }
      const int symbol = codes.read(r);
      if (symbol < 0) return errScalefactorCode;
      int& value = book == kNoiseBook ? noise : book >= kIntensityBooks ? position : scalefactor;
      sf = value += symbol - 60;
      if (book < kNoiseBook && (sf < 0 || sf > 255)) return errScalefactor;
    }
  }
  return {};
}

void readTNS(HighBitReader& r, Channel& c) {
  const bool isshort = c.info.isShort();
  for (int w = 0; w < c.info.numWindows; w++) {
    c.nTns[w] = int(r.bits(isshort ? 1 : 2));
    const int res = c.nTns[w] ? int(r.bits(1)) + 3 : 0;
    for (int f = 0; f < c.nTns[w]; f++) {
      TnsFilter& filter = c.tns[w][f];
      filter.length = int(r.bits(isshort ? 4 : 6));
      filter.order = int(r.bits(isshort ? 3 : 5));
      filter.res = res;
      filter.direction = false;
      // Order 0 has neither a direction nor coefficients in the stream. The direction is cleared
      // before this, since the channel may still hold that of an earlier unit.
      if (!filter.order) continue;
      filter.direction = r.bit();
      const unsigned bits = res - r.bits(1);
      for (int i = 0; i < filter.order; i++) {
        const auto v = int8_t(r.sbits(bits));
        // In a long window the order can be up to 31, more than `coef` holds. The coefficients
        // beyond that are still read, to keep the reader in step, and then dropped.
        if (i < std::ssize(filter.coef)) filter.coef[i] = v;
      }
    }
  }
}

// ---- The spectrum ----

// A value of 16 or more that the codebook has no code for; 0 when it is damaged.
int16_t readEscape(HighBitReader& r) {
  // With n ones, n + 4 bits follow, and they count from 2^(n + 4): no ones and then 5 give 21, two
  // ones and then 10 give 74. Eight ones reach 8191 at most, which fits the type. No good value is
  // 0, which leaves 0 free for the error.
  const size_t ones = r.ones(9);
  if (ones > 8 || r.truncated()) return 0;
  const unsigned bits = unsigned(ones) + 4;
  return int16_t((1u << bits) + r.bits(bits));
}

template <int Dim>
Err readBand(HighBitReader& r, const Book<Dim>& book, int16_t* out, int n) {
  for (int i = 0; i < n; i += Dim) {
    const int32_t symbol = book.codes.read(r);
    if (symbol < 0) return errSpectralCode;
    const uint32_t signs = r.bits(symbol & 7);
    std::memcpy(out + i, &book.values[(size_t(symbol) >> 3 << Dim) + signs], Dim * sizeof *out);
  }
  return {};
}

// The escapes of a pair follow its signs directly, so pairs are read one at a time. The sign is
// already in the value: -16 with an escape of 21 becomes -21.
Err readEscapes(HighBitReader& r, const Book<2>& book, int16_t* out, int n) {
  for (int i = 0; i < n; i += 2) {
    if (Err err = readBand(r, book, out + i, 2)) return err;
    for (int16_t* v = out + i; v < out + i + 2; v++) {
      if (std::abs(*v) != kEscape) continue;
      const int16_t large = readEscape(r);
      if (!large) return errEscape;
      *v = int16_t(*v < 0 ? -large : large);
    }
  }
  return {};
}

Err readSpectral(HighBitReader& reader, Channel& c) {
  const Books& all = base::once<Books>();
  HighBitReader r = reader;
  // Bands that are skipped below, and all lines past the coded bands, keep this 0.
  c.quant.fill(0);
  int16_t* group = c.quant.data();
  for (int g = 0; g < c.info.numGroups; g++) {
    for (int sfb = 0; sfb < c.info.maxSfb; sfb++) {
      const uint8_t book = c.sfbCb[g][sfb];
      if (book == kZeroBook || book > kEscapeBook) continue;
      const int start = c.info.swb[sfb], width = c.info.swb[sfb + 1] - start;
      for (int w = 0; w < c.info.groupLen[g]; w++) {
        // Windows of a group lie 128 values apart, and `start` counts within one window. If a
        // group of three begins with window 2, `group` is at 256 and its last window at 512.
        int16_t* out = group + 128 * w + start;
        const Err err = book < kFirstPairBook ? readBand(r, all.fours[book - 1], out, width)
                        : book < kEscapeBook
                            ? readBand(r, all.pairs[book - kFirstPairBook], out, width)
                            : readEscapes(r, all.pairs.back(), out, width);
        if (err) return err;
      }
      if (r.truncated()) return errBits;
    }
    group += 128 * c.info.groupLen[g];
  }
  reader = r;
  return {};
}

}  // namespace

// ---- A channel ----

Err readICSInfo(HighBitReader& r, const Config& cfg, IcsInfo& info) {
  info = {};
  if (r.bit()) return errReserved;
  info.windowSequence = WindowSequence(r.bits(2));
  info.windowShape = uint8_t(r.bits(1));
  if (info.isShort()) {
    info.maxSfb = int(r.bits(4));
    info.numWindows = 8;
    info.swb = swbShortOffsets[cfg.srIndex];
    for (int w = 1; w < 8; w++) {
      // A 1 joins the window to the group before, a 0 begins a new one: 1101110 gives groups of 3,
      // 4 and 1. The lengths add up to 8, which keeps readSpectral() within its 1024 values.
      if (!r.bit()) info.numGroups++;
      info.groupLen[info.numGroups - 1]++;
    }
  } else {
    info.maxSfb = int(r.bits(6));
    info.swb = swbLongOffsets[cfg.srIndex];
    if (r.bit()) return cfg.objectType == 1 ? errPrediction : errLTP;
  }
  if (info.swb.empty())
    return errorf(
        "the AAC file has sampling frequency index {}, which has no scalefactor band table",
        cfg.srIndex);
  info.numSwb = int(info.swb.size()) - 1;
  // A long window can claim up to 63 bands. Without this check the readers would index `swb` and
  // the arrays of bands past their ends.
  if (info.maxSfb > info.numSwb) return errBands;
  return {};
}

// No part tells its length, so each has to be read in full and in this order; a bit too many or
// too few spoils all that follows. `info` gives the number of bands, and the codebooks decide
// which bands have a scalefactor and a spectrum. Where `info` is null, the channel brings its own.
Err readChannel(HighBitReader& r, Channel& c, const Config& cfg, const IcsInfo* info) {
  c.dq = false;
  c.gain = int(r.bits(8));
  if (info)
    c.info = *info;
  else if (Err err = readICSInfo(r, cfg, c.info))
    return err;
  if (Err err = readSections(r, c)) return err;
  if (Err err = readScalefactors(r, c)) return err;

  c.pulse.n = 0;
  if (r.bit()) {
    if (c.info.isShort()) return errPulseShort;
    c.pulse.n = int(r.bits(2)) + 1;
    c.pulse.start = int(r.bits(6));
    for (int i = 0; i < c.pulse.n; i++) {
      c.pulse.off[i] = uint8_t(r.bits(5));
      c.pulse.amp[i] = uint8_t(r.bits(4));
    }
    if (c.pulse.start >= c.info.numSwb) return errPulseBand;
  }
  c.hasTNS = r.bit();
  if (c.hasTNS) readTNS(r, c);
  if (r.bit()) return errGainControl;
  if (Err err = readSpectral(r, c)) return err;
  return r.truncated() ? Err(errBits) : Err();
}

}  // namespace zoruduzo::aac
