// A folder of its own for each test, changed from both sides: by the guest's calls
// and by the host's programs.

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/tree_test.h"

namespace kern {

namespace fs = std::filesystem;

class Hostfiles : public KernTest {
 protected:
  Hostfiles() : top_(maketop()), share_(top_ / "share") {
    umask(022);  // the user may have another
    fs::create_directory(share_);
    fs::create_directory(top_ / "outside");
    host("echo secret > ../outside/file");
    name_ = *Fsshare(share_.string());
    tree::bind(name_, "/mnt", MREPL | MCREATE);
  }
  ~Hostfiles() override { fs::remove_all(top_); }

  // What a command of the host prints, run in the shared folder.
  std::string host(const std::string& command) {
    FILE* p = popen(("cd " + share_.string() + " && (" + command + ") 2>&1").c_str(), "r");
    std::string out;
    for (int c; (c = fgetc(p)) != EOF;) out += char(c);
    EXPECT_EQ(pclose(p), 0) << command << ": " << out;
    return out.substr(0, out.find_last_not_of('\n') + 1);
  }

  fs::path top_, share_;
  std::string name_;  // of the device that serves share_

 private:
  static fs::path maketop() {
    std::string name = (fs::temp_directory_path() / "morvane.XXXXXX").string();
    return mkdtemp(name.data());
  }
};

static Dir statof(std::string_view name) {
  uint8_t buf[1000];
  Dir d;
  int64_t n = ok(Sysstat(name, buf));
  fcall::ConvM2D(Bytes(buf).first(size_t(n)), d);
  return d;
}

// An entry that changes nothing.
static Dir nochange() {
  return {.Type = 0xFFFF,
          .Dev = ~0u,
          .Qid = {~0ull, ~0u, 0xFF},
          .Mode = ~0u,
          .Atime = ~0u,
          .Mtime = ~0u,
          .Length = -1};
}
static Sysint change(std::string_view name, const Dir& d) { return Syswstat(name, packed(d)); }

TEST_F(Hostfiles, AreCopiedByteForByteBothWays) {
  host("head -c 3000001 /dev/urandom > random");
  int64_t in = ok(Sysopen("/mnt/random", OREAD)), out = ok(Syscreate("/mnt/copy", OWRITE, 0666));
  for (size_t size = 1;; size = size * 3 % 70001) {
    std::string some = readsome(in, size);
    if (some.empty()) break;
    EXPECT_EQ(ok(Syswrite(out, bytes(some))), std::ssize(some));
  }
  ok(Sysclose(in));
  ok(Sysclose(out));
  host("cmp random copy");

  int64_t both = ok(Sysopen("/mnt/copy", ORDWR));
  EXPECT_EQ(ok(Syspwrite(both, bytes("here"), 3000005)), 4);
  EXPECT_EQ(readsome(both, 10, 3000001), std::string(4, 0) + "here");
  ok(Sysclose(both));
  EXPECT_EQ(host("stat -c %s copy"), "3000009");
}

TEST_F(Hostfiles, ShowTheHostsNamesTimesAndSizes) {
  host("echo hello > file; touch -d @1234567890 file; mkdir dir; echo > fixed; chmod 444 fixed");
  Dir d = statof("/mnt/file");
  EXPECT_EQ(d.Name, "file");
  EXPECT_EQ(d.Length, 6);
  EXPECT_EQ(d.Mtime, 1234567890u);
  EXPECT_EQ(d.Qid.Vers, 1234567890u);
  EXPECT_EQ(d.Mode, 0777u);
  EXPECT_EQ(d.Uid, Eve);
  EXPECT_EQ(statof("/mnt/dir").Mode, DMDIR | 0777);
  EXPECT_EQ(statof("/mnt/fixed").Mode, 0555u);
}

TEST_F(Hostfiles, AreKnownByTheirPathOnTheHost) {
  host("mkdir 'ä€😀' && touch 'ä€😀/b' \"$(printf 'x\\377')\" \"$(printf 'x\\376')\"");
  uint64_t path = statof("/mnt/ä€😀/b").Qid.Path;
  std::string digest = host(
      "printf %s \"$PWD/ä€😀/b\" | cut -c2- | tr -d '\\n' | sed 's,/,\\\\,g' | "
      "iconv -f UTF-8 -t UTF-16LE | sha1sum | cut -c1-16");
  EXPECT_EQ(fmt::format("{:016x}", __builtin_bswap64(path)), digest);

  EXPECT_EQ(statof("#U" + share_.string() + "/ä€😀/b").Qid.Path, path);
  std::string again = *Fsshare((share_ / "ä€😀").string());
  EXPECT_EQ(statof(again + "/b").Qid.Path, path);
  EXPECT_EQ(statof(name_ + "/ä€😀/..").Qid, statof(name_).Qid);  // the top has one identity
  EXPECT_NE(statof("/mnt/x\377").Qid.Path, statof("/mnt/x\376").Qid.Path);
}

TEST_F(Hostfiles, AreListedAsWhatIsBoundOnThem) {
  host("echo one > a; echo another > b");
  ok(Sysbind("/mnt/b", "/mnt/a", MREPL));
  for (const Dir& d : entries("/mnt")) EXPECT_EQ(d.Length, 8) << d.Name;
}

TEST_F(Hostfiles, AreTheSameByWhicheverLink) {
  host(
      "mkdir -p dir/sub; touch dir/sub/file; ln -s dir/sub link; ln -s ../link/file dir/soft; ln "
      "-s .. dir/up");
  Qid file = statof("/mnt/dir/sub/file").Qid;
  for (const char* name : {"/mnt/link/file", "/mnt/dir/soft", "/mnt/dir/up/dir/soft"})
    EXPECT_EQ(statof(name).Qid, file);
  EXPECT_EQ(statof("#U" + share_.string() + "/dir/../link/file").Qid, file);
  EXPECT_EQ(statof("/mnt/dir/up").Qid, statof(name_).Qid);
  for (const Dir& e : entries("/mnt/dir"))
    EXPECT_EQ(e.Qid, statof("/mnt/dir/" + e.Name).Qid) << e.Name;
}

TEST_F(Hostfiles, MovingAboutOnTheHostNeverEnds) {
  host("mkdir dir; echo found > file");
  ok(Syschdir("#U" + share_.string() + "/dir"));
  for (int i = 0; i < 1000; i++) {
    ASSERT_FALSE(Syschdir("..").Error) << i;
    ASSERT_FALSE(Syschdir("dir").Error) << i;
  }
  EXPECT_EQ(get("../file"), "found\n");
  ok(Syschdir("/"));
}

TEST_F(Hostfiles, LinksThatLeadNowhereAreRenamedAndRemoved) {
  host(
      "ln -s ../outside/file out; ln -s none dead; ln -s loop loop; mkdir dir; ln -s /etc dir/etc");
  for (const Dir& e : entries("/mnt")) EXPECT_EQ(e.Qid, statof("/mnt/" + e.Name).Qid) << e.Name;
  for (std::string name : {"/mnt/out", "/mnt/dead", "/mnt/loop", "/mnt/dir/etc"}) {
    EXPECT_EQ(statof(name).Mode, 0u);
    EXPECT_NE(failed(Sysopen(name, OREAD)), "");
    Dir d = nochange();
    d.Name = "new";
    ok(change(name, d));
    ok(Sysremove(name.substr(0, name.rfind('/')) + "/new"));
  }
  EXPECT_EQ(host("find . -mindepth 1; cat ../outside/file"), "./dir\nsecret");
}

// In a union, a file that cannot be looked up now is not another one.
TEST_F(Hostfiles, NothingStandsInWhenTheHostHasNoMoreDescriptors) {
  host("echo mine >file; echo built-in >../outside/file");
  tree::bind(*Fsshare((top_ / "outside").string()), "/mnt", MAFTER);
  EXPECT_EQ(get("/mnt/file"), "mine\n");

  rlimit old;
  getrlimit(RLIMIT_NOFILE, &old);
  int next = dup(0);
  close(next);
  rlimit none = {rlim_t(next), old.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  std::string error = failed(Sysopen("/mnt/file", OREAD)),
              made = failed(Syscreate("/mnt/file", OWRITE, 0666));
  setrlimit(RLIMIT_NOFILE, &old);
  for (const std::string& why : {error, made})
    EXPECT_TRUE(why.starts_with("too many open files")) << why;
  EXPECT_EQ(get("/mnt/file"), "mine\n");
}

TEST_F(Hostfiles, OpenAndCreateCheckWhatTheyGet) {
  host("mkdir dir; echo old > file");
  const struct {
    Sysint result;
    std::string error;
  } cases[] = {
      {Sysopen("/mnt/no", OREAD), "file does not exist: '/mnt/no'"},
      {Sysopen("/mnt/dir", OWRITE), "permission denied: '/mnt/dir'"},
      {Syscreate("/mnt/new", OWRITE, DMDIR | 0777), "permission denied: '/mnt/new'"},
      {Syscreate("/mnt/file", OWRITE | OEXCL, 0666), "file already exists: '/mnt/file'"},
      {Syscreate("/mnt/file", OREAD, DMDIR | 0777), "file already exists: '/mnt/file'"},
      {Sysremove("/mnt/dir/no"), "file does not exist: '/mnt/dir/no'"},
      {Sysremove(name_), "permission denied"},
  };
  for (const auto& t : cases) EXPECT_EQ(t.result.Error.text(), t.error);
  EXPECT_EQ(errorof([] { Namec("#Us999", Aopen); }), "bad attach specifier");
  EXPECT_EQ(host("cat file"), "old");

  put("/mnt/file", "new");
  EXPECT_EQ(host("cat file"), "new");
  ok(Sysclose(ok(Sysopen("/mnt/file", OREAD | OTRUNC))));
  EXPECT_EQ(host("stat -c %s file"), "0");
  ok(Sysclose(ok(Syscreate("/mnt/dir/sub", OREAD, DMDIR | 0755))));
  EXPECT_EQ(host("stat -c %F dir/sub"), "directory");

  ok(Sysclose(ok(Syscreate("/mnt/dir/short", OWRITE | ORCLOSE, 0666))));
  EXPECT_EQ(host("ls dir"), "sub");
  ok(Sysremove("/mnt/dir/sub"));
  ok(Sysremove("/mnt/dir"));
  EXPECT_EQ(host("ls"), "file");
}

TEST_F(Hostfiles, ChangeTheirStatus) {
  host("echo hello > a; echo > b; touch -d @1000 a");
  EXPECT_GT(ok(change("/mnt/a", nochange())), 0);
  EXPECT_EQ(host("stat -c '%X %Y' a"), "1000 1000");

  Dir d = nochange();
  d.Mtime = 2000;
  ok(change("/mnt/a", d));
  EXPECT_EQ(host("stat -c '%X %Y' a"), "1000 2000");  // the other one was the time of the change

  d = nochange();
  d.Mode = 0400;
  d.Name = "b";
  EXPECT_EQ(failed(change("/mnt/a", d)), "file already exists");
  EXPECT_EQ(host("stat -c %a a; cat a"), "400\nhello");

  d = nochange();
  d.Mode = 0600;
  d.Name = "c";
  d.Length = 2;
  ok(change("/mnt/a", d));
  EXPECT_EQ(host("ls; cat c; stat -c %a c"), "b\nc\nhe600");

  // What has been asked for is given back with a change.
  host("mkdir dir; chmod 400 c");
  for (std::string_view name : {"/mnt/c", "/mnt/dir"}) {
    d = statof(name);
    d.Mtime = 3000;
    EXPECT_GT(ok(change(name, d)), 0);
  }
  d = nochange();
  d.Length = 1;
  d.Mtime = 4000;
  ok(change("/mnt/b", d));
  EXPECT_EQ(host("stat -c '%s %Y' b; stat -c %Y c dir"), "1 4000\n3000\n3000");

  for (std::string_view name : {"..", ".", "x/y"}) {
    d = nochange();
    d.Name = name;
    EXPECT_NE(failed(change("/mnt/b", d)), "") << name;
  }
}

TEST_F(Hostfiles, OpenFilesStayThemselvesWhenTheirNameIsTaken) {
  host("echo old text > file; echo new > other");
  int64_t fd = ok(Sysopen("/mnt/file", OREAD));
  host("mv other file");
  EXPECT_EQ(ok(Sysseek(fd, 0, 2)), 9);
  Dir d = nochange();
  d.Length = 3;
  d.Mode = 0700;
  ok(Sysfwstat(fd, packed(d)));
  EXPECT_EQ(readsome(fd, 20, 0), "old");
  EXPECT_EQ(host("stat -c %a file; cat file; rm file"), "644\nnew");
  EXPECT_EQ(ok(Sysseek(fd, 0, 2)), 3);
  ok(Sysclose(fd));

  // What was asked for the file is not done to the one that has its name.
  fd = ok(Syscreate("/mnt/short", OWRITE | ORCLOSE, 0666));
  host("echo kept > other; mv other short");
  d = nochange();
  d.Name = "moved";
  EXPECT_EQ(failed(Sysfwstat(fd, packed(d))), "file does not exist");
  ok(Sysclose(fd));
  EXPECT_EQ(host("cat short; rm short"), "kept");

  // Nobody but who has made it can write to this one.
  fd = ok(Syscreate("/mnt/last", OWRITE, 0444));
  ok(Syswrite(fd, bytes("words")));
  d = nochange();
  d.Length = 4;
  ok(Sysfwstat(fd, packed(d)));
  ok(Sysclose(fd));
  EXPECT_EQ(host("cat last"), "word");
}

TEST_F(Hostfiles, OpenFilesAreRenamedByManyAtOnce) {
  host("touch file");
  int64_t fd = ok(Sysopen("/mnt/file", OREAD));
  auto renames = [&](std::string name) {
    return [=] {
      Dir d = nochange();
      for (int i = 0; i < 200; i++) {
        uint8_t buf[1000];
        d.Name = name + std::string(size_t(i % 100), 'x');
        Sysfwstat(fd, packed(d));
        Sysfstat(fd, buf);
      }
    };
  };
  { Process a(renames("a")), b(renames("b")); }
  uint8_t buf[1000];
  EXPECT_GT(ok(Sysfstat(fd, buf)), 0);  // the channel knows the last name
  ok(Sysclose(fd));
}

// Whatever is tried through links that lead out, nothing outside is seen or changed.
TEST_F(Hostfiles, NothingLeadsOut) {
  host("ln -s ../outside up; ln -s $(realpath ../outside) abs; ln -s ../outside/file file");
  host("ln -s ../outside/new dangling; ln -s /proc/self/cwd/../outside magic");
  host("mkdir in; ln -s in/../in inside");
  host("touch -d @1000 ../outside ../outside/file");

  Dir d = nochange();
  d.Mode = 0;
  d.Mtime = 5;
  for (std::string dir : {"/mnt/up", "/mnt/abs", "/mnt/magic", "/mnt/in/../up"}) {
    EXPECT_NE(failed(Sysopen(dir, OREAD)), "");
    EXPECT_NE(failed(Sysopen(dir + "/file", ORDWR | OTRUNC)), "");
    EXPECT_NE(failed(Syscreate(dir + "/new", OWRITE, 0666)), "");
    EXPECT_NE(failed(Syscreate(dir + "/newdir", OREAD, DMDIR | 0777)), "");
    EXPECT_NE(failed(Sysremove(dir + "/file")), "");
    EXPECT_NE(failed(change(dir, d)), "");
  }
  EXPECT_NE(failed(Sysopen("/mnt/file", OREAD)), "");
  EXPECT_NE(failed(change("/mnt/file", d)), "");
  EXPECT_NE(failed(Syscreate("/mnt/dangling", OWRITE, 0666)), "");
  EXPECT_EQ(statof(name_ + "/../../..").Qid, statof(name_).Qid);
  EXPECT_EQ(host("find ../outside -newermt @1000; cat ../outside/file; stat -c %a ../outside/file"),
            "secret\n644");

  // Links that stay inside work, and the listing shows where they lead.
  put("/mnt/inside/new", "x");
  EXPECT_EQ(host("cat in/new"), "x");
  for (const Dir& e : entries("/mnt")) {
    bool shown = e.Name.starts_with("in");
    EXPECT_EQ(e.Mode, shown ? DMDIR | 0777 : 0) << e.Name;
  }
}

// A directory turns into a link that leads out, and back, while a guest works in it.
TEST_F(Hostfiles, NothingLeadsOutWhileFilesMove) {
  host("mkdir d; ln -s ../outside link");
  std::atomic<bool> over = false;
  std::jthread mover([&] {
    int dir = open(share_.c_str(), O_PATH);
    while (!over) renameat2(dir, "d", dir, "link", RENAME_EXCHANGE);
    close(dir);
  });
  int made = 0;
  for (int i = 0; i < 5000; i++) {
    if (Sysint fd = Syscreate("/mnt/d/new", OWRITE, 0666); !fd.Error) {
      made++;
      ok(Sysclose(fd.Value));
    }
    Sysremove("/mnt/d/file");
    Sysremove("/mnt/d/new");
  }
  over = true;
  mover.join();
  EXPECT_GT(made, 0);
  EXPECT_EQ(host("ls ../outside"), "file");
}

TEST_F(Hostfiles, ExclusiveCreationHasOneWinner) {
  for (int i = 0; i < 100; i++) {
    std::string name = "/mnt/lock" + std::to_string(i);
    std::atomic<int> winners = 0;
    auto attempt = [&] {
      if (Sysint fd = Syscreate(name, OWRITE | OEXCL, 0666); !fd.Error) {
        winners++;
        ok(Sysclose(fd.Value));
      }
    };
    { Process a(attempt), b(attempt), c(attempt); }
    EXPECT_EQ(winners, 1);
  }
}

TEST_F(Hostfiles, LargeDirectoriesAreListedThroughAnyBuffer) {
  host("seq -f 'name%g' 10000 | xargs touch");
  std::string expected = host("ls -f | grep name | sort");
  for (size_t size : {200, 65536}) {
    int64_t fd = ok(Sysopen("/mnt", OREAD));
    for (int times = 0; times < 2; times++) {
      std::vector<Dir> all = entries(fd, size);
      std::ranges::sort(all, {}, &Dir::Name);
      std::string list;
      for (const Dir& d : all) list += (list.empty() ? "" : "\n") + d.Name;
      EXPECT_EQ(list, expected) << size;
      ok(Sysseek(fd, 0, 0));
    }
    ok(Sysclose(fd));
  }
  EXPECT_EQ(readerror(File("/mnt", OREAD), 50), Eshort);  // no entry fits, which is not the end
}

TEST_F(Hostfiles, ANewFolderListsWhatHasComeIntoItSince) {
  const File dir(ok(Syscreate("/mnt/new", OREAD, DMDIR | 0777)));
  put("/mnt/new/file", "");
  EXPECT_EQ(names(entries(dir)), "file");

  // Also one that has been read, and was empty.
  ok(Sysremove("/mnt/new/file"));
  ok(Sysseek(dir, 0, 0));
  EXPECT_EQ(names(entries(dir)), "");
  put("/mnt/new/other", "");
  ok(Sysseek(dir, 0, 0));
  EXPECT_EQ(names(entries(dir)), "other");
}

TEST_F(Hostfiles, WhatIsRemovedMeanwhileIsNotListed) {
  host("touch a b c d; ln -s nowhere link");
  int64_t fd = ok(Sysopen("/mnt", OREAD));
  uint8_t buf[80];
  EXPECT_GT(ok(Sysread(fd, buf)), 0);
  host("rm a b c d; mv link name");
  EXPECT_EQ(names(entries(fd)), "");
  ok(Sysclose(fd));
  EXPECT_EQ(list("/mnt"), "name");
}

TEST_F(Hostfiles, ANamedPipeWaitsForTheOtherSideAndEndsWithANote) {
  host("mkfifo pipe");
  {
    Process reader([&] {
      int64_t fd = ok(Sysopen("/mnt/pipe", OREAD));
      EXPECT_EQ(readsome(fd), "from the host\n");
      EXPECT_EQ(readsome(fd), "");
      ok(Sysclose(fd));
    });
    host("sleep 0.05; echo from the host > pipe");
  }
  {
    Process writer([&] {
      int64_t fd = ok(Sysopen("/mnt/pipe", OWRITE));
      ok(Syswrite(fd, bytes("to the host")));
      ok(Sysclose(fd));
    });
    EXPECT_EQ(host("sleep 0.05; cat pipe"), "to the host");
  }
  for (int mode : {OREAD, OWRITE}) {
    std::atomic<bool> over = false;
    Process waiting([&] {
      Sysint fd = Sysopen("/mnt/pipe", mode);
      uint8_t buf[1];
      std::string error = fd.Error ? fd.Error.text() : failed(Sysread(fd.Value, buf));
      EXPECT_TRUE(error.starts_with(Eintr)) << error;
      if (!fd.Error) ok(Sysclose(fd.Value));
      over = true;
    });
    for (; !over; std::this_thread::yield()) Procinterrupt(*waiting.proc);
  }
}

TEST_F(Hostfiles, WhatAServerHasLentIsWaitedFor) {
  host("echo kept >file");
  signal(SIGIO, SIG_IGN);  // asks for the file
  const int server = ::open((share_ / "file").c_str(), O_RDWR);
  ASSERT_EQ(fcntl(server, F_SETLEASE, F_WRLCK), 0);
  std::thread given([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    fcntl(server, F_SETLEASE, F_UNLCK);
  });
  EXPECT_EQ(get("/mnt/file"), "kept\n");
  given.join();
  ::close(server);
}

TEST_F(Hostfiles, OnlyFoldersAreShared) {
  host("touch file");
  std::string file = (share_ / "file").string();
  EXPECT_EQ(Fsshare(file).err().text(), file + ": not a directory");
  EXPECT_EQ(Fsshare(file + "s").err().text(), file + "s: no such file or directory");
  // Neither has taken a number, and a path may be relative and untidy.
  int last = std::stoi(name_.substr(3));
  fs::path old = fs::current_path();
  fs::current_path(top_);
  EXPECT_EQ(*Fsshare("share/../outside/"), "#Us" + std::to_string(last + 1));
  fs::current_path(old);
  EXPECT_EQ(get("#Us" + std::to_string(last + 1) + "/file"), "secret\n");
}

}  // namespace kern
