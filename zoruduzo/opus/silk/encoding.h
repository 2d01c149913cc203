// The records that the parts of the SILK encoder hand to each other: the analysis of a frame,
// the quantiser's settings and state, the voice detector's state, and the rates' tables. Their
// operations are declared here by those who build them.
#pragma once

#include <vector>

#include "zoruduzo/opus/silk/channel.h"

namespace zoruduzo::opus {

// What follows from the inner rate and the length of a frame.
struct silkRate {
  int fs = 0;               // kHz
  int frame = 0, nsub = 0;  // samples and subframes of a frame
  const nlsfCB* cb = nullptr;
  const uint8_t* contourICDF = nullptr;
  const uint8_t* lagLowICDF = nullptr;
  int bw = 0;  // bandwidth: 0 narrow, 1 medium, 2 wide
};

struct silkVAD {
  int32_t anaState[2] = {}, anaState1[2] = {}, anaState2[2] = {};  // of the band splitters
  int32_t xnrgSubfr[4] = {};
  int32_t nrgRatioSmthQ8[4] = {};
  int16_t hpState = 0;
  int32_t nl[4] = {}, invNL[4] = {}, noiseLevelBias[4] = {};
  int32_t counter = 0;
};

// The quantiser, from frame to frame.
struct silkNSQ {
  int16_t xq[640] = {};          // what a decoder will give out: the past, then the frame
  int32_t sLTPShpQ14[640] = {};  // laid out likewise
  int32_t sLPCQ14[96] = {};
  int32_t sAR2Q14[24] = {};
  int32_t sLFARShpQ14 = 0, sDiffShpQ14 = 0;
  int lagPrev = 100;
  int sLTPBufIdx = 0, sLTPShpBufIdx = 0;
  int32_t prevGainQ16 = 65536;
  bool rewhite = false;
};

// The quantiser's settings for one frame.
struct nsqControl {
  int16_t predCoefQ12[2][16] = {};
  int16_t ltpCoefQ14[20] = {};
  int16_t arQ13[96] = {};  // 24 a subframe
  int32_t harmShapeQ14[4] = {}, tiltQ14[4] = {};
  int32_t lfShpQ14[4] = {};  // AR in the upper half, MA in the lower
  int32_t gainsQ16[4] = {};
  int pitchL[4] = {};
  int32_t lambdaQ10 = 0, ltpScaleQ14 = 0;
  int signalType = 0, quantOffset = 0, nlsfInterpQ2 = 0, seed = 0;
  int nbSubfr = 0, subfrLen = 0, ltpMemLen = 0, predOrder = 0;
  int shapeOrder = 24;
  int32_t warpingQ16 = 0;
  int nStates = 4;
  int frameLen = 0;
};

// What the analysis of one frame found.
struct silkFrameCtl {
  silkIndices ix;
  int pitchL[4] = {};
  double predCoef[2][16] = {};
  double ltpCoef[20] = {};
  double ar[96] = {};
  double lfMA[4] = {}, lfAR[4] = {}, tilt[4] = {}, harmShape[4] = {};
  double gains[4] = {};
  int32_t gainsUnqQ16[4] = {};
  int8_t lastGainIndexPrev = 0;  // before this frame's gains
  double lambda = 0;
  double ltpPredCodGain = 0;  // dB
  double predGain = 0;
  double codingQuality = 0, inputQuality = 0;  // 0 to 1
  double resNrg[4] = {};
  double ltpScale = 0;
};

// The analysis of one channel, from frame to frame.
struct silkChanEnc {
  int fs = 0, nbSubfr = 0, subfrLen = 0, frameLen = 0, ltpMemLen = 0;
  int laShape = 0, laPitch = 0;  // samples behind the frame that are known
  int predOrder = 0, pitchWinLen = 0, shapeWinLen = 0;
  int32_t warpingQ16 = 0;
  const nlsfCB* cb = nullptr;
  std::span<const int16_t> cbWght;
  std::span<const uint8_t> cbRates;
  int32_t invStepQ6 = 0;
  std::vector<double> xBuf;  // ltpMemLen, frameLen and laShape samples
  silkNSQ nsq;
  silkVAD vad;
  int8_t lastGainIndex = 10;
  double harmShapeSmth = 0, tiltSmth = 0;
  int prevLag = 100, prevSignalType = 0;
  double ltpCorr = 0;
  int32_t sumLogGainQ7 = 0;
  int16_t prevNLSFq[16] = {};
  bool firstFrame = true;
  int frameCounter = 0;
  int32_t snrQ7 = 0;  // this and the rest are set for each frame
  int32_t lastSpeechQ8 = 0, speechQ8 = 0, tiltQ15 = 0;
  int32_t qualityQ5[4] = {};
};

}  // namespace zoruduzo::opus
