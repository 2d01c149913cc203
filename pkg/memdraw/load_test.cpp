#include "pkg/memdraw/memdraw_test.h"

namespace memdraw {
namespace {

using Loading = Drawing;
using Bytes = std::vector<uint8_t>;

constexpr uint32_t kFormats[] = {GREY1, GREY2, GREY4, GREY8, RGB16, RGB24, XRGB32};

TEST_F(Loading, ChangesOnlyThePixelsOfTheRectangle) {
  const Rectangle all = Rect(-9, 3, 24, 7);
  for (uint32_t ch : kFormats) {
    SCOPED_TRACE(Chantostr(ch));
    for (int round = 0; round < 100; round++) {
      Image i = make(all, ch, DWhite);
      int x = from(-9, 23), y = from(3, 6);
      Rectangle r = Rect(x, y, from(x + 1, 24), from(y + 1, 7));
      // Zeros where the image is white: each pixel shows where it came from.
      Bytes data(Bytesperline(r, i->Depth) * Dy(r) + 1);
      auto used = Loadmemimage(i.get(), r, data);
      ASSERT_TRUE(used) << used.err().text();
      EXPECT_EQ(*used, int64_t(data.size()) - 1);
      for (y = 3; y < 7; y++)
        for (x = -9; x < 24; x++)
          ASSERT_EQ(isset(i.get(), x, y), !Ptinrect({x, y}, r)) << r.String() << x << "," << y;
    }
  }
}

TEST_F(Loading, GivesBackWhatWasUnloaded) {
  for (uint32_t ch : kFormats) {
    SCOPED_TRACE(Chantostr(ch));
    Image i = make(Rect(-3, 0, 21, 5), ch);
    for (uint8_t& b : i->Data->Bdata) b = random();
    const Bytes before(i->Data->Bdata.begin(), i->Data->Bdata.end());
    const Rectangle r = Rect(1, 1, 18, 4);
    Bytes rows(Bytesperline(r, i->Depth) * Dy(r));
    ASSERT_TRUE(Unloadmemimage(i.get(), r, rows));

    ASSERT_TRUE(Loadmemimage(i.get(), r, rows));
    EXPECT_EQ(Bytes(i->Data->Bdata.begin(), i->Data->Bdata.end()), before);

    Bytes literals;
    for (uint8_t b : rows) literals.insert(literals.end(), {128, b});
    auto used = Cloadmemimage(i.get(), r, literals);
    ASSERT_TRUE(used) << used.err().text();
    EXPECT_EQ(*used, int64_t(literals.size()));
    EXPECT_EQ(Bytes(i->Data->Bdata.begin(), i->Data->Bdata.end()), before);
  }
}

TEST_F(Loading, DecodesCompressedRows) {
  struct {
    Bytes stream;
    int64_t used;
    Bytes pixels;  // two rows of eight
    std::string error;
  } cases[] = {
      {{0x81, 1, 2, 0x0C, 1, 0x14, 7}, 7, {1, 2, 1, 2, 1, 2, 1, 2, 1, 2, 1, 2, 1, 2, 1, 2}, ""},
      {{0x14, 0, 0x80, 9, 0x10, 0, 99}, 6, {0, 0, 0, 0, 0, 0, 0, 0, 9, 9, 9, 9, 9, 9, 9, 9}, ""},
      {{0x14, 0, 0x83, 1, 2, 3}, -1, {}, "cloadmemimage: buffer too small"},
      {{0x14, 0}, -1, {}, "cloadmemimage: buffer too small"},
      {{0x14, 0, 0x14}, -1, {}, "cloadmemimage: short buffer"},
      {{0x84, 1, 2, 3, 4, 5, 0x04, 0}, -1, {}, "cloadmemimage: phase error"},
      {{0x88, 1, 2, 3, 4, 5, 6, 7, 8, 9}, -1, {}, "cloadmemimage: phase error"},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.stream));
    Image i = make(Rect(0, 0, 8, 2), GREY8);
    auto used = Cloadmemimage(i.get(), i->R, c.stream);
    EXPECT_EQ(used.err().text(), c.error);
    if (!used) continue;
    EXPECT_EQ(*used, c.used);
    Bytes pixels(16);
    ASSERT_TRUE(Unloadmemimage(i.get(), i->R, pixels));
    EXPECT_EQ(pixels, c.pixels);
  }
}

TEST_F(Loading, RefusesWhatDoesNotFit) {
  Image i = make(Rect(0, 0, 4, 4), XRGB32);
  Bytes data(64);
  const Rectangle r = Rect(1, 1, 3, 3), outside = Rect(1, 1, 5, 3), empty = Rect(2, 2, 2, 3);
  for (const Rectangle& bad : {outside, empty}) {
    SCOPED_TRACE(bad.String());
    EXPECT_EQ(Loadmemimage(i.get(), bad, data).err().text(), "loadmemimage: bad rectangle");
    EXPECT_EQ(Cloadmemimage(i.get(), bad, data).err().text(), "cloadmemimage: bad rectangle");
    EXPECT_EQ(Unloadmemimage(i.get(), bad, data).err().text(), "unloadmemimage: bad rectangle");
  }
  data.assign(15, 0xFF);
  EXPECT_EQ(Loadmemimage(i.get(), r, data).err().text(), "loadmemimage: insufficient data");
  EXPECT_EQ(Unloadmemimage(i.get(), r, data).err().text(), "unloadmemimage: buffer too small");
  EXPECT_EQ(show(i.get()), "....\n....\n....\n....\n");
}

}  // namespace
}  // namespace memdraw
