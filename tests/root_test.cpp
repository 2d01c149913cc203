// The built-in root as a person meets it: the system boots from the archive, keys are
// typed, and what the console shows is compared.
//
// One session runs through all tests, in their order. The home and /tmp are folders of
// the host, which the tests look into.

#include <dlfcn.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <mutex>

#include "base/bytes.h"
#include "base/task.h"
#include "base/text.h"
#include "pkg/fs9p/zip.h"
#include "pkg/guest/boot.h"
#include "pkg/guest/guest.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/keys.h"
#include "root/embedded_root.h"

// Replaces the host's, to which it adds a host with two addresses.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* want,
                           addrinfo** list) {
  static const auto real = decltype(&getaddrinfo)(dlsym(RTLD_NEXT, "getaddrinfo"));
  if (!name || std::string_view(name) != "twice") return real(name, service, want, list);
  const int failed = real("127.0.0.2", service, want, list);
  return failed ? failed : real("127.0.0.1", service, want, &(*list)->ai_next);
}

namespace {

namespace fs = std::filesystem;

const fs::path host = fs::temp_directory_path() / ("root_test." + std::to_string(getpid()));

std::mutex mu;  // guards the next two
std::string shown;
bool ended;
std::condition_variable news;
std::string exitstatus;

void show(std::string_view text) {
  std::lock_guard lock(mu);
  shown += text;
  news.notify_all();
}

// The screen: one word a pixel.
const draw::Rectangle size = draw::Rect(0, 0, 640, 480);
kern::Pixels pixels;  // under mu

void startscreen() {
  kern::Screenbuffer = [](draw::Rectangle, uint32_t, const kern::Pixels& made) {
    std::lock_guard lock(mu);
    pixels = made;
    news.notify_all();
  };
  kern::Softscreeninit(size, draw::XRGB32);
  kern::Screenputs = show;  // the text window stays empty
}

void session() {
  kern::coresetup();
  guest::coresetup();
  kern::Screeninit = startscreen;
  kern::Screenputs = show;
  kern::Init();
  auto proc = kern::Procinit0();
  guest::Config config{.Usr = host / "usr",
                       .Tmp = host / "tmp",
                       .User = "glenda",
                       .Home = "/usr/glenda",
                       .Display = true};
  config.FS = *fs9p::openzip(embeddedroot());
  base::Err err = guest::Boot(config);
  ASSERT_FALSE(err) << err.text();
  for (int mode : {kern::OREAD, kern::OWRITE, kern::OWRITE}) kern::Sysopen("/dev/cons", mode);
  auto shell = guest::Exec("/bin/rc", {"rc", "#//boot/bootrc"});
  ASSERT_TRUE(shell) << shell.err().text();
  (*shell)->run();
  std::lock_guard lock(mu);
  exitstatus = (*shell)->status;
  ended = true;
  news.notify_all();
}

class Root : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    fs::create_directories(host / "usr/glenda/lib");
    fs::create_directories(host / "tmp");
    auto profile = (*fs9p::openzip(embeddedroot()))->read("usr/glenda/lib/profile");
    std::ofstream(host / "usr/glenda/lib/profile")
        .write(reinterpret_cast<char*>(profile->data()), profile->size());
    boot = base::spawn("boot", session);
  }
  static void TearDownTestSuite() {
    ended ? boot.join() : boot.detach();  // it still closes its files
    fs::remove_all(host);
  }
  static inline std::thread boot;

  void SetUp() override {
    std::lock_guard lock(mu);
    ASSERT_FALSE(ended) << exitstatus;
  }

  // What is shown up to the next prompt, which is taken as well.
  std::string output(std::string_view prompt = "% ") {
    std::unique_lock lock(mu);
    news.wait_for(lock, std::chrono::minutes(2), [&] { return ended || shown.ends_with(prompt); });
    std::string text = std::exchange(shown, "");
    if (!text.ends_with(prompt)) return text + "<no prompt>";
    return text.substr(0, text.size() - prompt.size());
  }

  // Waits until the console shows what is expected.
  template <class F>
  bool shows(F expected) {
    std::unique_lock lock(mu);
    return news.wait_for(lock, std::chrono::seconds(20), expected);
  }

  void key(int32_t rune) {
    kern::Kbdkey(rune, true);
    kern::Kbdkey(rune, false);
  }
  // Types a text, no faster than its echo comes: the kernel keeps only so many keys.
  void type(std::string_view text) {
    std::unique_lock lock(mu);
    size_t before = shown.size();
    for (char c : text) {
      key(c);
      news.wait_for(lock, std::chrono::seconds(20), [&] { return ended || shown.size() > before; });
      before = shown.size();
    }
  }
  // Types a line, and waits for its first process. Those that were interrupted before may
  // still be ending.
  void start(const std::string& line) {
    auto newest = [] { return guest::pids().back(); };
    const auto before = newest();
    type(line);
    key('\n');
    while (newest() <= before) std::this_thread::yield();
  }
  // What a command of the host's shell prints, run in the user's folder `keep`.
  std::string onhost(const std::string& command) {
    fs::create_directories(host / "usr/glenda/keep");
    FILE* p = popen(
        ("cd " + (host / "usr/glenda/keep").string() + " && (" + command + ") 2>&1").c_str(), "r");
    std::string out;
    for (int c; (c = fgetc(p)) != EOF;) out += char(c);
    EXPECT_EQ(pclose(p), 0) << command << ": " << out;
    return out;
  }
  // Starts a command of the host that mounts something at `other`, for itself only, and then
  // makes the file `ready`. Gives the way there; none where the host allows no mounts.
  std::string mounted(const std::string& command) {
    return onhost("mkdir other; unshare -rm " + command +
                  " >/dev/null 2>&1 & echo $! >pid;"
                  "while test ! -e ready && kill -0 $! 2>/dev/null; do sleep 0.01; done;"
                  "if test -e ready; then echo -n /proc/$!/root$PWD/other; else rm -r *; fi");
  }
  // Types a line. The echo is not part of the result.
  std::string run(const std::string& line) {
    type(line);
    key('\n');
    std::string text = output();
    EXPECT_TRUE(text.starts_with(line + '\n')) << text;
    return text.substr(std::min(text.size(), line.size() + 1));
  }
};

TEST_F(Root, BootsToAPromptWithoutAMessage) {
  std::string greeting = output();
  EXPECT_EQ(std::ranges::count(greeting, '\n'), 3) << greeting;
  EXPECT_TRUE(greeting.ends_with(" " + host.string() + "/usr/glenda of the host.\n")) << greeting;
}

struct Line {
  std::string typed, shown;
};

TEST_F(Root, AnswersEachLineAtThePrompt) {
  const Line lines[] = {
      {"pwd", "/usr/glenda\n"},
      {"echo it''s 'it''s' a^b^c", "its it's abc\n"},
      {"who=(ann bob eve); echo $#who $who(2) $who.txt", "3 bob ann.txt bob.txt eve.txt\n"},
      {"echo $nothing $#nothing", "0\n"},
      {"echo $who(3 4 0 1); echo $who(2-3)", "eve ann\nrc: 2-3 is no place in a list\n"},
      {"mkdir work; cd work; pwd", "/usr/glenda/work\n"},
      {"for(i in $who) echo I am $i >$i", ""},
      {"ls", "ann\nbob\neve\n"},
      {"cat b* eve", "I am bob\nI am eve\n"},
      {"cat * | wc", "      3       9      27\n"},
      {"echo [ab]* '*' z*", "ann bob * z*\n"},
      {"sort -r * | head -n 1", "I am eve\n"},
      {"grep 'a.* b' *", "bob: I am bob\n"},
      {"grep glenda . /env/user", "grep: . is a folder\n/env/user: glenda\n"},
      {"cp ann copy && cmp ann copy && echo same", "same\n"},
      {"cmp ann bob", "ann and bob differ at byte 6\n"},
      {"cat /bin/rc /bin/rc >/tmp/two; cmp /bin/rc /bin/rc && cmp /bin/rc /tmp/two | wc -l",
       "      1\n"},
      {"mkdir old; mv ann copy old; ls old", "old/ann\nold/copy\n"},
      {"cp -r old new; rm -r old; ls new", "new/ann\nnew/copy\n"},
      {"mkdir new /bin/new",
       "mkdir: new exists\nmkdir: mounted directory forbids creation: '/bin/new'\n"},
      {"rm new", "rm: directory not empty: 'new'\n"},
      {"cat gone", "cat: file does not exist: 'gone'\n"},
      {"echo $status", "error\n"},
      {"gone", "rc: file does not exist: '/bin/gone'\n"},
      {"cat gone >[2]/dev/null || echo failed", "failed\n"},
      {"cat gone >[2=1] | grep gone", "cat: file does not exist: 'gone'\n"},
      {"n=`{ls | wc -l}; echo $n files", "3 files\n"},
      {"if(test -d new) echo folder", "folder\n"},
      {"if(! ~ $n 3) echo more", ""},
      {"if not echo three", "three\n"},
      {"switch($n){ case [0-2]; echo few; case *; echo many }", "many\n"},
      {"rc -c 'while() { k=(x $k); ~ $#k 3 && { echo $k; exit }; cat gone >[2=] }'", "x x x\n"},
      {"rc -c 'while() cat <gone' || echo failed", "rc: file does not exist: 'gone'\nfailed\n"},
      {"fn do-twice { $* ; $* }", ""},
      {"do-twice echo again", "again\nagain\n"},
      {"fn more? { echo $* }; more? yes", "yes\n"},
      {"x=1; { x=2 } | cat; echo $x", "1\n"},
      {"eval 'y=$'^x; echo $y$y", "11\n"},
      {"echo later >file & wait $apid; cat file", "later\n"},
      {"for(i in $who $who $who) {echo >>new$i & echo >>new$i & echo >>new$i & wait; rm new$i}",
       ""},
      {"bind new /n/here; ls /n /n/here", "/n/here\n/n/here/ann\n/n/here/copy\n"},
      {"unmount /n/here; ls /n", ""},
      {"n=`{ps | wc -l}; rc -c 'rfork n; mntgen -s own /tmp; ls /tmp/here; rm /srv/own'", ""},
      {"while(! ~ `{ps | wc -l} $n) {}", ""},
      {"n=aaaaaaaa; n=$n$n$n$n$n$n; n=$n$n$n$n$n$n; bind new /n/$n",
       "bind: file does not exist: '..." + std::string(32, 'a') + "'\n"},
      {"{ echo 30000000000000000000; echo 5.5; echo 5.25 } | sort -n",
       "5.25\n5.5\n30000000000000000000\n"},
      {"rc -c 'rfork n; bind new /tmp; ls /tmp'", "/tmp/ann\n/tmp/copy\n"},
      {"echo '#!/bin/rc' >script; echo 'echo $#* $1 $0' >>script", ""},
      {"chmod 755 script; script 'a b' c", "2 a b ./script\n"},
      {"echo '#!/bin/sh' >script; script", "rc: file does not exist: '/bin/sh'\n"},
      {"{ echo -n 01; echo 23 } | xd",
       "0000000 30 31 32 33 0a                                   0123.\n"},
      {"n=`{cat /dev/random | head -n 1 | wc -l}; echo $n", "1\n"},
      {"echo '' a; switch('' a){ case ' a'; echo b }", " a\nb\n"},
      {"ls /fd | wc -l", "      8\n"},
      {"cat /dev/consctl", "cat: permission denied: '/dev/consctl'\n"},
      {"test -f bob && tail -n 1 bob", "I am bob\n"},
      {"test -f gone || test -w gone || test -z gone", "test: no such test: -z\n"},
      {"tail -n 1999999999 bob; cat eve bob eve | tail -n 2", "I am bob\nI am bob\nI am eve\n"},
      {"echo )", "rc: unexpected ')'\n"},
      {"x=(a ''); ls >/dev/null; echo $#x", "2\n"},
      {"ls /n/y", ""},
      {"sleep 0.01 && sleep x", "usage: sleep seconds\n"},
      {"head -n x bob", "usage: head [-n lines] [file...]\n"},
      {"status=no; echo $status; status=''; echo $status", "no\n\n"},
      {"echo () `{echo a}#remark", "a\n"},
      {"rc -c 'exit 0' && echo well", "well\n"},
      {"sleep 99 & kill 99999 $apid >[2]/dev/null; wait", ""},
      {"sleep 99 | cat & while(! ps | grep 'sleep$' >/dev/null) {}", ""},
      {"kill $apid; while(ps | grep 'sleep$' >/dev/null) {}", ""},
      {"ps >now; sort -n now >sorted; cmp now sorted && echo sorted", "sorted\n"},
      {"cd; rm -r work; ls", "lib\n"},
  };
  for (const Line& line : lines) EXPECT_EQ(run(line.typed), line.shown) << line.typed;
}

TEST_F(Root, AScriptDoesTheSameEachTime) {
  std::ofstream(host / "tmp/script") << R"(# every construct
x=(a b c); y=(1 2 3)
echo $x^$y pre^$x $x(3 1) $#* $2 'it''s'\
  one line
fn show { for(i) echo -n $i^' '; echo of $#* }
show $x 'a b' $x
if(~ $#x 3 && ! ~ b $x(1)) show yes
if not show no
if(test -e /nowhere || ~ abc [~b-z]?c) {
	if(~ a b) show no
	if not show inner
}
if not show no
i=(x x x)
while(! ~ $#i 0) {
	echo $#i
	switch($#i) {
	case 3; i=(x x)
	case 1 2
		i=()
	}
}
{ echo one; echo two >[1=2] } >[2]/tmp/two | cat
cat /tmp/two /tmp/none >[2=]
z=`{ echo 1 2; echo 3 }; show $z
echo 'show $*; v=set' >/tmp/part; . /tmp/part 7 8; show $v $*
{ sleep 0; echo job } >/tmp/job & wait; cat /tmp/job
eval show '$x(2)' | sort
rfork en
cd /tmp; show [p-t]*
exec echo last
)";
  for (int i = 0; i < 5; i++) {
    EXPECT_EQ(run("rc /tmp/script p q"),
              "a1 b2 c3 prea preb prec c a 2 q it's one line\n"
              "a b c a b a b c of 7\n"
              "yes of 1\n"
              "inner of 1\n"
              "3\n2\n"
              "one\n"
              "two\n"
              "1 2 3 of 3\n"
              "7 8 of 2\n"
              "set p q of 3\n"
              "job\n"
              "b of 1\n"
              "part script two of 3\n"
              "last\n");
  }
}

TEST_F(Root, FaultsInAFileTellTheirLine) {
  std::ofstream(host / "tmp/part")
      << "fn f { cat <gone }\nif(test -d /) {\n\tnothere\n}\neval 'echo )'\n";
  EXPECT_EQ(
      run(". /tmp/part"),
      "rc: /tmp/part:2: file does not exist: '/bin/nothere'\nrc: /tmp/part:5: unexpected ')'\n");
  EXPECT_EQ(run("f"), "rc: file does not exist: 'gone'\n");
}

struct Case {
  std::string before, typed, shown, after;
};

// On the host, with its links. All that is there before and after is one text a file.
TEST_F(Root, WhatPeopleKeepIsNeverLost) {
  const std::string route = "'#U" + host.string() + "/usr/glenda/keep'";
  const Case cases[] = {
      {"echo 1 >important", "mv typo important", "mv: file does not exist: 'typo'\n",
       "important: 1\n"},
      {"echo 1 >a", "mv a '' || echo $status", "mv: empty file name: ''\nerror\n", "a: 1\n"},
      {"echo 1 >a; echo 2 >b", "mv a b", "", "b: 1\n"},
      {"true",
       "for(i in `{ls /bin}) { for(j in a b c d e g h) echo 1 >$j;"
       "{ mv a f & mv b f & mv c f & mv d f & mv e f & mv g f & mv h f & wait } }",
       "", "f: 1\n"},
      {"mkdir old; echo 1 >a; echo 2 >b; echo 3 >old/c", "mv * old",
       "mv: old cannot go into itself\n", "old/a: 1\nold/b: 2\nold/c: 3\n"},
      {"mkdir -p a to/a; echo 1 >a/f; echo 2 >to/a/g", "mv a to",
       "mv: directory not empty: 'to/a'\n", "a/f: 1\nto/a/g: 2\n"},
      {"mkdir -p d/sub; echo 1 >a; echo 2 >d/f; ln -s ../.. d/up; ln -s .. d/sub/up;"
       "ln -s ../a d/soft; ln a d/hard;"
       "ln -s /etc d/out; ln -s nowhere d/dead",
       "rm -r d", "", "a: 1\n"},
      {"mkdir d to; echo 1 >a; echo 2 >d/f; ln -s ../.. d/up", "mv d to",
       "mv: d/up cannot go into itself\n", "a: 1\nd/f: 2\nd/up -> ../..\nto/d/f: 2\n"},
      {"mkdir d e to; echo 1 >e/f; ln -s ../e d/link", "mv d to", "", "e/f: 1\nto/d/link/f: 1\n"},
      {"echo 1 >a; ln -s a soft", "cp a soft", "cp: a and soft are the same file\n",
       "a: 1\nsoft -> a\n"},
      {"echo 1 >a; ln -s a soft", "mv soft a", "mv: soft and a are the same file\n",
       "a: 1\nsoft -> a\n"},
      {"echo 1 >a; ln a hard", "cp a hard", "", "a: 1\nhard: 1\n"},
      {"echo 1 >a; echo 2 >b", "mv a b/; cp a b/; mv a gone/",
       "mv: b is no folder\ncp: b is no folder\nmv: gone is no folder\n", "a: 1\nb: 2\n"},
      {"mkdir d; echo 1 >d/f", "cp -r d e/; mv d c/", "", "c/f: 1\ne/f: 1\n"},
      {"mkdir d; echo 1 >a; echo 2 >d/f", "mv d a", "mv: a is no folder\n", "a: 1\nd/f: 2\n"},
      {"mkdir -p d/a; echo 1 >a", "mv a d", "mv: d/a is a folder\n", "a: 1\n"},
      {"mkdir -p d/e; echo 1 >d/f", "cd d/e; rm -r . .. ../; cd ../..",
       "rm: . cannot be removed\nrm: .. cannot be removed\nrm: ../ cannot be removed\n",
       "d/f: 1\n"},
      {"mkdir d; echo 1 >a; ln a d/a", "mv a d", "", "d/a: 1\n"},
      {"echo 1 >a", "mv " + route + "/a .",
       "mv: " + route.substr(1, route.size() - 2) + "/a and ./a are the same file\n", "a: 1\n"},
      {"mkdir -p d/sub; echo 1 >d/f; ln -s .. d/sub/up", "cp -r d e",
       "cp: d/sub/up cannot go into itself\n", "d/f: 1\nd/sub/up -> ..\ne/f: 1\n"},
      {"mkdir -p d/sub; echo 1 >d/f; ln -s d/sub link", "cp -r d link",
       "cp: d/sub cannot go into itself\n", "d/f: 1\nd/sub/d/f: 1\nlink -> d/sub\n"},
      {"mkdir a b d; echo 1 >a/x; echo 2 >b/x; echo 3 >b/y", "mv a/x b/x b/y d",
       "mv: a/x and b/x would both be d/x\n", "b/x: 2\nd/x: 1\nd/y: 3\n"},
      {"mkdir d; echo 1 >a; touch -d '2001-01-01 UTC' a", "mv a d; ls -l d",
       "-rwxrwxrwx   glenda         2 Mon Jan  1 00:00:00 GMT 2001 d/a\n", "d/a: 1\n"},
      {"mkdir d to; mkfifo d/pipe; touch -d 2001-01-01 d;"
       "(exec 3>d/pipe; echo 2 >d/new) >/dev/null 2>&1 &",
       "mv d to; rm -r to", "mv: d changed while it was copied, and stays\n", "d/new: 2\n"},
      {"mkdir d to; mkfifo d/pipe; echo 1 >d/z; (exec 3>d/pipe; echo 2 >to/d/z) >/dev/null 2>&1 &",
       "mv d to; rm to/d/pipe", "mv: to/d/z is there already, perhaps in other capitals\n",
       "d/z: 1\nto/d/z: 2\n"},
      {"mkdir to; mkfifo pipe; echo 1 >z; (exec 3>pipe; echo 2 >to/z) >/dev/null 2>&1 &",
       "mv pipe z to; rm to/pipe", "mv: to/z is there already, perhaps in other capitals\n",
       "to/z: 2\nz: 1\n"},
      {"mkdir d; echo 1 >a; ln -s ../a d/soft; ln a d/hard; echo 2 >soft; echo 3 >hard",
       "mv soft hard d", "", "a: 1\nd/hard: 3\nd/soft: 2\n"},
      {"echo 1 >a; echo 2 >b", "mv a /env/old; mv b /env/old; cat /env/old", "2\n", ""},
      {"echo 1 >a", "mv a /tmp; mv /tmp/a /b; cp -r /tmp d; mv d/a .; rm -r d /tmp/a",
       "mv: mounted directory forbids creation: '/b'\n", "a: 1\n"},
      {"mkdir d; echo 1 >d/f; mkfifo d/pipe", "cp -r d e", "cp: nothing comes out of d/pipe\n",
       "d/f: 1\ne/f: 1\n"},
      {"echo 1 >a", "grep 1 a >>a", "grep: a is where the output goes\n", "a: 1\n"},
      {"echo 1 >a", "x=('' '*'); rm `{cat /env/x}", "rm: file does not exist: '*'\n", "a: 1\n"},
      {"mkdir '#e'; echo 1 >'#c'; echo 2 >'#e/f'", "echo * */*; rm -r *", "./#c ./#e ./#e/f\n", ""},
      {"mkdir d; echo 1 >d/f; echo 2 >-r", "rm *", "rm: directory not empty: 'd'\n", "d/f: 1\n"},
      {"echo 1 >a", "mount a /n/a", "mount: a is no service\n", "a: 1\n"},
      // What people type by habit, and other shells take for something else.
      {"echo 1 >a", "[ -e a ] || echo 2 >a", "rc: unexpected '['; write test, without ]\n",
       "a: 1\n"},
      {"echo 1 >a; echo 2 >b", "mv a ~; mv b ~", "rc: unexpected '~'; write $home\n",
       "a: 1\nb: 2\n"},
      {"echo 1 >notes", "rm old\\ notes", "rc: unexpected '\\'; write single quotes\n",
       "notes: 1\n"},
      {"echo 1 >notes", "rm notes#2", "rc: unexpected '#'; write it in single quotes\n",
       "notes: 1\n"},
      {"echo 1 >notes", "rm notes(2)", "rc: unexpected '('; write it in single quotes\n",
       "notes: 1\n"},
      {"echo 1 >a", "rm [^a]", "rc: unexpected '^'; write [~...], or '[^...]' for grep\n",
       "a: 1\n"},
      {"echo 1 >a", "rm [!a]", "rc: [!a-z] is ! and a to z, and [~a-z] all others\n", "a: 1\n"},
      {"printf 'clean()\\n{ rm s }\\n' >s", ". s", "rc: s:1: unexpected '('\n",
       "s: clean()\n{ rm s }\n"},
      {"printf 'x=a\\r\\n~ $x\\\\\\r\\n a && rm s\\r\\n' >s", ". s", "", ""},
      {"ln -s /etc/passwd out; ln -s nowhere dead", "mv out gone; mv dead dead2; ls",
       "dead2\ngone\n", "dead2 -> nowhere\ngone -> /etc/passwd\n"},
      {"ln -s /etc/passwd out", "cat out", "cat: path escapes from the shared folder: 'out'\n",
       "out -> /etc/passwd\n"},
  };
  const std::string tell =
      "find . -type l -printf '%P -> %l\\n' -o -type f -printf '%P: ' -exec cat {} ';' | sort";
  onhost("true");
  run("cd keep");
  for (const Case& c : cases) {
    onhost(c.before);
    EXPECT_EQ(run(c.typed), c.shown);
    EXPECT_EQ(onhost(tell), c.after) << c.typed;
    onhost("find . -mindepth 1 -delete");
  }
  onhost("mkdir d; echo 1 >a; echo 2 >r; chmod 444 r");
  EXPECT_EQ(run("cp a r /bin/date d"), "");
  EXPECT_EQ(onhost("find d -perm /111 -type f; rm -r *"), "d/date\n") << "a text is no program";
  run("cd");
}

// As with other capitals on a memory stick, or where a disk is mounted twice.
TEST_F(Root, AFolderWithTwoNamesOnTheHostKeepsItsFiles) {
  onhost("mkdir one; echo 1 >one/f");
  const std::string other =
      mounted("sh -c 'mount --bind one other && touch ready && exec sleep 100'");
  if (other.empty()) GTEST_SKIP() << "the host allows no mounts";
  EXPECT_EQ(run("cd keep; mv one/f '#U" + other + "'"),
            "mv: one/f and #U" + other + "/f are in the same folder\n");
  EXPECT_EQ(run("cp -r one '#U" + other + "'; cd"), "cp: one cannot go into itself\n");
  EXPECT_EQ(onhost("cat one/f; kill $(cat pid); rm -r *"), "1\n");
}

// A folder that takes everything, and tells as a file is closed that there was no room.
constexpr char fullfolder[] = R"(
import ctypes, os, struct
fuse = os.open('/dev/fuse', os.O_RDWR)
options = f'fd={fuse},rootmode=40000,user_id=0,group_id=0'.encode()
if ctypes.CDLL(None).mount(b'full', b'other', b'fuse', 0, options): raise SystemExit('no mount')
open('ready', 'w')
def status(node):
    mode = 0o40777 if node == 1 else 0o100666
    return struct.pack('<8Q10I', 0, 0, node, *[0] * 8, mode, 1, *[0] * 5)
answers = {
    3: lambda: status(node),
    16: lambda: request[56:60] + bytes(4),  # a write: all of it
    26: lambda: struct.pack('<16I', 7, 31, 0, 0, 0, 4096, 1, *[0] * 9),
    35: lambda: struct.pack('<4Q2I', 2, 0, 100, 100, 0, 0) + status(2)[16:] + bytes(16),  # a new file
}
while True:
    request = os.read(fuse, 1 << 17)
    kind, unique, node = struct.unpack_from('<I2Q', request, 4)
    data = answers[kind]() if kind in answers else b''
    error = 0 if data else {1: -2, 25: -28}.get(kind, -38)  # no such name, no space, no such call
    os.write(fuse, struct.pack('<IiQ', 16 + len(data), error, unique) + data)
)";

TEST_F(Root, WhatANetworkFolderHadNoRoomForIsTold) {
  onhost("echo 1 >a");
  std::ofstream(host / "usr/glenda/keep/full.py") << fullfolder;
  const std::string other = "'#U" + mounted("python3 full.py");
  if (other == "'#U") GTEST_SKIP() << "the host allows no mounts";
  EXPECT_EQ(run("cd keep; mv a " + other + "'"), "mv: no space left on device: " + other + "/a'\n");
  EXPECT_EQ(run("echo 2 >" + other + "/b' || echo $status; cd"),
            "echo: no space left on device\nwrite error\n");
  EXPECT_EQ(onhost("cat a; kill $(cat pid); rm -r *"), "1\n");
}

// A host file that can be opened and not read, and one that takes nothing.
TEST_F(Root, FailedReadsAndWritesAreTold) {
  for (std::string command :
       {"cat", "wc", "sort", "grep x", "head", "tail", "xd", "cmp /env/user"}) {
    std::string name = command.substr(0, command.find(' '));
    EXPECT_EQ(run(command + " '#U/proc/self/mem' >/tmp/copy || echo $status"),
              name + ": input/output error\nread error\n");
  }
  EXPECT_EQ(run("rc '#U/proc/self/mem' || echo $status"),
            "rc: #U/proc/self/mem:1: input/output error\nerror\n");
  for (std::string command : {"echo important", "cat /env/user", "cp /env/user"}) {
    std::string name = command.substr(0, command.find(' '));
    std::string to = name == "cp" ? " " : " >";
    std::string shown = run(command + to + "'#U/dev/full' || echo failed");
    EXPECT_TRUE(shown.starts_with(name + ": no space left on device") &&
                shown.ends_with("\nfailed\n"))
        << shown;
  }
  EXPECT_EQ(run("cat /bin/rc /bin/rc | head -n 0"), "");
}

TEST_F(Root, NoLineHangsTheShell) {
  for (const char* line :
       {"echo $?", "echo $$", "echo $(date)", "echo \"$@\"", "ls | | wc", "echo ${x}", "x=$",
        "ls && && ls", "if [ -f x ]; then", "for i in a b; do", "echo >", "echo `date`",
        "cat <<EOF", "a() { ls; }", "ls &>x"}) {
    std::string shown = run(line);
    EXPECT_TRUE(shown.starts_with("rc: unexpected ") && std::ranges::count(shown, '\n') == 1)
        << line << ": " << shown;
  }
  EXPECT_EQ(run("fn ls { ls -l }; ls"), "rc: commands within commands, without an end\n");
  EXPECT_EQ(run("fn ls; x=`{cat /bin/rc}; ls"), "rc: $x: read or write too large\n");

  fs::create_directories(host / "tmp/lib");
  std::ofstream(host / "tmp/lib/profile") << "echo $?\n";
  EXPECT_EQ(run("home=/tmp; rc -l"), "rc: /tmp/lib/profile:1: unexpected '?'\n");
  EXPECT_EQ(run("exit; echo gone"), "");
  EXPECT_EQ(run("home=/usr/glenda"), "");

  fs::copy_file(GUEST_PROGRAMS "/lines", host / "tmp/lines");
  EXPECT_EQ(run("/tmp/lines && echo done"), "done\n");
}

// A sleep would take longer.
void spin(std::chrono::microseconds time) {
  const auto end = std::chrono::steady_clock::now() + time;
  while (std::chrono::steady_clock::now() < end) continue;
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // it would take minutes
TEST_F(Root, ALineThatTakesAllMemoryEndsAlone) {
  EXPECT_EQ(run("x=aaaaaaaaaaaaaaaa; for(i in /bin/*) x=$x^$x"), "rc: no memory\n");
  EXPECT_EQ(run("echo alive"), "alive\n");
}
#endif

TEST_F(Root, ALineTypedBeforeDelNeverRunsAfterIt) {
  for (int i = 0; i < 300; i++) {
    type("sleep 100");
    key('\n');
    spin(std::chrono::microseconds(i * 5));
    key(i % 2 ? int32_t(kern::Kdel) : 3);  // control-C
    ASSERT_EQ(output(), "sleep 100\n\n") << i;
  }
  EXPECT_EQ(run("echo alive"), "alive\n");

  // What runs behind goes on, but nobody has to wait for it.
  for (std::string line : {"sleep 100 & wait $apid", "sleep 100 & wait"}) {
    start(line);
    key(kern::Kdel);
    EXPECT_EQ(output(), line + "\n\n");
    EXPECT_EQ(run("kill $apid"), "");
  }
}

TEST_F(Root, DelInterruptsTheCommandAndNotTheShell) {
  for (int round = 0; round < 5; round++)
    for (const char* line : {"sleep 100", "cat", "while(test -d /) sleep 0", "sleep 100 | cat"}) {
      // As early as the command can have it: its process begins as a copy of the shell.
      start(line);
      key(kern::Kdel);
      ASSERT_EQ(output(), std::string(line) + "\n\n");
    }
  key('x');
  key(kern::Kdel);
  EXPECT_EQ(output(), "x\n");
  EXPECT_EQ(run("echo alive"), "alive\n");
}

TEST_F(Root, DelDoesNotWaitForTextOfOthers) {
  start("{ sleep 0.1; echo text } & cat | sleep 100");
  {
    std::lock_guard busy(kern::Drawlock);  // the text cannot be shown
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    const size_t before = guest::pids().size();
    key(kern::Kdel);
    for (char c : std::string("echo alive\n")) key(c);  // for the shell, although cat still waits
    for (int ms = 0; ms < 10000 && guest::pids().size() == before; ms++)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_LT(guest::pids().size(), before);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
  }
  EXPECT_TRUE(shows([] { return shown.find("alive\n") != shown.rfind("alive\n"); })) << shown;
  output();
  EXPECT_EQ(run("wait"), "");
}

// The keys come all at once, as after a moment in which the host was busy.
TEST_F(Root, ALineTypedRightAfterDelRuns) {
  int ran = 0;
  for (int i = 0; i < 10; i++) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));  // the shell waits for a line
    guest::Pause();
    key(i % 2 ? int32_t(kern::Kdel) : 3);  // control-C
    for (char c : std::string("echo alive\n")) key(c);
    guest::Resume();
    std::unique_lock lock(mu);
    ran += news.wait_for(lock, std::chrono::seconds(1), [] {
      return shown.ends_with("% ") && shown.find("alive\n") != shown.rfind("alive\n");
    });
    shown.clear();
  }
  EXPECT_GT(ran, 5);  // on a busy machine the shell may not have waited yet
}

TEST_F(Root, DelAsACommandEndsLeavesOnePromptALine) {
  for (int i = 0; i < 40; i++) {
    type("echo x");
    key('\n');
    ASSERT_TRUE(shows([] { return shown.starts_with("echo x\nx\n"); })) << i << shown;
    spin(std::chrono::microseconds(i * 25));
    key(kern::Kdel);
    ASSERT_TRUE(shows([] { return shown == "echo x\nx\n\n% " || shown == "echo x\nx\n% \n% "; }))
        << i << shown;
    output();
  }
}

TEST_F(Root, ControlDInACommandGivesUpThatAndNotTheSession) {
  for (const char* line : {"echo 'a\n", "{ echo a\n"}) {
    type(line);
    output("\t");
    key(kern::Keof);
    EXPECT_EQ(output(), "\nrc: unexpected end\n");
  }
  EXPECT_EQ(run("echo alive"), "alive\n");
}

TEST_F(Root, DelNeverLeavesAFileAside) {
  const fs::path keep = host / "usr/glenda/keep";
  fs::create_directories(keep);
  run("cd keep");
  for (int i = 0; i < 300; i++) {
    for (const char* name : {"a", "b"}) std::ofstream(keep / name) << name;
    type("mv a b");
    key('\n');
    std::this_thread::sleep_for(std::chrono::microseconds(i * 5));
    key(kern::Kdel);
    ASSERT_TRUE(shows([] { return shown == "mv a b\n\n% " || shown == "mv a b\n% \n% "; }))
        << i << shown;
    output();
    ASSERT_TRUE(fs::exists(keep / "b")) << i;
  }
  run("cd; rm -r keep");
}

// So many that the keyboard's file gives them in parts, which end anywhere.
TEST_F(Root, KeysThatComeAllAtOnceAreAllTyped) {
  for (int i = 0; i < 5; i++) {
    std::string text(size_t(i), 'x');
    for (int n = 0; n < 1000; n++) text += "€";
    text += '\n';
    const std::string line = "echo " + text;
    guest::Pause();
    for (std::string_view left = line; !left.empty();) {
      const auto next = base::decoderune(left);
      kern::Kbdkey(next.rune, true);
      left.remove_prefix(size_t(next.length));
    }
    guest::Resume();
    EXPECT_EQ(output(), line + text);
  }
}

TEST_F(Root, LinesAreEdited) {
  type("ec");
  for (int i = 0; i < 4; i++) key('\b');  // more than there is
  type("gone");
  key(kern::Knack);  // control-U
  type("echo one  two");
  key(0x17);  // control-W
  key(0x17);
  for (int32_t r : {1, 2, 0x1B, 0x1F}) key(r);
  constexpr int32_t composed[] = {kern::Kalt, kern::Kalt, 'o',         'e', kern::Kalt,
                                  '"',        'a',        kern::Khome, '\n'};
  for (int32_t r : composed) key(r);
  std::string text = output();
  EXPECT_EQ(text, "ec\b\bgone\b\b\b\becho one  two\b\b\b\b\b\b\b\boeä\noeä\n");
}

TEST_F(Root, RawKeysComeOneByOne) {
  std::vector<int32_t> keys = {kern::Khome,  kern::Kup,     kern::Kpgup, kern::Kprint, kern::Kleft,
                               kern::Kright, kern::Kpgdown, kern::Kins,  kern::Kend,   kern::Kdown,
                               kern::Kesc,   kern::Kdel,    kern::Kbs,   kern::Keof,   kern::Knack,
                               kern::Kbreak, U'é'};
  for (int i = 1; i <= 12; i++) keys.push_back(kern::KF + i);
  type("{ echo rawon >[1=3]; echo ready; head -n 1 >/tmp/keys } >[3]/dev/consctl");
  key('\n');
  output("ready\n");
  std::string expected;
  for (int32_t r : keys) {
    kern::Kbdkey(r, true);
    base::appendrune(expected, r);
  }
  key('\n');
  EXPECT_EQ(output(), "");  // no echo
  std::ifstream file(host / "tmp/keys");
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), expected + '\n');
}

constexpr uint32_t white = 0xFFFFFF, black = 0;

// Whether a pixel gets a colour on a white ground (a new window is black for a moment),
// while something is done again and again.
template <class F>
bool becomes(int x, int y, uint32_t colour, F again) {
  auto is = [x](int y, uint32_t colour) {
    return base::le<uint32_t>(&pixels.bytes[y * pixels.stride + 4 * x]) << 8 == colour << 8;
  };
  for (int ms = 0; ms < 10000; ms++) {
    {
      std::scoped_lock lock(kern::Drawlock, mu);
      if (is(y, colour) && is(y + 50, white)) return true;
    }
    again();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return false;
}
bool becomes(int x, int y, uint32_t colour) {
  return becomes(x, y, colour, [] {});
}

TEST_F(Root, PaintDrawsAndLeavesTheScreenAsItWas) {
  ASSERT_TRUE(becomes(100, 100, white));  // the kernel's text window
  type("paint");
  key('\n');
  EXPECT_TRUE(becomes(100, 100, black, [] {  // as soon as it looks at the mouse
    kern::Absmousetrack(100, 100, 0, 0);
    kern::Absmousetrack(100, 100, 1, 0);
  }));
  EXPECT_TRUE(becomes(200, 100, black, [] {  // again, as a full queue drops what comes
    kern::Absmousetrack(100, 100, 1, 0);
    kern::Absmousetrack(300, 100, 1, 0);
  }));

  kern::Screenresize(draw::Rect(0, 0, 800, 600));
  {
    std::unique_lock lock(mu);
    EXPECT_TRUE(
        news.wait_for(lock, std::chrono::seconds(10), [] { return pixels.stride == 800 * 4; }));
  }
  EXPECT_TRUE(becomes(200, 100, black));  // drawn again
  EXPECT_TRUE(becomes(700, 500, black, [] { kern::Absmousetrack(700, 500, 1, 0); }));

  for (char c : std::string_view("typed\n")) key(c);  // is not written over the picture
  key(kern::Kdel);
  EXPECT_EQ(output(), "paint\n\n");
  EXPECT_TRUE(becomes(200, 100, white));

  EXPECT_EQ(run("paint &"), "");
  EXPECT_TRUE(becomes(100, 100, black, [] { kern::Absmousetrack(100, 100, 1, 0); }));
  EXPECT_EQ(run("echo typed to the shell"), "typed to the shell\n");
  EXPECT_EQ(run("kill $apid"), "");
  EXPECT_TRUE(becomes(100, 100, white));
}

TEST_F(Root, ToneIsASine) {
  static std::vector<int16_t> played;
  kern::Audiodevopen = kern::Audiodevclose = [] {};
  kern::Audiodevwrite = [](kern::Bytes data) {
    auto samples = reinterpret_cast<const int16_t*>(data.data());
    played.insert(played.end(), samples, samples + data.size() / 2);
    return int64_t(data.size());
  };
  EXPECT_EQ(run("tone 1000 2"), "");
  ASSERT_EQ(played.size(), 2 * 2 * 44100u);
  for (size_t i = 0; i < played.size(); i++)
    ASSERT_NEAR(played[i], 10000 * std::sin(2 * M_PI * 1000 * double(i / 2) / 44100), 1.5) << i;
}

TEST_F(Root, DialJoinsAConnection) {
  int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(listener, 1), 0);
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  std::jthread peer([listener] {
    int fd = accept(listener, nullptr, nullptr);
    char buf[64];
    ssize_t n = read(fd, buf, sizeof buf);
    EXPECT_EQ(write(fd, "got ", 4) + write(fd, buf, size_t(n)), n + 4);
    close(fd);
    fd = accept(listener, nullptr, nullptr);
    linger reset{.l_onoff = 1};
    setsockopt(fd, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    close(fd);
  });
  const int port = ntohs(address.sin_port);
  EXPECT_EQ(run(fmt::format("echo hello | dial tcp!twice!{}", port)), "got hello\n");
  // It waits for its own processes only, not for what its shell has started.
  EXPECT_EQ(run(fmt::format("rc -c 'sleep 1000 & exec dial tcp!127.0.0.1!{}'", port)),
            "dial: connection reset by peer\n");
  EXPECT_EQ(run("echo typed behind it"), "typed behind it\n");
  shutdown(listener, SHUT_RDWR);  // ends a wait for who did not call
}

TEST_F(Root, TheSessionEndsAtControlD) {
  key(kern::Keof);
  output();
  EXPECT_TRUE(ended);
  EXPECT_EQ(exitstatus, "");
}

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  int result = RUN_ALL_TESTS();
  fflush(nullptr);
  _exit(result);  // the console's servers still run
}
