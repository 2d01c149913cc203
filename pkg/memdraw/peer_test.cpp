// The engine against independent libraries.

#include <gtest/gtest.h>
#include <openssl/sha.h>
#include <pixman.h>

#include <random>

#include "pkg/memdraw/memdraw.h"

namespace memdraw {
namespace {

TEST(Peer, ColourMapHasItsKnownDigests) {
  // The digests cover whole tables, so one changed entry in either fails the test.
  ASSERT_FALSE(Memimageinit());
  auto sha1 = [](std::span<const uint8_t> table) {
    uint8_t digest[SHA_DIGEST_LENGTH];
    SHA1(table.data(), table.size(), digest);
    std::string hex;
    for (uint8_t b : digest) hex += fmt::format("{:02x}", b);
    return hex;
  };
  EXPECT_EQ(sha1(Memdefcmap.Cmap2rgb), "e80e1bedd5dda14432c5ab610d0372ef8d24d103");
  EXPECT_EQ(sha1(Memdefcmap.Rgb2cmap), "b003ba820263c9541c08589f574407a451298269");
}

// The peer rounds products one by one where the engine rounds their sum.
TEST(Peer, AllOperatorsAgree) {
  // Indexed by the engine's operator number, so the rows must stay in Drawop's order. The
  // tolerance is the largest difference allowed in any byte.
  struct {
    pixman_op_t theirs;
    int tolerance;
  } operators[Ncomp] = {
      {PIXMAN_OP_CLEAR, 0},        {PIXMAN_OP_OUT_REVERSE, 0},  {PIXMAN_OP_OUT, 1},
      {PIXMAN_OP_XOR, 2},          {PIXMAN_OP_IN_REVERSE, 0},   {PIXMAN_OP_DST, 0},
      {PIXMAN_OP_ATOP_REVERSE, 2}, {PIXMAN_OP_OVER_REVERSE, 1}, {PIXMAN_OP_IN, 1},
      {PIXMAN_OP_ATOP, 2},         {PIXMAN_OP_SRC, 0},          {PIXMAN_OP_OVER, 1},
  };
  ASSERT_FALSE(Memimageinit());
  // 1001 is 4 * 250 + 1, so each row ends with a pixel left over from the engine's groups of four.
  constexpr int width = 1001, height = 50;
  const Rectangle r = Rect(0, 0, width, height);
  auto make = [&](uint32_t ch) { return std::move(*Allocmemimage(r, ch)); };
  // Wraps the image's own memory, so what pixman composites lands in the Memimage. Width counts
  // 32-bit words, hence the 4 for a stride in bytes.
  auto view = [&](pixman_format_code_t format, const Memimage* i) {
    auto* bits = reinterpret_cast<uint32_t*>(i->Data->Bdata.data());
    return pixman_image_create_bits(format, width, height, bits, int(4 * i->Width));
  };

  std::minstd_rand rng(1);
  auto src = make(ARGB32), mask = make(GREY8), ours = make(ARGB32), theirs = make(ARGB32);
  for (int op = 0; op < Ncomp; op++) {
    for (auto* i : {src.get(), ours.get()}) {
      for (size_t k = 0; k < i->Data->Bdata.size(); k++) {
        // Set at the pixel's first byte, because it bounds the colours that follow. About a third
        // are exactly 0 or 255, where the engine takes shortcuts.
        uint8_t* px = &i->Data->Bdata[k & ~size_t(3)];
        // Alpha is the last byte: the three before it were cut down to it.
        if (k % 4 == 0) px[3] = uint8_t(rng() % 3 ? rng() : rng() % 2 * 255);
        // Premultiplied colour may not exceed alpha: 0 leaves only 0, 255 allows any byte.
        if (k % 4 != 3) px[k % 4] = uint8_t(rng() % (px[3] + 1));
      }
    }
    for (uint8_t& b : mask->Data->Bdata) b = uint8_t(rng() % 3 ? rng() : rng() % 2 * 255);
    // Both draws must start from the same destination, so this comes before the engine changes
    // ours.
    std::ranges::copy(ours->Data->Bdata, theirs->Data->Bdata.begin());

    Memimagedraw(ours.get(), r, src.get(), ZP, mask.get(), ZP, Drawop(op));
    auto* s = view(PIXMAN_a8r8g8b8, src.get());
    auto* m = view(PIXMAN_a8, mask.get());
    auto* d = view(PIXMAN_a8r8g8b8, theirs.get());
    pixman_image_composite32(operators[op].theirs, s, m, d, 0, 0, 0, 0, 0, 0, width, height);
    // Releases only the views; the pixels are still needed for the comparison.
    for (auto* i : {s, m, d}) pixman_image_unref(i);

    int worst = 0;
    for (int k = 0; k < 4 * width * height; k++) {
      worst = std::max(worst, std::abs(ours->Data->Bdata[k] - theirs->Data->Bdata[k]));
    }
    EXPECT_LE(worst, operators[op].tolerance) << op;
  }
}

}  // namespace
}  // namespace memdraw
