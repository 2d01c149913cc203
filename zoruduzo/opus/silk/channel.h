// One channel of the SILK decoder. The encoder's are built on it, to know what every decoder has:
//
//   silkChannel m;
//   m.init();
//   m.nbSubfr = 4;                       // before setFs
//   if (Err err = m.setFs(16, 48000)) ...
//   for each frame:
//     m.indices = ...;                   // what the frame says
//     silkControl ctl;
//     m.decodeParameters(ctl, cond);
//     m.decodeCore(ctl, xq, pulses);
//     m.decoded(ctl, xq);                // makes the frame the past of the next one
//
// It is a plain value of 6 KB: copy it to try something, or only the fields that change.
#pragma once

#include "zoruduzo/opus/range/range.h"
#include "zoruduzo/opus/silk/fixed.h"
#include "zoruduzo/opus/silk/nlsf.h"
#include "zoruduzo/opus/silk/resampler.h"
#include "zoruduzo/opus/silk/tables.h"

namespace zoruduzo::opus {

inline constexpr int silkMaxFrame = 320;   // samples: 20 ms at 16 kHz
inline constexpr int silkMaxPulses = 336;  // the same in whole blocks of 16, and one more

inline constexpr base::ErrorValue errSilkRate{
    "opus: SILK internal sampling rate is not 8, 12 or 16 kHz"};

enum { silkInactive = 0, silkUnvoiced = 1, silkVoiced = 2 };  // signal types

// How a frame refers to the one before it.
enum { codeIndependently = 0, codeIndependentlyNoLTPScaling = 1, codeConditionally = 2 };

// What a frame says beside its pulses.
struct silkIndices {
  int8_t gains[4] = {};     // one a subframe
  int8_t nlsf[17] = {};     // the first stage's index, then the residuals
  int16_t lagIndex = 0;     // pitch lag, above the least one
  int8_t contourIndex = 0;  // how it moves from subframe to subframe
  int8_t signalType = 0;    // silkInactive ...
  int8_t quantOffset = 0;   // 0 low, 1 high
  int8_t nlsfInterpQ2 = 0;  // 4: the first half has the same filter
  int8_t perIndex = 0;      // which LTP codebook
  int8_t ltpIndex[4] = {};  // its vector for each subframe
  int8_t ltpScaleIndex = 0;
  int8_t seed = 0;  // 0 to 3
};

// The same as numbers to synthesise with.
struct silkControl {
  int pitchL[4] = {};
  int32_t gainsQ16[4] = {};
  int16_t predCoefQ12[2][16] = {};  // of the two halves
  int16_t ltpCoefQ14[20] = {};      // five a subframe
  int32_t ltpScaleQ14 = 0;
};

struct silkPLC {  // what conceals a lost frame
  int32_t pitchLQ8 = 0;
  int16_t ltpCoefQ14[5] = {};
  int16_t prevLPCQ12[16] = {};
  bool lastFrameLost = false;
  int32_t randSeed = 0;
  int16_t randScaleQ14 = 0;
  int32_t concEnergy = 0;
  int concEnergyShift = 0;
  int16_t prevLTPScaleQ14 = 0;
  int32_t prevGainQ16[2] = {};
  int fsKHz = 0, nbSubfr = 0, subfrLength = 0;
};

struct silkCNG {  // comfort noise, like the background before the loss
  int32_t excBufQ14[silkMaxFrame] = {};
  int16_t smthNLSFQ15[16] = {};
  int32_t synthState[16] = {};
  int32_t smthGainQ16 = 0;
  int32_t randSeed = 0;
  int fsKHz = 0;
};

struct silkChannel {
  int32_t sLPCQ14Buf[16] = {};        // short-term synthesis
  int32_t excQ14[silkMaxFrame] = {};  // the last frame's excitation
  int16_t outBuf[480] = {};           // the last ltpMemLength samples, and room for two subframes
  int lagPrev = 0;
  int lastGainIndex = 0;
  int fsKHz = 0, fsAPIHz = 0;  // inside, and what the resampler gives out
  int nbSubfr = 0;             // of 5 ms: 2 or 4
  int frameLength = 0, subfrLength = 0, ltpMemLength = 0;  // samples
  int lpcOrder = 0;
  int16_t prevNLSFQ15[16] = {};
  bool firstFrameAfterReset = false;
  const nlsfCB* cb = nullptr;
  const uint8_t* pitchLagLowBitsICDF = nullptr;
  const uint8_t* pitchContourICDF = nullptr;
  int32_t prevGainQ16 = 0;
  silkIndices indices;       // of the frame at hand
  int ecPrevSignalType = 0;  // of the frame read or written before it
  int16_t ecPrevLagIndex = 0;
  int vadFlags[3] = {};
  int nFramesDecoded = 0, nFramesPerPacket = 0;
  int prevSignalType = 0;
  silkResampler resampler;
  silkPLC plc;
  silkCNG cng;
  int lossCnt = 0;  // frames made up in a row

  void init();  // as before the first frame
  // The inner rate in kHz, and that of the output; nbSubfr must be right already.
  base::Err setFs(int fsKHz, int fsAPIHz);
  // Clears what frames build on, for a channel that was not coded for a while.
  void forget();

  // frameLength samples: the packet's next frame, or one made up for it.
  void decodeFrame(ecDec& dec, int16_t* out, int condCoding, bool lbrr);
  void concealFrame(int16_t* out);

  // The steps of decodeFrame: symbols to `indices`, these to a silkControl, and with the pulses
  // of the frame to samples, which the next frame builds on.
  void decodeIndices(ecDec& dec, int frameIndex, bool lbrr, int condCoding);
  void decodeParameters(silkControl& ctl, int condCoding);
  void decodeCore(silkControl& ctl, int16_t* xq, const int32_t* pulses);
  void decoded(const silkControl& ctl, const int16_t* out);

 private:
  void gainsDequant(int32_t* gainQ16, bool conditional);
  void remember(const silkControl& ctl, const int16_t* out);

  void plcReset();
  void plcStep(silkControl& ctl, int16_t* frame, bool lost);
  void plcUpdate(const silkControl& ctl);
  void plcConceal(silkControl& ctl, int16_t* frame);
  void plcGlue(int16_t* frame, int length);
  void cngReset();
  void cngStep(const silkControl& ctl, int16_t* frame, int length);
};

// `pulses` holds silkMaxPulses; those behind the frame are of no sample.
void silkDecodePulses(ecDec& dec, int32_t* pulses, int signalType, int quantOffset,
                      int frameLength);

// The gain of an index, 0 to 63.
inline int32_t silkGainQ16(int index) {
  return log2lin(std::min(((1907825 * index) >> 16) + 2090, 3967));
}

// The lags of the subframes.
void silkDecodePitch(int lagIndex, int contourIndex, int* lags, int fsKHz, int nbSubfr);

}  // namespace zoruduzo::opus
