// Mixes four voices into a ring of samples, which one voice of the Amiga's chip plays for
// ever. As there, the ring is written a few samples ahead of its player.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "zerovura/internal/paula/paula.h"

namespace zerovura::tfmx {

class Mixer {
 public:
  struct Voice {
    // The registers. As on the chip they count from the next block on.
    std::span<const int8_t> data;
    int64_t loc = 0;
    uint16_t length = 0;  // words
    uint16_t period = 1;
    int volume = 63;
    bool on = false;

    void off();
    void latch();  // after a change of `on`

   private:
    friend class Mixer;
    int8_t sample() const;
    void advance();

    std::span<const int8_t> cur_, loopData_;
    int64_t end_ = 0, loopEnd_ = 0;
    int loopLen_ = 0;
    bool reset_ = true;
    uint16_t pos_ = 0;  // from the block's end, as a negative number
    uint16_t frac_ = 0;
    uint32_t step_ = 0;  // whole samples in the low half, the fraction in the high one
    int vol_ = 0;
  };

  Mixer();

  std::array<Voice, 4> voices;

  // The mixing's speed: 0 is the usual one. The ring begins anew with `first`.
  void start(paula::Paula& chip, int slow, bool first);
  void jiffy(double ticksPerSecond);  // mixes what one tick plays

 private:
  double rate_ = 0;  // mixed samples a second
  std::array<int8_t, 32768> ring_ = {};
  int64_t mixed_ = 0;
  double due_ = 0;
};

}  // namespace zerovura::tfmx
