// Files, directories and name spaces through system calls, on the built-in devices
// and on a tree in which any device call can be made to fail.

#include "pkg/kern/files_test.h"
#include "pkg/kern/tree_test.h"

namespace kern::tree {
namespace {

class Files : public TreeTest {
 protected:
  Files() {
    up->Egrp = Newegrp();
    ok(Sysbind("#T", "/n", MREPL));
    ok(Sysbind("#e", "/env", MREPL | MCREATE));
  }
};

Dir statof(std::string_view name) {
  std::vector<uint8_t> buf(1000);
  Dir d;
  fcall::ConvM2D(Bytes(buf).first(size_t(ok(Sysstat(name, buf)))), d);
  return d;
}

TEST_F(Files, OffsetsFollowWhatWasMoved) {
  put("/env/x", "0123456789");
  int64_t fd = ok(Sysopen("/env/x", ORDWR));
  EXPECT_EQ(readsome(fd, 4), "0123");
  EXPECT_EQ(readsome(fd, 4, 8), "89");
  EXPECT_EQ(readsome(fd, 4), "4567");
  ok(Syswrite(fd, bytes("ab")));
  ok(Syspwrite(fd, bytes("c"), 0));
  EXPECT_EQ(readsome(fd), "");
  EXPECT_EQ(get("/env/x"), "c1234567ab");
  EXPECT_EQ(failed(Syspread(fd, {}, -2)), Enegoff);
  EXPECT_EQ(failed(Syspwrite(fd, bytes("c"), -2)), Enegoff);

  struct {
    int64_t offset, whence, result;
    std::string_view error;
  } seeks[] = {
      {3, 0, 3, ""},
      {4, 1, 7, ""},
      {-7, 1, 0, ""},
      {-3, 2, 7, ""},
      {-11, 2, 7, Enegoff},
      {-8, 1, 7, Enegoff},
      {-1, 0, 7, Enegoff},
      {0, 3, 7, Ebadarg},
      {INT64_MAX, 1, 7, Enegoff},
      {INT64_MAX, 0, INT64_MAX, ""},
  };
  for (const auto& t : seeks) {
    EXPECT_EQ(Sysseek(fd, t.offset, t.whence).Error.text(), t.error) << t.offset;
    EXPECT_EQ(ok(Sysseek(fd, 0, 1)), t.result) << t.offset;
  }
}

// What a device did not write is not counted, whether it took a part or failed.
TEST_F(Files, WritesClaimOnlyWhatWasWritten) {
  int64_t fd = ok(Sysopen("/n/x", OWRITE));
  EXPECT_EQ(ok(Syswrite(fd, std::vector<uint8_t>(kMostwrite + 50))), int64_t(kMostwrite));
  EXPECT_EQ(ok(Sysseek(fd, 0, 1)), int64_t(kMostwrite));
  failat = 1;
  EXPECT_EQ(failed(Syswrite(fd, bytes("x"))), "injected");
  EXPECT_EQ(ok(Sysseek(fd, 0, 1)), int64_t(kMostwrite));
  EXPECT_EQ(failed(Syswrite(ok(Sysopen("/n", OREAD)), bytes("x"))), Ebadusefd);
}

TEST_F(Files, ModesAndFlagsAreChecked) {
  EXPECT_EQ(failed(Sysopen("/n/x", 4)), Ebadarg);
  EXPECT_EQ(failed(Sysopen("/n/x", 128)), Ebadarg);
  EXPECT_EQ(failed(Sysopen("/n/x", OEXCL)), Ebadarg);
  ok(Sysopen("/n/x", OREAD | OTRUNC | OCEXEC | ORCLOSE));
  EXPECT_EQ(failed(Syscreate("/n/x", OWRITE | OEXCL, 0666)), "file already exists: '/n/x'");
  EXPECT_EQ(failed(Sysbind("/n", "/mnt", MORDER)), Ebadarg);
  EXPECT_EQ(failed(Sysbind("/n", "/mnt", 8)), Ebadarg);
  EXPECT_EQ(failed(Sysmount(0, -1, "/mnt", MORDER, "")), Ebadarg);
}

TEST_F(Files, EntriesGoByTheNameTheyWereReachedBy) {
  ok(Sysbind("/n/a/f", "/n/x", MREPL));
  EXPECT_EQ(statof("/n/x").Name, "x");
  EXPECT_EQ(statof("/n/x").Qid, statof("/n/a/f").Qid);
  EXPECT_EQ(statof("/").Name, "");
  uint8_t small[2];
  EXPECT_EQ(ok(Sysstat("/n/x", small)), 2);
  EXPECT_EQ(size_t(fcall::GBIT16(small)) + 2, packed(statof("/n/x")).size());
  EXPECT_EQ(ok(Sysfd2path(ok(Sysopen("/n/a/../x", OREAD)))), "/n/x");
}

TEST_F(Files, MountPointsStay) {
  ok(Sysbind("/n/a", "/n/D", MREPL));
  EXPECT_EQ(failed(Sysremove("/n/D")), "is a mount point");
  Dir rename = statof("/n/x");
  EXPECT_EQ(failed(Syswstat("/n/D", packed(rename))), "is a mount point: '/n/D'");
  rename.Name = "a/b";
  EXPECT_EQ(failed(Syswstat("/n/x", packed(rename))), "bad character in file name: a/b");
  std::vector<uint8_t> longer = packed(rename);
  longer.push_back(0);
  EXPECT_EQ(failed(Syswstat("/n/x", longer)), "malformed stat buffer");
  ok(Sysunmount("", "/n/D"));
  EXPECT_EQ(failed(Sysunmount("", "/n/D")), "not mounted");
  EXPECT_EQ(list("/n/D"), "f h");
}

TEST_F(Files, UnionsListTheirMembersInOrder) {
  ok(Sysbind("/n/A", "/n/D", MBEFORE));
  ok(Sysbind("/n/B", "/n/D", MAFTER));
  int64_t fd = ok(Sysopen("/n/D", OREAD));
  EXPECT_EQ(names(entries(fd)), "f f h f g");
  EXPECT_EQ(names(entries(fd, 70)), "");
  ok(Sysseek(fd, 0, 0));
  EXPECT_EQ(names(entries(fd, 70)), "f f h f g");

  // A member that cannot be opened is left out, but no entry is for a small buffer.
  ok(Sysseek(fd, 0, 0));
  failat = 2;  // after the first member's clone
  EXPECT_EQ(names(entries(fd)), "f h f g");
  std::string error;
  ok(Sysseek(fd, 0, 0));
  EXPECT_EQ(names(entries(fd, 50, &error)), "");
  EXPECT_EQ(error, Eshort);
  EXPECT_EQ(names(entries(fd)), "f f h f g");

  ok(Sysunmount("/n/A", "/n/D"));
  EXPECT_EQ(list("/n/D"), "f h f g");
}

TEST_F(Files, DirectoriesAreReadFromTheStartOrOn) {
  int64_t fd = ok(Sysopen("/n", OREAD));
  std::string first = readsome(fd, 70);
  EXPECT_EQ(readsome(fd, 70, 0), first);
  EXPECT_NE(readsome(fd, 70, std::ssize(first)), first);
  uint8_t buf[70];
  EXPECT_EQ(failed(Syspread(fd, buf, 1)), Edirseek);
  EXPECT_EQ(failed(Sysseek(fd, 1, 0)), Eisdir);
  EXPECT_EQ(failed(Sysseek(fd, 0, 1)), Eisdir);
  ok(Sysseek(fd, 0, 0));
  EXPECT_EQ(readsome(fd, 70), first);
}

// A mount point shows what is mounted there, whose entry may be longer than the
// covered one. Whatever the size of the buffer, each entry comes once; those too
// long for it are left for a larger one, and the listing ends with an error.
TEST_F(Files, MountPointsAreListedThroughAnyBuffer) {
  const std::string user(60, 'u');
  up->User = user;
  ok(Syscreate("#s/long", OWRITE, 0666));
  for (auto name : {"m1", "m2", "zz1", "zz2", "zz3"}) add(name);
  ok(Sysbind("#s/long", "/n/m1", MREPL));
  ok(Sysbind("#s/long", "/n/m2", MREPL));
  ok(Sysbind("/n/A", "/n/D", MREPL));
  ok(Sysbind("/n/A", "/n/B", MBEFORE));

  int64_t fd = ok(Sysopen("/n", OREAD));
  std::vector<Dir> want = entries(fd);
  EXPECT_EQ(names(want), "a x A B D m1 m2 zz1 zz2 zz3");
  for (const Dir& d : want) {
    if (d.Name[0] == 'm') {
      EXPECT_EQ(d.Uid, user);
    }
    if (d.Name == "D") {
      EXPECT_EQ(d.Qid, statof("#T/A").Qid);
    }
    if (d.Name == "B") {
      EXPECT_EQ(d.Qid, statof("#T/B").Qid);
    }
  }

  size_t longest = packed(want[5]).size();
  for (size_t size = 62; size < 700; ++size) {
    std::string error;
    ok(Sysseek(fd, 0, 0));
    std::string got = names(entries(fd, size, &error));
    EXPECT_EQ(got, size < longest ? "a x A B D zz1 zz2 zz3" : names(want)) << size;
    EXPECT_EQ(error, size < longest ? Eshort : "") << size;
    if (size < longest) {
      EXPECT_EQ(names(entries(fd)), "m1 m2");
    }
  }
  ok(Sysremove("#s/long"));
}

// Everything above, with each device call failing in turn: the fixture finds any
// channel that is left over.
TEST_F(Files, FailuresLeaveNothingBehind) {
  int failures = 0;
  for (int n = 1;; ++n) {
    int64_t before = livechans;
    failat = n;
    int64_t fd = Sysopen("/n/a/f", ORDWR).Value;
    uint8_t buf[300];
    Sysread(fd, buf);
    Syswrite(fd, buf);
    Sysfstat(fd, buf);
    Sysclose(fd);
    Sysclose(Syscreate("/n/a/new", OWRITE, 0666).Value);
    Sysstat("/n/a/b", buf);
    Syswstat("/n/a/f", packed({.Name = "g"}));
    Sysremove("/n/a/f");
    Sysbind("/n/A", "/n/D", MBEFORE);
    fd = Sysopen("/n/D", OREAD).Value;
    while (Sysread(fd, buf).Value > 0) {
    }
    Sysclose(fd);
    Syschdir("/n/a");
    bool reached = failat == 0;
    failat = 0;
    Syschdir("/");
    Sysunmount("", "/n/D");
    ASSERT_EQ(livechans, before) << n;
    if (!reached) break;
    ++failures;
  }
  EXPECT_GT(failures, 30);
}

TEST_F(Files, ManyProcessesShareADirectoryAndANameSpace) {
  int64_t fd = ok(Sysopen("/n", OREAD));
  std::vector<std::unique_ptr<Process>> all;
  for (int i = 0; i < 4; ++i) {
    all.push_back(std::make_unique<Process>([&, i] {
      uint8_t buf[200];
      for (int n = 0; n < 300; ++n) {
        Sysbind("/n/A", "/n/D", i % 2 ? MBEFORE : MAFTER);
        Syspread(fd, buf, n % 3 ? -1 : 0);
        Sysseek(fd, 0, 0);
        Sysstat("/n/D/f", buf);
        put(fmt::format("/env/{}", i), "value");
        EXPECT_EQ(get(fmt::format("/env/{}", i)), "value");
        if (n % 10 == 0) Sysunmount("", "/n/D");
      }
    }));
  }
}

}  // namespace
}  // namespace kern::tree
