#include <cstdlib>

#include "pkg/kern/files_test.h"

namespace kern {
namespace {

using namespace std::string_literals;

class Variables : public KernTest {
 protected:
  Variables() {
    up->Egrp = Newegrp();
    ok(Sysbind("#e", "/env", MREPL | MCREATE));
  }
};

TEST_F(Variables, AreFiles) {
  put("/env/x", "abc");
  const File fd("/env/x", ORDWR);
  ok(Syspwrite(fd, bytes("d"), 5));
  EXPECT_EQ(readsome(fd), "abc\0\0d"s);
  EXPECT_EQ(readsome(fd, 10, 6), "");
  File("/env/x", OREAD | OTRUNC);
  EXPECT_EQ(readsome(fd, 10, 0), "");

  for (auto name : {"y", "z"}) put("/env/"s + name, name);
  EXPECT_EQ(list("/env"), "x y z");
  ok(Sysremove("/env/x"));
  EXPECT_EQ(list("/env"), "z y");
  EXPECT_EQ(failed(Syspread(fd, {}, 0)), Enonexist);
  EXPECT_EQ(failed(Syswrite(fd, bytes("x"))), Enonexist);
  File("/env/y", OREAD | ORCLOSE);
  EXPECT_EQ(list("/env"), "z");
}

TEST_F(Variables, HaveLimits) {
  int64_t fd = ok(Syscreate("/env/x", ORDWR, 0666));
  std::string most(16300, 'm');
  ok(Syspwrite(fd, bytes(most), 0));
  struct {
    int64_t offset;
    std::string_view data;
  } toobig[] = {{16300, "x"}, {1, most}, {int64_t(1) << 32, "x"}, {INT64_MAX, "x"}};
  for (const auto& t : toobig) {
    EXPECT_EQ(failed(Syspwrite(fd, bytes(t.data), t.offset)), Etoobig) << t.offset;
  }
  EXPECT_EQ(readsome(fd, 10, int64_t(1) << 32), "");
  EXPECT_EQ(readsome(fd, 20000, 0), most);
  EXPECT_EQ(
      failed(Syscreate("/env/" + std::string(128, 'n'), OWRITE, 0666)).substr(0, Enamelong.size()),
      Enamelong);
  EXPECT_EQ(failed(Sysopen("/env", OWRITE)), "permission denied: '/env'");
  EXPECT_EQ(failed(Sysopen("#ex", OREAD)), Ebadarg);
}

TEST_F(Variables, AreCopiedWithTheirGroup) {
  put("/env/gone", "");
  put("/env/x", "old");
  const File open("/env/x", OREAD);
  ok(Sysremove("/env/gone"));
  EgrpRef copy = Newegrp();
  Envcpy(*copy, *up->Egrp);
  put("/env/x", "new");
  put("/env/y", "");
  std::swap(up->Egrp, copy);
  EXPECT_EQ(get("/env/x"), "old");
  EXPECT_EQ(list("/env"), "x");
  put("/env/z", "other");
  EXPECT_EQ(readsome(open), "old");  // what was open is the same variable

  const int64_t removes = ok(Sysopen("/env/x", OREAD | ORCLOSE));
  up->Egrp = Newegrp();
  ok(Sysclose(removes));  // there is nothing here to remove
  EXPECT_EQ(list("/env"), "");
}

TEST_F(Variables, OfTheHostAreThereWithoutAGroup) {
  std::string name(200, 'N');
  setenv("EQUALS", "x=y", 1);
  setenv(name.c_str(), "long", 1);
  up->Egrp.reset();
  EXPECT_EQ(get("/env/EQUALS"), "x=y");
  EXPECT_EQ(get("/env/" + name), "long");
  setenv("EQUALS", "later", 1);
  EXPECT_EQ(get("#e/EQUALS"), "x=y");
}

}  // namespace
}  // namespace kern
