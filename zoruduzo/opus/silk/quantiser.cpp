// Samples become pulses so that the noise hides behind the sound: each sample's error is filtered
// and taken off the samples after it, which gives the noise the colour of the sound, only
// flatter, and lets it follow the pitch.
//
// The nearest level for one sample is not always the best for those after it. So four attempts run
// side by side, each with a seed of its own for the random signs, an own past and a cost of
// noise and bits. Every sample offers each attempt two levels; the worst attempt is given up for
// the best second choice. A level is settled `delay` samples later, from the cheapest attempt, and
// attempts that had settled differently are out.
//
// All runs on the output that a decoder will have, with the same filters and roundings, so what it
// leaves in `xq` is that output to the bit.

#include <immintrin.h>

#include "base/vectors.h"
#include "zoruduzo/opus/silk/encoding.h"

namespace zoruduzo::opus {
namespace {

constexpr int nStates = 4, ringSize = 40, shapeOrder = 24;
constexpr int32_t penalty = INT32_MAX >> 4;  // for attempts to be discarded

using base::Ints;  // a value of each attempt
typedef uint32_t Words __attribute__((vector_size(16)));

struct Decisions {
  Ints qQ10, xqQ14, predQ15, shapeQ14;
};

struct Attempt {
  uint8_t lanes[ringSize];  // where its decisions are
  int seedInit;
};

typedef int64_t Lanes __attribute__((vector_size(32)));  // the same, of which 32 bits count

// The two filters that run over the past of every attempt. They take most of the time.
struct Filters {
  Lanes sLPCQ14[16 + silkMaxFrame / 4];  // the output: the past, then the subframe
  Lanes sAR2Q14[shapeOrder + 1] = {};    // the noise, and one that is never used
  Lanes diffQ14;                         // its newest value
  Lanes aQ28[16], arQ29[shapeOrder];     // the coefficients, the same for all
  int32_t warpingQ16;

  // The short-term prediction of sample i (Q10), and what the noise so far asks of it (Q13).
  template <int order>
  void runPlain(int i, Ints& pred, Ints& noise);
  template <int order>
  [[gnu::target("avx2")]] void runWide(int i, Ints& pred, Ints& noise);

  // Each attempt goes on from the past of another; of the output only what sample i + 1 reads on.
  void takePlain(Ints from, int i);
  [[gnu::target("avx2")]] void takeWide(Ints from, int i);
};

template <int order>
void Filters::runPlain(int i, Ints& pred, Ints& noise) {
  for (int k = 0; k < nStates; k++) {
    int32_t sum = order / 2;
    for (int j = 0; j < order; j++)
      sum = smlawt(sum, int32_t(sLPCQ14[15 + i - j][k]), int32_t(aQ28[j][k]));
    pred[k] = sum;

    // A chain of all-passes, which warps the scale of frequencies.
    int32_t before = int32_t(diffQ14[k]), out = 0;
    sum = shapeOrder / 2;
    for (int j = 0; j < shapeOrder; j++) {
      const int32_t state = int32_t(sAR2Q14[j][k]);
      out = smlawb(before, sub32(state, out), warpingQ16);
      before = state;
      sAR2Q14[j][k] = out;
      sum = smlawt(sum, out, int32_t(arQ29[j][k]));
    }
    noise[k] = sum;
  }
}

void Filters::takePlain(Ints from, int i) {
  auto take = [from](Lanes& v) { v = Lanes{v[from[0]], v[from[1]], v[from[2]], v[from[3]]}; };
  std::for_each(sLPCQ14 + i + 1, sLPCQ14 + i + 16, take);
  std::for_each(sAR2Q14, sAR2Q14 + shapeOrder, take);
}

// The upper halves of the lanes.
[[gnu::target("avx2"), gnu::always_inline]] inline Ints upper(__m256i v) {
  const __m256i odd = _mm256_permutevar8x32_epi32(v, _mm256_setr_epi32(1, 3, 5, 7, 1, 3, 5, 7));
  return Ints(_mm256_castsi256_si128(odd));
}

// A product's upper half is what smulwt gives. Halves are summed apart, so nothing carries over.
template <int order>
void Filters::runWide(int i, Ints& pred, Ints& noise) {
  auto add = [](__m256i & sum, const Lanes& a, const Lanes& b) __attribute__((target("avx2"))) {
    sum = _mm256_add_epi32(sum, _mm256_mul_epi32(__m256i(a), __m256i(b)));
  };
  __m256i sum = {};
#pragma GCC unroll 4
  for (int j = 0; j < order; j++) add(sum, sLPCQ14[15 + i - j], aQ28[j]);
  pred = upper(sum) + order / 2;

  // Each all-pass adds a part of what its state is above the output of the one before. Whatever of
  // that is known early is summed early, as this chain takes the most time.
  const __m256i warping = _mm256_set1_epi64x(warpingQ16);
  Lanes before = diffQ14, above = sAR2Q14[0];
  sum = __m256i{};
#pragma GCC unroll 4
  for (int j = 0; j < shapeOrder; j++) {
    const Lanes part = Lanes(_mm256_srli_epi64(_mm256_mul_epi32(__m256i(above), warping), 16));
    const Lanes state = sAR2Q14[j], out = before + part;
    above = sAR2Q14[j + 1] - before - part;
    before = state;
    sAR2Q14[j] = out;
    add(sum, out, arQ29[j]);
  }
  noise = upper(sum) + shapeOrder / 2;
}

void Filters::takeWide(Ints from, int i) {
  // Each lane has two halves.
  const __m256i low = _mm256_cvtepu32_epi64(__m128i(from)) * 2, halves = low | (low + 1) << 32;
  auto take = [halves](Lanes & v) __attribute__((target("avx2"))) {
    v = Lanes(_mm256_permutevar8x32_epi32(__m256i(v), halves));
  };
  for (int j = i + 1; j < i + 16; j++) take(sLPCQ14[j]);
  for (int j = 0; j < shapeOrder; j++) take(sAR2Q14[j]);
}

// The arithmetic of fixed.h, in each lane.
using opus::addSat32, opus::smulwb, opus::subSat32;

[[gnu::always_inline]] inline Ints smulwb(Ints a, int32_t b) {
  return (a >> 16) * low16(b) + (((a & 0xFFFF) * low16(b)) >> 16);
}

[[gnu::always_inline]] inline Ints addSat32(Ints a, Ints b) {
  const Ints sum = Ints(Words(a) + Words(b));
  return ((a ^ sum) & (b ^ sum)) < 0 ? (a >> 31) ^ INT32_MAX : sum;
}

[[gnu::always_inline]] inline Ints subSat32(Ints a, Ints b) {
  const Ints difference = Ints(Words(a) - Words(b));
  return ((a ^ b) & (a ^ difference)) < 0 ? (a >> 31) ^ INT32_MAX : difference;
}

[[gnu::always_inline]] inline Ints clamp(Ints v, int32_t low, int32_t high) {
  v = v < low ? Ints{} + low : v;
  return v > high ? Ints{} + high : v;
}

// The two levels next to r, and what they cost in noise and bits: the cheaper one first.
struct Levels {
  Ints q, rd, other, rdOther;
};

[[gnu::always_inline]] inline Levels levels(Ints r, int32_t offset, int32_t lambda) {
  // Where bits are dear, small values fall to 0.
  const int32_t dead = lambda > 2048 ? lambda / 2 - 512 : 0;
  const Ints above = r - offset;
  const Ints units = above > dead    ? (above - dead) >> 10
                     : above < -dead ? (above + dead) >> 10
                                     : above >> 31;
  auto level = [&](Ints n) { return n * 1024 + offset + ((n < 0) & 80) - ((n > 0) & 80); };
  auto cost = [&](Ints q) { return ((q < 0 ? -q : q) * lambda + (r - q) * (r - q)) >> 10; };
  const Ints low = level(units), high = level(units + 1);
  const Ints costLow = cost(low), costHigh = cost(high), lower = costLow < costHigh;
  return {lower ? low : high, lower ? costLow : costHigh, lower ? high : low,
          lower ? costHigh : costLow};
}

// The least value of v and its lane, of equals the first one, without a branch that nobody can
// guess.
struct Least {
  int32_t value;
  int lane;

  [[gnu::always_inline]] explicit Least(Ints v) {
    auto both = [v](int lane) { return int64_t(v[lane]) * 4 + lane; };
    auto less = [](int64_t a, int64_t b) { return a < b ? a : b; };
    const int64_t least = less(less(both(0), both(1)), less(both(2), both(3)));
    value = int32_t(least >> 2);
    lane = int(least & 3);
  }
};

class Frame {
 public:
  Frame(silkNSQ& q, const nsqControl& c, int8_t* pulses, bool wide)
      : q_(q), c_(c), pulses_(pulses), wide_(wide) {
    for (int k = 0; k < nStates; k++) {
      seed_[k] = attempts_[k].seedInit = (k + c.seed) & 3;
      f_.diffQ14[k] = q.sDiffShpQ14;
      for (int i = 0; i < 16; i++) f_.sLPCQ14[i][k] = q.sLPCQ14[i];
      for (int i = 0; i < shapeOrder; i++) f_.sAR2Q14[i][k] = q.sAR2Q14[i];
    }
    lfARQ14_ = Ints{} + q.sLFARShpQ14;
    ring_[0].shapeQ14 = Ints{} + q.sLTPShpQ14[c.ltpMemLength - 1];
    f_.warpingQ16 = c.warpingQ16;
    delay_ = std::min(ringSize, c.subfrLength);
    if (c.signalType == silkVoiced)
      for (int k = 0; k < c.nbSubfr; k++) delay_ = std::min(delay_, c.pitchL[k] - 3);
    else if (q.lagPrev > 0)
      delay_ = std::min(delay_, q.lagPrev - 3);
  }

  int run(const int16_t* x16);

 private:
  void settle(int winner, int32_t gainQ10);
  void whiten(int k, const int16_t* aQ12, int lag);
  void scale(int k, const int16_t* x16);
  template <int order, bool wide>
  void quantise(int k, const int16_t* aQ12, int lag);
  template <int order>
  [[gnu::target("avx2")]] void quantiseWide(int k, const int16_t* aQ12, int lag) {
    quantise<order, true>(k, aQ12, lag);
  }

  silkNSQ& q_;
  const nsqControl& c_;
  int8_t* const pulses_;
  const bool wide_;
  Filters f_;
  Ints lfARQ14_, seed_{}, rdQ10_{};
  Decisions ring_[ringSize] = {};
  Attempt attempts_[nStates] = {};
  int32_t delayedGainQ10_[ringSize] = {};
  int32_t sLTPQ15_[2 * silkMaxFrame] = {};  // the excitation, laid out like xq
  int32_t xQ10_[silkMaxFrame / 4];          // the subframe's samples in units of its gain
  int at_ = 0;                              // the ring's newest entry
  int delay_;
  int settled_ = 0;        // no sample of the frame before this one waits for its level
  int pos_ = 0;            // in the frame
  bool whitened_ = false;  // sLTPQ15_ was made anew for this subframe
};

// The last `delay` levels are those of the winner.
void Frame::settle(int winner, int32_t gainQ10) {
  for (int i = 0; i < delay_; i++) {
    const int slot = (at_ + delay_ - 1 - i) % ringSize, lane = attempts_[winner].lanes[slot];
    const Decisions& d = ring_[slot];
    const int at = pos_ - delay_ + i;
    pulses_[at] = int8_t(rshiftRound(d.qQ10[lane], 10));
    q_.xq[c_.ltpMemLength + at] = int16_t(sat16(rshiftRound(smulww(d.xqQ14[lane], gainQ10), 8)));
    q_.sLTPShpQ14[c_.ltpMemLength + at] = d.shapeQ14[lane];
  }
  settled_ = pos_;
}

int Frame::run(const int16_t* x16) {
  const bool interpolated = c_.nlsfInterpQ2 != 4;
  int lag = q_.lagPrev;
  for (int k = 0; k < c_.nbSubfr; k++) {
    const int16_t* aQ12 = c_.predCoefQ12[interpolated ? k >> 1 : 1];
    whitened_ = false;
    if (c_.signalType == silkVoiced) {
      lag = c_.pitchL[k];
      if (k == 0 || (k == 2 && interpolated)) {
        if (k == 2) {
          const int winner = Least(rdQ10_).lane;
          for (int s = 0; s < nStates; s++)
            if (s != winner) rdQ10_[s] = add32(rdQ10_[s], penalty);
          settle(winner, c_.gainsQ16[1] >> 6);
        }
        whiten(k, aQ12, lag);
      }
    }
    scale(k, x16 + pos_);
    if (wide_)
      c_.lpcOrder == 16 ? quantiseWide<16>(k, aQ12, lag) : quantiseWide<10>(k, aQ12, lag);
    else
      c_.lpcOrder == 16 ? quantise<16, false>(k, aQ12, lag) : quantise<10, false>(k, aQ12, lag);
  }

  const int winner = Least(rdQ10_).lane;
  settle(winner, c_.gainsQ16[c_.nbSubfr - 1] >> 6);
  for (int i = 0; i < 16; i++) q_.sLPCQ14[i] = int32_t(f_.sLPCQ14[i][winner]);
  for (int i = 0; i < shapeOrder; i++) q_.sAR2Q14[i] = int32_t(f_.sAR2Q14[i][winner]);
  q_.sLFARShpQ14 = lfARQ14_[winner];
  q_.sDiffShpQ14 = int32_t(f_.diffQ14[winner]);
  q_.lagPrev = c_.pitchL[c_.nbSubfr - 1];
  std::copy_n(q_.xq + pos_, c_.ltpMemLength, q_.xq);
  std::copy_n(q_.sLTPShpQ14 + pos_, c_.ltpMemLength, q_.sLTPShpQ14);
  return attempts_[winner].seedInit;
}

// The excitation behind the output so far, by the filter of the subframe that begins.
void Frame::whiten(int k, const int16_t* aQ12, int lag) {
  int16_t sLTP[silkMaxFrame];
  const int start = c_.ltpMemLength - lag - c_.lpcOrder - 2;
  lpcAnalysisFilter(sLTP, q_.xq + start + pos_, aQ12, c_.ltpMemLength - start, c_.lpcOrder);
  int32_t inverseQ31 = inverse32VarQ(std::max(c_.gainsQ16[k], 1), 47);
  if (k == 0) inverseQ31 = shl32(smulwb(inverseQ31, c_.ltpScaleQ14), 2);
  for (int i = 1; i <= lag + 2; i++)
    sLTPQ15_[c_.ltpMemLength + pos_ - i] = smulwb(inverseQ31, sLTP[c_.ltpMemLength - start - i]);
  whitened_ = true;
}

// Brings the samples and all memories to units of the subframe's gain.
void Frame::scale(int k, const int16_t* x16) {
  const int32_t gain = std::max(c_.gainsQ16[k], 1);
  const int32_t inverseQ26 = rshiftRound(inverse32VarQ(gain, 47), 5);
  for (int i = 0; i < c_.subfrLength; i++) xQ10_[i] = smulww(x16[i], inverseQ26);
  if (gain == q_.prevGainQ16) return;

  const int32_t adjust = div32VarQ(q_.prevGainQ16, gain, 16);
  auto apply = [&](int32_t& v) { v = smulww(adjust, v); };
  const int end = c_.ltpMemLength + pos_;
  for (int i = end - c_.ltpMemLength; i < end; i++) apply(q_.sLTPShpQ14[i]);
  if (c_.signalType == silkVoiced && !whitened_)
    for (int i = end - c_.pitchL[k] - 2; i < end - delay_; i++) apply(sLTPQ15_[i]);
  auto applyAll = [&](Ints& v) {
    for (int s = 0; s < nStates; s++) v[s] = smulww(adjust, v[s]);
  };
  auto applyLanes = [&](Lanes& l) {
    for (int s = 0; s < nStates; s++) l[s] = smulww(adjust, int32_t(l[s]));
  };
  applyLanes(f_.diffQ14);
  for (int i = 0; i < 16; i++) applyLanes(f_.sLPCQ14[i]);
  for (Lanes& l : f_.sAR2Q14) applyLanes(l);
  applyAll(lfARQ14_);
  for (Decisions& d : ring_) {
    applyAll(d.predQ15);
    applyAll(d.shapeQ14);
  }
  q_.prevGainQ16 = gain;
}

template <int order, bool wide>
[[gnu::always_inline]] inline void Frame::quantise(int k, const int16_t* aQ12, int lag) {
  const int16_t* const bQ14 = c_.ltpCoefQ14 + 5 * k;
  for (int j = 0; j < order; j++) f_.aQ28[j] = Lanes{} + (aQ12[j] << 16);
  for (int j = 0; j < shapeOrder; j++) f_.arQ29[j] = Lanes{} + (c_.arQ13[shapeOrder * k + j] << 16);
  const int32_t harmOuter = c_.harmShapeQ14[k] >> 2, harmCentre = c_.harmShapeQ14[k] >> 1;
  const int32_t gainQ10 = c_.gainsQ16[k] >> 6, tilt = c_.tiltQ14[k], lfShp = c_.lfShpQ14[k];
  const int32_t offset = silkQuantOffsetsQ10[c_.signalType >> 1][c_.quantOffset];

  for (int i = 0; i < c_.subfrLength; i++, pos_++) {
    const int now = c_.ltpMemLength + pos_;
    int32_t ltpPredQ14 = 0, longTermQ14 = 0;
    if (c_.signalType == silkVoiced) {
      ltpPredQ14 = 2;
      for (int j = 0; j < 5; j++)
        ltpPredQ14 = smlawb(ltpPredQ14, sLTPQ15_[now - lag + 2 - j], bQ14[j]);
      ltpPredQ14 = shl32(ltpPredQ14, 1);
    }
    if (lag > 0) {
      const int32_t* shp = q_.sLTPShpQ14 + now - lag + 1;
      const int32_t n = smlawb(smulwb(addSat32(shp[0], shp[-2]), harmOuter), shp[-1], harmCentre);
      longTermQ14 = sub32(ltpPredQ14, shl32(n, 2));
    }

    // What each attempt wants for this sample.
    Ints lpcPredQ14, noise;
    if constexpr (wide)
      f_.runWide<order>(i, lpcPredQ14, noise);
    else
      f_.runPlain<order>(i, lpcPredQ14, noise);
    lpcPredQ14 <<= 4;
    Ints nAR = (noise * 2 + smulwb(lfARQ14_, tilt)) << 2;
    Ints nLF = (smulwb(ring_[at_].shapeQ14, lfShp) + smulwb(lfARQ14_, lfShp >> 16)) << 2;
    const Ints u = subSat32(longTermQ14 + lpcPredQ14, addSat32(nAR, nLF));
    seed_ = Ints(Words(seed_) * 196314165u + 907633515u);
    Ints flip = seed_ < 0;
    Ints r = xQ10_[i] - (((u >> 3) + 1) >> 1);
    r = clamp((r ^ flip) - flip, -31 << 10, 30 << 10);

    auto [q, rd, other, rdOther] = levels(r, offset, c_.lambdaQ10);
    rd += rdQ10_;
    rdOther += rdQ10_;

    at_ = at_ > 0 ? at_ - 1 : ringSize - 1;
    const int behind = at_ + delay_, last = behind < ringSize ? behind : behind - ringSize;

    // Attempts that had settled differently than the cheapest one are out. It is rare that any had.
    auto settled = [&](int s) { return attempts_[s].lanes[last]; };
    int lane = settled(0);
    if (lane != settled(1) || lane != settled(2) || lane != settled(3)) {
      lane = settled(Least(rd).lane);
      const Ints out = (Ints{settled(0), settled(1), settled(2), settled(3)} != lane) & penalty;
      rd += out;
      rdOther += out;
    }

    // The worst attempt may go on from another one's second choice.
    const Least worst(~rd), second(rdOther);
    if (second.value < ~worst.value) {
      const Ints each{0, 1, 2, 3}, changed = each == worst.lane;
      const Ints from = changed ? second.lane : each;
      attempts_[worst.lane] = attempts_[second.lane];
      if constexpr (wide)
        f_.takeWide(from, i);
      else
        f_.takePlain(from, i);
      auto take = [&](Ints v) { return __builtin_shuffle(v, from); };
      q = changed ? take(other) : q;
      rd = changed ? take(rdOther) : rd;
      seed_ = take(seed_);
      lpcPredQ14 = take(lpcPredQ14);
      nAR = take(nAR);
      nLF = take(nLF);
      flip = seed_ < 0;
    }

    if (pos_ - delay_ >= settled_) {
      const Decisions& d = ring_[last];
      const int at = pos_ - delay_;
      pulses_[at] = int8_t(rshiftRound(d.qQ10[lane], 10));
      q_.xq[now - delay_] =
          int16_t(sat16(rshiftRound(smulww(d.xqQ14[lane], delayedGainQ10_[last]), 8)));
      q_.sLTPShpQ14[now - delay_] = d.shapeQ14[lane];
      sLTPQ15_[now - delay_] = d.predQ15[lane];
    }

    const Ints lpcExcQ14 = (((q << 4) ^ flip) - flip) + ltpPredQ14;
    const Ints xqQ14 = lpcExcQ14 + lpcPredQ14, diffQ14 = xqQ14 - shl32(xQ10_[i], 4);
    lfARQ14_ = diffQ14 - nAR;
    f_.diffQ14 = __builtin_convertvector(diffQ14, Lanes);
    f_.sLPCQ14[16 + i] = __builtin_convertvector(xqQ14, Lanes);
    for (int s = 0; s < nStates; s++) attempts_[s].lanes[at_] = uint8_t(s);
    seed_ += ((q >> 9) + 1) >> 1;
    rdQ10_ = rd;
    ring_[at_] = {q, xqQ14, lpcExcQ14 * 2, subSat32(lfARQ14_, nLF)};
    delayedGainQ10_[at_] = gainQ10;
  }
  std::copy_n(f_.sLPCQ14 + c_.subfrLength, 16, f_.sLPCQ14);
}

}  // namespace

int silkNSQ::delDec(const nsqControl& c, const int16_t* x16, int8_t* pulses, bool wide) {
  return Frame(*this, c, pulses, wide).run(x16);
}

}  // namespace zoruduzo::opus
