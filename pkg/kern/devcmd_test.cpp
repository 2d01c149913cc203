#include <filesystem>

#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"

namespace kern {

class Programs : public KernTest {
 protected:
  Programs() { cmdallowed = true; }
  ~Programs() override { cmdallowed = false; }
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
    Conversation t("#C/cmd/");
    File in = t.open("data", OWRITE);
    const File out = t.open("data", OREAD), err = t.open("stderr", OREAD),
               wait = t.open("wait", OREAD);
    t.say("exec sh -c 'cat; echo e >&2; exit 3'");
    std::string much(200000, 'x');  // more than a pipe holds
    {
      Process writer([&] {
        EXPECT_EQ(ok(Syswrite(in, bytes(much))), std::ssize(much));
        in = File();
      });
      EXPECT_EQ(all(out), much);
    }
    EXPECT_EQ(all(err), "e\n");
    EXPECT_EQ(ending(wait), "0 0 0 'exit: 3'");
  };
  run();
  auto before = descriptors();  // a few more where the first run is still being closed
  for (int i = 0; i < 100; i++) run();
  for (int ms = 0; ms < 2000 && descriptors() > before; ms++)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_LE(descriptors(), before);
}

TEST_F(Programs, StartInADirectoryAndDieOfABrokenPipe) {
  Conversation t("#C/cmd/");
  EXPECT_EQ(t.text("status"), "cmd/" + readsome(t.ctl, 10, 0) + " 1 Closed . ''\n");
  EXPECT_EQ(t.refuses("dir"), "wrong #args in control message \"dir\"");
  t.say("nice 5");
  t.say("dir /usr/bin");
  const File out = t.open("data", OREAD), wait = t.open("wait", OREAD);
  EXPECT_EQ(readsome(out), "");  // before the start
  t.say("exec sh -c 'pwd; kill -PIPE $$'");
  EXPECT_EQ(all(out), "/usr/bin\n");
  EXPECT_EQ(ending(wait), "0 0 0 'exit: 141'");
  EXPECT_EQ(t.refuses("exec true"), Einuse);
  EXPECT_EQ(t.refuses("kill"), "not started");
}

TEST_F(Programs, ThatCannotStartSayWhy) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"exec /no/such/program", "no such file or directory"},
      {"exec", "read or write too small"},
  };
  for (auto [message, error] : cases) {
    SCOPED_TRACE(message);
    Conversation t("#C/cmd/");
    EXPECT_EQ(t.refuses(message), error);
    EXPECT_EQ(t.refuses("exec true"), Einuse);
    EXPECT_EQ(failed(Syswrite(t.open("data", OWRITE), bytes("x"))), Ehungup);
  }
}

TEST_F(Programs, AreKilledByMessageAndByClosing) {
  Conversation t("#C/cmd/");
  File wait = t.open("wait", OREAD);
  t.say("exec sleep 1000");
  t.say("kill");
  EXPECT_EQ(ending(wait), "0 0 0 'exit: 137'");

  Conversation u("#C/cmd/");
  wait = u.open("wait", OREAD);
  u.say("killonclose");
  u.say("exec sleep 1000");
  u.ctl = File();
  EXPECT_EQ(ending(wait), "0 0 0 'exit: 137'");

  std::string dir;
  {
    Conversation v("#C/cmd/");
    dir = v.dir;
    v.say("exec sleep 1000");
  }
  // The last close has killed it, and then its conversation is free again.
  for (int ms = 0; ms < 2000 && !get(dir + "status").ends_with(" 0 Closed . ''\n"); ms++)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_TRUE(get(dir + "status").ends_with(" 0 Closed . ''\n"));
}

TEST_F(Programs, BelongToWhoHasThem) {
  Conversation t("#C/cmd/");
  EXPECT_EQ(list(t.dir), "data stderr ctl status wait");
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
