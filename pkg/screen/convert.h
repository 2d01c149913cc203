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

}  // namespace screen
