// From the spectrum of a granule to the samples of its subbands.
#pragma once

#include "base/vectors.h"
#include "zoruduzo/mp3/synth.h"

namespace zoruduzo::mp3 {

enum class Window { normal, stop, brief };  // brief: three transforms in place of one

class Imdct {
 public:
  // Of each channel: its 576 lines, and the windows of its first two subbands and of the
  // others.
  struct Channel {
    const float* lines;
    Window first, others;
  };
  void l3ImdctGr(const Channel& left, const Channel& right, Subbands& out);

 private:
  // What the last granule still adds to the next, for two subbands at a time.
  struct Overlap {
    base::Floats at[9] = {};
  };
  Overlap mdctOverlap_[16];
};

// Encoders mix the lines of neighbouring subbands, which hides what the filters let through, and
// decoders undo that. Both do it at the first `boundaries`.
enum class Mixing { apply, undo };
void l3Antialias(float* lines, int boundaries, Mixing mixing);

}  // namespace zoruduzo::mp3
