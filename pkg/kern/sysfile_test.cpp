// The file system calls, as a guest's requests reach them: through names,
// descriptors and the real small devices, and through a device of the test's own
// where one must misbehave.

#include <thread>

#include "pkg/kern/devtab.h"
#include "pkg/kern/kern_test.h"

namespace kern {
namespace {

using namespace std::string_literals;

Bytes bytes(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

class Files : public KernTest {
 protected:
  Files() {
    up->Egrp = Newegrp();
    ok(Sysbind("#e", "/env", MREPL | MCREATE));
  }

  int64_t ok(const Sysint& r) {
    EXPECT_FALSE(r.Error) << r.Error.text();
    return r.Value;
  }
  std::string failed(const Sysint& r) {
    EXPECT_EQ(r.Value, -1);
    EXPECT_EQ(r.Error.text(), up->Syserrstr);
    return r.Error.text();
  }
  void put(std::string_view name, std::string_view text) {
    int64_t fd = ok(Syscreate(name, OWRITE, 0666));
    EXPECT_EQ(ok(Syswrite(fd, bytes(text))), std::ssize(text));
    ok(Sysclose(fd));
  }
  std::string get(std::string_view name) {
    int64_t fd = ok(Sysopen(name, OREAD));
    std::string text(20000, 0);
    text.resize(size_t(ok(Sysread(fd, {reinterpret_cast<uint8_t*>(text.data()), text.size()}))));
    ok(Sysclose(fd));
    return text;
  }
};

TEST_F(Files, Smoke) {
  put("/env/x", "abc");
  EXPECT_EQ(get("/env/x"), "abc");
  int64_t fd[2];
  ok(Syspipe(fd));
  EXPECT_EQ(ok(Syswrite(fd[0], bytes("hello"))), 5);
  EXPECT_EQ(get("#d/1"), "hello");
}

}  // namespace
}  // namespace kern
