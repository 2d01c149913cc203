// The CELT layer of an Opus stream, written: frames of 2.5, 5, 10 or 20 ms at 48 kHz.
//
//   celtEncoder celt(2);
//   celt.vbrRate = 64 * 160;
//   celt.analysis = state.run(pcm, 2);
//   base::Result<int> bytes = celt.encode(pcm, 960, body);
//
// Used by one task at a time. A frame shapes the next ones, so all are encoded in order.
#pragma once

#include <span>

#include "base/error.h"
#include "zoruduzo/opus/celt/decisions.h"
#include "zoruduzo/opus/celt/pitch.h"

namespace zoruduzo::opus {

inline constexpr base::ErrorValue errCELTEncode{"opus: CELT frame does not fit"};

class celtEncoder {
 public:
  explicit celtEncoder(int channels) : channels_(channels) {}  // 1 or 2

  // The bands to code, as the decoder has them.
  int start = 0, end = celtBands;
  // Eighths of a bit that a frame has on average; 0: each fills its budget.
  int vbrRate = 0;
  // About the next frame: what its tonality is, and whether SILK found a voice in it.
  analysisInfo analysis;
  bool silkVoiced = false;

  // Interleaved samples, n a channel, to a frame of at most out.size() bytes, from 2 to 1275;
  // gives how many it takes.
  base::Result<int> encode(std::span<const float> pcm, int n, std::span<uint8_t> out);
  // The same behind what is in the coder already; `bytes` counts that too. The caller finishes the
  // coder.
  base::Result<int> encodeTo(ecEnc& enc, std::span<const float> pcm, int n, int bytes);

  uint32_t rng() const { return rng_; }  // the coder's final one of the last frame

 private:
  static constexpr int kHistory = celtCombMaxPeriod, kLongest = 960;

  // All that is known of a frame while it is written.
  struct Frame {
    ecEnc& enc;
    int n, lm;
    int bytes;                            // its size so far
    int available;                        // without what SILK has taken
    int effBytes;                         // what it has on average
    int equivRate;                        // bits a second, as 20 ms frames would have them
    float (*pre)[kHistory + kLongest];    // high frequencies raised, behind the history
    float (*in)[celtOverlap + kLongest];  // and then with the pitch taken out
    celtTone tone;
    celtTransient transient;
    bool prefilter = false, pitchChange = false;
    float temporalVBR = 0;
    celtEnergies bandE{}, bandLogE{}, bandLogE2{}, error{};  // bandLogE2 is that of a long block
    celtBandInts boosts{};
    int totalBoost = 0;  // of boosts

    int total() const { return bytes * 8; }
  };

  bool preemphasis(std::span<const float> pcm, Frame& f);
  int silence(Frame& f);

  void prefilter(Frame& f);
  float findPitch(const Frame& f, int& period) const;
  float pitchThreshold(const Frame& f, int period, float& gain) const;
  bool filter(const Frame& f, celtComb next);

  void transform(Frame& f, bool shortBlocks, float* freq) const;
  void spectrum(Frame& f, float* x);
  void followVolume(Frame& f);
  int resolution(const Frame& f, const celtDynalloc& dynalloc, const celtSpectrum& x,
                 celtBandInts& tfRes) const;
  int spreading(const Frame& f, const celtDynalloc& dynalloc, const celtSpectrum& x);
  void writeBoosts(Frame& f, const celtDynalloc& dynalloc, const celtBandInts& caps) const;
  void chooseIntensity(int equivRate);
  int trim(Frame& f, const celtSpectrum& x);

  // Of frames whose sizes follow the sound.
  void vbrShrink(Frame& f, int tell, const celtDynalloc& dynalloc);
  int computeVBR(const Frame& f, int base, const celtDynalloc& dynalloc) const;
  void vbrSilence();
  double vbrStep();

  const int channels_;
  uint32_t rng_ = 0;
  bool first_ = true;  // no frame came before

  float preemphMem_[2]{};
  float preMem_[2][kHistory]{};  // the ends of the last frames' `pre` and `in`
  float inMem_[2][celtOverlap]{};
  celtComb prefilter_;

  celtEnergies oldBandE_{}, energyError_{};  // as the decoder has them, and what they lack
  int lastCoded_ = 0;                        // codedBands of the last frame
  int consecTransient_ = 0;                  // frames of short blocks in a row
  celtSpread spread_;
  int intensity_ = 0;
  float stereoSaving_ = 0;
  float specAvg_ = 0;  // of the volume

  // Eighths of a bit: what was spent too much, and what makes up for how far frames miss their
  // target on average. And the frames that this average has seen.
  int vbrReservoir_ = 0, vbrOffset_ = 0, vbrCount_ = 0;
};

}  // namespace zoruduzo::opus
