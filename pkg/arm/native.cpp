// The code of one CPU lies in one stretch of address space, its window, so that all of it is
// within reach of near jumps. Pieces are only added; all go at once. It begins with the routines
// that the pieces share. Before it lies what they share besides, behind it the guest's memory.
//
// The segments that can be written move there. A text may belong to many processes, and reading
// behind its end must fault, wherever in a page that is. So each page of it comes as a copy when
// compiled code first reads it, and what is behind the last whole page lies elsewhere: the
// instructions that read it are compiled again, and look there first.
//
// Only whole pages can be mapped. A segment that begins within one, or ends there and can be
// written, is left to the gadgets; no program's memory has such, or segments that overlap.

#include "pkg/arm/native.h"

#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "pkg/arm/engine.h"
#include "pkg/arm/piece.h"

namespace arm {

namespace {

constexpr size_t MaxBytes = 256 << 10;  // of one piece, and of the routines
constexpr size_t Page = Buffer::Page;
constexpr size_t Nearby = (sizeof(Native::Near) + Page - 1) / Page * Page;
constexpr size_t Guard = 1 << 16, Space = size_t(1) << 32;  // addresses may be just outside

struct sigaction others;  // what handles faults that are not the guest's

}  // namespace

// Brings the page of a text that the instruction at pc reads; whether it is there now.
bool Native::bring(CPU& c, uint32_t pc, uint32_t from) {
  const Seg* s = c.Mem->Seg(from);
  if (!s || !s->ReadOnly || s->Base % Page) return false;
  from = from / Page * Page;
  uint32_t size = std::min<uint32_t>(Page, s->End() - from);
  const uint8_t* bytes = s->Data.data() + (from - s->Base);
  if (size == Page) {
    uint8_t* to = memory_ + from;
    if (!Buffer::open(to, Page)) return false;
    std::copy_n(bytes, Page, to);
    return mprotect(to, Page, PROT_READ) == 0;
  }
  if (!tail_.size) {
    std::copy_n(bytes, size, near_->tail);
    tail_ = {from, size};
  }
  Threaded& t = c.engine->threads;
  if (tail_.from == from) t.find(pc)->tail = t.stale = true;
  return false;
}

// A fault in compiled code goes on as if the code had refused the instruction.
void Native::fault(int signal, siginfo_t* info, void* context) {
  auto& regs = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
  auto at = reinterpret_cast<const uint8_t*>(regs[REG_RIP]);
  Native* n = info->si_code > 0 ? running : nullptr;  // it may have been sent
  if (n && !n->accesses_.empty() && at >= n->accesses_[0].code && at < n->code_ + n->used_) {
    const Access& access = *--std::ranges::upper_bound(n->accesses_, at, {}, &Access::code);
    CPU& c = *reinterpret_cast<CPU*>(regs[REG_RDI]);
    bool writes = regs[REG_ERR] & 2;
    auto address = size_t(static_cast<uint8_t*>(info->si_addr) - n->memory_);
    bool inside = address < Space;  // else the guest's address wraps, and the host's does not
    if (inside && !writes && n->bring(c, access.pc, uint32_t(address))) return;
    greg_t flags = regs[REG_EFL];
    if (access.owed & FlagN) c.N = flags >> 7 & 1;
    if (access.owed & FlagZ) c.Z = flags >> 6 & 1;
    if (access.owed & FlagC) c.C = (flags & 1) != access.borrow;
    if (access.owed & FlagV) c.V = flags >> 11 & 1;
    regs[REG_RAX] = access.pc;
    regs[REG_RDX] += access.left;
    regs[REG_RIP] = reinterpret_cast<greg_t>(n->routines_.single);
  } else if (others.sa_flags & SA_SIGINFO) {
    others.sa_sigaction(signal, info, context);
  } else if (others.sa_handler != SIG_DFL && others.sa_handler != SIG_IGN) {
    others.sa_handler(signal);
  } else {
    sigaction(signal, &others, nullptr);
    raise(signal);  // once this returns: one that was sent does not happen again
  }
}

// Address space for a window. Where the host limits it, all that is reserved counts; there the
// guest's part is left empty, in a region where the host maps nothing of its own accord.
static void* reserve(size_t below) {
  rlimit space;
  getrlimit(RLIMIT_AS, &space);
  constexpr int kind = MAP_PRIVATE | MAP_ANONYMOUS;
  if (space.rlim_cur == RLIM_INFINITY)
    return mmap(nullptr, below + Space + Guard, PROT_NONE, kind, -1, 0);
  static std::atomic<uintptr_t> count = 0;
  uintptr_t at = (uintptr_t(0x1200) << 32) + count++ % 2048 * 2 * Space;
  return mmap(reinterpret_cast<void*>(at), below, PROT_NONE, kind | MAP_FIXED_NOREPLACE, -1, 0);
}

void Native::open(CPU& c, const Threaded& t) {
  static std::once_flag once;
  std::call_once(once, [] {
    struct sigaction ours = {};
    ours.sa_sigaction = fault;
    ours.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigaction(SIGSEGV, &ours, &others);
  });
  const size_t below = Nearby + room + Guard;
  if (!window_) {
    void* p = reserve(below);
    if (p == MAP_FAILED) return;
    window_.reset(static_cast<uint8_t*>(p),
                  [below](uint8_t* from) { munmap(from, below + Space + Guard); });
    if (mprotect(p, Nearby, PROT_READ | PROT_WRITE) < 0) return close();
    near_ = new (p) Near();
    near_->compares[0x02] = 2;  // greater
    near_->compares[0x03] = 8;  // less
    near_->compares[0x42] = 6;  // equal
    near_->compares[0x47] = 3;  // unordered
    memory_ = window_.get() + below;
  }
  std::ranges::fill(near_->landings, Landing());
  code_ = window_.get() + Nearby;
  if (!map(*c.Mem) || !extend()) return clear();
  Piece ways(c, t, code_, routines_);
  ways.emitWays(routines_);
  used_ = size_t(ways.end() - code_);
}

// Makes place for another piece: the host may count all that can be written.
bool Native::extend() {
  uint8_t* from = code_ + used_ / Page * Page;
  return mprotect(from, MaxBytes + Page, PROT_READ | PROT_WRITE | PROT_EXEC) == 0;
}

void Native::compile(CPU& c, Threaded& t, gslot* from) {
  if (code(*from)) return;
  if (code_ && used_ + MaxBytes + Page > room) t.dropnative();
  if (!code_) open(c, t);
  if (!code_ || !extend()) return;  // the gadgets do without
  Piece piece(c, t, code_ + used_, routines_);
  if (!piece.collect(from)) return;
  piece.emit();
  used_ = size_t(piece.end() - code_);
  accesses_.insert(accesses_.end(), piece.accesses().begin(), piece.accesses().end());
}

void Native::clear() {
  code_ = nullptr;
  used_ = 0;
  accesses_.clear();
}

void Native::close() {
  clear();
  window_ = nullptr;
  tail_ = {};
  shown_.clear();
}

const uint8_t* Native::code(const gslot& s) const {
  auto way = reinterpret_cast<const uint8_t*>(s.g);
  return way >= code_ && way < code_ + used_ ? Assembler::target(way) : nullptr;
}

void Native::connect(const gslot& s) {
  uint8_t* from = std::exchange(near_->left, nullptr);
  const uint8_t* to = code(s);
  if (!to) return;
  if (from)
    Assembler::becomeJump(from, to);
  else
    near_->landings[s.pc / 4 % Landings] = {s.pc, to};
}

// How far a segment may grow before it meets another one; 0 if it begins in one.
static size_t most(const Mem& mem, const Seg& s) {
  size_t most = Space - s.Base;
  for (auto& other : mem.Segs()) {
    if (other.get() == &s || other->Data.size() == 0) continue;
    if (other->Base >= s.Base)
      most = std::min<size_t>(most, other->Base - s.Base);
    else if (other->holds(s.Base, 1))
      return 0;
  }
  return most;
}

bool Native::map(const Mem& mem) {
  if (!code_) return true;
  shown_.resize(mem.Segs().size());
  for (size_t i = 0; i < shown_.size(); i++) {
    const std::shared_ptr<Seg>& s = mem.Segs()[i];
    Buffer& data = s->Data;
    Shown& shown = shown_[i];
    uint8_t* at = memory_ + s->Base;
    bool same = shown.number == data.shown();
    if (s->ReadOnly || (same && shown.size == data.size()) || data.data() == at) continue;
    // What stays is left alone: else each of its pages would fault again.
    const size_t kept = same ? std::min(shown.size, data.size()) : 0;
    if (!Buffer::hide(at + kept, shown.size - kept)) return false;
    shown.size = kept;
    size_t room = most(mem, *s);
    bool whole = data.size() && s->Base % Page == 0 && data.size() % Page == 0;
    if (!whole || data.size() > room) continue;
    if (s.use_count() == 1 && data.settle(window_, at, room)) continue;
    if (kept < data.size() && !data.show(at, kept)) return false;
    shown = {data.shown(), data.size()};
  }
  return true;
}

}  // namespace arm
