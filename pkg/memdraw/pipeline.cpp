// Compositing between images of any formats, with any operator.
//
// The engine blends in one form only: four bytes a pixel, blue, green, red and
// premultiplied alpha, the way the screen stores them. Rows of such images are
// used where they lie; rows of others are converted, and the result is converted
// back. No format loses anything on that way, so a pixel that a draw leaves alone
// keeps its value. Where the destination is grey, the source turns grey first.
//
// Every operator is the same sum: the source times fs plus the destination times
// fd, where the operator's bits say which regions of source and destination the
// factors let through. Four pixels are blended at once.
//
// A draw runs in strips of a limited width, so that everything converted fits on the
// stack: any number of draws may run at once and none waits or allocates.

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>
#include <utility>

#include "pkg/memdraw/pixels.h"

namespace memdraw {
namespace {

// --- Blending.

typedef uint32_t Quad __attribute__((vector_size(16)));   // four pixels
typedef uint16_t Lanes __attribute__((vector_size(16)));  // every other byte of them, widened
typedef uint8_t Bytes __attribute__((vector_size(16)));
typedef uint64_t Halves __attribute__((vector_size(16)));

constexpr uint32_t kOpaque = 0xFF000000;
constexpr uint64_t kOpaque2 = 0xFF000000FF000000;  // two of them
constexpr uint32_t kWhole = 0xFFFFFFFF;            // a mask that lets four pixels through

Lanes even(Quad q) { return Lanes(q & 0x00FF00FF); }
Lanes odd(Quad q) { return Lanes(q) >> 8; }
Lanes alpha(Quad q) {
  q >>= 24;
  return Lanes(q | q << 16);
}

// Divides by 255, to the nearest.
Lanes over255(Lanes t) {
  t += 128;
  return (t + (t >> 8)) >> 8;
}

template <int op, bool masked>
Quad blend(Quad s, Quad d, Lanes ma) {
  auto seen = [&](Lanes v) { return masked ? over255(v * ma) : v; };
  Lanes sa = seen(alpha(s)), da = alpha(d);
  Lanes fs = {}, fd = {};
  if constexpr ((op & S) == S) fs = ma;
  if constexpr ((op & S) == SoutD) fs = seen(255 - da);
  if constexpr ((op & S) == SinD) fs = seen(da);
  if constexpr ((op & D) == D) fd = Lanes{} + 255;
  if constexpr ((op & D) == DoutS) fd = 255 - sa;
  if constexpr ((op & D) == DinS) fd = sa;
  if constexpr (!masked && op == SoverD) {  // the whole source, and what it leaves of d
    Quad covered = Quad(over255(sa * even(d)) | over255(sa * odd(d)) << 8);
    return Quad(Bytes(s) + (Bytes(d) - Bytes(covered)));
  }
  Lanes lo = over255(fs * even(s) + fd * even(d));
  Lanes hi = over255(fs * odd(s) + fd * odd(d));
  return Quad(lo | hi << 8);
}

// The levels of four mask pixels, each in the lanes of its pixel.
Lanes spread(uint32_t levels) {
  Bytes b = Bytes(Quad{levels});
  b = __builtin_shufflevector(b, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
  Lanes l = Lanes(b);
  return __builtin_shufflevector(l, l, 0, 8, 1, 9, 2, 10, 3, 11) & 0xFF;
}

// Calls fn(k, count) for the pixels from k on: a count of four, known to the compiler,
// as long as there are four, and then once for the rest.
template <class Fn>
void infours(int n, Fn fn) {
  int k = 0;
  for (; k + 4 <= n; k += 4) fn(k, std::integral_constant<int, 4>());
  if (k < n) fn(k, n - k);
}

// Blends n pixels of s into d, through the levels m when masked. A row without alpha
// has arbitrary bytes in its place; ssolid and dsolid make them opaque.
template <int op, bool masked>
void blendrow(uint32_t* d, const uint32_t* s, const uint8_t* m, int n, uint32_t dsolid,
              uint32_t ssolid) {
  infours(n, [=](int k, auto count) {
    uint32_t levels = masked ? 0 : kWhole;
    if (masked) std::memcpy(&levels, m + k, count);
    if (levels == 0 && op & DoutS) return;
    Quad sq = {}, dq = {};
    std::memcpy(&sq, s + k, 4 * count);
    sq |= ssolid;

    // Most of a picture is opaque or clear and needs no sums. Where an alpha is neither 0
    // nor 255 there is no need to look closer.
    bool opaque = ssolid;
    if (op == SoverD && !opaque && uint8_t((s[k] >> 24) + 1) <= 1) {
      Halves h = Halves(sq);
      if ((h[0] | h[1]) == 0) return;
      opaque = (h[0] & h[1] & kOpaque2) == kOpaque2;
    }
    if (levels == kWhole && (op == S || (op == SoverD && opaque))) {
      std::memcpy(d + k, &sq, 4 * count);
      return;
    }

    std::memcpy(&dq, d + k, 4 * count);
    dq = blend<op, masked>(sq, dq | dsolid, masked ? spread(levels) : Lanes{} + 255);
    std::memcpy(d + k, &dq, 4 * count);
  });
}

using Blendrow = void (*)(uint32_t*, const uint32_t*, const uint8_t*, int, uint32_t, uint32_t);

template <int... op>
constexpr auto operators(std::integer_sequence<int, op...>) {
  return std::array<std::array<Blendrow, 2>, Ncomp>{{{blendrow<op, false>, blendrow<op, true>}...}};
}
constexpr auto blendrows = operators(std::make_integer_sequence<int, Ncomp>());

// --- Conversion.

bool native(const Memimage* i) { return i->Chan == XRGB32 || i->Chan == ARGB32; }
uint32_t solid(const Memimage* i) { return i->Flags & Falpha ? 0 : kOpaque; }

// The store's bytes with the n pixels from p on.
uint8_t* pixels(const Memimage* i, Point p, int n) {
  return i->Data->bytes(Byteaddr(i, p), ((p.X * i->Depth & 7) + int64_t(n) * i->Depth + 7) >> 3);
}

// Pixels of 1 to 4 bytes, as their values.
template <int size>
Quad load(const uint8_t* p, int count) {
  Quad v = {};
  if (size == 4) std::memcpy(&v, p, 4 * count);
#pragma GCC unroll 4
  for (int k = 0; size < 4 && k < count; k++, p += size) {
    v[k] = p[0];
    if (size > 1) v[k] |= p[1] << 8;
    if (size > 2) v[k] |= p[2] << 16;
  }
  return v;
}

template <int size>
void store(uint8_t* p, Quad v, int count) {
  if (size == 4) std::memcpy(p, &v, 4 * count);
#pragma GCC unroll 4
  for (int k = 0; size < 4 && k < count; k++) {
    uint32_t pixel = v[k];
    std::memcpy(p + k * size, &pixel, size);
  }
}

template <class Fn>
Quad each(Quad v, Fn fn) {
  return Quad{fn(v[0]), fn(v[1]), fn(v[2]), fn(v[3])};
}

// Where a channel lies in a pixel's value; nowhere if the image lacks it.
struct Field {
  int shift, bits;
  uint32_t max = (1 << bits) - 1;
  uint16_t widen = uint16_t(bits ? 0xFFFF / max : 0);  // repeats the bits in 16

  Quad get(Quad v) const { return Quad(Lanes(v >> shift & max) * widen) >> 8; }
  Quad put(Quad c) const { return (c & 0xFF) >> (8 - bits) << shift; }
};

struct Fields {
  Field r, g, b, a;
  explicit Fields(const Memimage* i)
      : r(field(i, CRed)),
        g(field(i, CGreen)),
        b(field(i, CBlue)),
        a{i->Shift[CAlpha], i->Nbits[CAlpha]} {}

  static Field field(const Memimage* i, int type) {
    if (i->Flags & Fgrey) type = CGrey;
    return {i->Shift[type], i->Nbits[type]};
  }
};

template <int size>
void decodebytes(const Memimage* i, const uint8_t* p, int n, uint32_t* out) {
  Fields f(i);
  bool mapped = i->Nbits[CMap] == 8;
  infours(n, [&, missing = solid(i)](int k, auto count) {
    Quad v = load<size>(p + k * size, count);
    Quad px = f.a.get(v) << 24 | missing;
    if (mapped) {
      px |= each(v >> i->Shift[CMap] & 0xFF, [&](uint32_t index) -> uint32_t {
        const uint8_t* rgb = &i->Cmap->Cmap2rgb[3 * index];
        return rgb[0] << 16 | rgb[1] << 8 | rgb[2];
      });
    } else {
      px |= f.r.get(v) << 16 | f.g.get(v) << 8 | f.b.get(v);
    }
    std::memcpy(out + k, &px, 4 * count);
  });
}

template <int size>
void encodebytes(const Memimage* i, uint8_t* p, int n, const uint32_t* in, uint32_t insolid) {
  Fields f(i);
  bool mapped = i->Nbits[CMap] == 8;
  infours(n, [&](int k, auto count) {
    Quad px = {};
    std::memcpy(&px, in + k, 4 * count);
    Quad v = f.a.put((px | insolid) >> 24);
    if (mapped) {
      Quad nibbles = (px >> 12 & 0xF00) | (px >> 8 & 0xF0) | (px >> 4 & 0xF);
      v |= each(nibbles, [&](uint32_t rgb) -> uint32_t { return i->Cmap->Rgb2cmap[rgb]; })
           << i->Shift[CMap];
    } else {
      v |= f.r.put(px >> 16) | f.g.put(px >> 8) | f.b.put(px);
    }
    store<size>(p + k * size, v, count);
  });
}

// Pixels below 8 bits are grey, whatever their descriptor says.
template <class Fn>
void eachlevel(const Memimage* i, Point p, int n, Fn fn) {
  const uint8_t* bytes = pixels(i, p, n);
  int depth = i->Depth, bit = p.X * depth & 7;
  for (int k = 0; k < n; k++, bit += depth) {
    fn(k, replbit[depth][bytes[bit >> 3] >> (8 - depth - (bit & 7))]);
  }
}

void decode(const Memimage* i, Point p, int n, uint32_t* out) {
  constexpr std::array bytes = {decodebytes<1>, decodebytes<2>, decodebytes<3>, decodebytes<4>};
  if (i->Depth >= 8) return bytes[i->Depth / 8 - 1](i, pixels(i, p, n), n, out);
  eachlevel(i, p, n, [&](int k, uint32_t v) { out[k] = kOpaque | v * 0x010101; });
}

// A mask's pixels: its alpha, or how bright it is.
void decode(const Memimage* i, Point p, int n, uint8_t* out) {
  if (i->Depth < 8) return eachlevel(i, p, n, [&](int k, uint8_t v) { out[k] = v; });
  uint32_t some[256];
  for (int k = 0; k < n; k += std::size(some)) {
    int count = std::min<int>(n - k, std::size(some));
    decode(i, p + Point{k, 0}, count, some);
    for (int j = 0; j < count; j++) {
      uint32_t v = some[j];
      out[k + j] = i->Flags & Falpha ? v >> 24 : greylevel(v >> 16 & 255, v >> 8 & 255, v & 255);
    }
  }
}

void encode(const Memimage* i, Point p, int n, const uint32_t* in, uint32_t insolid) {
  constexpr std::array bytes = {encodebytes<1>, encodebytes<2>, encodebytes<3>, encodebytes<4>};
  uint8_t* out = pixels(i, p, n);
  int depth = i->Depth;
  if (depth >= 8) return bytes[depth / 8 - 1](i, out, n, in, insolid);
  for (int k = 0, bit = p.X * depth & 7; k < n; k++, bit += depth) {
    int shift = 8 - depth - (bit & 7), max = (1 << depth) - 1;
    uint8_t& b = out[bit >> 3];
    b = uint8_t((b & ~(max << shift)) | (in[k] & 0xFF) >> (8 - depth) << shift);
  }
}

// --- Rows.

constexpr int kRoom = 4096;  // pixels converted at a time: a strip's width at most

// The rows of a source (as pixels) or of a mask (as levels): the n from x on, in an
// image that may tile the plane. The rows of a low tile are kept, so that each is
// converted once.
template <class T>
class Rows {
 public:
  // direct: the image has its pixels as T, and nobody writes them meanwhile.
  Rows(const Memimage* i, int64_t x, int n, bool direct, bool grey)
      : i_(i), n_(n), x_(Drawreplxy(i->R.Min.X, i->R.Max.X, x)), grey_(grey) {
    direct_ = direct && x_ + n <= i->R.Max.X;
    keep_ = i->Flags & Frepl && Dy(i->R) <= 64 && Dy(i->R) * n <= kRoom;
  }

  const T* at(int64_t y) {
    y = Drawreplxy(i_->R.Min.Y, i_->R.Max.Y, y);
    if (direct_) return reinterpret_cast<const T*>(pixels(i_, {x_, y}, n_));
    if (!keep_) return convert(y, room_);
    int slot = int(y - i_->R.Min.Y);
    T* out = room_ + slot * n_;
    if (kept_ >> slot & 1) return out;
    kept_ |= uint64_t(1) << slot;
    return convert(y, out);
  }

 private:
  const T* convert(int64_t y, T* out) {
    // To the tile's right edge, on from its left edge, and then it repeats.
    int64_t width = Dx(i_->R);
    int right = int(std::min<int64_t>(n_, i_->R.Max.X - x_));
    int left = int(std::min<int64_t>(n_, width) - right);
    decode(i_, {x_, y}, right, out);
    if (left) decode(i_, {i_->R.Min.X, y}, left, out + right);
    if constexpr (sizeof(T) == 4) {
      if (grey_) makegrey(out, right + left);
    }
    repeat(reinterpret_cast<uint8_t*>(out), width * sizeof(T), n_ * sizeof(T));
    return out;
  }

  static void makegrey(uint32_t* px, int n) {
    for (int k = 0; k < n; k++) {
      uint32_t v = px[k];
      px[k] = (v & kOpaque) | greylevel(v >> 16 & 255, v >> 8 & 255, v & 255) * 0x010101u;
    }
  }

  const Memimage* i_;
  int n_;
  int64_t x_;
  bool grey_, direct_, keep_;
  uint64_t kept_ = 0;
  T room_[kRoom];
};

// Draws the n columns from x on of a draw's rectangle.
void drawstrip(const Memdrawparam& par, int64_t x, int n, bool up) {
  Memimage *dst = par.Dst, *src = par.Src, *mask = par.Mask;
  bool grey = dst->Flags & Fgrey, masked = !(par.State & Fullmask);
  Rows<uint32_t> source(src, par.Sr.Min.X + x, n, native(src) && !grey && src->Data != dst->Data,
                        grey);
  Rows<uint8_t> levels(mask, par.Mr.Min.X + x, n, mask->Chan == GREY8 && mask->Data != dst->Data,
                       false);
  Blendrow blendrow = blendrows[par.Op][masked];
  bool replace = !masked && (par.Op == S || (par.Op == SoverD && !(src->Flags & Falpha)));
  uint32_t room[kRoom];

  for (int64_t k = 0, last = Dy(par.R) - 1; k <= last; k++) {
    int64_t y = up ? last - k : k;
    const uint32_t* s = source.at(par.Sr.Min.Y + y);
    const uint8_t* m = masked ? levels.at(par.Mr.Min.Y + y) : nullptr;
    Point p = par.R.Min + Point{x, y};
    if (native(dst)) {
      auto* d = reinterpret_cast<uint32_t*>(pixels(dst, p, n));
      blendrow(d, s, m, n, solid(dst), solid(src));
    } else if (replace) {
      encode(dst, p, n, s, solid(src));
    } else {
      decode(dst, p, n, room);
      blendrow(room, s, m, n, 0, solid(src));
      encode(dst, p, n, room, 0);
    }
  }
}

}  // namespace

void alphadraw(const Memdrawparam& par) {
  // Within one store, rows and strips go in the order that reads before it overwrites.
  bool shared = par.Src->Data == par.Dst->Data;
  bool up = shared && par.Sr.Min.Y < par.R.Min.Y;
  bool left = shared && par.Sr.Min.X < par.R.Min.X;
  int64_t width = Dx(par.R), last = (width - 1) / kRoom;
  for (int64_t k = 0; k <= last; k++) {
    int64_t x = (left ? last - k : k) * kRoom;
    drawstrip(par, x, int(std::min<int64_t>(kRoom, width - x)), up);
  }
}

}  // namespace memdraw
