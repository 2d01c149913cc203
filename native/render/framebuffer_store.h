// The core's framebuffers as textures in the window: how the kernel's screen is seen.
//
// Once a frame Sync() copies what the core has drawn since, and Draw() puts the pictures
// where the core wants them. Main thread only; the core may draw meanwhile.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "api/include/game_api.h"
#include "native/sdl_ptr.h"

namespace game_runtime {

// The core's side, as game_api.h describes it for game_framebuffers_v1 and the others.
class FramebufferSource {
 public:
  virtual ~FramebufferSource() = default;
  virtual GameStatus Infos(GameFramebufferInfoV1* out, uint32_t capacity, uint32_t* count) = 0;
  virtual GameStatus Dirty(uint32_t surface, GameRectV1* out, uint32_t capacity, uint32_t* count,
                           uint32_t* generation) = 0;
  virtual GameStatus Copy(uint32_t surface, uint32_t generation, const GameRectV1* rect,
                          uint8_t* dst, uint32_t pitch, uint64_t bytes) = 0;
};

class AbiFramebufferSource : public FramebufferSource {
 public:
  explicit AbiFramebufferSource(uint64_t game) : game_(game) {}
  GameStatus Infos(GameFramebufferInfoV1* out, uint32_t capacity, uint32_t* count) override;
  GameStatus Dirty(uint32_t surface, GameRectV1* out, uint32_t capacity, uint32_t* count,
                   uint32_t* generation) override;
  GameStatus Copy(uint32_t surface, uint32_t generation, const GameRectV1* rect, uint8_t* dst,
                  uint32_t pitch, uint64_t bytes) override;

 private:
  uint64_t game_;
};

// An empty texture for a framebuffer of this size and format; none, with SDL's reason, when
// the renderer cannot.
Texture MakeFramebufferTexture(SDL_Renderer* renderer, const GameFramebufferInfoV1& info);

// Copies a part of a framebuffer into the same part of its texture. The part must lie inside.
GameStatus CopyToTexture(FramebufferSource& source, const GameFramebufferInfoV1& info,
                         uint32_t generation, const GameRectV1& rect, SDL_Texture* texture);

class FramebufferStore {
 public:
  // Told of every rectangle copied.
  using CopyObserver = std::function<void(const GameFramebufferInfoV1& info, uint32_t generation,
                                          const GameRectV1& rect)>;

  explicit FramebufferStore(SDL_Renderer* renderer) : renderer_(renderer) {}

  // Brings the textures up to date; true when anything to be seen has changed. `ok` becomes
  // false when the core gives answers that make no sense.
  bool Sync(FramebufferSource& source, bool& ok);
  bool Draw();

  // The surface as last listed, or none.
  const GameFramebufferInfoV1* Info(uint32_t surface) const;

  // This surface is shown on another display and not here; 0 for none.
  void ShowElsewhere(uint32_t surface) { shown_elsewhere_ = surface; }
  void SetCopyObserver(CopyObserver observer) { observer_ = std::move(observer); }

  void ReloadAll();  // the textures have lost their pixels
  void Recreate();   // the textures are gone

 private:
  struct Surface {
    GameFramebufferInfoV1 info{};
    Texture texture;
    bool reload = true;    // all of it must be copied
    bool refused = false;  // by the renderer; it is left out
  };
  enum class Change { kNone, kSeen, kFailed };

  Change SyncSurface(FramebufferSource& source, const GameFramebufferInfoV1& info);
  Change Copy(FramebufferSource& source, Surface& surface);
  SDL_FRect Place(const GameFramebufferInfoV1& info, int width, int height) const;

  SDL_Renderer* renderer_;
  std::map<uint32_t, Surface> surfaces_;
  std::vector<GameFramebufferInfoV1> infos_;  // kept for their memory
  std::vector<GameRectV1> rects_;
  CopyObserver observer_;
  uint32_t shown_elsewhere_ = 0;
};

}  // namespace game_runtime
