// Blocks and queues.
//
// Flow control counts allocated bytes, not data, so that many small blocks fill
// a queue too: Wp and Rp are running totals of what went in and came out, and
// their difference, taken as a signed number, is what the queue holds. A writer
// that goes over the limit remembers the total behind its own data and waits
// until readers have come within the limit of that mark.
//
// Sleepers test their condition under the queue's lock, so nobody holds it over
// a Wakeup.

#include "pkg/kern/qio.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "pkg/kern/error.h"

namespace kern {

std::atomic<int64_t> liveblocks = 0;

// ---- Blocks ----

static constexpr int64_t Hdrspc = 64;  // room for headers in front of the data
static constexpr int64_t Tlrspc = 16;  // and for trailers behind it

static void positive(int64_t n) {
  if (n < 0) Panic("assert failed");
}

// A block and its buffer are one piece of memory.
BlockRef Allocb(int64_t size) {
  positive(size);
  int64_t lim = (size + Hdrspc + Tlrspc) / 8 * 8;
  int64_t start = lim - (size + Tlrspc + 7) / 8 * 8;
  void* memory = ::operator new(sizeof(Block) + lim);
  liveblocks.fetch_add(1, std::memory_order_relaxed);
  return BlockRef(new (memory) Block{nullptr, start, start, lim,
                                     static_cast<uint8_t*>(memory) + sizeof(Block)});
}

// One after another: a long list must not recurse.
void Freeblist::operator()(Block* first) const {
  while (first) {
    Block* next = first->Next.release();
    first->~Block();
    ::operator delete(first);
    liveblocks.fetch_sub(1, std::memory_order_relaxed);
    first = next;
  }
}

static void append(Block& b, Bytes data) {
  if (!data.empty()) std::memcpy(b.Base + b.Wp, data.data(), data.size());
  b.Wp += data.size();
}

static BlockRef copyblock(Bytes data) {
  BlockRef b = Allocb(data.size());
  append(*b, data);
  return b;
}

int64_t Blocklen(const Block* list) {
  int64_t n = 0;
  for (; list; list = list->Next.get()) n += list->length();
  return n;
}

BlockRef Padblock(BlockRef b, int64_t size) {
  if (size >= 0 && b->Rp >= size) {
    b->Rp -= size;
    return b;
  }
  if (size < 0 && b->Lim - b->Wp >= -size) return b;
  BlockRef padded = Allocb(b->length() + std::abs(size));
  if (size > 0) padded->Wp += size;
  append(*padded, b->data());
  padded->Next = std::move(b->Next);
  return padded;
}

BlockRef Pullupblock(BlockRef list, int64_t n) {
  positive(n);
  if (!list || list->length() >= n) return list;
  if (list->Lim - list->Rp < n) {
    BlockRef first = Allocb(n);
    first->Next = std::move(list);
    list = std::move(first);
  }
  while (list->length() < n) {
    if (!list->Next) return nullptr;
    Block& next = *list->Next;
    int64_t part = std::min(n - list->length(), next.length());
    append(*list, next.data().first(part));
    next.Rp += part;
    if (!next.length()) list->Next = std::move(next.Next);
  }
  return list;
}

int64_t Pullblock(BlockRef& list, int64_t n) {
  int64_t removed = 0;
  while (list && removed < n) {
    int64_t part = std::min(n - removed, list->length());
    list->Rp += part;
    removed += part;
    if (!list->length()) list = std::move(list->Next);
  }
  return removed;
}

int64_t Readblist(const Block* list, Buffer buf, int64_t from) {
  size_t copied = 0;
  for (; list && copied < buf.size(); list = list->Next.get()) {
    int64_t skip = std::min(from, list->length());
    from -= skip;
    size_t part = std::min<size_t>(list->length() - skip, buf.size() - copied);
    std::memcpy(buf.data() + copied, list->Base + list->Rp + skip, part);
    copied += part;
  }
  return copied;
}

BlockRef splitblock(BlockRef& b, int64_t n) {
  int64_t front = b->length() - n;
  if (front >= n) {
    BlockRef back = copyblock(b->data().last(n));
    back->Next = std::move(b->Next);
    b->Wp -= n;
    return back;
  }
  BlockRef copy = copyblock(b->data().first(front));
  b->Rp += front;
  std::swap(b, copy);
  return copy;
}

// ---- Queues ----

using Held = std::unique_lock<Lock>;  // a queue's Lk

std::unique_ptr<Queue> Qopen(int64_t limit, int mode) {
  positive(limit);
  auto q = std::make_unique<Queue>();
  q->State = mode | Qstarve;
  q->Limit = q->Inilim = limit;
  return q;
}

// Allocated bytes between a reader's total and a writer's, which wrap around.
static int32_t between(uint32_t rp, uint32_t wp) { return int32_t(wp - rp); }

static BlockRef popfront(Queue& q) {
  BlockRef b = std::move(q.Bfirst);
  q.Bfirst = std::move(b->Next);
  q.Dlen -= b->length();
  q.Rp += b->Lim;
  return b;
}

static void pushfront(Queue& q, BlockRef b) {
  if (!q.Bfirst) q.Blast = b.get();
  q.Dlen += b->length();
  q.Rp -= b->Lim;
  b->Next = std::move(q.Bfirst);
  q.Bfirst = std::move(b);
}

static void pushback(Queue& q, BlockRef list) {
  BlockRef& end = q.Bfirst ? q.Blast->Next : q.Bfirst;
  end = std::move(list);
  for (Block* b = end.get(); b; b = b->Next.get()) {
    q.Dlen += b->length();
    q.Wp += b->Lim;
    q.Blast = b;
  }
}

static BlockRef popall(Queue& q) {
  q.Dlen = 0;
  q.Rp = q.Wp;
  return std::move(q.Bfirst);
}

// Ends an operation that took data out.
static void removed(Queue& q, Held& held) {
  bool flow = q.State & Qflow;
  if (between(q.Rp, q.Wp) <= q.Limit) q.State &= ~Qflow;
  held.unlock();
  if (flow) Wakeup(q.Wr);
}

// Ends an operation that put data in; whether the queue is over its limit.
static bool added(Queue& q, Held& held) {
  bool starve = q.State & Qstarve;
  q.State &= ~Qstarve;
  if (between(q.Rp, q.Wp) > q.Limit) q.State |= Qflow;
  bool flow = q.State & Qflow;
  held.unlock();
  if (starve) Wakeup(q.Rr);
  return flow;
}

// Waits until there is a block; false at the end of the file.
static bool qwait(Queue& q, Held& held) {
  while (!q.Bfirst) {
    if (q.State & Qclosed) {
      if (q.Eof >= 3 || q.Err != Ehungup) Error(q.Err);
      q.Eof++;
      return false;
    }
    q.State |= Qstarve;
    held.unlock();
    Sleep(q.Rr, [&] {
      std::scoped_lock lock(q.Lk);
      return q.Bfirst || q.State & Qclosed;
    });
    held.lock();
  }
  return true;
}

// Takes up to n bytes out: from one block, or from as many as it needs. Of a
// longer message the rest is lost.
static BlockRef take(Queue& q, int64_t n, bool gather) {
  BlockRef list = popfront(q);
  BlockRef* last = &list;
  int64_t surplus = list->length() - n;
  while (gather && surplus < 0 && q.Bfirst) {
    last = &(*last)->Next;
    *last = popfront(q);
    surplus += (*last)->length();
  }
  if (surplus > 0) {
    if (q.State & Qmsg) {
      (*last)->Wp -= surplus;
    } else {
      pushfront(q, splitblock(*last, surplus));
    }
  }
  return list;
}

BlockRef Qbread(Queue& q, int64_t n) {
  positive(n);
  auto reader = Eqlock(q.Rlock);
  Held held(q.Lk);
  if (!qwait(q, held)) return nullptr;
  BlockRef b = take(q, n, false);
  removed(q, held);
  return b;
}

int64_t Qread(Queue& q, Buffer buf) {
  BlockRef list;
  {
    auto reader = Eqlock(q.Rlock);
    Held held(q.Lk);
    bool gather = q.State & Qcoalesce;
    for (;;) {
      if (!qwait(q, held)) return 0;
      if (!gather || q.Bfirst->length()) break;
      // A gathering read passes over empty blocks; their writers may wait too.
      popfront(q);
      removed(q, held);
      held.lock();
    }
    list = take(q, buf.size(), gather);
    removed(q, held);
  }
  return Readblist(list.get(), buf, 0);
}

// Waits until what was written up to mark is within the limit.
static void qflow(Queue& q, uint32_t mark) {
  auto within = [&] {
    std::scoped_lock lock(q.Lk);
    return q.Noblock || between(q.Rp, mark) <= q.Limit || q.State & Qclosed;
  };
  while (!within()) {
    auto writer = Eqlock(q.Wlock);
    Sleep(q.Wr, within);
  }
}

void Qroom(Queue& q) {
  Held held(q.Lk);
  const uint32_t mark = q.Wp;
  held.unlock();
  qflow(q, mark);
}

int64_t Qbwrite(Queue& q, BlockRef list, bool wait) {
  int64_t n = Blocklen(list.get());
  Held held(q.Lk);
  if (q.State & Qclosed) Error(q.Err);
  if (q.State & Qflow && q.Noblock) return n;
  pushback(q, std::move(list));
  uint32_t mark = q.Wp;
  if (added(q, held) && wait) qflow(q, mark);
  return n;
}

int64_t Qpass(Queue& q, BlockRef list) {
  int64_t n = Blocklen(list.get());
  Held held(q.Lk);
  if (q.State & Qclosed) return 0;
  if (q.State & Qflow) return -1;
  pushback(q, std::move(list));
  added(q, held);
  return n;
}

int64_t Qproduce(Queue& q, Bytes data) { return Qpass(q, copyblock(data)); }

static bool messages(Queue& q) {
  std::scoped_lock lock(q.Lk);
  return q.State & Qmsg;
}

// Queues data in pieces, only the first of it in message mode; stops at a piece
// that `put` does not take.
template <class F>
static int64_t inpieces(Queue& q, Bytes data, F put) {
  size_t done = 0;
  do {
    Bytes piece = data.subspan(done, std::min<size_t>(data.size() - done, Maxatomic));
    if (put(q, copyblock(piece)) != int64_t(piece.size())) break;
    done += piece.size();
  } while (done < data.size() && !messages(q));
  return done;
}

int64_t Qwrite(Queue& q, Bytes data) {
  return inpieces(q, data, [](Queue& to, BlockRef b) { return Qbwrite(to, std::move(b)); });
}
int64_t Qiwrite(Queue& q, Bytes data) { return inpieces(q, data, Qpass); }

int64_t Qdiscard(Queue& q, int64_t n) {
  positive(n);
  BlockRef dropped;
  Held held(q.Lk);
  int64_t left = std::min(n, q.Dlen);
  int64_t done = left;
  while (left > 0) {
    if (left < q.Bfirst->length()) {
      q.Bfirst->Rp += left;
      q.Dlen -= left;
      break;
    }
    left -= q.Bfirst->length();
    BlockRef b = popfront(q);
    b->Next = std::move(dropped);
    dropped = std::move(b);
  }
  removed(q, held);
  return done;
}

void Qflush(Queue& q) {
  BlockRef dropped;
  Held held(q.Lk);
  dropped = popall(q);
  removed(q, held);
}

static void close(Queue& q, std::string_view message, bool drop) {
  BlockRef dropped;
  {
    Held held(q.Lk);
    q.State |= Qclosed;
    q.Err = message.empty() ? std::string(Ehungup) : Kstrcpy(message, ERRMAX);
    if (drop) {
      q.State &= ~(Qstarve | Qflow);
      q.Noblock = false;
      dropped = popall(q);
    }
  }
  Wakeup(q.Rr);
  Wakeup(q.Wr);
}

void Qclose(Queue& q) { close(q, {}, true); }
void Qhangup(Queue& q, std::string_view message) { close(q, message, false); }

void Qreopen(Queue& q) {
  std::scoped_lock lock(q.Lk);
  q.State = (q.State & ~Qclosed) | Qstarve;
  q.Eof = 0;
  q.Limit = q.Inilim;
}

void Qnoblock(Queue& q, bool on) {
  Held held(q.Lk);
  q.Noblock = on;
  removed(q, held);
}

bool Qisclosed(Queue& q) {
  std::scoped_lock lock(q.Lk);
  return q.State & Qclosed;
}

int64_t Qlen(Queue& q) {
  std::scoped_lock lock(q.Lk);
  return q.Dlen;
}

bool Qcanread(Queue& q) {
  std::scoped_lock lock(q.Lk);
  return q.Bfirst != nullptr;
}

}  // namespace kern
