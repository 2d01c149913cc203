// A packet begins with what is true of all its frames: whether anybody speaks in each, and for
// stereo how it is split. So all frames are heard first, and then coded one by one.
//
// Bits are counted against the rate over the whole stream: what a loud packet took too much, the
// next ones have less. Within a packet the first frames may take more than their share, as long as
// enough is left for those after them.

#include "zoruduzo/opus/silk/encoder.h"

#include <cmath>

namespace zoruduzo::opus {
namespace {

constexpr int mostFrames = 3;
// Below this rate (bits a second) the lower band of a hybrid packet has no side.
constexpr int hybridMidOnlyBelow = 30000;

// Halves go away from 0.
int16_t sample(float v) {
  if (!std::isfinite(v)) return 0;
  const double x = std::clamp(double(v) * 32768, -32768., 32767.);
  return int16_t(x + std::copysign(0.5, x));
}

// Bits a second that a frame may have, given how the stream did so far.
int limited(int rate, int target) { return std::min(rate, std::max(5000, target)); }

}  // namespace

struct silkEncoder::Heard {
  stereoEncState::Plan plan;
  int16_t in[2][silkMaxFrame];
  silkVAD::Result voice[2];

  bool active(int channel) const {
    return voice[channel].speechQ8 >= silkVAD::active && (channel == 0 || !plan.midOnly);
  }
};

silkEncoder::silkEncoder(int channels, int bytes, int fsKHz, int packetMS)
    : bytes_(bytes),
      packetMS_(packetMS),
      nFrames_(packetMS < 40 ? 1 : packetMS / 20),
      ch_(size_t(channels), silkChanEnc(fsKHz, packetMS == 10 ? 2 : 4)) {}

// Mid and side, or the one channel; what is coded runs a sample late, which the decoder expects.
void silkEncoder::split(Heard& h, int rate, int target, bool hybrid) {
  const int length = ch_[0].frameLength, fs = ch_[0].fsKHz;
  int16_t x[2][silkMaxFrame + 2] = {};
  for (size_t c = 0; c < ch_.size(); c++) std::copy_n(h.in[c], length, x[c] + 2);
  if (ch_.size() == 2) {
    h.plan = stereo_.lrToMS(x[0], x[1], target, speechQ8_, fs, length);
    if (hybrid && rate < hybridMidOnlyBelow && !h.plan.midOnly) {
      h.plan.midOnly = true;
      h.plan.rates[0] = target;
      h.plan.rates[1] = 0;
    }
  } else {
    std::copy_n(stereo_.sMid, 2, x[0]);
    std::copy_n(x[0] + length, 2, stereo_.sMid);
  }
  for (size_t c = 0; c < ch_.size(); c++) std::copy_n(x[c] + 1, length, h.in[c]);
}

void silkEncoder::hear(Heard* frames, std::span<const float> pcm, int rate, int target,
                       bool hybrid) {
  int16_t in[48 * 60], out[16 * 60];
  const size_t channels = ch_.size(), count = size_t(48 * packetMS_);
  const size_t length = size_t(ch_[0].frameLength);
  const int fs = ch_[0].fsKHz;
  for (size_t c = 0; c < channels; c++) {
    for (size_t i = 0; i < count; i++) in[i] = sample(pcm[i * channels + c]);
    ch_[c].resampler.process({out, size_t(fs * packetMS_)}, {in, count});
    for (size_t f = 0; f < size_t(nFrames_); f++)
      std::copy_n(out + f * length, length, frames[f].in[c]);
  }
  for (int f = 0; f < nFrames_; f++) {
    Heard& h = frames[f];
    split(h, rate, target, hybrid);
    for (size_t c = 0; c < channels; c++)
      if (c == 0 || !h.plan.midOnly) h.voice[c] = ch_[c].vad.run({h.in[c], length}, fs);
    speechQ8_ = h.voice[0].speechQ8;
  }
}

bool silkEncoder::encode(ecEnc& enc, std::span<const float> pcm, int rate, int maxBits,
                         bool hybrid) {
  const int frameBits = packetMS_ * rate / 1000 / nFrames_;
  const int frameRate = frameBits * 1000 / (packetMS_ / nFrames_);
  const int owed = nBitsExceeded_ * 2;  // to be won back over half a second
  const int channels = int(ch_.size());
  Heard frames[mostFrames];
  hear(frames, pcm, rate, limited(rate, frameRate - owed), hybrid);

  for (int c = 0; c < channels; c++) {
    for (int f = 0; f < nFrames_; f++) enc.bitLogp(frames[f].active(c), 1);
    enc.bitLogp(0, 1);  // no second copies of frames
  }

  bool voiced = false;
  for (int f = 0; f < nFrames_; f++) {
    const Heard& h = frames[f];
    int rates[2] = {};
    if (channels == 2) {
      stereoEncodePred(enc, h.plan.ix);
      if (!h.active(1)) enc.icdf(h.plan.midOnly, silkStereoOnlyCodeMidICDF, 8);
      std::copy_n(h.plan.rates, 2, rates);
      if (!h.plan.midOnly && prevMidOnly_) ch_[1].reset();
    } else {
      const int ahead = f > 0 ? (enc.tell() - frameBits * f) * 2 : 0;
      rates[0] = limited(rate, frameRate - owed - ahead);
    }

    int most = maxBits;
    if (nFrames_ == 2 && f == 0) most = maxBits * 3 / 5;
    if (nFrames_ == 3 && f < 2) most = f == 0 ? maxBits * 2 / 5 : maxBits * 3 / 4;
    for (int c = 0; c < channels; c++) {
      ch_[size_t(c)].push({h.in[c], size_t(ch_[0].frameLength)}, h.voice[c]);
      if (c == 1 && h.plan.midOnly) continue;
      const bool sideFollows = c == 0 && channels == 2 && !h.plan.midOnly;
      int cond = codeConditionally;
      if (f == 0)
        cond = codeIndependently;
      else if (c == 1 && prevMidOnly_)
        cond = codeIndependentlyNoLTPScaling;
      ch_[size_t(c)].codeFrame(enc, h.active(c), cond, rates[c],
                               sideFollows ? most - maxBits / (2 * nFrames_) : most,
                               f == nFrames_ - 1 && !hybrid && !sideFollows);
    }
    voiced |= ch_[0].indices.signalType == silkVoiced;
    prevMidOnly_ = h.plan.midOnly;
  }
  finalRange_ = enc.rng;
  if (!hybrid)
    nBitsExceeded_ =
        std::clamp((enc.tell() + 7) / 8 * 8 + nBitsExceeded_ - rate * packetMS_ / 1000, 0, 10000);
  return voiced;
}

std::vector<uint8_t> silkEncoder::encodePacket(std::span<const float> pcm) {
  // A decoder reads zeros behind the end.
  ecEnc enc(1275);
  encode(enc, pcm, bytes_ * 8000 / packetMS_, bytes_ * 8, false);
  std::vector<uint8_t> body = enc.done();
  while (body.size() > 2 && body.back() == 0) body.pop_back();
  return body;
}

bool silkEncoder::encodeInto(ecEnc& enc, std::span<const float> pcm, int rate, int maxBits) {
  return encode(enc, pcm, rate, maxBits, true);
}

}  // namespace zoruduzo::opus
