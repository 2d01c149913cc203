// What the CELT encoder finds out about a frame, to choose what the format leaves open.
//
// Sound in time is one array for each channel, with 32768 as full scale and the high frequencies
// raised, and begins 120 samples before the frame. A spectrum has 120 << lm lines a channel, one
// channel after the other, each band a unit vector. Nothing here keeps state but what a caller
// passes to be changed.
#pragma once

#include "zoruduzo/opus/celt/energyenc.h"
#include "zoruduzo/opus/celt/tonality.h"

namespace zoruduzo::opus {

using celtSound = std::span<const float* const>;  // one or two channels
struct celtSpectrum {
  const float* x;
  int c, lm;
  const float* band(int i, int channel = 0) const {
    return x + channel * (120 << lm) + (celtEBand5ms[i] << lm);
  }
  int width(int i) const { return celtWidth(i) << lm; }
};

// ---- In time ----

struct celtTone {
  float freq = -1;        // radians a sample; -1: there is none
  float toneishness = 0;  // up to 1, a pure tone
};
celtTone toneDetect(celtSound in, int length);

struct celtTransient {
  bool isTransient = false;  // an attack that would spread over a long block
  bool weak = false;         // one that is better left in a long block at this rate
  float tfEstimate = 0;      // how sudden it is, from 0 to 1
  int tfChan = 0;            // the channel with the strongest attack
};
celtTransient transientAnalysis(celtSound in, int length, bool allowWeak, celtTone tone);
// Whether the energies of a long block rose so much that it hides an attack.
bool patchTransientDecision(const celtEnergies& now, const celtEnergies& before, int end, int c);

// ---- Time or frequency ----

// The better resolution of each band, to tfRes as a flag; gives tf_select. `lambda` is the
// cost of a change from band to band.
int tfAnalysis(const celtSpectrum& x, int end, bool isTransient, celtBandInts& tfRes, int lambda,
               float tfEstimate, int tfChan, const celtBandInts& importance);
// Writes the flags, and turns them into the changes that they stand for.
void tfEncode(int start, int end, bool isTransient, celtBandInts& tfRes, int lm, int tfSelect,
              ecEnc& enc);

struct celtSpread {
  int tonalAverage = 256;
  int hfAverage = 0;
  int tapset = 0;  // of the prefilter, which suits how the high bands look
};
int spreadingDecision(const celtSpectrum& x, int end, const celtBandInts& weight, bool updateHF,
                      celtSpread& state);

// ---- Stereo ----

bool stereoAnalysis(const celtSpectrum& x);  // left and right are better coded apart
// log2 of what the channels don't have in common; `saving` follows it slowly.
float updateStereoSaving(const celtSpectrum& x, int intensity, float& saving);

// ---- Where the bits go ----

// How much the bits lean towards the low bands, 0 to 10 with 5 for not at all. The first is for
// low rates.
int allocTrimAnalysis(const celtEnergies& bandLogE, int end, int c, float logXC, float tfEstimate,
                      const analysisInfo& info);
int allocTrimRFC(const celtSpectrum& x, const celtEnergies& bandLogE, int end);

struct celtDynalloc {
  celtBandInts offsets{};       // boosts, counted in boostUnit
  celtBandInts importance{};    // of a band's resolution
  celtBandInts spreadWeight{};  // of its say in the spreading
  int totBoost = 0;             // all boosts in eighths of a bit
  float maxDepth = 0;           // of the signal above the noise that nobody hears
};
struct celtFrameKind {
  int start, end, c, lm;
  bool isTransient, vbr;
  int effBytes;  // the frame's size
};
celtDynalloc dynallocAnalysis(const celtFrameKind& frame, const celtEnergies& bandLogE,
                              const celtEnergies& bandLogE2, const celtEnergies& oldBandE,
                              celtTone tone, const analysisInfo& info);

}  // namespace zoruduzo::opus
