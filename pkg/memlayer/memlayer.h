// Overlapping windows on a screen image, and the drawing that works on them.
//
// A window is a Memimage over the screen image's pixels, with a Memlayer. What
// other windows hide of it, or lies beyond the screen, is kept in its save area,
// or is repainted by its refresh function when it shows again. A screen lists its
// windows from front to rear; it borrows them, so a window ends through Memldelete
// or Memlfree and never by dropping it.
//
// Nothing here locks: callers serialise all use of the windows of all screens.
#pragma once

#include <functional>

#include "pkg/memdraw/memdraw.h"

namespace memlayer {

using namespace memdraw;

// Makes memdraw's hooks accept windows. Call once, before any window exists.
void init();

// A new window at the front, painted with val unless that is DNofill. Without a
// refresh function it has a save area.
Result<std::unique_ptr<Memimage>> Memlalloc(Memscreen* s, const Rectangle& screenr,
                                            Refreshfn refreshfn, std::any refreshptr, uint32_t val);
void Memldelete(std::unique_ptr<Memimage> i);  // and shows what was behind it
void Memlfree(std::unique_ptr<Memimage> i);    // and leaves the screen's pixels alone

void Memltofront(Memimage* i);
void Memltofrontn(std::span<Memimage* const> ip);  // the first in the very front
void Memltorear(Memimage* i);
void Memltorearn(std::span<Memimage* const> ip);  // the first at the very rear

// Gives the window's top left the coordinates log and the place scr on the screen.
// Whether it moved on the screen.
Result<bool> Memlorigin(Memimage* i, Point log, Point scr);

// Changes between a refresh function and, for none, a save area; false when there
// is no memory for one.
bool Memlsetrefresh(Memimage* i, Refreshfn fn, std::any value);
void Memlnorefresh(Memimage* l, const Rectangle& r, const std::any& value);  // does nothing

// Like their namesakes for plain images; any of the images but the mask may be a window.
void Memdraw(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask, Point p1,
             Drawop op);
void Memline(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius, Memimage* src,
             Point sp, Drawop op);
Result<int64_t> Memload(Memimage* dst, const Rectangle& r, std::span<const uint8_t> data,
                        bool iscompressed);
Result<int64_t> Memunload(Memimage* src, const Rectangle& r, std::span<uint8_t> data);
void Memlaffinewarp(Memimage* dst, Point dp0, Rectangle r, Memimage* src, Point p0, const Warp& w,
                    bool smooth, Drawop op);

// --- Between the files of this folder.

// Copies what shows of the window within screenr to its save area, and back.
void Memlhide(Memimage* i, const Rectangle& screenr);
void Memlexpose(Memimage* i, const Rectangle& screenr);

void Memlsetclear_(Memscreen* s);

// Calls fn on each piece of screenr: on the screen's image where the window shows,
// else, with insave, on its save area, which may be null. Pieces are in screen
// coordinates.
using Layerop = std::function<void(Memimage* dst, const Rectangle& screenr, const Rectangle& clipr,
                                   bool insave)>;
void Memlayerop_(const Layerop& fn, Memimage* i, const Rectangle& screenr, const Rectangle& clipr);

}  // namespace memlayer
