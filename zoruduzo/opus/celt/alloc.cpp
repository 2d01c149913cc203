// The bits of a frame follow from its size alone, nearly without a word in the frame: eleven
// curves tell what each band gets at some quality, and the best one that fits is searched for,
// then the best point between it and the next. Boosts and the trim, which are in the frame,
// bend the curves.
//
// Bands at the top that would get next to nothing are skipped, and their bits go to the rest.
// A bit each says where that ends. At last each band's bits are split between its shape and the
// finer steps of its energy.
//
// Both sides must come to the same numbers, so all of this is in integers, and each rounding
// matters.

#include "zoruduzo/opus/celt/alloc.h"

#include <algorithm>

namespace zoruduzo::opus {
namespace {

constexpr int bit = 8;  // all is in eighths

// What is set aside for decisions that are coded later.
struct Reserve {
  int skip = 0, intensity = 0, dual = 0;
};

class Allocator {
 public:
  Allocator(celtAlloc& a, int start, int end, const celtBandInts& caps, int c, int lm, ecDec* dec)
      : a_(a), start_(start), end_(end), caps_(caps), c_(c), lm_(lm), dec_(dec) {}

  void run(const celtBandInts& offsets, int allocTrim, int total);

 private:
  // The sum over all bands, each of which asks for bits(band). Those above the highest one that
  // reaches its threshold get a bit a channel or nothing.
  template <typename Bits>
  int sum(Bits bits, celtBandInts* kept = nullptr) const;

  int skipBands(int skipStart, int& total, int psum);
  bool coded(int band, int bandBits);
  void stereo(int& total);
  void spread(int left);
  void fineEnergy();

  celtAlloc& a_;
  const int start_, end_;
  const celtBandInts& caps_;
  const int c_, lm_;
  ecDec* const dec_;
  celtBandInts thresh_{};
  Reserve reserve_;
};

template <typename Bits>
int Allocator::sum(Bits bits, celtBandInts* kept) const {
  int psum = 0;
  bool reached = false;
  for (int j = end_ - 1; j >= start_; j--) {
    int b = bits(j);
    reached = reached || b >= thresh_[size_t(j)];
    if (!reached) b = b >= c_ * bit ? c_ * bit : 0;
    b = std::min(b, caps_[size_t(j)]);
    psum += b;
    if (kept) (*kept)[size_t(j)] = b;
  }
  return psum;
}

void Allocator::run(const celtBandInts& offsets, int allocTrim, int total) {
  total = std::max(total, 0);
  reserve_.skip = total >= bit ? bit : 0;
  total -= reserve_.skip;
  if (c_ == 2 && celtLog2Frac[end_ - start_] <= total) {
    reserve_.intensity = celtLog2Frac[end_ - start_];
    total -= reserve_.intensity;
    reserve_.dual = total >= bit ? bit : 0;
    total -= reserve_.dual;
  }

  // The curves, bent by the trim.
  celtBandInts trim{};
  for (int j = start_; j < end_; j++) {
    const int n = celtWidth(j) << lm_;
    thresh_[size_t(j)] = std::max(c_ * bit, (3 * n * bit) >> 4);
    trim[size_t(j)] =
        (c_ * celtWidth(j) * (allocTrim - 5 - lm_) * (end_ - j - 1) * (1 << (lm_ + 3))) >> 6;
    if (n == 1) trim[size_t(j)] -= c_ * bit;
  }
  auto bent = [&](int j, int bits) {
    return bits > 0 ? std::max(0, bits + trim[size_t(j)]) : bits;
  };
  auto curve = [&](int quality, int j) {
    return bent(j, (c_ * celtWidth(j) * celtBandAllocation[quality][j]) << lm_ >> 2);
  };

  int lo = 1, hi = 10;
  while (lo <= hi) {
    const int mid = (lo + hi) / 2;
    if (sum([&](int j) { return curve(mid, j) + offsets[size_t(j)]; }) > total)
      hi = mid - 1;
    else
      lo = mid + 1;
  }

  // Between the two curves around the best one.
  celtBandInts below{}, step{};
  int skipStart = start_;
  for (int j = start_; j < end_; j++) {
    const size_t i = size_t(j);
    below[i] = curve(lo - 1, j) + (lo > 1 ? offsets[i] : 0);
    const int above = (lo > 10 ? bent(j, caps_[i]) : curve(lo, j)) + offsets[i];
    step[i] = std::max(0, above - below[i]);
    if (offsets[i] > 0) skipStart = j;
  }
  auto between = [&](int weight) {
    return [&, weight](int j) { return below[size_t(j)] + (weight * step[size_t(j)] >> 6); };
  };
  lo = 0, hi = 64;
  for (int i = 0; i < 6; i++) {
    const int mid = (lo + hi) / 2;
    (sum(between(mid)) > total ? hi : lo) = mid;
  }

  int psum = sum(between(lo), &a_.pulses);
  psum = skipBands(skipStart, total, psum);
  stereo(total);
  spread(total - psum);
  fineEnergy();
}

// Gives the sum of what is left. Afterwards `total` has the bit for the end of skipping too, if
// nobody needed it.
int Allocator::skipBands(int skipStart, int& total, int psum) {
  const int first = celtEBand5ms[start_];
  for (a_.codedBands = end_;; a_.codedBands--) {
    const int j = a_.codedBands - 1;
    if (j <= skipStart) {
      total += reserve_.skip;
      return psum;
    }
    // What the band would have, with its share of the bits that are over.
    int left = total - psum;
    const int lines = celtEBand5ms[a_.codedBands] - first, perCoeff = left / lines;
    left -= perCoeff * lines;
    const int rest = std::max(0, left - (celtEBand5ms[j] - first));
    int& pulses = a_.pulses[size_t(j)];
    int bandBits = pulses + perCoeff * celtWidth(j) + rest;

    if (bandBits >= std::max(thresh_[size_t(j)], (c_ + 1) * bit)) {
      if (coded(j, bandBits)) return psum;
      psum += bit;
      bandBits -= bit;
    }
    psum -= pulses + reserve_.intensity;
    if (reserve_.intensity > 0) reserve_.intensity = celtLog2Frac[j - start_];
    psum += reserve_.intensity;
    pulses = bandBits >= c_ * bit ? c_ * bit : 0;
    psum += pulses;
  }
}

bool Allocator::coded(int band, int bandBits) {
  if (!a_.enc) return dec_->bitLogp(1);
  const int least = (((band < a_.prev ? 7 : 9) * celtWidth(band)) << lm_ << 3) >> 4;
  a_.enc->bitLogp(bandBits > least, 1);
  return bandBits > least;
}

void Allocator::stereo(int& total) {
  if (reserve_.intensity > 0) {
    const uint32_t choices = uint32_t(a_.codedBands + 1 - start_);
    if (a_.enc) {
      a_.intensity = std::clamp(a_.intensity, start_, a_.codedBands);
      a_.enc->uint(uint32_t(a_.intensity - start_), choices);
    } else {
      a_.intensity = start_ + int(dec_->uint(choices));
    }
  } else {
    a_.intensity = 0;
  }
  if (a_.intensity <= start_) {
    total += reserve_.dual;
    reserve_.dual = 0;
  }
  if (reserve_.dual == 0)
    a_.dualStereo = 0;
  else if (a_.enc)
    a_.enc->bitLogp(a_.dualStereo, 1);
  else
    a_.dualStereo = dec_->bitLogp(1);
}

// Evenly, and what doesn't divide from the lowest band up.
void Allocator::spread(int left) {
  const int lines = celtEBand5ms[a_.codedBands] - celtEBand5ms[start_], perCoeff = left / lines;
  left -= perCoeff * lines;
  for (int j = start_; j < a_.codedBands; j++) {
    const int more = std::min(left, celtWidth(j));
    a_.pulses[size_t(j)] += perCoeff * celtWidth(j) + more;
    left -= more;
  }
}

void Allocator::fineEnergy() {
  int balance = 0;
  for (int j = start_; j < a_.codedBands; j++) {
    const size_t i = size_t(j);
    const int n = celtWidth(j) << lm_, all = a_.pulses[i] + balance;
    int excess, bits, ebits = 0, priority = 1;
    if (n > 1) {
      excess = std::max(all - caps_[i], 0);
      bits = all - excess;
      // Degrees of freedom: a stereo band has one for the angle too.
      const int den = c_ * n + (c_ == 2 && n > 2 && !a_.dualStereo && j < a_.intensity);
      const int logn = den * (celtLogN400[j] + bit * lm_);
      int offset = (logn >> 1) - den * 21;
      if (n == 2) offset += den * 2;
      if (bits + offset < den * 16)
        offset += logn >> 2;
      else if (bits + offset < den * 24)
        offset += logn >> 3;
      ebits = std::max(0, (bits + offset + den * 4) / (den * bit));
      if (c_ * ebits > bits >> 3) ebits = (bits >> (c_ - 1)) >> 3;
      ebits = std::min(ebits, 8);
      priority = ebits * den * bit >= bits + offset;
      bits -= c_ * ebits * bit;
    } else {
      // One line has a sign and nothing else.
      excess = std::max(0, all - c_ * bit);
      bits = all - excess;
    }
    if (excess > 0) {
      const int extra = std::min(excess >> (c_ - 1) >> 3, 8 - ebits);
      ebits += extra;
      priority = extra * c_ * bit >= excess - balance;
      excess -= extra * c_ * bit;
    }
    a_.pulses[i] = bits;
    a_.ebits[i] = ebits;
    a_.finePriority[i] = priority;
    balance = excess;
  }
  a_.balance = balance;

  for (size_t j = size_t(a_.codedBands); j < size_t(end_); j++) {
    a_.ebits[j] = a_.pulses[j] >> (c_ - 1) >> 3;
    a_.pulses[j] = 0;
    a_.finePriority[j] = a_.ebits[j] < 1;
  }
}

}  // namespace

void computeAllocation(celtAlloc& a, int start, int end, const celtBandInts& offsets,
                       const celtBandInts& caps, int allocTrim, int total, int c, int lm,
                       ecDec* dec) {
  Allocator(a, start, end, caps, c, lm, dec).run(offsets, allocTrim, total);
}

celtBandInts celtCaps(int c, int lm) {
  celtBandInts caps;
  for (int i = 0; i < celtBands; i++) {
    const int cap = celtCacheCaps50[celtBands * (2 * lm + c - 1) + i];
    caps[size_t(i)] = ((cap + 64) * c * (celtWidth(i) << lm)) >> 2;
  }
  return caps;
}

int bits2pulses(int band, int lm, int bits) {
  const uint8_t* row = pulseCosts(band, lm);
  int lo = 0, hi = row[0];
  bits--;
  for (int i = 0; i < 6; i++) {
    const int mid = (lo + hi + 1) >> 1;
    (row[mid] >= bits ? hi : lo) = mid;
  }
  return bits - (lo == 0 ? -1 : row[lo]) <= row[hi] - bits ? lo : hi;
}

int takePulses(int band, int lm, int bits, int& remaining) {
  const uint8_t* row = pulseCosts(band, lm);
  int q = bits2pulses(band, lm, bits);
  while (q > 0 && remaining < costOf(row, q)) q--;
  remaining -= costOf(row, q);
  return pulsesOf(q);
}

}  // namespace zoruduzo::opus
