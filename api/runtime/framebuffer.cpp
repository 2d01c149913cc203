// The list of marked rectangles stays short, so that the host needs few copies: a new
// rectangle swallows every one that it touches, and a list that has grown past 64
// becomes one rectangle around them all.
//
// Pixels come from calloc: the system hands out zero pages, and a big surface costs
// memory only where something is drawn.

#include "api/runtime/framebuffer.h"

#include <algorithm>
#include <cstring>

namespace runtime {
namespace {

int64_t right(const Rect& r) { return r.X + r.W; }
int64_t bottom(const Rect& r) { return r.Y + r.H; }

bool contains(const Rect& outer, const Rect& r) {
  return r.X >= outer.X && r.Y >= outer.Y && right(r) <= right(outer) && bottom(r) <= bottom(outer);
}

// Also when they share only an edge or a corner.
bool touches(const Rect& a, const Rect& b) {
  return a.X <= right(b) && b.X <= right(a) && a.Y <= bottom(b) && b.Y <= bottom(a);
}

Rect around(const Rect& a, const Rect& b) {
  int64_t x = std::min(a.X, b.X), y = std::min(a.Y, b.Y);
  return {x, y, std::max(right(a), right(b)) - x, std::max(bottom(a), bottom(b)) - y};
}

Rect clip(const Rect& r, const Rect& to) {
  int64_t x = std::max(r.X, to.X), y = std::max(r.Y, to.Y);
  return {x, y, std::min(right(r), right(to)) - x, std::min(bottom(r), bottom(to)) - y};
}

// Whether rows of r's width, `stride` apart, fit in so many bytes.
bool holds(size_t bytes, size_t stride, const Rect& r) {
  size_t row = size_t(r.W) * 4;
  return stride >= row && bytes >= row && size_t(r.H - 1) <= (bytes - row) / stride;
}

void copyrows(uint8_t* to, size_t topitch, const uint8_t* from, size_t frompitch, size_t row,
              size_t rows) {
  if (row == topitch && row == frompitch) {
    std::memcpy(to, from, row * rows);
    return;
  }
  for (; rows > 0; --rows, to += topitch, from += frompitch) std::memcpy(to, from, row);
}

}  // namespace

std::pair<int64_t, int64_t> Framebuffer::Size() const {
  std::lock_guard lock(mu_);
  return {w_, h_};
}

Err Framebuffer::Resize(int64_t width, int64_t height) {
  if (width < 0 || height < 0 || (height > 0 && width > MaxFramebufferPixels / height))
    return ErrFramebufferBounds;
  std::lock_guard lock(mu_);
  if (pixels_ && width == w_ && height == h_) return {};

  auto* pixels = static_cast<uint8_t*>(std::calloc(std::max<size_t>(width * height, 1), 4));
  if (!pixels) return base::errorf("no memory for a framebuffer of {}x{}", width, height);
  pixels_.reset(pixels);
  w_ = width;
  h_ = height;
  ++generation_;
  dirty_.clear();
  mark(bounds());
  return {};
}

void Framebuffer::SetPlacement(uint32_t flags, int32_t layer, float x, float y, float width,
                               float height) {
  constexpr uint32_t known = FramebufferVisible | FramebufferLinear | FramebufferFit |
                             FramebufferInteger | FramebufferFill;
  std::lock_guard lock(mu_);
  flags_ = flags & known;
  layer_ = layer;
  dest_ = {x, y, width, height};
}

Err Framebuffer::Write(Rect r, std::span<const uint8_t> source, size_t stride) {
  std::lock_guard lock(mu_);
  Rect part = clip(r, bounds());
  if (part.Empty()) return {};
  if (!holds(source.size(), stride, r)) return ErrFramebufferBounds;
  copyrows(&pixels_[(part.Y * w_ + part.X) * 4], w_ * 4,
           &source[(part.Y - r.Y) * stride + (part.X - r.X) * 4], stride, part.W * 4, part.H);
  mark(part);
  return {};
}

std::vector<uint8_t> Framebuffer::Read(Rect r) const {
  if (r.Empty()) return {};
  std::vector<uint8_t> pixels(r.W * r.H * 4);
  std::lock_guard lock(mu_);
  Rect part = clip(r, bounds());
  if (!part.Empty())
    copyrows(&pixels[((part.Y - r.Y) * r.W + part.X - r.X) * 4], r.W * 4,
             &pixels_[(part.Y * w_ + part.X) * 4], w_ * 4, part.W * 4, part.H);
  return pixels;
}

FramebufferInfo Framebuffer::Info() const {
  std::lock_guard lock(mu_);
  auto [x, y, w, h] = dest_.value_or(std::array{0.0f, 0.0f, float(w_), float(h_)});
  return {id_, generation_, format_, w_, h_, flags_, layer_, x, y, w, h, dirty_.size()};
}

Dirty Framebuffer::TakeDirty(size_t capacity) {
  std::lock_guard lock(mu_);
  Dirty taken{{}, generation_, dirty_.size(), capacity >= dirty_.size()};
  if (taken.ok) taken.rects.swap(dirty_);
  return taken;
}

Err Framebuffer::CopyRect(uint32_t generation, Rect r, std::span<uint8_t> to, size_t pitch) const {
  std::lock_guard lock(mu_);
  if (generation != generation_) return ErrStaleFramebuffer;
  if (r.Empty() || !contains(bounds(), r) || !holds(to.size(), pitch, r))
    return ErrFramebufferBounds;
  copyrows(to.data(), pitch, &pixels_[(r.Y * w_ + r.X) * 4], w_ * 4, r.W * 4, r.H);
  return {};
}

void Framebuffer::mark(Rect r) {
  r = clip(r, bounds());
  if (r.Empty()) return;
  for (size_t i = 0; i < dirty_.size();) {
    if (contains(dirty_[i], r)) return;
    if (!touches(dirty_[i], r)) {
      ++i;
      continue;
    }
    r = around(dirty_[i], r);
    dirty_.erase(dirty_.begin() + i);
    i = 0;  // the grown rectangle may touch an earlier one
  }
  dirty_.push_back(r);
  if (dirty_.size() <= MaxDirtyRects) return;
  Rect all = dirty_[0];
  for (const Rect& one : dirty_) all = around(all, one);
  dirty_ = {all};
}

}  // namespace runtime
