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

#include "zoruduzo/opus/silk/encoding.h"

namespace zoruduzo::opus {
namespace {

constexpr int nStates = 4, ringSize = 40, shapeOrder = 24;
constexpr int32_t penalty = INT32_MAX >> 4;  // for attempts to be discarded

struct Decision {
  int32_t rand, qQ10, xqQ14, predQ15, shapeQ14;
};

struct Attempt {
  Decision ring[ringSize];
  int32_t lfARQ14, seed, seedInit, rdQ10;
};

// A value of each attempt, side by side. Only the lower 32 bits count.
struct alignas(32) Lanes {
  int64_t at[nStates];
};

// The two filters that run over the past of every attempt. They take most of the time.
struct Filters {
  Lanes sLPCQ14[16 + silkMaxFrame / 4];  // the output: the past, then the subframe
  Lanes sAR2Q14[shapeOrder];             // the noise
  Lanes diffQ14;                         // its newest value
  int64_t aQ12[16], arQ13[shapeOrder], warpingQ16;

  // The short-term prediction of sample i (Q10), and what the noise so far asks of it (Q13).
  template <int order>
  void runPlain(int i, Lanes& pred, Lanes& noise);
  template <int order>
  [[gnu::target("avx2")]] void runWide(int i, Lanes& pred, Lanes& noise);

  // One attempt becomes another; of the output only what sample i + 1 reads on.
  void copy(int to, int from, int i) {
    for (int j = i; j < i + 16; j++) sLPCQ14[j].at[to] = sLPCQ14[j].at[from];
    for (Lanes& s : sAR2Q14) s.at[to] = s.at[from];
  }
};

template <int order>
void Filters::runPlain(int i, Lanes& pred, Lanes& noise) {
  const int32_t w = int32_t(warpingQ16);
  for (int k = 0; k < nStates; k++) {
    int32_t sum = order / 2;
    for (int j = 0; j < order; j++)
      sum = smlawb(sum, int32_t(sLPCQ14[15 + i - j].at[k]), int32_t(aQ12[j]));
    pred.at[k] = sum;

    // A chain of all-passes, which warps the scale of frequencies.
    int32_t before = int32_t(diffQ14.at[k]), out = 0;
    sum = shapeOrder / 2;
    for (int j = 0; j < shapeOrder; j++) {
      const int32_t state = int32_t(sAR2Q14[j].at[k]);
      out = smlawb(before, sub32(state, out), w);
      before = state;
      sAR2Q14[j].at[k] = out;
      sum = smlawb(sum, out, int32_t(arQ13[j]));
    }
    noise.at[k] = sum;
  }
}

// What smulwb does, in each lane.
[[gnu::target("avx2"), gnu::always_inline]] inline __m256i times(__m256i a, int64_t b) {
  return _mm256_srli_epi64(_mm256_mul_epi32(a, _mm256_set1_epi64x(b)), 16);
}

template <int order>
void Filters::runWide(int i, Lanes& pred, Lanes& noise) {
  auto* const lpc = reinterpret_cast<const __m256i*>(sLPCQ14 + 15 + i);
  __m256i sum = _mm256_set1_epi64x(order / 2);
  for (int j = 0; j < order; j++) sum += times(lpc[-j], aQ12[j]);
  reinterpret_cast<__m256i&>(pred) = sum;

  auto* const states = reinterpret_cast<__m256i*>(sAR2Q14);
  __m256i before = reinterpret_cast<const __m256i&>(diffQ14), out = {};
  sum = _mm256_set1_epi64x(shapeOrder / 2);
  for (int j = 0; j < shapeOrder; j++) {
    const __m256i state = states[j];
    out = before + times(state - out, warpingQ16);
    before = state;
    states[j] = out;
    sum += times(out, arQ13[j]);
  }
  reinterpret_cast<__m256i&>(noise) = sum;
}

// A level for the sample at hand, and what follows from it.
struct Candidate {
  int32_t qQ10, rdQ10, xqQ14, lfARQ14, diffQ14, sLTPShpQ14, lpcExcQ14;
};

class Frame {
 public:
  Frame(silkNSQ& q, const nsqControl& c, int8_t* pulses, bool wide)
      : q_(q), c_(c), pulses_(pulses), wide_(wide) {
    for (int k = 0; k < nStates; k++) {
      Attempt& a = dd_[k];
      a.seed = a.seedInit = (k + c.seed) & 3;
      a.lfARQ14 = q.sLFARShpQ14;
      a.ring[0].shapeQ14 = q.sLTPShpQ14[c.ltpMemLen - 1];
      f_.diffQ14.at[k] = q.sDiffShpQ14;
      for (int i = 0; i < 16; i++) f_.sLPCQ14[i].at[k] = q.sLPCQ14[i];
      for (int i = 0; i < shapeOrder; i++) f_.sAR2Q14[i].at[k] = q.sAR2Q14[i];
    }
    f_.warpingQ16 = c.warpingQ16;
    delay_ = std::min(ringSize, c.subfrLen);
    if (c.signalType == silkVoiced)
      for (int k = 0; k < c.nbSubfr; k++) delay_ = std::min(delay_, c.pitchL[k] - 3);
    else if (q.lagPrev > 0)
      delay_ = std::min(delay_, q.lagPrev - 3);
  }

  int run(const int16_t* x16);

 private:
  const Attempt& cheapest() const {
    return *std::min_element(dd_, dd_ + nStates,
                             [](auto& a, auto& b) { return a.rdQ10 < b.rdQ10; });
  }
  void settle(const Attempt& winner, int32_t gainQ10);
  void whiten(int k, const int16_t* aQ12, int lag);
  void scale(int k, const int16_t* x16);
  template <int order>
  void quantise(int k, const int16_t* aQ12, int lag);
  void candidates(Attempt& a, Candidate* out, int i, int k, int32_t lpcPredQ14, int32_t nAR,
                  int32_t ltpPredQ14, int32_t longTermQ14) const;

  silkNSQ& q_;
  const nsqControl& c_;
  int8_t* const pulses_;
  const bool wide_;
  Attempt dd_[nStates] = {};
  Filters f_;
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
void Frame::settle(const Attempt& winner, int32_t gainQ10) {
  for (int i = 0; i < delay_; i++) {
    const Decision& d = winner.ring[(at_ + delay_ - 1 - i) % ringSize];
    const int at = pos_ - delay_ + i;
    pulses_[at] = int8_t(rshiftRound(d.qQ10, 10));
    q_.xq[c_.ltpMemLen + at] = int16_t(sat16(rshiftRound(smulww(d.xqQ14, gainQ10), 8)));
    q_.sLTPShpQ14[c_.ltpMemLen + at] = d.shapeQ14;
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
          const Attempt& winner = cheapest();
          for (Attempt& a : dd_)
            if (&a != &winner) a.rdQ10 = add32(a.rdQ10, penalty);
          settle(winner, c_.gainsQ16[1] >> 6);
        }
        whiten(k, aQ12, lag);
      }
    }
    scale(k, x16 + pos_);
    c_.predOrder == 16 ? quantise<16>(k, aQ12, lag) : quantise<10>(k, aQ12, lag);
  }

  const Attempt& winner = cheapest();
  settle(winner, c_.gainsQ16[c_.nbSubfr - 1] >> 6);
  const int lane = int(&winner - dd_);
  for (int i = 0; i < 16; i++) q_.sLPCQ14[i] = int32_t(f_.sLPCQ14[i].at[lane]);
  for (int i = 0; i < shapeOrder; i++) q_.sAR2Q14[i] = int32_t(f_.sAR2Q14[i].at[lane]);
  q_.sLFARShpQ14 = winner.lfARQ14;
  q_.sDiffShpQ14 = int32_t(f_.diffQ14.at[lane]);
  q_.lagPrev = c_.pitchL[c_.nbSubfr - 1];
  std::copy_n(q_.xq + pos_, c_.ltpMemLen, q_.xq);
  std::copy_n(q_.sLTPShpQ14 + pos_, c_.ltpMemLen, q_.sLTPShpQ14);
  return winner.seedInit;
}

// The excitation behind the output so far, by the filter of the subframe that begins.
void Frame::whiten(int k, const int16_t* aQ12, int lag) {
  int16_t sLTP[silkMaxFrame];
  const int start = c_.ltpMemLen - lag - c_.predOrder - 2;
  lpcAnalysisFilter(sLTP, q_.xq + start + pos_, aQ12, c_.ltpMemLen - start, c_.predOrder);
  int32_t inverseQ31 = inverse32VarQ(std::max(c_.gainsQ16[k], 1), 47);
  if (k == 0) inverseQ31 = shl32(smulwb(inverseQ31, c_.ltpScaleQ14), 2);
  for (int i = 1; i <= lag + 2; i++)
    sLTPQ15_[c_.ltpMemLen + pos_ - i] = smulwb(inverseQ31, sLTP[c_.ltpMemLen - start - i]);
  whitened_ = true;
}

// Brings the samples and all memories to units of the subframe's gain.
void Frame::scale(int k, const int16_t* x16) {
  const int32_t gain = std::max(c_.gainsQ16[k], 1);
  const int32_t inverseQ26 = rshiftRound(inverse32VarQ(gain, 47), 5);
  for (int i = 0; i < c_.subfrLen; i++) xQ10_[i] = smulww(x16[i], inverseQ26);
  if (gain == q_.prevGainQ16) return;

  const int32_t adjust = div32VarQ(q_.prevGainQ16, gain, 16);
  auto apply = [&](int32_t& v) { v = smulww(adjust, v); };
  const int end = c_.ltpMemLen + pos_;
  for (int i = end - c_.ltpMemLen; i < end; i++) apply(q_.sLTPShpQ14[i]);
  if (c_.signalType == silkVoiced && !whitened_)
    for (int i = end - c_.pitchL[k] - 2; i < end - delay_; i++) apply(sLTPQ15_[i]);
  auto applyAll = [&](Lanes& l) {
    for (int64_t& v : l.at) v = smulww(adjust, int32_t(v));
  };
  applyAll(f_.diffQ14);
  for (int i = 0; i < 16; i++) applyAll(f_.sLPCQ14[i]);
  for (Lanes& l : f_.sAR2Q14) applyAll(l);
  for (Attempt& a : dd_) {
    apply(a.lfARQ14);
    for (Decision& d : a.ring) {
      apply(d.predQ15);
      apply(d.shapeQ14);
    }
  }
  q_.prevGainQ16 = gain;
}

// The two levels next to r, and what they cost in noise and bits: the cheaper one first.
inline void levels(int32_t r, int32_t offset, int32_t lambda, Candidate* out) {
  int32_t q1 = r - offset, units = q1 >> 10;
  if (lambda > 2048) {
    // Bits are dear: small values fall to 0.
    const int32_t dead = lambda / 2 - 512;
    if (q1 > dead)
      units = (q1 - dead) >> 10;
    else if (q1 < -dead)
      units = (q1 + dead) >> 10;
    else
      units = q1 < 0 ? -1 : 0;
  }
  int32_t q2;
  if (units > 0) {
    q1 = units * 1024 - 80 + offset;
    q2 = q1 + 1024;
  } else if (units == 0) {
    q1 = offset;
    q2 = offset + 944;
  } else if (units == -1) {
    q1 = offset - 944;
    q2 = offset;
  } else {
    q1 = units * 1024 + 80 + offset;
    q2 = q1 + 1024;
  }
  auto cost = [&](int32_t q) { return smlabb(smulbb(q < 0 ? -q : q, lambda), r - q, r - q) >> 10; };
  const int32_t rd1 = cost(q1), rd2 = cost(q2);
  const bool first = rd1 < rd2;
  out[0].qQ10 = first ? q1 : q2;
  out[0].rdQ10 = first ? rd1 : rd2;
  out[1].qQ10 = first ? q2 : q1;
  out[1].rdQ10 = first ? rd2 : rd1;
}

void Frame::candidates(Attempt& a, Candidate* out, int i, int k, int32_t lpcPredQ14, int32_t nAR,
                       int32_t ltpPredQ14, int32_t longTermQ14) const {
  a.seed = silkRand(a.seed);
  lpcPredQ14 = shl32(lpcPredQ14, 4);
  nAR = shl32(smlawb(shl32(nAR, 1), a.lfARQ14, c_.tiltQ14[k]), 2);
  const int32_t lfShp = c_.lfShpQ14[k];
  const int32_t nLF = shl32(smlawt(smulwb(a.ring[at_].shapeQ14, lfShp), a.lfARQ14, lfShp), 2);

  const int32_t u = subSat32(add32(longTermQ14, lpcPredQ14), addSat32(nAR, nLF));
  int32_t r = sub32(xQ10_[i], rshiftRound(u, 4));
  const bool flip = a.seed < 0;
  if (flip) r = sub32(0, r);
  levels(std::clamp(r, -31 << 10, 30 << 10),
         silkQuantOffsetsQ10[c_.signalType >> 1][c_.quantOffset], c_.lambdaQ10, out);

  for (Candidate* o = out; o < out + 2; o++) {
    o->rdQ10 = add32(a.rdQ10, o->rdQ10);
    const int32_t excitation = o->qQ10 * (flip ? -16 : 16);
    o->lpcExcQ14 = add32(excitation, ltpPredQ14);
    o->xqQ14 = add32(o->lpcExcQ14, lpcPredQ14);
    o->diffQ14 = sub32(o->xqQ14, shl32(xQ10_[i], 4));
    o->lfARQ14 = sub32(o->diffQ14, nAR);
    o->sLTPShpQ14 = subSat32(o->lfARQ14, nLF);
  }
}

template <int order>
void Frame::quantise(int k, const int16_t* aQ12, int lag) {
  const int16_t* const bQ14 = c_.ltpCoefQ14 + 5 * k;
  std::copy_n(aQ12, order, f_.aQ12);
  std::copy_n(c_.arQ13 + shapeOrder * k, shapeOrder, f_.arQ13);
  const int32_t harmOuter = c_.harmShapeQ14[k] >> 2, harmCentre = c_.harmShapeQ14[k] >> 1;
  const int32_t gainQ10 = c_.gainsQ16[k] >> 6;
  Candidate cand[nStates][2];
  Lanes pred, noise;

  for (int i = 0; i < c_.subfrLen; i++, pos_++) {
    const int now = c_.ltpMemLen + pos_;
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

    if (wide_)
      f_.runWide<order>(i, pred, noise);
    else
      f_.runPlain<order>(i, pred, noise);
    for (int s = 0; s < nStates; s++)
      candidates(dd_[s], cand[s], i, k, int32_t(pred.at[s]), int32_t(noise.at[s]), ltpPredQ14,
                 longTermQ14);

    at_ = (at_ + ringSize - 1) % ringSize;
    const int last = (at_ + delay_) % ringSize;
    int winner = 0;
    for (int s = 1; s < nStates; s++)
      if (cand[s][0].rdQ10 < cand[winner][0].rdQ10) winner = s;
    for (int s = 0; s < nStates; s++) {
      if (dd_[s].ring[last].rand == dd_[winner].ring[last].rand) continue;
      for (Candidate& o : cand[s]) o.rdQ10 = add32(o.rdQ10, penalty);
    }
    int worst = 0, second = 0;
    for (int s = 1; s < nStates; s++) {
      if (cand[s][0].rdQ10 > cand[worst][0].rdQ10) worst = s;
      if (cand[s][1].rdQ10 < cand[second][1].rdQ10) second = s;
    }
    if (cand[second][1].rdQ10 < cand[worst][0].rdQ10) {
      if (worst != second) {
        dd_[worst] = dd_[second];
        f_.copy(worst, second, i);
      }
      cand[worst][0] = cand[second][1];
    }

    if (pos_ - delay_ >= settled_) {
      const Decision& d = dd_[winner].ring[last];
      const int at = pos_ - delay_;
      pulses_[at] = int8_t(rshiftRound(d.qQ10, 10));
      q_.xq[now - delay_] = int16_t(sat16(rshiftRound(smulww(d.xqQ14, delayedGainQ10_[last]), 8)));
      q_.sLTPShpQ14[now - delay_] = d.shapeQ14;
      sLTPQ15_[now - delay_] = d.predQ15;
    }

    for (int s = 0; s < nStates; s++) {
      Attempt& a = dd_[s];
      const Candidate& o = cand[s][0];
      a.lfARQ14 = o.lfARQ14;
      f_.diffQ14.at[s] = o.diffQ14;
      f_.sLPCQ14[16 + i].at[s] = o.xqQ14;
      a.seed = add32(a.seed, rshiftRound(o.qQ10, 10));
      a.rdQ10 = o.rdQ10;
      a.ring[at_] = {a.seed, o.qQ10, o.xqQ14, shl32(o.lpcExcQ14, 1), o.sLTPShpQ14};
    }
    delayedGainQ10_[at_] = gainQ10;
  }
  std::copy_n(f_.sLPCQ14 + c_.subfrLen, 16, f_.sLPCQ14);
}

}  // namespace

int silkNSQ::delDec(const nsqControl& c, const int16_t* x16, int8_t* pulses, bool wide) {
  return Frame(*this, c, pulses, wide).run(x16);
}

}  // namespace zoruduzo::opus
