// What kind of sound it is: tones or noise, and where they are. The CELT encoder's choices for
// each packet rest on it.
//
// Used by one task at a time, and fed all packets in order.
#pragma once

#include <array>
#include <complex>
#include <cstdint>
#include <span>

namespace zoruduzo::opus {

struct analysisInfo {
  bool valid = false;       // something other than digital silence has been heard
  float tonality = 0;       // from 0, noise, to nearly 1, steady tones
  float tonalitySlope = 0;  // above 0: higher bands are more tonal
  float activity = 0;       // from 0, background, to 1
  float maxPitchRatio = 0;  // the energy below 3.2 kHz over that above it, at most 1
  uint8_t leakBoost[19]{};  // how far each band stands out of its neighbours, log2 units / 64
};

class analysisState {
 public:
  // One packet at 48 kHz, interleaved, ch 1 or 2; gives what is known of its frames.
  analysisInfo run(std::span<const float> pcm, int ch);

 private:
  static constexpr int kBands = 18, kBins = 240, kHeld = 720, kResults = 100;
  using Bins = std::array<float, kBins>;
  using Levels = std::array<float, kBands + 1>;

  void tonality(std::span<const float> pcm, int ch);
  float downmixResample(std::span<const float> pcm, int ch, float* y);
  void frame(float hpEner, analysisInfo& info);
  void phases(const std::complex<float>* x, Bins& tonality, Bins& noisiness);
  float track(int band, float logE);
  static void leakage(const Levels& level, analysisInfo& info);
  analysisInfo getInfo(int length);

  // For each bin the last phase, in turns, how it changed, and the fourth power of how that did.
  Bins angle_{}, dAngle_{}, d2Angle_{};
  // Mono at 24 kHz, of which the first 240 samples belong to the frame before too.
  std::array<float, kHeld> inmem_{};
  int memFill_ = 240;
  float hpEnerAccum_ = 0;  // energy above 12 kHz since the last frame
  float downmixState_[3]{};

  std::array<float, kBands> prevBandTonality_{};
  float prevTonality_ = 0;
  float e_[8][kBands]{};                        // band energies of the last frames
  std::array<float, kBands> lowE_{}, highE_{};  // the range of each band's log energy
  int eCount_ = 0;                              // the next slot of e_
  int count_ = 0;                               // frames so far, up to 10000

  std::array<analysisInfo, kResults> info_{};  // a ring
  int writePos_ = 0, readPos_ = 0;
  int readSubframe_ = 0;  // 2.5 ms steps since readPos_ moved
};

}  // namespace zoruduzo::opus
