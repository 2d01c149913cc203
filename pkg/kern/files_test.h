// For tests that work as a guest does: through system calls.
#pragma once

#include <algorithm>
#include <thread>

#include "base/bytes.h"
#include "base/sync.h"
#include "pkg/kern/kern_test.h"

namespace kern {

inline Bytes bytes(std::string_view text) { return base::bytesof(text); }

// The value of a call that must succeed, or the error of one that must fail.
template <class T>
T ok(const Sysresult<T>& r) {
  EXPECT_FALSE(r.Error) << r.Error.text();
  return r.Value;
}
template <class T>
std::string failed(const Sysresult<T>& r) {
  EXPECT_TRUE(r.Error);
  EXPECT_EQ(r.Error.text(), up->Syserrstr);
  return r.Error.text();
}

// Why a file cannot be opened, without its name.
inline std::string refused(std::string_view name, int64_t mode) {
  std::string error = failed(Sysopen(name, mode));
  return error.substr(0, error.find(": '"));
}

// A descriptor that is closed at its end.
struct File {
  explicit File(int64_t fd = -1) : fd(fd) {}
  File(std::string_view name, int64_t mode) : fd(ok(Sysopen(name, mode))) {}
  File(File&& other) : fd(std::exchange(other.fd, -1)) {}
  File& operator=(File&& other) {
    std::swap(fd, other.fd);
    return *this;
  }
  ~File() {
    if (fd >= 0) ok(Sysclose(fd));
  }
  operator int64_t() const { return fd; }
  int64_t fd;
};

// The two ends of a new pipe.
inline std::pair<File, File> newpipe() {
  int64_t fd[2];
  ok(Syspipe(fd));
  return {File(fd[0]), File(fd[1])};
}

// Another process of the caller's groups. Its end waits until the process is gone.
class Process {
 public:
  explicit Process(std::function<void()> fn) {
    proc = Kproc("test", [this, fn] {
      fn();
      over_.set();
    });
  }
  ~Process() {
    over_.wait();
    while (proc.use_count() > 1) std::this_thread::yield();  // its task has it too
  }
  // Returns once it waits: for a wakeup, or for the host for the first time.
  void reachwait() const {
    while (proc->State != Wakeme && proc->wakefd < 0) std::this_thread::yield();
  }
  // Sends notes until it is over: a call that succeeds forgets the one that came meanwhile.
  void interrupt() {
    do Procinterrupt(*proc);
    while (!over_.waitfor(std::chrono::milliseconds(1)));
  }
  std::shared_ptr<Proc> proc;

 private:
  base::Event over_;
};

inline std::string readsome(int64_t fd, size_t most = 20000, int64_t offset = -1) {
  std::string text(most, 0);
  const int64_t n = ok(Syspread(fd, {reinterpret_cast<uint8_t*>(text.data()), most}, offset));
  text.resize(size_t(std::max<int64_t>(n, 0)));
  return text;
}
// Why nothing can be read into a buffer of this size.
inline std::string readerror(int64_t fd, size_t size = 100) {
  std::vector<uint8_t> buf(size);
  return failed(Sysread(fd, buf));
}
inline std::string get(std::string_view name) { return readsome(File(name, OREAD)); }
inline void put(std::string_view name, std::string_view text) {
  const File file(ok(Syscreate(name, OWRITE, 0666)));
  EXPECT_EQ(ok(Syswrite(file, bytes(text))), std::ssize(text));
}

// A conversation of a device, by the ctl file that its `clone` becomes.
struct Conversation {
  explicit Conversation(const std::string& device)
      : ctl(device + "clone", ORDWR), dir(device + readsome(ctl) + "/") {}

  void say(std::string_view message) { ok(Syswrite(ctl, bytes(message))); }
  std::string refuses(std::string_view message) { return failed(Syswrite(ctl, bytes(message))); }
  File open(std::string_view file, int64_t mode = ORDWR) {
    return File(dir + std::string(file), mode);
  }
  std::string text(std::string_view file) { return get(dir + std::string(file)); }

  File ctl, data;
  const std::string dir;
};

// The entries that an open directory still has, read through a buffer of this
// size, and after them the error that ended the listing, if any.
inline std::vector<Dir> entries(int64_t fd, size_t size = 8192, std::string* error = nullptr) {
  std::vector<Dir> all;
  std::vector<uint8_t> buf(size);
  for (;;) {
    Sysint n = Sysread(fd, buf);
    if (error) *error = n.Error.text();
    if (n.Value <= 0) return all;
    for (Bytes left = Bytes(buf).first(size_t(n.Value)); !left.empty();) {
      uint32_t used = fcall::ConvM2D(left, all.emplace_back());
      if (used == 0) ADD_FAILURE() << "an entry is cut";
      if (used == 0) return all;
      left = left.subspan(used);
    }
  }
}
// All entries of a directory.
inline std::vector<Dir> entries(std::string_view name, size_t size = 8192) {
  return entries(File(name, OREAD), size);
}
using fcall::packed;  // an entry as Syswstat takes it
inline std::string names(const std::vector<Dir>& dirs) {
  std::string all;
  for (const Dir& d : dirs) all += (all.empty() ? "" : " ") + d.Name;
  return all;
}
inline std::string list(std::string_view name) { return names(entries(name)); }

}  // namespace kern
