#include "cmd/morvane/settings.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "base/task.h"
#include "cmd/morvane/home.h"
#include "cmd/morvane/session.h"

namespace fs = std::filesystem;
using draw::Point;
using screen::Termsettings;

namespace {

struct Settings : testing::Test {
  Settings() { path = *maketemp() + "/data/settings.json"; }
  ~Settings() { removetemp(); }

  screen::Options options(const std::string& user = "glenda") {
    warning.clear();
    return screenoptions(path, user, [this](const base::Err& err) { warning = err.text(); });
  }
  std::string path, warning;
};

TEST_F(Settings, AreKeptForEachUser) {
  EXPECT_FALSE(
      options().OnSave({.Scale = 0, .Window = {800, 600}, .Screen = screen::ScreenFullHD}));
  EXPECT_FALSE(options("alice").OnSave({.Scale = 2.5}));
  EXPECT_EQ(*readfile(path),
            "{\n\t\"users\": {\n\t\t\"alice\": {\n\t\t\t\"scale\": 2.5\n\t\t},\n\t\t\"glenda\": {\n"
            "\t\t\t\"scale\": 0.0,\n\t\t\t\"window\": \"800x600\",\n"
            "\t\t\t\"screen\": \"fullhd\"\n\t\t}\n\t}\n}\n");
  auto o = options();
  EXPECT_EQ(o.Scale, 0);
  EXPECT_EQ(o.Geometry, "800x600");
  EXPECT_EQ(o.ScreenSize, screen::ScreenFullHD);
  EXPECT_EQ(o.Saved->Window, Point(800, 600));

  EXPECT_FALSE(options().OnSave({}));  // the defaults need no entry
  EXPECT_FALSE(options("alice").OnReset());
  EXPECT_EQ(*readfile(path), "{\n\t\"users\": {}\n}\n");
}

TEST_F(Settings, IgnoreWhatNoScreenCanHave) {
  struct {
    std::string entry;
    double scale;
    std::string geometry;
  } cases[] = {
      {R"("scale": 0.05, "window": "63x480")", 1, ""},
      {R"("SCALE": 16, "Window": "+64x16384", "colour": "red")", 16, "64x16384"},
      {R"("scale": 17, "window": "640x16385")", 1, ""},
      {R"("window": "800X600", "screen": "huge")", 1, ""},
  };
  for (auto& c : cases) {
    ASSERT_FALSE(replacefile(path, R"({"Users": {"glenda": {)" + c.entry + "}}}"));
    auto o = options();
    EXPECT_EQ(o.Scale, c.scale) << c.entry;
    EXPECT_EQ(o.Geometry, c.geometry) << c.entry;
    EXPECT_EQ(o.ScreenSize, Point()) << c.entry;
    EXPECT_EQ(warning, "");
  }
}

// Several Morvanes may run at once.
TEST_F(Settings, AreSavedByOneProgramAfterTheOther) {
  constexpr int kPrograms = 4;
  for (int i = 0; i < kPrograms; i++) {
    if (fork() > 0) continue;
    bool failed = false;
    for (int n = 0; n < 50; n++) {
      std::string user = fmt::format("user{}", i);
      if (n % 2) failed |= bool(options(user).OnReset());
      failed |= bool(options(user).OnSave({.Scale = 2}));
    }
    _exit(failed);
  }
  for (int i = 0; i < kPrograms; i++) {
    int status;
    wait(&status);
    EXPECT_EQ(status, 0);
  }
  for (int i = 0; i < kPrograms; i++) EXPECT_EQ(options(fmt::format("user{}", i)).Scale, 2) << i;
}

TEST_F(Settings, NeverOverwriteADamagedFile) {
  for (const char* text :
       {"{\"users\": {", "[]", R"({"users": "glenda"})", R"({"users": {"alice": 2}})"}) {
    ASSERT_FALSE(replacefile(path, text));
    auto o = options();
    EXPECT_TRUE(warning.starts_with(path + ": ")) << text << warning;
    EXPECT_EQ(o.Scale, 1);
    EXPECT_TRUE(o.OnSave({.Scale = 2}));
    EXPECT_TRUE(o.OnReset());
    EXPECT_EQ(*readfile(path), text);
  }
}

// A root with a file and a folder for new users.
struct Root : fs9p::Tree {
  std::optional<fs9p::Info> stat(std::string_view path) override {
    if (path == "usr/glenda" || path == "usr/glenda/lib") return fs9p::Info{};
    if (path == "usr/glenda/lib/profile") return fs9p::Info{.dir = false, .perm = 0444, .size = 4};
    return {};
  }
  base::Result<std::vector<std::string>> list(std::string_view path) override {
    return path == "usr/glenda" ? std::vector<std::string>{"lib"}
                                : std::vector<std::string>{"profile"};
  }
  base::Result<fs9p::Contents> read(std::string_view) override {
    if (damaged) return base::Err("damaged");
    return fs9p::Contents{'h', 'i', '!', '\n'};
  }
  bool damaged = false;
};

TEST_F(Settings, AHomeAppearsWholeOrNotAtAll) {
  Root root;
  std::string usr = fs::path(path).parent_path() / "usr", home = usr + "/alice";
  root.damaged = true;
  EXPECT_EQ(makehome(root, usr, "alice").text(), "usr/glenda/lib/profile: damaged");
  EXPECT_FALSE(fs::exists(home));

  root.damaged = false;
  EXPECT_FALSE(makehome(root, usr, "alice"));
  EXPECT_EQ(*readfile(home + "/lib/profile"), "hi!\n");
  EXPECT_EQ(fs::status(home + "/lib/profile").permissions() & fs::perms::owner_write,
            fs::perms::owner_write);
  EXPECT_EQ(std::distance(fs::directory_iterator(usr), {}), 1) << "nothing else is left";

  fs::remove_all(home + "/lib");
  EXPECT_FALSE(makehome(root, usr, "alice"));
  EXPECT_FALSE(fs::exists(home + "/lib")) << "a home that exists is left alone";
}

TEST(Temporary, FolderGoesWhileLastFilesCome) {
  const std::string folder = *maketemp();
  std::thread guest = base::spawn("guest", [dir = open(folder.c_str(), O_PATH | O_CLOEXEC)] {
    for (int n = 0; n < 2000; n++)
      close(openat(dir, std::to_string(n).c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0666));
    close(dir);
  });
  while (fs::is_empty(folder)) std::this_thread::yield();
  removetemp();
  guest.join();
  EXPECT_FALSE(fs::exists(folder));
}

TEST(Commandline, IsReadOrRefused) {
  struct {
    std::vector<std::string> args;
    std::string want;  // root, user, usr, tmp, program; or the first line of what is printed
  } cases[] = {
      {{"-u", "alice", "-tmp=/t", "root.zip", "/bin/ls", "-l"}, "root.zip alice  /t /bin/ls -l"},
      {{"--usr", "/u", "--", "-"}, "- glenda /u "},
      {{"-", "-x"}, "- glenda   -x"},
      {{"-h"},
       "usage: Morvane [-u user] [-tmp dir] [-usr dir] [root|root.zip|- [program [arg...]]]"},
      {{"-x"}, "Morvane: there is no option -x"},
      {{"-u"}, "Morvane: option -u needs a value"},
      {{"-u", "..", "-"}, "Morvane: \"..\" is no user name"},
      {{"-u", "a/b", "-"}, "Morvane: \"a/b\" is no user name"},
  };
  for (auto& c : cases) {
    auto s = parseargs(c.args);
    if (!s) {
      std::string text = s.err().text();
      EXPECT_EQ(text.substr(0, text.find('\n')), c.want);
      EXPECT_NE(text.find("usage: "), text.npos);
      continue;
    }
    std::string got = fmt::format("{} {} {} {}", s->root, s->user, s->usr, s->tmp);
    for (auto& arg : s->argv) got += " " + arg;
    EXPECT_EQ(got, c.want);
  }
}

}  // namespace
