// The console device: text between the kernel, its guests and the host.
//
// Besides the console itself it has what programs ask of a kernel: messages, the
// time, names, random bytes, the clipboard. Most files are one text, made anew for
// each read and served from the read's offset on.

#include <algorithm>
#include <mutex>
#include <thread>

#include "base/bytes.h"
#include "pkg/kern/consline.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/hostcall.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/print.h"

namespace kern {

static constexpr std::string_view kVersion = "Morvane 1\n";
static constexpr std::string_view kHostdomain = "morvane";
static constexpr uint64_t kFasthz = 1000;  // ticks a second
static constexpr int kNumsize = 12;        // a number's field and its blank
static constexpr int64_t kSnarfsize = 2 << 20;

enum {
  Qconsdir,
  Qbintime,
  Qcons,
  Qconsctl,
  Qdrivers,
  Qkmesg,
  Qkprint,
  Qhostdomain,
  Qhostowner,
  Qnull,
  Qosversion,
  Qrandom,
  Qreboot,
  Qshowfile,
  Qsnarf,
  Qsysname,
  Qsysstat,
  Qtime,
  Qzero,
  Qpellago,
  Qpid,
  Qppid,
  Quser,
  Qtermctl,
};

static constexpr Dirtab consdir[] = {
    {".", {.Path = Qconsdir, .Type = QTDIR}, 0, DMDIR | 0555},
    {"bintime", {.Path = Qbintime}, 32, 0664},
    {"cons", {.Path = Qcons}, 0, 0660},
    {"consctl", {.Path = Qconsctl}, 0, 0220},
    {"drivers", {.Path = Qdrivers}, 0, 0444},
    {"hostdomain", {.Path = Qhostdomain}, 48, 0664},
    {"hostowner", {.Path = Qhostowner}, 0, 0664},
    {"kmesg", {.Path = Qkmesg}, 0, 0440},
    {"kprint", {.Path = Qkprint, .Type = QTEXCL}, 0, DMEXCL | 0440},
    {"null", {.Path = Qnull}, 0, 0666},
    {"osversion", {.Path = Qosversion}, 0, 0444},
    {"pellago", {.Path = Qpellago}, 0, 0444},
    {"pid", {.Path = Qpid}, kNumsize, 0444},
    {"ppid", {.Path = Qppid}, kNumsize, 0444},
    {"random", {.Path = Qrandom}, 0, 0444},
    {"reboot", {.Path = Qreboot}, 0, 0664},
    {"showfile", {.Path = Qshowfile}, 0, 0220},
    {"snarf", {.Path = Qsnarf}, 0, 0666},
    {"sysname", {.Path = Qsysname}, 0, 0664},
    {"sysstat", {.Path = Qsysstat}, 0, 0666},
    {"termctl", {.Path = Qtermctl}, 0, 0666},
    {"time", {.Path = Qtime}, 78, 0664},
    {"user", {.Path = Quser}, 0, 0666},
    {"zero", {.Path = Qzero}, 0, 0444},
};

static std::atomic<uint32_t> snarfvers = 0;  // writes to the clipboard so far

static int consgen(Chan& c, std::string_view name, Table tab, int i, Dir& dp) {
  int n = Devgen(c, name, tab, i, dp);
  if (n == 1 && dp.Qid.Path == Qsnarf) dp.Qid.Vers = snarfvers;
  return n;
}

// ---- The clipboard ----

// What an open snarf file keeps: for a reader the clipboard as it was at offset 0,
// for a writer its text, which becomes the clipboard when the file is closed.
struct Snarf {
  Lock lk;
  std::string text;
};

static void needscreen() {
  if (!Screenputs.load()) Error(Egreg);
}

static int64_t readsnarf(Chan& c, Buffer buf, int64_t offset) {
  needscreen();
  std::string now = offset == 0 ? Hostcall(Clipread) : std::string();
  Snarf& s = c.aux<Snarf>();
  std::scoped_lock lock(s.lk);
  if (offset == 0) s.text = std::move(now);
  return Readstr(offset, buf, s.text);
}

static int64_t writesnarf(Chan& c, Bytes data, int64_t offset) {
  needscreen();
  int64_t most = kSnarfsize - 1;
  if (offset > most || std::ssize(data) > most - offset) Error(Etoobig);
  snarfvers++;
  Snarf& s = c.aux<Snarf>();
  std::scoped_lock lock(s.lk);
  s.text.resize(std::max(s.text.size(), size_t(offset) + data.size()));
  base::putbytes(base::bytesof(s.text).data() + offset, data);
  return std::ssize(data);
}

// ---- Texts ----

static std::string drivers() {
  std::string all;
  for (const Dev* d : Devtab) all += fmt::format("#{} {}\n", char(d->Dc), d->Name);
  return all.substr(0, 999);
}

static int64_t nanoseconds(auto time) {
  return std::chrono::duration_cast<std::chrono::nanoseconds>(time).count();
}

static std::string timetext() {
  uint64_t s = Seconds();
  return fmt::format("{:11} {:21} {:21} {:21} ", s, s * 1'000'000'000, Ticks(), kFasthz);
}

// As many of the four numbers as fit.
static int64_t readbintime(Buffer buf) {
  const uint64_t fields[] = {
      uint64_t(nanoseconds(std::chrono::system_clock::now().time_since_epoch())),
      Ticks(),
      kFasthz,
      uint64_t(nanoseconds(std::chrono::steady_clock::now() - tick0)),
  };
  size_t n = std::min(buf.size() / 8, std::size(fields));
  for (size_t i = 0; i < n; i++) base::putbe(&buf[8 * i], fields[i]);
  return int64_t(8 * n);
}

// One line a processor of the host. Only the system calls are counted.
static std::string sysstat() {
  static const unsigned processors = std::thread::hardware_concurrency();
  std::string all;
  for (unsigned i = 0; i < processors; i++) {
    const uint32_t fields[10] = {i, 0, 0, i == 0 ? uint32_t(Syscalls) : 0};
    for (uint32_t f : fields) all += fmt::format("{:11} ", f);
    all += '\n';
  }
  return all;
}

static int64_t readnumber(int64_t offset, Buffer buf, uint32_t value) {
  return Readstr(offset, buf, fmt::format("{:{}} ", value, kNumsize - 1));
}

// ---- Names ----

static Lock namelock;  // guards Sysname

static int64_t readsysname(int64_t offset, Buffer buf) {
  std::scoped_lock lock(namelock);
  return Readstr(offset, buf, Sysname);
}

static void writesysname(std::string_view text, int64_t offset) {
  if (offset != 0 || text.empty() || text.size() > 255) Error(Ebadarg);
  std::string_view name = cstr(text);
  if (name.ends_with('\n')) name.remove_suffix(1);
  std::scoped_lock lock(namelock);
  Sysname = name;
}

static void writehostowner(std::string_view text) {
  if (up->User != Eve) Error(Eperm);
  if (text.empty()) Error(Ebadarg);
  if (text.size() >= KNAMELEN) Error(Enamelong);
  std::string name(cstr(text));
  if (name == Eve) return;
  srvrenameuser(Eve, name);
  Eve = name;
  std::scoped_lock lock(up->Grplk);
  up->User = name;
}

// A process can only give its rights up.
static void writeuser(std::string_view text, int64_t offset) {
  while (!text.empty() && (text.back() == '\0' || text.back() == '\n')) text.remove_suffix(1);
  if (offset != 0 || text != "none") Error(Eperm);
  std::scoped_lock lock(up->Grplk);
  up->User = text;
}

// ---- Control ----

static void reboot(Bytes message) {
  enum { CMreboot, CMpanic };
  static constexpr Cmdtab rebootmsg[] = {{CMreboot, "reboot", 0}, {CMpanic, "panic", 0}};
  if (Lookupcmd(Parsecmd(message), rebootmsg).Index == CMpanic) Panic("/dev/reboot");
  Error(Egreg);
}

// Others may print between two pieces. The screen shows many of them at once, when the lock is
// released: nobody writes faster than it can, and whoever else draws need not wait for all.
static void writecons(std::string_view text) {
  static constexpr size_t kPiece = 256, kShown = 256 * kPiece;
  for (size_t at = 0; at < text.size();) {
    std::lock_guard drawn(Drawlock);
    do Consputs(text.substr(at, kPiece));
    while ((at += kPiece) % kShown != 0 && at < text.size());
  }
}

static std::atomic<bool> kprintinuse = false;

static void openkprint() {
  if (kprintinuse.exchange(true)) Error(Einuse);
  if (Queue* q = Kprintoq) return Qreopen(*q);
  auto q = Qopen(8192, Qcoalesce);
  Qnoblock(*q, true);
  Kprintoq = q.release();
}

static void closekprint() {
  if (Queue* q = Kprintoq) Qhangup(*q);
  kprintinuse = false;
}

static int64_t readkprint(Buffer buf) {
  Queue* q = Kprintoq;
  return q ? Qread(*q, buf) : 0;
}

// ---- The device ----

static ChanRef consopen(ChanRef c, int omode) {
  Devopencheck(*c, omode, consdir, consgen);
  switch (c->Qid.Path) {
    case Qconsctl:
      Openconsctl();
      break;
    case Qkprint:
      openkprint();
      c->Iounit = Qiomaxatomic;
      break;
    case Qsnarf:
      needscreen();
      if (Openmode(omode) == ORDWR) Error(Eperm);
      c->Aux = std::make_shared<Snarf>();
      break;
  }
  return Opened(std::move(c), omode);
}

static void consclose(Chan& c) {
  if (!(c.Flag & COPEN)) return;
  switch (c.Qid.Path) {
    case Qconsctl:
      return Closeconsctl();
    case Qkprint:
      return closekprint();
    case Qsnarf:
      if (c.Mode == OWRITE) Clipwrite(cstr(c.aux<Snarf>().text));
  }
}

static int64_t consread(Chan& c, Buffer buf, int64_t offset) {
  if (buf.empty()) return 0;
  switch (c.Qid.Path) {
    case Qconsdir:
      return Devdirread(c, buf, consdir, consgen);
    case Qbintime:
      return readbintime(buf);
    case Qcons:
      return Readconsole(buf);
    case Qdrivers:
      return Readstr(offset, buf, drivers());
    case Qhostdomain:
      return Readstr(offset, buf, kHostdomain);
    case Qhostowner:
      return Readstr(offset, buf, Eve);
    case Qkmesg:
      return Readstr(offset, buf, kmesg());
    case Qkprint:
      return readkprint(buf);
    case Qnull:
      return 0;
    case Qosversion:
      return Readstr(offset, buf, "2000");
    case Qpellago:
      return Readstr(offset, buf, kVersion);
    case Qpid:
      return readnumber(offset, buf, up->Pid);
    case Qppid:
      return readnumber(offset, buf, Parentpid(*up));
    case Qrandom:
      Randomread(buf);
      return std::ssize(buf);
    case Qsnarf:
      return readsnarf(c, buf, offset);
    case Qsysname:
      return readsysname(offset, buf);
    case Qsysstat:
      return Readstr(offset, buf, sysstat());
    case Qtermctl:
      return Readstr(offset, buf, Termctlread());
    case Qtime:
      return Readstr(offset, buf, timetext());
    case Quser:
      return Readstr(offset, buf, up->User);
    case Qzero:
      std::ranges::fill(buf, 0);
      return std::ssize(buf);
  }
  Print("consread {:#x}\n", c.Qid.Path);
  Error(Egreg);
}

static int64_t conswrite(Chan& c, Bytes data, int64_t offset) {
  std::string_view text = base::textof(data);
  switch (c.Qid.Path) {
    case Qbintime:
    case Qtime:
      Error(Egreg);
    case Qcons:
      writecons(text);
      break;
    case Qconsctl:
      text = text.substr(0, 255);
      Writeconsctl(text);
      break;
    case Qhostdomain:
      Error(Eperm);
    case Qhostowner:
      writehostowner(text);
      break;
    case Qnull:
      break;
    case Qreboot:
      reboot(data);
      break;
    case Qshowfile:
      Error("not implemented");
    case Qsnarf:
      return writesnarf(c, data, offset);
    case Qsysname:
      writesysname(text, offset);
      break;
    case Qsysstat:
      return 0;
    case Qtermctl:
      if (base::Err err = Termctlwrite(text)) Error(err.text());
      break;
    case Quser:
      writeuser(text, offset);
      break;
    default:
      Print("conswrite: {:#x}\n", c.Qid.Path);
      Error(Egreg);
  }
  return std::ssize(text);
}

const Dev consdevtab = {
    .Dc = 'c',
    .Name = "cons",
    .Reset = Printinit,
    .Tab = consdir,
    .Gen = consgen,
    .Open = consopen,
    .Close = consclose,
    .Read = consread,
    .Write = conswrite,
};

}  // namespace kern
