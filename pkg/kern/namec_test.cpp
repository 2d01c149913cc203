// Names, mount points and unions, on a device in which every call can fail.

#include <filesystem>
#include <random>

#include "pkg/kern/tree_test.h"

namespace kern::tree {
namespace {

class Names : public TreeTest {
 protected:
  Names() { bind("#T", "/n", MREPL | MCREATE); }
};

// The members of the union that a directory is read from.
std::string members(std::string_view name) {
  ChanRef c = Namec(name, Aopen);
  if (!c->Umh) return nodes[c->Qid.Path].name;
  std::string names;
  for (const Mount* m : c->Umh->Union) names += nodes[m->To->Qid.Path].name;
  return names;
}

// The directory that a file was found in.
std::string foundin(std::string_view name) {
  return nodes[nodes[Namec(name, Aopen)->Qid.Path].parent].name;
}

TEST_F(Names, ErrorsShowTheNameUpToWhatFailed) {
  std::string longdir(80, 'd');
  add("a/" + longdir + "/");
  struct {
    std::string name;
    Access amode;
    int omode;
    uint32_t perm;
    std::string error;
  } cases[] = {
      {"", Aopen, 0, 0, "empty file name"},
      {std::string("\0x", 2), Aopen, 0, 0, "empty file name"},
      {"#q", Aopen, 0, 0, "unknown device in # filename"},
      {"#", Aopen, 0, 0, "unknown device in # filename"},
      {"#T" + std::string(200, 'x'), Aopen, 0, 0, "file name syntax"},
      {"/n/a/zz/c", Aopen, 0, 0, "file does not exist: '/n/a/zz'"},
      {"#T/a//zz/c", Aopen, 0, 0, "file does not exist: '#T/a//zz'"},
      {"/n//x/b/c", Aopen, 0, 0, "not a directory: '/n//x'"},
      {"/n/x/.", Aopen, 0, 0, "not a directory: '/n/x/.'"},
      {"/n/x", Atodir, 0, 0, "not a directory: '/n/x'"},
      {"/n/a", Aopen, OEXEC, 0, "cannot exec directory: '/n/a'"},
      {"/n/a", Aopen, OWRITE, 0, "permission denied: '/n/a'"},
      {"/n/x/../y", Aopen, 0, 0, "not a directory: '/n/x'"},
      {"/n/a\tb", Aopen, 0, 0, "bad character in file name: '/n/a\tb'"},
      {"/n/a\x7F", Aopen, 0, 0, "bad character in file name: /n/a\x7F"},
      {"/n/new/", Acreate, 0, 0666, "create without DMDIR: '/n/new/'"},
      {"/", Acreate, 0, DMDIR, "file already exists"},
      {"/n/x", Acreate, OEXCL, 0666, "file already exists: '/n/x'"},
      {"/n/x/y/", Acreate, 0, DMDIR, "not a directory: '/n/x'"},
      {"/new", Acreate, 0, 0666, "permission denied: '/new'"},
      {"/n/a/" + longdir + "/no", Aopen, 0, 0, "file does not exist: '.../no'"},
      {"/n/a/" + longdir + longdir, Aopen, 0, 0,
       "file does not exist: '..." + std::string(32, 'd') + "'"},
  };
  for (const auto& t : cases)
    EXPECT_EQ(errorof([&] { Namec(t.name, t.amode, t.omode, t.perm); }), t.error) << t.name;
}

TEST_F(Names, SixteenNamesTravelAtOnce) {
  std::string name;
  for (int i = 0; i < 40; i++) name += "/d";
  add(name.substr(1) + "/");
  walks = 0;
  Namec("#T" + name, Atodir);
  EXPECT_EQ(walks, 3);
}

TEST_F(Names, DotdotStepsOutOfAMount) {
  bind("#T/a", "/n/a/b", MREPL);  // a circle
  ChanRef mnt = Namec("/n/a/b", Amount);
  ChanRef back = Namec("/n/a/b/b/b/../..", Atodir);
  EXPECT_TRUE(Eqchan(*back, *mnt));
  EXPECT_EQ(back->Path->S, "/n/a/b");
  EXPECT_TRUE(Eqchan(*Namec("/n/a/b/b/../../..", Atodir), *Namec("/n", Amount)));
  EXPECT_TRUE(Eqchan(*Namec("/n/a/../../..", Atodir), *up->Slash));
}

TEST_F(Names, UnionsAreSearchedInOrder) {
  bind("#T/A", "/n/D", MBEFORE);
  EXPECT_EQ(errorof([] { Namec("/n/D/new", Acreate, OWRITE, 0666); }),
            "mounted directory forbids creation: '/n/D/new'");
  bind("#T/B", "/n/D", MAFTER | MCREATE);
  EXPECT_EQ(members("/n/D"), "ADB");
  EXPECT_EQ(foundin("/n/D/f") + foundin("/n/D/h") + foundin("/n/D/g"), "ADB");
  Namec("/n/D/new", Acreate, OWRITE, 0666);
  EXPECT_EQ(foundin("/n/D/new"), "B");

  bind("/n/D", "/n/a", MBEFORE);  // brings the whole union
  EXPECT_EQ(members("/n/a"), "ADBa");
  EXPECT_EQ(errorof([] { bind("/n/D", "/n/a", MREPL | MCREATE); }), "inconsistent mount");

  unmount("#T/D", "/n/D");
  EXPECT_EQ(members("/n/D"), "AB");
  EXPECT_EQ(errorof([] { unmount("#T/D", "/n/D"); }), "not in union");
  unmount("", "/n/D");
  EXPECT_EQ(members("/n/D"), "D");
  EXPECT_EQ(errorof([] { unmount("", "/n/D"); }), "not mounted");
}

TEST_F(Names, UnionsThatAreBoundInCirclesStaySmall) {
  for (int i = 0; i < 5; i++)
    for (int order : {MBEFORE, MAFTER}) bind("/n/a", "/n/a", order);
  EXPECT_EQ(members("/n/a"), "aa");
  EXPECT_EQ(errorof([] { bind("/n/a", "/n/a", MAFTER | MCREATE); }), "inconsistent mount");

  for (int i = 0; i < 30; i++) {
    bind("/n/A", "/n/B", i % 2 ? MBEFORE : MAFTER);
    bind("/n/B", "/n/A", i % 2 ? MBEFORE : MAFTER);
  }
  EXPECT_LE(members("/n/A").size(), 100u);
}

TEST_F(Names, AFileIsBoundOnlyInPlaceOfAFile) {
  EXPECT_EQ(errorof([] { bind("/n/a", "/n/x", MREPL); }), "inconsistent mount");
  EXPECT_EQ(errorof([] { bind("/n/x", "/n/a", MREPL); }), "inconsistent mount");
  EXPECT_EQ(errorof([] { bind("/n/A/f", "/n/x", MBEFORE); }), "inconsistent mount");
  bind("/n/A/f", "/n/x", MREPL);
  bind("/n/B/f", "/n/x", MREPL);  // replaces the first
  EXPECT_EQ(foundin("/n/x"), "B");
  unmount("/n/B/f", "/n/x");
  EXPECT_EQ(foundin("/n/x"), "/");
}

TEST_F(Names, CreatingAFileThatIsThereOpensIt) {
  size_t before = nodes.size();
  EXPECT_EQ(Namec("/n/x", Acreate, OWRITE, 0666)->Qid.Path, Namec("/n/x", Aaccess)->Qid.Path);
  EXPECT_EQ(nodes.size(), before);
  EXPECT_EQ(Namec("/n/raced", Acreate, OWRITE, 0666)->Qid.Path, before);
  EXPECT_EQ(errorof([] { Namec("/n/a/raced", Acreate, OWRITE | OEXCL, 0666); }),
            "file already exists: '/n/a/raced'");
}

TEST_F(Names, ACopyKeepsUnionsOrderAndForbiddenDevices) {
  bind("#T/A", "/n/D", MBEFORE);
  bind("#T/B", "/n/a", MREPL);
  bind("#T/B", "/n/D", MAFTER);
  unmount("", "/n/a");
  Devmask(*up->Pgrp, true, "T/");
  auto order = [] {
    std::string names;
    for (const Mount& m : up->Pgrp->Mntorder)
      names += m.Umh->From->Path->S + "<" + m.To->Path->S + " ";
    return names;
  };
  std::string before = order();
  EXPECT_EQ(before, "/n<#T /n/D</n/D /n/D<#T/A /n/D<#T/B ");

  PgrpRef copy = Newpgrp();
  Pgrpcpy(*copy, *up->Pgrp);
  up->Pgrp = std::move(copy);
  EXPECT_EQ(order(), before);
  EXPECT_EQ(members("/n/D"), "ADB");
  EXPECT_EQ(errorof([] { Namec("#e", Aopen); }), "mount/attach disallowed");
  EXPECT_EQ(errorof([] { unmount("#e", "/n/D"); }), "not in union");  // may be named here
}

// Everything above, with each call of the device failing once: nothing may be
// left over, and a failure must leave the name space as it was or changed.
TEST_F(Names, NothingLeaksWhenADeviceFails) {
  auto work = [] {
    bind("#T/A", "/n/D", MBEFORE | MCREATE);
    bind("/n/D", "/n/a/b", MAFTER);
    Namec("/n/a/b/../../D/h", Aopen, ORDWR | ORCLOSE);
    Namec("/n/D/new", Acreate, OWRITE, 0666);
    Namec("/n/D/raced", Acreate, OWRITE, 0666);
    Dirchanstat(*Namec("/n/a/b", Aaccess));
    PgrpRef copy = Newpgrp();
    Pgrpcpy(*copy, *up->Pgrp);
    unmount("#T/D", "/n/D");
    unmount("", "/n/a/b");
  };
  std::string error = "none yet";
  for (int at = 1; !error.empty() || at < 50; at++) {
    int64_t before = livechans;
    PgrpRef fresh = Newpgrp();
    Pgrpcpy(*fresh, *up->Pgrp);
    std::swap(up->Pgrp, fresh);
    failat = at;
    error = errorof(work);
    failat = 0;
    std::swap(up->Pgrp, fresh);
    fresh.reset();
    ASSERT_EQ(livechans, before) << at << " " << error;
  }
}

TEST_F(Names, ManyTasksBindWalkAndCopyAtOnce) {
  std::atomic<int> running = 0;
  for (int task = 0; task < 8; task++) {
    running++;
    Kproc("binder", [&, task] {
      const char* dir = task % 2 ? "/n/D" : "/n/a";
      for (int i = 0; i < 300; i++) {
        bind(i % 2 ? "#T/A" : "/n/D", dir, i % 3);
        Namec("/n/D/f", Aopen);
        errorof([] { Namec("/n/a/b/../../D/../a/g", Aopen); });
        if (i % 5 == 0) errorof([&] { unmount("", dir); });
        if (i % 20 == 0) {
          PgrpRef copy = Newpgrp();
          Pgrpcpy(*copy, *up->Pgrp);
          EXPECT_EQ(copy->Mnthash.size(), 32u);
          if (i % 40 == 0) {
            std::scoped_lock lock(up->Grplk);
            std::swap(up->Pgrp, copy);
          }
        }
      }
      running--;
      running.notify_one();
    });
  }
  for (int n; (n = running) > 0;) running.wait(n);
}

TEST_F(Names, CleannameAgreesWithTheLibrary) {
  std::mt19937 random(1);
  for (int i = 0; i < 100000; i++) {
    std::string name;
    for (int n = int(random() % 12); n >= 0; n--) name += "/..ab"[random() % 5];
    while (name.starts_with("//")) name.erase(0, 1);  // the library may keep two
    std::string want = std::filesystem::path(name).lexically_normal();
    if (want.size() > 1 && want.ends_with('/')) want.pop_back();
    ASSERT_EQ(Cleanname(name), want) << name;
  }
  EXPECT_EQ(Cleanname("a/../#c"), "./#c");
  EXPECT_EQ(Cleanname("./#c"), "./#c");
  EXPECT_EQ(Cleanname("#c/a/.."), "#c");
  EXPECT_EQ(Cleanname(std::string("a/b\0/..", 7)), "a/b");
}

}  // namespace
}  // namespace kern::tree
