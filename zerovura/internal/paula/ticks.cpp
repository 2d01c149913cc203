/*
 * Cuts ticks of fractional length into whole frames: what is left below one frame is added to the
 * next tick, and a tick longer than the buffer goes on in the next call.
 */
#include "zerovura/internal/paula/ticks.h"

#include <algorithm>

namespace zerovura::paula {

int64_t Ticks::Render(std::span<float> samples) {
  const int64_t wanted = std::ssize(samples) / 2;
  for (std::vector<float>& side : sides_)
    if (std::ssize(side) < wanted) side.resize(wanted);

  int64_t made = 0;
  while (made < wanted) {
    if (left_ < 1) {
      const double frames = tick_();
      // Written this way, a NaN ends the song too.
      if (!(frames > 0)) break;
      left_ += frames;
      continue;
    }
    const auto n = int64_t(std::min(left_, double(wanted - made)));
    play_(std::span(sides_[0]).first(n), std::span(sides_[1]).first(n));
    for (int64_t i = 0; i < n; i++, made++) {
      samples[made * 2] = sides_[0][i] * gain_;
      samples[made * 2 + 1] = sides_[1][i] * gain_;
    }
    left_ -= double(n);
  }
  return made;
}

}  // namespace zerovura::paula
