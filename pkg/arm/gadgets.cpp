// The gadgets: one native routine for each code, performing a slot's instruction.
//
// The run's five values are the arguments, so they stay in registers, and every
// gadget ends by calling the next one in tail position, which the compiler turns
// into a jump. That needs optimisation and no instrumentation: this file is always
// compiled the same way, in debug and sanitizer builds too.
//
// A gadget leaves before it changes anything if it cannot finish, so that the
// instruction can be done again elsewhere, where it may fault. Nothing throws here.

#include <bit>
#include <utility>

#include "pkg/arm/alu.h"
#include "pkg/arm/decode.h"
#include "pkg/arm/threaded.h"
#include "pkg/arm/vfp.h"

#define PASS c, s, budget, nzcv, t
#define INLINE [[gnu::always_inline]] inline

namespace arm {

namespace {

[[gnu::noinline]] void save(GADGET_ARGS) {
  t->slot = s;
  t->budget = budget;
  t->pc = s->pc;
  t->gidx = s->gidx;
  setflags(*c, nzcv);
}

// After a completed instruction.
[[gnu::noinline]] void stop(GADGET_ARGS) {
  t->reason = gstate::Done;
  return save(PASS);
}

// Before an instruction.
[[gnu::noinline]] void leave(GADGET_ARGS) {
  t->reason = gstate::Before;
  return save(PASS);
}

INLINE void next(GADGET_ARGS) {
  s++;
  if (--budget == 0) [[unlikely]]
    return stop(PASS);
  return s->g(PASS);
}

// Before an instruction that was branched to often.
[[gnu::noinline]] void hot(GADGET_ARGS) {
  t->reason = gstate::Hot;
  return save(PASS);
}

// The end of a taken branch, with s at its target.
INLINE void enter(GADGET_ARGS) {
  if (--budget == 0 || c->Pending.load(std::memory_order_relaxed)) [[unlikely]]
    return stop(PASS);
  if (s->heat < Native::Hot && ++s->heat == Native::Hot) [[unlikely]]
    return hot(PASS);
  return s->g(PASS);
}

INLINE uint32_t& R(CPU* c, uint8_t offset) {
  return *reinterpret_cast<uint32_t*>(reinterpret_cast<char*>(c->R) + offset);
}
INLINE uint32_t* F(CPU* c, uint8_t offset) {
  return reinterpret_cast<uint32_t*>(reinterpret_cast<char*>(c->F) + offset);
}

// Moves between slots

void jump(GADGET_ARGS) {
  s = s->to;
  return s->g(PASS);
}

void condition(GADGET_ARGS) {
  if (s->cmask >> nzcv & 1) return s->then(PASS);
  return next(PASS);
}

void branch(GADGET_ARGS) {
  s = s->to;
  return enter(PASS);
}

void branchLink(GADGET_ARGS) {
  c->R[14] = s->pc + 4;
  return branch(PASS);
}

void branchIf(GADGET_ARGS) {
  if (s->cmask >> nzcv & 1) return branch(PASS);
  return next(PASS);
}

// Data processing

template <unsigned form>
INLINE Sum operand(CPU* c, const gslot* s, uint32_t nzcv) {
  bool carry = nzcv & 2;
  if constexpr (form == Immediate) return {s->imm, s->rs & 2 ? bool(s->rs & 1) : carry};
  if constexpr (form == Plain) return {R(c, s->rm), carry};
  if constexpr (form >= Shifted) return shift(R(c, s->rm), form - Shifted, s->sh);
}

INLINE uint32_t nz(uint32_t v) { return v >> 31 << 3 | uint32_t(v == 0) << 2; }

template <unsigned op, unsigned form, bool setflags>
void data(GADGET_ARGS) {
  Sum y = operand<form>(c, s, nzcv);
  Sum r = alu(op, R(c, s->rn), y.v, nzcv & 2);
  if (writes(op)) R(c, s->rd) = r.v;
  if (setflags)
    nzcv = nz(r.v) | (logical(op) ? uint32_t(y.carry) << 1 | (nzcv & 1)
                                  : uint32_t(r.carry) << 1 | uint32_t(r.overflow));
  return next(PASS);
}

template <unsigned op, unsigned type>
void dataByReg(GADGET_ARGS) {
  uint32_t y = shiftReg(R(c, s->rm), type, R(c, s->rs) & 0xFF, false).v;
  R(c, s->rd) = alu(op, R(c, s->rn), y, nzcv & 2).v;
  return next(PASS);
}

// Gadgets that only compute, from a function of the CPU and the slot.
template <auto compute>
void plain(GADGET_ARGS) {
  compute(c, s);
  return next(PASS);
}

void constant(CPU* c, const gslot* s) { R(c, s->rd) = s->imm; }
void mul(CPU* c, const gslot* s) { R(c, s->rn) = R(c, s->rm) * R(c, s->rs); }
void mla(CPU* c, const gslot* s) { R(c, s->rn) = R(c, s->rm) * R(c, s->rs) + R(c, s->rd); }
void movt(CPU* c, const gslot* s) { R(c, s->rd) = (R(c, s->rd) & 0xFFFF) | s->imm; }
void uxtb(CPU* c, const gslot* s) { R(c, s->rd) = std::rotr(R(c, s->rm), s->sh) & 0xFF; }
void nothing(CPU*, const gslot*) {}

template <class Word, class Wide>
void mull(CPU* c, const gslot* s) {
  uint64_t v = uint64_t(Wide(Word(R(c, s->rm))) * Wide(Word(R(c, s->rs))));
  R(c, s->rd) = uint32_t(v);
  R(c, s->rn) = uint32_t(v >> 32);
}

template <class T>
void extract(CPU* c, const gslot* s) {
  R(c, s->rd) = uint32_t(T(R(c, s->rm) << s->sh) >> s->rs);
}
void insert(CPU* c, const gslot* s) {
  R(c, s->rd) = (R(c, s->rd) & ~s->imm) | (R(c, s->rm) << s->sh & s->imm);
}
void clear(CPU* c, const gslot* s) { R(c, s->rd) &= ~s->imm; }

// Memory

// Where the size bytes at a are, in the segment that the slot met last; or null.
INLINE uint8_t* find(const gslot* s, const Threaded* t, uint32_t a, uint32_t size) {
  const gseg& e = *reinterpret_cast<const gseg*>(reinterpret_cast<const char*>(t->segtab) + s->seg);
  uint32_t off = a - e.base;
  return uint64_t(off) + size <= e.len ? e.ptr + off : nullptr;
}

enum Mode { Offset, Register, Post, Pre };

template <Mode mode>
INLINE uint32_t address(CPU* c, const gslot* s) {
  uint32_t x = R(c, s->rn);
  return mode == Post ? x : x + (mode == Register ? R(c, s->rm) << s->sh : s->imm);
}

template <class T, Mode mode>
void load(GADGET_ARGS) {
  uint32_t a = address<mode>(c, s);
  const uint8_t* p = find(s, t, a, sizeof(T));
  if (!p) [[unlikely]]
    return leave(PASS);
  if (mode == Post) R(c, s->rn) = a + s->imm;
  if (mode == Pre) R(c, s->rn) = a;
  T v;
  std::memcpy(&v, p, sizeof v);
  R(c, s->rd) = uint32_t(v);  // a loaded base wins
  return next(PASS);
}

template <class T, Mode mode>
void store(GADGET_ARGS) {
  uint32_t a = address<mode>(c, s);
  uint8_t* p = find(s, t, a, sizeof(T));
  if (!p) [[unlikely]]
    return leave(PASS);
  base::putle(p, T(R(c, s->rd)));
  if (mode == Post) R(c, s->rn) = a + s->imm;
  if (mode == Pre) R(c, s->rn) = a;
  return next(PASS);
}

template <class T>
void vload(GADGET_ARGS) {
  const uint8_t* p = find(s, t, address<Offset>(c, s), sizeof(T));
  if (!p) [[unlikely]]
    return leave(PASS);
  setf(F(c, s->rd), base::le<T>(p));
  return next(PASS);
}

template <class T>
void vstore(GADGET_ARGS) {
  uint8_t* p = find(s, t, address<Offset>(c, s), sizeof(T));
  if (!p) [[unlikely]]
    return leave(PASS);
  base::putle(p, getf<T>(F(c, s->rd)));
  return next(PASS);
}

void popPC(GADGET_ARGS) {
  uint32_t x = R(c, s->rn);
  const uint8_t* p = find(s, t, x, 4);
  gslot* to = p ? t->find(base::le<uint32_t>(p) & ~3u) : nullptr;
  if (!to) [[unlikely]]
    return leave(PASS);
  R(c, s->rn) = x + s->imm;
  s = to;
  return enter(PASS);
}

void addPC(GADGET_ARGS) {
  gslot* to = t->find((R(c, s->rn) + s->imm) & ~3u);
  if (!to) [[unlikely]]
    return leave(PASS);
  s = to;
  return enter(PASS);
}

// Floating point. NaNs are rare and have rules of their own, so they leave.

template <class T, unsigned op>
void varith(GADGET_ARGS) {
  T r = arithraw(op, getf<T>(F(c, s->rn)), getf<T>(F(c, s->rm)));
  if (r != r) [[unlikely]]
    return leave(PASS);
  setf(F(c, s->rd), flip(r, op == VNmul));
  return next(PASS);
}

template <class T, unsigned variant>
void vmla(GADGET_ARGS) {
  T p = getf<T>(F(c, s->rn)) * getf<T>(F(c, s->rm));
  T r = flip(getf<T>(F(c, s->rd)), variant & 2) + flip(p, variant & 1);
  if (r != r) [[unlikely]]
    return leave(PASS);
  setf(F(c, s->rd), r);
  return next(PASS);
}

template <class T, bool zero>
void vcmp(CPU* c, const gslot* s) {
  c->FPSCR = compare(c->FPSCR, getf<T>(F(c, s->rd)), zero ? T(0) : getf<T>(F(c, s->rm)));
}

void vmrs(GADGET_ARGS) {
  nzcv = c->FPSCR >> 28;
  return next(PASS);
}

template <class T, int sign>
void vmov(CPU* c, const gslot* s) {
  auto v = getf<Bits<T>>(F(c, s->rm));
  setf(F(c, s->rd), sign == 0 ? v : sign == 1 ? v & ~SignBit<T> : v ^ SignBit<T>);
}

template <class To, class From>
void vcvt(CPU* c, const gslot* s) {
  setf(F(c, s->rd), To(getf<From>(F(c, s->rm))));
}

void toCore(CPU* c, const gslot* s) { R(c, s->rd) = *F(c, s->rn); }
void fromCore(CPU* c, const gslot* s) { *F(c, s->rn) = R(c, s->rd); }

template <class T>
void vconstant(CPU* c, const gslot* s) {
  setf(F(c, s->rd), Bits<T>(s->imm) << (8 * sizeof(T) - 32));
}

// The table

using Table = std::array<Gadget, Codes>;

template <unsigned at, size_t... i>
constexpr void dataRows(Table& t, std::index_sequence<i...>) {
  ((t[at + i] = data<i % 16, i / 16, at == AluS>), ...);
}
template <size_t... i>
constexpr void shiftRows(Table& t, std::index_sequence<i...>) {
  ((t[AluR + i] = dataByReg<i % 16, i / 16>), ...);
}

constexpr Table table() {
  Table t{};
  auto row = [&](unsigned at, auto... gadgets) { ((t[at++] = gadgets), ...); };
  row(Untranslated, leave, leave, leave, jump, condition, plain<constant>);
  dataRows<Alu>(t, std::make_index_sequence<96>());
  dataRows<AluS>(t, std::make_index_sequence<96>());
  shiftRows(t, std::make_index_sequence<64>());
  row(Mul, plain<mul>, plain<mla>, plain<mull<uint32_t, uint64_t>>, plain<mull<int32_t, int64_t>>,
      plain<movt>, plain<uxtb>, plain<extract<uint32_t>>, plain<extract<int32_t>>, plain<insert>,
      plain<clear>, plain<nothing>);
  row(Ldr, load<uint32_t, Offset>, load<uint32_t, Register>, load<uint8_t, Offset>,
      load<uint8_t, Register>, store<uint32_t, Offset>, store<uint8_t, Offset>,
      store<uint32_t, Register>, store<uint8_t, Register>, load<uint32_t, Post>,
      store<uint32_t, Post>, load<uint8_t, Post>, store<uint8_t, Post>, load<uint32_t, Pre>,
      store<uint32_t, Pre>);
  row(LdrH, load<uint16_t, Offset>, load<uint16_t, Register>, load<uint16_t, Post>);
  row(LdrSB, load<int8_t, Offset>, load<int8_t, Register>, load<int8_t, Post>);
  row(LdrSH, load<int16_t, Offset>, load<int16_t, Register>, load<int16_t, Post>);
  row(StrH, store<uint16_t, Offset>, store<uint16_t, Register>, store<uint16_t, Post>);
  row(PopPC, popPC, addPC, branch, branchLink);
  for (int cc = 0; cc < 14; cc++) t[Bcond + cc] = branchIf;
  row(VldrD, vload<uint64_t>, vstore<uint64_t>, vload<uint32_t>, vstore<uint32_t>, plain<toCore>,
      plain<fromCore>, vmrs);
  row(VcmpS, plain<vcmp<float, false>>, plain<vcmp<float, true>>, plain<vcmp<double, false>>,
      plain<vcmp<double, true>>);
  row(VmovS, plain<vmov<float, 0>>, plain<vmov<float, 1>>, plain<vmov<float, 2>>,
      plain<vmov<double, 0>>, plain<vmov<double, 1>>, plain<vmov<double, 2>>);
  row(VaddD, varith<double, VAdd>, varith<double, VSub>, varith<double, VMul>,
      varith<double, VNmul>, varith<double, VDiv>, varith<float, VAdd>, varith<float, VSub>,
      varith<float, VMul>, varith<float, VNmul>, varith<float, VDiv>);
  row(VmlaS, vmla<float, 0>, vmla<float, 1>, vmla<float, 2>, vmla<float, 3>);
  row(VmlaD, vmla<double, 0>, vmla<double, 1>, vmla<double, 2>, vmla<double, 3>);
  row(VconstS, plain<vconstant<float>>, plain<vconstant<double>>, plain<vcvt<double, int32_t>>,
      plain<vcvt<double, uint32_t>>, plain<vcvt<float, int32_t>>, plain<vcvt<float, uint32_t>>,
      plain<vcvt<double, float>>, plain<vcvt<float, double>>);
  row(VtoiDS, leave, leave, leave, leave);
  return t;
}

}  // namespace

constinit const Table gaddr = table();

void single(GADGET_ARGS) {
  s = t->find(uint32_t(reinterpret_cast<uintptr_t>(s)));
  // The next one may be compiled again.
  if (c->Pending.load(std::memory_order_relaxed) || t->stale) {
    t->rest = budget - 1;
    budget = 1;
  }
  if (s->cmask >> nzcv & 1) return gaddr[s->gidx](PASS);
  return next(PASS);
}

void resume(GADGET_ARGS) {
  uint32_t pc = uint32_t(reinterpret_cast<uintptr_t>(s));
  s = t->find(pc);
  if (s) {
    t->native.connect(*s);
    return enter(c, s, budget + 1, nzcv, t);  // the branch has been counted
  }
  t->native.near()->left = nullptr;
  t->reason = gstate::Away;
  t->pc = pc;
  t->budget = budget;
  setflags(*c, nzcv);
}

void gadgetRun(CPU* c, Threaded* t) {
  gslot* s = t->slot;
  s->g(c, s, t->budget, flags(*c), t);
  // Compiled code keeps guest registers in those that a function must preserve.
  asm volatile("" ::: "rbx", "rbp", "r12", "r13", "r14", "r15");
}

}  // namespace arm
