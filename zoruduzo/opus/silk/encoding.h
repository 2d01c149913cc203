// One channel of the SILK encoder: what it finds out about a frame, how it turns samples to pulses,
// and how it writes them.
//
//   silkChanEnc c(16, 4);  // 16 kHz, frames of 4 subframes
//   for each frame:
//     c.push(samples, c.vad.run(samples, 16));
//     c.codeFrame(enc, active, cond, rate, maxBits, exact);
//
// It looks 5 ms ahead, so a frame is written when the one after it is pushed in part. All are
// plain values without locks.
#pragma once

#include <vector>

#include "zoruduzo/opus/silk/channel.h"

namespace zoruduzo::opus {

// Tells speech from noise that stays the same. It follows the noise in four bands: the upper half
// of the spectrum (3), the quarter below (2), and two eighths.
struct silkVAD {
  struct Result {
    int32_t speechQ8 = 0;        // 0 to 255
    int32_t tiltQ15 = 0;         // above 0: most of it is low
    int32_t qualityQ15[4] = {};  // how far each band is above its noise
  };
  static constexpr int32_t active = 12;  // from this speechQ8 on a frame counts as speech

  int32_t anaState[2] = {}, anaState1[2] = {}, anaState2[2] = {};  // of the band splitters
  int32_t xnrgSubfr[4] = {};                                       // energy of the last quarter
  int32_t nrgRatioSmthQ8[4] = {25600, 25600, 25600, 25600};
  int16_t hpState = 0;
  int32_t nl[4] = {5000, 2500, 1600, 1200};  // the noise, and one over it
  int32_t invNL[4] = {INT32_MAX / 5000, INT32_MAX / 2500, INT32_MAX / 1600, INT32_MAX / 1200};
  int32_t counter = 15;  // of frames, up to 1000

  Result run(std::span<const int16_t> in, int fsKHz);  // one frame

 private:
  void noiseLevels(const int32_t* px);
};

// The quantiser's settings for one frame.
struct nsqControl : silkControl {
  int16_t arQ13[96] = {};  // 24 a subframe
  int32_t harmShapeQ14[4] = {}, tiltQ14[4] = {};
  int32_t lfShpQ14[4] = {};  // AR in the upper half, MA in the lower
  int32_t lambdaQ10 = 0;
  int signalType = 0, quantOffset = 0, nlsfInterpQ2 = 0, seed = 0;
  int nbSubfr = 0, subfrLength = 0, ltpMemLength = 0, lpcOrder = 0;
  int32_t warpingQ16 = 0;
};

// The noise-shaping quantiser, from frame to frame.
struct silkNSQ {
  int16_t xq[640] = {};          // what a decoder gives out: the past, then room for a frame
  int32_t sLTPShpQ14[640] = {};  // laid out likewise
  int32_t sLPCQ14[16] = {};
  int32_t sAR2Q14[24] = {};
  int32_t sLFARShpQ14 = 0, sDiffShpQ14 = 0;
  int lagPrev = 100;
  int32_t prevGainQ16 = 65536;

  // One frame to pulses. Gives the seed (0 to 3) that a decoder needs for them. `wide` registers
  // make it faster.
  int delDec(const nsqControl& c, const int16_t* x16, int8_t* pulses,
             bool wide = __builtin_cpu_supports("avx2"));
};

// What the analysis of one frame found, beside its `indices`.
struct silkFrameCtl {
  int pitchL[4] = {};  // 0 when not voiced
  double predCoef[2][16] = {};
  double ltpCoef[20] = {};
  double ar[96] = {};
  double lfMA[4] = {}, lfAR[4] = {}, tilt[4] = {}, harmShape[4] = {};
  double gains[4] = {};
  int32_t gainsUnqQ16[4] = {};  // before they were quantised
  double lambda = 0;            // what a bit is worth to the quantiser
  double ltpPredCodGain = 0;    // dB
  double predGain = 0;
  double codingQuality = 0, inputQuality = 0;  // 0 to 1
  double resNrg[4] = {};
};

// Gains (Q16) to indices and back to what a decoder makes of them; `prev` is the last index.
void gainsQuant(int8_t* ind, int32_t* gQ16, int8_t& prev, bool conditional, int nb);

// The frame that m.indices and the pulses (one a sample) describe. `vad`: its flag in the packet.
// Brings m's memory of lags and signal types up to date.
void writeFrame(ecEnc& enc, silkChannel& m, const int8_t* pulses, bool vad, int cond);

// All of this goes on from frame to frame. What the frames before have left with a decoder is that
// of a silkChannel.
struct silkChanEnc : silkChannel {
  std::vector<int16_t> cbWght;       // Q9, of each first-stage vector
  const uint8_t (*cbRates)[9] = {};  // Q5 bits of the second stage's indices -4 to 4
  std::vector<double> xBuf;          // ltpMemLength, frameLength and ahead() samples
  silkNSQ nsq;
  silkVAD vad;
  double harmShapeSmth = 0, tiltSmth = 0;
  double ltpCorr = 0;        // 0 to 1, how well the pitch repeats
  int32_t sumLogGainQ7 = 0;  // of the pitch predictor, over the voiced frames in a row
  int frameCounter = 0;
  int32_t snrQ7 = 0;  // what the frame is to have, in dB
  silkVAD::Result voice;

  silkChanEnc(int fsKHz, int subframes);
  void reset();  // after frames that were left out

  // The newest frameLength samples; the frame to code is ahead() samples behind them.
  void push(std::span<const int16_t> in, const silkVAD::Result& about);
  int ahead() const { return subfrLength; }

  // Writes the frame so that `ec` holds at most maxBits then, if it can; `exact`: hardly fewer.
  void codeFrame(ecEnc& ec, bool active, int cond, int rate, int maxBits, bool exact);

  // The steps of codeFrame.
  void controlSNR(int rate);  // in bits a second
  silkFrameCtl analyse(int signalType, int cond);
  void setGains(silkFrameCtl& c, int32_t* gQ16, int cond);  // those nearest to these
  nsqControl makeNsqControl(const silkFrameCtl& c) const;
  void x16(int16_t* out) const;  // the frame's samples

 private:
  int32_t warpingQ16() const { return 983 * fsKHz; }  // of the noise's scale of frequencies
  void findPitchLags(silkFrameCtl& c, double* res);
  bool pitchCore(const double* frame, silkFrameCtl& c, double thr2);
  void noiseShapeAnalysis(silkFrameCtl& c, const double* pitchRes);
  void findPredCoefs(silkFrameCtl& c, const double* res);
  void findLPC(int16_t* nlsf, const double* x, double minInvGain);
  void processNLSFs(silkFrameCtl& c, int16_t* nlsf);
  void nlsfEncode(int16_t* nlsf, const int16_t* wQ2, int32_t muQ20);
  void processGains(silkFrameCtl& c, int cond);
};

}  // namespace zoruduzo::opus
