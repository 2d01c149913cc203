// A frame holds a spectrum (RFC 6716, 4.3): energies of its bands, and their shapes. An attack
// splits it into short blocks, whose lines lie interleaved, so the rest of the decoder
// hardly notices. Blocks overlap by 2.5 ms, however long they are.
//
// The post-filter brings back the pitch that the encoder took out. It works on the output in
// place and reads what it wrote before, up to 1024 samples ago.
//
// The order of the steps is that of the symbols, and many conditions ask how many bits are used so
// far.

#include "zoruduzo/opus/celt/decoder.h"

#include <algorithm>
#include <cmath>

#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/opus/celt/energy.h"

namespace zoruduzo::opus {

celtDecoder::State::State() {
  std::fill(std::begin(oldLogE), std::end(oldLogE), celtSilenceLogE);
  std::fill(std::begin(oldLogE2), std::end(oldLogE2), celtSilenceLogE);
}

void celtDecoder::reset() { state_ = State(); }

base::Err celtDecoder::decode(ecDec& dec, int n, int c, std::span<float> pcm) {
  State& s = state_;
  const int lm = celtSizeIndex(n), bytes = int(dec.buf.size()), total = 8 * bytes;
  if (lm < 0)
    return base::errorf("opus: CELT cannot decode {} samples in a frame: use 2.5, 5, 10 or 20 ms",
                        n);
  if (bytes > celtMaxPacket || pcm.size() < size_t(channels_ * (n / downsample)) || c < 1 || c > 2)
    return errCELTPacket;
  if (bytes < 2) {
    decodeLost(pcm.data(), n, lm);
    return {};
  }
  if (s.lossDuration == 0) s.skipPLC = false;
  if (c == 1)
    for (int i = 0; i < celtBands; i++)
      s.oldBandE[i] = std::max(s.oldBandE[i], s.oldBandE[celtBands + i]);

  // Silence, the post-filter, and the kind of frame.
  const bool silent = dec.tell() >= total || (dec.tell() == 1 && dec.bitLogp(15));
  if (silent) dec.nbitsTot += total - dec.tell();
  celtComb comb;
  if (start == 0 && dec.tell() + 16 <= total && dec.bitLogp(1)) {
    const int octave = int(dec.uint(6));
    comb.period = (16 << octave) + int(dec.bits(4 + octave)) - 1;
    comb.gain = 0.09375f * float(dec.bits(3) + 1);
    if (dec.tell() + 2 <= total) comb.tapset = dec.icdf(tapsetICDF, 2);
  }
  const bool transient = lm > 0 && dec.tell() + 3 <= total && dec.bitLogp(3);
  const bool intra = dec.tell() + 3 <= total && dec.bitLogp(3);

  if (!intra && s.lossDuration != 0) afterLoss(lm);
  unquantCoarseEnergy(start, end, s.oldBandE, intra, dec, c, lm);

  // How the bits are spent.
  celtShapes frame{start, end, lm, c, transient, spreadNormal, {}, 0, channels_ == 1};
  tfDecode(frame, dec);
  if (dec.tell() + 4 <= total) frame.spread = dec.icdf(spreadICDF, 5);
  const celtBandInts caps = celtCaps(c, lm);
  int budget = 8 * total;
  const celtBandInts offsets = boosts(caps, c, lm, budget, dec);
  const int trim = int(dec.tellFrac()) + 48 <= budget ? dec.icdf(trimICDF, 7) : 5;
  int bits = 8 * total - int(dec.tellFrac()) - 1;
  const int collapseBit = transient && lm >= 2 && bits >= (lm + 2) * 8 ? 8 : 0;
  bits -= collapseBit;
  celtAlloc alloc;
  computeAllocation(alloc, start, end, offsets, caps, trim, bits, c, lm, &dec);

  // The rest of the energies, and the shapes.
  unquantFineEnergy(start, end, s.oldBandE, alloc.ebits, dec, c);
  float x[2 * 960];
  celtMasks masks{};
  frame.totalBits = 8 * total - collapseBit;
  quantAllBands(frame, alloc, x, masks, dec, s.rng);
  const bool collapse = collapseBit && dec.bits(1);
  unquantEnergyFinalise(start, end, s.oldBandE, alloc.ebits, alloc.finePriority, total - dec.tell(),
                        dec, c);
  if (collapse)
    antiCollapse(frame, alloc.pulses, x, masks, s.oldBandE, s.oldLogE, s.oldLogE2, s.rng);

  // To samples.
  float bandE[2 * celtBands] = {}, freq[2 * 960];
  if (silent)
    std::fill(std::begin(s.oldBandE), std::end(s.oldBandE), celtSilenceLogE);
  else
    log2Amp(bandE, c);
  for (int k = 0; k < c; k++) denormalise(x + k * n, freq + k * n, bandE + k * celtBands, n);
  if (s.prefilterAndFold) foldTail();
  shiftHistory(n);
  if (channels_ == 2 && c == 1) std::copy_n(freq, n, freq + n);
  if (channels_ == 1 && c == 2)
    for (int j = 0; j < n; j++) freq[j] = 0.5f * (freq[j] + freq[n + j]);
  inverseMDCTs(freq, n, transient);
  postfilter(n, comb);
  s.postfilterOld = s.postfilter;
  s.postfilter = comb;
  if (lm > 0) s.postfilterOld = comb;

  remember(c, lm, transient);
  s.rng = dec.rng;
  deemphasis(pcm.data(), n);
  s.lossDuration = s.plcDuration = 0;
  s.lastFrameType = decoded;
  s.prefilterAndFold = false;
  if (dec.tell() > total) return errCELTPacket;
  return {};
}

// The frame is predicted from one that never came. Better a little too quiet than a burst.
void celtDecoder::afterLoss(int lm) {
  State& s = state_;
  const float safety = lm == 0 ? 1.5f : lm == 1 ? 0.5f : 0;
  const float missing = float(std::min(10, s.lossDuration >> lm));
  for (int k = 0; k < 2; k++) {
    for (int i = start; i < end; i++) {
      float& e0 = s.oldBandE[celtBands * k + i];
      const float e1 = s.oldLogE[celtBands * k + i], e2 = s.oldLogE2[celtBands * k + i];
      if (e0 < std::max(e1, e2)) {
        const float slope = std::min(2.f, std::max(e1 - e0, 0.5f * (e2 - e0)));
        e0 = std::max(-20.f, e0 - std::max(0.f, (1 + missing) * slope));
      } else {
        e0 = std::min({e0, e1, e2});
      }
      e0 -= safety;
    }
  }
}

void celtDecoder::tfDecode(celtShapes& frame, ecDec& dec) const {
  int budget = int(dec.buf.size()) * 8, logp = frame.shortBlocks ? 2 : 4;
  const int8_t* table = tfSelectTable[frame.lm] + 4 * frame.shortBlocks;
  const bool reserved = frame.lm > 0 && dec.tell() + logp + 1 <= budget;
  budget -= reserved;
  int curr = 0, changed = 0;
  for (int i = start; i < end; i++) {
    if (dec.tell() + logp <= budget) {
      curr ^= dec.bitLogp(unsigned(logp));
      changed |= curr;
    }
    frame.tfRes[size_t(i)] = curr;
    logp = frame.shortBlocks ? 4 : 5;
  }
  const int select = reserved && table[changed] != table[2 + changed] ? dec.bitLogp(1) : 0;
  for (int i = start; i < end; i++)
    frame.tfRes[size_t(i)] = table[2 * select + frame.tfRes[size_t(i)]];
}

celtBandInts celtDecoder::boosts(const celtBandInts& caps, int c, int lm, int& budget,
                                 ecDec& dec) const {
  celtBandInts offsets{};
  int first = 6;
  for (int i = start; i < end; i++) {
    const int unit = boostUnit(c * celtWidth(i) << lm);
    int logp = first, boost = 0;
    while (int(dec.tellFrac()) + 8 * logp < budget && boost < caps[size_t(i)]) {
      if (!dec.bitLogp(unsigned(logp))) break;
      boost += unit;
      budget -= unit;
      logp = 1;
    }
    offsets[size_t(i)] = boost;
    if (boost > 0) first = std::max(2, first - 1);
  }
  return offsets;
}

// The energies, for the next frame and for concealment.
void celtDecoder::remember(int c, int lm, bool transient) {
  State& s = state_;
  if (c == 1) std::copy_n(s.oldBandE, celtBands, s.oldBandE + celtBands);
  const float rise = 0.001f * float(std::min(160, (1 << lm) + s.lossDuration));
  for (int i = 0; i < 2 * celtBands; i++) {
    const float e = s.oldBandE[i];
    if (transient) {
      s.oldLogE[i] = std::min(s.oldLogE[i], e);
    } else {
      s.oldLogE2[i] = s.oldLogE[i];
      s.oldLogE[i] = e;
    }
    s.backgroundLogE[i] = std::min(s.backgroundLogE[i] + rise, e);
    if (const int band = i % celtBands; band < start || band >= end) {
      s.oldBandE[i] = 0;
      s.oldLogE[i] = s.oldLogE2[i] = celtSilenceLogE;
    }
  }
}

// ---- Synthesis ----

void celtDecoder::log2Amp(float* bandE, int c) const {
  for (int k = 0; k < c; k++)
    for (int i = start; i < end; i++) {
      const float e = state_.oldBandE[k * celtBands + i] + celtEMeans[i];
      bandE[k * celtBands + i] = std::exp2(std::min(32.f, e));
    }
}

// One channel; nothing above what the output's rate can hold.
void celtDecoder::denormalise(const float* x, float* freq, const float* bandE, int n) const {
  const int m = n / 120;
  std::fill_n(freq, m * celtEBand5ms[start], 0.f);
  for (int i = start; i < end; i++)
    for (int j = m * celtEBand5ms[i]; j < m * celtEBand5ms[i + 1]; j++) freq[j] = x[j] * bandE[i];
  const int top = std::min(m * celtEBand5ms[end], downsample > 1 ? n / downsample : n);
  std::fill(freq + top, freq + n, 0.f);
}

void celtDecoder::shiftHistory(int n) {
  for (int ch = 0; ch < channels_; ch++) {
    float* mem = state_.decodeMem[ch];
    std::copy(mem + n, mem + kHistory, mem);
  }
}

// Writes the last n samples of the history and what the next frame's first ones will need.
void celtDecoder::inverseMDCTs(const float* freq, int n, bool shortBlocks) {
  const int m = shortBlocks ? 120 : n, blocks = n / m;
  const auto& mdct = fft::Mdct<float>::of(size_t(m));
  float lines[960], c[960];
  for (int ch = 0; ch < channels_; ch++, freq += n) {
    float* out = state_.decodeMem[ch] + kHistory - n;
    // The overlap lies behind the history, and is added to the first samples.
    float tail[celtOverlap];
    std::copy_n(state_.decodeMem[ch] + kHistory, celtOverlap, tail);
    for (int b = 0; b < blocks; b++, out += m) {
      if (blocks > 1) {
        for (int j = 0; j < m; j++) lines[j] = freq[b + j * blocks];
        mdct.dct4({lines, size_t(m)}, {c, size_t(m)});
      } else {
        mdct.dct4({freq, size_t(m)}, {c, size_t(m)});
      }
      // The block has 2m samples, made of c's two halves. Its window is 0 at both ends, then rises
      // and falls over the overlap.
      constexpr int half = celtOverlap / 2;
      const float* w = celtWindow120;
      for (int j = 0; j < half; j++) {
        out[j] = tail[j] + w[j] * c[m - half + j];
        out[half + j] = tail[half + j] - w[half + j] * c[m - 1 - j];
      }
      for (int j = celtOverlap; j < m; j++) out[j] = -c[m - 1 + half - j];
      for (int j = 0; j < half; j++) {
        tail[j] = -w[celtOverlap - 1 - j] * c[half - 1 - j];
        tail[half + j] = -w[half - 1 - j] * c[j];
      }
    }
    std::copy_n(tail, celtOverlap, out);
  }
}

void celtDecoder::postfilter(int n, celtComb next) {
  State& s = state_;
  s.postfilter.period = std::max(s.postfilter.period, celtCombMinPeriod);
  s.postfilterOld.period = std::max(s.postfilterOld.period, celtCombMinPeriod);
  for (int ch = 0; ch < channels_; ch++) {
    float* out = s.decodeMem[ch] + kHistory - n;
    combFilter(out, out, s.postfilterOld, s.postfilter, 120, celtOverlap);
    if (n > 120) combFilter(out + 120, out + 120, s.postfilter, next, n - 120, celtOverlap);
  }
}

void celtDecoder::deemphasis(float* pcm, int n) {
  constexpr float coef = 0.850006103515625f, scale = 1 / celtSigScale;
  float* const mem = state_.preemphMem;
  const float* const x = state_.decodeMem[0] + kHistory - n;
  const float* const y = state_.decodeMem[1] + kHistory - n;
  float m0 = mem[0], m1 = mem[1];
  if (channels_ == 2 && downsample == 1) {
    // Each sample waits for the one before it, so both channels go together.
    for (int j = 0; j < n; j++) {
      const float a = x[j] + m0, b = y[j] + m1;
      m0 = coef * a;
      m1 = coef * b;
      pcm[2 * j] = a * scale;
      pcm[2 * j + 1] = b * scale;
    }
  } else {
    for (int j = 0; j < n; j++) {
      const float a = x[j] + m0, b = channels_ == 2 ? y[j] + m1 : 0;
      m0 = coef * a;
      m1 = coef * b;
      if (j % downsample) continue;
      *pcm++ = a * scale;
      if (channels_ == 2) *pcm++ = b * scale;
    }
  }
  mem[0] = m0;
  mem[1] = m1;
}

}  // namespace zoruduzo::opus
