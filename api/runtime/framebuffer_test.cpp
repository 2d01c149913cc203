#include "api/runtime/framebuffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <numeric>
#include <thread>

#include "base/task.h"

namespace runtime {
namespace {

struct FramebufferTest : testing::Test {
  Framebuffer fb{7, PixelXRGB8888};
  uint32_t generation() { return fb.Info().Generation; }
  // What is left after marking these on a clean surface.
  std::vector<Rect> marked(std::vector<Rect> rects) {
    fb.TakeDirty(MaxDirtyRects);
    for (const Rect& r : rects) fb.Update(r, [](std::span<uint8_t>, size_t) {});
    return fb.TakeDirty(MaxDirtyRects).rects;
  }
};

TEST_F(FramebufferTest, MarkedRectanglesMerge) {
  fb.Resize(200, 200);
  using Rects = std::vector<Rect>;
  EXPECT_EQ(marked({{0, 0, 10, 10}, {10, 0, 10, 10}}), (Rects{{0, 0, 20, 10}})) << "a shared edge";
  EXPECT_EQ(marked({{0, 0, 10, 10}, {10, 10, 5, 5}}), (Rects{{0, 0, 15, 15}})) << "a shared corner";
  EXPECT_EQ(marked({{0, 0, 10, 10}, {11, 0, 10, 10}}), (Rects{{0, 0, 10, 10}, {11, 0, 10, 10}}));
  EXPECT_EQ(marked({{0, 0, 10, 10}, {5, 5, 2, 2}}), (Rects{{0, 0, 10, 10}}));
  EXPECT_EQ(marked({{0, 0, 5, 5}, {20, 0, 5, 5}, {12, 0, 8, 5}, {4, 0, 9, 5}}),
            (Rects{{0, 0, 25, 5}}))
      << "growing reaches an earlier one";
  EXPECT_EQ(marked({{0, 0, 3, 3}, {0, 10, 20, 2}, {18, 2, 2, 8}}), (Rects{{0, 0, 20, 12}}))
      << "only the grown one reaches it";
  EXPECT_EQ(marked({{-5, 190, 10, 50}, {300, 0, 5, 5}}), (Rects{{0, 190, 5, 10}})) << "clipped";
}

TEST_F(FramebufferTest, TooManyMarksBecomeOne) {
  fb.Resize(200, 200);
  std::vector<Rect> dots;
  for (int i = 0; i < 64; ++i) dots.push_back({2 * i, 2 * i, 1, 1});
  EXPECT_EQ(marked(dots), dots);
  dots.push_back({128, 128, 1, 1});
  EXPECT_EQ(marked(dots), (std::vector<Rect>{{0, 0, 129, 129}}));
}

TEST_F(FramebufferTest, ResizeMakesANewGeneration) {
  fb.Update({0, 0, 1, 1}, [](std::span<uint8_t>, size_t) { FAIL() << "there are no pixels yet"; });
  EXPECT_FALSE(fb.Resize(0, 0));
  EXPECT_EQ(generation(), 1u);
  EXPECT_EQ(fb.TakeDirty(0).count, 0u);
  EXPECT_FALSE(fb.Resize(0, 0));
  EXPECT_EQ(generation(), 1u);

  EXPECT_FALSE(fb.Resize(4, 4));
  uint32_t old = generation();
  fb.Update({0, 0, 4, 4}, [](std::span<uint8_t> pixels, size_t) { pixels[0] = 1; });
  EXPECT_FALSE(fb.Resize(8, 8));
  EXPECT_EQ(fb.TakeDirty(1).rects, (std::vector<Rect>{{0, 0, 8, 8}}));
  std::vector<uint8_t> to(256);
  EXPECT_TRUE(is(fb.CopyRect(old, {0, 0, 1, 1}, to, 4), ErrStaleFramebuffer));
  EXPECT_FALSE(fb.CopyRect(generation(), {0, 0, 8, 8}, to, 32));
  EXPECT_EQ(to[0], 0) << "old pixels are not kept";

  EXPECT_TRUE(is(fb.Resize(16385, 16384), ErrFramebufferBounds));
  EXPECT_TRUE(is(fb.Resize(-1, 4), ErrFramebufferBounds));
  EXPECT_EQ(fb.Size(), std::pair(int64_t(8), int64_t(8)));
}

TEST_F(FramebufferTest, WritesClipAndCopiesDoNot) {
  fb.Resize(10, 10);
  std::vector<uint8_t> source(4 * 4 * 4);
  std::iota(source.begin(), source.end(), 1);
  EXPECT_FALSE(fb.Write({-2, -2, 4, 4}, source, 16));
  std::vector<uint8_t> corner = fb.Read({-2, -2, 4, 4});
  ASSERT_EQ(corner.size(), 64u);
  for (size_t i = 0; i < 64; ++i) {
    bool inside = i >= 32 && i % 16 >= 8;
    EXPECT_EQ(corner[i], inside ? source[i] : 0) << i;
  }

  EXPECT_FALSE(fb.Write({20, 20, 4, 4}, {}, 0)) << "wholly outside";
  EXPECT_TRUE(is(fb.Write({0, 0, 4, 4}, std::span(source).first(63), 16), ErrFramebufferBounds));
  EXPECT_TRUE(is(fb.Write({0, 0, 4, 4}, source, 15), ErrFramebufferBounds));

  std::vector<uint8_t> to(12 + 8);
  EXPECT_FALSE(fb.CopyRect(1, {0, 0, 2, 2}, to, 12));
  EXPECT_EQ(to[12], source[3 * 16 + 8]) << "the second row";
  EXPECT_TRUE(is(fb.CopyRect(1, {0, 0, 2, 2}, std::span(to).first(19), 12), ErrFramebufferBounds));
  EXPECT_TRUE(is(fb.CopyRect(1, {9, 9, 2, 1}, to, 12), ErrFramebufferBounds));
  EXPECT_TRUE(is(fb.CopyRect(1, {0, 0, 0, 1}, to, 12), ErrFramebufferBounds));
}

TEST_F(FramebufferTest, TakingNeedsRoomForAll) {
  fb.Resize(100, 100);
  fb.TakeDirty(1);
  for (int i = 0; i < 3; ++i) fb.Update({i * 10, 0, 2, 2}, [](std::span<uint8_t>, size_t) {});
  Dirty none = fb.TakeDirty(2);
  EXPECT_FALSE(none.ok);
  EXPECT_EQ(none.count, 3u);
  EXPECT_EQ(fb.TakeDirty(3).rects.size(), 3u);
  EXPECT_EQ(fb.TakeDirty(0).count, 0u);
}

TEST_F(FramebufferTest, PlacementFollowsTheSizeUntilSet) {
  fb.Resize(30, 20);
  EXPECT_EQ(fb.Info().DestW, 30);
  EXPECT_EQ(fb.Info().Flags, FramebufferVisible);
  fb.SetPlacement(0xFFFFFFFF, -3, 1, 2, 60, 40);
  fb.Resize(10, 10);
  FramebufferInfo info = fb.Info();
  EXPECT_EQ(info.Flags, 0x1Fu);
  EXPECT_EQ(info.Layer, -3);
  EXPECT_EQ(info.DestX, 1);
  EXPECT_EQ(info.DestH, 40);
}

// Each drawn frame is one colour, so a copy that mixes two was torn.
TEST_F(FramebufferTest, DrawingAndResizingMeetTheHost) {
  fb.Resize(16, 16);
  std::atomic<bool> stop = false;
  auto drawing = base::spawn("draw", [&] {
    for (uint8_t colour = 0; !stop; ++colour) {
      if (colour == 0) fb.Resize(fb.Size().first == 16 ? 17 : 16, 16);
      fb.Update({0, 0, 17, 16},
                [&](std::span<uint8_t> pixels, size_t) { std::ranges::fill(pixels, colour); });
      std::this_thread::yield();
    }
  });
  std::vector<uint8_t> to(17 * 16 * 4);
  for (int copies = 0; copies < 500;) {
    Dirty dirty = fb.TakeDirty(MaxDirtyRects);
    if (dirty.rects.empty()) std::this_thread::yield();
    for (const Rect& r : dirty.rects) {
      if (fb.CopyRect(dirty.generation, r, to, r.W * 4)) continue;
      size_t size = r.W * r.H * 4;
      ASSERT_EQ(std::count(to.begin(), to.begin() + size, to[0]), ssize_t(size));
      ++copies;
    }
  }
  stop = true;
  drawing.join();
}

}  // namespace
}  // namespace runtime
