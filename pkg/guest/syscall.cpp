// System calls: what happens when a guest program executes SVC.
//
// R0 has the call's number; its arguments are words on the stack, behind the word
// at the stack pointer. Whatever the call reads is copied before the work begins,
// since the kernel gives the memory's token back on entry, and results are copied
// into guest memory when the work is done, with the token taken again. A result
// whose place has gone meanwhile is dropped.
//
// A failed call gives -1 and leaves its text as the process's error string.

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "base/bytes.h"
#include "pkg/guest/guest.h"
#include "pkg/guest/load.h"
#include "pkg/kern/kern.h"

namespace guest {

namespace {

constexpr size_t Maxargs = 65536;  // of a new program

[[noreturn]] void badaddr() { throw kern::Kerror{std::string(Ebadaddr)}; }

// Text for a buffer of n > 0 bytes, with its NUL.
std::string fit(std::string_view text, uint32_t n) {
  return std::string(text.substr(0, n - 1)) + '\0';
}

template <class T>
kern::Bytes bytesof(const T& v) {
  return {reinterpret_cast<const uint8_t*>(std::data(v)), std::size(v) * sizeof(*std::data(v))};
}

}  // namespace

// One call under way, and its access to the program's memory. Readers raise
// "bad address in syscall", and a fault when the stack itself is not there.
struct Call {
  Proc& p;
  uint32_t sp;

  uint32_t w(uint32_t i) {
    p.acquire();
    return p.CPU.read32(sp + 4 + 4 * i);
  }
  int32_t i(uint32_t n) { return int32_t(w(n)); }
  int64_t v(uint32_t n) { return int64_t(uint64_t(w(n + 1)) << 32 | w(n)); }

  std::string text(uint32_t addr) {
    p.acquire();
    auto s = p.CPU.Mem->String(addr);
    if (!s) badaddr();
    return std::move(*s);
  }
  std::string str(uint32_t n) { return text(w(n)); }
  std::string optstr(uint32_t n) { return w(n) ? str(n) : ""; }

  std::span<uint8_t> memory(uint32_t addr, uint32_t n, bool write) {
    p.acquire();
    auto bytes = p.CPU.Mem->Bytes(addr, n, write);
    if (!bytes) badaddr();
    return *bytes;
  }
  std::vector<uint8_t> in(uint32_t i, uint32_t n) {
    auto bytes = memory(w(i), n, false);
    return {bytes.begin(), bytes.end()};
  }
  void put(uint32_t addr, kern::Bytes data) {
    p.acquire();
    if (auto to = p.CPU.Mem->Bytes(addr, uint32_t(data.size()), true))
      base::putbytes(to->data(), data);
  }

  // The result of get(buffer), which fills its buffer of n bytes as far as it says.
  template <class F>
  Sysint fill(uint32_t i, uint32_t n, F get) {
    uint32_t addr = w(i);
    memory(addr, n, true);
    auto buf = std::make_unique_for_overwrite<uint8_t[]>(n);
    Sysint r = get(kern::Buffer(buf.get(), n));
    if (!r.Error) put(addr, {buf.get(), size_t(std::clamp<int64_t>(r.Value, 0, n))});
    return r;
  }

  Sysint exec();
  Sysint exits();
  Sysint pipe();
  Sysint fd2path();
  Sysint seek();
  Sysint errstr();
  Sysint await();
  Sysint nsec();

  using Handler = Sysint (*)(Call& c);
  struct Entry {
    const char* name;
    Handler run = nullptr;
  };
  static const Entry table[54];
};

// ---- Calls with more to do than passing on ----

Sysint Call::exec() {
  std::string name = str(0);
  std::vector<std::string> argv;
  size_t size = 0;
  for (uint32_t at = w(1);; at += 4) {
    uint32_t arg = base::le<uint32_t>(memory(at, 4, false).data());
    if (!arg) break;
    if (argv.size() == Maxargs) return fail("too many arguments");
    size += argv.emplace_back(text(arg)).size();
    if (size >= Stacksize) return fail("no free memory");
  }
  if (Err err = p.exec(name, std::move(argv))) return {-1, err};
  return done(p.CPU.R[0]);
}

static bool tracing() {
  static const bool on = [] {
    const char* v = std::getenv("GUEST_TRACE");
    return v && *v;
  }();
  return on;
}

Sysint Call::exits() {
  std::string message;
  if (uint32_t addr = w(0))
    if (auto s = p.CPU.Mem->String(addr)) message = std::move(*s);
  if (tracing()) p.trace(sp, 8, done());  // its memory is gone afterwards
  p.pexit(message);
  return done();
}

Sysint Call::pipe() {
  uint32_t to = w(0);
  memory(to, 8, true);
  int64_t fd[2];
  Sysint r = kern::Syspipe(fd);
  if (!r.Error) put(to, bytesof(std::array{int32_t(fd[0]), int32_t(fd[1])}));
  return r;
}

Sysint Call::fd2path() {
  auto [path, err] = kern::Sysfd2path(i(0));
  if (err) return {-1, err};
  uint32_t to = w(1), n = w(2);
  memory(to, n, true);
  if (n == 0) return done(-1);
  put(to, bytesof(fit(path, n)));
  return done();
}

Sysint Call::seek() {
  uint32_t to = w(0);
  memory(to, 8, true);
  Sysint r = kern::Sysseek(i(1), v(2), i(4));
  if (r.Error) return r;
  put(to, bytesof(std::array{r.Value}));
  return done();
}

Sysint Call::errstr() {
  uint32_t n = w(1);
  auto buf = memory(w(0), n, true);
  if (n == 0) return done(-1);
  std::string old(buf.begin(), std::ranges::find(buf, 0));
  std::ranges::copy(fit(p.Errstr, n), buf.begin());
  p.Errstr = old.substr(0, kern::ERRMAX - 1);
  return done();
}

Sysint Call::await() {
  return fill(0, w(1), [&](kern::Buffer buf) -> Sysint {
    auto record = p.await();
    if (!record) return {-1, record.err()};
    return {int64_t(record->copy(reinterpret_cast<char*>(buf.data()), buf.size())), {}};
  });
}

Sysint Call::nsec() {
  auto now = std::chrono::system_clock::now().time_since_epoch();
  std::ranges::copy(bytesof(std::array{int64_t(std::chrono::nanoseconds(now).count())}),
                    memory(w(0), 8, true).begin());
  return done();
}

// ---- All calls by number; those without a function do not exist any more ----

// clang-format off
const Call::Entry Call::table[54] = {
    {"Running"},
    {"_errstr"},
    {"Bind", [](Call& c) { return kern::Sysbind(c.str(0), c.str(1), c.i(2)); }},
    {"Chdir", [](Call& c) { return kern::Syschdir(c.str(0)); }},
    {"Close", [](Call& c) { return kern::Sysclose(c.i(0)); }},
    {"Dup", [](Call& c) { return kern::Sysdup(c.i(0), c.i(1)); }},
    {"Alarm", [](Call& c) { return done(c.p.alarm(c.w(0))); }},
    {"Exec", [](Call& c) { return c.exec(); }},
    {"Exits", [](Call& c) { return c.exits(); }},
    {"_fsession"},
    {"Fauth"},
    {"_fstat"},
    {"Segbrk"},
    {"_mount"},
    {"Open", [](Call& c) { return kern::Sysopen(c.str(0), c.i(1)); }},
    {"_read"},
    {"Oseek"},
    {"Sleep", [](Call& c) { return c.p.sleep(c.i(0)); }},
    {"_stat"},
    {"Rfork", [](Call& c) { return c.p.rfork(c.w(0)); }},
    {"_write"},
    {"Pipe", [](Call& c) { return c.pipe(); }},
    {"Create", [](Call& c) { return kern::Syscreate(c.str(0), c.i(1), c.w(2)); }},
    {"Fd2path", [](Call& c) { return c.fd2path(); }},
    {"Brk", [](Call& c) { return c.p.brk(c.w(0)); }},
    {"Remove", [](Call& c) { return kern::Sysremove(c.str(0)); }},
    {"_wstat"},
    {"_fwstat"},
    {"Notify", [](Call& c) {
       c.p.handler = c.w(0);
       return done();
     }},
    {"Noted", [](Call& c) { return c.p.noted(c.i(0)); }},
    {"Segattach"},
    {"Segdetach"},
    {"Segfree"},
    {"Segflush"},
    {"Rendez", [](Call& c) {
       auto [value, err] = kern::Sysrendezvous(c.w(0), c.w(1));
       return Sysint{int64_t(value), err};
     }},
    {"Unmount", [](Call& c) { return kern::Sysunmount(c.optstr(0), c.str(1)); }},
    {"_wait"},
    {"Semacquire", [](Call& c) { return c.p.semacquire(c.w(0), c.i(1), -1); }},
    {"Semrelease", [](Call& c) { return c.p.semrelease(c.w(0), c.i(1)); }},
    {"Seek", [](Call& c) { return c.seek(); }},
    {"Fversion"},
    {"Errstr", [](Call& c) { return c.errstr(); }},
    {"Stat", [](Call& c) {
       return c.fill(1, c.w(2), [&](kern::Buffer b) { return kern::Sysstat(c.str(0), b); });
     }},
    {"Fstat", [](Call& c) {
       return c.fill(1, c.w(2), [&](kern::Buffer b) { return kern::Sysfstat(c.i(0), b); });
     }},
    {"Wstat", [](Call& c) { return kern::Syswstat(c.str(0), c.in(1, c.w(2))); }},
    {"Fwstat", [](Call& c) { return kern::Sysfwstat(c.i(0), c.in(1, c.w(2))); }},
    {"Mount", [](Call& c) {
       return kern::Sysmount(c.i(0), c.i(1), c.str(2), c.i(3), c.optstr(4));
     }},
    {"Await", [](Call& c) { return c.await(); }},
    {""},
    {""},
    {"Pread", [](Call& c) {
       return c.fill(1, c.w(2), [&](kern::Buffer b) { return kern::Syspread(c.i(0), b, c.v(3)); });
     }},
    {"Pwrite", [](Call& c) { return kern::Syspwrite(c.i(0), c.in(1, c.w(2)), c.v(3)); }},
    {"Tsemacquire", [](Call& c) { return c.p.semacquire(c.w(0), true, std::max(0, c.i(1))); }},
    {"_nsec", [](Call& c) { return c.nsec(); }},
};
// clang-format on

// ---- Every call ----

// Shows the call to others until it ends, be it by a fault.
struct Proc::Busy {
  Busy(Proc& p, const char* name) : p(p) {
    p.psstate = name;
    p.insys = now();
  }
  ~Busy() {
    p.sysns += now() - p.insys.exchange(0);
    p.psstate = "";
  }
  static int64_t now() { return std::chrono::nanoseconds(Clock::now().time_since_epoch()).count(); }
  Proc& p;
};

void Proc::syscall() {
  Call call{*this, CPU.R[13]};
  uint32_t n = CPU.R[0];
  const Call::Entry entry = n < std::size(Call::table) ? Call::table[n] : Call::Entry{""};

  kern::Syscalls++;
  Sysint r;
  try {
    Busy busy(*this, entry.name);
    r = entry.run ? entry.run(call) : fail(fmt::format("system call {} not implemented", n));
  } catch (const kern::Kerror& e) {
    r = fail(e.Text);
  } catch (const std::bad_alloc&) {
    r = fail("no free memory");
  }
  if (exited) return;
  acquire();
  if (restarts(r.Error)) {
    if (tracing()) fmt::print(stderr, "{} {}: sys {} restarts\n", Pid, program.Text, n);
    CPU.Branch(CPU.R[15]);
    return;
  }
  if (r.Error) Errstr = r.Error.text().substr(0, kern::ERRMAX - 1);
  CPU.R[0] = uint32_t(r.Value);
  if (tracing()) trace(call.sp, n, r);
}

// A quiesced process makes an interrupted call again once it runs again.
bool Proc::restarts(const Err& err) {
  if (!err || !Kp->Quiesce || err.text() != kern::Eintr) return false;
  std::lock_guard lock(notemu);
  return !deliverable();
}

void Proc::trace(uint32_t sp, uint32_t n, const Sysint& r) {
  std::array<uint32_t, 3> w{};
  if (auto words = CPU.Mem->Bytes(sp + 4, sizeof w, false))
    std::memcpy(w.data(), words->data(), sizeof w);
  std::string why = r.Error ? " " + r.Error.text() : "";
  fmt::print(stderr, "{} {}: sys {}({:#x} {:#x} {:#x}) = {}{}\n", Pid, program.Text, n, w[0], w[1],
             w[2], r.Value, why);
}

}  // namespace guest
