// The same cuts as in the decoder, which has their reasons, and the same counts of bits. What is
// added here are the choices: the angle that fits the two parts, and the pulses that come
// nearest to the shape.
//
// The best pulse vector can't be found among so many. Pulses are set one after the other, each
// where it brings the vector nearest to the shape's direction; when there are many, the first
// ones are dealt out in proportion. Nothing is rebuilt here: what the decoder makes of the pulses
// changes no later choice.

#include "zoruduzo/opus/celt/bandsenc.h"

#include <algorithm>
#include <cmath>

#include "base/vectors.h"
#include "zoruduzo/opus/celt/shape.h"

namespace zoruduzo::opus {
namespace {

using base::Floats, base::four, base::Ints;

// One channel of a band, or a part of it.
struct Part {
  float* x;
  int n;
  int b;  // bits, in eighths
  int blocks;
  int lm;
};

class BandEncoder {
 public:
  BandEncoder(const celtShapes& frame, const celtAlloc& alloc, const celtEnergies& bandE,
              ecEnc& enc)
      : frame_(frame), alloc_(alloc), bandE_(bandE), enc_(enc) {}

  void run(float* x);

 private:
  void mono(Part p, int tfChange);
  void stereo(const Part& p, float* y, int tfChange);
  void partition(Part p);
  void leaf(const Part& p);
  void single(float x);
  celtAngle angle(const Part& p, float* y, int blocks0, bool stereo);
  void writeAngle(int t, int n, int qn, int blocks0, bool stereo);
  void mixToOne(float* x, const float* y, int n) const;

  const celtShapes& frame_;
  const celtAlloc& alloc_;
  const celtEnergies& bandE_;
  ecEnc& enc_;
  int band_ = 0;
  int remaining_ = 0;
};

// ---- Pulses ----

// Four places, and what one more pulse there is worth: the square of the new xy over the new yy.
struct Places {
  Floats num, den;
  Ints where;

  void take(const Places& o, Ints better) {
    num = better ? o.num : num;
    den = better ? o.den : den;
    where = better ? o.where : where;
  }
  // Every lane gets the better one of itself and another, of equals the first place.
  void meet(Ints lanes) {
    const Places o{__builtin_shuffle(num, lanes), __builtin_shuffle(den, lanes),
                   __builtin_shuffle(where, lanes)};
    const Floats a = o.num * den, b = num * o.den;
    take(o, (a > b) | ((a == b) & (o.where < where)));
  }
};

// Where one more pulse is best: the place with the greatest (xy + x)^2 / (yy + y), the first of
// them. n is a multiple of 4.
int bestPlace(const float* x, const float* y, int n, float xy, float yy) {
  Places best{Floats{} - 1, Floats{} + 1, {}}, now{{}, {}, {0, 1, 2, 3}};
  for (int j = 0; j < n; j += 4, now.where += 4) {
    now.num = four(x + j) + xy;
    now.num *= now.num;
    now.den = four(y + j) + yy;
    best.take(now, now.num * best.den > best.num * now.den);
  }
  best.meet(Ints{2, 3, 0, 1});
  best.meet(Ints{1, 0, 3, 2});
  return best.where[0];
}

// k integers' worth of magnitudes in the direction of x, whose values become their magnitudes.
void findPulses(float* x, int* iy, int n, int k) {
  // Behind the end lie places that never win.
  alignas(16) float y[celtWidest + 4], magnitude[celtWidest + 4];
  const int padded = (n + 3) & ~3;
  float sum = 0;
  for (int j = 0; j < n; j++) {
    sum += magnitude[j] = std::abs(x[j]);
    y[j] = 0;
    iy[j] = 0;
  }
  for (int j = n; j < padded; j++) magnitude[j] = 0, y[j] = 1e30f;

  float xy = 0, yy = 0;
  int left = k;
  if (k > n / 2) {
    if (!(sum > 1e-15f && sum < 64)) {
      std::fill_n(magnitude, n, 0.f);
      magnitude[0] = sum = 1;
    }
    const float share = float(k - 1) / sum;
    for (int j = 0; j < n; j++) {
      iy[j] = int(share * magnitude[j]);
      const float v = float(iy[j]);
      yy += v * v;
      xy += magnitude[j] * v;
      y[j] = 2 * v;
      left -= iy[j];
    }
  }
  if (left > n + 3) {
    yy += float(left) * float(left) + float(left) * y[0];
    iy[0] += left;
    left = 0;
  }
  for (; left > 0; left--) {
    yy += 1;
    const int best = bestPlace(magnitude, y, padded, xy, yy);
    xy += magnitude[best];
    yy += y[best];
    y[best] += 2;
    iy[best]++;
  }
  for (int j = 0; j < n; j++) {
    const int minus = -int(!(x[j] > 0));
    iy[j] = (iy[j] ^ minus) - minus;
  }
}

void algQuant(std::span<float> x, int k, int spread, int blocks, ecEnc& enc) {
  const int n = int(x.size());
  expRotation(x, 1, blocks, k, spread);
  int iy[celtWidest];
  findPulses(x.data(), iy, n, k);
  enc.uint(cwrsEncode({iy, x.size()}, k), pvqV(n, k));
}

// ---- Angles ----

int stereoItheta(const float* x, const float* y, int n, bool stereo) {
  double mid = 1e-15, side = 1e-15;
  for (int j = 0; j < n; j++) {
    const float m = stereo ? x[j] + y[j] : x[j], s = stereo ? x[j] - y[j] : y[j];
    mid += m * m;
    side += s * s;
  }
  return int(std::floor(0.5 + 16384 * 0.63662 * std::atan2(std::sqrt(side), std::sqrt(mid))));
}

void BandEncoder::writeAngle(int t, int n, int qn, int blocks0, bool stereo) {
  const int half = qn / 2;
  auto encode = [this](int fl, int fs, int ft) {
    enc_.encode(uint32_t(fl), uint32_t(fl + fs), uint32_t(ft));
  };
  if (stereo && n > 2) {
    if (t <= half)
      encode(3 * t, 3, 4 * half + 3);
    else
      encode(t + 2 * half + 2, 1, 4 * half + 3);
  } else if (blocks0 > 1 || stereo) {
    enc_.uint(uint32_t(t), uint32_t(qn + 1));
  } else {
    const int ft = (half + 1) * (half + 1), above = qn + 1 - t;
    if (t <= half)
      encode(t * (t + 1) / 2, t + 1, ft);
    else
      encode(ft - above * (above + 1) / 2, above, ft);
  }
}

// Both channels in one, each as loud as it was.
void BandEncoder::mixToOne(float* x, const float* y, int n) const {
  const float left = bandE_[size_t(band_)], right = bandE_[size_t(celtBands + band_)];
  const float norm = std::sqrt(left * left + 1e-15f + right * right) + 1e-15f;
  for (int j = 0; j < n; j++) x[j] = (left * x[j] + right * y[j]) / norm;
}

celtAngle BandEncoder::angle(const Part& p, float* y, int blocks0, bool stereo) {
  const int n = p.n;
  const int qn = stereo && band_ >= alloc_.intensity ? 1 : angleSteps(band_, n, p.b, p.lm, stereo);
  int itheta = stereoItheta(p.x, y, n, stereo);

  const int before = int(enc_.tellFrac());
  if (qn == 1) {
    const bool invert = itheta > 8192;
    itheta = 0;
    if (stereo) {
      for (int j = 0; invert && j < n; j++) y[j] = -y[j];
      mixToOne(p.x, y, n);
      if (p.b > 16 && remaining_ > 16) enc_.bitLogp(invert, 2);
    }
  } else {
    const int t = (qn * itheta + 8192) >> 14;
    writeAngle(t, n, qn, blocks0, stereo);
    itheta = t * 16384 / qn;
    if (stereo && itheta == 0) {
      mixToOne(p.x, y, n);
    } else if (stereo) {
      for (int j = 0; j < n; j++) {
        const float l = 0.70710677f * p.x[j], r = 0.70710677f * y[j];
        p.x[j] = l + r;
        y[j] = r - l;
      }
    }
  }
  celtAngle a{itheta, int(enc_.tellFrac()) - before};
  a.setDelta(n);
  return a;
}

// ---- The walk ----

void BandEncoder::single(float x) {
  if (remaining_ < 8) return;
  enc_.bits(x < 0, 1);
  remaining_ -= 8;
}

void BandEncoder::leaf(const Part& p) {
  const int k = takePulses(band_, p.lm, p.b, remaining_);
  if (k > 0) algQuant({p.x, size_t(p.n)}, k, frame_.spread, p.blocks, enc_);
}

void BandEncoder::partition(Part p) {
  if (!isCut(band_, p.lm, p.n, p.b)) return leaf(p);

  const int blocks0 = p.blocks;
  p.n /= 2;
  p.lm--;
  p.blocks = (blocks0 + 1) >> 1;
  celtAngle a = angle(p, p.x + p.n, blocks0, false);
  if (blocks0 > 1) a.maskLater(p.n, p.lm);
  auto half = [&](float* x) {
    return [this, p, x](int bits) { partition({x, p.n, bits, p.blocks, p.lm}); };
  };
  codeParts(a, p.b - a.qalloc, remaining_, half(p.x), half(p.x + p.n));
}

void BandEncoder::mono(Part p, int tfChange) {
  if (p.n == 1) return single(*p.x);

  const bool longBlocks = p.blocks == 1;
  const int recombine = std::max(tfChange, 0);
  int length = p.n / p.blocks;
  for (int k = 0; k < recombine; k++) haar1(p.x, p.n >> k, 1 << k);
  p.blocks >>= recombine;
  length <<= recombine;
  for (; length % 2 == 0 && tfChange < 0; tfChange++) {
    haar1(p.x, length, p.blocks);
    p.blocks <<= 1;
    length >>= 1;
  }
  if (p.blocks > 1)
    deinterleaveHadamard(p.x, length >> recombine, p.blocks << recombine, longBlocks);
  partition(p);
}

void BandEncoder::stereo(const Part& p, float* y, int tfChange) {
  float* x = p.x;
  if (p.n == 1) {
    single(*x);
    single(*y);
    return;
  }
  const celtAngle a = angle(p, y, p.blocks, true);
  const int b = p.b - a.qalloc;
  if (p.n == 2) {
    // The side is at a right angle to the mid: only its sign is open.
    const int sbits = a.itheta == 0 || a.itheta == 16384 ? 0 : 8;
    remaining_ -= a.qalloc + sbits;
    float* coded = a.itheta > 8192 ? y : x;
    const float* other = a.itheta > 8192 ? x : y;
    if (sbits) enc_.bits(coded[0] * other[1] - coded[1] * other[0] < 0, 1);
    mono({coded, 2, b - sbits, p.blocks, p.lm}, tfChange);
    return;
  }
  auto channel = [&](float* v) {
    return [this, &p, v, tfChange](int bits) { mono({v, p.n, bits, p.blocks, p.lm}, tfChange); };
  };
  codeParts(a, b, remaining_, channel(x), channel(y));
}

void BandEncoder::run(float* x) {
  const int m = 1 << frame_.lm, blocks = frame_.shortBlocks ? m : 1;
  float* y = frame_.c == 2 ? x + 120 * m : nullptr;
  bool dual = alloc_.dualStereo;
  int balance = alloc_.balance;
  for (int i = frame_.start; i < frame_.end; i++) {
    band_ = i;
    const int at = m * celtEBand5ms[i], n = m * celtEBand5ms[i + 1] - at;
    const int tfChange = frame_.tfRes[size_t(i)], tell = int(enc_.tellFrac());
    if (i != frame_.start) balance -= tell;
    remaining_ = frame_.totalBits - tell - 1;
    const int b = alloc_.bandBits(i, balance, remaining_ + 1);

    dual = dual && i != alloc_.intensity;
    if (dual) {
      mono({x + at, n, b / 2, blocks, frame_.lm}, tfChange);
      mono({y + at, n, b / 2, blocks, frame_.lm}, tfChange);
    } else if (y) {
      stereo({x + at, n, b, blocks, frame_.lm}, y + at, tfChange);
    } else {
      mono({x + at, n, b, blocks, frame_.lm}, tfChange);
    }
    balance += alloc_.pulses[size_t(i)] + tell;
  }
}

}  // namespace

void quantAllBandsEnc(const celtShapes& frame, const celtAlloc& alloc, float* x,
                      const celtEnergies& bandE, ecEnc& enc) {
  BandEncoder(frame, alloc, bandE, enc).run(x);
}

}  // namespace zoruduzo::opus
