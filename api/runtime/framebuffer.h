// A surface that the application draws into and the host shows.
//
// The drawing side marks what it changes. The host asks for the marked rectangles
// and copies just those. Its generation says which storage it means: after a resize
// the copies fail with ErrStaleFramebuffer, and the host begins anew.
//
// Any task may use any operation.
#pragma once

#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "api/include/game_api.h"
#include "api/runtime/raw_input.h"
#include "base/error.h"

namespace runtime {

// Four bytes a pixel: blue, green, red, and alpha or nothing.
enum PixelFormat : uint32_t {
  PixelXRGB8888 = GAME_PIXEL_XRGB8888,
  PixelARGB8888 = GAME_PIXEL_ARGB8888
};

enum FramebufferFlag : uint32_t {
  FramebufferVisible = GAME_FRAMEBUFFER_VISIBLE,
  FramebufferLinear = GAME_FRAMEBUFFER_LINEAR,
  FramebufferFit = GAME_FRAMEBUFFER_FIT,
  FramebufferInteger = GAME_FRAMEBUFFER_INTEGER,
  FramebufferFill = GAME_FRAMEBUFFER_FILL,
};

inline constexpr int64_t MaxFramebufferPixels = 1 << 28;
inline constexpr size_t MaxDirtyRects = 64;

inline constexpr base::ErrorValue ErrFramebufferBounds{"framebuffer rectangle out of bounds"};
inline constexpr base::ErrorValue ErrStaleFramebuffer{"framebuffer generation is stale"};

struct FramebufferInfo {
  uint32_t ID, Generation;
  PixelFormat Format;
  int64_t Width, Height;
  uint32_t Flags;
  int32_t Layer;
  float DestX, DestY, DestW, DestH;  // in window pixels
  size_t DirtyCount;
};

struct Dirty {
  std::vector<Rect> rects;
  uint32_t generation = 0;
  size_t count = 0;  // rectangles waiting, taken or not
  bool ok = true;
};

class Framebuffer {
 public:
  // Visible, with no pixels; until SetPlacement it is shown at the window's corner
  // in its own size.
  Framebuffer(uint32_t id, PixelFormat format) : id_(id), format_(format) {}

  uint32_t ID() const { return id_; }
  std::pair<int64_t, int64_t> Size() const;

  // Another size makes new pixels, all zero. The same size changes nothing.
  Err Resize(int64_t width, int64_t height);
  void SetPlacement(uint32_t flags, int32_t layer, float x, float y, float width, float height);

  // Calls fn(std::span<uint8_t> pixels, size_t stride) with the lock held, so fn must
  // not use this framebuffer, then marks r. Does nothing before the first Resize.
  template <class F>
  void Update(Rect r, F&& fn) {
    std::lock_guard lock(mu_);
    if (!pixels_) return;
    fn(std::span(pixels_.get(), size_t(w_ * h_ * 4)), size_t(w_) * 4);
    mark(r);
  }
  // Copies the part of r that lies inside. The source holds all of r.
  Err Write(Rect r, std::span<const uint8_t> source, size_t stride);
  // The pixels of r, zero where it lies outside.
  std::vector<uint8_t> Read(Rect r) const;

  FramebufferInfo Info() const;
  // The marked rectangles, when the caller has room for all; then none is left.
  Dirty TakeDirty(size_t capacity);
  // Copies r, which must lie inside.
  Err CopyRect(uint32_t generation, Rect r, std::span<uint8_t> to, size_t pitch) const;

 private:
  struct Free {
    void operator()(uint8_t* p) const { std::free(p); }
  };
  void mark(Rect r);  // under mu_
  Rect bounds() const { return {0, 0, w_, h_}; }

  const uint32_t id_;
  const PixelFormat format_;
  mutable std::mutex mu_;  // guards the rest
  uint32_t generation_ = 0;
  int64_t w_ = 0, h_ = 0;
  std::unique_ptr<uint8_t[], Free> pixels_;  // rows of w_ * 4 bytes; none before the first Resize
  uint32_t flags_ = FramebufferVisible;
  int32_t layer_ = 0;
  std::optional<std::array<float, 4>> dest_;  // none: at 0, 0, in its own size
  std::vector<Rect> dirty_;
};

}  // namespace runtime
