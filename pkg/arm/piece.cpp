// The frame of a piece: which instructions belong to it, how control moves in it, and
// the ways in and out.
//
// A jump to a known address lands in the code there, in whatever piece that is. Where
// there is none yet it calls `connect`, which stores the registers, goes on with the
// gadgets, and turns the call into a jump when code has come there. A computed jump looks
// for its target among those that were taken lately.

#include "pkg/arm/piece.h"

#include "pkg/arm/alu.h"

namespace arm {

namespace {

constexpr size_t MaxOps = 512, MaxRound = 64;
constexpr Host hosts[] = {rbx, rbp, rsi, r9, r10, r11, r12, r13, r14, r15};
constexpr int guests[] = {0, 1, 2, 3, 4, 5, 6, 7, 13, 14};

// What an instruction reads of the flags, what it always sets, and what the host's say then.
struct FlagUse {
  uint8_t reads, sets;
  Live live;
};

FlagUse flagUse(const gslot& s) {
  static constexpr uint8_t conditions[] = {
      FlagZ, FlagC, FlagN, FlagV, FlagC | FlagZ, FlagN | FlagV, FlagN | FlagV | FlagZ, 0};
  uint32_t w = s.w, op = bits(w, 21, 4);
  bool flagged = bit(w, 20), other = !bit(w, 25) && bit(w, 4) && bit(w, 7);
  uint8_t reads = conditions[s.cond() / 2];
  if (bits(w, 26, 2) || other || (!writes(op) && !flagged)) return {reads, 0, Sign};
  bool rotates = (w & 0x02000FF0) == 0x00000060;  // through the carry
  if (rotates || carries(op)) reads |= FlagC;
  uint8_t sets = !flagged || s.cond() < 14 ? 0 : logical(op) ? FlagN | FlagZ : AllFlags;
  bool adds = op == Add || op == Adc || op == Cmn;
  return {reads, sets, logical(op) ? Sign : adds ? AfterAdd : AfterSub};
}

// Whether the host's flags tell a condition.
bool tells(Live live, unsigned cc) {
  return live == AfterSub || (live == Sign && (cc / 2 == 0 || cc / 2 == 2)) ||
         (live == AfterAdd && cc / 2 != 4);
}

}  // namespace

Piece::Piece(CPU& c, const Threaded& t, uint8_t* at, const Native::Routines& routines)
    : cpu_(c), state_(t), a_(at), routines_(routines) {
  for (int i = 0; i < 16; i++) places_[i] = field(&cpu_.R[i]);
  for (size_t i = 0; i < std::size(hosts); i++) places_[guests[i]] = {hosts[i]};
}

// First pass

Piece::Head& Piece::head(gslot* s) {
  Head& h = heads_[s->pc];
  h.s = s;
  return h;
}

// The target of a jump, to be listed too.
void Piece::follow(const Item& i, gslot* to) {
  open_.push_back(to);
  if (to->pc <= i.s->pc) head(to).loop = true;
}

// Lists instructions up to one that always branches, or to the end of what is known.
void Piece::trace(gslot* s) {
  for (const gslot* start = s;; s++) {
    if (s->gidx == Jump) s = s->to;
    bool again = seen_.contains(s), known = s->gidx > Link, full = items_.size() >= MaxOps;
    if (again || !known || state_.native.code(*s) || full) {
      if (again) head(s);
      // The rest of a long run is as hot: it gets a piece when it is next reached.
      if (full && known && s != start && s->heat < Native::Hot) s->heat = Native::Hot - 1;
      items_.push_back({s, Foreign});
      return;
    }
    Item item = {s, s->kind};
    items_.push_back(item);
    if (item.kind == Foreign) {
      foreign_++;
      open_.push_back(s + 1);
      return;
    }
    seen_[s] = items_.size() - 1;
    if (item.kind == Branch) {
      follow(item, s->to);
      if (s->gidx == BL) open_.push_back(s + 1);
    }
    if (gslot* to = item.kind == LinkTo ? state_.find(s->imm) : nullptr) follow(item, to);
    if (item.ends()) return;
  }
}

bool Piece::collect(gslot* from) {
  open_.push_back(from);
  while (!open_.empty()) {
    gslot* s = open_.back();
    open_.pop_back();
    if (s->gidx == Jump) s = s->to;
    if (s->gidx <= Link || state_.native.code(*s)) continue;
    head(s);
    if (!seen_.contains(s)) trace(s);
  }
  return items_.size() > 8 * foreign_;
}

// Second pass

// The instructions from item i up to a loop's end, a head or the trace's end.
Piece::Run Piece::run(size_t i) const {
  for (Run run;; i++) {
    const Item& item = items_[i];
    if (item.kind == Foreign || (!run.empty() && heads_.contains(item.s->pc))) return run;
    run.push_back(&item);
    if (item.ends() || item.loops()) return run;
  }
}

// One way round the loop that a branch closes, if there is a short one without calls.
Piece::Run Piece::round(const Item& last) const {
  if (last.kind != Branch || last.s->gidx == BL) return {};
  Run round;
  for (const gslot* s = last.s->to; round.size() < MaxRound;) {
    if (s->gidx == Jump) s = s->to;
    auto at = seen_.find(s);
    if (at == seen_.end()) return {};
    const Item& item = items_[at->second];
    round.push_back(&item);
    if (&item == &last) return round;
    bool within = item.loops() && s->gidx > Bcond;  // on equality a loop seldom goes round
    if (within || (item.ends() && s->gidx != B)) return {};
    s = s->gidx == B ? s->to : s + 1;
  }
  return {};
}

// A run is not begun if it is too long for the budget, or in a loop if someone waits.
void Piece::begin(bool loop) {
  left_ = uint32_t(run_.size());
  uint32_t pc = run_[0]->s->pc;
  a_.alu64(SUB, {Budget}, left_);
  refusals_.push_back({a_.jump(BE), pc, left_, live_, owed_});
  if (!loop) return;
  a_.cmpByte(field(&cpu_.Pending), 0);
  refusals_.push_back({a_.jump(NE), pc, left_, live_, owed_});
}

void Piece::emit() {
  for (size_t i = 0; i < items_.size(); i += run_.size()) {
    run_ = run(i);
    if (run_.empty()) {
      if (i && !items_[i - 1].ends()) exits_.push_back({a_.jump(), items_[i].s->pc, false});
      i++;
      continue;
    }
    auto head = heads_.find(items_[i].s->pc);
    bool known = head != heads_.end();
    if (known) head->second.code = a_.p;
    live_ = Nothing;
    owed_ = 0;
    begin(known && head->second.loop);
    for (size_t k = 0; k < run_.size(); k++, left_--) op(k);
  }
  finish();
}

// Closes a loop. The flags that its end sets stay in the host while it goes round: all rounds
// but the first have code of their own, which finds them there.
void Piece::repeat(Run round) {
  const gslot& s = *round.back()->s;
  const Live live = live_;
  const uint8_t owed = owed_;
  bool always = s.gidx == B;
  uint8_t* out = always ? nullptr : a_.jump(Cc(condition(s.gidx - Bcond) ^ 1));
  const uint8_t* start = a_.p;
  repeated_ += round.size();
  run_.swap(round);
  a_.saveFlags();
  begin(true);
  a_.restoreFlags();
  for (size_t k = 0; k + 1 < run_.size(); k++, left_--) op(k);
  Assembler::land(always ? a_.jump() : a_.jump(condition(s.gidx - Bcond)), start);
  run_.swap(round);
  if (always) return;
  a_.land(out);
  storeFlags(live, owed);
}

// The host condition for a guest condition. Where the host's flags no longer tell, it
// compares the guest's, which are bytes of 0 and 1.
Cc Piece::condition(unsigned cc) {
  static constexpr Cc plain[] = {E, NE, NC, CY, S, NS, O, NO, A, BE, GE, L, G, LE};
  if (tells(live_, cc)) return live_ == AfterAdd && cc / 2 == 1 ? Cc(plain[cc] ^ 1) : plain[cc];

  Place n = field(&cpu_.N), z = field(&cpu_.Z), c = field(&cpu_.C), v = field(&cpu_.V);
  Cc holds = cc < 8 ? NE : cc < 10 ? A : E;
  live_ = Nothing;
  if (cc < 8) {
    Place flag[] = {z, c, n, v};
    a_.cmpByte(flag[cc / 2], 0);
  } else if (cc < 10) {  // C and not Z: C > Z
    a_.extend(Assembler::ZeroByte, rax, c);
    a_.aluByte(CMP, rax, z);
  } else {  // N = V, and not Z
    a_.extend(Assembler::ZeroByte, rax, n);
    a_.aluByte(XOR, rax, v);
    if (cc >= 12) a_.aluByte(OR, rax, z);
  }
  return cc & 1 ? Cc(holds ^ 1) : holds;
}

// Stores some of the flags that the host has.
void Piece::storeFlags(Live live, uint8_t flags) {
  if (flags & FlagN) a_.set(S, field(&cpu_.N));
  if (flags & FlagZ) a_.set(E, field(&cpu_.Z));
  if (live != Sign && flags & FlagC) a_.set(live == AfterSub ? NC : CY, field(&cpu_.C));
  if (live != Sign && flags & FlagV) a_.set(O, field(&cpu_.V));
}

void Piece::setflags(Live live) {
  storeFlags(live, wanted_);
  live_ = live;
}

// The flags that may be read after item i from the CPU record, before they are set again.
// Whatever can leave the piece shows them all. But as long as the host has them, those who
// leave store them on their way: branches out of the run, and accesses that fault.
uint8_t Piece::wanted(size_t at, bool* owed) const {
  uint8_t open = AllFlags, wanted = 0;
  const Item& first = *run_[at];
  Live live = Nothing;
  if (first.cond() == 14 && first.kind <= Shifting) live = flagUse(*first.s).live;
  *owed = false;
  Run again;
  for (const Run* run = &run_; open;) {
    if (++at == run->size()) return wanted | open;
    const Item& next = *(*run)[at];
    bool last = at + 1 == run->size();
    if (next.s->gidx == B && !last) continue;
    bool told = live && (next.cond() >= 14 || tells(live, next.cond()));
    if (told && last && again.empty() && !(again = round(next)).empty()) {
      *owed = true;
      run = &again;
      at = size_t(-1);
      continue;
    }
    bool leaves = next.kind == LoadStore;
    if (next.kind == Branch) leaves = !next.ends() && !(last && next.loops());
    if (told && (leaves || next.kind == Compute) && keepsFlags(next)) {
      *owed |= leaves;
      continue;
    }
    if (next.kind > Shifting || next.kind == Foreign) return wanted | open;
    FlagUse use = flagUse(*next.s);
    wanted |= use.reads & open;
    open &= ~use.sets;
    live = Nothing;
  }
  return wanted;
}

// Whether the host's flags outlive an instruction.
bool Piece::keepsFlags(const Item& i) const {
  unsigned g = i.s->gidx;
  if (i.kind != LoadStore)
    return i.kind == Branch || g == Const || g == alucode(Mov, Plain) || g == Nop || sum(*i.s);
  if (i.s->tail) return false;
  uint32_t w = i.s->w;
  bool moves = !bit(w, 24) || bit(w, 21);
  if (fixedOffset(w)) return !moves || !R(i.s->rn).memory;
  bool scales = i.s->sh < 4 && bits(w, 5, 2) == Lsl && !R(i.s->rm).memory;
  return !moves && bit(w, 23) && (i.s->sh == 0 || scales);
}

// From a number in rcx to the four bytes of the CPU.
void Piece::spreadFlags() {
  a_.scale(rcx, {rcx}, 0x08040201);
  a_.shift(SHR, rcx, 3);
  a_.alu(AND, {rcx}, 0x01010101);
  a_.store(field(&cpu_.N), rcx);
}

void Piece::op(size_t at) {
  const Item &i = *run_[at], *next = left_ > 1 ? run_[at + 1] : nullptr;
  if (i.kind == Branch) return branch(i);
  bool pure = keepsFlags(i);
  if (i.cond() < 14 && !skip_) skip_ = a_.jump(Cc(condition(i.cond()) ^ 1));
  before_ = live_;
  if (!pure) {
    bool owed;
    wanted_ = wanted(at, &owed);
    owed_ = owed ? AllFlags & ~wanted_ : 0;
    live_ = Nothing;
  }
  perform(i);
  if (!skip_) return;
  bool keeps = pure || (i.kind != Handled && i.kind != Float && live_ == Nothing);
  if (keeps && next && next->kind != Branch && next->cond() == i.cond()) return;
  a_.land(skip_);
  skip_ = nullptr;
  if (!pure) live_ = Nothing;
}

void Piece::branch(const Item& i) {
  const gslot& s = *i.s;
  if (left_ > 1 && s.gidx == B) return;  // the next one is there
  if (left_ == 1 && owed_ && live_) {
    Run again = round(i);
    if (!again.empty() && repeated_ + again.size() <= MaxOps) return repeat(std::move(again));
    storeFlags(live_, owed_);
    owed_ = 0;
  }
  if (s.gidx == BL) a_.mov(R(14 * 4), s.pc + 4);
  uint8_t* from = s.gidx < Bcond ? a_.jump() : a_.jump(condition(s.gidx - Bcond));
  exits_.push_back({from, s.to->pc, s.to->pc <= s.pc, left_ - 1, live_, owed_});
}

// A jump in the middle of a run gives back what the run has not done.
void Piece::unspend() {
  if (left_ > 1) a_.alu64(ADD, {Budget}, left_ - 1);
}

void Piece::go(const gslot& from, uint32_t to) {
  unspend();
  exits_.push_back({a_.jump(), to, to <= from.pc});
}

// Jumps to the guest address in rax.
void Piece::go() {
  using Landing = Native::Landing;
  static_assert(sizeof(Landing) == 16);
  unspend();
  a_.alu(AND, {rax}, ~3u);
  a_.mov(rcx, {rax});
  a_.alu(AND, {rcx}, 4 * (Native::Landings - 1));
  Place landing = near(state_.native.near()->landings);
  landing.index = rcx;
  landing.scale = 2;
  a_.alu64(CMP, rax, landing);
  Assembler::land(a_.jump(NE), routines_.resume);
  a_.cmpByte(field(&cpu_.Pending), 0);
  Assembler::land(a_.jump(NE), routines_.resume);
  landing.offset += int32_t(offsetof(Landing, code));
  a_.jumpTo(landing);
}

void Piece::exchange(const Item& i) {
  a_.mov(rax, R(i.s->rm));
  a_.mov(rcx, {rax});
  a_.alu(AND, {rcx}, 3);  // odd ones are undefined, half-aligned ones rare
  refuse(a_.jump(NE), *i.s);
  if (bit(i.s->w, 5)) a_.mov(R(14 * 4), i.s->pc + 4);
  go();
}

// The rare ways: ways out, ways in.
void Piece::finish() {
  for (Refusal& r : refusals_) {
    a_.land(r.from);
    if (r.owed) {
      a_.restoreFlags();
      storeFlags(r.live, r.owed);
    }
    a_.alu64(ADD, {Budget}, r.back);
    a_.mov({rax}, r.pc);
    jumpTo(routines_.single);
  }
  for (Exit& e : exits_) leave(e);

  for (auto& [pc, head] : heads_) {
    if (!head.code) continue;
    head.s->g = reinterpret_cast<Gadget>(a_.p);
    head.s->heat = Native::Hot;  // no need to get hot again
    a_.leaCode(rax, head.code);
    jumpTo(routines_.in);
  }
}

void Piece::leave(const Exit& e) {
  auto head = heads_.find(e.pc);
  bool here = head != heads_.end() && head->second.code;
  const gslot* s = state_.find(e.pc);
  const uint8_t* code = here ? head->second.code : s ? state_.native.code(*s) : nullptr;
  bool asks = e.behind && !here;  // a loop through other pieces ends too if someone waits
  bool owes = e.live && e.owed;
  if (code && !asks && !owes && !e.back) return Assembler::land(e.from, code);

  a_.land(e.from);
  if (owes) storeFlags(e.live, e.owed);
  if (e.back) a_.alu64(ADD, {Budget}, e.back);
  if (code && !asks) return jumpTo(code);
  a_.mov({rax}, e.pc);
  if (asks) {
    a_.cmpByte(field(&cpu_.Pending), 0);
    Assembler::land(a_.jump(NE), routines_.resume);
  }
  code ? jumpTo(code) : a_.call(routines_.connect);
}

void Piece::emitWays(Native::Routines& to) {
  to.in = a_.p;
  spreadFlags();
  for (int i : guests) a_.mov(places_[i].reg, field(&cpu_.R[i]));
  a_.mov64(Memory, static_cast<const void*>(state_.native.memory()));
  a_.jumpTo({rax});

  to.connect = a_.p;
  a_.pop(rcx);
  a_.store64(near(&state_.native.near()->left), rcx);
  for (auto [way, gadget] : {std::pair{&to.resume, &resume}, std::pair{&to.single, &single}}) {
    *way = a_.p;
    for (int i : guests) a_.store(field(&cpu_.R[i]), places_[i].reg);
    a_.mov(rsi, {rax});
    a_.scale(rcx, field(&cpu_.N), 0x80402010);  // gathers the flags in the top bits
    a_.shift(SHR, rcx, 28);
    a_.mov64(r8, static_cast<const void*>(&state_));
    a_.mov64(rax, reinterpret_cast<void*>(gadget));
    a_.jumpTo({rax});
  }
}

}  // namespace arm
