// Compositing: the way in. A draw is cut to what its three images have in common,
// then classified. The cases that programs draw most (a solid rectangle, a copy, a
// glyph in one colour, 1-bit images) write the destination's bytes directly; all
// others go through the pipeline. Both give the same pixels. Ignored bits of a
// pixel may differ.

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "pkg/memdraw/pixels.h"

namespace memdraw {

bool (*Hwdraw)(const Memdrawparam& par) = [](const Memdrawparam&) { return false; };
void (*Memdraw)(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask, Point p1,
                Drawop op) = memdrawnolayer;

void memdrawnolayer(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask, Point p1,
                    Drawop op) {
  if (mask && mask->Layer) return;
  if (dst->Layer || src->Layer) {
    throw Fault{"memdraw: drawing on a layer needs pkg/memlayer's Memdraw"};
  }
  Memimagedraw(dst, r, src, p0, mask, p1, op);
}

// --- Clipping.

// Cuts r, in an image's coordinates, to what the image can give.
static bool cliptosource(Rectangle* r, const Memimage* i) {
  return (i->Flags & Frepl || Rectclip(r, i->R)) && Rectclip(r, i->Clipr);
}

bool Drawclipnorepl_(const Rectangle& dr, const Rectangle& dclipr, Rectangle* r, Memimage* src,
                     Point* p0, Memimage* mask, Point* p1, Rectangle* sr, Rectangle* mr) {
  if (Badrect(*r)) return false;
  bool splitcoords = *p0 != *p1;
  Point rmin = r->Min;
  if (!Rectclip(r, dr) || !Rectclip(r, dclipr)) return false;
  *p0 += r->Min - rmin;
  *p1 += r->Min - rmin;

  *sr = {*p0, *p0 + (r->Max - r->Min)};
  if (!cliptosource(sr, src)) return false;
  if (splitcoords) {
    *p1 += sr->Min - *p0;
    *mr = {*p1, *p1 + (sr->Max - sr->Min)};
    Rectangle before = *mr;
    if (!cliptosource(mr, mask)) return false;
    sr->Min += mr->Min - before.Min;
    sr->Max += mr->Max - before.Max;
  } else {
    if (!cliptosource(sr, mask)) return false;
    *mr = *sr;
  }

  *r = *sr + (r->Min - *p0);
  *p0 = sr->Min;
  *p1 = mr->Min;
  return !empty(*r);
}

bool Drawclipnorepl(Memimage* dst, Rectangle* r, Memimage* src, Point* p0, Memimage* mask,
                    Point* p1, Rectangle* sr, Rectangle* mr) {
  return Drawclipnorepl_(dst->R, dst->Clipr, r, src, p0, mask, p1, sr, mr);
}

bool Drawclip(Memimage* dst, Rectangle* r, Memimage* src, Point* p0, Memimage* mask, Point* p1,
              Rectangle* sr, Rectangle* mr) {
  if (!Drawclipnorepl(dst, r, src, p0, mask, p1, sr, mr)) return false;
  *p0 = Drawrepl(src->R, *p0);
  *p1 = Drawrepl(mask->R, *p1);
  *sr += *p0 - sr->Min;
  *mr += *p1 - mr->Min;
  return true;
}

void repeat(uint8_t* p, int64_t unit, int64_t total) {
  constexpr int64_t kBlock = 4096;  // stays in the fastest cache
  int64_t block = unit;
  for (int64_t done = unit; done < total;) {
    int64_t n = std::min(block, total - done);
    std::memcpy(p + done, p, n);
    done += n;
    if (block < kBlock) block = done;
  }
}

// --- Fast paths. Each does the draw if it is of its kind.

namespace {

// The rows of a rectangle of an image, all of them in its store.
class Rows {
 public:
  Rows(const Memimage* i, const Rectangle& r) : stride_(4 * i->Width) {
    int64_t size = stride_ * (Dy(r) - 1) + Bytesperline(r, i->Depth);
    first_ = i->Data->bytes(Byteaddr(i, r.Min), size);
  }
  uint8_t* operator[](int64_t y) const { return first_ + y * stride_; }

 private:
  int64_t stride_;
  uint8_t* first_;
};

// The bits of a row's byte k that lie from first to end.
int inside(int64_t first, int64_t end, int64_t k) {
  int bits = 0xFF;
  if (k == 0) bits >>= first;
  if (end - 8 * k < 8) bits &= 0xFF00 >> (end - 8 * k);
  return bits;
}

// Sets those bits of a row's byte k.
void setbits(uint8_t* row, int64_t first, int64_t end, int64_t k, int value) {
  row[k] = uint8_t(row[k] ^ ((row[k] ^ value) & inside(first, end, k)));
}

bool fill(const Memdrawparam& par) {
  if (!(par.State & Simplesrc) || !(par.State & Fullmask) || (par.Srgba & 0xFF) != 0xFF)
    return false;
  if (par.Op != S && par.Op != SoverD) return false;

  int depth = par.Dst->Depth;
  int64_t width = Dx(par.R);
  Rows rows(par.Dst, par.R);
  if (depth < 8) {
    uint8_t all = uint8_t(par.Sdval * (0xFF / ((1 << depth) - 1)));
    int64_t first = par.R.Min.X * depth & 7, end = first + width * depth, last = (end - 1) / 8;
    for (int64_t y = 0; y < Dy(par.R); y++) {
      setbits(rows[y], first, end, 0, all);
      if (last > 1) std::memset(rows[y] + 1, all, last - 1);
      setbits(rows[y], first, end, last, all);
    }
    return true;
  }

  uint8_t pattern[48];  // a whole number of pixels of any size
  int size = depth / 8;
  std::memcpy(pattern, &par.Sdval, size);
  repeat(pattern, size, sizeof pattern);
  uint8_t *first = rows[0], *p = first, *end = first + width * size;
  for (; end - p >= int64_t(sizeof pattern); p += sizeof pattern)
    std::memcpy(p, pattern, sizeof pattern);
  std::memcpy(p, pattern, end - p);
  for (int64_t y = 1; y < Dy(par.R); y++) std::memcpy(rows[y], first, end - first);
  return true;
}

bool copy(const Memdrawparam& par) {
  Memimage *dst = par.Dst, *src = par.Src;
  if (!(par.State & Fullmask) || par.State & Replsrc) return false;
  if (src->Depth < 8 || src->Chan != dst->Chan) return false;
  if (par.Op != S && (par.Op != SoverD || src->Flags & Falpha)) return false;

  // Within one store the rows go in the order that reads each before it is overwritten.
  Rows from(src, par.Sr), to(dst, par.R);
  int64_t size = Dx(par.R) * dst->Depth / 8, last = Dy(par.R) - 1;
  bool up = src->Data == dst->Data && from[0] < to[0];
  for (int64_t k = 0; k <= last; k++) {
    int64_t y = up ? last - k : k;
    std::memmove(to[y], from[y], size);
  }
  return true;
}

// A 1-bit image through a 1-bit mask, all three on the same bit of their bytes.
bool copybits(const Memdrawparam& par) {
  Memimage *dst = par.Dst, *src = par.Src, *mask = par.Mask;
  if ((par.Op != S && par.Op != SoverD) || par.State & (Replsrc | Replmask)) return false;
  if (dst->Chan != GREY1 || src->Chan != GREY1 || mask->Chan != GREY1) return false;
  if ((par.R.Min.X ^ par.Sr.Min.X) & 7 || (par.R.Min.X ^ par.Mr.Min.X) & 7) return false;
  if (dst->Data == src->Data || dst->Data == mask->Data) return false;

  Rows from(src, par.Sr), through(mask, par.Mr), to(dst, par.R);
  int64_t first = par.R.Min.X & 7, end = first + Dx(par.R);
  int keep = par.Op == S ? 0 : 0xFF;
  for (int64_t y = 0; y < Dy(par.R); y++) {
    uint8_t *s = from[y], *m = through[y], *d = to[y];
    for (int64_t k = 0; 8 * k < end; k++)
      setbits(d, first, end, k, (s[k] & m[k]) | (d[k] & ~m[k] & keep));
  }
  return true;
}

// One opaque colour through a 1-bit mask: text.
template <int size>
void paintbits(const Memdrawparam& par) {
  Rows through(par.Mask, par.Mr), to(par.Dst, par.R);
  int64_t first = par.Mr.Min.X & 7, end = first + Dx(par.R);
  for (int64_t y = 0; y < Dy(par.R); y++) {
    uint8_t *m = through[y], *d = to[y];
    for (int64_t k = 0; 8 * k < end; k++) {
      for (unsigned bits = m[k] & inside(first, end, k); bits; bits &= bits - 1) {
        int64_t x = 8 * k + 7 - std::countr_zero(bits) - first;
        std::memcpy(d + x * size, &par.Sdval, size);
      }
    }
  }
}

bool chardraw(const Memdrawparam& par) {
  if (par.Op != SoverD || !(par.State & Simplesrc) || (par.Srgba & 0xFF) != 0xFF) return false;
  if (par.State & Replmask || par.Mask->Chan != GREY1 || par.Mask->Data == par.Dst->Data)
    return false;
  if (par.Dst->Depth < 8) return false;
  constexpr std::array paint = {paintbits<1>, paintbits<2>, paintbits<3>, paintbits<4>};
  paint[par.Dst->Depth / 8 - 1](par);
  return true;
}

}  // namespace

// --- The draw.

void Memimagedraw(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask, Point p1,
                  Drawop op) {
  if (op < Clear || op >= Ncomp) return;
  if (!mask) mask = Memopaque;
  Memdrawparam par;
  if (!Drawclip(dst, &r, src, &p0, mask, &p1, &par.Sr, &par.Mr)) return;
  spend(Dx(r) * Dy(r));
  par.Dst = dst;
  par.R = r;
  par.Src = src;
  par.Mask = mask;
  par.Op = op;

  if (src->Flags & Frepl) {
    par.State |= Replsrc;
    if (src->Flags & Fsimple) {
      par.State |= Simplesrc;
      par.Sval = pixelbits(src, src->R.Min);
      par.Srgba = imgtorgba(src, par.Sval);
      par.Sdval = rgbatoimg(dst, par.Srgba);
      if ((par.Srgba & 0xFF) == 0 && op & DoutS) return;
    }
  }
  if (mask->Flags & Frepl) {
    par.State |= Replmask;
    if (mask->Flags & Fsimple) {
      par.State |= Simplemask;
      par.Mval = pixelbits(mask, mask->R.Min);
      par.Mrgba = imgtorgba(mask, par.Mval);
      if (par.Mval == 0 && op & DoutS) return;
      if (par.Mval == 0xFFFFFFFF) par.State |= Fullmask;
    }
  }
  if (Hwdraw(par) || fill(par) || copy(par) || copybits(par) || chardraw(par)) return;
  alphadraw(par);
}

}  // namespace memdraw
