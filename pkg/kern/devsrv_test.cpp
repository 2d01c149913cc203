#include "pkg/kern/files_test.h"

namespace kern {
namespace {

using namespace std::string_literals;

class Services : public KernTest {
 protected:
  Services() { ok(Syspipe(fd)); }
  ~Services() override {
    for (const char* name : {"a", "b", "c"}) Sysremove(fmt::format("#s/{}", name));
  }
  int64_t fd[2];
};

std::string post(std::string_view name, std::string_view text) {
  std::string error = Syswrite(File(ok(Syscreate(name, OWRITE, 0666))), bytes(text)).Error.text();
  if (!error.empty()) ok(Sysremove(name));
  return error;
}

TEST_F(Services, GiveOutThePostedChannel) {
  int64_t entry = ok(Syscreate("#s/a", OWRITE, 0666));
  EXPECT_EQ(failed(Sysopen("#s/a", ORDWR)), "device shut down: '#s/a'");
  ok(Syswrite(entry, bytes("0\n")));
  EXPECT_EQ(failed(Syswrite(entry, bytes("1"))), Ebadusefd);
  // The channel stays when the process gives up its own descriptor.
  ok(Sysclose(fd[0]));
  int64_t other = ok(Sysopen("#s/a", OREAD));
  ok(Syswrite(other, bytes("hello")));
  EXPECT_EQ(readsome(fd[1]), "hello");
}

TEST_F(Services, TakeANumberInAnyBase) {
  int64_t ro = ok(Sysopen("/", OREAD));  // descriptor 2
  ASSERT_EQ(ro, 2);
  for (auto text : {"2"s, " 2 \n"s, "0x2"s, "02"s, "0o2"s, "0b10"s, "2\n\0\0"s}) {
    EXPECT_EQ(post("#s/a", text), "") << text;
    ok(Sysremove("#s/a"));
  }
  for (auto text : {"", "x", "-1", "2 2", "0x", "99", "2147483648", "99999999999"}) {
    EXPECT_EQ(post("#s/a", text), Ebadfd) << text;
  }
  EXPECT_EQ(post("#s/a", std::string(32, '2')), Etoobig);
}

TEST_F(Services, KeepWhatTheyWereMadeFor) {
  ok(Sysopen("/", OREAD));
  ASSERT_EQ(post("#s/a", "2"), "");
  ASSERT_EQ(post("#s/b", "0"), "");
  EXPECT_EQ(list("#s"), "b a");
  struct {
    const char* what;
    Sysint result;
    std::string_view error;
  } cases[] = {
      {"writing", Sysopen("#s/a", OWRITE), "permission denied: '#s/a'"},
      {"emptying", Sysopen("#s/a", OREAD | OTRUNC), "file already exists: '#s/a'"},
      {"removing", Sysopen("#s/a", OREAD | ORCLOSE), "permission denied: '#s/a'"},
      {"writing the directory", Sysopen("#s", OWRITE), "file is a directory"},
      {"making it again", Syscreate("#s/a", OWRITE | OEXCL, 0666), "file already exists: '#s/a'"},
      {"making one to read", Syscreate("#s/c", OREAD, 0666), "permission denied: '#s/c'"},
      {"a long name", Syscreate("#s/" + std::string(128, 'n'), OWRITE, 0666), Enamelong},
  };
  for (const auto& t : cases) {
    EXPECT_EQ(t.result.Error.text().substr(0, t.error.size()), t.error) << t.what;
  }
}

TEST_F(Services, BelongToWhoMadeThem) {
  ASSERT_EQ(post("#s/a", "0"), "");
  ASSERT_EQ(post("#s/b", "0"), "");
  auto wstat = [](Dir d) {
    d.Mode = d.Mode ? d.Mode : UINT32_MAX;
    return Syswstat("#s/a", packed(d)).Error.text();
  };
  EXPECT_EQ(wstat({.Name = "b"}), Eexist);
  EXPECT_EQ(wstat({.Name = std::string(70, 'x') + "/"}), "bad character in file name");
  EXPECT_EQ(wstat({.Mode = 0600, .Name = "c"}), "");
  EXPECT_EQ(list("#s"), "b c");

  std::string user = std::exchange(up->User, "glenda");
  EXPECT_EQ(failed(Sysopen("#s/c", ORDWR)), "permission denied: '#s/c'");
  EXPECT_EQ(failed(Sysremove("#s/c")), Eperm);
  srvrenameuser(user, "glenda");
  ok(Sysremove("#s/c"));
  up->User = user;
  srvrenameuser("glenda", user);
}

TEST_F(Services, MayEndWithTheirMaker) {
  int64_t entry = ok(Syscreate("#s/a", OWRITE | ORCLOSE, 0666));
  ok(Syswrite(entry, bytes("0")));
  ok(Sysclose(fd[0]));
  ok(Sysclose(entry));
  EXPECT_EQ(list("#s"), "");
  EXPECT_EQ(readsome(fd[1]), "");  // nobody holds the other end
}

}  // namespace
}  // namespace kern
