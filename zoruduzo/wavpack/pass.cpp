// Nearly all of the time goes into waiting: a sample needs the one before it, times a
// weight. So both channels are done side by side, and where the last two frames are needed
// they stay in registers.

#include "zoruduzo/wavpack/pass.h"

#include <algorithm>

#include "base/numbers.h"

namespace zoruduzo::wavpack {
namespace {

using base::wrapadd;

int32_t applyWeight(int32_t weight, int32_t sample) {
  return int32_t((int64_t(weight) * sample + 512) >> 10);
}

// Toward the sign that would have been right; a zero tells nothing.
int32_t updateWeight(int32_t weight, int32_t delta, int32_t source, int32_t result) {
  const int32_t differ = (source ^ result) >> 31, tells = -int32_t(source && result);
  return weight + (((delta ^ differ) - differ) & tells);
}
int32_t updateWeightClip(int32_t weight, int32_t delta, int32_t source, int32_t result) {
  return std::clamp(updateWeight(weight, delta, source, result), -1024, 1024);
}

// What a term predicts for the sample x[c] of a frame x.
struct Delay {
  int64_t back;
  Delay(const int32_t*, int64_t term, int64_t channels) : back(term * channels) {}
  int32_t predict(const int32_t* x, int c) const { return x[c - back]; }
  void add(int, int32_t) {}
};

template <int Term, int Channels>
struct Line {
  int32_t a[Channels], b[Channels];  // the last frame, and the one before it
  Line(const int32_t* x, int64_t, int64_t) {
    std::copy_n(x - Channels, Channels, a);
    std::copy_n(x - 2 * Channels, Channels, b);
  }
  int32_t predict(const int32_t*, int c) const {
    const auto last = uint32_t(a[c]), before = uint32_t(b[c]);
    if constexpr (Term == 17) return int32_t(2 * last - before);
    if constexpr (Channels == 1) return int32_t(3 * last - before) >> 1;
    return int32_t(last + uint32_t(int32_t(last - before) >> 1));
  }
  void add(int c, int32_t sample) {
    b[c] = a[c];
    a[c] = sample;
  }
};

template <int Channels, class Predictor>
void undoEach(Pass& pass, int32_t* x, int64_t frames) {
  Predictor predictor(x, pass.term, Channels);
  int32_t weight[Channels];
  std::copy_n(pass.weight.begin(), Channels, weight);
  const int32_t delta = pass.delta;
  for (const int32_t* end = x + frames * Channels; x < end; x += Channels)
    for (int c = 0; c < Channels; c++) {
      const int32_t source = predictor.predict(x, c), missed = x[c];
      x[c] = wrapadd(applyWeight(weight[c], source), missed);
      predictor.add(c, x[c]);
      weight[c] = updateWeight(weight[c], delta, source, missed);
    }
  std::copy_n(weight, Channels, pass.weight.begin());
}

template <int Channels, class Predictor>
void applyEach(Pass& pass, const int32_t* x, int32_t* out, int64_t frames) {
  Predictor predictor(x, pass.term, Channels);
  for (int64_t i = 0; i < frames * Channels; i += Channels)
    for (int c = 0; c < Channels; c++) {
      const int32_t source = predictor.predict(x + i, c), sample = x[i + c];
      out[i + c] = int32_t(uint32_t(sample) - uint32_t(applyWeight(pass.weight[c], source)));
      predictor.add(c, sample);
      pass.weight[c] = updateWeight(pass.weight[c], pass.delta, source, out[i + c]);
    }
}

// One channel from the other: -1 the right one from the left one of its frame, -2 the left
// one from the right one, -3 each from the other one's last.
template <int Term>
void undoCross(Pass& pass, int32_t* x, int64_t frames) {
  int32_t left = x[-2], right = x[-1];
  for (const int32_t* end = x + 2 * frames; x < end; x += 2) {
    auto next = [&](int c, int32_t source) {
      int32_t& weight = pass.weight[c];
      const int32_t sample = wrapadd(applyWeight(weight, source), x[c]);
      weight = updateWeightClip(weight, pass.delta, source, x[c]);
      return sample;
    };
    if constexpr (Term == -1) {
      left = next(0, right);
      right = next(1, left);
    } else if constexpr (Term == -2) {
      right = next(1, left);
      left = next(0, right);
    } else {
      const int32_t before = left;
      left = next(0, right);
      right = next(1, before);
    }
    x[0] = left;
    x[1] = right;
  }
}

}  // namespace

void Pass::undo(int32_t* x, int64_t frames, int64_t channels) {
  const int64_t room = kFramesBefore * channels;
  std::copy_n(before.end() - room, room, x - room);
  const bool mono = channels == 1;
  if (term == 17)
    mono ? undoEach<1, Line<17, 1>>(*this, x, frames) : undoEach<2, Line<17, 2>>(*this, x, frames);
  else if (term == 18)
    mono ? undoEach<1, Line<18, 1>>(*this, x, frames) : undoEach<2, Line<18, 2>>(*this, x, frames);
  else if (term > 0)
    mono ? undoEach<1, Delay>(*this, x, frames) : undoEach<2, Delay>(*this, x, frames);
  else if (term == -1)
    undoCross<-1>(*this, x, frames);
  else if (term == -2)
    undoCross<-2>(*this, x, frames);
  else
    undoCross<-3>(*this, x, frames);
  std::copy_n(x + frames * channels - room, room, before.end() - room);
}

void Pass::apply(const int32_t* in, int32_t* out, int64_t frames, int64_t channels) {
  const bool mono = channels == 1;
  if (term == 17)
    mono ? applyEach<1, Line<17, 1>>(*this, in, out, frames)
         : applyEach<2, Line<17, 2>>(*this, in, out, frames);
  else if (term == 18)
    mono ? applyEach<1, Line<18, 1>>(*this, in, out, frames)
         : applyEach<2, Line<18, 2>>(*this, in, out, frames);
  else
    mono ? applyEach<1, Delay>(*this, in, out, frames)
         : applyEach<2, Delay>(*this, in, out, frames);
}

int32_t restoreWeight(int8_t stored) {
  const int32_t weight = stored * 8;
  return weight > 0 ? weight + ((weight + 64) >> 7) : weight;
}

int8_t storeWeight(int32_t weight) {
  weight = std::clamp(weight, -1024, 1024);
  if (weight > 0) weight -= (weight + 64) >> 7;
  return int8_t((weight + 4) >> 3);
}

}  // namespace zoruduzo::wavpack
