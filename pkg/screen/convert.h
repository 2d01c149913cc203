// Pixels of the kernel's formats as the host's: blue, green, red, and 255.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "base/error.h"

namespace screen {

using Palette = std::array<uint32_t, 256>;  // 0xRRGGBB

bool convertible(uint32_t chan);
// Whether pixels of this format are the host's as they are.
bool direct(uint32_t chan);

// Converts to.size() / 4 pixels of the row that begins at `row`, from its pixel x0 on.
void convert(std::span<uint8_t> to, const uint8_t* row, int64_t x0, uint32_t chan,
             const Palette& palette);

// For panels that show few greys, and slowly.
struct LowColour {
  bool On = false, Dither = false;
  int Levels = 2;
  int Refresh = 0;  // flushes from one full refresh to the next; 0: none
};
LowColour lowcolour();  // the settings now: off

// Turns w x h converted pixels, which show the screen from (x0, y0) on, into greys.
void lowcopy(std::span<uint8_t> pixels, int64_t x0, int64_t y0, int64_t w, int64_t h,
             const LowColour& settings);

}  // namespace screen
