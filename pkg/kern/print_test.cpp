#include "pkg/kern/print.h"

#include "pkg/kern/kern_test.h"

namespace kern {
namespace {

class Printing : public KernTest {};

TEST(Kstrcpy, CutsWholeCharacters) {
  struct {
    std::string_view text;
    int n;
    std::string_view copy;
  } cases[] = {
      {"abc", 4, "abc"},         {"abcd", 4, "..."},
      {"abcdef", 3, "ab"},       {"x", 0, ""},
      {"abcdefgh", 8, "abc..."}, {"abüüüü", 8, "ab..."},
      {"abcüüü", 8, "abc..."},   {std::string_view("ab\0cd", 5), 9, "ab"},
  };
  for (auto& c : cases) EXPECT_EQ(Kstrcpy(c.text, c.n), c.copy) << c.text << ' ' << c.n;
}

TEST_F(Printing, ErrorsAreCutAndKept) {
  std::string text(200, 'e');
  std::string cut = std::string(123, 'e') + "...";
  EXPECT_EQ(errorof([&] { Error(text); }), cut);
  EXPECT_EQ(up->Errstr, cut);
  EXPECT_FALSE(Quietly([] { Error("the clean-up failed"); }));
  EXPECT_EQ(errorof([] { Nexterror(); }), cut);
}

TEST_F(Printing, KeepsTheLatestOutput) {
  EXPECT_EQ(Print("{}", std::string(300, 'a')), 255);
  EXPECT_TRUE(kmesg().ends_with(std::string(255, 'a')));
  std::string all;
  for (int i = 0; i < 2000; i++) {
    std::string line = fmt::format("line {}\n", i);
    Consputs(line);
    all += line;
  }
  EXPECT_EQ(kmesg(), all.substr(all.size() - 16384));
  Consputs(all + all);
  EXPECT_EQ(kmesg(), all.substr(all.size() - 16384));
}

TEST_F(Printing, AReaderGetsTheOutputUntilItCloses) {
  auto q = Qopen(8192, Qcoalesce);
  Qnoblock(*q, true);
  Kprintoq = q.get();
  testing::internal::CaptureStdout();
  for (int i = 0; i < 100; i++) Print("{:0255}", i);  // more than the queue takes
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
  std::vector<uint8_t> buf(20000);
  int64_t got = Qread(*q, buf);
  EXPECT_GE(got, 20 * 255);
  EXPECT_LT(got, 8192);
  EXPECT_EQ(std::string(buf.begin(), buf.begin() + 255), std::string(255, '0'));

  Qhangup(*q);
  testing::internal::CaptureStdout();
  Print("to the host\n");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "to the host\n");
  Kprintoq = nullptr;
}

TEST_F(Printing, MessagesOfAProcessGoToItsErrorDescriptor) {
  EXPECT_EQ(Pprint("nobody hears it"), 0);
  int64_t fd[2];
  ASSERT_FALSE(Syspipe(fd).Error);
  ASSERT_FALSE(Sysdup(fd[1], 2).Error);
  up->Text = "teller";
  std::string line = fmt::format("teller {}: 7 times", up->Pid);
  EXPECT_EQ(Pprint("{} times", 7), int(line.size()));
  std::vector<uint8_t> buf(1000);
  ASSERT_EQ(Sysread(fd[0], buf).Value, int64_t(line.size()));
  EXPECT_EQ(std::string(buf.begin(), buf.begin() + line.size()), line);
  Sysclose(fd[0]);
  EXPECT_EQ(Pprint("nobody reads it"), 0);
}

// No handler of kernel errors or exceptions may meet a panic.
TEST_F(Printing, PanicPassesHandlersAndPrintsOnce) {
  testing::internal::CaptureStderr();
  for (int i = 0; i < 2; i++) {
    try {
      errorof([] { Panic("out of {}", "luck"); });
      FAIL();
    } catch (const std::exception&) {
      FAIL();
    } catch (const base::Panicked& panic) {
      EXPECT_EQ(panic.text, "kern: panic: out of luck");
    }
  }
  EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with("panic: out of luck\n"));
  std::string log = kmesg();
  EXPECT_EQ(log.find("panic: out of luck\n"), log.rfind("panic: out of luck\n"));
  EXPECT_NE(log.find("panic: out of luck\n"), log.npos);
}

}  // namespace
}  // namespace kern
