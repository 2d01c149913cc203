#include <array>
#include <cstring>
#include <optional>

#include "pkg/kern/draw_test.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/print.h"
#include "pkg/memdraw/memdraw.h"

namespace kern {
namespace {

using namespace memdraw;
using Picture = std::vector<uint32_t>;

Pixels store;       // as the host has it
Rectangle flushed;  // last

// The text window on a screen of any size. It starts once in a process.
class Textwindow : public KernTest {
 protected:
  Textwindow() {
    Screenbuffer = [](Rectangle, uint32_t, const Pixels& pixels) { store = pixels; };
    Flushmemscreen = [](Rectangle r) { flushed = r; };
    resize(1024, 768);
  }

  static void resize(int width, int height) {
    const Rectangle r = Rect(0, 0, width, height);
    if (!Gscreen) Softscreeninit(r, XRGB32);
    std::lock_guard lock(Drawlock);
    Softscreensize(r, XRGB32);
    Gscreen->Clipr = r;
    screenwin();
  }

  // What the host shows after these texts, each drawn by itself.
  static Picture picture(const std::vector<std::string_view>& texts) {
    {
      std::lock_guard lock(Drawlock);
      screenwin();
    }
    for (std::string_view text : texts) Showtext(text);
    return shown();
  }
  static Picture shown() {
    Picture all(store.bytes.size() / 4);
    std::memcpy(all.data(), store.bytes.data(), store.bytes.size());
    return all;
  }
  static int width() { return int(store.stride / 4); }
};

std::string lines(int first, int end) {
  std::string all;
  for (int i = first; i < end; i++) all += fmt::format("line {}\n", i);
  return all;
}

TEST_F(Textwindow, HasAFrameAndATitle) {
  const Picture p = picture({});
  struct {
    int x, y;
    uint32_t colour;
  } cases[] = {
      {19, 19, 0x444488},  {20, 20, 0},           {23, 400, 0},         {24, 24, 0xAAAAAA},
      {999, 50, 0xAAAAAA}, {24, 51, 0xFFFFFF},    {999, 743, 0xFFFFFF}, {1000, 744, 0},
      {1003, 747, 0},      {1004, 748, 0x444488},
  };
  for (auto& c : cases) EXPECT_EQ(p[size_t(c.y * width() + c.x)], c.colour) << c.x << ' ' << c.y;
  EXPECT_EQ(flushed, Rect(0, 0, 1024, 768));
}

TEST_F(Textwindow, ControlCharactersMoveAndErase) {
  resize(640, 200);
  const std::string row(72, 'x');  // the widest that fits
  struct {
    std::vector<std::string_view> texts;
    std::string same;
  } cases[] = {
      {{"ab\bc"}, "ac"},           {{"\b\bx"}, "x"},
      {{"abc\tx"}, "abc     x"},   {{"abc\t\bx"}, "abcx"},
      {{"abc\rx\b\b"}, " bc"},     {{"x", "\xC3", "\xA4y"}, "xäy"},
      {{row, "yz"}, row + "\nyz"}, {{row, "yz\b\b\b\bz"}, row.substr(2) + "z"},
      {{"x\xE9\ny"}, "x\ny"},      {{"x\x80y\xC3", "z"}, "xyz"},
  };
  for (auto& c : cases) {
    const Picture same = picture({c.same});
    EXPECT_NE(same, picture({})) << c.same;
    EXPECT_TRUE(picture(c.texts) == same) << c.same;
  }
}

// The text moves up by eight lines whenever it reaches the bottom.
TEST_F(Textwindow, ScrollsByEightLinesOrHalfOfFewer) {
  for (auto [rows, up] : {std::pair(25, 8), {9, 8}, {8, 4}, {5, 3}, {2, 1}}) {
    resize(640, rows * 16 + 2 * 29 + 22);
    for (int end : {rows - 1, rows, rows + up - 1, rows + up, 1000}) {
      const int shown = end < rows ? end : rows - up + (end - rows) % up;
      const Picture last = picture({lines(end - shown, end)});
      EXPECT_TRUE(picture({lines(0, end)}) == last) << rows << " rows, " << end << " lines";
    }
  }
}

// Lines that scroll away at once are not drawn, which nobody can see, not even over a picture.
TEST_F(Textwindow, LongTextLooksAsIfItCameByteByByte) {
  auto overred = [](const std::vector<std::string_view>& texts) {
    {
      std::lock_guard lock(Drawlock);
      screenwin();
      Memfillcolor(Gscreen, 0xFF0000FF);
    }
    for (std::string_view text : texts) Showtext(text);
    return shown();
  };
  for (int rows : {1, 2, 9, 12}) {
    resize(300, rows * 16 + 2 * 29 + 22);
    std::string text;
    for (int i = 0; i < 30; i++) {
      text += fmt::format("{}\tä{}\b\b{}\n", i, std::string(size_t(i * 5 % 70), 'x'), i);
      std::vector<std::string_view> bytes;
      for (const char& byte : text) bytes.emplace_back(&byte, 1);
      EXPECT_TRUE(overred({text}) == overred(bytes)) << rows << " rows, " << i + 1 << " lines";
    }
  }
}

TEST_F(Textwindow, SmallWindowsKeepTheirFrame) {
  for (auto [w, h] : {std::pair{64, 64}, {64, 480}, {300, 96}, {300, 97}, {300, 150}, {30, 30}}) {
    resize(w, h);
    const Picture empty = picture({});
    const Picture full = picture({lines(0, 1000) + "end\t\t\t\t\t\t\t\t\t"});
    const int textlines = (h - 2 * 29 - 22) / 16;
    const Rectangle text = Rect(29, 51, w - 29, 51 + 16 * textlines);
    for (int y = 0; y < h; y++) {
      for (int x = 0; x < w; x++) {
        if (Ptinrect({x, y}, text)) continue;
        ASSERT_EQ(full[size_t(y * w + x)], empty[size_t(y * w + x)])
            << w << ' ' << h << ": " << x << ' ' << y;
      }
    }
    EXPECT_EQ(full != empty, textlines > 0) << w << ' ' << h;
  }
}

TEST_F(Textwindow, WhoeverDrawsMayPrint) {
  const Picture drawn = picture({"printed while drawing"});
  const Picture empty = picture({});
  std::unique_lock lock(Drawlock);
  Showtext("printed while ");
  Showtext("drawing");
  EXPECT_TRUE(shown() == empty);
  lock.unlock();
  EXPECT_TRUE(shown() == drawn);
}

TEST_F(Textwindow, TextPrintedOverAPictureOutlivesIt) {
  resize(640, 480);
  DrawClient client;
  client.draw(colour(1, 0x00FF00FF) + newscreen(2, 0, 1) +
              newwindow(3, 2, Rect(0, 0, 640, 480), 0xFF0000FF));
  for (int i = 0; i < 60; i++) Print("line {}\n", i);
  client.leave();
  const Picture left = shown();
  EXPECT_TRUE(picture({}) == left);
}

TEST_F(Textwindow, ShowsAllThatManyTasksPrint) {
  resize(640, 200);
  const Picture all = picture({std::string(60, 'x')});
  for (int round = 0; round < 10; round++) {
    picture({});
    {
      std::array<std::optional<Task>, 3> tasks;
      for (auto& task : tasks) {
        task.emplace([] {
          for (int i = 0; i < 20; i++) Showtext("x");
        });
      }
    }
    EXPECT_TRUE(shown() == all) << round;
  }
}

// The host may go on showing pixels that the kernel has replaced.
TEST_F(Textwindow, OldPixelsLiveWhileTheHostHasThem) {
  const Pixels old = store;
  const uint8_t pixel = old.bytes.back();
  Screenbuffer = [](Rectangle, uint32_t, const Pixels&) {};  // refuses them
  resize(640, 480);
  EXPECT_EQ(old.bytes.back(), pixel);
  EXPECT_EQ(old.owner.use_count(), 2);
}

TEST_F(Textwindow, TasksPrintDrawAndResizeAtOnce) {
  std::vector<std::unique_ptr<Task>> tasks;
  for (int t = 0; t < 4; t++) {
    tasks.push_back(std::make_unique<Task>([t] {
      for (int i = 0; i < 50; i++) Print("task {} says {}\n", t, i);
    }));
  }
  for (int i = 0; i < 10; i++) resize(200 + i, 200);
  tasks.clear();
  EXPECT_NE(kmesg().find("task 3 says 49\n"), std::string::npos);
}

TEST_F(Textwindow, APanicDoesNotWaitForTheScreen) {
  std::unique_lock lock(Drawlock);
  Task([] {
    try {
      Panic("out of luck");
    } catch (const base::Panicked&) {
    }
  });
  const Picture before = shown();
  lock.unlock();
  EXPECT_TRUE(before != shown());
}

}  // namespace
}  // namespace kern
