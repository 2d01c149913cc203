#include <unistd.h>

#include <chrono>

#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"

namespace kern {
namespace {

std::string shown;      // on the screen
std::string clipboard;  // of the host

class Console : public KernTest {
 protected:
  Console() {
    shown.clear();
    Screenputs = [](std::string_view text) { shown += text; };
    Clipread = [] { return clipboard; };
    Clipwrite = [](std::string_view text) { return int((clipboard = text).size()); };
  }
  ~Console() override { Screenputs = nullptr; }

  static void type(std::string_view keys) {
    for (char key : keys) Kbdkey(key, true);
  }
};

// The result of a write at an offset: an error's text, or how many bytes it took.
std::string written(std::string_view file, std::string_view text, int64_t offset = 0) {
  const Sysint n = Syspwrite(File(file, OWRITE), bytes(text), offset);
  return n.Error ? n.Error.text() : std::to_string(n.Value);
}

// A note ends the read of a process that waits for input.
void interruptread(int64_t fd) {
  Process reader([&] { EXPECT_EQ(readerror(fd), Eintr); });
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  Procinterrupt(*reader.proc);
}

TEST_F(Console, LinesAreEditedBeforeTheyAreRead) {
  struct {
    std::string typed;
    std::vector<std::string> lines;
  } cases[] = {
      {"ab\bc\n", {"ac\n"}},          {"\b\bx\n", {"x\n"}},
      {"lost\x15kept\n", {"kept\n"}}, {"one\ntwo\n", {"one\n", "two\n"}},
      {"part\x04\x04", {"part", ""}},
  };
  const File fd("#c/cons", OREAD);
  for (const auto& c : cases) {
    type(c.typed);
    for (const auto& line : c.lines) EXPECT_EQ(readsome(fd), line) << c.typed;
  }
  type("long line\n");
  EXPECT_EQ(readsome(fd, 4), "long");
  EXPECT_EQ(readsome(fd), " line\n");
  EXPECT_NE(shown.find("lost^U\nkept\n"), shown.npos);
}

TEST_F(Console, RawProgramsGetEveryKey) {
  const File cons("#c/cons", OREAD);
  type("half");
  interruptread(cons);
  File ctl("#c/consctl", OWRITE);
  ok(Syswrite(ctl, bytes("hold rawonly")));
  type("\x15\x04");
  EXPECT_EQ(readsome(cons), "half\x15\x04");
  EXPECT_EQ(shown, "half");

  ctl = File();  // the last one
  type("ab\bc\n");
  EXPECT_EQ(readsome(cons), "ac\n");
  EXPECT_EQ(shown, "halfab\bc\n");
}

// Lets the process have a pipe as its standard input.
class Hostinput {
 public:
  Hostinput() {
    int fd[2];
    EXPECT_EQ(pipe(fd), 0);
    dup2(fd[0], STDIN_FILENO);
    close(fd[0]);
    end_ = fd[1];
  }
  ~Hostinput() {
    close(end_);
    dup2(old_, STDIN_FILENO);
    close(old_);
  }
  void put(std::string_view text) {
    EXPECT_EQ(write(end_, text.data(), text.size()), std::ssize(text));
  }
  void hangup() { dup2(old_, end_); }

 private:
  int old_ = dup(STDIN_FILENO);
  int end_;
};

TEST_F(Console, WithoutAScreenTheTerminalIsTheHosts) {
  Screenputs = nullptr;
  Hostinput input;
  const File fd("#c/cons", ORDWR);
  input.put("echo a\bb\n" + std::string(1030, 'l') + "\nls");
  EXPECT_EQ(readsome(fd), "echo b\n");
  EXPECT_EQ(readsome(fd), std::string(1024, 'l'));
  EXPECT_EQ(readsome(fd), "llllll\n");
  interruptread(fd);
  input.hangup();
  EXPECT_EQ(readsome(fd), "ls");
  EXPECT_EQ(readsome(fd), "");

  testing::internal::CaptureStdout();
  std::string text(1000, 'o');
  EXPECT_EQ(ok(Syswrite(fd, bytes(text))), 1000);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), text);
}

TEST_F(Console, OneProgramAtATimeTakesTheOutput) {
  for (int i = 0; i < 2; i++) {
    const File fd("#c/kprint", OREAD);
    EXPECT_EQ(refused("#c/kprint", OREAD), Einuse);
    Print("to {}\n", i);
    written("#c/cons", "the reader\n");
    EXPECT_EQ(readsome(fd), fmt::format("to {}\nthe reader\n", i));
  }
  EXPECT_EQ(shown, "");
  written("#c/cons", "to the screen\n");
  EXPECT_EQ(shown, "to the screen\n");
  EXPECT_TRUE(get("#c/kmesg").ends_with("the reader\nto the screen\n"));
}

TEST_F(Console, SmallFilesReadAsTextsAndNumbers) {
  Parentpid = [](Proc& p) { return p.Pid + 1; };
  up->Pid = 7;
  EXPECT_EQ(get("#c/pid"), "          7 ");
  EXPECT_EQ(get("#c/ppid"), "          8 ");
  EXPECT_EQ(get("#c/osversion"), "2000");
  EXPECT_EQ(get("#c/null"), "");
  EXPECT_EQ(get("#c/drivers").substr(0, 17), "#/ root\n#c cons\n#");
  EXPECT_EQ(get("#c/sysstat").size(), 121 * std::thread::hardware_concurrency());

  const File random("#c/random", OREAD), zero("#c/zero", OREAD);
  EXPECT_NE(readsome(random, 32), readsome(random, 32));
  EXPECT_EQ(readsome(zero, 32), std::string(32, 0));
}

TEST_F(Console, ClocksAgreeWithTheHosts) {
  auto host = [] {
    return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch())
        .count();
  };
  std::string text = get("#c/time");
  ASSERT_EQ(text.size(), 78u);
  EXPECT_NEAR(std::stod(text), host(), 2);
  EXPECT_EQ(text.substr(73), "1000 ");

  const File fd("#c/bintime", OREAD);
  std::string record = readsome(fd, 20);
  ASSERT_EQ(record.size(), 16u);
  double nanoseconds = 0;
  for (uint8_t b : record.substr(0, 8)) nanoseconds = nanoseconds * 256 + b;
  EXPECT_NEAR(nanoseconds / 1e9, host(), 1);
  EXPECT_EQ(readsome(fd, 100).size(), 32u);
}

TEST_F(Console, WritesAreCheckedAndKept) {
  struct {
    std::string_view file, text;
    int64_t offset;
    std::string_view result, now;
  } cases[] = {
      {"#c/sysname", "night\n", 0, "6", "night"},
      {"#c/sysname", "day", 1, Ebadarg, "night"},
      {"#c/sysname", {}, 0, Ebadarg, "night"},
      {"#c/hostowner", "a name of more than 27 bytes", 0, Enamelong, "eve"},
      {"#c/hostowner", {"adam\0x", 6}, 0, "6", "adam"},
      {"#c/user", "eve", 0, Eperm, "adam"},
      {"#c/user", "none", 1, Eperm, "adam"},
      {"#c/user", "none\n", 0, "5", "none"},
      {"#c/hostowner", "none", 0, "permission denied: '#c/hostowner'", "adam"},
      {"#c/null", "gone", 0, "4", ""},
      {"#c/termctl", "title x", 0, "no screen", ""},
  };
  for (const auto& c : cases) {
    // As nobody in particular a process cannot open the owner's files for writing.
    std::string result = up->User == "none" && c.file == "#c/hostowner"
                             ? failed(Sysopen(c.file, OWRITE))
                             : written(c.file, c.text, c.offset);
    EXPECT_EQ(result, c.result) << c.file << ' ' << c.text;
    EXPECT_EQ(get(c.file), c.now) << c.file << ' ' << c.text;
  }
  up->User = get("#c/hostowner");
  EXPECT_EQ(written("#c/hostowner", "eve"), "3");
  EXPECT_EQ(written("#c/sysname", std::string(256, 'x')), Ebadarg);
  EXPECT_EQ(written("#c/reboot", "reboot"), Egreg);
  EXPECT_EQ(written("#c/reboot", "halt"), "unknown control message \"halt\"");
  EXPECT_THROW(written("#c/reboot", "panic"), base::Panicked);
}

// Every file shows the owner's name.
TEST_F(Console, TheOwnerChangesWhileOthersLook) {
  std::atomic<bool> over = false;
  {
    Process reader([&] {
      while (!over) EXPECT_EQ(list("#c").substr(0, 12), "bintime cons");
    });
    for (int i = 0; i < 100; i++)
      written("#c/hostowner", i % 2 ? "eve" : "a.much.longer.owner's.name");
    over = true;
  }
  EXPECT_EQ(get("#c/hostowner"), "eve");
}

TEST_F(Console, TheClipboardIsSetWhenAWriterCloses) {
  clipboard = "old";
  const File in("#c/snarf", OREAD);
  EXPECT_EQ(readsome(in, 2), "ol");
  File out("#c/snarf", OWRITE | OTRUNC);
  ok(Syswrite(out, bytes("new")));
  ok(Syspwrite(out, bytes("s"), 3));
  ok(Syspwrite(out, bytes("behind a gap"), 10));
  const int64_t size = 2 << 20;
  EXPECT_EQ(ok(Syspwrite(out, bytes("x"), size - 2)), 1);
  EXPECT_EQ(failed(Syspwrite(out, bytes("x"), size - 1)), Etoobig);
  EXPECT_EQ(failed(Syspwrite(out, bytes("x"), INT64_MAX)), Etoobig);
  EXPECT_EQ(clipboard, "old");
  out = File();
  EXPECT_EQ(clipboard, "news");
  EXPECT_EQ(readsome(in), "d");  // as it was when the reader began
  EXPECT_EQ(readsome(in, 9, 0), "news");

  EXPECT_EQ(refused("#c/snarf", ORDWR), Eperm);
  EXPECT_EQ(refused("#c/snarf", ORDWR | OTRUNC), Eperm);
  Screenputs = nullptr;
  EXPECT_EQ(refused("#c/snarf", OREAD), Egreg);
}

}  // namespace
}  // namespace kern
