#include <filesystem>

#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"

namespace kern {

class Programs : public KernTest {
 protected:
  Programs() { cmdallowed = true; }
  ~Programs() override { cmdallowed = false; }
};

// A conversation with its files open.
struct Talk {
  Talk() : ctl(ok(Sysopen("#C/cmd/clone", ORDWR))), dir("#C/cmd/" + readsome(ctl) + "/") {}
  ~Talk() {
    if (ctl >= 0) ok(Sysclose(ctl));
  }
  int64_t open(std::string_view file, int mode) {
    return ok(Sysopen(dir + std::string(file), mode));
  }
  Sysint control(std::string_view message) { return Syswrite(ctl, bytes(message)); }

  int64_t ctl;
  std::string dir;
};

static std::string all(int64_t fd) {
  std::string text;
  for (std::string more; !(more = readsome(fd)).empty();) text += more;
  return text;
}

// How a program ended, without its number.
static std::string ending(int64_t wait) {
  std::string text = readsome(wait);
  return text.substr(text.find(' ') + 1);
}

TEST_F(Programs, AreRefusedUnlessAllowed) {
  cmdallowed = false;
  EXPECT_EQ(failed(Sysopen("#C", OREAD)),
            "local programs disabled; start pellago with --allow-local-programs");
}

TEST_F(Programs, HaveStreamsAndAnEnd) {
  auto descriptors = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  auto run = [] {
    Talk t;
    int64_t in = t.open("data", OWRITE), out = t.open("data", OREAD);
    int64_t err = t.open("stderr", OREAD), wait = t.open("wait", OREAD);
    ok(t.control("exec sh -c 'cat; echo e >&2; exit 3'"));
    std::string much(200000, 'x');  // more than a pipe holds
    {
      Process writer([&] {
        EXPECT_EQ(ok(Syswrite(in, bytes(much))), std::ssize(much));
        ok(Sysclose(in));
      });
      EXPECT_EQ(all(out), much);
    }
    EXPECT_EQ(all(err), "e\n");
    EXPECT_EQ(ending(wait), "0 0 0 'exit: 3'");
    for (int64_t fd : {out, err, wait}) ok(Sysclose(fd));
  };
  run();
  auto before = descriptors();
  for (int i = 0; i < 100; i++) run();
  for (int ms = 0; ms < 2000 && descriptors() != before; ms++)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_EQ(descriptors(), before);
}

TEST_F(Programs, StartInADirectoryAndDieOfABrokenPipe) {
  Talk t;
  EXPECT_EQ(get(t.dir + "status"), "cmd/" + readsome(t.ctl, 10, 0) + " 1 Closed . ''\n");
  EXPECT_EQ(failed(t.control("dir")), "wrong #args in control message \"dir\"");
  ok(t.control("nice 5"));
  ok(t.control("dir /usr/bin"));
  int64_t out = t.open("data", OREAD), wait = t.open("wait", OREAD);
  EXPECT_EQ(readsome(out), "");  // before the start
  ok(t.control("exec sh -c 'pwd; kill -PIPE $$'"));
  EXPECT_EQ(all(out), "/usr/bin\n");
  EXPECT_EQ(ending(wait), "0 0 0 'exit: 141'");
  EXPECT_EQ(failed(t.control("exec true")), Einuse);
  EXPECT_EQ(failed(t.control("kill")), "not started");
  for (int64_t fd : {out, wait}) ok(Sysclose(fd));
}

TEST_F(Programs, ThatCannotStartSayWhy) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"exec /no/such/program", "no such file or directory"},
      {"exec", "read or write too small"},
  };
  for (auto [message, error] : cases) {
    SCOPED_TRACE(message);
    Talk t;
    EXPECT_EQ(failed(t.control(message)), error);
    EXPECT_EQ(failed(t.control("exec true")), Einuse);
    int64_t in = t.open("data", OWRITE);
    EXPECT_EQ(failed(Syswrite(in, bytes("x"))), Ehungup);
    ok(Sysclose(in));
  }
}

TEST_F(Programs, AreKilledByMessageAndByClosing) {
  Talk t;
  int64_t wait = t.open("wait", OREAD);
  ok(t.control("exec sleep 1000"));
  ok(t.control("kill"));
  EXPECT_EQ(ending(wait), "0 0 0 'exit: 137'");
  ok(Sysclose(wait));

  Talk u;
  wait = u.open("wait", OREAD);
  ok(u.control("killonclose"));
  ok(u.control("exec sleep 1000"));
  ok(Sysclose(std::exchange(u.ctl, -1)));
  EXPECT_EQ(ending(wait), "0 0 0 'exit: 137'");
  ok(Sysclose(wait));

  std::string dir;
  {
    Talk v;
    dir = v.dir;
    ok(v.control("exec sleep 1000"));
  }
  // The last close has killed it, and then its conversation is free again.
  for (int ms = 0; ms < 2000 && !get(dir + "status").ends_with(" 0 Closed . ''\n"); ms++)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_TRUE(get(dir + "status").ends_with(" 0 Closed . ''\n"));
}

TEST_F(Programs, BelongToWhoHasThem) {
  Talk t;
  std::vector<std::string> files;
  int64_t fd = ok(Sysopen(t.dir, OREAD));
  EXPECT_EQ(names(entries(fd)), "data stderr ctl status wait");
  ok(Sysclose(fd));
  EXPECT_TRUE(list("#C/cmd").ends_with(" clone"));

  std::string owner = std::exchange(up->User, "glenda");
  EXPECT_EQ(failed(Sysopen(t.dir + "ctl", ORDWR)), "permission denied: '" + t.dir + "ctl'");
  up->User = owner;
  EXPECT_EQ(failed(Sysopen(t.dir + "stderr", OWRITE)), "permission denied: '" + t.dir + "stderr'");
  EXPECT_EQ(failed(Sysopen(t.dir + "status", OWRITE)), "permission denied: '" + t.dir + "status'");
}

TEST_F(Programs, HaveAThousandConversations) {
  std::vector<ChanRef> all;
  std::string error = errorof([&] {
    for (;;) all.push_back(Namec("#C/cmd/clone", Aopen, ORDWR));
  });
  EXPECT_EQ(error, "no free devices: '#C/cmd/clone'");
  EXPECT_EQ(all.size(), 1000u);
}

}  // namespace kern
