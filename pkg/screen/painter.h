// Drawing for all that the screen lays over the kernel's: shapes with smooth edges and
// short texts, painted into an image and copied from there to one of the host's surfaces.
//
// Colours and images have their alpha multiplied in; surfaces do not. Any task may paint,
// each its own image.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "api/runtime/framebuffer.h"
#include "pkg/draw/draw.h"

namespace screen {

using draw::Point;
using draw::Rectangle;

struct colour {
  uint8_t r = 0, g = 0, b = 0, a = 0;
  bool operator==(const colour&) const = default;
};

inline constexpr colour white{255, 255, 255, 255};

inline constexpr struct palette {
  colour strip{0, 0, 0, 255}, face{44, 47, 54, 255}, faceLit{47, 111, 214, 255};
  colour label{232, 234, 238, 255}, labelLit = white;
  colour bar{22, 24, 28, 255}, key{58, 62, 71, 255}, lock = white;
  colour ringEdge{0, 0, 0, 255}, ringTrack{61, 58, 72, 255};
  colour ringStart{139, 110, 148, 255}, ringEnd{137, 183, 208, 255};
  colour banner{28, 28, 30, 232};
  colour trackpadFill{36, 39, 43, 255}, trackpadEdge{74, 79, 86, 255},
      trackpadLabel{138, 144, 152, 255};
  colour sliverTrack{34, 46, 52, 64}, sliver{137, 183, 208, 255}, handle{85, 85, 92, 255};
  colour pill{0, 0, 0, 255}, mapFill{61, 58, 72, 255}, mapEdge{85, 85, 85, 255};
  colour viewFill{62, 82, 94, 115}, viewEdge{137, 183, 208, 255};
} colourpal;

// An image, transparent at first. Its rows follow one another.
struct RGBA {
  RGBA() = default;
  RGBA(int64_t w, int64_t h) : w(w), h(h), px(size_t(w * h)) {}

  Rectangle bounds() const { return {{}, {w, h}}; }
  colour* row(int64_t y) { return &px[size_t(y * w)]; }
  const colour* row(int64_t y) const { return &px[size_t(y * w)]; }
  void clear(Rectangle r, colour c);  // to c itself, whatever its alpha

  int64_t w = 0, h = 0;
  std::vector<colour> px;
};

// Everything is drawn over what is there, and cut at the image's edges.
class painter {
 public:
  explicit painter(RGBA& dst) : dst_(dst) {}

  void rect(Rectangle r, colour c);
  void roundrect(const Rectangle& r, float rad, colour c);
  void roundframe(const Rectangle& r, float rad, float w, colour c);  // a line inside r
  void disc(float cx, float cy, float rad, colour c);
  // Part of a ring, `rad` to the middle of its line; angles from the top on, clockwise.
  void arc(float cx, float cy, float rad, float w, float a0, float a1, colour c);
  void label(const Rectangle& r, std::string_view s, int size, colour c);  // centred, not cut

 private:
  RGBA& dst_;
};

// Text sizes are pixels per em.
int textwidth(std::string_view s, int size);  // in pixels, rounded up
int labelfits(std::string_view s, int want,
              int64_t width);  // the largest size that fits, 6 at least

void copyrgba(runtime::Framebuffer& to, const RGBA& img, Rectangle r);
// Shows the image, or nothing.
void show(runtime::Framebuffer& surface, const RGBA& img, int32_t layer, float x, float y,
          uint32_t flags = runtime::FramebufferVisible);
void hide(runtime::Framebuffer& surface, int32_t layer);

}  // namespace screen
