// Owners of what SDL makes.
#pragma once

#include <SDL3/SDL.h>

#include <memory>

namespace game_runtime {

// The function is part of the type, so the deleter holds no state and takes no room in the
// pointer.
template <auto kFree>
struct SdlFree {
  // A template, so that SDL_free can serve any T.
  template <class T>
  void operator()(T* made) const {
    kFree(made);
  }
};

using Surface = std::unique_ptr<SDL_Surface, SdlFree<SDL_DestroySurface>>;
using Texture = std::unique_ptr<SDL_Texture, SdlFree<SDL_DestroyTexture>>;
using Cursor = std::unique_ptr<SDL_Cursor, SdlFree<SDL_DestroyCursor>>;
template <class T>
using Allocated = std::unique_ptr<T, SdlFree<SDL_free>>;

}  // namespace game_runtime
