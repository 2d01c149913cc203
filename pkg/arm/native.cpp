// The code of one CPU lies in one stretch of address space, so that all of it is within
// reach of near jumps. Pieces are only added; all go at once. It begins with the routines
// that the pieces share.

#include "pkg/arm/native.h"

#include <sys/mman.h>

#include <algorithm>
#include <utility>

#include "pkg/arm/engine.h"
#include "pkg/arm/piece.h"

namespace arm {

namespace {

constexpr size_t MaxBytes = 256 << 10;  // of one piece

using Window = Native::Window;

// Emits a routine that finds the guest address rcx, and eax bytes more than a word, in
// any segment: carry set, the host's address in rcx and 0 in rax, or carry clear.
void emitLocate(Assembler& a, size_t windows, size_t limit) {
  a.push(rdx);
  a.push(rsi);
  a.mov64(rsi, State);
  a.alu64(ADD, {rsi}, uint32_t(windows));
  uint8_t* loop = a.p;
  a.mov(rdx, {rcx});
  a.alu(SUB, rdx, at(rsi, offsetof(Window, base)));
  a.alu(CMP, rdx, at(rsi, limit));
  uint8_t* outside = a.jump(NC);
  a.alu(ADD, rdx, {rax});
  a.alu(CMP, rdx, at(rsi, limit));
  uint8_t* found = a.jump(CY);
  a.land(outside);
  a.alu64(ADD, {rsi}, sizeof(Window));
  a.alu(CMP, at(rsi, offsetof(Window, load)), 0u);
  Assembler::land(a.jump(NE), loop);
  a.pop(rsi);
  a.pop(rdx);
  a.ret();
  a.land(found);
  a.alu(SUB, rdx, {rax});
  a.mov64(rcx, rdx);
  a.alu64(ADD, rcx, at(rsi, offsetof(Window, ptr)));
  a.mov({rax}, 0);
  a.complement();  // host addresses do not wrap
  a.pop(rsi);
  a.pop(rdx);
  a.ret();
}

}  // namespace

Native::Native() {
  compares[0x02] = 2;  // greater
  compares[0x03] = 8;  // less
  compares[0x42] = 6;  // equal
  compares[0x47] = 3;  // unordered
}

void Native::open(CPU& c, const Threaded& t) {
  void* p = mmap(nullptr, room, PROT_READ | PROT_WRITE | PROT_EXEC,
                 MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (p == MAP_FAILED) return;
  code_ = static_cast<uint8_t*>(p);
  mapped_ = room;
  Assembler a(code_);
  auto state = reinterpret_cast<const char*>(&t), windows = reinterpret_cast<const char*>(windows_);
  for (bool load : {false, true}) {
    routines_.locate[load] = a.p;
    size_t limit = load ? offsetof(Window, load) : offsetof(Window, store);
    emitLocate(a, size_t(windows - state), limit);
  }
  Piece ways(c, t, a.p, routines_);
  ways.emitWays(routines_);
  used_ = size_t(ways.end() - code_);
}

void Native::compile(CPU& c, Threaded& t, gslot* from) {
  if (code(*from)) return;
  if (code_ && used_ + MaxBytes > mapped_) t.dropnative();
  if (!code_) open(c, t);
  if (!code_) return;  // the gadgets do without
  Piece piece(c, t, code_ + used_, routines_);
  if (!piece.collect(from)) return;
  piece.emit();
  used_ = size_t(piece.end() - code_);
}

void Native::clear() {
  if (!code_) return;
  munmap(code_, mapped_);
  code_ = nullptr;
  used_ = 0;
  std::ranges::fill(landings, Landing{});
}

const uint8_t* Native::code(const gslot& s) const {
  auto way = reinterpret_cast<const uint8_t*>(s.g);
  return way >= code_ && way < code_ + used_ ? Assembler::target(way) : nullptr;
}

void Native::connect(const gslot& s) {
  uint8_t* from = std::exchange(left, nullptr);
  const uint8_t* to = code(s);
  if (!to) return;
  if (from)
    Assembler::becomeJump(from, to);
  else
    landings[s.pc / 4 % Landings] = {s.pc, to};
}

void Native::segment(size_t i, const gseg& at, bool writable) {
  uint32_t limit = at.len >= 4 ? std::min(at.len - 3, 1u << 31) : 0;
  windows_[i] = {at.ptr, at.base, limit, writable ? limit : 0, 0};
}

}  // namespace arm
