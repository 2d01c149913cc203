/*
 * Checks that closed channels hand their numbers on, that Cunique and addelem copy only what is
 * shared, and that a failing close hides no earlier error. The tests watch state from outside:
 * numbers, the reference count of up->Slash, the calls a fake device counts. So it matters when
 * each reference is dropped.
 */
#include "pkg/kern/chan.h"

#include "pkg/kern/kern_test.h"

namespace kern {
namespace {

class Channels : public KernTest {};

TEST_F(Channels, ClosedNumbersComeBackLatestFirst) {
  ChanRef a = Newchan(), b = Newchan(), c = Newchan(), given_up = Newchan();
  int fida = a->Fid, fidb = b->Fid, last = given_up->Fid;
  a.reset();
  b.reset();
  given_up->Fid = 0;  // its server may still use the number
  given_up.reset();
  ChanRef d = Newchan(), e = Newchan(), f = Newchan();
  EXPECT_EQ(d->Fid, fidb);
  EXPECT_EQ(e->Fid, fida);
  EXPECT_GT(f->Fid, last);
}

int closed;
// Walk finds nothing, so Cclone raises "clone failed"; Close raises too, while that first error is
// already dropping the channels.
const Dev stubborn = {
    .Dc = 'Z',
    .Name = "stubborn",
    .Attach = [](std::string_view) { return Newchan(); },
    .Walk = [](Chan&, Names) { return std::optional<Walkqid>(); },
    .Close =
        [](Chan&) {
          closed++;
          Error("the server does not answer");
        },
};

// The caller sees its own error, not that of a clean-up on the way.
TEST_F(Channels, AFailingCloseChangesNoError) {
  Devtab.push_back(&stubborn);
  closed = 0;
  std::string error = errorof([] {
    ChanRef c = Newchan();
    c->Type = int(Devtab.size()) - 1;
    // Two references but one Close: Putref reaches the device only when the count falls to 0.
    ChanRef shared = c.share();
    Cclone(*c);
  });
  EXPECT_EQ(error, "clone failed");
  EXPECT_EQ(up->Errstr, error);
  EXPECT_EQ(closed, 1);
  Devtab.pop_back();
}

TEST_F(Channels, CuniqueClonesOnlyWhatIsShared) {
  ChanRef c = up->Slash.share();
  Chan* shared = c.get();
  c = Cunique(std::move(c));
  EXPECT_NE(c.get(), shared);
  EXPECT_TRUE(Eqchan(*c, *shared));
  EXPECT_EQ(c->Path.get(), shared->Path.get());
  Chan* own = c.get();
  EXPECT_EQ(Cunique(std::move(c)).get(), own);
}

TEST_F(Channels, PathsGrowAndStepBack) {
  struct {
    std::string_view start;
    std::vector<std::string_view> elements;
    std::string_view name;
    // Length of Mtpt: one for the start and one per element. ".." drops one but never the first,
    // and "." adds none, so a, ., .., #b gives 2, 2, 1, 2.
    size_t points;
  } cases[] = {
      {"/", {"a", "b"}, "/a/b", 3},
      {"/", {"a", "b", ".."}, "/a", 2},
      {"/", {".."}, "/", 1},
      {"#c", {"foo", ".."}, "#c", 1},
      {"#/", {"x", ".."}, "#/", 1},
      {"#c", {"cons", "..", "x"}, "#c/x", 2},
      {"/", {"a", ".", "..", "#b"}, "/#b", 2},
  };
  for (auto& c : cases) {
    PathRef p = Newpath(c.start);
    for (auto element : c.elements) p = addelem(std::move(p), element);
    EXPECT_EQ(p->S, c.name);
    EXPECT_EQ(p->Mtpt.size(), c.points) << c.name;
  }
}

TEST_F(Channels, ASharedPathIsCopiedBeforeItChanges) {
  Chan& mountpoint = *up->Slash;
  int count = mountpoint.Count;
  PathRef p = addelem(Newpath("/"), "a", &mountpoint);
  PathRef q = addelem(p.share(), "b");
  EXPECT_EQ(p->S, "/a");
  EXPECT_EQ(q->S, "/a/b");
  // One reference is in p's list, the other in the copy made for q.
  EXPECT_EQ(mountpoint.Count, count + 2);
  EXPECT_EQ(addelem(p.share(), ".").get(), p.get());
  q.reset();
  p.reset();
  EXPECT_EQ(mountpoint.Count, count);
}

}  // namespace
}  // namespace kern
