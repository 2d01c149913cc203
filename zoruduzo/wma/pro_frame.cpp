// A frame first tells how each channel is cut into subframes. They come in the order of their
// beginnings, and channels with the same subframe together. Scale factors serve all later
// subframes of the frame, stretched to their size, and so does a change of them.
//
// Lines come in two stages: the low ones in vectors of four, up to a place that is told or until
// too many zeros follow each other, and the rest as runs of zeros and a level.
//
// Escapes can drive a quantiser to any loudness. Samples that are not finite would stay in all
// that follows, so a scale that is far beyond any sound is damage.
//
// Bands begin and end at multiples of 4.

#include <algorithm>
#include <cmath>

#include "base/vectors.h"
#include "zoruduzo/wma/pro.h"
#include "zoruduzo/wma/pro_tables.h"

namespace zoruduzo::wma {
namespace {

constexpr int kPairs = 126, kSingles = 136;  // escapes
constexpr float kLoudest = 1e20f;            // with it, a sum of the greatest lines is still finite

using base::Floats, base::four;

// Four magnitudes, and which of them are not 0: a bit each, the first one highest.
struct Magnitudes {
  Floats levels;
  uint32_t which;

  explicit Magnitudes(const std::array<uint32_t, 4>& v)
      : levels{float(v[0]), float(v[1]), float(v[2]), float(v[3])},
        which((v[0] > 0) << 3 | (v[1] > 0) << 2 | (v[2] > 0) << 1 | (v[3] > 0)) {}
};

// By that: how many there are, and the zeros among them.
struct Shape {
  uint8_t count = 0;
  uint8_t first = 0;   // zeros before the first of the others
  uint8_t inside = 0;  // the most in a row behind it
  uint8_t last = 0;    // at the end
};
constexpr auto kShapes = [] {
  std::array<Shape, 16> shapes;
  for (int which = 0; which < 16; which++) {
    Shape& s = shapes[which];
    for (int i = 3; i >= 0; i--) {
      const bool zero = !(which >> i & 1);
      s.count += !zero;
      s.last = zero ? uint8_t(s.last + 1) : 0;
      if (s.count == 0) s.first++;
      if (s.count > 0) s.inside = std::max(s.inside, s.last);
    }
  }
  return shapes;
}();

// By which of four levels are not 0 and the bits of their signs.
constexpr auto kSigns = [] {
  std::array<std::array<std::array<float, 4>, 16>, 16> signs{};
  for (int which = 0; which < 16; which++)
    for (int bits = 0; bits < 16; bits++)
      for (int i = 3, left = bits; i >= 0; i--) {
        signs[which][bits][i] = left & 1 ? 1 : -1;
        if (which >> (3 - i) & 1) left >>= 1;
      }
  return signs;
}();

// The value behind an escape.
uint32_t largeVal(base::HighBitReader& br) {
  const size_t width = br.ones(3);
  return br.bits(std::array{8, 16, 24, 31}[width]);
}

float withSign(base::HighBitReader& br, uint32_t level) {
  static constexpr float signs[] = {-1, 1};  // a branch would be wrong half the time
  return float(level) * signs[br.bit()];
}

// Gives whether more than `most` zeros follow each other.
bool place(const Magnitudes& v, uint32_t signs, float* lines, int& zeros, int most) {
  four(lines) = v.levels * four(kSigns[v.which][signs].data());
  const Shape& shape = kShapes[v.which];
  const bool over = (zeros + shape.first > most) | (shape.inside > most);
  zeros = shape.last + (v.which ? 0 : zeros);
  return over;
}

}  // namespace

Err ProFrame::read(Reader& br) {
  if (Err err = tiling(br)) return err;
  if (s_.nc >= 2 && br.bit() && br.bit()) br.skip(size_t(s_.nc * s_.nc * 4));
  if (s_.drc) br.skip(8);

  const int width = std::bit_width(unsigned(s_.N));  // numbers up to 2N
  if (br.bit()) {
    if (br.bit()) br.skip(size_t(width));  // samples to cut from the beginning
    if (br.bit()) endCount = int(br.bits(width));
  }
  for (int c = 0; c < s_.nc; c++) {
    while (ch_[c].decoded < s_.N) {
      if (Err err = subframe(br)) return err;
      if (br.truncated()) return errDamaged;
    }
  }
  return {};
}

// ---- Subframes ----

Err ProFrame::tiling(Reader& br) {
  const bool fixed = s_.maxSub < 2 || br.bit();
  std::array<int, 2> filled{};
  int least = 0, count = s_.nc;  // channels that are filled up to the least place
  while (least < s_.N) {
    std::array<bool, 2> joins{};
    for (int c = 0; c < s_.nc; c++)
      joins[c] =
          filled[c] == least && (fixed || count == 1 || least == s_.N - s_.minSub || br.bit());
    if (!joins[0] && !joins[1]) return errDamaged;

    const int len = subframeLength(br, least);
    if (len == 0 || br.truncated()) return errDamaged;
    least += len;
    for (int c = 0; c < s_.nc; c++) {
      Channel& ch = ch_[c];
      if (joins[c]) {
        if (ch.count == ch.subs.size() || filled[c] + len > s_.N) return errDamaged;
        ch.subs[ch.count++] = {filled[c], len};
        filled[c] += len;
      } else if (filled[c] < least) {
        count = 1;
        least = filled[c];
      } else if (filled[c] == least) {
        count++;
      }
    }
  }
  return {};
}

// 0 where the data is damaged.
int ProFrame::subframeLength(Reader& br, int offset) const {
  if (offset == s_.N - s_.minSub) return s_.minSub;
  int shift = 0;
  if (!s_.maxLenBit) {
    shift = int(br.bits(s_.subLenBits));
  } else if (br.bit()) {
    shift = int(br.bits(s_.subLenBits - 1)) + 1;
  }
  const int len = s_.N >> shift;
  return len >= s_.minSub ? len : 0;
}

// The first channel that has got least far, and the others with the same subframe.
ProFrame::Group ProFrame::nextGroup() const {
  Group group{.off = s_.N};
  for (int c = 0; c < s_.nc; c++) {
    const Channel& ch = ch_[c];
    if (ch.decoded >= group.off) continue;
    group.off = ch.decoded;
    group.M = ch.subs[ch.cur].len;
  }
  for (int c = 0; c < s_.nc; c++) {
    const Channel& ch = ch_[c];
    if (ch.decoded == group.off && ch.subs[ch.cur].len == group.M)
      group.channels[group.count++] = c;
  }
  group.size = s_.sizeOf(group.M);
  return group;
}

Err ProFrame::subframe(Reader& br) {
  const Group group = nextGroup();
  const int nb = s_.sizes[group.size].bands();

  if (br.bit()) {  // fill
    size_t fill = br.bits(2);
    if (fill == 0) {
      const unsigned width = br.bits(4);
      fill = br.bits(width) + 1;
    }
    br.skip(fill);
  }
  if (br.bit()) return errDamaged;

  bool pair = false;         // of sum and difference
  uint32_t transformed = 0;  // the bands where they are
  if (s_.nc >= 2) {
    if (br.bit()) return errProTransform;
    if (group.count == 2) {
      pair = !br.bit();
      if (!pair && br.bit()) return errProTransform;
      if (pair) transformed = br.bit() ? ~0u : br.bits(nb) << (32 - nb);
    }
  }

  bool any = false;
  for (int c : group.all()) {
    ch_[c].transmit = br.bit();
    ch_[c].numVec = group.M;
    ch_[c].numVecSent = false;
    any |= ch_[c].transmit;
  }
  if (any) {
    if (br.bit()) {
      const int width = std::bit_width(unsigned((group.M + 3) / 4));
      for (int c : group.all()) {
        ch_[c].numVec = int(br.bits(width)) * 4;
        ch_[c].numVecSent = true;
      }
    }
    quantisers(br, group);
    for (int c : group.all())
      if (!scaleFactors(br, ch_[c], group.size)) return errDamaged;
  }

  for (int c : group.all()) {
    const std::span lines = linesOf(c, group);
    if (lines_) std::ranges::fill(lines, 0.f);
    if (ch_[c].transmit && !coefficients(br, ch_[c], lines)) return errDamaged;
  }
  if (pair && lines_) inverseTransform(group, transformed);
  for (int c : group.all()) {
    if (any && !scale(ch_[c], group.size, linesOf(c, group))) return errDamaged;
    ch_[c].decoded += group.M;
    ch_[c].cur++;
  }
  return {};
}

void ProFrame::inverseTransform(const Group& group, uint32_t bands) {
  const std::vector<int>& edges = s_.sizes[group.size].bandOffs;
  float *const a = linesOf(0, group).data(), *const b = linesOf(1, group).data();
  constexpr float kAlone = 181.f / 128;
  for (size_t band = 0; band + 1 < edges.size(); band++, bands <<= 1) {
    const int first = edges[band], end = edges[band + 1];
    for (int i = first; i < end; i += 4) {
      const Floats sum = four(a + i), difference = four(b + i);
      four(a + i) = bands >> 31 ? sum - difference : sum * kAlone;
      four(b + i) = bands >> 31 ? sum + difference : difference * kAlone;
    }
  }
}

// ---- Scales ----

void ProFrame::quantisers(Reader& br, const Group& group) {
  const int step = int(br.sbits(6));
  int quant = (s_.bits * 90 >> 4) + step;
  if (step == -32 || step == 31) {
    int more = 0;
    while (br.left() > 5 && more < 1 << 24) {  // no frame has room for so much
      const int part = int(br.bits(5));
      more += part;
      if (part != 31) break;
    }
    quant += step > 0 ? more : -more;
  }
  for (int c : group.all()) ch_[c].quant = quant;
  if (group.count == 1) return;
  const unsigned width = br.bits(3);
  for (int c : group.all())
    if (br.bit()) ch_[c].quant += int(br.bits(width)) + 1;
}

bool ProFrame::scaleFactors(Reader& br, Channel& ch, int size) const {
  const int nb = s_.sizes[size].bands();
  Scales sf{};
  bool keep = true;
  if (ch.haveSF) {
    const std::vector<int>&edges = s_.sizes[size].bandOffs, &old = s_.sizes[ch.sfSize].bandOffs;
    size_t j = 0;
    for (int i = 0; i < nb; i++) {
      const int middle = ((edges[i] + edges[i + 1] - 1) << size) >> 1;
      while (j + 2 < old.size() && (old[j + 1] << ch.sfSize) < middle) j++;
      sf[i] = ch.sf[ch.sfIdx][j];
    }
    keep = br.bit();
    if (keep && !refine(br, sf, nb)) return false;
  } else {
    if (ch.cur > 0 && !br.bit()) {
      ch.curSF = sf;
      ch.maxSF = 0;
      return true;
    }
    ch.sfStep = int(br.bits(2)) + 1;
    int value = 45 / ch.sfStep;
    for (int i = 0; i < nb; i++) {
      const int symbol = s_.scaleT.read(br);
      if (symbol < 0) return false;
      sf[i] = value += symbol - 60;
    }
  }
  if (keep) {
    ch.sfIdx ^= 1;
    ch.sf[ch.sfIdx] = sf;
    ch.sfSize = size;
  }
  ch.curSF = sf;
  ch.haveSF = true;
  ch.maxSF = *std::max_element(sf.begin(), sf.begin() + nb);
  return true;
}

bool ProFrame::refine(Reader& br, Scales& sf, int bands) const {
  for (int i = 0; i < bands; i++) {
    const int symbol = s_.scaleRLT.read(br);
    if (symbol < 0) return false;
    if (symbol == 1) break;
    int run = proScaleRl.runs[symbol], level = proScaleRl.levels[symbol];
    if (symbol == 0) {
      level = int(br.bits(8));
      run = int(br.bits(5));
    }
    i += run;
    if (i >= bands) return false;
    sf[i] += br.bit() ? level : -level;
  }
  return true;
}

bool ProFrame::scale(const Channel& ch, int size, std::span<float> lines) const {
  const std::vector<int>& edges = s_.sizes[size].bandOffs;
  // Samples are upside down.
  const double unit = -2 / (double(lines.size()) * std::ldexp(1, s_.bits - 1));
  for (size_t band = 0; band + 1 < edges.size(); band++) {
    const int dB = ch.quant - (ch.maxSF - ch.curSF[band]) * ch.sfStep;
    const bool usual = dB >= 0 && dB < std::ssize(s_.powers);
    const auto factor = float((usual ? s_.powers[dB] : std::pow(10, dB / 20.)) * unit);
    if (!(std::abs(factor) <= kLoudest)) return false;
    for (int i = edges[band]; lines_ && i < edges[band + 1]; i += 4) four(&lines[i]) *= factor;
  }
  return true;
}

// ---- Lines ----

bool ProFrame::coefficients(Reader& reader, const Channel& ch, std::span<float> lines) const {
  Reader br = reader;
  const int t = br.bit();
  size_t pos = 0;
  if (!vectors(br, ch, lines, pos)) return false;

  const codes::HighBitCodes& tree = s_.coefT[t];
  const ProRunTable& table = proCoef[t];
  for (; pos < lines.size(); pos++) {
    const int symbol = tree.read(br);
    if (symbol < 0) return false;
    if (symbol == 1) break;
    uint32_t level = table.levels[symbol];
    pos += table.runs[symbol];
    if (symbol == 0) {
      level = largeVal(br);
      if (br.bit()) {
        if (!br.bit()) {
          pos += br.bits(2) + 1;
        } else {
          if (br.bit()) return false;
          pos += br.bits(std::bit_width(lines.size() - 1)) + 4;
        }
      }
    }
    if (pos >= lines.size()) return false;
    lines[pos] = withSign(br, level);
    if (br.truncated()) return false;
  }
  reader = br;
  return true;
}

bool ProFrame::vectors(Reader& reader, const Channel& ch, std::span<float> lines,
                       size_t& pos) const {
  static const std::vector<Magnitudes> fours = [] {
    std::vector<Magnitudes> fours;
    for (uint32_t v : proToVec4)
      fours.emplace_back(std::array{v >> 12, v >> 8 & 15, v >> 4 & 15, v & 15});
    return fours;
  }();
  const int mostZeros = int(lines.size() >> 8);
  const size_t end = std::min(size_t(ch.numVec), lines.size());
  Reader br = reader;
  int zeros = 0;
  bool over = false;
  for (; (ch.numVecSent || !over) && pos < end; pos += 4) {
    const int symbol = s_.vec4T.read(br);
    if (symbol < 0) return false;
    std::array<uint32_t, 4> levels;
    if (symbol == kPairs && !pairs(br, levels)) return false;
    const Magnitudes v = symbol == kPairs ? Magnitudes(levels) : fours[size_t(symbol)];
    over |= place(v, br.bits(kShapes[v.which].count), &lines[pos], zeros, mostZeros);
    if (br.truncated()) return false;
  }
  for (; pos < size_t(ch.numVec) && pos >= lines.size(); pos += 4) {  // none of these has signs
    const int symbol = s_.vec4T.read(br);
    std::array<uint32_t, 4> v;
    if (symbol < 0 || (symbol == kPairs && !pairs(br, v))) return false;
  }
  reader = br;
  return !br.truncated();
}

// Two pairs of magnitudes.
bool ProFrame::pairs(Reader& br, std::array<uint32_t, 4>& v) const {
  for (size_t i = 0; i < 4; i += 2) {
    const int two = s_.vec2T.read(br);
    if (two < 0) return false;
    v[i] = proToVec2[two] >> 4;
    v[i + 1] = proToVec2[two] & 15;
    for (size_t k = i; two == kSingles && k < i + 2; k++) {
      const int one = s_.vec1T.read(br);
      if (one < 0) return false;
      v[k] = one < 100 ? uint32_t(one) : 100 + largeVal(br);
    }
  }
  return true;
}

}  // namespace zoruduzo::wma
