// One connection to a 9P server, used by any number of processes at once.
//
// Each process sends its own request and waits. Whoever finds nobody reading
// becomes the reader: it takes replies off the channel, gives each to the process
// whose tag it carries, and goes on until its own has come. Then it hands the
// reading to a process that sleeps. Replies stay in the blocks they came in, and
// each process unpacks its own.
//
// A server may stop reading until its answers are read. So no process waits for
// room to write: the first that comes writes, also what others leave behind it in
// the meantime, and when the channel is full, a process of the connection's own
// goes on. It gets no notes, so a message that has been begun is always finished.
//
// A note does not simply end a wait, since the server may be working on the
// request. It sends a Tflush; what is answered first, the request or the flush,
// ends the wait. A server may answer neither. The few further flushes that more
// notes send are all it gets, and a process whose deadline has passed, or that is
// being put to rest, leaves. What it leaves unanswered stays queued without a
// waiter. A flush owns the request that it names, and a request owns its tag: so
// no tag is used again while a Tflush for it is on its way.
//
// Lk is held over wakeups, so the sleepers' condition reads only atomics. A
// process looks at its request under Lk before it leaves: the one that woke it is
// then done with it.

#include "pkg/kern/mntrpc.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <deque>
#include <exception>
#include <mutex>
#include <vector>

#include "base/task.h"
#include "base/timer.h"
#include "pkg/kern/dev.h"
#include "pkg/kern/error.h"
#include "pkg/kern/proc.h"
#include "pkg/kern/sys.h"

namespace kern {

using fcall::Fcall;

static constexpr uint32_t kMsize = 32768 + fcall::IOHDRSZ;  // what we propose
static constexpr uint32_t kVersionsize = 8192 + fcall::IOHDRSZ;
static constexpr uint32_t kLeastmsize = 256, kMostmsize = 1 << 20;
static constexpr std::string_view kVersion = "9P2000";
static constexpr std::string_view Emountrpc = "mount rpc error";

static constexpr int kFlushes = 8;  // most for one request while the server says nothing

// ---- Requests ----

namespace {

// The tags of a connection. 0 and NOTAG are never used.
class Tags {
 public:
  uint16_t take() {  // 0 when there is none left
    std::scoped_lock held(lock_);
    auto word = std::ranges::find_if(used_, [](uint64_t w) { return ~w != 0; });
    if (word == used_.end()) {
      if (used_.size() == 65536 / 64) return 0;
      word = used_.insert(word, used_.size() == 65536 / 64 - 1 ? uint64_t(1) << 63 : 0);
    }
    int bit = std::countr_one(*word);
    *word |= uint64_t(1) << bit;
    return uint16_t((word - used_.begin()) * 64 + bit);
  }
  void give(uint16_t tag) {
    std::scoped_lock held(lock_);
    used_[tag / 64] &= ~(uint64_t(1) << tag % 64);
  }

 private:
  Lock lock_;
  std::vector<uint64_t> used_ = {1};  // a bit for each
};

struct Mntrpc;
using RpcRef = std::shared_ptr<Mntrpc>;

// A request that a server has not answered, or its answer.
struct Mntrpc {
  explicit Mntrpc(Tags& tags, RpcRef flushed = nullptr)
      : tags(tags), Tag(tags.take()), Flushed(std::move(flushed)) {}
  ~Mntrpc() {
    if (Tag) tags.give(Tag);
  }

  Tags& tags;
  const uint16_t Tag;              // 0: it cannot be sent
  const RpcRef Flushed;            // of a flush: the request that it is to end
  Rendez* Z = nullptr;             // where its process sleeps; null when nobody waits
  std::atomic<bool> Done = false;  // answered, flushed or failed
  BlockRef B;                      // the answer
  std::string Error;               // why there is none; empty: it was flushed
};

// A request on its way out.
struct Message {
  RpcRef R;
  BlockRef B;  // what has not been written
  bool Begun = false;
};

}  // namespace

struct Mnt {
  Chan& C;  // carries the messages
  const uint32_t Msize;
  Tags tags;

  Lock Lk;                           // guards what follows, and queued requests
  std::vector<RpcRef> Queue;         // without an answer yet
  std::deque<Message> Out;           // not begun yet, in order
  bool Writing = false;              // somebody writes
  std::atomic<Proc*> Rip = nullptr;  // who reads
  std::atomic<bool> Dead = false;    // a message was broken: nothing more can be understood

  std::atomic<uint64_t> Heard = 0;  // how often something came in

  BlockRef Q;   // the reader's: bytes that came in and are not given out
  Message Now;  // the writer's

  // Writes where others would have to wait; made when it is first needed, by the writer.
  std::shared_ptr<Proc> Writer;
  std::thread Writertask;
  std::atomic<bool> Full = false;  // it is the writer now
};

static std::string_view pathof(const Chan& c) {
  return c.Path ? std::string_view(c.Path->S) : "<nil path>";
}

static Mnt& mntchk(Chan& c) {
  if (!c.Mchan || !c.Mchan->Mux) Panic("mntchk 1: nil mchan c {}", pathof(c));
  return *c.Mchan->Mux;
}

uint32_t Mntmsize(Chan& c) { return mntchk(c).Msize; }

// Ends a request, if it has not ended, and the one that it flushes; Lk is held.
static void finish(Mnt& m, RpcRef r, std::string_view error) {
  for (; r; r = r->Flushed) {
    if (r->Done) continue;
    r->Error = error;
    r->Done = true;
    std::erase(m.Queue, r);
    if (r->Z) Wakeup(*r->Z);
  }
}

// The server makes no sense, or cannot make sense of us: this is the end for all.
static void condemn(Mnt& m, std::string_view error) {
  std::scoped_lock lock(m.Lk);
  m.Dead = true;
  m.Out.clear();
  while (!m.Queue.empty()) finish(m, m.Queue.back(), error);
  if (Proc* reader = m.Rip; reader && reader != up) Procinterrupt(*reader);
}

// ---- Writing ----

// Takes the next message, or ends the writing when there is none.
static bool nextmessage(Mnt& m) {
  std::scoped_lock lock(m.Lk);
  m.Writing = !m.Out.empty();
  if (!m.Writing) return false;
  m.Now = std::move(m.Out.front());
  m.Out.pop_front();
  return true;
}

// The present message cannot be written. That is its own end, unless the server has
// got a part of it.
static void failed(Mnt& m, std::string_view error) {
  m.Now.B.reset();
  if (m.Now.Begun) return condemn(m, error);
  std::scoped_lock lock(m.Lk);
  finish(m, m.Now.R, error);
}

// Writes the present message and those that wait behind it, until `write` leaves a
// part of one. Whether all are written; the caller is then no longer the writer.
template <class F>
static bool writeout(Mnt& m, F&& write) {
  do {
    const int64_t size = m.Now.B->length();
    if (base::Err err = Waserrorfn([&] { write(m.Now.B); })) failed(m, err.text());
    if (m.Now.B) {
      m.Now.Begun |= m.Now.B->length() < size;
      return false;
    }
    m.Now.R.reset();
  } while (nextmessage(m));
  return true;
}

// The life of the connection's own process: ends when it is put to rest.
static void mntwriter(Mnt& m) {
  auto write = [&](BlockRef& b) {
    const int64_t n = Device(m.C).Write(m.C, b->data(), 0);
    if (n <= 0) Error(Emountrpc);
    b->Rp += n;
    if (b->length() == 0) b.reset();
  };
  for (;;) {
    Sleep(up->Sleep, [&] { return m.Full.load(); });
    m.Full = false;
    while (!writeout(m, write)) continue;
  }
}

// Makes the connection's own process the writer.
static void handover(Mnt& m) {
  if (!m.Writer) {
    auto p = Newproc();
    m.Writertask = base::spawn("mount", [&m, p] {
      Setproc(p.get());
      Waserrorfn([&] { mntwriter(m); });
      Setproc(nullptr);
    });
    m.Writer = std::move(p);
  }
  m.Full = true;
  Wakeup(m.Writer->Sleep);
}

// Sends a request, whose answer wakes whoever sleeps at z, if anybody; never waits.
// False when the connection is dead.
static bool send(Mnt& m, const RpcRef& r, BlockRef b, Rendez* z) {
  {
    std::scoped_lock lock(m.Lk);
    if (m.Dead) return false;
    r->Z = z;
    m.Queue.push_back(r);
    if (m.Writing) {
      m.Out.push_back({r, std::move(b)});
      return true;
    }
    m.Writing = true;
  }
  m.Now = {r, std::move(b)};
  auto bwrite = Device(m.C).Bwrite;
  auto write = [&](BlockRef& left) {
    if (bwrite) bwrite(m.C, left);
  };
  while (!writeout(m, write)) {
    try {
      handover(m);
      break;
    } catch (const std::exception&) {  // the host has no more of something
      failed(m, "no free processes");
      if (!nextmessage(m)) break;
    }
  }
  return true;
}

// Takes back a request that nobody has begun to write.
static bool withdraw(Mnt& m, const RpcRef& r) {
  std::scoped_lock lock(m.Lk);
  if (std::erase_if(m.Out, [&](const Message& o) { return o.R == r; }) == 0) return false;
  finish(m, r, Eintr);
  return true;
}

// ---- Reading ----

// Makes a sleeping process the reader, if the caller was; Lk is held.
static void mntgate(Mnt& m) {
  if (m.Rip != up) return;
  m.Rip = nullptr;
  for (const RpcRef& q : m.Queue) {
    if (!q->Z) continue;
    if (Proc* p = Wakeup(*q->Z)) {
      m.Rip = p;
      break;
    }
  }
}

// Reads until n bytes are there. What has come stays when this raises an error.
static void doread(Mnt& m, int64_t n) {
  int64_t have = 0;
  BlockRef* end = &m.Q;
  auto count = [&] {
    for (; *end; end = &(*end)->Next) have += (*end)->length();
  };
  count();
  while (have < n) {
    int64_t before = have;
    *end = Device(m.C).Bread(m.C, m.Msize, 0);
    count();
    if (have == before) Error(Emountrpc);
    m.Heard++;
  }
}

// The next reply in blocks of its own, the header in the first; none when the
// connection is dead.
static BlockRef mntrpcread(Mnt& m) {
  doread(m, fcall::HEADERSZ);
  m.Q = Pullupblock(std::move(m.Q), fcall::HEADERSZ);
  int64_t left = fcall::GBIT32(m.Q->data());
  if (left < fcall::HEADERSZ || left > m.Msize) {
    condemn(m, Emountrpc);
    return nullptr;
  }
  doread(m, left);

  BlockRef* end = &m.Q;
  for (; left > 0; end = &(*end)->Next) {
    if (int64_t surplus = (*end)->length() - left; surplus > 0) {
      BlockRef rest = splitblock(*end, surplus);
      (*end)->Next = std::move(rest);
    }
    left -= (*end)->length();
  }
  BlockRef rest = std::move(*end);
  return std::exchange(m.Q, std::move(rest));
}

// Gives a reply to the process that waits for it.
static void mountmux(Mnt& m, BlockRef reply) {
  const uint8_t type = reply->data()[4];
  const uint16_t tag = fcall::GBIT16(reply->data().subspan(5));
  {
    std::scoped_lock lock(m.Lk);
    auto it = std::ranges::find(m.Queue, tag, &Mntrpc::Tag);
    if (it != m.Queue.end()) {
      (*it)->B = std::move(reply);
      return finish(m, *it, {});
    }
  }
  Print("unexpected reply tag {}; type {}\n", tag, type);
}

// Waits until a request has ended, reading for all when nobody does.
static void await(Mnt& m, const Mntrpc& r) {
  for (;;) {
    {
      std::scoped_lock lock(m.Lk);
      if (r.Done) return;
      if (!m.Rip) m.Rip = up;
      if (m.Rip == up) break;
    }
    Sleep(up->Sleep, [&] { return r.Done || !m.Rip || m.Rip == up; });
  }
  while (!r.Done) {
    if (BlockRef reply = mntrpcread(m)) mountmux(m, std::move(reply));
    // A server that never stops talking leaves no wait that a note could end.
    if (!r.Done && takenote(*up)) Error(Eintr);
  }
}

// ---- Exchanges ----

namespace {

// Gives the calling process a note when its deadline has come, unless it ends before.
class Limit {
 public:
  ~Limit() {
    if (!watch_) return;
    base::cancel(timer_);
    std::scoped_lock lock(watch_->Lk);
    watch_->P = nullptr;
  }
  // Begins, if there is a deadline; it may have been set since the last call.
  void start() {
    const auto deadline = up->Deadline.load();
    if (watch_ || deadline == Never) return;
    watch_ = std::make_shared<Watch>();
    timer_ = base::after(deadline - std::chrono::steady_clock::now(), [watch = watch_] {
      std::scoped_lock lock(watch->Lk);
      watch->Over = true;
      if (watch->P) Procinterrupt(*watch->P);
    });
  }
  bool over() const { return watch_ && watch_->Over; }

 private:
  struct Watch {
    Lock Lk;
    Proc* P = up;
    std::atomic<bool> Over = false;
  };
  std::shared_ptr<Watch> watch_;
  base::TimerId timer_ = 0;
};

}  // namespace

static BlockRef pack(Mnt& m, const Mntrpc& r, Fcall& request) {
  request.Tag = r.Tag;
  const uint32_t size = std::min(fcall::SizeS2M(request), m.Msize);
  BlockRef b = Allocb(size);
  const uint32_t n = fcall::ConvS2M(request, b->room().first(size));
  if (n == 0) {
    Print("mountio: proc {} {}: convS2M returned {} for tag {} fid {} T{}\n", up->Text, up->Pid, n,
          request.Tag, request.Fid, request.Type);
    Error(Emountrpc);
  }
  b->Wp += n;
  return b;
}

// Asks the server to let go of a request, if it can be asked.
static void flush(Mnt& m, const RpcRef& r) {
  auto f = std::make_shared<Mntrpc>(m.tags, r);
  Fcall request{.Type = fcall::Tflush, .Oldtag = r->Tag};
  if (f->Tag) send(m, f, pack(m, *f, request), nullptr);
}

// Makes the exchange of a request: it has ended, unless this raises an error.
static void mountio(Mnt& m, const RpcRef& r, Fcall& request) {
  struct Leave {
    Mnt& m;
    Mntrpc& r;
    ~Leave() {
      std::scoped_lock lock(m.Lk);
      r.Z = nullptr;
      mntgate(m);
    }
  } leave{m, *r};
  Limit limit;
  limit.start();
  // The server is done with the file, also when nobody can wait for it.
  const bool last = request.Type == fcall::Tclunk || request.Type == fcall::Tremove;
  if (!r->Tag || !send(m, r, pack(m, *r, request), &up->Sleep)) Error(Emountrpc);

  int flushes = 0;
  for (uint64_t heard = 0;; flushes++) {
    base::Err err = Waserrorfn([&] { await(m, *r); });
    if (r->Done) return;
    if (err.text() != Eintr) {
      std::scoped_lock lock(m.Lk);
      finish(m, r, err.text());
      return;
    }
    limit.start();
    const bool leaves = limit.over() || (up->Quiesce && flushes > 0);
    if (!(last && up->Deadline.load() != Never)) {
      if (withdraw(m, r)) return;
      const uint64_t now = m.Heard;
      if (flushes > 0 && std::exchange(heard, now) != now) flushes = 1;
      if (flushes == 0 || (flushes < kFlushes && !leaves)) flush(m, r);
    }
    if (leaves) Error(Eintr);
  }
}

// Unpacks a reply from its blocks.
static bool unpack(Mntreply& reply, BlockRef b) {
  const int64_t size = Blocklen(b.get());
  constexpr int64_t kReadheader = fcall::HEADERSZ + 4;
  if (b->data()[4] != fcall::Rread) {
    reply.B = Pullupblock(std::move(b), size);
    return fcall::ConvM2S(reply.B->data(), reply) != 0;
  }
  if (size < kReadheader) return false;
  reply.B = Pullupblock(std::move(b), kReadheader);
  reply.Type = fcall::Rread;
  reply.Count = fcall::GBIT32(reply.B->data().subspan(fcall::HEADERSZ));
  reply.B->Rp += kReadheader;
  return reply.Count <= size - kReadheader;
}

Mntreply mountrpc(Chan& c, Fcall request, Chan* made) {
  Mnt& m = mntchk(c);
  auto r = std::make_shared<Mntrpc>(m.tags);
  base::Err err = Waserrorfn([&] { mountio(m, r, request); });
  if (!err && !r->B) err = base::Err(r->Error.empty() ? std::string(Eintr) : r->Error);
  if (err) {
    if (made && err.text() != Ehungup) made->Fid = 0;
    Error(err.text());
  }

  Mntreply reply;
  if (!unpack(reply, std::move(r->B))) {
    Print("mntrpcread: convM2S failed\n");
    Error(Emountrpc);
  }
  if (reply.Type != fcall::Rerror && reply.Type != request.Type + 1) {
    Print("mnt: proc {} {}: mismatch from {} {} rep {} tag {} fid {} T{} R{} rp {}\n", up->Text,
          up->Pid, pathof(m.C), pathof(c), fmt::ptr(r), r->Tag, request.Fid, request.Type,
          reply.Type, reply.Tag);
    Error(Emountrpc);
  }
  return reply;
}

Mntreply mountcall(Chan& c, Fcall request, Chan* made) {
  Mntreply reply = mountrpc(c, std::move(request), made);
  if (reply.Type == fcall::Rerror) Error(reply.Ename);
  return reply;
}

// ---- Connections ----

void Mntversion(Chan& c) {
  auto lock = Eqlock(c.Umqlock);
  if (c.Mux) return;

  uint32_t msize = c.Iounit ? std::min(kMsize, c.Iounit) : kMsize;
  std::vector<uint8_t> buf(kVersionsize);
  uint32_t size = fcall::ConvS2M({.Type = fcall::Tversion,
                                  .Tag = fcall::NOTAG,
                                  .Msize = msize,
                                  .Version = std::string(kVersion)},
                                 buf);
  int64_t sent = Device(c).Write(c, Bytes(buf).first(size), c.Offset);
  c.Offset += sent;
  if (sent < size) Error("short write in fversion");

  size_t n = 0;
  while (n < 4 || n < std::min(fcall::GBIT32(buf), kVersionsize)) {
    int64_t got = Device(c).Read(c, Buffer(buf).subspan(n), c.Offset);
    if (got <= 0) Error("EOF receiving fversion reply");
    c.Offset += got;
    n += size_t(got);
  }
  Fcall reply;
  if (fcall::ConvM2S(Bytes(buf).first(n), reply) != n) Error("bad fversion conversion on reply");
  if (reply.Type == fcall::Rerror) Error(reply.Ename);
  if (reply.Type != fcall::Rversion) Error("unexpected reply type in fversion");
  if (reply.Msize > msize) Error("server tries to increase msize in fversion");
  if (reply.Msize < kLeastmsize || reply.Msize > kMostmsize)
    Error("nonsense value of msize in fversion");
  if (!kVersion.starts_with(reply.Version)) Error("bad 9P version returned from server");

  c.Mux = new Mnt{.C = c, .Msize = reply.Msize};
  c.Flag |= CMSG;
}

void Muxclose(Mnt* m) {
  if (m->Writer) {
    m->Writer->Quiesce = true;
    procintr(*m->Writer);
    m->Writertask.join();
  }
  delete m;
}

}  // namespace kern
