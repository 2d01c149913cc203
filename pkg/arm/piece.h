// One piece of machine code, compiled from threaded code.
//
// The first pass follows the threaded code from a hot slot through all direct branches
// and lists its instructions in traces. The second emits them: the ten guest registers
// used most live in host registers, the others and the flags in the CPU record, where
// every instruction can take them from.
//
// Traces fall into runs without branches. A run takes its instructions off the budget
// at once; who leaves it half-way gives the rest back.
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "pkg/arm/assembler.h"
#include "pkg/arm/decode.h"
#include "pkg/arm/exec.h"
#include "pkg/arm/threaded.h"

namespace arm {

// What gadgets get: CPU, slot, budget, flags, state. The slot is needed only when
// leaving, the flags not at all. rax and rcx are scratch.
constexpr Host Cpu = rdi, Budget = rdx, State = r8;

// How an instruction is compiled. Some have no gadget but occur in hot code.
enum Kind : uint8_t {
  Foreign, Compute, Memory, Branch, Block, Pair, MulSub, Zeros, Handled, ShiftedMemory, Float, Sqrt, CorePair, Literal,
  Exchange, PopTo, AddTo, MoveTo, TableTo, LinkTo,  // these jump
};

// What the host's flags say since the last instruction that set the guest's. After a
// subtraction the host's carry is a borrow, the opposite of the guest's.
enum Live : uint8_t { Nothing, Sign, AfterAdd, AfterSub };

class Piece {
 public:
  // Writes to `at`. The routines of locate find addresses to store to and to load from.
  Piece(CPU& c, const Threaded& t, Seg& text, uint8_t* at, const uint8_t* const* locate)
      : cpu_(c), state_(t), text_(text), a_(at), locate_(locate) {}

  bool collect(gslot* from);  // whether it pays to emit what is reached from there
  void emit();
  uint8_t* end() const { return a_.p; }

 private:
  // An instruction to perform; a Foreign one ends a trace and is done elsewhere.
  struct Item {
    gslot* s;
    Kind kind;
    const dop* d;

    unsigned cond() const { return d->cond(); }
    bool jumps() const {
      return kind >= Exchange || (kind == Block && bit(d->w, 20) && bit(d->w, 15));
    }
  };
  // Where code is entered.
  struct Head {
    gslot* s = nullptr;
    uint8_t* code = nullptr;  // null for what is not in the piece
    bool loop = false;        // branched to from behind
  };
  // A jump that leaves the piece, unless it can land in it.
  struct Exit {
    uint8_t* from;
    uint32_t pc;    // where to go on; 0 means that rax says it
    uint32_t back;  // instructions to give back to the budget
    bool own;       // by the instruction's own gadget, which must not lead back here
  };
  // An access outside the segment that it met before.
  struct Miss {
    uint8_t *from[2], *back;
    uint32_t base, extra;
    bool load;
    uint32_t pc, left;
  };

  Head& head(gslot* s);
  void trace(gslot* s);
  void allocate();
  uint32_t length(size_t i) const;
  void begin(size_t i, Head* head);

  void op(const Item& i);
  void perform(const Item& i);
  void compute(const gslot& s);
  void data(const gslot& s, unsigned op, unsigned form, bool setflags);
  void shiftByRegister(const gslot& s, unsigned type);
  void memory(const Item& i);
  void block(const Item& i);
  void shiftedMemory(const Item& i);
  void pair(const Item& i);
  void exchange(const Item& i);
  void handle(const Item& i);
  void branch(const gslot& s);

  void floating(const Item& i);
  void floatMemory(const Item& i);
  void floatMove(const gslot& s);
  void floatMulAcc(const gslot& s);
  void floatCompare(const gslot& s);
  void floatConvert(const gslot& s);
  void squareRoot(const Item& i);
  void corePair(const Item& i);
  void literal(const Item& i);
  void result(const gslot& s, uint8_t prefix);

  Place reach(const Item& i, Place address, uint32_t extra, bool load);
  Place address(uint8_t reg, uint32_t offset);
  void go();
  void refuse(uint8_t* jump, const gslot& s) { exits_.push_back({jump, s.pc, left_, true}); }
  Cc condition(unsigned cc);
  void setflags(Live live);
  void spreadFlags();
  void finish();
  void leave();

  Place R(uint8_t offset) const { return places_[offset / 4]; }
  Place F(unsigned offset) const;
  static Place member(Host base, const void* object, const void* p) {
    return at(base, size_t(static_cast<const char*>(p) - static_cast<const char*>(object)));
  }
  Place field(const void* p) const { return member(Cpu, &cpu_, p); }
  Place state(const void* p) const { return member(State, &state_, p); }

  CPU& cpu_;
  const Threaded& state_;
  Seg& text_;  // the code
  Assembler a_;
  const uint8_t* const* locate_;

  std::vector<Item> items_;
  std::vector<gslot*> open_;  // where traces start
  std::unordered_set<gslot*> seen_;
  std::unordered_map<uint32_t, Head> heads_;  // by address
  size_t foreign_ = 0;

  Place places_[15];
  std::vector<Exit> exits_;
  std::vector<Miss> misses_;
  Live live_ = Nothing;
  uint32_t left_ = 0;  // instructions that the current run has yet to do
};

}  // namespace arm
