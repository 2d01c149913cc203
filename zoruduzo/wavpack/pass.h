// A decorrelation pass: it predicts each sample from earlier ones, with a weight that
// follows the sound, and leaves what it missed. The reader undoes what the writer did.
//
// Samples are those of one channel, or frames of two. In front of them there is room for the
// eight frames before them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace zoruduzo::wavpack {

constexpr int kFramesBefore = 8;

struct Pass {
  int term = 0;   // 1 to 8: so many frames back; 17, 18: on a line; below 0: the other channel
  int delta = 0;  // how fast the weights move
  std::array<int32_t, 2> weight = {};
  std::array<int32_t, 2 * kFramesBefore> before = {};  // the frames, as the pass gives them out

  // Undoes the pass over `frames` frames, which follow those of the last call.
  void undo(int32_t* samples, int64_t frames, int64_t channels);
  // Applies it, for terms above 0, to the frames that follow those in front of them.
  void apply(const int32_t* in, int32_t* out, int64_t frames, int64_t channels);
};

int32_t restoreWeight(int8_t stored);
int8_t storeWeight(int32_t weight);

}  // namespace zoruduzo::wavpack
