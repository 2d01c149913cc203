// Each value of a voice is a weighted sum of eight around its place in the sample. The
// weights are a windowed sinc, from a table of 4096 places between two values.
//
// At the ends of a loop these eight have to be what is heard there: the loop's other end, or
// the same values backward. So they are read in runs. Where all values lie inside the loop
// they come right out of the sample; near its ends they come from a window, which is filled
// as the loop goes. Samples are never changed, and all players of a module share them.
//
// A tick's values are read first, then filtered, and then added to the frames. Volumes glide to
// where they should be, by a 64th of the way in each frame. As each step waits for the one
// before it, those of four voices are made side by side. A voice whose sample ends leaves its
// last value behind, which dies away slowly.

#include "zerovura/it/mixer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace zerovura::it {
namespace {

constexpr int kTaps = 8, kBefore = 3;  // of the taps, how many lie before the place
constexpr float kDecay = 1 - 1.f / 4096;
constexpr float kSilence = 1e-15f;  // smaller numbers count as 0, since they are slow
constexpr int64_t kOne = int64_t(1) << 32;

using base::Floats, base::four, base::Ints;
typedef uint64_t Sides __attribute__((vector_size(16)));  // left and right in each number

// The weights for each place: those of the even taps, then those of the odd ones.
using Kernel = std::array<Floats, 2>;

// std::cyl_bessel_i(0, x) for the root of `square`, in a tenth of its time.
double bessel(double square) {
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

// Fills `to` with values from `place` on, each `step` further: 2^32 are 1. All their taps have
// to be in `x`.
void interpolate(std::span<float> to, const int16_t* x, int64_t place, int64_t step) {
  auto next = [&, kernels = sincKernel()] {
    const Kernel& kernel = kernels[uint32_t(place) >> 20];
    Ints pairs;
    std::memcpy(&pairs, x + (place >> 32) - kBefore, sizeof pairs);
    place += step;
    const Floats even = __builtin_convertvector(pairs << 16 >> 16, Floats);
    const Floats odd = __builtin_convertvector(pairs >> 16, Floats);
    return even * kernel[0] + odd * kernel[1];
  };
  size_t i = 0;
  for (; i + 4 <= to.size(); i += 4) {  // four sums at once
    const Floats a = next(), b = next(), c = next(), d = next();
    const Floats ab =
        __builtin_shufflevector(a, b, 0, 4, 1, 5) + __builtin_shufflevector(a, b, 2, 6, 3, 7);
    const Floats cd =
        __builtin_shufflevector(c, d, 0, 4, 1, 5) + __builtin_shufflevector(c, d, 2, 6, 3, 7);
    four(&to[i]) =
        __builtin_shufflevector(ab, cd, 0, 1, 4, 5) + __builtin_shufflevector(ab, cd, 2, 3, 6, 7);
  }
  for (; i < to.size(); i++) {
    const Floats a = next();
    to[i] = (a[0] + a[2]) + (a[1] + a[3]);
  }
}

// `old` are the last two values that came out of it.
void filter(std::span<float> values, const HqVoice& hq, std::array<float, 2>& old) {
  for (float& value : old)
    if (std::abs(value) < kSilence) value = 0;
  for (float& value : values) {
    value = std::clamp(hq.fa * value + hq.fb * old[0] + hq.fc * old[1], -2.f, 2.f);
    old = {value, old[0]};
  }
}

// Adds a voice to stereo frames. From one frame to the next, its volumes stand `apart` numbers
// further on.
void add(std::span<float> frames, const float* left, const float* right, const float* volume,
         size_t apart) {
  auto two = [&](float* at, Floats values) {
    Sides volumes;
    std::memcpy(&volumes[0], volume, 8);
    std::memcpy(&volumes[1], volume + apart, 8);
    four(at) += values * Floats(volumes);
    volume += 2 * apart;
  };
  const size_t count = frames.size() / 2;
  size_t i = 0;
  for (; i + 4 <= count; i += 4) {
    const Floats l = four(left + i), r = four(right + i);
    two(&frames[2 * i], __builtin_shufflevector(l, r, 0, 4, 1, 5));
    two(&frames[2 * i + 4], __builtin_shufflevector(l, r, 2, 6, 3, 7));
  }
  for (; i < count; i++, volume += apart) {
    frames[2 * i] += left[i] * volume[0];
    frames[2 * i + 1] += right[i] * volume[1];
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

// The tick's sound has all that the player had changed.
void taken(SlaveChn& v) {
  v.flags &= ~(SlaveChn::RecalcPan | SlaveChn::RecalcVol | SlaveChn::FreqChanged |
               SlaveChn::RecalcFinalVol | SlaveChn::NewNote | SlaveChn::NoteStop |
               SlaveChn::LoopChanged | SlaveChn::PanChanged);
}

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
  frames_ = player.tickFrames();
  for (auto& values : values_) values.resize(frames_);
  buf_.assign(2 * frames_, 0);
  for (int side = 0; side < 2; side++)
    if (std::abs(click_[side]) > kSilence) click_[side] = dieAway(side, 0, click_[side]);
  std::array<SlaveChn*, 4> heard;
  size_t waiting = 0;
  for (SlaveChn& v : player.sc) {
    if (!v.is(SlaveChn::On) || !prepare(player, v)) continue;
    const HqVoice& hq = v.hq;
    if (hq.target[0] != 0 || hq.target[1] != 0 || hq.curr[0] > 1e-6f || hq.curr[1] > 1e-6f ||
        hq.fb > 0 || hq.fc > 0) {
      heard[waiting++] = &v;
      if (waiting == 4) play(heard);
      waiting %= 4;
    } else {
      skip(v);
      taken(v);
    }
  }
  play(std::span(heard).first(waiting));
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

// Up to four voices.
void HqDriver::play(std::span<SlaveChn* const> voices) {
  std::array<Floats, 2> now = {}, to = {};  // left and right of two voices in each
  bool glides = false;
  for (size_t k = 0; k < voices.size(); k++)
    for (int side = 0; side < 2; side++) {
      const HqVoice& hq = voices[k]->hq;
      const bool under = side && voices[k]->finalPan == SlaveChn::Surround;
      const float target = under ? -hq.target[0] : hq.target[side];
      float volume = under ? -hq.curr[0] : hq.curr[side];
      if (std::abs(target - volume) < 1e-7f) volume = target;
      now[k / 2][k % 2 * 2 + side] = volume;
      to[k / 2][k % 2 * 2 + side] = target;
      glides |= volume + (target - volume) / 64 != volume;
    }
  volumes_.resize(glides ? frames_ + 1 : 1);
  for (auto& volumes : volumes_) {
    volumes = now;
    for (int i = 0; i < 2; i++) now[i] += (to[i] - now[i]) * (1 / 64.f);
  }
  for (size_t k = 0; k < voices.size(); k++) {
    play(*voices[k], &volumes_[0][k / 2][k % 2 * 2], glides ? 8 : 0);
    taken(*voices[k]);
  }
}

void HqDriver::play(SlaveChn& v, const float* volume, size_t apart) {
  if (v.loopEnd <= v.loopBegin) return;
  HqVoice& hq = v.hq;
  const bool stereo = v.smpPtr->flags & Sample::Stereo;
  const size_t made = read(v);
  if (hq.fb > 0 || hq.fc > 0)
    for (int side = 0; side <= stereo; side++)
      filter(std::span(values_[side]).first(made), hq, hq.old[side]);
  add(std::span(buf_).first(2 * made), values_[0].data(), values_[stereo].data(), volume, apart);
  if (v.loopMode == SlaveChn::NoLoop && v.samplingPosition >= v.loopEnd) {
    end(v);
    for (int side = 0; side < 2; side++)
      click_[side] += dieAway(
          side, made, volume[(made - 1) * apart + side] * values_[side && stereo][made - 1]);
  }
  hq.curr[0] = volume[made * apart];
  if (v.finalPan != SlaveChn::Surround) hq.curr[1] = volume[made * apart + 1];
}

// Adds a value to the rest of the tick, and gives what is left of it then.
float HqDriver::dieAway(int side, size_t frame, float value) {
  for (; frame < frames_; frame++) {
    buf_[2 * frame + side] += value;
    value *= kDecay;
  }
  return value;
}

// Makes the values of the tick, up to the sample's end, and gives how many.
size_t HqDriver::read(SlaveChn& v) {
  HqVoice& hq = v.hq;
  const Sample& s = *v.smpPtr;
  const bool stereo = s.flags & Sample::Stereo;
  const Heard sides[] = {{v, s.data[0]}, {v, s.data[stereo]}};
  const int64_t size = std::min(std::ssize(s.data[0]), std::ssize(s.data[stereo]));
  const int64_t begin = v.loopBegin, end = v.loopEnd;
  size_t made = 0;
  do {
    if (v.backward() && v.samplingPosition == begin) {
      v.loopDirection = false;
      hq.frac = -hq.frac;
    }
    const bool back = v.backward();
    const int64_t pos = v.samplingPosition, place = pos * kOne + hq.frac;

    // The places whose taps are all in the sample as they are.
    const bool whole = !sides[0].continued();
    int64_t first = (!whole && hq.hasLooped ? begin : 0) + kBefore;
    int64_t last = (whole ? size : std::min(end, size)) - kTaps + kBefore + 1;
    std::array<const int16_t*, 2> x = {s.data[0].data(), s.data[stereo].data()};
    int64_t origin = 0;
    constexpr int kServed = 4;
    int16_t window[2][kServed + kTaps - 1];
    if (pos < first || pos >= last) {
      first = back ? pos - kServed + 1 : pos;
      last = first + kServed;
      origin = first - kBefore;
      for (int side = 0; side <= stereo; side++)
        for (int i = 0; i < std::ssize(window[0]); i++)
          window[side][i] = sides[side].at(origin + i);
      x = {window[0], window[1]};
    }

    // Up to the last of these places, or to where it leaves the loop.
    const int64_t way =
        back ? place - std::max(first, begin + 1) * kOne : std::min(last, end) * kOne - 1 - place;
    const int64_t n = std::clamp<int64_t>(way / hq.step + 1, 1, int64_t(frames_ - made));
    const int64_t step = back ? -hq.step : hq.step;
    for (int side = 0; side <= stereo; side++)
      interpolate(std::span(values_[side]).subspan(made, n), x[side], place - origin * kOne, step);
    made += n;
    hq.frac = uint32_t(place + n * step);
    wrap(v, (place + n * step) >> 32);
  } while (made < frames_ && !(v.loopMode == SlaveChn::NoLoop && v.samplingPosition >= end));
  return made;
}

// Moves on without sound.
void HqDriver::skip(SlaveChn& v) {
  const int64_t way = v.hq.step * int64_t(frames_) * (v.backward() ? -1 : 1);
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
