// A lost frame most likely sounds like the one before. While there is a true one close behind, its
// last pitch period is repeated: what is repeated is the excitation, which is then filtered
// like the sound was, so the resonances ring on across the seams. The longer it lasts, the
// quieter it gets, for a tone that doesn't end is worse than a gap.
//
// After 100 ms, or when no clean history is at hand, there is only noise with the energies of the
// last frame, falling towards those of the background.

#include <algorithm>
#include <cmath>

#include "zoruduzo/opus/celt/decoder.h"

namespace zoruduzo::opus {

base::Err celtDecoder::conceal(std::span<float> pcm, int n) {
  const int lm = celtSizeIndex(n);
  if (lm < 0)
    return base::errorf("opus: CELT cannot make up {} samples in a frame: use 2.5, 5, 10 or 20 ms",
                        n);
  decodeLost(pcm.data(), n, lm);
  return {};
}

void celtDecoder::decodeLost(float* pcm, int n, int lm) {
  State& s = state_;
  const bool asNoise = s.plcDuration >= 40 || start != 0 || s.skipPLC;
  if (asNoise)
    noiseLost(n, lm);
  else
    pitchLost(n);
  s.lossDuration = std::min(10000, s.lossDuration + (1 << lm));
  s.plcDuration = std::min(10000, s.plcDuration + (1 << lm));
  s.lastFrameType = asNoise ? noise : repeated;
  deemphasis(pcm, n);
}

void celtDecoder::noiseLost(int n, int lm) {
  State& s = state_;
  if (s.prefilterAndFold) foldTail();

  const float decay = s.lossDuration == 0 ? 1.5f : 0.5f;
  float bandE[2 * celtBands] = {}, x[960], freq[2 * 960];
  for (int ch = 0; ch < channels_; ch++)
    for (int i = start; i < end; i++) {
      float& e = s.oldBandE[ch * celtBands + i];
      e = std::max(s.backgroundLogE[ch * celtBands + i], e - decay);
    }
  log2Amp(bandE, channels_);
  for (int ch = 0; ch < channels_; ch++) {
    for (int i = start; i < end; i++) {
      float* const band = x + (celtEBand5ms[i] << lm);
      const int width = celtWidth(i) << lm;
      for (int j = 0; j < width; j++) {
        s.rng = celtRand(s.rng);
        band[j] = celtNoise(s.rng);
      }
      renormalise(band, width, 1);
    }
    denormalise(x, freq + ch * n, bandE + ch * celtBands, n);
  }
  shiftHistory(n);
  inverseMDCTs(freq, n, false);
  postfilter(n, s.postfilter);
  s.postfilterOld = s.postfilter;
  s.skipPLC = true;
  s.prefilterAndFold = false;
}

namespace {

constexpr int kExcitation = 1024;  // samples that are looked at

// The filter that makes `x` of noise, with both ends faded out.
void resonances(const float* x, float* lpc, int order) {
  float faded[kExcitation], ac[25];
  std::copy_n(x, kExcitation, faded);
  for (int i = 0; i < celtOverlap; i++) {
    faded[i] *= celtWindow120[i];
    faded[kExcitation - 1 - i] *= celtWindow120[i];
  }
  for (int lag = 0; lag <= order; lag++) {
    ac[lag] = 0;
    for (int i = lag; i < kExcitation; i++) ac[lag] += faded[i] * faded[i - lag];
  }
  // A little noise keeps it stable.
  ac[0] = (ac[0] + 10) * 1.0001f;
  for (int k = 1; k <= order; k++) ac[k] -= ac[k] * 0.000064f * float(k * k);
  celtLPC(ac, lpc, order);
}

}  // namespace

void celtDecoder::pitchLost(int n) {
  State& s = state_;
  const bool again = s.lastFrameType == repeated;
  if (!again) {
    const float* const mem[2] = {s.decodeMem[0], s.decodeMem[1]};
    float low[kHistory / 2];
    pitchDownsample({mem, size_t(channels_)}, low, kHistory);
    s.lastPitchIndex = 720 - pitchSearch(low + 360, low, kHistory - 720, 720 - 100);
  }
  const int pitch = s.lastPitchIndex, length = std::min(2 * pitch, kExcitation);

  for (int ch = 0; ch < channels_; ch++) {
    float* const mem = s.decodeMem[ch];
    float* const lpc = s.lpc[ch];
    const float* const past = mem + kHistory;
    if (!again) resonances(past - kExcitation, lpc, kOrder);

    float excitation[kExcitation];
    float* const exc = excitation + kExcitation;  // its end
    for (int i = -length; i < 0; i++) {
      exc[i] = past[i];
      for (int k = 0; k < kOrder; k++) exc[i] += lpc[k] * past[i - k - 1];
    }

    // Whether it was fading already.
    float e1 = 1, e2 = 1;
    const int half = length / 2;
    for (int i = 1; i <= half; i++) {
      e1 += exc[-i] * exc[-i];
      e2 += exc[-i - half] * exc[-i - half];
    }
    const float decay = std::sqrt(std::min(e1, e2) / e2);

    std::copy(mem + n, mem + kHistory, mem);
    float* const out = mem + kHistory - n;
    const int count = n + celtOverlap;
    float attenuation = (again ? 0.8f : 1) * decay, before = 0, after = 0;
    for (int i = 0, j = 0; i < count; i++, j++) {
      if (j == pitch) {
        j = 0;
        attenuation *= decay;
      }
      out[i] = attenuation * exc[j - pitch];
      before += out[j - pitch] * out[j - pitch];
    }
    for (int i = 0; i < count; i++) {
      float v = out[i];
      for (int k = 0; k < kOrder; k++) v -= lpc[k] * out[i - k - 1];
      out[i] = v;
      after += v * v;
    }
    // The filter may ring louder than the sound did, or without end.
    if (!(before > 0.2f * after)) {
      std::fill_n(out, count, 0.f);
    } else if (before < after) {
      const float ratio = std::sqrt((before + 1) / (after + 1));
      for (int i = 0; i < count; i++)
        out[i] *= i < celtOverlap ? 1 - (1 - ratio) * celtWindow120[i] : ratio;
    }
  }
  s.prefilterAndFold = true;
}

// The repeated sound goes on behind the frame. What a frame leaves there is folded and windowed and
// had no post-filter yet, so this becomes the same, and the next frame can be added to it.
void celtDecoder::foldTail() {
  State& s = state_;
  auto undo = [](celtComb comb) {
    comb.gain = -comb.gain;
    return comb;
  };
  const float* const w = celtWindow120;
  for (int ch = 0; ch < channels_; ch++) {
    float* const tail = s.decodeMem[ch] + kHistory;
    float t[celtOverlap];
    combFilter(t, tail, undo(s.postfilterOld), undo(s.postfilter), celtOverlap, 0);
    for (int i = 0; i < celtOverlap / 2; i++) {
      const int j = celtOverlap - 1 - i;
      const float a = w[i] * t[j] + w[j] * t[i];
      tail[i] = w[j] * a;
      tail[j] = w[i] * a;
    }
  }
  s.prefilterAndFold = false;
}

}  // namespace zoruduzo::opus
