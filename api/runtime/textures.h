// Pictures that a game makes itself; render commands name them by their ID.
#pragma once

#include <cstdint>
#include <vector>

#include "base/error.h"

namespace runtime {

using base::Err;

inline constexpr base::ErrorValue ErrInvalidTexture{"invalid game texture"};
inline constexpr uint32_t MaxGameTextureSide = 4096;

struct GameTexture {
  uint32_t ID = 0;  // not 0
  uint32_t Width = 0, Height = 0;
  std::vector<uint8_t> Pixels;  // row after row, each pixel R, G, B, A
  bool Release = false;         // the host is to drop the texture with this ID
};

// ErrInvalidTexture is a cause of every refusal.
Err ValidateTexture(const GameTexture& texture);

}  // namespace runtime
