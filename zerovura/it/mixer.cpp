// Each frame of a voice is a weighted sum of eight values around its place in the sample. The
// weights are a windowed sinc, from a table of 4096 places between two values.
//
// At the ends of a loop these eight have to be what is heard there: the loop's other end, or
// the same values backward. So frames are made in runs. Where all values lie inside the loop
// they come right out of the sample; near its ends they come from a window, which is filled
// as the loop goes. Samples are never changed, and all players of a module share them.
//
// Volumes glide to where they should be by a 64th of the way in each frame. A voice whose
// sample ends leaves its last value behind, which dies away slowly.

#include "zerovura/it/mixer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <numbers>

#include "base/numbers.h"

namespace zerovura::it {
namespace {

constexpr int kTaps = 8, kBefore = 3;  // of the taps, how many lie before the place
constexpr float kDecay = 1 - 1.f / 4096;
constexpr float kSilence = 1e-15f;  // smaller numbers count as 0, since they are slow
constexpr int64_t kOne = int64_t(1) << 32;

typedef float Floats __attribute__((vector_size(16)));
typedef int32_t Ints __attribute__((vector_size(16)));

// The weights for each place: those of the even taps, then those of the odd ones.
using Kernel = std::array<Floats, 2>;

double bessel(double square) {  // of order 0, for the root of `square`
  double sum = 1, term = 1;
  for (int k = 1; term > 1e-11 * sum; k++) sum += term *= square / 4 / (k * k);
  return sum;
}

const Kernel* sincKernel() {
  static const auto* table = [] {
    constexpr int kPlaces = 4096;
    constexpr double kBeta2 = 102.66958276;
    auto* kernels = new std::array<Kernel, kPlaces>;
    for (int place = 0; place < kPlaces; place++)
      for (int tap = 0; tap < kTaps; tap++) {
        const double x = tap - kBefore - double(place) / kPlaces, turn = std::numbers::pi * x;
        const double window = bessel(kBeta2 * (1 - x * x / 16)) / bessel(kBeta2);
        // Samples are numbers up to 32768.
        const auto weight = float((x == 0 ? 1 : std::sin(turn) / turn) * window) / 32768;
        (*kernels)[place][tap % 2][tap / 2] = weight;
      }
    return kernels;
  }();
  return table->data();
}

// The sum for a place whose first tap is `x`.
inline float interpolate(const int16_t* x, const Kernel& kernel) {
  Ints pairs;
  std::memcpy(&pairs, x, sizeof pairs);
  const Floats even = __builtin_convertvector(pairs << 16 >> 16, Floats);
  const Floats odd = __builtin_convertvector(pairs >> 16, Floats);
  const Floats sum = even * kernel[0] + odd * kernel[1];
  return (sum[0] + sum[2]) + (sum[1] + sum[3]);
}

// A voice on its way through a tick.
struct Run {
  int64_t pos, frac;
  int64_t step;                 // 2^32 for 1
  std::array<float, 2> volume;  // of the frame
  std::array<float, 2> target;
  std::array<std::array<float, 2>, 2> old;  // of the filters
  float fa, fb, fc;
  std::array<float, 2> last = {};  // what the last frame added
};

// Where a run takes its values from: the one at `pos` is x[pos - origin].
struct Source {
  std::array<const int16_t*, 2> x;
  int64_t origin;
  int64_t begin, end;  // the places that it serves
};

// Adds frames as long as the source serves, up to the end of `out`, and gives how many.
template <bool Stereo, bool Filtered, bool Gliding>
size_t frames(Run& state, const Source& source, std::span<float> out) {
  constexpr int kSides = Stereo ? 2 : 1;
  const Kernel* kernels = sincKernel();
  Run r = state;
  const int64_t begin = source.begin;
  const uint64_t served = source.end - begin;
  float *to = out.data(), *end = to + out.size();
  for (; to != end && uint64_t(r.pos - begin) < served; to += 2) {
    const Kernel& kernel = kernels[r.frac >> 20];
    float value[2];
    for (int side = 0; side < kSides; side++) {
      value[side] = interpolate(source.x[side] + (r.pos - source.origin - kBefore), kernel);
      if (!Filtered) continue;
      auto& old = r.old[side];
      const float sum = r.fa * value[side] + r.fb * old[0] + r.fc * old[1];
      old[1] = old[0];
      old[0] = value[side] = std::clamp(sum, -2.f, 2.f);
    }
    for (int side = 0; side < 2; side++) {
      r.last[side] = r.volume[side] * value[side % kSides];
      to[side] += r.last[side];
      if (Gliding) r.volume[side] += (r.target[side] - r.volume[side]) / 64;
    }
    const int64_t next = r.frac + r.step;
    r.pos += next >> 32;
    r.frac = next & (kOne - 1);
  }
  state = r;
  return to - out.data();
}

template <bool... Known, class... Rest>
size_t choose(Run& run, const Source& source, std::span<float> out, bool first, Rest... rest) {
  if constexpr (sizeof...(rest) == 0) {
    return first ? frames<Known..., true>(run, source, out)
                 : frames<Known..., false>(run, source, out);
  } else {
    return first ? choose<Known..., true>(run, source, out, rest...)
                 : choose<Known..., false>(run, source, out, rest...);
  }
}

// A sample as a voice hears it.
struct Heard {
  const SlaveChn& v;
  const std::vector<int16_t>& data;

  // Tiny loops are too short for taps from their other end.
  bool continued() const { return v.loopMode == SlaveChn::NoLoop || v.loopEnd - v.loopBegin > 4; }

  int16_t at(int64_t i) const {
    const int64_t begin = v.loopBegin, end = v.loopEnd;
    const bool pingpong = v.loopMode == SlaveChn::PingPong;
    if (continued()) {
      if (i >= end && i < end + 4) {
        i = v.loopMode == SlaveChn::NoLoop ? end - 1 : pingpong ? 2 * end - 1 - i : begin + i - end;
      } else if (v.hq.hasLooped && i < begin && i >= begin - kBefore) {
        i = pingpong ? 2 * begin - 1 - i : end + i - begin;
      } else if (i < 0) {
        i = 0;
      }
    }
    return i >= 0 && i < std::ssize(data) ? data[i] : 0;
  }
};

// Ends a voice, and tells its channel.
void end(SlaveChn& v) {
  v.flags = SlaveChn::NoteStop;
  if (!v.background()) v.host->flags &= ~HostChn::ChanOn;
}

// Brings a place that has left the loop back into it.
void wrap(SlaveChn& v, int64_t pos) {
  const int64_t begin = v.loopBegin, end = v.loopEnd, length = end - begin;
  const bool backward = v.loopDirection;
  if (v.loopMode == SlaveChn::Forward && pos >= end) {
    pos = (pos - end) % length + begin;
    v.hq.hasLooped = true;
  } else if (v.loopMode == SlaveChn::PingPong && (backward ? pos <= begin : pos >= end)) {
    // How far it is on its way there and back.
    const int64_t way = (backward ? begin - pos : pos - end) % (2 * length);
    const bool turns = way < length;
    v.loopDirection = backward != turns;
    pos = v.loopDirection ? end - 1 - way % length : begin + way % length;
    if (pos == begin) v.loopDirection = false;
    if (v.loopDirection != backward) v.hq.frac = -v.hq.frac;
    v.hq.hasLooped = true;
  }
  v.samplingPosition = int32_t(pos);
}

}  // namespace

HqDriver::HqDriver(const Module& module, int64_t rate)
    : h_(module.h), freqMulVal_(std::llround(std::ldexp(1, 46) / double(rate))) {
  const int steps = h_.flags & Header::WideFilters ? 20 : 24;  // of the cutoff in an octave
  for (int i = 0; i < 128; i++) qualityFactor_[i] = float(std::pow(10, -i * steps / 2560.));
  freqParamMul_ = -1 / (256.f * float(steps));
  freqMul_ = float(double(rate) / (220 * std::numbers::pi * std::exp2(0.25)));

  mixGain_ = 1;
  // Two versions lower the volume for the number of channels.
  if ((h_.cwtv == 0x0214 && h_.cmwt == 0x0202) || (h_.cwtv == 0x0217 && h_.cmwt == 0x0200)) {
    constexpr float kDivisors[] = {3, 3,     3,    3.5,   4,   4.25,  4.5,  4.75,
                                   5, 5.125, 5.25, 5.375, 5.5, 5.625, 5.75, 5.875};
    int last = kChannels - 1;
    while (last > 0 && !module.usedChannels[last]) last--;
    mixGain_ = 2 / kDivisors[std::min(last, 31) / 2];
  }
}

std::span<const float> HqDriver::mixSamples(Player& player) {
  buf_.resize(2 * player.tickFrames());
  for (int side = 0; side < 2; side++) {
    float& click = click_[side];
    if (std::abs(click) < kSilence) click = 0;
    for (size_t i = side; i < buf_.size(); i += 2) {
      buf_[i] = click;
      click *= kDecay;
    }
  }
  for (SlaveChn& v : player.sc) {
    if (!v.is(SlaveChn::On) || !prepare(player, v)) continue;
    const HqVoice& hq = v.hq;
    if (hq.target[0] != 0 || hq.target[1] != 0 || hq.curr[0] > 1e-6f || hq.curr[1] > 1e-6f ||
        hq.fb > 0 || hq.fc > 0) {
      play(v);
    } else {
      skip(v);
    }
    v.flags &= ~(SlaveChn::RecalcPan | SlaveChn::RecalcVol | SlaveChn::FreqChanged |
                 SlaveChn::RecalcFinalVol | SlaveChn::NewNote | SlaveChn::NoteStop |
                 SlaveChn::LoopChanged | SlaveChn::PanChanged);
  }
  if (mixGain_ != 1)
    for (float& value : buf_) value *= mixGain_;
  return buf_;
}

// Takes over what the player has changed. Gives whether the voice moves.
bool HqDriver::prepare(const Player& player, SlaveChn& v) {
  HqVoice& hq = v.hq;
  if (v.is(SlaveChn::NoteStop)) {  // it fades out in this tick
    v.finalVol32768 = 0;
    v.flags = uint16_t((v.flags & ~SlaveChn::On) | SlaveChn::RecalcFinalVol);
  }
  if (v.is(SlaveChn::FreqChanged)) {
    if (uint32_t(v.frequency) >= 0x3FFFFFFF) {
      end(v);
      return false;
    }
    hq.step = v.frequency * freqMulVal_ >> 14;
  }
  if (v.is(SlaveChn::NewNote)) {
    hq.curr = {};
    hq.old = {};
    hq.fa = 1;
    hq.fb = hq.fc = 0;
  }
  if (v.is(SlaveChn::PanChanged | SlaveChn::LoopChanged | SlaveChn::RecalcFinalVol)) {
    setFilter(player, v);
    setVolumes(v);
  }
  return hq.step != 0;
}

void HqDriver::setFilter(const Player& player, SlaveChn& v) {
  HqVoice& hq = v.hq;
  if (!v.background()) {
    hq.cutoff = player.filterParameters[v.hostChnNum];
    v.midiBank =
        uint16_t(player.filterParameters[v.hostChnNum + kChannels] << 8 | (v.midiBank & 0xFF));
  }
  const int resonance = v.midiBank >> 8, cutoff = hq.cutoff * (v.midiBank & 0xFF);
  if (cutoff == 127 * 255 && resonance == 0) return;
  const float x = std::exp2(float(cutoff) * freqParamMul_) * freqMul_;
  const float quality = qualityFactor_[resonance & 127];
  const float damping = quality - 1 + quality * x, square = x * x;
  hq.fa = 1 / (1 + damping + square);
  hq.fb = (damping + 2 * square) * hq.fa;
  hq.fc = 1 - hq.fa - hq.fb;
}

void HqDriver::setVolumes(SlaveChn& v) {
  const float volume = float(v.finalVol32768 * h_.mixVolume) / (1 << 22);
  if (v.is(SlaveChn::Muted)) {
    v.hq.target = {};
  } else if (!(h_.flags & Header::StereoOutput)) {
    v.hq.target = {volume, volume};
  } else if (v.finalPan == SlaveChn::Surround) {
    v.hq.target = {volume / 2, volume / 2};
  } else {
    v.hq.target = {float(64 - v.finalPan) * volume / 64, float(v.finalPan) * volume / 64};
  }
}

void HqDriver::play(SlaveChn& v) {
  HqVoice& hq = v.hq;
  const Sample& s = *v.smpPtr;
  const int64_t begin = v.loopBegin, length = int64_t(v.loopEnd) - begin;
  if (length <= 0) return;
  const bool stereo = s.flags & Sample::Stereo, filtered = hq.fb > 0 || hq.fc > 0;
  const Heard sides[] = {{v, s.data[0]}, {v, s.data[stereo]}};

  Run run{
      .volume = hq.curr, .target = hq.target, .old = hq.old, .fa = hq.fa, .fb = hq.fb, .fc = hq.fc};
  const bool surround = v.finalPan == SlaveChn::Surround;
  if (surround) {  // the right side is the left one upside down
    run.volume[1] = -run.volume[0];
    run.target[1] = -run.target[0];
  }
  for (int side = 0; side < 2; side++)
    if (std::abs(run.target[side] - run.volume[side]) < 1e-7f) run.volume[side] = run.target[side];
  for (auto& old : run.old)
    for (float& value : old)
      if (std::abs(value) < kSilence) value = 0;
  const bool gliding = run.volume != run.target;

  std::span<float> out = buf_;
  while (!out.empty()) {
    if (v.backward() && v.samplingPosition == begin) {
      v.loopDirection = false;
      hq.frac = -hq.frac;
    }
    run.pos = v.samplingPosition;
    run.frac = hq.frac;
    run.step = v.backward() ? -hq.step : hq.step;

    // Up to where it would leave the loop.
    const int64_t way = v.backward() ? (run.pos - begin) * kOne + run.frac - kOne
                                     : (v.loopEnd - run.pos) * kOne - run.frac - 1;
    const int64_t n = std::clamp<int64_t>(way < 0 ? 1 : way / hq.step + 1, 1, out.size() / 2);
    std::span<float> chunk = out.first(2 * n);
    out = out.subspan(2 * n);

    // The places whose taps are all in the sample as they are.
    const int64_t size = std::min(std::ssize(s.data[0]), std::ssize(s.data[stereo]));
    const bool whole = !sides[0].continued();
    const int64_t first = (!whole && hq.hasLooped ? begin : 0) + kBefore;
    const int64_t last = (whole ? size : std::min<int64_t>(v.loopEnd, size)) - kTaps + kBefore + 1;
    while (!chunk.empty()) {
      Source source{{s.data[0].data(), s.data[stereo].data()}, 0, first, last};
      constexpr int kServed = 4;
      int16_t window[2][kServed + kTaps - 1];
      if (run.pos < first || run.pos >= last) {
        source.begin = v.backward() ? run.pos - kServed + 1 : run.pos;
        source.end = source.begin + kServed;
        source.origin = source.begin - kBefore;
        for (int side = 0; side <= stereo; side++)
          for (int i = 0; i < std::ssize(window[0]); i++)
            window[side][i] = sides[side].at(source.origin + i);
        source.x = {window[0], window[1]};
      }
      chunk = chunk.subspan(choose(run, source, chunk, stereo, filtered, gliding));
    }

    hq.frac = uint32_t(run.frac);
    wrap(v, run.pos);
    if (v.loopMode != SlaveChn::NoLoop || run.pos < v.loopEnd) continue;
    end(v);
    for (size_t i = 0; i < out.size(); i++) {
      out[i] += run.last[i % 2];
      run.last[i % 2] *= kDecay;
    }
    for (int side = 0; side < 2; side++) click_[side] += run.last[side];
    return;
  }
  hq.old = run.old;
  hq.curr[0] = run.volume[0];
  if (!surround) hq.curr[1] = run.volume[1];
}

// Moves on without sound.
void HqDriver::skip(SlaveChn& v) {
  const int64_t way = v.hq.step * int64_t(buf_.size() / 2) * (v.backward() ? -1 : 1);
  const int64_t next = v.hq.frac + way;
  const int64_t pos = v.samplingPosition + (next >> 32);
  v.hq.frac = uint32_t(next);
  if (v.loopMode == SlaveChn::NoLoop && pos >= v.loopEnd) return end(v);
  if (v.loopMode != SlaveChn::NoLoop && v.loopEnd <= v.loopBegin) {
    v.samplingPosition = 0;
  } else {
    wrap(v, pos);
  }
}

}  // namespace zerovura::it
