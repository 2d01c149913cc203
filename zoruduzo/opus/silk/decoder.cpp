// A packet has one, two or three frames. In front stand the flags of all of them: whether anybody
// speaks, and whether there is a second, coarser copy of frames of the packet before, for
// those who lost that one. The copies are stepped over.
//
// Mid and side become left and right with a filter that looks one sample ahead, so what is given
// out is a sample late, and two samples of each frame wait for the next.

#include "zoruduzo/opus/silk/decoder.h"

namespace zoruduzo::opus {

void silkDecoder::reset() {
  stereo_ = {};
  nChannelsAPI_ = nChannelsInternal_ = 0;
  prevDecodeOnlyMiddle_ = false;
  for (silkChannel& c : ch_) c.init();
}

base::Err silkDecoder::begin(const Packet& packet) {
  const int ms = packet.payloadMS, kHz = (packet.internalHz >> 10) + 1;
  if (ms != 10 && ms != 20 && ms != 40 && ms != 60) return errSilkFrames;
  if (kHz != 8 && kHz != 12 && kHz != 16) return errSilkRate;
  for (int n = 0; n < packet.nInternal; n++) {
    ch_[n].nFramesPerPacket = std::max(1, ms / 20);
    ch_[n].nbSubfr = ms == 10 ? 2 : 4;
    if (base::Err err = ch_[n].setFs(kHz, apiRate_)) return err;
  }
  return {};
}

namespace {

// Two weights: a coarse grid, a third of it, and a fifth of that.
void stereoDecodePred(ecDec& dec, int32_t* predQ13) {
  const int joint = dec.icdf(silkStereoPredJointICDF, 8);
  const int coarse[] = {joint / 5, joint % 5};
  for (int n = 0; n < 2; n++) {
    const int ix = dec.icdf(silkUniform3ICDF, 8) + 3 * coarse[n];
    const int sub = dec.icdf(silkUniform5ICDF, 8);
    const int32_t low = silkStereoPredQuantQ13[ix];
    const int32_t step = ((silkStereoPredQuantQ13[ix + 1] - low) * 6554) >> 16;
    predQ13[n] = low + step * (2 * sub + 1);
  }
  predQ13[0] -= predQ13[1];
}

}  // namespace

// What is true of all frames, and then the copies, which are stepped over.
void silkDecoder::readFlags(ecDec& dec, int nInternal) {
  const int frames = ch_[0].nFramesPerPacket;
  int lbrrFlags[2] = {};  // a bit for each frame with a copy
  for (int n = 0; n < nInternal; n++) {
    for (int i = 0; i < frames; i++) ch_[n].vadFlags[i] = dec.bitLogp(1);
    lbrrFlags[n] = dec.bitLogp(1);
  }
  for (int n = 0; n < nInternal; n++)
    if (lbrrFlags[n] && frames > 1)
      lbrrFlags[n] = dec.icdf(frames == 2 ? silkLBRRFlags2ICDF : silkLBRRFlags3ICDF, 8) + 1;

  int32_t pred[2], pulses[silkMaxPulses];
  for (int i = 0; i < frames; i++) {
    for (int n = 0; n < nInternal; n++) {
      if (!(lbrrFlags[n] >> i & 1)) continue;
      if (nInternal == 2 && n == 0) {
        stereoDecodePred(dec, pred);
        if (!(lbrrFlags[1] >> i & 1)) dec.icdf(silkStereoOnlyCodeMidICDF, 8);
      }
      silkChannel& c = ch_[n];
      const bool conditional = i > 0 && lbrrFlags[n] >> (i - 1) & 1;
      c.decodeIndices(dec, i, true, conditional ? codeConditionally : codeIndependently);
      silkDecodePulses(dec, pulses, c.indices.signalType, c.indices.quantOffset, c.frameLength);
    }
  }
}

base::Result<int> silkDecoder::decode(ecDec* dec, const Packet& packet, int nAPI, bool first,
                                      std::span<int16_t> out) {
  const int nInternal = packet.nInternal;
  if (first)
    for (int n = 0; n < nInternal; n++) ch_[n].nFramesDecoded = 0;

  // Changes of channels and rate.
  if (nInternal > nChannelsInternal_) ch_[1].init();
  const bool stereoToMono =
      nInternal == 1 && nChannelsInternal_ == 2 && packet.internalHz == ch_[0].fsKHz * 1000;
  if (ch_[0].nFramesDecoded == 0)
    if (base::Err err = begin(packet)) return err;
  if (nAPI == 2 && nInternal == 2 && (nChannelsAPI_ == 1 || nChannelsInternal_ == 1)) {
    std::fill(std::begin(stereo_.predPrevQ13), std::end(stereo_.predPrevQ13), int16_t(0));
    std::fill(std::begin(stereo_.sSide), std::end(stereo_.sSide), int16_t(0));
    ch_[1].resampler = ch_[0].resampler;
  }
  nChannelsAPI_ = nAPI;
  nChannelsInternal_ = nInternal;

  // What comes before the frame.
  const int frame = ch_[0].nFramesDecoded;
  if (dec && frame == 0) readFlags(*dec, nInternal);
  int32_t pred[2] = {stereo_.predPrevQ13[0], stereo_.predPrevQ13[1]};
  bool onlyMiddle = false;
  if (nInternal == 2 && dec) {
    stereoDecodePred(*dec, pred);
    if (!ch_[1].vadFlags[frame]) onlyMiddle = dec->icdf(silkStereoOnlyCodeMidICDF, 8);
  }
  if (nInternal == 2 && !onlyMiddle && prevDecodeOnlyMiddle_) ch_[1].forget();

  int16_t buf[2][silkMaxFrame + 2];
  const bool hasSide = dec ? !onlyMiddle : !prevDecodeOnlyMiddle_;
  const int length = ch_[0].frameLength;
  for (int n = 0; n < nInternal; n++) {
    silkChannel& c = ch_[n];
    if (n == 1 && !hasSide) {
      std::fill_n(buf[n] + 2, length, int16_t(0));
    } else if (dec) {
      int cond = codeConditionally;
      if (frame == 0)
        cond = codeIndependently;
      else if (n > 0 && prevDecodeOnlyMiddle_)
        cond = codeIndependentlyNoLTPScaling;
      c.decodeFrame(*dec, buf[n] + 2, cond, false);
    } else {
      c.concealFrame(buf[n] + 2);
    }
    c.nFramesDecoded++;
  }

  if (nAPI == 2 && nInternal == 2) {
    msToLR(buf[0], buf[1], pred, length);
  } else {
    std::copy_n(stereo_.sMid, 2, buf[0]);
    std::copy_n(buf[0] + length, 2, stereo_.sMid);
  }

  const int count = length * apiRate_ / (ch_[0].fsKHz * 1000);
  if (out.size() < size_t(nAPI * count))
    return base::errorf("opus: SILK output buffer holds {} samples, {} needed", out.size(),
                        nAPI * count);
  auto resample = [&](int n, int from, std::span<int16_t> to) {
    ch_[n].resampler.process(to, {buf[from] + 1, size_t(length)});
  };
  if (nAPI == 1) {
    resample(0, 0, out.first(size_t(count)));
  } else {
    int16_t samples[2][960];
    resample(0, 0, {samples[0], size_t(count)});
    // When stereo has just ended, the right side's resampler still holds sound of its own.
    const bool right = nInternal == 2 || stereoToMono;
    if (right) resample(1, nInternal - 1, {samples[1], size_t(count)});
    for (int j = 0; j < count; j++) {
      out[size_t(2 * j)] = samples[0][j];
      out[size_t(2 * j + 1)] = samples[right][j];
    }
  }

  if (dec)
    prevDecodeOnlyMiddle_ = onlyMiddle;
  else
    for (int n = 0; n < nInternal; n++) ch_[n].lastGainIndex = 10;
  return count;
}

void silkDecoder::msToLR(int16_t* x1, int16_t* x2, const int32_t* predQ13, int frameLength) {
  auto history = [&](int16_t* x, int16_t* state) {
    std::copy_n(state, 2, x);
    std::copy_n(x + frameLength, 2, state);
  };
  history(x1, stereo_.sMid);
  history(x2, stereo_.sSide);

  // The weights move to their new values over 8 ms.
  const int ramp = 8 * ch_[0].fsKHz;
  const int32_t denom = 65536 / ramp;
  int32_t w[2], delta[2];
  for (int k = 0; k < 2; k++) {
    w[k] = stereo_.predPrevQ13[k];
    delta[k] = rshiftRound(smulbb(predQ13[k] - w[k], denom), 16);
  }
  for (int n = 0; n < frameLength; n++) {
    for (int k = 0; k < 2; k++) w[k] = n < ramp ? w[k] + delta[k] : predQ13[k];
    int32_t sum = (x1[n] + x1[n + 2] + 2 * x1[n + 1]) * 512;
    sum = smlawb(x2[n + 1] * 256, sum, w[0]);
    sum = smlawb(sum, x1[n + 1] * 2048, w[1]);
    x2[n + 1] = int16_t(sat16(rshiftRound(sum, 8)));
  }
  for (int k = 0; k < 2; k++) stereo_.predPrevQ13[k] = int16_t(predQ13[k]);
  for (int n = 1; n <= frameLength; n++) {
    const int32_t mid = x1[n], side = x2[n];
    x1[n] = int16_t(sat16(mid + side));
    x2[n] = int16_t(sat16(mid - side));
  }
}

}  // namespace zoruduzo::opus
