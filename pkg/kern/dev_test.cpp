// What the common functions make of a table, and the root device.

#include "pkg/kern/kern_test.h"

namespace kern {
namespace {

constexpr Dirtab table[] = {
    {".", {5, 0, QTDIR}, 0, DMDIR | 0555},
    {"one", {6, 0, QTFILE}, 10, 0640},
    {"two", {7, 0, QTFILE}, 20, 0604},
    {"three", {8, 0, QTFILE}, 30, 0444},
};

class Devices : public KernTest {
 protected:
  Devices() { dir->Qid.Path = 5; }

  // The entries in one read.
  std::vector<Dir> list(size_t size) {
    std::vector<uint8_t> buf(size);
    size_t n = size_t(Devdirread(*dir, buf, table, Devgen));
    std::vector<Dir> dirs;
    for (Bytes left = Bytes(buf).first(n); !left.empty();)
      left = left.subspan(fcall::ConvM2D(left, dirs.emplace_back()));
    return dirs;
  }

  ChanRef dir = Devattach('/', {});
};

TEST_F(Devices, WalkTellsHowFarItCame) {
  auto walk = [&](Chan& c, std::vector<std::string_view> names) {
    up->Errstr.clear();
    auto w = Devwalk(c, names, table, Devgen);
    return w ? fmt::format("{} {}", w->Nqid, w->Clone ? int(w->Clone->Qid.Path) : -1) : up->Errstr;
  };
  EXPECT_EQ(walk(*dir, {}), "0 5");
  EXPECT_EQ(walk(*dir, {"."}), "1 5");
  EXPECT_EQ(walk(*dir, {"..", "two"}), "2 7");
  EXPECT_EQ(walk(*dir, {"one", "two"}), "1 -1");
  EXPECT_EQ(walk(*dir, {".", "four"}), "1 -1");
  EXPECT_EQ(walk(*dir, {"four"}), Enonexist);

  dir->Qid.Path = 9;  // the table is another directory's
  EXPECT_EQ(walk(*dir, {"one"}), Enonexist);
  dir->Qid = table[1].Qid;
  EXPECT_EQ(walk(*dir, {"one"}), Enotdir);
}

TEST_F(Devices, ReadsNeverSplitAnEntry) {
  EXPECT_EQ(errorof([&] { list(40); }), Eshort);
  std::vector<Dir> first = list(150), rest = list(150);
  ASSERT_EQ(first.size(), 2u);
  ASSERT_EQ(rest.size(), 1u);
  EXPECT_EQ(first[1].Name, "two");
  EXPECT_EQ(first[1].Length, 20);
  EXPECT_EQ(rest[0].Name, "three");
  EXPECT_TRUE(list(150).empty());
}

TEST_F(Devices, OpenChecksPermissions) {
  struct {
    int row;
    std::string user;
    int omode;
    std::string_view error;
  } cases[] = {
      {0, Eve, OREAD, ""},          {0, Eve, OREAD | OTRUNC, Eperm},
      {1, Eve, ORDWR | OTRUNC, ""}, {1, Eve, OEXEC, Eperm},
      {1, "other", OREAD, Eperm},   {2, "other", OREAD | OCEXEC, ""},
      {2, "other", OWRITE, Eperm},  {2, Eve, 4, Ebadarg},
  };
  for (const auto& t : cases) {
    up->User = t.user;
    ChanRef c = Devattach('/', {});
    c->Qid = table[t.row].Qid;
    EXPECT_EQ(errorof([&] { Devopen(std::move(c), t.omode, table, Devgen); }), t.error)
        << t.row << t.user;
  }
  // Every file's group is Eve.
  up->User = Eve;
  EXPECT_EQ(errorof([] { Devpermcheck("other", 0640, OREAD); }), "");
  EXPECT_EQ(errorof([] { Devpermcheck("other", 0640, OWRITE); }), Eperm);
}

TEST_F(Devices, RootServesItsDirectoriesAndFiles) {
  addbootfile("first", "", 0444);
  addbootfile("second", "contents", 0555);
  std::vector<uint8_t> buf(100);
  auto read = [&](Chan& c, int64_t offset) {
    return std::string(reinterpret_cast<char*>(buf.data()), size_t(Device(c).Read(c, buf, offset)));
  };
  ChanRef file = Namec("/boot/second", Aopen);
  EXPECT_EQ(read(*file, 0), "contents");
  EXPECT_EQ(read(*file, 6), "ts");
  EXPECT_EQ(read(*file, 8), "");
  EXPECT_EQ(read(*file, int64_t(1) << 32), "");
  EXPECT_EQ(errorof([&] { Device(*file).Write(*file, buf, 0); }), Egreg);
  EXPECT_EQ(Dirchanstat(*file).Length, 8);

  struct {
    std::string_view name;
    uint64_t path;
    std::string_view statname;
  } dirs[] = {{"/boot/..", 0, "/"},
              {"/bin/..", 0, "/"},
              {"/..", 0, "/"},
              {"/bin", 4, "bin"},
              {"/boot", 0x1000, "boot"},
              {"/mnt/factotum", 0x2001, "factotum"},
              {"/mnt/factotum/..", 0x2000, "mnt"}};
  for (const auto& t : dirs) {
    ChanRef c = Namec(t.name, Aopen);
    Dir d = Dirchanstat(*c);
    EXPECT_EQ(c->Qid.Path, t.path) << t.name;
    EXPECT_EQ(d.Name, t.statname);
    EXPECT_EQ(d.Mode, DMDIR | 0555) << t.name;
  }
  EXPECT_EQ(errorof([] { Namec("/bin/bin", Aopen); }), "file does not exist: '/bin/bin'");
  EXPECT_EQ(errorof([] { Namec("/boot", Aopen, OWRITE); }), "permission denied: '/boot'");

  ChanRef root = Namec("/", Aopen);
  std::vector<uint8_t> all(4096);
  std::string names;
  for (Bytes left = Bytes(all).first(size_t(Device(*root).Read(*root, all, 0))); !left.empty();) {
    Dir d;
    left = left.subspan(fcall::ConvM2D(left, d));
    names += d.Name + " ";
  }
  EXPECT_EQ(names, "boot mnt bin dev env fd n net net.alt proc rc root srv shr ");
}

}  // namespace
}  // namespace kern
