// The life of a frame: symbols, parameters, samples, and then what a later loss will need.
// A frame that was lost takes the same road from its middle on.
//
// The history that the next frame predicts from is the sound before comfort noise and before the
// step between made up and true frames is smoothed: an encoder knows nothing of either.

#include "zoruduzo/opus/silk/channel.h"

namespace zoruduzo::opus {

void silkChannel::init() {
  *this = {};
  firstFrameAfterReset = true;
  prevGainQ16 = 65536;
  cngReset();
  plcReset();
}

base::Err silkChannel::setFs(int newKHz, int newAPIHz) {
  subfrLength = 5 * newKHz;
  if (newKHz != fsKHz || newAPIHz != fsAPIHz) {
    if (base::Err err = resampler.init(newKHz * 1000, newAPIHz)) return err;
    fsAPIHz = newAPIHz;
  }
  if (newKHz == fsKHz && subfrLength * nbSubfr == frameLength) return {};

  pitchContourICDF = silkContoursOf(newKHz, nbSubfr).icdf;
  if (newKHz != fsKHz) {
    ltpMemLength = 20 * newKHz;
    cb = newKHz == 16 ? &nlsfCBWB : &nlsfCBNBMB;
    lpcOrder = cb->order;
    pitchLagLowBitsICDF = newKHz == 8    ? silkUniform4ICDF
                          : newKHz == 12 ? silkUniform6ICDF
                                         : silkUniform8ICDF;
    forget();
  }
  fsKHz = newKHz;
  frameLength = subfrLength * nbSubfr;
  return {};
}

void silkChannel::forget() {
  firstFrameAfterReset = true;
  lagPrev = 100;
  lastGainIndex = 10;
  prevSignalType = silkInactive;
  std::fill(std::begin(outBuf), std::end(outBuf), int16_t(0));
  std::fill(std::begin(sLPCQ14Buf), std::end(sLPCQ14Buf), 0);
}

void silkChannel::decodeFrame(ecDec& dec, int16_t* out, int condCoding, bool lbrr) {
  int32_t pulses[silkMaxPulses];
  silkControl ctl;
  decodeIndices(dec, nFramesDecoded, lbrr, condCoding);
  silkDecodePulses(dec, pulses, indices.signalType, indices.quantOffset, frameLength);
  decodeParameters(ctl, condCoding);
  decodeCore(ctl, out, pulses);
  plcStep(ctl, out, false);
  decoded(ctl, out);
  cngStep(ctl, out, frameLength);
  plcGlue(out, frameLength);
}

void silkChannel::concealFrame(int16_t* out) {
  silkControl ctl;
  plcStep(ctl, out, true);
  remember(ctl, out);
  cngStep(ctl, out, frameLength);
  plcGlue(out, frameLength);
}

void silkChannel::decoded(const silkControl& ctl, const int16_t* out) {
  lossCnt = 0;
  prevSignalType = indices.signalType;
  firstFrameAfterReset = false;
  remember(ctl, out);
}

void silkChannel::remember(const silkControl& ctl, const int16_t* out) {
  int16_t* end = std::copy(outBuf + frameLength, outBuf + ltpMemLength, outBuf);
  std::copy_n(out, frameLength, end);
  lagPrev = ctl.pitchL[nbSubfr - 1];
}

}  // namespace zoruduzo::opus
