// A frame is written in the order in which the decoder asks, and each choice must be made by the
// time its symbol is due. Many symbols are there only when enough bits are left, so every condition
// on tell() stands where the decoder has it.
//
// Before the transform the pitch is filtered out, which the decoder puts back in: that hides the
// noise of coding under the harmonics. It helps only where it makes the frame weaker.
//
// Frames of variable size begin with all the bytes that they may have. Once the last symbol is
// written that depends on the size, the frame shrinks to what its sound needs.

#include "zoruduzo/opus/celt/encoder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/opus/celt/bandsenc.h"

namespace zoruduzo::opus {
namespace {

// Below this rate the trim also looks at how tonal the sound is.
constexpr int kTrimRate = 52000;

// Points at the last n of `length` elements: the last 1000 of 3000 begin at p + 2000.
template <typename T>
T* endOf(T* p, int length, int n) {
  return p + length - n;
}

}  // namespace

// Gives the size of the frame, which can be less than out.size() when vbrRate is set. encodeTo
// refuses sizes below 2. A failure found only at the end leaves the state for the next frame
// already moved on.
base::Result<int> celtEncoder::encode(std::span<const float> pcm, int n, std::span<uint8_t> out) {
  if (out.size() > celtMaxPacket) return errCELTEncode;
  ecEnc enc(out.size());
  auto bytes = encodeTo(enc, pcm, n, int(out.size()));
  if (!bytes) return bytes;
  const std::vector<uint8_t> body = enc.done();
  if (enc.err) return errCELTEncode;
  std::copy(body.begin(), body.end(), out.begin());
  return bytes;
}

// The coder may already hold symbols of another layer; `bytes` counts them too. The steps share
// the state in f and in the members, so their order matters: the filter makes the transform's
// input, the transform gives the energies, and the boosts, intensity and trim must be settled
// before the size is.
base::Result<int> celtEncoder::encodeTo(ecEnc& enc, std::span<const float> pcm, int n, int bytes) {
  const int lm = celtSizeIndex(n), c = channels_;
  if (lm < 0)
    return base::errorf("opus: CELT cannot encode {} samples in a frame: use 2.5, 5, 10 or 20 ms",
                        n);
  if (bytes < 2 || bytes > celtMaxPacket || pcm.size() < size_t(n * c)) return errCELTEncode;

  // What there is to spend.
  const int filled = enc.tell() > 1 ? (enc.tell() + 4) >> 3 : 0;
  // What the side information of short frames costs above that of 20 ms frames, in bit/s. At 20
  // ms, 400 >> 3 is 50 and nothing is taken off; mono at 2.5 ms loses 60 * 350 = 21000. So
  // equivRate can be compared across frame sizes.
  const int overhead = (40 * c + 20) * ((400 >> lm) - 50);
  Frame f{.enc = enc, .n = n, .lm = lm, .bytes = bytes};
  f.effBytes = bytes - filled;
  f.equivRate = (bytes * 400 << (3 - lm)) - overhead;
  if (vbrRate > 0) {
    // vbrRate is in eighths of a bit for each frame, hence 64 to a byte.
    f.effBytes = vbrRate >> 6;
    f.equivRate = std::min(f.equivRate, vbrRate * 6000 / n - overhead);
    // The reservoir holds what earlier frames spent above the rate. With a rate of 10240 (160
    // bytes) and an empty reservoir a frame may take 320 bytes; with 5120 owed only 240.
    const int allowed = std::max(2, (2 * vbrRate - vbrReservoir_) >> 6);
    if (allowed < bytes) enc.shrink(size_t(f.bytes = allowed));
  }
  // Only now, as the size may just have shrunk.
  f.available = f.bytes - filled;

  float pre[2][kHistory + kLongest], in[2][celtOverlap + kLongest];
  f.pre = pre;
  f.in = in;
  const bool silent = preemphasis(pcm, f);
  // The flag for silence exists only if nothing was written before. Behind another layer's symbols
  // a silent frame goes the normal way, which the small terms added to the energies allow.
  if (enc.tell() <= 1) {
    enc.bitLogp(silent, 15);
    if (silent) return silence(f);
  }

  // In time.
  const float* recent[2];
  // The analysis sees the unfiltered sound, from the overlap before the frame up to its end.
  for (int k = 0; k < c; k++) recent[k] = pre[k] + kHistory - celtOverlap;
  const celtSound sound(recent, size_t(c));
  f.tone = toneDetect(sound, n + celtOverlap);
  if (lm > 0) {
    const bool allowWeak = start > 0 && f.effBytes < 15 && !silkVoiced;
    f.transient = transientAnalysis(sound, n + celtOverlap, allowWeak, f.tone);
  }
  // An attack rules out a pure tone: findPitch asks for more than 0.99, so it takes its path for
  // tones only when tfEstimate is below 0.01.
  f.tone.toneishness = std::min(f.tone.toneishness, 1 - f.transient.tfEstimate);
  // Must come before the spectrum, as it fills the transform's input.
  prefilter(f);

  // The energies.
  float x[2 * kLongest] = {};
  spectrum(f, x);
  const bool isTransient = f.transient.isTransient;
  quantCoarseEnergy(start, end, f.bandLogE, oldBandE_, f.error, f.total(), enc, c, lm, f.available,
                    first_);

  // How the bits are spent.
  const celtSpectrum lines{x, c, lm};
  const celtBandInts caps = celtCaps(c, lm);
  const celtDynalloc dynalloc =
      dynallocAnalysis({start, end, c, lm, isTransient, vbrRate > 0, f.effBytes}, f.bandLogE,
                       f.bandLogE2, oldBandE_, f.tone, analysis);
  celtShapes how{start, end, lm, c, isTransient, spreadNormal, {}, 0, false};
  const int select = resolution(f, dynalloc, lines, how.tfRes);
  tfEncode(start, end, isTransient, how.tfRes, lm, select, enc);
  // With fewer than 4 bits left there is no symbol, and the shapes are coded with spreadNormal.
  if (enc.tell() + 4 <= f.total()) {
    how.spread = spreading(f, dynalloc, lines);
    enc.icdf(how.spread, spreadICDF, 5);
  }
  writeBoosts(f, dynalloc, caps);
  // In eighths of a bit, behind the boosts but before the trim. vbrShrink adds its target to this.
  const int tell = int(enc.tellFrac());
  const bool dualStereo = c == 2 && lm > 0 && stereoAnalysis(lines);
  // trim and computeVBR both read intensity_, so it has to be set before them.
  if (c == 2) chooseIntensity(f.equivRate);
  const int allocTrim = trim(f, lines);
  // The trim's own condition still used the old size. The allocation below must use the new one,
  // so the shrinking stands between the two.
  if (vbrRate > 0) vbrShrink(f, tell, dynalloc);

  int bits = 8 * f.total() - int(enc.tellFrac()) - 1;
  // One whole bit is held back for a flag written after the shapes, if enough are left: at 20 ms 8
  // * (3 + 2) = 40 eighths, or 5 bits. The allocation and totalBits both leave it out, so the
  // shapes cannot spend it.
  const int collapseBit = isTransient && lm >= 2 && bits >= 8 * (lm + 2) ? 8 : 0;
  bits -= collapseBit;
  celtAlloc alloc;
  alloc.enc = &enc;
  alloc.prev = lastCoded_;
  alloc.intensity = c == 2 ? intensity_ : celtBands;
  alloc.dualStereo = dualStereo;
  computeAllocation(alloc, start, end, f.boosts, caps, allocTrim, bits, c, lm, nullptr);
  // Also read by computeVBR, which runs before the allocation and so works with the last frame's
  // count.
  lastCoded_ = alloc.codedBands;

  // The rest of the energies, and the shapes.
  quantFineEnergy(start, end, oldBandE_, f.error, alloc.ebits, enc, c);
  how.totalBits = 8 * f.total() - collapseBit;
  quantAllBandsEnc(how, alloc, x, f.bandE, enc);
  // The first two transient frames in a row set the flag; from the third on it is 0, as
  // consecTransient_ is counted up only further down.
  if (collapseBit) enc.bits(consecTransient_ < 2, 1);
  // Takes the whole bits that the shapes left over.
  quantEnergyFinalise(start, end, oldBandE_, f.error, alloc.ebits, alloc.finePriority,
                      f.total() - enc.tell(), enc, c);

  // For the next frame.
  for (int k = 0; k < c; k++)
    for (int i = start; i < end; i++) {
      const size_t at = size_t(celtBands * k + i);
      // The next frame takes a quarter of this off its energies in spectrum, so at most 0.125.
      energyError_[at] = std::clamp(f.error[at], -0.5f, 0.5f);
    }
  // A later frame with a higher `end` then starts those bands from 0 and not from old values.
  for (int k = 0; k < 2; k++)
    std::fill_n(oldBandE_.begin() + celtBands * k + end, celtBands - end, 0.f);
  if (c == 1) std::copy_n(oldBandE_.begin(), celtBands, oldBandE_.begin() + celtBands);
  consecTransient_ = isTransient ? consecTransient_ + 1 : 0;
  first_ = false;
  rng_ = enc.rng;
  if (enc.err) return errCELTEncode;
  return f.bytes;
}

// Raises the high frequencies, which are weaker in most sounds. Gives whether all is 0.
bool celtEncoder::preemphasis(std::span<const float> pcm, Frame& f) {
  bool silent = true;
  for (int k = 0; k < channels_; k++) {
    float* out = std::copy_n(preMem_[k], kHistory, f.pre[k]);
    float mem = preemphMem_[k];
    for (int i = 0; i < f.n; i++) {
      float x = pcm[size_t(k + channels_ * i)] * celtSigScale;
      // A NaN would stay in the filter's memory and spoil all samples after it; infinities are
      // clamped.
      x = std::isnan(x) ? 0 : std::clamp(x, -65536.f, 65536.f);
      out[i] = x - mem;
      mem = 0.850006103515625f * x;
      // The output is tested, not the input: the first frame of zeros after a sound still holds
      // the filter's last value and is coded normally.
      silent = silent && out[i] == 0;
    }
    preemphMem_[k] = mem;
  }
  return silent;
}

// Called once the flag is written. The histories still move on by a frame, so that the next one
// finds its overlap.
int celtEncoder::silence(Frame& f) {
  for (int k = 0; k < channels_; k++) {
    std::copy_n(endOf(f.pre[k], kHistory + f.n, kHistory), kHistory, preMem_[k]);
    std::copy_n(endOf(preMem_[k], kHistory, celtOverlap), celtOverlap, inMem_[k]);
  }
  if (vbrRate > 0) {
    // Earlier checks keep f.bytes at 2 or more, so this gives exactly 2.
    f.bytes = std::min(f.bytes, 2);
    f.enc.shrink(size_t(f.bytes));
    vbrSilence();
  }
  // Counts all remaining bits as used, so that tell() ends at the frame's size.
  f.enc.nbitsTot += f.total() - f.enc.tell();
  oldBandE_.fill(celtSilenceLogE);
  prefilter_ = {celtCombMinPeriod, 0, 0};  // the decoder fades its own out, too
  first_ = false;
  rng_ = f.enc.rng;
  return f.bytes;
}

// ---- Pitch ----

float celtEncoder::findPitch(const Frame& f, int& period) const {
  constexpr int longest = kHistory - 2;
  constexpr float pi = std::numbers::pi_v<float>;
  if (f.tone.toneishness > 0.99f) {
    // A comb of one of the tone's multiples, as the tone itself may be too high for it.
    float freq = f.tone.freq;
    if (freq >= 3.1416f) freq = 3.141593f - freq;
    // The smallest multiple that brings the period to 16 samples or more. At 1 radian a sample it
    // is 3, as 1 < 3 * 0.39, and the period is 6π, rounded to 19.
    int multiple = 1;
    while (freq >= float(multiple) * 0.39f) multiple++;
    period = celtCombMinPeriod;
    // Below this one cycle is longer than about 1022 samples, and the shortest period stays.
    if (freq > 0.006148f)
      period = std::min(int(std::floor(0.5f + 2 * pi * float(multiple) / freq)), longest);
    return 0.75f;
  }
  // In mono pre[1] is not filled; the span below leaves it out.
  const float* pre[2] = {f.pre[0], f.pre[1]};
  float half[(kHistory + kLongest) / 2];
  pitchDownsample({pre, size_t(channels_)}, half, kHistory + f.n);
  // The search gives where in the history the best match begins, so its distance from the new
  // samples is the period.
  period = kHistory - pitchSearch(half + kHistory / 2, half, f.n, kHistory - celtCombMinPeriod);
  const float gain = removeDoubling(half, kHistory, celtCombMinPeriod, f.n, period,
                                    prefilter_.period, prefilter_.gain);
  period = std::min(period, longest);
  return 0.7f * gain;
}

// What the gain must reach for a filter that is worth its bits.
float celtEncoder::pitchThreshold(const Frame& f, int period, float& gain) const {
  float least = 0.2f;
  if (std::abs(period - prefilter_.period) * 10 > period) {
    least = 0.4f;
    if (f.transient.tfEstimate > 0.98f) gain = 0;
  }
  if (f.available < 25) least += 0.1f;
  if (f.available < 35) least += 0.1f;
  if (prefilter_.gain > 0.4f) least -= 0.1f;
  if (prefilter_.gain > 0.55f) least -= 0.1f;
  return std::max(least, 0.2f);
}

void celtEncoder::prefilter(Frame& f) {
  ecEnc& enc = f.enc;
  // Taken once and used again for the "off" flag below, so that both sides agree whether the
  // symbol is there.
  const bool room = enc.tell() + 16 <= f.total();
  celtComb next{celtCombMinPeriod, 0, 0};
  int steps = 0;
  if (f.available > 12 * channels_ && start == 0 && room) {
    float gain = findPitch(f, next.period);
    // From an earlier frame: this one's spreading is decided only after its spectrum.
    next.tapset = spread_.tapset;
    if (analysis.valid) gain *= analysis.maxPitchRatio;
    const float least = pitchThreshold(f, next.period, gain);
    f.prefilter = gain >= least;
    if (f.prefilter) {
      // A small change keeps the old gain, which falls on the same step again: 0.375 * 32 / 3 = 4,
      // so steps is 3 and the gain 4 * 0.09375.
      if (std::abs(gain - prefilter_.gain) < 0.1f) gain = prefilter_.gain;
      steps = std::clamp(int(std::floor(0.5f + gain * 32 / 3)) - 1, 0, 7);
      next.gain = 0.09375f * float(steps + 1);
    }
  }
  // Runs even without a new filter, because the old one must fade out and the transform needs its
  // input.
  if (!filter(f, next)) {
    f.prefilter = false;
    next.gain = 0;
  }

  // Two memories: inMem_ keeps the filtered end for the next overlap, preMem_ the unfiltered sound
  // for the next pitch.
  for (int k = 0; k < channels_; k++) {
    std::copy_n(endOf(f.in[k], celtOverlap + f.n, celtOverlap), celtOverlap, inMem_[k]);
    std::copy_n(endOf(f.pre[k], kHistory + f.n, kHistory), kHistory, preMem_[k]);
  }
  const float ratio = float(next.period) / float(std::max(prefilter_.period, 1));
  // Compares with the last frame's filter, so it must stand before prefilter_ is replaced.
  // computeVBR grants more bits for it.
  f.pitchChange = (next.gain > 0.4f || prefilter_.gain > 0.4f) &&
                  (!analysis.valid || analysis.tonality > 0.3f) && (ratio > 1.26f || ratio < 0.79f);
  prefilter_ = next;

  if (f.prefilter) {
    enc.bitLogp(1, 1);
    // A period of 100 gives p = 101, which has 7 bits: octave 2, then 101 - 64 = 37 in 6 bits.
    // Octaves 0 to 5 cover p from 16 to 1023.
    const int p = next.period + 1, octave = std::bit_width(unsigned(p)) - 5;
    enc.uint(uint32_t(octave), 6);
    enc.bits(uint32_t(p - (16 << octave)), 4 + octave);
    enc.bits(uint32_t(steps), 3);
    enc.icdf(next.tapset, tapsetICDF, 2);
  } else if (start == 0 && room) {
    enc.bitLogp(0, 1);
  }
}

// Makes the transform's input. False: the filter did no good, and fades out instead.
bool celtEncoder::filter(const Frame& f, celtComb next) {
  // The gains are negative since the comb here takes out what the decoder's adds. The period is
  // raised to the minimum in case none was set yet.
  const celtComb from{std::max(prefilter_.period, celtCombMinPeriod), -prefilter_.gain,
                      prefilter_.tapset};
  celtComb to{next.period, -next.gain, next.tapset};
  float before[2] = {}, after[2] = {};
  for (int k = 0; k < channels_; k++) {
    const float* x = f.pre[k] + kHistory;
    float* y = std::copy_n(inMem_[k], celtOverlap, f.in[k]);
    combFilter(y, x, from, to, f.n, celtOverlap);
    for (int i = 0; i < f.n; i++) {
      before[k] += std::abs(x[i]);
      after[k] += std::abs(y[i]);
    }
  }

  bool cancel = after[0] > before[0];
  if (channels_ == 2) {
    const float least0 = 0.25f * next.gain * before[0] + 0.01f * before[1];
    const float least1 = 0.25f * next.gain * before[1] + 0.01f * before[0];
    const float won0 = before[0] - after[0], won1 = before[1] - after[1];
    // Stereo is cancelled if one channel gets clearly louder or neither gets clearly weaker. With
    // a gain of 0.75 and 1000 in both, "clearly" is 187.5 + 10 = 197.5.
    cancel = -won0 > least0 || -won1 > least1 || (won0 < least0 && won1 < least1);
  }
  if (!cancel) return true;
  to.gain = 0;
  for (int k = 0; k < channels_; k++)
    combFilter(f.in[k] + celtOverlap, f.pre[k] + kHistory, from, to, f.n, celtOverlap);
  return false;
}

// ---- Spectrum ----

void celtEncoder::transform(Frame& f, bool shortBlocks, float* freq) const {
  // At 20 ms a long block has flat = 420, and 420 + 1080 + 420 fills the window of 1920. For short
  // blocks flat is 0.
  const int m = shortBlocks ? 120 : f.n, blocks = f.n / m, flat = (m - celtOverlap) / 2;
  const auto& mdct = fft::Mdct<float>::of(size_t(m), 2. / m);
  float block[2 * kLongest], lines[kLongest];
  // A window of 2m samples: it rises and falls over the overlap, and is 0 before and after.
  std::fill_n(block, flat, 0.f);
  std::fill_n(block + 2 * m - flat, flat, 0.f);
  for (int k = 0; k < channels_; k++) {
    float* const out = freq + k * f.n;
    for (int b = 0; b < blocks; b++) {
      std::copy_n(f.in[k] + m * b, m + celtOverlap, block + flat);
      for (int j = 0; j < celtOverlap; j++) {
        block[flat + j] *= celtWindow120[j];
        block[flat + m + j] *= celtWindow120[celtOverlap - 1 - j];
      }
      mdct.forward({block, size_t(2 * m)}, {lines, size_t(m)});
      for (int j = 0; j < m; j++) out[b + j * blocks] = lines[j];
    }
    for (int i = 0; i < celtBands; i++) {
      // Keeps the logarithm finite: an empty band has log2 of about -44.8 before its mean is taken
      // off.
      float sum = 1e-27f;
      for (int j = celtEBand5ms[i] << f.lm; j < celtEBand5ms[i + 1] << f.lm; j++)
        sum += out[j] * out[j];
      const size_t at = size_t(celtBands * k + i);
      f.bandE[at] = std::sqrt(sum);
      f.bandLogE[at] = float(std::log2(double(f.bandE[at]))) - celtEMeans[i];
    }
  }
}

void celtEncoder::spectrum(Frame& f, float* x) {
  // Without room for the flag the frame must use a long block, whatever the analysis found.
  const bool flag = f.lm > 0 && f.enc.tell() + 3 <= f.total();
  bool& isTransient = f.transient.isTransient;
  isTransient = isTransient && flag;

  float freq[2 * kLongest];
  transform(f, false, freq);
  f.bandLogE2 = f.bandLogE;
  // The late chance comes after the volume has been followed, as if it had been a long block.
  auto shorten = [&] {
    // With the scale of 2 / m, steady noise comes out 2^(lm / 2) times stronger in short blocks.
    // This brings the long block's energies to the same level.
    for (float& e : f.bandLogE2) e += 0.5f * float(f.lm);
    transform(f, true, freq);
  };
  if (isTransient) shorten();
  followVolume(f);
  if (flag && !isTransient && start == 0 &&
      patchTransientDecision(f.bandLogE, oldBandE_, end, channels_)) {
    shorten();
    isTransient = true;
    // From 0.2 on, computeVBR leaves temporalVBR out.
    f.transient.tfEstimate = 0.2f;
  }
  if (flag) f.enc.bitLogp(isTransient, 3);

  for (int k = 0; k < channels_; k++)
    for (int i = 0; i < celtBands; i++) {
      const size_t at = size_t(celtBands * k + i);
      // Gives each band unit length; bandE keeps the size taken out.
      const float scale = 1 / (f.bandE[at] + 1e-27f);
      for (int j = celtEBand5ms[i] << f.lm; j < celtEBand5ms[i + 1] << f.lm; j++)
        x[k * f.n + j] = scale * freq[k * f.n + j];
      // Leaning towards the last rounding keeps a steady band from wavering.
      if (i >= start && i < end && std::abs(f.bandLogE[at] - oldBandE_[at]) < 2)
        f.bandLogE[at] -= 0.25f * energyError_[at];
    }
}

// How loud the frame is in relation to those before it.
void celtEncoder::followVolume(Frame& f) {
  const float offset = f.transient.isTransient ? 0.5f * float(f.lm) : 0;
  float follow = -10, sum = 0;
  for (int i = start; i < end; i++) {
    // Falls by at most 1 from band to band, so a quiet band above a loud one counts as nearly as
    // loud.
    follow = std::max(follow - 1, f.bandLogE[size_t(i)] - offset);
    if (channels_ == 2) follow = std::max(follow, f.bandLogE[size_t(celtBands + i)] - offset);
    sum += follow;
  }
  f.temporalVBR = std::clamp(sum / float(end - start) - specAvg_, -1.5f, 3.f);
  // Follows by 2% a frame, so a lasting change of volume soon stops counting.
  specAvg_ += 0.02f * f.temporalVBR;
}

// ---- What the format leaves open ----

int celtEncoder::resolution(const Frame& f, const celtDynalloc& dynalloc, const celtSpectrum& x,
                            celtBandInts& tfRes) const {
  const bool isTransient = f.transient.isTransient;
  if (start == 0 && f.effBytes >= 15 * channels_ && f.tone.toneishness < 0.98f) {
    // 40 bytes give 514 and 160 bytes give 130; above 262 it stays at 80. The check above keeps
    // effBytes from being 0.
    const int lambda = std::max(80, 20480 / f.effBytes + 2);
    return tfAnalysis(x, end, isTransient, tfRes, lambda, f.transient.tfEstimate,
                      f.transient.tfChan, dynalloc.importance);
  }
  if (start > 0 && f.transient.weak) {
    tfRes.fill(1);
    return 0;
  }
  if (start > 0 && f.effBytes <= 14 && !silkVoiced) {
    tfRes.fill(0);
    return isTransient;
  }
  tfRes.fill(isTransient);
  return 0;
}

int celtEncoder::spreading(const Frame& f, const celtDynalloc& dynalloc, const celtSpectrum& x) {
  if (f.lm == 0 || f.available < 10 * channels_) return spreadNormal;
  return spreadingDecision(x, end, dynalloc.spreadWeight, f.prefilter && !f.transient.isTransient,
                           spread_);
}

void celtEncoder::writeBoosts(Frame& f, const celtDynalloc& dynalloc,
                              const celtBandInts& caps) const {
  int first = 6;
  for (int i = start; i < end; i++) {
    const int unit = boostUnit(channels_ * celtWidth(i) << f.lm);
    int logp = first, boost = 0;
    // Two steps are written as 1, 1, 0: the first costs 6 bits, the others one each. A boost
    // shrinks the budget for the rest, and at the cap or the budget's end no closing 0 is written.
    for (int steps = 0;
         int(f.enc.tellFrac()) + 8 * logp < 8 * f.total() - f.totalBoost && boost < caps[size_t(i)];
         steps++) {
      const bool more = steps < dynalloc.offsets[size_t(i)];
      f.enc.bitLogp(more, unsigned(logp));
      if (!more) break;
      boost += unit;
      f.totalBoost += unit;
      logp = 1;
    }
    f.boosts[size_t(i)] = boost;
    if (boost > 0) first = std::max(2, first - 1);
  }
}

// The band from which on both channels share a shape. It moves only when the rate clearly does.
void celtEncoder::chooseIntensity(int equivRate) {
  constexpr int thresholds[celtBands] = {1,  2,  3,  4,  5,  6,  7,  8,  16,  24, 36,
                                         44, 50, 56, 62, 67, 72, 79, 88, 106, 134};  // kbit/s
  constexpr int hysteresis[celtBands] = {1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2,
                                         2, 2, 2, 3, 3, 4, 5, 6, 8, 8};
  const int rate = equivRate / 1000, last = intensity_;
  int i = 0;
  while (i < celtBands && thresholds[i] <= rate) i++;
  // At 64 kbit/s the table gives 15, but from 14 it moves only at 62 + 3 = 65. The comparison with
  // i also keeps both indices inside the tables.
  if (i > last && rate < thresholds[last] + hysteresis[last]) i = last;
  if (i < last && rate > thresholds[last - 1] - hysteresis[last - 1]) i = last;
  intensity_ = std::clamp(i, start, end);
}

int celtEncoder::trim(Frame& f, const celtSpectrum& x) {
  // The symbol needs 6 bits beyond the boosts; without it the trim is 5.
  if (int(f.enc.tellFrac()) + 48 > 8 * f.total() - f.totalBoost) return 5;
  float logXC = 0;
  if (start > 0)
    stereoSaving_ = 0;
  else if (channels_ == 2)
    logXC = updateStereoSaving(x, intensity_, stereoSaving_);
  const int trim = f.equivRate < kTrimRate ? allocTrimAnalysis(f.bandLogE, end, channels_, logXC,
                                                               f.transient.tfEstimate, analysis)
                                           : allocTrimRFC(x, f.bandLogE, end);
  f.enc.icdf(trim, trimICDF, 7);
  return trim;
}

// ---- Variable size ----

// `tell` stands behind the boosts.
void celtEncoder::vbrShrink(Frame& f, int tell, const celtDynalloc& dynalloc) {
  const int base = vbrRate - 8 * (40 * channels_ + 20) + (vbrOffset_ >> (3 - f.lm));
  const int target = computeVBR(f, base, dynalloc);
  // What is written and promised to the boosts, rounded up to bytes, and 2 more.
  const int least = ((tell + f.totalBoost + 63) >> 6) + 2;
  int bytes = std::min(f.bytes, std::max(least, (tell + target + 32) >> 6));

  vbrReservoir_ += 64 * bytes - vbrRate;
  // Scaled to 20 ms, the unit of vbrOffset_. Targets above the rate lower the offset and so the
  // next bases.
  const int missed = (tell + target - vbrRate) * (1 << (3 - f.lm));
  vbrOffset_ -= int(vbrStep() * missed);
  // Unspent bytes are not saved but given to this frame: at a rate of 160 bytes and an empty
  // reservoir, 120 become 160. A frame goes below the rate only to pay back earlier ones, or where
  // f.bytes caps it.
  if (vbrReservoir_ < 0) {
    bytes += -vbrReservoir_ / 64;
    vbrReservoir_ = 0;
  }
  f.bytes = std::min(f.bytes, bytes);
  f.enc.shrink(size_t(f.bytes));
}

// The target in eighths of a bit, without what `tell` counts. Each step changes the result of
// those before it, so they cannot be reordered freely.
int celtEncoder::computeVBR(const Frame& f, int base, const celtDynalloc& dynalloc) const {
  const float tfEstimate = f.transient.tfEstimate;
  const int coded = lastCoded_ ? lastCoded_ : celtBands, shared = std::min(intensity_, coded);
  int bins = celtEBand5ms[coded] << f.lm;
  if (channels_ == 2) bins += celtEBand5ms[shared] << f.lm;
  const float bits = 8 * float(bins);  // one for each line

  int target = base;
  if (analysis.valid && analysis.activity < 0.4f) target -= int((0.4f - analysis.activity) * bits);
  if (channels_ == 2) {
    const int dof = (celtEBand5ms[shared] << f.lm) - shared;
    const float most = 0.8f * float(dof) / float(bins), saving = std::min(stereoSaving_, 1.f);
    // A saving below 0.1 makes the second term negative and raises the target.
    target -= std::min(int(most * float(target)), int((saving - 0.1f) * 8 * float(dof)));
  }
  target += dynalloc.totBoost - (19 << f.lm);
  target += int((tfEstimate - 0.044f) * 2 * float(target));
  if (analysis.valid) {
    target += int((std::max(0.f, analysis.tonality - 0.15f) - 0.12f) * bits * 1.2f);
    if (f.pitchChange) target += int(bits * 0.8f);
  }
  const int depth = int(dynalloc.maxDepth * 8 * float(channels_ * (celtEBand5ms[19] << f.lm)));
  // Quiet sound needs no more than its depth, but at least a quarter of the target stays.
  target = std::min(target, std::max(depth, target >> 2));
  // Only two thirds of the deviation from the base are kept.
  target = base + int(0.67f * float(target - base));
  if (tfEstimate < 0.2f) {
    const float amount = 0.0000031f * float(std::clamp(96000 - f.equivRate, 0, 32000));
    target += int(f.temporalVBR * amount * float(target));
  }
  return std::min(2 * base, target);
}

// How fast the average follows: at first each frame counts much.
double celtEncoder::vbrStep() { return vbrCount_ < 970 ? 1. / (vbrCount_++ + 21) : 0.001; }

void celtEncoder::vbrSilence() {
  // The 2 bytes of a silent frame are 128 eighths. The rest of its rate pays off the reservoir,
  // which stops at 0.
  vbrReservoir_ = std::max(0, vbrReservoir_ + 128 - vbrRate);
  vbrStep();  // it missed nothing
}

}  // namespace zoruduzo::opus
