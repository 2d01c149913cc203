// One connection to a 9P server, used by any number of processes at once.
//
// Each process writes its own request. Whoever finds nobody reading becomes the
// reader: it takes replies off the channel, gives each to the process whose tag
// it carries, and goes on until its own has come. Then it hands the reading to a
// process that sleeps. Replies stay in the blocks they came in, and each process
// unpacks its own.
//
// A note does not simply end a wait, since the server may be working on the
// request. It sends a Tflush and waits for the answer to that; if the reply comes
// first, it counts. A note during that wait sends another Tflush. Only a process
// that is being put to rest leaves at once, and its flushes stay queued. They own
// the request that they name, and a request owns its tag: so no tag is used again
// while a Tflush for it is on its way.
//
// Lk is held over wakeups, so the sleepers' condition reads only atomics. A
// process looks at its request under Lk before it leaves: the one that woke it is
// then done with it.

#include "pkg/kern/mntrpc.h"

#include <algorithm>
#include <array>
#include <bit>
#include <mutex>
#include <vector>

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

// ---- Requests ----

// Tags are unique among all connections; 0 and NOTAG are never used.
static constinit struct Tags {
  Lock lock;
  std::array<uint64_t, 65536 / 64> used{};  // a bit for each

  constexpr Tags() {
    used.front() = 1;
    used.back() = uint64_t(1) << 63;
  }
  uint16_t take() {
    std::scoped_lock held(lock);
    auto word = std::ranges::find_if(used, [](uint64_t w) { return ~w != 0; });
    if (word == used.end()) Panic("no friggin tags left");
    int bit = std::countr_one(*word);
    *word |= uint64_t(1) << bit;
    return uint16_t((word - used.begin()) * 64 + bit);
  }
  void give(uint16_t tag) {
    std::scoped_lock held(lock);
    used[tag / 64] &= ~(uint64_t(1) << tag % 64);
  }
} tags;

namespace {

struct Mntrpc;
using RpcRef = std::shared_ptr<Mntrpc>;

// A request that a server has not answered, or its answer.
struct Mntrpc {
  explicit Mntrpc(RpcRef flushed = nullptr) : Flushed(std::move(flushed)) {}
  ~Mntrpc() { tags.give(Tag); }

  const uint16_t Tag = tags.take();
  const RpcRef Flushed;            // of a flush: the request it follows
  Rendez* Z = nullptr;             // where its process sleeps; null when nobody waits
  std::atomic<bool> Done = false;  // answered or given up
  BlockRef B;                      // the answer; none when it was given up
};

}  // namespace

struct Mnt {
  Chan& C;  // carries the messages
  const uint32_t Msize;

  Lock Lk;                           // guards what follows, and queued requests
  std::vector<RpcRef> Queue;         // without an answer yet
  std::atomic<Proc*> Rip = nullptr;  // who reads
  std::atomic<bool> Dead = false;    // a message was broken: nothing more can be understood

  BlockRef Q;  // the reader's: bytes that came in and are not given out
};

static std::string_view pathof(const Chan& c) {
  return c.Path ? std::string_view(c.Path->S) : "<nil path>";
}

static Mnt& mntchk(Chan& c) {
  if (!c.Mchan || !c.Mchan->Mux) Panic("mntchk 1: nil mchan c {}", pathof(c));
  return *c.Mchan->Mux;
}

uint32_t Mntmsize(Chan& c) { return mntchk(c).Msize; }

// Ends a request, if it has not ended; Lk is held.
static void giveup(Mnt& m, const RpcRef& r) {
  if (r->Done) return;
  r->Done = true;
  std::erase(m.Queue, r);
}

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

// ---- Reading ----

// The server makes no sense: nothing that comes after can be trusted.
static void condemn(Mnt& m) {
  std::scoped_lock lock(m.Lk);
  m.Dead = true;
  for (const RpcRef& q : m.Queue) {
    q->Done = true;
    if (q->Z) Wakeup(*q->Z);
  }
  m.Queue.clear();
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
  }
}

// The next reply in blocks of its own, the header in the first; none when the
// connection is dead.
static BlockRef mntrpcread(Mnt& m) {
  doread(m, fcall::HEADERSZ);
  m.Q = Pullupblock(std::move(m.Q), fcall::HEADERSZ);
  int64_t left = fcall::GBIT32(m.Q->data());
  if (left < fcall::HEADERSZ || left > m.Msize) {
    condemn(m);
    return nullptr;
  }
  doread(m, left);

  BlockRef reply;
  for (BlockRef* end = &reply; left > 0; end = &(*end)->Next) {
    *end = std::move(m.Q);
    m.Q = std::move((*end)->Next);
    if (int64_t surplus = (*end)->length() - left; surplus > 0) {
      BlockRef rest = splitblock(*end, surplus);
      rest->Next = std::move(m.Q);
      m.Q = std::move(rest);
    }
    left -= (*end)->length();
  }
  return reply;
}

// Gives a reply to the process that waits for it.
static void mountmux(Mnt& m, BlockRef reply) {
  const uint8_t type = reply->data()[4];
  const uint16_t tag = fcall::GBIT16(reply->data().subspan(5));
  {
    std::scoped_lock lock(m.Lk);
    auto it = std::ranges::find(m.Queue, tag, &Mntrpc::Tag);
    if (it != m.Queue.end()) {
      RpcRef q = std::move(*it);
      m.Queue.erase(it);
      q->B = std::move(reply);
      q->Done = true;
      if (q->Z) Wakeup(*q->Z);
      return;
    }
  }
  Print("unexpected reply tag {}; type {}\n", tag, type);
}

// ---- Exchanges ----

// Sends a request and waits until it has ended, reading for all when nobody does.
static void mountio(Mnt& m, const RpcRef& r, Fcall& request) {
  request.Tag = r->Tag;
  const uint32_t size = fcall::SizeS2M(request);
  BlockRef b = Allocb(std::min(size, m.Msize));
  const uint32_t n = fcall::ConvS2M(request, b->room().first(std::min(size, m.Msize)));
  if (n == 0) {
    Print("mountio: proc {} {}: convS2M returned {} for tag {} fid {} T{}\n", up->Text, up->Pid, n,
          request.Tag, request.Fid, request.Type);
    Error(Emountrpc);
  }
  b->Wp += n;

  {
    std::scoped_lock lock(m.Lk);
    if (m.Dead) Error(Emountrpc);
    r->Z = &up->Sleep;
    m.Queue.push_back(r);
  }
  // The server cannot make sense of what follows a part of a message.
  if (Device(m.C).Bwrite(m.C, std::move(b), 0) < n) condemn(m);

  for (;;) {
    {
      std::scoped_lock lock(m.Lk);
      if (r->Done) return;
      if (!m.Rip) m.Rip = up;
      if (m.Rip == up) break;
    }
    Sleep(up->Sleep, [&] { return r->Done || !m.Rip || m.Rip == up; });
  }
  while (!r->Done)
    if (BlockRef reply = mntrpcread(m)) mountmux(m, std::move(reply));
}

// Makes the exchange of a request, with as many flushes as notes come.
static base::Err exchange(Mnt& m, const RpcRef& r, Fcall& request) {
  RpcRef last = r;  // the flush sent last, if any
  struct Leave {
    Mnt& m;
    RpcRef& last;
    ~Leave() {
      std::scoped_lock lock(m.Lk);
      for (const RpcRef* x = &last; *x; x = &(*x)->Flushed) giveup(m, *x);
      mntgate(m);
    }
  } leave{m, last};

  Fcall flush{.Type = fcall::Tflush, .Oldtag = r->Tag};
  for (;;) {
    base::Err err = Waserrorfn([&] { mountio(m, last, last == r ? request : flush); });
    if (!err || err.text() != Eintr) return err;

    std::scoped_lock lock(m.Lk);
    mntgate(m);
    if (up->Quiesce && last != r) {
      // Nobody waits for the flushes any more. They stay until they are answered.
      for (Mntrpc* x = last.get(); x != r.get(); x = x->Flushed.get()) x->Z = nullptr;
      last = r;
      return err;
    }
    last = std::make_shared<Mntrpc>(std::move(last));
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
  auto r = std::make_shared<Mntrpc>();
  base::Err err = exchange(m, r, request);
  if (!err && !r->B) err = base::Err(std::string(m.Dead ? Emountrpc : Eintr));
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

void Muxclose(Mnt* m) { delete m; }

}  // namespace kern
