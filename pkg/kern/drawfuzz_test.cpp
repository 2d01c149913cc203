// Clients that say anything: every message with every kind of value, on images of all
// formats, windows on windows and fonts, which two clients share. The device must end
// each write in short time, keep the engine's own checks quiet, and draw afterwards.
//
// DRAWFUZZ_SECONDS makes it go on for longer, each time with other messages.

#include <cstdlib>
#include <random>

#include "pkg/kern/draw_test.h"

namespace kern {
namespace {

using namespace draw;
using Clock = std::chrono::steady_clock;

// The fields of each message. i: an image, f: a font, w: a screen, l: a number, b: a
// byte, o: an operator, P, R: a point and a rectangle, q: one within most images,
// c: a channel descriptor, z: a name, n: how many characters (N), coordinates (C) or
// images (I) follow, d: pixels.
// clang-format off
constexpr std::string_view formats[] = {
    "A wiib", "D b", "E iiPlllPll", "e iiPlllPll", "F w", "L iPPllliP", "N ibz", "O o",
    "P inllliPC", "p inllliPC", "S wc", "Y iqd", "y iqd", "c ibR", "d iiiRPP", "d iiiRPP", "f i",
    "i fnb", "l finRPbb", "n iz", "o iPP", "r iq", "s iifPRPnN", "t bnI", "v ",
    "w iPRiPiPlllllllllb", "x iifPRPniPN",
    "b iwbcbRRl", "b iwbcbRRl", "b iwbcbRRl",
};
// clang-format on

class Babble {
 public:
  explicit Babble(uint64_t seed) : random_(seed) {}

  Message message() {
    const std::string_view format = formats[below(std::size(formats))];
    Message m(format[0]);
    for (char field : format.substr(2)) add(m, field);
    if (below(200) == 0) m.resize(below(m.size()) + 1);
    return m;
  }
  size_t below(size_t n) { return size_t(random_() % n); }

 private:
  int32_t number() {
    static constexpr int32_t odd[] = {INT32_MIN,   INT32_MIN + 1, INT32_MAX,  INT32_MAX - 1,
                                      -0x3FFFFFFF, 0x2000000,     -0x2000000, 0x1FFFFFF,
                                      65536,       16384,         0x7FFF};
    if (below(30) == 0) return odd[below(std::size(odd))];
    if (below(30) == 0) return int32_t(random_());
    return int32_t(below(80)) - (below(3) ? 0 : 40);
  }
  Point point() {
    int32_t x = number();
    return {x, number()};
  }
  Rectangle rectangle() {
    Point min = point();
    return {min, below(20) ? min + Point{int64_t(below(70)), int64_t(below(70))} : point()};
  }
  uint32_t chan() {
    static constexpr uint32_t usual[] = {GREY1,  GREY2,  GREY4,  GREY8,  CMAP8,  RGB15,
                                         RGB16,  RGB24,  RGBA32, ARGB32, XRGB32, ABGR32,
                                         0x3848, 0x5848, 0x3131, 0x62,   0x4131};
    if (below(3)) return XRGB32;
    return below(50) ? usual[below(std::size(usual))] : uint32_t(random_());
  }

  // clang-format off
  void add(Message& m, char field) {
    static constexpr std::string_view names[] = {"one", "two", "", "noborder.screen.1",
                                                 "noborder.screen.2"};
    switch (field) {
      case 'i': return m.add(int32_t(below(30) ? below(9) : 9));
      case 'f': return m.add(int32_t(below(4) ? 2 : below(9)));
      case 'w': return m.add(int32_t(below(5)));
      case 'l': return m.add(number());
      case 'b': return m.add(uint8_t(below(10) ? below(3) : random_()));
      case 'o': return m.add(uint8_t(below(14)));
      case 'n': return count(m);
      case 'P': return m.add(point());
      case 'R': return m.add(rectangle());
      case 'q': return m.add(Rect(0, 0, 30, 30) + Point{int64_t(below(32)), int64_t(below(32))});
      case 'c': return m.add(chan());
      case 'z': return m.add(names[below(std::size(names))]);
      case 'd': return m.add(bytes(below(4) ? 4 * 64 * 64 : below(1000), 256));
      case 'N': return indices<uint16_t>(m);
      case 'I': return indices<int32_t>(m);
      case 'C': return m.add(bytes(6 * (count_ + 1), 256));
    }
  }
  // clang-format on

  void count(Message& m) {
    count_ = below(100) ? below(12) : below(5000);
    m.add(uint16_t(count_));
    // Where a font's size is wanted, two more bytes belong to it.
    if (m[0] == 'i') m.add(uint16_t(0));
  }
  template <class T>
  void indices(Message& m) {
    for (size_t k = 0; k < count_; k++) m.add(T(below(10)));
  }
  std::vector<uint8_t> bytes(size_t n, int range) {
    std::vector<uint8_t> all(n);
    for (uint8_t& b : all) b = uint8_t(below(size_t(range)));
    return all;
  }

  std::minstd_rand random_;
  size_t count_ = 0;
};

using DrawFuzz = DrawTest;

Message things(int screen) {
  const Rectangle r = Rect(0, 0, 60, 60);
  return colour(1, 0x80000080) + newimage(2, r, GREY1) + newimage(3, r) + newimage(4, r, CMAP8) +
         newscreen(screen, 0, 1, true) + newwindow(5, screen, r, DWhite) +
         newwindow(6, screen, Rect(20, 20, 70, 70), DBlack, Refmesg) +
         newwindow(7, screen, Rect(30, -10, 50, 90), DBlack, Refnone) +
         newscreen(screen + 1, 5, 1, true) +
         newwindow(8, screen + 1, Rect(10, 10, 90, 40), DWhite) + Message('i', 2, 6, uint8_t(8)) +
         Message('l', 2, 1, uint16_t(3), Rect(8, 1, 16, 9), ZP, uint8_t(1), uint8_t(9));
}

TEST_F(DrawFuzz, SurvivesAnyMessage) {
  static std::string faults;
  faults.clear();
  const auto report =
      std::exchange(Drawlogpanic, [](std::string_view what, std::string_view where) {
        if (!what.ends_with("takes too long")) faults += fmt::format("{} {}\n", what, where);
      });
  const char* seconds = getenv("DRAWFUZZ_SECONDS");
  const auto end = Clock::now() + std::chrono::seconds(seconds ? atoi(seconds) : 1);
  const uint64_t first = seconds ? std::random_device()() : 1;

  uint64_t seed = first;
  Clock::duration longest{};
  std::array<int, 2> results = {};  // failed, done
  while (Clock::now() < end && faults.empty()) {
    Babble babble(seed++);
    DrawClient clients[2];
    clients[0].draw(things(1));
    Syswrite(clients[1].data, things(3));
    for (int k = 0; k < 300; k++) {
      const DrawClient& c = clients[babble.below(2)];
      if (k % 20 == 0) {  // what is missing comes back
        for (int id = 0; id < 9; id++) Syswrite(c.data, newimage(id, Rect(0, 0, 60, 60)));
      }
      const auto begin = Clock::now();
      const Message m = babble.message();
      if (m[0] == 'b') {  // in place of the one that has this number
        Message old = m;
        old[0] = 'f';
        old.resize(std::min<size_t>(old.size(), 5));
        Syswrite(c.data, old);
      }
      results[Syswrite(c.data, m).Value > 0]++;
      longest = std::max(longest, Clock::now() - begin);
      std::vector<uint8_t> buf(20000);
      if (m[0] == 'r') Sysread(c.data, buf);
      if (m[0] == 'n') Sysread(c.ctl, buf);
    }
  }
  Drawlogpanic = report;
  EXPECT_EQ(faults, "") << "seed " << seed - 1;
  EXPECT_LT(longest, std::chrono::seconds(20));
  RecordProperty("done", results[1]);
  fmt::print("{} rounds, {} messages done, {} refused, the longest took {} ms\n", seed - first,
             results[1], results[0], longest / std::chrono::milliseconds(1));

  DrawClient c;
  c.draw(colour(1, 0xFF0000FF) + drawon(0, Rect(0, 0, 640, 480), 1, 1));
  EXPECT_EQ(c.pixel(0, 320, 240), 0xFF0000u);
}

}  // namespace
}  // namespace kern
