// Islands: the places at the window's edge that show which part of the kernel's screen is
// in sight, and that open the pill, a map of all of it. Pure geometry and drawing, in
// window pixels.
#pragma once

#include <span>
#include <vector>

#include "pkg/screen/layout.h"
#include "pkg/screen/painter.h"
#include "pkg/screen/viewport.h"

namespace screen {

enum islandkind : uint8_t {
  islandNone,
  islandIsland,  // a cut-out in the display
  islandNotch,   // one that touches its upper edge
  islandHandle,  // drawn
  islandTile,    // a small map, on a cover screen
};
enum islandside : uint8_t { sideTop, sideLeft, sideRight, sideBottom };

struct island {
  islandkind kind = islandNone;
  islandside side = sideTop;
  Rectangle r;
  Rectangle target;  // where a finger means it
  Rectangle track;   // marks the part in sight
  Rectangle pill;    // where that opens
};

std::vector<island> islands(const layout& l);

// The handle, with the part in sight marked when the viewport pans.
void drawsliver(painter& p, const island& is, const viewport& v, float d);

// Where the map of a screen of this size is; empty for an empty one.
Rectangle pillmap(const island& is, Point size, float d);
Rectangle mapview(const Rectangle& m, const viewport& v);  // the part in sight, on the map
RGBA renderpill(const island& is, float t, const viewport& v, const RGBA& thumb, float d);
// The pixels of a surface, made smaller.
RGBA thumbnail(std::span<const uint8_t> px, int64_t sw, int64_t sh, int64_t w, int64_t h);

// The tile of a cover screen, in the strip from x0 on; empty without room.
Rectangle covertile(const layout& l, int64_t x0, int64_t w);
void drawtile(painter& p, const island& is, const viewport& v, float d);

}  // namespace screen
