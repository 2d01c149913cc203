// Overlapping windows on a screen image, and drawing that accepts them wherever
// plain images go.
//
// A window is an image over its screen's pixels, with a Memlayer record. What is
// visible of it lies on the screen image; what other windows hide, or what lies
// beyond the screen's clip rectangle, is kept in the window's save area, or is
// repainted by its refresh function when it shows again. A window has its own
// coordinates (R, Clipr), in which one draws, and those of the screen (Screenr).
// The screen's image may itself be a window.
//
// A window must leave through Memldelete or Memlfree, never by dropping its owner:
// the screen's list points to it. The Memscreen and its images outlive the windows.
//
// Nothing here locks: all use of one host screen is serialised by the callers. A
// draw may throw what memdraw throws; the list of windows is sound afterwards.
#pragma once

#include "pkg/memdraw/memdraw.h"

namespace memlayer {

using namespace memdraw;

// Makes shapes and text draw on windows too: sets memdraw's hooks Memdraw and Memline.
void init();

// --- Windows (layer.cpp).

// A new window in front of all others, with a save area or, when refreshfn is given,
// without one. It is painted with val unless that is DNofill.
Result<std::unique_ptr<Memimage>> Memlalloc(Memscreen* s, const Rectangle& screenr,
                                            Refreshfn refreshfn, std::any refreshptr, uint32_t val);
void Memldelete(std::unique_ptr<Memimage> i);  // shows what was behind it
void Memlfree(std::unique_ptr<Memimage> i);    // leaves the screen's pixels alone

void Memltofront(Memimage* i);
void Memltofrontn(std::span<Memimage* const> ip);  // the first will be frontmost
void Memltorear(Memimage* i);
void Memltorearn(std::span<Memimage* const> ip);  // the first will be rearmost

// Gives the window's top left corner the coordinates log and moves it to scr on the
// screen; it comes to the front. Says whether it moved on the screen.
Result<bool> Memlorigin(Memimage* i, Point log, Point scr);

// Changes to a refresh function or, when fn is empty, to a save area, which the old
// refresh function paints. False when there is no memory for the save area.
bool Memlsetrefresh(Memimage* i, Refreshfn fn, std::any value);
void Memlnorefresh(Memimage* dst, const Rectangle& r, const std::any& value);  // does nothing

// Copies what the screen shows of the window within a rectangle of the screen into
// the save area; and paints it there again from the save area or by refresh.
void Memlhide(Memimage* i, Rectangle screenr);
void Memlexpose(Memimage* i, Rectangle screenr);

// A part of a window, and the image that holds its pixels: the screen's, or the
// window's save area.
struct Layerpiece {
  Memimage* dst;
  Rectangle r;  // on dst
  Point delta;  // from the window's coordinates to dst's
};
// Where the pixels of a rectangle of the screen are, as far as they are the window's.
// Parts that are kept nowhere are left out.
std::vector<Layerpiece> Memlayerop_(Memimage* i, Rectangle screenr);

// --- Drawing (draw.cpp): as in memdraw, but any image may be a window,
// except masks and the source of a line.

void Memdraw(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask, Point p1,
             Drawop op);
void Memline(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius, Memimage* src,
             Point sp, Drawop op);

// Pixel data in and out, for r within the image; the bytes used, or written.
Result<int64_t> Memload(Memimage* dst, Rectangle r, std::span<const uint8_t> data,
                        bool iscompressed);
Result<int64_t> Memunload(Memimage* src, Rectangle r, std::span<uint8_t> data);

void Memlaffinewarp(Memimage* dst, Point dp0, Rectangle r, Memimage* src, Point p0, const Warp& w,
                    bool smooth, Drawop op);

}  // namespace memlayer
