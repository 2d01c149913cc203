// Memory images: allocation, the description of their pixels, single pixels and
// colours, and the constant images.
//
// Pixels are addressed from the coordinate (0, 0), which need not lie in the image:
// Zero is where it would be in the store. So images that share a store and its
// coordinates find the same pixel at the same point.

#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>

#include "pkg/memdraw/colour.h"
#include "pkg/memdraw/pixels.h"

namespace memdraw {

// Each thread has its own allowance, so a draw that uses one up doesn't stop the draws of other
// threads.
constinit thread_local int64_t Allowance = Unlimited;

void overdrawn() {
  Allowance = 0;  // far from overflow, however often it is tried again
  throw Fault{"memdraw: the draw takes too long"};
}

static Memcmap defcmap;
const Memcmap& Memdefcmap = defcmap;
Memimage *Memwhite, *Memblack, *Memopaque, *Memtransparent;

static void builddefcmap() {
  for (int c = 0; c < 256; c++) {
    for (int part = 0; part < 3; part++) {
      defcmap.Cmap2rgb[3 * c + part] = uint8_t(Cmap2rgb(c) >> (16 - 8 * part));
    }
  }
  // Every colour of four bits a channel gets its closest map entry. The factor 17 spreads 0 to 15
  // over 0 to 255, so i = 0xF80 stands for red 255, green 136 and blue 0. Cmap2rgb must be
  // complete before this.
  for (int i = 0; i < 4096; i++) {
    int r = 17 * (i >> 8), g = 17 * (i >> 4 & 15), b = 17 * (i & 15);
    int nearest = std::numeric_limits<int>::max();
    for (int c = 0; c < 256; c++) {
      const uint8_t* rgb = &defcmap.Cmap2rgb[3 * c];
      int dr = r - rgb[0], dg = g - rgb[1], db = b - rgb[2];
      int distance = dr * dr + dg * dg + db * db;
      // Of entries equally close, the one with the lowest index stays.
      if (distance >= nearest) continue;
      nearest = distance;
      defcmap.Rgb2cmap[i] = uint8_t(c);
    }
  }
}

// One pixel of all ones or zeros that fills the plane.
static Result<std::unique_ptr<Memimage>> allocplane(uint8_t bits) {
  auto plane = Allocmemimage(Rect(0, 0, 1, 1), GREY1);
  if (!plane) return plane;
  Memimage* i = plane->get();
  i->Flags |= Frepl;
  i->Clipr = Rect(-0x3FFFFFF, -0x3FFFFFF, 0x3FFFFFF, 0x3FFFFFF);
  i->Data->Bdata[0] = bits;
  return plane;
}

// Further calls do nothing. The pointers are set only once both planes exist, so after a failure
// Memopaque is still null and a new call starts again.
Err Memimageinit() {
  if (Memopaque) return {};
  builddefcmap();
  auto ones = allocplane(0xFF), zeros = allocplane(0);
  if (!ones) return ones.err();
  if (!zeros) return zeros.err();
  // Each plane goes by two names, so a change to Memblack is also one to Memtransparent. After
  // release nothing here frees them.
  Memblack = Memtransparent = zeros->release();
  Memwhite = Memopaque = ones->release();
  return {};
}

void Memdata::outside() {
  throw Fault{"memdraw: assertion failed: the pixels lie in the image's store"};
}

static Err checkimage(const Rectangle& r, uint32_t ch) {
  if (Chantodepth(ch) == 0) return base::errorf("bad channel descriptor {:08x}", ch);
  if (Badrect(r)) return base::errorf("bad rectangle {}", r.String());
  return {};
}

Result<std::unique_ptr<Memimage>> Allocmemimage(const Rectangle& r, uint32_t ch) {
  if (Err err = checkimage(r, ch)) return err;
  int depth = Chantodepth(ch);
  int64_t words = Wordsperline(r, depth) * Dy(r);
  if (words > 0x1FFFFFFC) return base::errorf("bad rectangle {}, depth {}", r.String(), depth);
  if (4 * words > Maxmemimage) {
    return base::errorf("image memory allocation failed: {} depth {} is over {} bytes", r.String(),
                        depth, Maxmemimage);
  }

  // A spare word at the end, so that a wide read of the last pixel stays inside.
  size_t size = 4 * (size_t(words) + 1);
  std::shared_ptr<void> base(std::calloc(size, 1), std::free);
  if (!base) throw std::bad_alloc();
  std::span pixels(static_cast<uint8_t*>(base.get()), size);
  // The Memdata holds the memory's owner beside the span, so the pixels live as long as any image
  // that shares it.
  return Allocmemimaged(r, ch, std::make_shared<Memdata>(Memdata{pixels, std::move(base)}));
}

Result<std::unique_ptr<Memimage>> Allocmemimaged(const Rectangle& r, uint32_t ch,
                                                 std::shared_ptr<Memdata> md) {
  if (Err err = checkimage(r, ch)) return err;
  auto i = std::make_unique<Memimage>();
  if (Err err = Memsetchan(i.get(), ch)) return err;
  i->Data = std::move(md);
  i->R = i->Clipr = r;
  i->Width = Wordsperline(r, i->Depth);
  // Byteaddr needs Depth and Width, so this comes after both. It makes the address of R.Min 0: for
  // RGB24 at (3, 2) with rows of 8 bytes, the pixel would be at 2 * 8 + 3 * 3 = 25, and Zero
  // becomes -25.
  i->Zero = -Byteaddr(i.get(), r.Min);
  if (Dx(r) == 1 && Dy(r) == 1) i->Flags |= Fsimple;
  return i;
}

// Allocmemimaged lays the view out as if it had a store to itself; Zero and Width of i then
// replace that, so a point means the same pixel in both. The clip rectangle is r, and Frepl isn't
// taken over.
Result<std::unique_ptr<Memimage>> Sharememimage(const Memimage* i, const Rectangle& r) {
  auto view = Allocmemimaged(r, i->Chan, i->Data);
  if (!view) return view;
  (*view)->Zero = i->Zero;
  (*view)->Width = i->Width;
  (*view)->Cmap = i->Cmap;
  return view;
}

Err Memsetchan(Memimage* i, uint32_t ch) {
  int depth = Chantodepth(ch);
  if (depth == 0) return Err("bad channel descriptor");
  i->Depth = depth;
  i->Chan = ch;
  // Only these two flags are independent of the channels; the others are worked out again below.
  i->Flags &= Frepl | Fsimple;
  for (int t = 0; t < NChan; t++) i->Shift[t] = i->Nbits[t] = 0;

  int shift = 0;
  // The descriptor's lowest byte describes the lowest bits of the pixel. In RGB16 blue gets shift
  // 0, green 5 and red 11. A channel may occur only once, except for ignored bits.
  for (; ch; ch >>= 8) {
    int t = TYPE(ch), n = NBITS(ch);
    if (i->Nbits[t] && t != CIgnore) return Err("bad channel string");
    i->Shift[t] = shift;
    i->Nbits[t] = n;
    shift += n;
    if (t == CGrey) i->Flags |= Fgrey;
    if (t == CAlpha) i->Flags |= Falpha;
  }
  return {};
}

// Doubles the pattern until it fills 32 bits: the GREY2 pixel 2 becomes 0xA, 0xAA and finally
// 0xAAAAAAAA. With 24 bits one pass puts the lowest byte on top as well, so 0x123456 becomes
// 0x56123456. v must have no bits above depth.
static uint32_t replicate(uint32_t v, int depth) {
  for (; depth < 32; depth *= 2) v |= v << depth;
  return v;
}

void Memfillcolor(Memimage* i, uint32_t val) {
  if (val == DNofill) return;
  spend(i->Width * Dy(i->R));
  uint32_t v = rgbatoimg(i, val);
  // Other depths divide a word evenly, so one run of words covers all rows, padding included.
  if (i->Depth != 24) {
    v = replicate(v, i->Depth);
    int64_t size = 4 * i->Width * Dy(i->R);
    uint8_t* p = i->Data->bytes(Wordaddr(i, i->R.Min), size);
    std::memcpy(p, &v, 4);
    repeat(p, 4, size);
    return;
  }
  // Three bytes don't divide a word. The padding after a row would put the pattern out of step, so
  // each row starts afresh at its first pixel.
  for (int64_t y = i->R.Min.Y; y < i->R.Max.Y; y++) {
    int64_t size = 3 * Dx(i->R);
    uint8_t* p = i->Data->bytes(Byteaddr(i, {i->R.Min.X, y}), size);
    std::memcpy(p, &v, 3);
    repeat(p, 3, size);
  }
}

uint32_t pixelbits(const Memimage* i, Point pt) {
  int depth = i->Depth, size = (depth + 7) / 8;
  uint32_t v = 0;
  std::memcpy(&v, i->Data->bytes(Byteaddr(i, pt), size), size);
  // Brings the pixel down from its place in the byte and cuts off its neighbours. At one bit, X =
  // 8 is the top bit and needs a shift of 7.
  if (depth < 8) v = v >> (8 - depth - (pt.X * depth & 7)) & ((1u << depth) - 1);
  return replicate(v, depth);
}

uint32_t imgtorgba(const Memimage* i, uint32_t val) {
  // Most colours are images of this kind.
  return i->Chan == RGBA32 ? val : tocolour(i->Chan, i->Cmap, val);
}
uint32_t rgbatoimg(const Memimage* i, uint32_t rgba) { return topixel(i->Chan, i->Cmap, rgba); }

int atoi(std::span<const uint8_t> b) {
  size_t k = 0;
  while (k < b.size() && (b[k] == ' ' || (b[k] >= '\t' && b[k] <= '\r'))) k++;
  bool minus = k < b.size() && b[k] == '-';
  if (k < b.size() && (b[k] == '-' || b[k] == '+')) k++;

  int64_t n = 0;
  for (; k < b.size() && b[k] >= '0' && b[k] <= '9'; k++) {
    int digit = b[k] - '0';
    if (__builtin_mul_overflow(n, 10, &n) || __builtin_add_overflow(n, digit, &n)) {
      // Digits stop counting here. The largest value can be negated without overflow, and its low
      // 32 bits are all ones, so the result is -1, or 1 after a minus sign.
      n = std::numeric_limits<int64_t>::max();
      break;
    }
  }
  return int(minus ? -n : n);
}

}  // namespace memdraw
