// A band is too wide for one pulse vector, so it is cut in half, and the halves again, until their
// bits suffice for a single vector. At each cut an angle tells how the energy lies in the two
// parts, and the bits follow it. Stereo is cut in the same way, into mid and side.
//
// Bands without bits are not empty: they take the shape of lower ones, or noise. Which blocks of
// a band hold anything is followed through all cuts, so that silence before an attack stays
// silent.
//
// Every count of bits here steers what is read next. `remaining` is what the frame still has.

#include "zoruduzo/opus/celt/bands.h"

#include <algorithm>
#include <cmath>

#include "zoruduzo/opus/celt/shape.h"

namespace zoruduzo::opus {
namespace {

// Decodes the direction of the spectrum in each band of a frame. `run` goes up the bands, sets
// each one's budget and picks lower bands to fold from, then hands the band to `mono` or `stereo`.
// `mono` wraps `partition` in the time and frequency changes, and `partition` calls itself on
// halves until `leaf` reads pulses or fills in. Masks of non-empty blocks come back up the same
// path. `remaining_`, the seed and the range decoder are shared by all steps, so the order of
// reads must not change. `antiCollapse` works afterwards on the finished lines and their masks.
constexpr int kMostLines = 800;  // of all bands, at 20 ms

// The masks of blocks when two become one, and back.
constexpr uint8_t kInterleave[16] = {0, 1, 1, 1, 2, 3, 3, 3, 2, 3, 3, 3, 2, 3, 3, 3};
// Each bit becomes two: block 1 alone, index 2, gives 0x0C, which is blocks 2 and 3.
constexpr uint8_t kDeinterleave[16] = {0x00, 0x03, 0x0C, 0x0F, 0x30, 0x33, 0x3C, 0x3F,
                                       0xC0, 0xC3, 0xCC, 0xCF, 0xF0, 0xF3, 0xFC, 0xFF};

// Rounds down. A double holds every 32-bit integer exactly, so nothing is lost before the root.
int isqrt(uint32_t v) { return int(std::sqrt(double(v))); }

// One channel of a band, or a part of it.
struct Part {
  float* x;
  int n;
  int b;  // bits, in eighths
  int blocks;
  // Points into `norm` or a scratch copy in `mono`, and covers the same lines as `x`.
  const float* lowband;  // what to fold from, or nothing
  int lm;
  float gain;     // the length that x must have
  // Bit k stands for block k. Before a cut into halves or into mid and side, the bits from
  // `blocks` upwards belong to the second part.
  unsigned fill;  // blocks that may be folded into
};

struct Angle : celtAngle {
  float mid = 0, side = 0;  // its cosine and sine
  bool invert = false;
};

class BandDecoder {
 public:
  BandDecoder(const celtShapes& frame, const celtAlloc& alloc, ecDec& dec, uint32_t& seed)
      : frame_(frame), alloc_(alloc), dec_(dec), seed_(seed) {}

  void run(float* x, celtMasks& masks);

 private:
  unsigned mono(Part p, int tfChange, float* lowbandOut);
  unsigned stereo(Part p, float* y, int tfChange, float* lowbandOut);
  unsigned partition(Part p);
  unsigned leaf(const Part& p);
  unsigned pulses(const Part& p, int k);
  void single(float* x);
  Angle angle(int n, int b, int blocks, int blocks0, int lm, bool stereo, unsigned& fill);
  int readAngle(int n, int qn, int blocks0, bool stereo);
  template <typename First, typename Second>
  unsigned both(const Angle& a, int b, First first, Second second);

  const celtShapes& frame_;
  const celtAlloc& alloc_;
  ecDec& dec_;
  uint32_t& seed_;
  int band_ = 0;
  // In eighths of a bit and set anew for each band. Whatever reads raw bits or pulses must lower
  // it, or later choices would part from the encoder's.
  int remaining_ = 0;
};

// A band of one line has only a sign. When not even one bit (8 eighths) is left, nothing is read
// and the line is positive.
void BandDecoder::single(float* x) {
  bool negative = false;
  if (remaining_ >= 8) {
    negative = dec_.bits(1);
    remaining_ -= 8;
  }
  *x = negative ? -1 : 1;
}

// Reads a step from 0 to qn under one of three distributions and scales it so that 16384 is a
// right angle: step 3 of 8 gives 6144. The choice of distribution must match `writeAngle` in the
// encoder.
int BandDecoder::readAngle(int n, int qn, int blocks0, bool stereo) {
  int itheta;
  if (stereo && n > 2) {
    // Angles up to the middle are three times as likely.
    const int x0 = qn / 2, ft = 4 * x0 + 3, fs = int(dec_.decode(uint32_t(ft)));
    // With qn = 8 the total is 19: steps 0 to 4 take three values each, steps 5 to 8 one each. So
    // 16 gives step 6, whose range starts at 16.
    itheta = fs < 3 * (x0 + 1) ? fs / 3 : fs - 2 * x0 - 2;
    const int fl = itheta <= x0 ? 3 * itheta : itheta + 2 * x0 + 2;
    dec_.update(uint32_t(fl), uint32_t(fl + (itheta <= x0 ? 3 : 1)), uint32_t(ft));
  } else if (blocks0 > 1 || stereo) {
    itheta = int(dec_.uint(uint32_t(qn + 1)));
  } else {
    // The likelihood falls evenly from the middle to both ends.
    const int half = qn / 2, ft = (half + 1) * (half + 1), fm = int(dec_.decode(uint32_t(ft)));
    int fl, fs;
    // The ranges below the middle start at triangular numbers, so the root inverts them. With qn =
    // 8 and ft = 25, fm = 7 gives (7 - 1) / 2 = 3, with the range 6 to 9.
    if (fm < half * (half + 1) / 2) {
      itheta = (isqrt(8 * uint32_t(fm) + 1) - 1) / 2;
      fl = itheta * (itheta + 1) / 2;
      fs = itheta + 1;
    } else {
      // The same, counted from the upper end: fm = 20 gives (18 - 5) / 2 = 6, with the range 19 to
      // 21.
      itheta = (2 * (qn + 1) - isqrt(8 * uint32_t(ft - fm - 1) + 1)) / 2;
      fl = ft - (qn + 1 - itheta) * (qn + 2 - itheta) / 2;
      fs = qn + 1 - itheta;
    }
    dec_.update(uint32_t(fl), uint32_t(fl + fs), uint32_t(ft));
  }
  return itheta * 16384 / qn;
}

// `n` and `blocks` are those of one part after the cut, `blocks0` the count before it. Also clears
// in `fill` the blocks of a part that gets no energy.
Angle BandDecoder::angle(int n, int b, int blocks, int blocks0, int lm, bool stereo,
                         unsigned& fill) {
  const int qn = stereo && band_ >= alloc_.intensity ? 1 : angleSteps(band_, n, b, lm, stereo);
  Angle a;
  const int before = int(dec_.tellFrac());
  // With a single step there is no angle to read and it stays 0. Stereo may then still hold an
  // inversion flag, which is read even if `noInvert` discards it, so that the decoder stays in
  // step.
  if (qn != 1)
    a.itheta = readAngle(n, qn, blocks0, stereo);
  else if (stereo && b > 16 && remaining_ > 16)
    a.invert = dec_.bitLogp(2) && !frame_.noInvert;
  // The real cost of the angle, which callers take off the bits before sharing them out.
  a.qalloc = int(dec_.tellFrac()) - before;

  a.setDelta(n);

  const unsigned all = (1u << blocks) - 1;
  if (a.itheta == 0) {
    a.mid = 32767 / 32768.f;
    fill &= all;
  } else if (a.itheta == 16384) {
    a.side = 32767 / 32768.f;
    fill &= all << blocks;
  } else {
    a.mid = float(bitexactCos(a.itheta)) / 32768;
    a.side = float(bitexactCos(16384 - a.itheta)) / 32768;
  }
  return a;
}

// Gives the blocks of both parts.
template <typename First, typename Second>
unsigned BandDecoder::both(const Angle& a, int b, First first, Second second) {
  // The masks are joined by OR, so it doesn't matter which part `codeParts` takes first.
  unsigned mask = 0;
  codeParts(
      a, b, remaining_, [&](int bits) { mask |= first(bits); },
      [&](int bits) { mask |= second(bits); });
  return mask;
}

// k must be above 0, or `squares` would be 0 and the scale infinite. The mask is taken from the
// integers, since the rotation spreads pulses over neighbouring lines.
unsigned BandDecoder::pulses(const Part& p, int k) {
  int iy[celtWidest];
  const std::span<int> y(iy, size_t(p.n));
  const float squares = cwrsDecode(y, k, dec_.uint(pvqV(p.n, k)));
  const float scale = p.gain / std::sqrt(squares);
  for (int j = 0; j < p.n; j++) p.x[j] = float(iy[j]) * scale;
  expRotation({p.x, size_t(p.n)}, -1, p.blocks, k, frame_.spread);

  if (p.blocks <= 1) return 1;
  unsigned mask = 0;
  const int length = p.n / p.blocks;
  for (int m = 0; m < p.blocks; m++) {
    int any = 0;
    for (int j = 0; j < length; j++) any |= iy[m * length + j];
    mask |= unsigned(any != 0) << m;
  }
  return mask;
}

// `takePulses` turns bits into a pulse count and charges `remaining_`. With no pulses the part is
// zeroed, folded or filled with noise, depending on `fill` and `lowband`.
unsigned BandDecoder::leaf(const Part& p) {
  const int k = takePulses(band_, p.lm, p.b, remaining_);
  if (k > 0) return pulses(p, k);

  const unsigned all = (1u << p.blocks) - 1, fill = p.fill & all;
  if (fill == 0) {
    std::fill_n(p.x, p.n, 0.f);
    return 0;
  }
  // Folded lines average about 1 in size, as `mono` scales them by sqrt(n), so 1/256 is only a
  // slight jitter. Pure noise has another scale, which `renormalise` evens out.
  for (int j = 0; j < p.n; j++) {
    seed_ = celtRand(seed_);
    p.x[j] =
        p.lowband ? p.lowband[j] + (seed_ & 0x8000 ? 1 / 256.f : -1 / 256.f) : celtNoise(seed_);
  }
  renormalise(p.x, p.n, p.gain);
  // Folding can only fill blocks whose source held something, while noise reaches all of them.
  return p.lowband ? fill : all;
}

unsigned BandDecoder::partition(Part p) {
  if (!isCut(band_, p.lm, p.n, p.b)) return leaf(p);

  const int blocks0 = p.blocks;
  p.n /= 2;
  p.lm--;
  // A single block isn't split in time, so both halves inherit its state: fill 1 becomes 3.
  if (blocks0 == 1) p.fill = (p.fill & 1) | p.fill << 1;
  p.blocks = (blocks0 + 1) >> 1;
  // `p.fill` goes in by reference, so a half without energy loses its fill bits here, before the
  // halves are copied from `p`.
  Angle a = angle(p.n, p.b, p.blocks, blocks0, p.lm, false, p.fill);
  if (blocks0 > 1) a.maskLater(p.n, p.lm);

  auto part = [&](int bits, float gain) {
    Part half = p;
    half.b = bits;
    half.gain = gain * p.gain;
    return half;
  };
  return both(
      a, p.b - a.qalloc, [&](int bits) { return partition(part(bits, a.mid)); },
      [&](int bits) {
        Part half = part(bits, a.side);
        half.x += p.n;
        if (half.lowband) half.lowband += p.n;
        half.fill >>= p.blocks;
        // Moves the second half's blocks behind the first's: of 4 blocks they become 2 and 3. A
        // single block is shifted by 0, as both halves share it.
        return partition(half) << (blocks0 >> 1);
      });
}

// Brings the fold source and its mask into the resolution the band was coded in, decodes the band
// there, then undoes the steps on `x` and the mask in reverse order.
unsigned BandDecoder::mono(Part p, int tfChange, float* lowbandOut) {
  const int n = p.n;
  if (n == 1) {
    single(p.x);
    if (lowbandOut) *lowbandOut = *p.x;
    return 1;
  }

  // What is folded goes through the same changes of time and frequency as the band itself.
  const bool longBlocks = p.blocks == 1;
  const int recombine = std::max(tfChange, 0);
  int length = n / p.blocks;
  float scratch[celtWidest];
  float* low = nullptr;
  // Later bands may fold from the same lines, so changes are made on a copy. Without any change to
  // make, the source is read in place.
  if (p.lowband && (recombine > 0 || (length % 2 == 0 && tfChange < 0) || p.blocks > 1)) {
    std::copy_n(p.lowband, n, scratch);
    p.lowband = low = scratch;
  }
  for (int k = 0; k < recombine; k++) {
    if (low) haar1(low, n >> k, 1 << k);
    p.fill = unsigned(kInterleave[p.fill & 15] | kInterleave[p.fill >> 4 & 15] << 2);
  }
  p.blocks >>= recombine;
  length <<= recombine;
  int divide = 0;
  // Each step doubles the blocks and halves their length. With n = 16, one block and a change of
  // -2, the length goes 16, 8, 4 and fill 1, 3, 15.
  for (; length % 2 == 0 && tfChange < 0; tfChange++, divide++) {
    if (low) haar1(low, length, p.blocks);
    p.fill |= p.fill << p.blocks;
    p.blocks <<= 1;
    length >>= 1;
  }
  const int blocks = p.blocks;
  if (blocks > 1 && low)
    deinterleaveHadamard(low, length >> recombine, blocks << recombine, longBlocks);

  unsigned mask = partition(p);

  // And back.
  if (blocks > 1) interleaveHadamard(p.x, length >> recombine, blocks << recombine, longBlocks);
  int b = blocks;
  for (; divide > 0; divide--) {
    b >>= 1;
    length <<= 1;
    // Two blocks merge back into one, which counts as filled if either of them was.
    mask |= mask >> b;
    haar1(p.x, length, b);
  }
  for (int k = 0; k < recombine; k++) {
    mask = kDeinterleave[mask & 15];
    haar1(p.x, n >> k, 1 << k);
  }
  b <<= recombine;
  if (lowbandOut) {
    // A unit vector of n lines has values near 1 / sqrt(n). This scaling makes bands of different
    // widths alike, so that one fold may span several.
    const float scale = std::sqrt(float(n));
    for (int j = 0; j < n; j++) lowbandOut[j] = scale * p.x[j];
  }
  return mask & ((1u << b) - 1);
}

// From mid, of the given weight, and side to left and right.
void stereoMerge(float* x, float* y, int n, float mid) {
  float xp = 0, side = 0;
  for (int j = 0; j < n; j++) xp += x[j] * y[j], side += y[j] * y[j];
  const float el = mid * mid + side - 2 * mid * xp, er = mid * mid + side + 2 * mid * xp;
  // One channel is nearly nothing, and dividing by its length would blow it up. Both get the mid
  // instead.
  if (er < 6e-4f || el < 6e-4f) {
    std::copy_n(x, n, y);
    return;
  }
  const float lgain = 1 / std::sqrt(el), rgain = 1 / std::sqrt(er);
  for (int j = 0; j < n; j++) {
    const float l = mid * x[j], r = y[j];
    x[j] = lgain * (l - r);
    y[j] = rgain * (l + r);
  }
}

unsigned BandDecoder::stereo(Part p, float* y, int tfChange, float* lowbandOut) {
  float* x = p.x;
  const int n = p.n;
  if (n == 1) {
    single(x);
    single(y);
    if (lowbandOut) *lowbandOut = *x;
    return 1;
  }
  // `angle` may clear bits of `p.fill`. With two lines the one coded vector can be the side, so
  // that path needs the full mask.
  const unsigned fill = p.fill;
  const Angle a = angle(n, p.b, p.blocks, p.blocks, p.lm, true, p.fill);
  const int b = p.b - a.qalloc;
  unsigned mask;
  if (n == 2) {
    // The side is at a right angle to the mid: only its sign is open.
    const int sbits = a.itheta == 0 || a.itheta == 16384 ? 0 : 8;
    // This path doesn't go through `codeParts`, so it charges the angle and the sign itself.
    remaining_ -= a.qalloc + sbits;
    float* coded = a.itheta > 8192 ? y : x;
    float* other = a.itheta > 8192 ? x : y;
    const float sign = sbits && dec_.bits(1) ? -1 : 1;
    p.x = coded;
    p.b = b - sbits;
    p.fill = fill;
    mask = mono(p, tfChange, lowbandOut);
    other[0] = -sign * coded[1];
    other[1] = sign * coded[0];
    for (int k = 0; k < 2; k++) {
      const float m = a.mid * x[k], s = a.side * y[k];
      x[k] = m - s;
      y[k] = m + s;
    }
  } else {
    mask = both(
        a, b,
        [&](int bits) {
          // The mid is decoded at length 1, because `stereoMerge` expects that and applies the
          // weight later.
          Part half = p;
          half.b = bits;
          half.gain = 1;
          return mono(half, tfChange, lowbandOut);
        },
        [&](int bits) {
          Part half = p;
          half.x = y;
          half.b = bits;
          half.lowband = nullptr;
          half.gain = a.side * p.gain;
          // Masks here have no bits from `blocks` upwards, so this gives 0: a side without pulses
          // becomes silence, not noise.
          half.fill >>= p.blocks;
          return mono(half, tfChange, nullptr);
        });
    stereoMerge(x, y, n, a.mid);
  }
  if (a.invert)
    for (int j = 0; j < n; j++) y[j] = -y[j];
  return mask;
}

void BandDecoder::run(float* x, celtMasks& masks) {
  const int m = 1 << frame_.lm, c = frame_.c, blocks = frame_.shortBlocks ? m : 1;
  const int start = frame_.start;
  auto edge = [m](int band) { return m * celtEBand5ms[band]; };
  const unsigned all = (1u << blocks) - 1;

  float norm[2][kMostLines];  // decoded bands, for others to fold from
  float* y = c == 2 ? x + 120 * m : nullptr;
  bool dual = alloc_.dualStereo;
  int balance = alloc_.balance, lowbandOffset = 0;
  bool updateLowband = true;

  for (int i = start; i < frame_.end; i++) {
    band_ = i;
    const int at = edge(i), n = edge(i + 1) - at, tfChange = frame_.tfRes[size_t(i)];
    const int tell = int(dec_.tellFrac());
    // Together with the addition at the loop's end, `balance` gathers planned minus used bits: a
    // band planned at 80 eighths that took 72 passes on 8.
    if (i != start) balance -= tell;
    remaining_ = frame_.totalBits - tell - 1;
    const int b = alloc_.bandBits(i, balance, remaining_ + 1);

    // The fold source moves up only after a band with more than one bit per line. Poorer bands are
    // largely folded themselves, and copying copies is avoided.
    if ((at - n >= edge(start) || i == start + 1) && (updateLowband || lowbandOffset == 0))
      lowbandOffset = i;
    if (i == start + 1) {
      // The second band is wider than the first one, its only source: repeat some of that.
      const int more = n - (at - edge(start));
      if (more > 0)
        for (int k = 0; k < c; k++) std::copy_n(norm[k] + at - more, more, norm[k] + at);
    }

    // Where to fold from, and what is known to be there.
    const float* low[2] = {};
    unsigned cm[2] = {all, all};
    if (lowbandOffset != 0 && (frame_.spread != spreadAggressive || blocks > 1 || tfChange < 0)) {
      // Takes the n lines just below `lowbandOffset`, but not from before the first band. The
      // loops then find the bands these lines touch, whose masks are joined.
      const int from = std::max(edge(start), edge(lowbandOffset) - n);
      int foldStart = lowbandOffset - 1, foldEnd = lowbandOffset;
      while (edge(foldStart) > from) foldStart--;
      while (foldEnd < i && edge(foldEnd) < from + n) foldEnd++;
      cm[0] = cm[1] = 0;
      for (int f = foldStart; f < foldEnd; f++) {
        cm[0] |= masks[size_t(f * c)];
        cm[1] |= masks[size_t(f * c + c - 1)];
      }
      low[0] = norm[0] + from;
      low[1] = norm[1] + from;
    }

    // From this band on, only one fold source is kept, so the two channels' histories are averaged
    // into the first. Dual stereo doesn't come back within the frame.
    if (dual && i == alloc_.intensity) {
      dual = false;
      for (int j = edge(start); j < at; j++) norm[0][j] = 0.5f * (norm[0][j] + norm[1][j]);
    }
    Part p{x + at, n, b, blocks, low[0], frame_.lm, 1, cm[0] | cm[1]};
    if (dual) {
      p.b = b / 2;
      p.fill = cm[0];
      cm[0] = mono(p, tfChange, norm[0] + at);
      p.x = y + at;
      p.lowband = low[1];
      p.fill = cm[1];
      cm[1] = mono(p, tfChange, norm[1] + at);
    } else {
      // One mask serves both channels, since mid and side both go into left and right.
      cm[0] = cm[1] =
          y ? stereo(p, y + at, tfChange, norm[0] + at) : mono(p, tfChange, norm[0] + at);
    }
    // With one channel both lines write the same byte.
    masks[size_t(i * c)] = uint8_t(cm[0]);
    masks[size_t(i * c + c - 1)] = uint8_t(cm[1]);
    balance += alloc_.pulses[size_t(i)] + tell;
    updateLowband = b > 8 * n;
  }
}

}  // namespace

void quantAllBands(const celtShapes& frame, const celtAlloc& alloc, float* x, celtMasks& masks,
                   ecDec& dec, uint32_t& seed) {
  BandDecoder(frame, alloc, dec, seed).run(x, masks);
}

// The tiny start value keeps a vector of zeros from dividing by zero; it stays zero.
void renormalise(float* x, int n, float gain) {
  float sum = 1e-15f;
  for (int j = 0; j < n; j++) sum += x[j] * x[j];
  const float scale = gain / std::sqrt(sum);
  for (int j = 0; j < n; j++) x[j] *= scale;
}

void antiCollapse(const celtShapes& frame, const celtBandInts& pulses, float* x,
                  const celtMasks& masks, const float* logE, const float* prev1, const float* prev2,
                  uint32_t seed) {
  // Takes the frame as 1 << lm short blocks, so the masks must come from a frame that was coded
  // with them.
  const int lm = frame.lm, blocks = 1 << lm, c = frame.c;
  for (int i = frame.start; i < frame.end; i++) {
    const int n0 = celtWidth(i), n = n0 << lm;
    const int depth = (pulses[size_t(i)] + 1) / n;
    // The better a band was coded, the quieter the noise: at depth 8, one bit per line, the limit
    // is 0.25. `one` is the typical size of a line in a unit vector.
    const double thresh = 0.5 * std::exp2(-depth / 8.), one = 1 / std::sqrt(double(n));
    for (int k = 0; k < c; k++) {
      const unsigned mask = masks[size_t(i * c + k)];
      if (mask == (1u << blocks) - 1) continue;
      float p1 = prev1[celtBands * k + i], p2 = prev2[celtBands * k + i];
      // A mono frame may follow stereo ones, so the louder of both stored channels counts.
      if (c == 1) {
        p1 = std::max(p1, prev1[celtBands + i]);
        p2 = std::max(p2, prev2[celtBands + i]);
      }
      const double rise = std::max(0.f, logE[celtBands * k + i] - std::min(p1, p2));
      // The energies are logarithms to base 2: a rise of 3 over the quieter of the two earlier
      // frames gives 2 / 8 = 0.25.
      double r = 2 * std::exp2(-rise);
      if (lm == 3) r *= 1.4142135;
      const float level = float(std::min(thresh, r) * one);

      float* band = x + k * (120 << lm) + (celtEBand5ms[i] << lm);
      for (int s = 0; s < blocks; s++) {
        if (mask >> s & 1) continue;
        for (int j = 0; j < n0; j++) {
          seed = celtRand(seed);
          band[(j << lm) + s] = seed & 0x8000 ? level : -level;
        }
      }
      // The added noise made the vector longer than 1.
      renormalise(band, n, 1);
    }
  }
}

}  // namespace zoruduzo::opus
