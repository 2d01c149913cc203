// Translation into threaded code, and the loop around the gadgets.
//
// A slot starts untranslated. When the gadgets first reach it they leave, its
// instruction is decoded and names its gadget, and they enter again. A load or store
// leaves once more, to learn in which segment it finds its memory. What has no
// gadget leaves every time and runs as the batch engine would run it. A slot that
// is branched to often leaves to be compiled.

#include <algorithm>
#include <utility>

#include "pkg/arm/engine.h"
#include "pkg/arm/exec.h"

namespace arm {

namespace {

// Creates the page p of slots and links it with its neighbours.
void addPage(Threaded& t, size_t p) {
  auto link = [](gpage& from, gpage& to) {
    from.back().g = gaddr[Jump];
    from.back().gidx = Jump;
    from.back().to = &to[0];
  };
  t.pages[p] = std::make_unique<gpage>();
  gpage& page = *t.pages[p];
  uint32_t pc = t.base + uint32_t(4 * PageWords * p);
  for (gslot& s : page) {
    s.g = gaddr[Untranslated];
    s.pc = pc;
    pc += 4;
  }
  page.back().g = gaddr[Link];
  page.back().gidx = Link;
  if (p + 1 < t.pages.size() && t.pages[p + 1]) link(page, *t.pages[p + 1]);
  if (p > 0 && t.pages[p - 1]) link(*t.pages[p - 1], page);
}

// The slot of pc, or null for code that is not kept. Throws Fault.
gslot* slotat(CPU& c, uint32_t pc) {
  Engine& e = *c.engine;
  if (e.mem != c.Mem || !e.threads.holds(pc)) lookup(c, pc);
  return e.threads.holds(pc) ? &e.threads.at(pc) : nullptr;
}

// Data may have moved since the last run. Segments after the fifteenth stay unknown.
void loadSegments(Threaded& t, const Mem& mem) {
  if (t.stale || !t.native.map(mem)) t.dropnative();
  auto& segs = mem.Segs();
  size_t n = std::min<size_t>(segs.size(), 15);
  for (size_t i = 0; i < std::max(n, t.known); i++) {
    Seg* s = i < n ? segs[i].get() : nullptr;
    t.segtab[i + 1] = s ? gseg{s->Data.data(), s->Base, uint32_t(s->Data.size())} : gseg{};
  }
  t.known = n;
}

// Gives a slot its own gadget, or the test before it.
void setgadget(gslot& s) {
  bool always = s.cmask == condtab[14] || branches(s.gidx);
  s.g = gaddr[always ? s.gidx : Condition];
  if (!always) s.then = gaddr[s.gidx];
}

// The entry of the segment table that an instruction may use from now on.
uint8_t segment(const Mem& mem, const Seg* s, bool load) {
  auto& segs = mem.Segs();
  size_t i = 0, n = std::min<size_t>(segs.size(), 15);
  while (i < n && segs[i].get() != s) i++;
  return i == n || (!load && s->ReadOnly) ? 0 : uint8_t(16 * (i + 1));
}

}  // namespace

gslot& Threaded::at(uint32_t pc) {
  uint32_t i = (pc - base) / 4;
  if (!pages[i / PageWords]) addPage(*this, i / PageWords);
  return (*pages[i / PageWords])[i % PageWords];
}

void translate(Engine& e, gslot& s) {
  decode(s, base::le<uint32_t>(e.text->at(s.pc)), e.text);
  if (branches(s.gidx)) {
    if (e.threads.holds(s.imm)) {
      s.to = &e.threads.at(s.imm);
    } else {
      s.kind = s.gidx == BL ? LinkTo : Foreign;
      s.gidx = Call;
    }
  }
  s.cmask = condtab[s.gidx == Call ? 14 : s.cond()];
  setgadget(s);
}

void Threaded::reset(uint32_t base, uint32_t words) {
  this->base = base;
  this->words = words;
  pages.clear();
  pages.resize((words + PageWords - 1) / PageWords);
  native.clear();
}

void Threaded::dropnative() {
  for (auto& page : pages)
    if (page)
      for (gslot& s : *page)
        if (native.code(s)) {
          setgadget(s);
          s.heat = 0;
        }
  native.clear();
  stale = false;
}

bool rungadgets(CPU& c, uint64_t n) {
  Threaded& t = c.engine->threads;
  uint32_t pc = c.R[15];
  gslot* slot = slotat(c, pc);
  if (!slot) return runbatch(c, std::min<uint64_t>(n, 256));
  loadSegments(t, *c.Mem);
  t.budget = n;
  while (slot) {
    t.slot = slot;
    Native::running = &t.native;
    gadgetRun(&c, &t);
    Native::running = nullptr;
    t.budget += std::exchange(t.rest, 0);
    pc = t.pc;
    if (t.reason == gstate::Done) break;
    if (t.reason == gstate::Hot) {
      slot = t.slot;
      t.native.compile(c, t, slot);
      loadSegments(t, *c.Mem);
      continue;
    }

    c.R[15] = pc;
    slot = slotat(c, pc);
    if (!slot) break;
    if (t.reason == gstate::Away || t.gidx == Link) continue;
    lookup(c, pc);
    if (t.gidx == Untranslated && slot->gidx != Call) continue;

    uint32_t next = pc + 4;
    pc = step(c, *slot, pc);
    t.budget--;
    if (slot->gidx != Call) slot->seg = segment(*c.Mem, c.Mem->last(), bit(slot->w, 20));
    if (pc & 1 || t.budget == 0 || c.Pending) break;
    c.R[15] = pc;
    slot = slotat(c, pc);
    if (slot && pc != next && slot->heat < Native::Hot && ++slot->heat == Native::Hot) {
      t.native.compile(c, t, slot);
      loadSegments(t, *c.Mem);
    }
  }
  c.R[15] = c.next = pc & ~1u;
  c.Steps += n - t.budget;
  return pc & 1;
}

}  // namespace arm
