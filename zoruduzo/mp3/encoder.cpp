// Each frame holds two granules of 576 samples. The sound becomes lines, a model of hearing says
// how much noise they may get, and the lines are rounded and coded to fit.
//
// Two channels that are much alike are sent as their middle and their side. With a variable rate a
// frame gets the lowest one at which no noise can be heard.

#include "zoruduzo/mp3/encoder.h"

#include <algorithm>
#include <cmath>

#include "zoruduzo/format/steady.h"
#include "zoruduzo/mp3/analysis.h"
#include "zoruduzo/mp3/tables.h"
#include "zoruduzo/mp3/writer.h"

namespace zoruduzo::mp3 {
namespace {

using format::Err;

constexpr int64_t sampleRateTable[] = {44100, 48000, 32000};  // by the index in a header
constexpr int kFrame = 1152;
constexpr int64_t kDelay = 528 + 529;  // samples of the encoder's filters and of a decoder's
constexpr double msRatio = 0.35;

using Input = std::array<std::array<float, kFrame>, 2>;

int nearestBitrate(int64_t bits) {
  if (bits <= 0) return 128;
  int best = 32;
  for (int kbps : std::span(bitrates[2]).subspan(1))
    if (std::abs(kbps - bits / 1000) < std::abs(best - bits / 1000)) best = kbps;
  return best;
}

Bounds sfbBounds(int rateIdx) {
  Bounds bounds = {};
  for (int b = 0; b < kBands; b++) bounds[b + 1] = bounds[b] + scfLong[5 + rateIdx][b];
  return bounds;
}

class Encoder {
 public:
  Encoder(const Settings& s, double quality)
      : s_(s), bounds_(sfbBounds(s.rateIdx)), psy_(bounds_, s.rate, quality), writer_(s) {}
  Err run(format::ByteSink& w, format::Stream& source);

 private:
  Err frame(const Input& in);

  Settings s_;
  Bounds bounds_;
  Psy psy_;
  FrameWriter writer_;
  GranuleFilter filt_[2];
  Granules<Spectrum> spec_;
  int rate_ = 9;      // of the last frame: the index of its bit rate
  int slotFrac_ = 0;  // what is missing to a whole byte, in parts of the sample rate
};

Err Encoder::run(format::ByteSink& w, format::Stream& source) {
  std::vector<float> buf(s_.ch * kFrame);
  Input in = {};
  int64_t samples = 0;
  bool end = false;
  for (int64_t frames = 0;; frames++) {
    const auto [got, err] = end ? format::ReadResult() : format::ReadBlock(source, buf);
    if (is(err, format::ErrStuck)) return base::wrap("mp3", err);
    if (err && !is(err, format::EndOfFile)) return err;
    end |= bool(err);
    samples += got;
    if (end && frames * kFrame >= samples + kDelay) return writer_.write(w, samples);
    for (int c = 0; c < s_.ch; c++)
      for (int i = 0; i < kFrame; i++) {
        const float v = i < got ? buf[s_.ch * i + c] : 0;
        in[c][i] = std::isnan(v) ? 0 : std::clamp(v, -1.f, 1.f) * 32767;
      }
    if (Err err = frame(in)) return err;
  }
}

// Whether the weaker of middle and side is much weaker than the weaker channel.
bool middleSide(const Granules<std::array<float, 576>>& xr) {
  double left = 0, right = 0, middle = 0, side = 0;
  for (auto& [l, r] : xr)
    for (int i = 0; i < 576; i++) {
      const double a = l[i], b = r[i];
      left += a * a;
      right += b * b;
      middle += (a + b) * (a + b) / 2;
      side += (a - b) * (a - b) / 2;
    }
  return msRatio * std::min(left, right) > std::min(middle, side);
}

Err Encoder::frame(const Input& in) {
  Granules<std::array<float, 576>> xr;
  for (int gr = 0; gr < 2; gr++)
    for (int c = 0; c < s_.ch; c++)
      filt_[c].granule(std::span(in[c]).subspan(576 * gr).first<576>(), xr[gr][c]);
  const bool ms = s_.ch == 2 && middleSide(xr);

  Granules<Thresholds> thr;
  Granules<double> pe = {};
  for (int gr = 0; gr < 2; gr++) {
    for (int c = 0; c < s_.ch; c++) {
      const Psy::Result heard = psy_.psy(xr[gr][c]);
      thr[gr][c] = heard.thresholds;
      pe[gr][c] = heard.entropy;
    }
    if (ms) {
      for (int b = 0; b < kBands; b++)
        thr[gr][0][b] = thr[gr][1][b] = 0.5 * std::min(thr[gr][0][b], thr[gr][1][b]);
      for (int i = 0; i < 576; i++) {
        const float l = xr[gr][0][i], r = xr[gr][1][i];
        xr[gr][0][i] = (l + r) * 0.5f;
        xr[gr][1][i] = (l - r) * 0.5f;
      }
    }
    for (int c = 0; c < s_.ch; c++) spec_[gr][c].set(xr[gr][c], bounds_, ms);
  }

  auto code = [&](int kbps, int padding, bool masked = false) {
    return codeFrame(spec_, thr, pe, s_.ch, s_.capacity(kbps, padding), writer_.reserve(), masked);
  };
  if (!s_.vbr) {
    slotFrac_ += s_.kbps * 144000 % s_.rate;
    const int padding = slotFrac_ >= s_.rate;
    slotFrac_ -= padding * s_.rate;
    return writer_.add(code(s_.kbps, padding), bounds_, s_.kbps, padding, ms);
  }

  Granules<GranuleResult> best;
  bool found = false;
  rate_ = smallest(1, 14, rate_, [&](int rate) {
    auto trial = code(bitrates[2][rate], 0, true);
    bool masked = true;
    for (auto& granule : trial)
      for (int c = 0; c < s_.ch; c++) masked &= granule[c].masked;
    if (masked) best = std::move(trial);
    found |= masked;
    return masked;
  });
  const int kbps = bitrates[2][rate_];
  if (!found) best = code(kbps, 0);
  return writer_.add(best, bounds_, kbps, 0, ms);
}

}  // namespace

Err Encode(format::ByteSink& sink, format::Stream& source, const format::Options& options) {
  format::Steady stream(source, 2, sampleRateTable);
  const format::Info info = stream.info();
  const auto rate = std::ranges::find(sampleRateTable, info.SampleRate);
  if (rate == std::end(sampleRateTable))
    return base::errorf(
        "mp3: cannot write {} Hz: convert the audio to 32000, 44100 or 48000 Hz first",
        info.SampleRate);
  if (info.Channels != 1 && info.Channels != 2)
    return base::errorf(
        "mp3: cannot write {} channels: MP3 holds one or two, mix the audio down first",
        info.Channels);

  const bool vbr = options.Bitrate <= 0 && options.Quality > 0;
  const Settings settings{.rate = int(*rate),
                          .rateIdx = int(rate - sampleRateTable),
                          .ch = int(info.Channels),
                          .kbps = nearestBitrate(options.Bitrate),
                          .vbr = vbr};
  const double quality = vbr ? double(std::min<int64_t>(options.Quality, 10) - 5) * 2 : 0;
  return std::make_unique<Encoder>(settings, quality)->run(sink, stream);
}

}  // namespace zoruduzo::mp3
