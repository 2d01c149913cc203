// The shape of the mouse pointer: the core's own, or one of the system's.
#pragma once

#include <SDL3/SDL.h>

#include <array>
#include <cstdint>
#include <span>

#include "api/include/game_api.h"
#include "native/sdl_ptr.h"

namespace game_runtime {

// Draws a 1-bit cursor of 16x16 pixels, 32 bytes of image and 32 of mask, into rows of
// `pitch` bytes: R, G, B, A, each of its pixels scale x scale large.
void Mono16ToRGBA(const uint8_t* image, const uint8_t* mask, int scale, uint8_t* pixels, int pitch);

class PointerShape {
 public:
  // Takes an image as GAME_REQUEST_SET_CURSOR has it; a bad one is reported, and changes
  // nothing.
  void Set(const GameHostRequestV1& request, std::span<const uint8_t> payload, float density);
  void SetSystem(int32_t value);  // GAME_CURSOR_*
  void Reset();

 private:
  Cursor custom_;
  std::array<Cursor, GAME_CURSOR_NESW_RESIZE> system_;  // each made when first wanted
};

}  // namespace game_runtime
