// The CELT layer of an Opus stream: frames of 2.5, 5, 10 or 20 ms at 48 kHz to samples.
//
// Used by one task at a time. A frame shapes the next ones, so all are decoded in order, and a
// lost one is made up.
#pragma once

#include <span>

#include "base/error.h"
#include "zoruduzo/opus/celt/bands.h"
#include "zoruduzo/opus/celt/pitch.h"

namespace zoruduzo::opus {

inline constexpr base::ErrorValue errCELTPacket{"opus: invalid CELT frame"};

class celtDecoder {
 public:
  explicit celtDecoder(int channels) : channels_(channels) {}  // 1 or 2
  void reset();                                                // keeps the five settings below

  // The bands that frames have. 17 and up belong to the sound above 8 kHz.
  int start = 0, end = celtBands;
  int downsample = 1;  // 48000 over the output's rate

  // n is the frame's length at 48 kHz, c its channels; `dec` stands where the frame begins and ends
  // with it. n / downsample frames of interleaved samples go to pcm. After errCELTPacket for a
  // frame that is too short for its symbols they are there all the same.
  base::Err decode(ecDec& dec, int n, int c, std::span<float> pcm);
  // Makes up a frame.
  base::Err conceal(std::span<float> pcm, int n);

  uint32_t rng() const { return state_.rng; }  // the coder's final one of the last frame

 private:
  static constexpr int kHistory = 2048, kOrder = 24;
  enum FrameType { decoded, repeated, noise, none };

  // What a reset clears.
  struct State {
    State();
    // The output before the post-filter's future and the de-emphasis, and what its last block has
    // for the next one.
    float decodeMem[2][kHistory + celtOverlap] = {};
    float oldBandE[2 * celtBands] = {}, oldLogE[2 * celtBands], oldLogE2[2 * celtBands];
    float backgroundLogE[2 * celtBands] = {};
    float preemphMem[2] = {};
    celtComb postfilter, postfilterOld;
    uint32_t rng = 0;
    int lossDuration = 0, plcDuration = 0;  // since the last decoded frame, in 2.5 ms
    FrameType lastFrameType = none;
    bool skipPLC = true;            // the next loss is filled with noise
    bool prefilterAndFold = false;  // the overlap belongs to a repeated period
    int lastPitchIndex = 0;
    float lpc[2][kOrder] = {};
  };

  void afterLoss(int lm);
  void tfDecode(celtShapes& frame, ecDec& dec) const;
  celtBandInts boosts(const celtBandInts& caps, int c, int lm, int& budget, ecDec& dec) const;
  void remember(int c, int lm, bool transient);

  void log2Amp(float* bandE, int c) const;
  void denormalise(const float* x, float* freq, const float* bandE, int n) const;
  void inverseMDCTs(const float* freq, int n, bool shortBlocks);
  void shiftHistory(int n);
  void postfilter(int n, celtComb next);
  void deemphasis(float* pcm, int n);

  void decodeLost(float* pcm, int n, int lm);
  void noiseLost(int n, int lm);
  void pitchLost(int n);
  void foldTail();

  const int channels_;
  State state_;
};

}  // namespace zoruduzo::opus
