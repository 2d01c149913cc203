// The pipe device: each attach makes a new pipe, a directory with two files, and
// what is written to one is read from the other.
//
// A pipe is two queues, one a direction. The last close of a file hangs up the
// queue that the other file reads, so its readers get what is left and then the
// end of file, and closes the queue that it read itself, so that writers fail and
// get an interruption. When both files are closed the queues start afresh. The
// pipe lives as long as a channel refers to it.
//
// Lock order: the pipe's lock before a queue's. Nothing sleeps while it holds it.

#include <atomic>
#include <mutex>

#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

constexpr int64_t kQueuesize = 32768;

// The files of a pipe, in the low bits of a qid's path; the pipe's number is above.
enum { Qdir, Qdata0, Qdata1 };
constexpr uint64_t kFilemask = 31;
constexpr int kNumbershift = 6;
constexpr std::string_view names[] = {".", "data", "data1"};

namespace {
struct Pipe {
  // By the file that reads from it, data or data1.
  std::unique_ptr<Queue> queue[2] = {Qopen(kQueuesize, 0), Qopen(kQueuesize, 0)};
  Lock lk;
  int opened[2] = {0, 0};  // under lk: open channels on each file
};
}  // namespace

static int fileof(const Chan& c) { return int(c.Qid.Path & kFilemask); }
static Queue& inqueue(Chan& c) { return *c.aux<Pipe>().queue[fileof(c) == Qdata1]; }
static Queue& outqueue(Chan& c) { return *c.aux<Pipe>().queue[fileof(c) == Qdata0]; }

static void describe(Chan& c, int file, Dir& dp) {
  Qid qid{.Path = (c.Qid.Path & ~kFilemask) | uint64_t(file),
          .Type = file == Qdir ? QTDIR : QTFILE};
  int64_t length = file == Qdir ? 0 : Qlen(*c.aux<Pipe>().queue[file - Qdata0]);
  Devdir(c, qid, names[file], length, Eve, file == Qdir ? 0555 : 0600, dp);
}

static int pipegen(Chan& c, std::string_view, Table, int i, Dir& dp) {
  int file = i == DEVDOTDOT ? Qdir : i + 1;
  if (file > Qdata1) return -1;
  describe(c, file, dp);
  return 1;
}

static ChanRef pipeattach(std::string_view spec) {
  static std::atomic<uint32_t> number = 0;
  ChanRef c = Devattach('|', spec);
  c->Aux = std::make_shared<Pipe>();
  c->Qid.Path = uint32_t(++number << kNumbershift);
  return c;
}

static int64_t pipestat(Chan& c, Buffer buf) {
  Dir dir;
  describe(c, fileof(c), dir);
  uint32_t n = fcall::ConvD2M(dir, buf);
  if (n == 0) Error(Estatsmall);
  return n;
}

static ChanRef pipeopen(ChanRef c, int omode) {
  if (Isdir(*c)) {
    if (omode != OREAD) Error(Ebadarg);
    return Opened(std::move(c), omode);
  }
  ChanRef file = Opened(std::move(c), omode);
  file->Iounit = Qiomaxatomic;
  Pipe& p = file->aux<Pipe>();
  std::lock_guard lock(p.lk);
  ++p.opened[fileof(*file) - Qdata0];
  return file;
}

static void pipeclose(Chan& c) {
  if (Isdir(c) || !(c.Flag & COPEN)) return;
  Pipe& p = c.aux<Pipe>();
  std::lock_guard lock(p.lk);
  if (--p.opened[fileof(c) - Qdata0] == 0) {
    Qhangup(outqueue(c));
    Qclose(inqueue(c));
  }
  if (p.opened[0] == 0 && p.opened[1] == 0) {
    for (auto& queue : p.queue) Qreopen(*queue);
  }
}

static int64_t piperead(Chan& c, Buffer buf, int64_t) {
  return Isdir(c) ? Devdirread(c, buf, {}, pipegen) : Qread(inqueue(c), buf);
}

static BlockRef pipebread(Chan& c, int64_t n, int64_t offset) {
  return Isdir(c) ? Devbread(c, n, offset) : Qbread(inqueue(c), n);
}

// A failure interrupts the writer too: a program that does not look at results
// should not write on for ever.
template <class F>
static int64_t writing(F write) {
  try {
    return write();
  } catch (const Kerror&) {
    Procinterrupt(*up);
    throw;
  }
}

static int64_t pipewrite(Chan& c, Bytes data, int64_t) {
  return writing([&] { return Qwrite(outqueue(c), data); });
}

int64_t Pipepass(Chan& c, BlockRef b) {
  return writing([&] { return Qbwrite(outqueue(c), std::move(b)); });
}

// The messages of a mount always have room: a process has only one under way.
static void pipebwrite(Chan& c, BlockRef& b) { Qbwrite(outqueue(c), std::move(b), false); }

const Dev pipedevtab = {
    .Dc = '|',
    .Name = "pipe",
    .Gen = pipegen,
    .Attach = pipeattach,
    .Stat = pipestat,
    .Open = pipeopen,
    .Close = pipeclose,
    .Read = piperead,
    .Bread = pipebread,
    .Write = pipewrite,
    .Bwrite = pipebwrite,
};

}  // namespace kern
