// A packet begins with what is true of all its frames: whether anybody speaks in each, and for
// stereo how it is split. So all frames are heard first, and then coded one by one.
//
// Bits are counted against the rate over the whole stream: what a loud packet took too much, the
// next ones have less. Within a packet the first frames may take more than their share, as long as
// enough is left for those after them.

#include "zoruduzo/opus/silk/encoder.h"

#include <cmath>
#include <cstdlib>

#include "zoruduzo/opus/silk/encoding.h"
#include "zoruduzo/opus/silk/stereo.h"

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

struct Channel : silkCoder {
  silkResampler resampler;
  Channel(int fsKHz, int subframes) : silkCoder(fsKHz, subframes) {
    if (base::Err err = resampler.initEnc(fsKHz * 1000)) std::abort();
  }
};

// A frame, as heard before it is coded.
struct Heard {
  stereoEncState::Plan plan;
  int16_t in[2][silkMaxFrame];
  silkVAD::Result voice[2];

  bool active(int channel) const {
    return voice[channel].speechQ8 >= silkVAD::active && (channel == 0 || !plan.midOnly);
  }
};

}  // namespace

struct silkEncoder::State {
  const int bytes, fs, packetMS, nFrames;
  std::vector<Channel> ch;
  stereoEncState stereo;
  int32_t speechQ8 = 0;      // of the frame before
  bool prevMidOnly = false;  // the frame before had no side
  int nBitsExceeded = 0;     // spent beyond the rate so far
  uint32_t finalRange = 0;

  State(int channels, int bytes, int fsKHz, int packetMS)
      : bytes(bytes), fs(fsKHz), packetMS(packetMS), nFrames(packetMS < 40 ? 1 : packetMS / 20) {
    for (int c = 0; c < channels; c++) ch.emplace_back(fsKHz, packetMS == 10 ? 2 : 4);
  }

  int frameLen() const { return ch[0].enc.frameLen; }
  // Bits a second that a frame may have, given how the stream did so far.
  int limited(int rate, int target) const { return std::min(rate, std::max(5000, target)); }

  bool encode(ecEnc& enc, std::span<const float> pcm, int rate, int maxBits, bool hybrid);
  void hear(Heard* frames, std::span<const float> pcm, int rate, int target, bool hybrid);
  void split(Heard& h, int rate, int target, bool hybrid);
};

// Mid and side, or the one channel; what is coded runs a sample late, which the decoder expects.
void silkEncoder::State::split(Heard& h, int rate, int target, bool hybrid) {
  const int length = frameLen();
  int16_t x[2][silkMaxFrame + 2] = {};
  for (size_t c = 0; c < ch.size(); c++) std::copy_n(h.in[c], length, x[c] + 2);
  if (ch.size() == 2) {
    h.plan = stereo.lrToMS(x[0], x[1], target, speechQ8, fs, length);
    if (hybrid && rate < hybridMidOnlyBelow && !h.plan.midOnly) {
      h.plan.midOnly = true;
      h.plan.rates[0] = target;
      h.plan.rates[1] = 0;
    }
  } else {
    std::copy_n(stereo.sMid, 2, x[0]);
    std::copy_n(x[0] + length, 2, stereo.sMid);
  }
  for (size_t c = 0; c < ch.size(); c++) std::copy_n(x[c] + 1, length, h.in[c]);
}

void silkEncoder::State::hear(Heard* frames, std::span<const float> pcm, int rate, int target,
                              bool hybrid) {
  int16_t in[48 * 60], out[16 * 60];
  const size_t channels = ch.size(), count = size_t(48 * packetMS), length = size_t(frameLen());
  for (size_t c = 0; c < channels; c++) {
    for (size_t i = 0; i < count; i++) in[i] = sample(pcm[i * channels + c]);
    ch[c].resampler.process({out, size_t(fs * packetMS)}, {in, count});
    for (size_t f = 0; f < size_t(nFrames); f++)
      std::copy_n(out + f * length, length, frames[f].in[c]);
  }
  for (int f = 0; f < nFrames; f++) {
    Heard& h = frames[f];
    split(h, rate, target, hybrid);
    for (size_t c = 0; c < channels; c++)
      if (c == 0 || !h.plan.midOnly) h.voice[c] = ch[c].enc.vad.run({h.in[c], length}, fs);
    speechQ8 = h.voice[0].speechQ8;
  }
}

bool silkEncoder::State::encode(ecEnc& enc, std::span<const float> pcm, int rate, int maxBits,
                                bool hybrid) {
  const int frameBits = packetMS * rate / 1000 / nFrames;
  const int frameRate = frameBits * 1000 / (packetMS / nFrames);
  const int owed = nBitsExceeded * 2;  // to be won back over half a second
  const int channels = int(ch.size());
  Heard frames[mostFrames];
  hear(frames, pcm, rate, limited(rate, frameRate - owed), hybrid);

  for (int c = 0; c < channels; c++) {
    for (int f = 0; f < nFrames; f++) enc.bitLogp(frames[f].active(c), 1);
    enc.bitLogp(0, 1);  // no second copies of frames
  }

  bool voiced = false;
  for (int f = 0; f < nFrames; f++) {
    const Heard& h = frames[f];
    int rates[2] = {};
    if (channels == 2) {
      stereoEncodePred(enc, h.plan.ix);
      if (!h.active(1)) enc.icdf(h.plan.midOnly, silkStereoOnlyCodeMidICDF, 8);
      std::copy_n(h.plan.rates, 2, rates);
      if (!h.plan.midOnly && prevMidOnly) ch[1].restart();
    } else {
      const int ahead = f > 0 ? (enc.tell() - frameBits * f) * 2 : 0;
      rates[0] = limited(rate, frameRate - owed - ahead);
    }

    int most = maxBits;
    if (nFrames == 2 && f == 0) most = maxBits * 3 / 5;
    if (nFrames == 3 && f < 2) most = f == 0 ? maxBits * 2 / 5 : maxBits * 3 / 4;
    for (int c = 0; c < channels; c++) {
      ch[size_t(c)].enc.push({h.in[c], size_t(frameLen())}, h.voice[c]);
      if (c == 1 && h.plan.midOnly) continue;
      const bool sideFollows = c == 0 && channels == 2 && !h.plan.midOnly;
      int cond = codeConditionally;
      if (f == 0)
        cond = codeIndependently;
      else if (c == 1 && prevMidOnly)
        cond = codeIndependentlyNoLTPScaling;
      ch[size_t(c)].codeFrame(enc, h.active(c), cond, rates[c],
                              sideFollows ? most - maxBits / (2 * nFrames) : most,
                              f == nFrames - 1 && !hybrid && !sideFollows);
    }
    voiced |= ch[0].mirror.indices.signalType == silkVoiced;
    prevMidOnly = h.plan.midOnly;
  }
  finalRange = enc.rng;
  if (!hybrid)
    nBitsExceeded =
        std::clamp((enc.tell() + 7) / 8 * 8 + nBitsExceeded - rate * packetMS / 1000, 0, 10000);
  return voiced;
}

silkEncoder::silkEncoder(int channels, int bytes, int fsKHz, int packetMS)
    : state_(std::make_unique<State>(channels, bytes, fsKHz, packetMS)) {}
silkEncoder::~silkEncoder() = default;

std::vector<uint8_t> silkEncoder::encodePacket(std::span<const float> pcm) {
  // A decoder reads zeros behind the end.
  ecEnc enc(1275);
  const int bytes = state_->bytes;
  state_->encode(enc, pcm, bytes * 8000 / state_->packetMS, bytes * 8, false);
  std::vector<uint8_t> body = enc.done();
  while (body.size() > 2 && body.back() == 0) body.pop_back();
  return body;
}

bool silkEncoder::encodeInto(ecEnc& enc, std::span<const float> pcm, int rate, int maxBits) {
  return state_->encode(enc, pcm, rate, maxBits, true);
}

uint32_t silkEncoder::finalRange() const { return state_->finalRange; }

}  // namespace zoruduzo::opus
