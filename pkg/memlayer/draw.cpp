// Drawing on windows and from windows.
//
// Every draw ends on plain images. A window that is wholly visible is a part of its
// screen's image. Of a covered one the visible parts are there and the others in its
// save area, so the draw is done piece by piece. As a source a covered window is first
// copied together in its save area.

#include "pkg/memlayer/memlayer.h"

namespace memlayer {
namespace {

// An image in place of another one, and how far their coordinates are apart.
struct Stand {
  Memimage* image;
  Point delta;

  void up() {
    const Memlayer& l = *image->Layer;
    delta += l.Delta;
    image = l.Screen->Image;
  }
};

// Calls draw(dst, r, src) for plain images that together stand for r of dst and for
// src. srcr is the part of src that will be read, in its own coordinates.
template <class Draw>
void onplain(Stand dst, Rectangle r, Stand src, Rectangle srcr, const Draw& draw) {
  while (dst.image->Layer || src.image->Layer) {
    if (!Rectclip(&r, dst.image->R) || !Rectclip(&r, dst.image->Clipr)) return;
    const Memlayer *dl = dst.image->Layer.get(), *sl = src.image->Layer.get();

    if (dl && dl->Clear) {
      if (src.image == dst.image) {
        srcr += dl->Delta;
        src.up();
      }
      r += dl->Delta;
      dst.up();
    } else if (src.image == dst.image) {
      if (!dl->Save) return;
      Memlhide(dst.image, r + dl->Delta);
      Memlhide(dst.image, srcr + dl->Delta);
      draw(Stand{dl->Save.get(), dst.delta}, r, Stand{dl->Save.get(), src.delta});
      Memlexpose(dst.image, r + dl->Delta);
      return;
    } else if (sl && sl->Clear) {
      srcr += sl->Delta;
      src.up();
    } else if (sl) {
      if (!sl->Save) return;
      Memlhide(src.image, srcr + sl->Delta);
      src.image = sl->Save.get();
    } else {
      for (const Layerpiece& p : Memlayerop_(dst.image, r + dl->Delta))
        onplain(Stand{p.dst, dst.delta + p.delta}, p.r, src, srcr, draw);
      return;
    }
  }
  draw(dst, r, src);
}

void line(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius, Memimage* src,
          Point sp, Rectangle clipr, Drawop op) {
  if (!dst->Layer) return Memimageline_(dst, p0, p1, end0, end1, radius, src, sp, clipr, op);
  if (!Rectclip(&clipr, dst->R) || !Rectclip(&clipr, dst->Clipr) ||
      !Rectclip(&clipr, Memlinebbox(p0, p1, end0, end1, radius)))
    return;
  for (const Layerpiece& p : Memlayerop_(dst, clipr + dst->Layer->Delta))
    line(p.dst, p0 + p.delta, p1 + p.delta, end0, end1, radius, src, sp, p.r, op);
}

// Whether pixels of a window and of its screen lie alike in their bytes.
bool aligned(const Memimage* i) { return (i->Layer->Delta.X & (7 / i->Depth)) == 0; }

// From a window that nothing covers to the pixels of its screen.
void throughclear(Memimage*& i, Rectangle& r) {
  while (i->Layer && i->Layer->Clear && aligned(i)) {
    r += i->Layer->Delta;
    i = i->Layer->Screen->Image;
  }
}

}  // namespace

void init() {
  memdraw::Memdraw = Memdraw;
  memdraw::Memline = Memline;
}

void Memdraw(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask, Point p1,
             Drawop op) {
  if (!dst->Layer && !src->Layer) {
    if (!mask || !mask->Layer) Memimagedraw(dst, r, src, p0, mask, p1, op);
    return;
  }
  if (!mask) mask = Memopaque;
  if (mask->Layer || Badrect(r)) return;

  // Beyond a window there is nothing to draw, though its screen's image goes on.
  Rectangle srcr, maskr;
  if (src->Layer && !Drawclipnorepl(dst, &r, src, &p0, mask, &p1, &srcr, &maskr)) return;
  onplain({dst, ZP}, r, {src, ZP}, srcr, [&](Stand d, const Rectangle& part, Stand s) {
    Point offset = part.Min - d.delta - r.Min;
    Memimagedraw(d.image, part, s.image, p0 + offset + s.delta, mask, p1 + offset, op);
  });
}

void Memlaffinewarp(Memimage* dst, Point dp0, Rectangle r, Memimage* src, Point p0, const Warp& w,
                    bool smooth, Drawop op) {
  Rectangle srcr = src->R;
  if (Badrect(r) || !Rectclip(&srcr, src->Clipr)) return;
  onplain({dst, ZP}, r, {src, ZP}, srcr, [&](Stand d, const Rectangle& part, Stand s) {
    Memaffinewarp(d.image, dp0 + d.delta, part, s.image, srcr + s.delta, p0 + s.delta, w, smooth,
                  op);
  });
}

void Memline(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius, Memimage* src,
             Point sp, Drawop op) {
  if (!src->Layer) line(dst, p0, p1, end0, end1, radius, src, sp, dst->Clipr, op);
}

Result<int64_t> Memload(Memimage* dst, Rectangle r, std::span<const uint8_t> data,
                        bool iscompressed) {
  const auto load = iscompressed ? Cloadmemimage : Loadmemimage;
  throughclear(dst, r);
  if (!dst->Layer) return load(dst, r, data);

  Memimage* save = dst->Layer->Save.get();
  if (save && aligned(dst)) {
    auto n = load(save, r, data);
    if (n) Memlexpose(dst, r + dst->Layer->Delta);
    return n;
  }
  auto image = Allocmemimage(r, dst->Chan);
  if (!image) return image.err();
  auto n = load(image->get(), r, data);
  if (n) Memdraw(dst, r, image->get(), r.Min, nullptr, r.Min, S);
  return n;
}

Result<int64_t> Memunload(Memimage* src, Rectangle r, std::span<uint8_t> data) {
  throughclear(src, r);
  if (!src->Layer) return Unloadmemimage(src, r, data);

  Memimage* save = src->Layer->Save.get();
  if (save && aligned(src)) {
    Memlhide(src, r + src->Layer->Delta);
    return Unloadmemimage(save, r, data);
  }
  auto image = Allocmemimage(r, src->Chan);
  if (!image) return image.err();
  Memdraw(image->get(), r, src, r.Min, nullptr, r.Min, S);
  return Unloadmemimage(image->get(), r, data);
}

}  // namespace memlayer
