// The batch engine: looks up the decoded instruction, tests its condition, and does
// it, inline for the frequent kinds. It also executes, one at a time, what the
// threaded engine has no routine for; both keep their code for the same segment.

#include "pkg/arm/alu.h"
#include "pkg/arm/engine.h"
#include "pkg/arm/exec.h"
#include "pkg/arm/vfp.h"

namespace arm {

namespace {

uint32_t& r(CPU& c, uint8_t offset) { return word(c.R, offset); }

void compareInts(CPU& c, uint32_t x, uint32_t y) {
  Sum sum = alu(Cmp, x, y, false);
  c.N = sum.v >> 31;
  c.Z = sum.v == 0;
  c.C = sum.carry;
  c.V = sum.overflow;
}

void loadDouble(CPU& c, gslot& d) {
  uint32_t a = r(c, d.rn) + d.imm, *f = &word(c.F, d.rd);
  uint32_t low = c.read32(a);
  f[1] = c.read32(a + 4);
  f[0] = low;
}

void storeDouble(CPU& c, gslot& d) {
  uint32_t a = r(c, d.rn) + d.imm, *f = &word(c.F, d.rd);
  c.write32(a, f[0]);
  c.write32(a + 4, f[1]);
}

void vfpDouble(CPU& c, gslot& d, unsigned op) {
  double n = getf<double>(&word(c.F, d.rn)), m = getf<double>(&word(c.F, d.rm));
  setf(&word(c.F, d.rd), arith(op, n, m));
}

[[gnu::always_inline]] inline uint32_t perform(CPU& c, gslot& d, uint32_t pc) {
  uint32_t op = bits(d.w, 21, 4), type = bits(d.w, 5, 2);
  // clang-format off
  switch (unsigned(d.gidx)) {
    case Const: r(c, d.rd) = d.imm; break;
    case alucode(Mov, Plain): r(c, d.rd) = r(c, d.rm); break;
    case alucode(Add, Immediate): r(c, d.rd) = r(c, d.rn) + d.imm; break;
    case alucode(Sub, Immediate): r(c, d.rd) = r(c, d.rn) - d.imm; break;
    case alucode(Add, Plain): r(c, d.rd) = r(c, d.rn) + r(c, d.rm); break;
    case alucode(And, Immediate) ... alucode(Eor, Immediate):
    case alucode(Rsb, Immediate):
    case alucode(Adc, Immediate) ... alucode(Mvn, Immediate):
      r(c, d.rd) = alu(op, r(c, d.rn), d.imm, c.C).v;
      break;
    case alucode(And, Plain) ... alucode(Rsb, Plain):
    case alucode(Adc, Plain) ... alucode(Orr, Plain):
    case alucode(Bic, Plain) ... alucode(Mvn, Plain):
      r(c, d.rd) = alu(op, r(c, d.rn), r(c, d.rm), c.C).v;
      break;
    case alucode(And, Shifted) ... AluS - 1:
      r(c, d.rd) = alu(op, r(c, d.rn), shift(r(c, d.rm), type, d.sh).v, c.C).v;
      break;
    case AluR ... Mul - 1: {
      uint32_t y = shiftReg(r(c, d.rm), type, r(c, d.rs) & 0xFF, false).v;
      r(c, d.rd) = alu(op, r(c, d.rn), y, c.C).v;
      break;
    }
    case alucode(Cmp, Immediate, true): compareInts(c, r(c, d.rn), d.imm); break;
    case alucode(Cmp, Plain, true): compareInts(c, r(c, d.rn), r(c, d.rm)); break;
    case Mul: r(c, d.rn) = r(c, d.rm) * r(c, d.rs); break;
    case Mla: r(c, d.rn) = r(c, d.rm) * r(c, d.rs) + r(c, d.rd); break;
    case MovT: r(c, d.rd) = (r(c, d.rd) & 0xFFFF) | d.imm; break;
    case Uxtb: r(c, d.rd) = std::rotr(r(c, d.rm), d.sh) & 0xFF; break;

    case BL: c.R[14] = pc + 4; return d.imm;
    case B: case Bcond ... Bcond + 13: return d.imm;

    case Ldr: r(c, d.rd) = c.read32(r(c, d.rn) + d.imm); break;
    case LdrB: r(c, d.rd) = c.Mem->Read8(r(c, d.rn) + d.imm); break;
    case LdrR: r(c, d.rd) = c.read32(r(c, d.rn) + (r(c, d.rm) << d.sh)); break;
    case LdrBR: r(c, d.rd) = c.Mem->Read8(r(c, d.rn) + (r(c, d.rm) << d.sh)); break;
    case Str: c.write32(r(c, d.rn) + d.imm, r(c, d.rd)); break;
    case StrB: c.Mem->Write8(r(c, d.rn) + d.imm, r(c, d.rd)); break;

    case VldrD: loadDouble(c, d); break;
    case VstrD: storeDouble(c, d); break;
    case VmovRS: r(c, d.rd) = word(c.F, d.rn); break;
    case VmovSR: word(c.F, d.rn) = r(c, d.rd); break;
    case VaddD: vfpDouble(c, d, VAdd); break;
    case VsubD: vfpDouble(c, d, VSub); break;
    case VmulD: vfpDouble(c, d, VMul); break;
    default: return opexec(c, d, pc);
  }
  // clang-format on
  return pc + 4;
}

// The next address after d, whether its condition holds or not.
[[gnu::always_inline]] inline uint32_t attempt(CPU& c, gslot& d, uint32_t pc) {
  bool runs = d.cond() > 13 || condtab[d.cond()] >> flags(c) & 1;
  return runs ? perform(c, d, pc) : pc + 4;
}

// Turns to another segment if pc lies there.
[[gnu::noinline]] gslot& lookupslow(CPU& c, uint32_t pc) {
  Engine& e = *c.engine;
  if (e.mem != c.Mem) e.reset(c.Mem, nullptr);
  if (!e.threads.holds(pc)) {
    uint32_t w = c.Mem->Fetch(pc);
    Seg* s = c.Mem->text();
    if (!s->ReadOnly || s->Base % 4 || pc % 4) {
      e.scratch.pc = pc;
      decode(e.scratch, w, nullptr);
      return e.scratch;
    }
    e.reset(c.Mem, s);
  }
  gslot& s = e.threads.at(pc);
  if (s.gidx == Untranslated) translate(e, s);
  return s;
}

[[gnu::always_inline]] inline gslot& cached(CPU& c, const Threaded& t, uint32_t pc) {
  gslot* s = t.holds(pc) ? t.find(pc) : nullptr;
  return s && s->gidx != Untranslated ? *s : lookupslow(c, pc);
}

}  // namespace

void Engine::reset(std::shared_ptr<Mem> mem, Seg* seg) {
  if (this->mem != mem) threads.native.close();
  this->mem = std::move(mem);
  text = seg;
  threads.reset(seg ? seg->Base : 0, seg ? uint32_t(seg->Data.size() / 4) : 0);
}

gslot& lookup(CPU& c, uint32_t pc) {
  Engine& e = *c.engine;
  return e.mem == c.Mem ? cached(c, e.threads, pc) : lookupslow(c, pc);
}

uint32_t step(CPU& c, gslot& s, uint32_t pc) { return attempt(c, s, pc); }

uint32_t opexec(CPU& c, gslot& s, uint32_t pc) {
  c.next = pc + 4;
  bool stop = false;
  if (s.cond() == 15)
    uncond(c, s.w);
  else
    stop = exec(c, s.w);
  return c.next | stop;
}

bool runbatch(CPU& c, uint64_t n) {
  uint32_t pc = c.R[15];
  gslot* s = &lookup(c, pc);
  for (uint64_t left = n;; left--) {
    uint32_t to = attempt(c, *s, pc);
    pc = c.R[15] = to & ~1u;
    if (to & 1 || left == 1) {
      c.next = pc;
      c.Steps += n;
      return to & 1;
    }
    s = &cached(c, c.engine->threads, pc);
  }
}

}  // namespace arm
