// For tests that draw as a guest program does: a screen without a host, messages as
// bytes, and clients of the draw device.
#pragma once

#include "base/bytes.h"
#include "pkg/kern/devdraw.h"
#include "pkg/kern/files_test.h"

namespace kern {

using draw::Rect;

// A message: its code and then its fields, each as wide as its type. A text has its
// length before it.
class Message : public std::vector<uint8_t> {
 public:
  template <class... T>
  explicit Message(char code, const T&... fields) {
    push_back(uint8_t(code));
    (add(fields), ...);
  }
  template <std::integral T>
  void add(T v) {
    for (size_t k = 0; k < sizeof v; k++) push_back(uint8_t(uint64_t(v) >> 8 * k));
  }
  void add(Point p) {
    add(int32_t(p.X));
    add(int32_t(p.Y));
  }
  void add(const Rectangle& r) {
    add(r.Min);
    add(r.Max);
  }
  void add(std::string_view text) {
    add(uint8_t(text.size()));
    insert(end(), text.begin(), text.end());
  }
  void add(const std::vector<uint8_t>& bytes) { insert(end(), bytes.begin(), bytes.end()); }
  friend Message operator+(Message a, const Message& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
  }
};

inline constexpr Rectangle everywhere = Rect(-1000000, -1000000, 1000000, 1000000);

// Image `id` as a colour that fills the plane.
inline Message colour(int id, uint32_t rgba) {
  return Message('b', id, 0, uint8_t(0), draw::RGBA32, uint8_t(1), Rect(0, 0, 1, 1), everywhere,
                 rgba);
}
inline Message newimage(int id, const Rectangle& r, uint32_t chan = draw::XRGB32,
                        uint32_t rgba = draw::DBlack) {
  return Message('b', id, 0, uint8_t(0), chan, uint8_t(0), r, r, rgba);
}
inline Message newwindow(int id, int screen, const Rectangle& r, uint32_t rgba,
                         int refresh = draw::Refbackup) {
  return Message('b', id, screen, uint8_t(refresh), draw::XRGB32, uint8_t(0), r, r, rgba);
}
inline Message newscreen(int id, int image, int fill, bool ispublic = false) {
  return Message('A', id, image, fill, ispublic);
}
inline Message drawon(int dst, const Rectangle& r, int src, int mask) {
  return Message('d', dst, src, mask, r, draw::ZP, draw::ZP);
}

// One who has opened draw/new: a number, and the files of its directory.
class DrawClient {
 public:
  DrawClient()
      : ctl("#i/draw/new", ORDWR),
        screen(info()),
        number(std::stoi(screen)),
        data(file("data"), ORDWR) {}
  void leave() {
    data = File();
    ctl = File();
  }
  std::string file(std::string_view name) const {
    return fmt::format("#i/draw/{}/{}", number, name);
  }
  std::string info() const { return readsome(ctl, 144); }  // of the image chosen last

  void draw(const Message& m) const { EXPECT_EQ(ok(Syswrite(data, m)), std::ssize(m)); }
  std::string failed(const Message& m) const { return Syswrite(data, m).Error.text(); }

  // A pixel as 0xRRGGBB, of an image with 32 bits a pixel.
  uint32_t pixel(int id, int x, int y) const {
    draw(Message('r', id, Rect(x, y, x + 1, y + 1)));
    const std::string bytes = readsome(data, 100);
    return base::le<uint32_t>(reinterpret_cast<const uint8_t*>(bytes.data())) & 0xFFFFFF;
  }

  File ctl;
  std::string screen;  // its description
  int number;
  File data;
};

// A screen of 640 by 480 pixels, and what of it has been shown.
class DrawTest : public KernTest {
 protected:
  DrawTest() {
    Screeninit = [] {
      started++;
      Softscreeninit(Rect(0, 0, 640, 480), draw::XRGB32);
    };
    Flushmemscreen = [](Rectangle r) { flushed.push_back(r); };
    flushed.clear();
  }
  static inline std::atomic<int> started = 0;
  static inline std::vector<Rectangle> flushed;
};

}  // namespace kern

namespace draw {
inline void PrintTo(const Rectangle& r, std::ostream* out) { *out << r.String(); }
}  // namespace draw
