#include "pkg/kern/draw_test.h"

namespace kern {
namespace {

using namespace draw;

// --- The files.

using DrawFiles = DrawTest;

TEST_F(DrawFiles, StartTheScreenOnceForAllWhoComeTogether) {
  {
    Process a([] { list("#i"); }), b([] { list("#i"); });
  }
  EXPECT_EQ(started, 1);
}

TEST_F(DrawFiles, AreOneDirectoryForEachClient) {
  EXPECT_EQ(list("#i"), "draw winname");
  EXPECT_EQ(list("#i/draw"), "new");
  DrawClient first;
  DrawClient second;
  EXPECT_EQ(second.number, first.number + 1);
  EXPECT_EQ(list("#i/draw"), fmt::format("new {} {}", first.number, second.number));
  EXPECT_EQ(list(first.file("")), "colormap ctl data refresh");
  EXPECT_EQ(get(second.file("../../winname")), get("#i/winname"));

  // A free place is used again, a number is not.
  first.leave();
  DrawClient third;
  EXPECT_EQ(third.number, second.number + 1);
  EXPECT_EQ(list("#i/draw"), fmt::format("new {} {}", third.number, second.number));
}

TEST_F(DrawFiles, DescribeTheChosenImage) {
  const File ctl("#i/draw/new", ORDWR);
  EXPECT_EQ(readerror(ctl, 143), "draw read too short");
  const std::string info = readsome(ctl);
  EXPECT_EQ(info.size(), 144u);
  EXPECT_EQ(info.substr(12, 132),
            "          0    x8r8g8b8           0           0           0         640         480 "
            "          0           0         640         480 ");
  EXPECT_EQ(readerror(ctl, 200), "unknown id for draw image");
  EXPECT_EQ(failed(Syswrite(ctl, bytes("12345"))), "unknown draw control request");
  EXPECT_EQ(ok(Syswrite(ctl, bytes({"\0\0\0\0", 4}))), 4);
  EXPECT_EQ(readsome(ctl).substr(12), info.substr(12));
}

TEST_F(DrawFiles, AdmitTheirMakerAndTheHostOwner) {
  DrawClient c;
  auto refused = [&](std::string_view name) { return kern::refused(c.file(name), OREAD); };
  EXPECT_EQ(refused("ctl"), "device or object already in use");
  // Looking at ctl, or failing to open it, does not end the claim.
  std::vector<uint8_t> entry(200);
  ok(Sysstat(c.file("ctl"), entry));
  EXPECT_EQ(refused("ctl"), "device or object already in use");

  up->User = "stranger";
  for (auto name : {"ctl", "data", "colormap", "refresh"})
    EXPECT_EQ(refused(name), "permission denied") << name;
  DrawClient own;
  up->User = Eve;
  File(own.file("colormap"), OREAD);

  // A client whose ctl is closed goes on while another file is open.
  c.ctl = File();
  c.draw(Message('v'));
  c.ctl = File(c.file("ctl"), ORDWR);
}

TEST_F(DrawFiles, LeaveNothingOfAnOpenThatFailed) {
  const std::string before = list("#i/draw");
  EXPECT_EQ(failed(Sysopen("#i/draw/new", 3 | 8)), "bad arg in system call");
  EXPECT_EQ(list("#i/draw"), before);
  EXPECT_EQ(failed(Sysopen("#i/draw/999", OREAD)), "file does not exist: '#i/draw/999'");
}

TEST_F(DrawFiles, SetTheColourMapByWholeLines) {
  static std::array<Colour, 256> map;
  Getcolor = [](uint32_t i) { return map[i]; };
  Setcolor = [](uint32_t i, Colour c) { map[i] = c; };
  DrawClient c;
  const File fd(c.file("colormap"), ORDWR);
  EXPECT_EQ(ok(Syspwrite(fd, bytes("1 2 3 4\n5 6 7"), 0)), 8);
  EXPECT_EQ(map[1].b, 0x04040404u);
  EXPECT_EQ(readsome(fd, 48, 48), "          1           2           3           4\n");
  EXPECT_EQ(readsome(fd, 20000, 0).size(), 12288u);
  for (auto line : {"1 256 0 0\n", "300 1 1 1\n", "1 2 3\n", "1 2 3 x\n", "-1 2 3 4\n", "\n"})
    EXPECT_EQ(failed(Syspwrite(fd, bytes(line), 0)), "bad arg in system call") << line;
}

// --- Messages.

using DrawMessages = DrawTest;

TEST_F(DrawMessages, FailWithAReasonAndChangeNothing) {
  DrawClient c;
  const uint8_t no = 0, yes = 1;
  const Rectangle r = Rect(0, 0, 10, 10);
  c.draw(colour(1, 0xFF0000FF) + newimage(2, r) + newscreen(1, 0, 1) + newwindow(3, 1, r, DWhite) +
         newscreen(2, 2, 1) + newwindow(4, 2, r, DWhite) + Message('i', 2, 2, no) +
         Message('N', 2, yes, "published"sv) + Message('n', 5, "published"sv));
  Message cut = drawon(2, r, 1, 1);
  cut.pop_back();
  const std::pair<Message, std::string> cases[] = {
      {cut, "short draw message"},
      {Message('Z'), "bad draw command"},
      {Message('a'), "deprecated draw command"},
      {newscreen(0, 0, 1), "bad arg in system call"},
      {newscreen(1, 0, 1), "screen id in use"},
      {newscreen(9, 0, 9), "unknown id for draw image"},
      {Message('S', 0, XRGB32), "bad arg in system call"},
      {Message('S', 9, XRGB32), "unknown id for draw screen"},
      {Message('S', 1, GREY8), "inconsistent chan"},
      {Message('F', 9), "unknown id for draw screen"},
      {newimage(2, r), "image id in use"},
      {newimage(9, r, 0x3131), "image memory allocation failed"},
      {newimage(9, Rect(5, 5, 5, 9)), "image memory allocation failed"},
      {newwindow(9, 7, r, DWhite), "unknown id for draw screen"},
      {newwindow(9, 1, r, DWhite, 3), "unknown refresh method"},
      {Message('b', 9, 1, no, XRGB32, yes, r, r, DWhite),
       "image parameters incompatible with screen"},
      {Message('b', 9, 1, no, RGBA32, no, r, r, DWhite),
       "image parameters incompatible with screen"},
      {Message('f', 9), "unknown id for draw image"},
      {Message('c', 0, yes, r), "cannot change repl/clipr of shared image"},
      {drawon(9, r, 1, 1), "unknown id for draw image"},
      {Message('L', 2, ZP, ZP, 0, 0, -1, 1, ZP), "negative line width"},
      {Message('e', 2, 1, ZP, -1, 1, 1, ZP, 0, 0), "invalid ellipse semidiameter"},
      {Message('E', 2, 1, ZP, 1, 1, -1, ZP, 0, 0), "negative ellipse thickness"},
      {Message('p', 2, uint16_t(0), 0, 0, -1, 1, ZP, no, no), "negative polygon line width"},
      {Message('p', 2, uint16_t(1), 0, 0, 1, 1, ZP, no, no), "short draw message"},
      {Message('i', 0, 1, no), "cannot use display as font"},
      {Message('i', 3, 1, no), "cannot use window as font"},
      {Message('i', 2, 0, no), "bad font size (4096 chars max)"},
      {Message('i', 2, 4097, no), "bad font size (4096 chars max)"},
      {Message('l', 1, 1, uint16_t(0), r, ZP, no, no), "image not a font"},
      {Message('l', 2, 1, uint16_t(2), r, ZP, no, no), "character index out of range"},
      {Message('s', 2, 1, 1, ZP, r, ZP, uint16_t(1), uint16_t(0)), "image not a font"},
      {Message('s', 2, 1, 2, ZP, r, ZP, uint16_t(1), uint16_t(2)), "character index out of range"},
      {Message('s', 2, 1, 2, ZP, r, ZP, uint16_t(2), uint16_t(0)), "short draw message"},
      {Message('N', 2, yes, ""sv), "short draw message"},
      {Message('N', 2, yes, "published"sv), "image name in use"},
      {Message('N', 3, no, "published"sv), "wrong name for image"},
      {Message('N', 2, no, "nobody's"sv), "no image with that name"},
      {Message('N', 5, yes, "again"sv), "image already has name"},
      {Message('n', 9, "nobody's"sv), "no image with that name"},
      {Message('n', 2, "published"sv), "image id in use"},
      {Message('t', yes, uint16_t(1), 2), "images are not windows"},
      {Message('t', yes, uint16_t(2), 3, 4), "images not on same screen"},
      {Message('t', yes, uint16_t(2), 3, 3), "window listed twice"},
      {Message('o', 3, Point{1 << 30, 0}, ZP), "image origin failed"},
      {Message('y', 2, Rect(0, 0, 11, 1)), "writeimage outside image"},
      {Message('y', 2, r), "bad writeimage call"},
      {Message('r', 2, Rect(0, 0, 11, 1)), "readimage outside image"},
      {Message('r', 2, Rect(5, 5, 2, 9)), "readimage malloc failed"},
      {Message('r', 2, Rect(5, 5, 5, 9)), "bad readimage call"},
  };
  for (auto& [message, error] : cases) {
    EXPECT_EQ(c.failed(colour(100, DWhite) + message), error)
        << message[0] << testing::PrintToString(message);
    c.draw(Message('f', 100));  // what stands before the message is done
  }
  EXPECT_EQ(c.failed(Message('Z') + colour(100, DWhite)), "bad draw command");
  EXPECT_EQ(c.failed(Message('f', 100)), "unknown id for draw image");
  EXPECT_EQ(readerror(c.data), "no draw data");
}

TEST_F(DrawMessages, TakeTheOperatorOnce) {
  DrawClient c;
  const Rectangle r = Rect(0, 0, 4, 4);
  c.draw(colour(1, 0x80000080) + colour(2, DWhite) + newimage(3, r, XRGB32, DWhite) +
         Message('O', uint8_t(S)) + Message('s', 9, 9, 9, ZP, r, ZP, uint16_t(0)) +
         drawon(3, r, 1, 2));
  EXPECT_EQ(c.pixel(3, 1, 1), 0x800000u);
  c.draw(drawon(3, r, 1, 2));
  EXPECT_EQ(c.pixel(3, 1, 1), 0xC00000u);
  c.draw(Message('O', uint8_t(200)) + drawon(3, r, 2, 2));
  EXPECT_EQ(c.pixel(3, 1, 1), 0xC00000u);
}

TEST_F(DrawMessages, DrawShapesAndShowWhatHasChanged) {
  using Bytes = std::vector<uint8_t>;
  const Point centre = {20, 20};
  const struct {
    Message message;
    Point set, clear;
    Rectangle changed;
  } cases[] = {
      {drawon(0, Rect(600, 400, 700, 500), 1, 1), {639, 479}, {599, 479}, Rect(600, 400, 640, 480)},
      {Message('L', 0, Point{10, 10}, Point{30, 10}, 0, 0, 1, 1, ZP),
       {20, 11},
       {20, 13},
       Rect(6, 6, 35, 15)},
      {Message('E', 0, 1, centre, 5, 8, 0, ZP, 0, 0), {20, 27}, {27, 20}, Rect(15, 12, 26, 29)},
      {Message('e', 0, 1, centre, 5, 8, 1, ZP, 0, 0), {20, 28}, {20, 20}, Rect(14, 11, 27, 30)},
      // Quarters, from a start of 0 and of -90 degrees.
      {Message('E', 0, 1, centre, 8, 8, 0, ZP, 1u << 31, 90),
       {23, 17},
       {17, 17},
       Rect(12, 12, 29, 29)},
      {Message('E', 0, 1, centre, 8, 8, 0, ZP, uint32_t(-90), 90),
       {23, 23},
       {23, 17},
       Rect(12, 12, 29, 29)},
      // A square round (20, 20) to (40, 40), with steps of 20, 0 and -20.
      {Message('P', 0, uint16_t(3), ~0, 0, 0, 1, ZP, Bytes{20, 20, 20, 0, 0, 20, 0x6C, 0}),
       {30, 30},
       {41, 30},
       Rect(20, 20, 41, 41)},
      // From (20, 20) to (300, 20), which takes three bytes, and an arrow's head there.
      {Message('p', 0, uint16_t(1), 0, int(Endarrow), 0, 1, ZP, Bytes{20, 20, 0x80 | 44, 2, 0, 0}),
       {292, 18},
       {20, 18},
       Rect(17, 17, 304, 24)},
  };
  DrawClient c;
  c.draw(colour(1, 0x00FF00FF) + colour(2, DBlack));
  for (auto& t : cases) {
    SCOPED_TRACE(fmt::format("{} that sets {}", char(t.message[0]), t.set.String()));
    c.draw(drawon(0, Rect(0, 0, 640, 480), 2, 1) + Message('v'));
    flushed.clear();
    c.draw(t.message + Message('v'));
    EXPECT_EQ(c.pixel(0, int(t.set.X), int(t.set.Y)), 0x00FF00u);
    EXPECT_EQ(c.pixel(0, int(t.clear.X), int(t.clear.Y)), 0u);
    EXPECT_EQ(flushed, std::vector{t.changed});
  }
  // One point is no line, but it has a place.
  flushed.clear();
  c.draw(Message('p', 0, uint16_t(0), 0, 0, 2, 1, ZP, Bytes{20, 20}) + Message('v'));
  EXPECT_EQ(flushed, std::vector{Rect(18, 18, 23, 23)});

  // A slanted character is 8 pixels wide, from 2 before the pen on, which it moves by 4.
  c.draw(newimage(3, Rect(0, 0, 8, 8), GREY1) + Message('i', 3, 1, uint8_t(8)) +
         Message('l', 3, 1, uint16_t(0), Rect(0, 0, 8, 8), ZP, int8_t(-2), uint8_t(4)));
  flushed.clear();
  c.draw(Message('s', 0, 1, 3, Point{50, 50}, everywhere, ZP, uint16_t(1), uint16_t(0)) +
         Message('v'));
  EXPECT_EQ(flushed, std::vector{Rect(48, 42, 56, 50)});

  // The screen, attached by its name; and a load that fails in its second row.
  const std::string name = get("#i/winname");
  flushed.clear();
  c.draw(Message('n', 4, std::string_view(name)) + drawon(4, Rect(5, 5, 9, 9), 1, 1) +
         Message('v'));
  EXPECT_EQ(c.failed(Message('Y', 0, Rect(20, 5, 21, 7), Bytes{0x83, 1, 2, 3, 4})),
            "bad writeimage call");
  c.draw(Message('v'));
  EXPECT_EQ(flushed, (std::vector{Rect(5, 5, 9, 9), Rect(20, 5, 21, 7)}));
}

TEST_F(DrawMessages, MoveAndReadPixels) {
  DrawClient c;
  std::vector<uint8_t> rows = {0x12, 0x34, 0x56, 0x78};
  c.draw(newimage(1, Rect(0, 0, 16, 2), GREY1) + Message('y', 1, Rect(0, 0, 16, 2), rows) +
         Message('r', 1, Rect(3, 0, 13, 2)));
  EXPECT_EQ(readerror(c.data, 3), "draw read too short");
  EXPECT_EQ(readsome(c.data), "\x12\x34\x56\x78");

  // Pixels of their own size, four times the same, and the message after them.
  c.draw(newimage(2, Rect(0, 0, 4, 1)) +
         Message('Y', 2, Rect(0, 0, 4, 1), std::vector<uint8_t>{0x83, 1, 2, 3, 0, 36, 3}) +
         Message('c', 1, uint8_t(1), everywhere));
  EXPECT_EQ(c.pixel(2, 3, 0), 0x030201u);
}

TEST_F(DrawMessages, WriteTextOverABackground) {
  DrawClient c;
  const uint8_t width = 9;
  // A font with a full block of 8 by 8 pixels as its character 1, which begins at column 8.
  c.draw(colour(1, DWhite) + colour(2, 0x0000FFFF) + newimage(3, Rect(0, 0, 16, 10), GREY1) +
         newimage(4, Rect(0, 0, 100, 40)) + Message('i', 3, 2, uint8_t(8)) +
         Message('l', 3, 1, uint16_t(1), Rect(8, 1, 16, 9), ZP, int8_t(-1), width));
  const Message twice = Message('x', 4, 1, 3, Point{20, 20}, Rect(0, 0, 35, 40), ZP, uint16_t(2), 2,
                                ZP, uint16_t(1), uint16_t(1));
  c.draw(twice);
  const struct {
    int x, y;
    uint32_t colour;
  } pixels[] = {
      {19, 13, 0xFFFFFF}, {18, 13, 0},        {19, 12, 0},        {26, 20, 0xFFFFFF},
      {27, 20, 0x0000FF}, {28, 20, 0xFFFFFF}, {34, 20, 0xFFFFFF}, {35, 20, 0},
      {27, 12, 0x0000FF}, {27, 21, 0x0000FF}, {27, 22, 0},
  };
  for (auto& p : pixels) EXPECT_EQ(c.pixel(4, p.x, p.y), p.colour) << p.x << ' ' << p.y;

  // The clip rectangle is the image's own again, also after a failure.
  Message wrong = twice;
  wrong[wrong.size() - 2] = 9;
  EXPECT_EQ(c.failed(wrong), "character index out of range");
  c.draw(drawon(4, Rect(0, 0, 100, 40), 1, 1));
  EXPECT_EQ(c.pixel(4, 99, 39), 0xFFFFFFu);
}

// --- Windows, and clients that share.

using DrawWindows = DrawTest;

constexpr uint32_t red = 0xFF0000FF, green = 0x00FF00FF, blue = 0x0000FFFF;

// A client with a blue screen, number n, and two windows that overlap: red below green.
Message desktop(int n) {
  return colour(1, blue) + newscreen(n, 0, 1, true) + drawon(0, Rect(0, 0, 640, 480), 1, 1) +
         newwindow(2, n, Rect(0, 0, 20, 20), red) + newwindow(3, n, Rect(10, 10, 30, 30), green);
}

TEST_F(DrawWindows, CoverMoveAndGo) {
  DrawClient c;
  c.draw(desktop(1));
  EXPECT_EQ(c.pixel(0, 15, 15), 0x00FF00u);
  c.draw(Message('t', uint8_t(1), uint16_t(1), 2));
  EXPECT_EQ(c.pixel(0, 15, 15), 0xFF0000u);
  c.draw(Message('t', uint8_t(0), uint16_t(1), 2));
  EXPECT_EQ(c.pixel(0, 15, 15), 0x00FF00u);
  EXPECT_EQ(c.pixel(2, 15, 15), 0xFF0000u);

  // The green one moves, with new coordinates for itself.
  c.draw(Message('v'));
  flushed.clear();
  c.draw(Message('o', 3, Point{100, 100}, Point{40, 40}) + Message('v'));
  EXPECT_EQ(flushed, (std::vector{Rect(10, 10, 30, 30), Rect(40, 40, 60, 60)}));
  EXPECT_EQ(c.pixel(0, 15, 15), 0xFF0000u);
  EXPECT_EQ(c.pixel(0, 25, 25), 0x0000FFu);
  EXPECT_EQ(c.pixel(0, 59, 59), 0x00FF00u);
  flushed.clear();
  c.draw(drawon(3, Rect(110, 110, 115, 112), 1, 1) + Message('v'));
  EXPECT_EQ(flushed, std::vector{Rect(50, 50, 55, 52)});

  DrawClient other;
  flushed.clear();
  c.leave();
  EXPECT_EQ(other.pixel(0, 5, 5), 0x0000FFu);
  EXPECT_EQ(other.pixel(0, 50, 50), 0x0000FFu);
  EXPECT_FALSE(flushed.empty());
}

TEST_F(DrawWindows, OutliveTheOwnerOfTheirScreen) {
  DrawClient owner, guest;
  owner.draw(desktop(7));
  guest.draw(Message('S', 7, XRGB32) + newwindow(5, 7, Rect(100, 100, 120, 120), red));
  EXPECT_EQ(guest.failed(Message('S', 8, XRGB32)), "unknown id for draw screen");
  owner.leave();
  EXPECT_EQ(guest.pixel(0, 15, 15), 0x0000FFu);
  guest.draw(Message('o', 5, Point{0, 0}, Point{200, 200}));
  EXPECT_EQ(guest.pixel(0, 110, 110), 0x0000FFu);
  EXPECT_EQ(guest.pixel(0, 210, 210), 0xFF0000u);
  EXPECT_EQ(guest.failed(newscreen(7, 0, 0)), "screen id in use");
  guest.draw(Message('F', 7) + Message('f', 5) + colour(9, blue) + newscreen(7, 0, 9));
}

TEST_F(DrawWindows, AreAttachedByNamesUntilThoseAreWithdrawn) {
  DrawClient owner, guest;
  owner.draw(desktop(1) + Message('N', 3, uint8_t(1), "green"sv));
  guest.draw(Message('n', 5, "green"sv));
  EXPECT_EQ(guest.info().substr(12, 12), "          5 ");
  EXPECT_EQ(guest.pixel(5, 12, 12), 0x00FF00u);
  guest.draw(newscreen(2, 5, 5) + newwindow(6, 2, Rect(10, 10, 14, 14), red));
  EXPECT_EQ(owner.pixel(0, 12, 12), 0xFF0000u);

  // The image lives on without its number, and is of no use without its name.
  owner.draw(Message('f', 3));
  EXPECT_EQ(guest.pixel(5, 20, 20), 0x00FF00u);
  owner.leave();
  for (int id : {5, 6})
    EXPECT_EQ(guest.failed(Message('r', id, Rect(12, 12, 13, 13))), "named image no longer valid");
  guest.draw(Message('f', 6) + Message('F', 2) + Message('f', 5));
  EXPECT_EQ(guest.failed(Message('n', 5, "green"sv)), "no image with that name");
}

std::vector<int32_t> refreshes(int64_t fd, size_t size) {
  const std::string text = readsome(fd, size);
  std::vector<int32_t> numbers;
  for (base::ByteReader in(bytes(text)); in.left() > 0;)
    numbers.push_back(int32_t(in.le<uint32_t>()));
  return numbers;
}

TEST_F(DrawWindows, AskForWhatTheirClientRepaints) {
  DrawClient c;
  const File fd(c.file("refresh"), OREAD);
  EXPECT_EQ(readerror(fd, 19), "bad arg in system call");
  c.draw(colour(1, blue) + newscreen(1, 0, 1));
  for (int id : {11, 12, 13, 14})
    c.draw(newwindow(id, 1, Rect(id * 20, 0, id * 20 + 20, 20), red, Refmesg));
  // One covers them all and goes again; then one of them is freed.
  c.draw(newwindow(2, 1, Rect(0, 10, 640, 15), green) + Message('f', 2) + Message('f', 12));
  EXPECT_EQ(refreshes(fd, 40).size(), 10u);
  EXPECT_EQ(refreshes(fd, 100).size(), 5u);

  // A reader sleeps until there is something to tell, and a note wakes it.
  {
    base::Event told;
    Process reader([&] {
      EXPECT_EQ(refreshes(fd, 100), (std::vector<int32_t>{13, 265, 10, 270, 12}));
      EXPECT_EQ(readerror(fd, 19), "bad arg in system call");
      told.set();
      EXPECT_EQ(readerror(fd), "interrupted");
    });
    reader.reachwait();
    c.draw(newwindow(2, 1, Rect(265, 10, 270, 12), green) + Message('f', 2));
    told.wait();
    Procinterrupt(*reader.proc);
  }

  // What others do on this client's screen makes it repaint everything.
  c.draw(newscreen(3, 0, 1, true));
  DrawClient other;
  other.draw(Message('S', 3, XRGB32) + newwindow(1, 3, Rect(0, 0, 5, 5), red) + Message('f', 1));
  EXPECT_EQ(refreshes(fd, 100).size(), 0u);
}

// --- The screen.

using DrawScreen = DrawTest;

TEST_F(DrawScreen, FlushesFewCompactAreas) {
  DrawClient c;
  c.draw(colour(1, red) + newscreen(1, 0, 1) + newwindow(2, 1, Rect(0, 0, 640, 480), blue) +
         Message('v'));
  flushed.clear();
  const Rectangle near = Rect(0, 0, 10, 10), beside = Rect(10, 0, 20, 10),
                  far = Rect(100, 100, 110, 110);
  c.draw(drawon(2, near, 1, 1) + drawon(2, far, 1, 1));
  EXPECT_EQ(flushed, std::vector{near});
  c.draw(Message('v') + drawon(2, near, 1, 1) + drawon(2, beside, 1, 1) + Message('v') +
         Message('v'));
  EXPECT_EQ(flushed, (std::vector{near, far, Rect(0, 0, 20, 10)}));
}

TEST_F(DrawScreen, GetsANewSizeWhileClientsDraw) {
  DrawClient old;
  old.draw(desktop(1) + Message('N', 1, uint8_t(1), "noborder.screen.2"sv));
  const std::string name = get("#i/winname");
  std::atomic<bool> over = false;
  {
    Process painter([&] {
      while (!over) {
        DrawClient c;
        c.draw(colour(1, red) + drawon(0, Rect(0, 0, 640, 480), 1, 1) + Message('v'));
      }
    });
    // One of these, and then the last.
    for (int width : {700, 0, 710, 720}) Screenresize(Rect(0, 0, width, 500));
    std::string size;
    for (int ms = 0; ms < 5000 && size != "        720         500 "; ms++) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      size = DrawClient().screen.substr(72, 24);
    }
    EXPECT_EQ(size, "        720         500 ");
    over = true;
  }
  EXPECT_NE(get("#i/winname"), name);
  // The old screen is there for those who have it, and shows nothing.
  flushed.clear();
  old.draw(drawon(2, Rect(0, 0, 10, 10), 1, 1) + Message('v'));
  EXPECT_TRUE(flushed.empty());
}

// --- What no guest may do.

using DrawLimits = DrawTest;

TEST_F(DrawLimits, HoldWhatGuestsCanAskFor) {
  DrawClient c;
  const std::string_view full = "image memory allocation failed";
  int id = 1;
  for (int side = 8000; side > 0; side /= 2) {
    while (Syswrite(c.data, newimage(id, Rect(0, 0, side, side), XRGB32, DNofill)).Value > 0)
      ASSERT_LT(++id, 10000);
    EXPECT_EQ(up->Syserrstr, full);
  }
  // Nothing is left for anybody, and all of it comes back.
  EXPECT_EQ(c.failed(Message('N', 1, uint8_t(1), "name"sv)), full);
  EXPECT_EQ(c.failed(newscreen(1, 1, 1)), full);
  EXPECT_EQ(failed(Sysopen("#i/draw/new", ORDWR)).substr(0, full.size()), full);
  c.leave();
  DrawClient next;
  next.draw(newimage(1, Rect(0, 0, 8000, 8000), XRGB32, DNofill) + Message('f', 1));

  // Screens on screens on screens.
  next.draw(colour(1, red) + newscreen(1, 0, 1));
  int k = 1;
  while (Syswrite(next.data,
                  newwindow(k + 1, k, Rect(0, 0, 9, 9), red) + newscreen(k + 1, k + 1, k + 1))
             .Value > 0)
    ASSERT_LT(++k, 1000);
  next.draw(drawon(k, Rect(0, 0, 9, 9), 1, 1));
  EXPECT_EQ(next.pixel(0, 5, 5), 0xFF0000u);
}

TEST_F(DrawLimits, EndMessagesThatWouldTakeForEver) {
  static std::string failure;
  const auto before =
      std::exchange(Drawlogpanic, [](std::string_view what, std::string_view where) {
        failure = fmt::format("{} {}", what, where);
      });
  DrawClient c;
  c.draw(colour(1, red) + newimage(2, Rect(0, 0, 4000, 4000)));
  std::vector<uint8_t> points;
  for (int k = 0; k < 60000; k++) points.insert(points.end(), {uint8_t(k % 2 ? 63 : 65), 0});
  EXPECT_EQ(c.failed(Message('p', 2, uint16_t(59999), 1, 1, 9000, 1, ZP, points)),
            "image memory allocation failed");
  EXPECT_EQ(failure,
            fmt::format("memdraw: the draw takes too long in message 'p' of client {}", c.number));
  c.draw(drawon(2, Rect(0, 0, 1, 1), 1, 1));
  Drawlogpanic = before;

  // Others draw between the messages of a long write, and a note ends it at last.
  Message full = drawon(2, Rect(0, 0, 4000, 4000), 1, 1), all('v');
  for (int k = 0; k < 100000; k++) all = std::move(all) + full;
  std::atomic<bool> begun = false;
  Process painter([&] {
    begun = true;
    EXPECT_EQ(c.failed(all), "interrupted");
  });
  while (!begun) std::this_thread::yield();
  DrawClient other;
  for (int k = 0; k < 10; k++) other.draw(colour(1, red) + Message('f', 1));
  Procinterrupt(*painter.proc);
}

// Programs use notes as timers, and what they draw must not suffer.
TEST_F(DrawLimits, DrawOnWhenANoteComes) {
  DrawClient c;
  const Rectangle large = Rect(0, 0, 3000, 3000);  // others may draw after each
  c.draw(colour(1, red) + colour(2, green) + newimage(3, large));
  Procinterrupt(*up);
  c.draw(drawon(3, large, 1, 1) + drawon(3, large, 1, 1) + drawon(3, large, 2, 2));
  takenote(*up);
  EXPECT_EQ(c.pixel(3, 2999, 2999), 0x00FF00u);
}

// However many leave at once without reading what they have asked for.
TEST_F(DrawLimits, GetAllRoomBack) {
  {
    auto leave = [] {
      for (int k = 0; k < 300; k++) {
        DrawClient c;
        c.draw(newimage(1, Rect(0, 0, 9, 9)) + Message('r', 1, Rect(0, 0, 9, 9)));
      }
    };
    Process a(leave), b(leave), c(leave), d(leave);
  }
  constexpr int64_t all = int64_t(1) << 30, record = 1024;
  std::lock_guard lock(Drawlock);
  EXPECT_EQ(errorof([] { drawdev::hold(all - record); }), "");
  EXPECT_EQ(errorof([] { drawdev::hold(all - record + 1); }), "image memory allocation failed");
}

}  // namespace
}  // namespace kern
