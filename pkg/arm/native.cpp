// The code of one CPU lies in one stretch of address space, so that all of it is within
// reach of near jumps. Pieces are only added; all go at once. It begins with the routines
// that the pieces share. Before it lies what they share besides, behind it the guest's
// memory.
//
// Only whole pages can be mapped. Behind a text that ends within its last page compiled code
// reads zeros. The last part of a segment that can be written is left to the gadgets, and so
// is all of one that begins within a page; no program's memory has such, or two segments in
// one page.

#include "pkg/arm/native.h"

#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <mutex>
#include <utility>

#include "pkg/arm/engine.h"
#include "pkg/arm/piece.h"

namespace arm {

namespace {

constexpr size_t MaxBytes = 256 << 10;  // of one piece
constexpr size_t Page = Buffer::Page;
constexpr size_t Nearby = (sizeof(Native::Near) + Page - 1) / Page * Page;
constexpr size_t Guard = 1 << 16, Space = size_t(1) << 32;  // addresses may be just outside

struct sigaction others;  // what handles faults that are not the guest's

}  // namespace

// A fault in compiled code goes on as if the code had refused the instruction.
void Native::fault(int signal, siginfo_t* info, void* context) {
  auto& regs = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
  auto at = reinterpret_cast<const uint8_t*>(regs[REG_RIP]);
  const Native* n = running;
  if (n && !n->accesses_.empty() && at >= n->accesses_[0].code && at < n->code_ + n->used_) {
    const Access& access = *--std::ranges::upper_bound(n->accesses_, at, {}, &Access::code);
    CPU& c = *reinterpret_cast<CPU*>(regs[REG_RDI]);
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
  } else {
    sigaction(signal, &others, nullptr);
    raise(signal);  // once this returns: it may have been sent, and not happen again
  }
}

void Native::open(CPU& c, const Threaded& t) {
  // Where the host limits the address space, one process would take it from all others.
  rlimit space;
  getrlimit(RLIMIT_AS, &space);
  if (!Buffer::shows() || space.rlim_cur != RLIM_INFINITY) return;
  static std::once_flag once;
  std::call_once(once, [] {
    struct sigaction ours = {};
    ours.sa_sigaction = fault;
    ours.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigaction(SIGSEGV, &ours, &others);
  });
  size_t all = Nearby + room + Guard + Space + Guard;
  void* p = mmap(nullptr, all, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (p == MAP_FAILED) return;
  mapped_ = all;
  if (mprotect(p, Nearby + room, PROT_READ | PROT_WRITE | PROT_EXEC) < 0) {
    munmap(p, all);
    return;
  }
  near_ = new (p) Near();
  near_->compares[0x02] = 2;  // greater
  near_->compares[0x03] = 8;  // less
  near_->compares[0x42] = 6;  // equal
  near_->compares[0x47] = 3;  // unordered
  code_ = static_cast<uint8_t*>(p) + Nearby;
  memory_ = code_ + room + Guard;
  if (!map(*c.Mem)) return clear();
  Piece ways(c, t, code_, routines_);
  ways.emitWays(routines_);
  used_ = size_t(ways.end() - code_);
}

void Native::compile(CPU& c, Threaded& t, gslot* from) {
  if (code(*from)) return;
  if (code_ && used_ + MaxBytes > room) t.dropnative();
  if (!code_) open(c, t);
  if (!code_) return;  // the gadgets do without
  Piece piece(c, t, code_ + used_, routines_);
  if (!piece.collect(from)) return;
  piece.emit();
  used_ = size_t(piece.end() - code_);
  accesses_.insert(accesses_.end(), piece.accesses().begin(), piece.accesses().end());
}

void Native::clear() {
  if (!code_) return;
  munmap(near_, mapped_);
  code_ = nullptr;
  used_ = 0;
  accesses_.clear();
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

bool Native::map(const Mem& mem) {
  if (!code_) return true;
  shown_.resize(mem.Segs().size());
  for (size_t i = 0; i < shown_.size(); i++) {
    const Seg& s = *mem.Segs()[i];
    Shown& shown = shown_[i];
    size_t size = (s.Data.size() + (s.ReadOnly ? Page - 1 : 0)) / Page * Page;
    if (s.Base % Page || s.Base + size > Space) size = 0;
    if (shown.identity == s.Data.identity() && shown.size == size) continue;
    size_t keep = shown.identity == s.Data.identity() ? std::min(size, shown.size) : 0;
    uint8_t* at = memory_ + s.Base;
    if (keep < shown.size &&
        mmap(at + keep, shown.size - keep, PROT_NONE,
             MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0) == MAP_FAILED)
      return false;
    if (keep < size && !s.Data.show(at + keep, keep, size, !s.ReadOnly)) return false;
    shown = {s.Data.identity(), size};
  }
  return true;
}

}  // namespace arm
