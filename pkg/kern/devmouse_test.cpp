#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"

namespace kern {
namespace {

Point hostpointer;
int cursorsshown;

class Mouse : public KernTest {
 protected:
  Mouse() {
    Mouseset = [](Point p) { hostpointer = p; };
    Setcursor = [] { cursorsshown++; };
    Mouseresize(draw::Rect(0, 0, 800, 600));
    Absmousetrack(0, 0, 0, 0);
    fd = File("#m/mouse", ORDWR);
  }

  // Type, place and buttons of the next record.
  std::string next() { return shortened(readsome(fd)); }
  static std::string shortened(const std::string& record) {
    EXPECT_EQ(record.size(), 49u) << record;
    char type;
    int x, y, b;
    sscanf(record.c_str(), "%c%d%d%d", &type, &x, &y, &b);
    return fmt::format("{} {} {} {}", type, x, y, b);
  }
  static std::string write(std::string_view file, std::string_view text) {
    return Syswrite(File(file, OWRITE), bytes(text)).Error.text();
  }

  File fd;
};

TEST_F(Mouse, ReadersGetEveryClickButOnlyTheLastMotion) {
  for (int x = 1; x <= 10; x++) Mousetrack(x, 1, 0, 5);
  EXPECT_EQ(readsome(fd), "m         55          10           0           5 ");
  Absmousetrack(7, 8, 1, 0);
  Absmousetrack(9, 8, 0, 0);
  EXPECT_EQ(next(), "m 7 8 1");
  EXPECT_EQ(next(), "m 9 8 0");

  for (int i = 1; i <= 17; i++) Absmousetrack(i, 0, i & 1, 0);
  Absmousetrack(99, 0, 1, 0);
  for (int i = 1; i <= 16; i++) EXPECT_EQ(next(), fmt::format("m {} 0 {}", i, i & 1));
  EXPECT_EQ(next(), "m 99 0 1");

  Process reader([&] { EXPECT_EQ(next(), "m 799 0 0"); });  // waits
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  Absmousetrack(INT32_MAX, INT32_MIN, 0, 0);
}

TEST_F(Mouse, TellsOfANewScreenOnce) {
  EXPECT_EQ(refused("#m/mouse", OREAD), Einuse);
  Absmousetrack(700, 500, 0, 0);
  EXPECT_EQ(next(), "m 700 500 0");
  Mouseresize(draw::Rect(10, 20, 110, 120));
  EXPECT_EQ(next(), "r 700 500 0");
  Mousetrack(INT32_MAX, -1000, 0, 0);
  EXPECT_EQ(next(), "m 109 20 0");
  Mouseresize({});  // no screen: nothing moves
  Absmousetrack(50, 50, 0, 0);
  EXPECT_EQ(next(), "r 109 20 0");
}

TEST_F(Mouse, ButtonsAreMapped) {
  struct {
    std::string_view command, error;
    int pressed, read;
  } cases[] = {
      {"buttonmap 321", "", 1, 4},
      {"buttonmap 112", Ebadarg, 4, 1},
      {"buttonmap 231", "", 1, 2},
      {"buttonmap 1234", Ebadarg, 1, 2},
      {"buttonmap 12", Ebadarg, 1, 2},
      {"buttonmap", "", 1, 1},
      {"swap", "", 5, 5},
      {"swap", "", 1, 1},
      {"scrollswap", "", 8, 16},
      {"scrollswap", "", 8, 8},
      {"linear", "", 2, 2},
      {"hwaccel on", "", 2, 2},
      {"linear 1", "wrong #args in control message \"linear 1\"", 1, 1},
  };
  for (auto& c : cases) {
    EXPECT_EQ(write("#m/mousectl", c.command), c.error);
    Absmousetrack(1, 1, c.pressed, 0);
    EXPECT_EQ(next(), fmt::format("m 1 1 {}", c.read)) << c.command;
    Absmousetrack(1, 1, 0, 0);
    next();
  }
}

TEST_F(Mouse, ProgramsMoveThePointer) {
  hostpointer = {};
  ok(Syswrite(fd, bytes("m100 200")));
  EXPECT_EQ(hostpointer, (Point{100, 200}));
  ok(Syswrite(fd, bytes("m800 200")));
  ok(Syswrite(fd, bytes("m-1 0x10")));
  EXPECT_EQ(hostpointer, (Point{100, 200}));
  EXPECT_EQ(failed(Syswrite(fd, bytes({"\0m1 1", 5}))), Eshort);

  File in("#m/mousein", ORDWR);
  auto event = [&](std::string_view text) {
    ok(Syswrite(in, bytes(text)));
    return next();
  };
  EXPECT_EQ(event("A100 50 0 1"), "m 100 50 0");
  EXPECT_EQ(event("m-10 5 1 1"), "m 90 55 1");
  EXPECT_EQ(hostpointer, (Point{90, 55}));
  EXPECT_EQ(event("a1073741824 2147483648 9 1"), "m 400 599 9");
  EXPECT_EQ(shortened(readsome(in, 100, 0)), "m 400 599 9");
  Absmousetrack(1, 1, 4, 0);  // the host's buttons come on top
  EXPECT_EQ(next(), "m 1 1 5");
  EXPECT_EQ(failed(Syswrite(in, bytes("m1"))), Eshort);
  EXPECT_EQ(failed(Syswrite(in, bytes("m1 2"))), Eshort);
  in = File();
  Absmousetrack(1, 1, 0, 0);
  EXPECT_EQ(next(), "m 1 1 0");
}

TEST_F(Mouse, ProgramsSetTheCursor) {
  std::string record(72, 'c');
  record.replace(0, 8, std::string("\xFE\xFF\xFF\xFF\1\0\0\0", 8));
  const int before = cursorsshown;
  EXPECT_EQ(write("#m/cursor", record), "");
  EXPECT_GT(cursorsshown, before);
  EXPECT_EQ(Cursor().Offset, (Point{-2, 1}));
  EXPECT_EQ(Cursor().Set[31], 'c');
  EXPECT_EQ(get("#m/cursor"), record);
  EXPECT_EQ(write("#m/cursor", "arrow"), "");
  EXPECT_EQ(Cursor().Offset, Arrow.Offset);

  const File file("#m/cursor", OREAD);
  EXPECT_EQ(readerror(file, 71), Eshort);
  EXPECT_EQ(readsome(file, 100, 1), "");
}

}  // namespace
}  // namespace kern
