// One piece of machine code, compiled from threaded code.
//
// The first pass follows the threaded code from a hot slot through all direct branches,
// up to what other pieces hold, and lists its instructions in traces. The second emits
// them: the ten guest registers that compilers use most live in host registers, the others
// and the flags in the CPU record, where every instruction can take them from.
//
// Traces fall into runs, which begin wherever code is entered. A run takes its instructions off
// the budget at once; who leaves it half-way gives the rest back. A short loop is there twice:
// in the second copy, which all rounds but the first take, flags stay in the host's.
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "pkg/arm/assembler.h"
#include "pkg/arm/decode.h"
#include "pkg/arm/exec.h"
#include "pkg/arm/threaded.h"

namespace arm {

// Gadgets get the CPU, the slot, the budget, the flags and the state. Compiled code needs
// the slot and the state only when leaving, the flags not at all. It has the guest's memory in
// place of the state. rax and rcx are scratch.
constexpr Host Cpu = rdi, Budget = rdx, Memory = r8;

// Whether the offset of a load or store is a number, and not a register.
constexpr bool fixedOffset(uint32_t w) { return bit(w, 26) ? !bit(w, 25) : bit(w, 22); }

// What the host's flags say since the last instruction that set the guest's. After a
// subtraction the host's carry is a borrow, the opposite of the guest's.
enum Live : uint8_t { Nothing, Sign, AfterAdd, AfterSub };

// Sets of the guest's flags.
enum Flags : uint8_t { FlagN = 1, FlagZ = 2, FlagC = 4, FlagV = 8, AllFlags = 15 };

class Piece {
 public:
  // Writes to `at`.
  Piece(CPU& c, const Threaded& t, uint8_t* at, const Native::Routines& routines);

  bool collect(gslot* from);  // whether it pays to emit what is reached from there
  void emit();

  // In place of a piece: the routines that lead into and out of all of them.
  void emitWays(Native::Routines& to);
  uint8_t* end() const { return a_.p; }
  const std::vector<Native::Access>& accesses() const { return accesses_; }

 private:
  // An instruction to perform; a Foreign one ends a trace and is done elsewhere.
  struct Item {
    gslot* s;
    Kind kind;

    unsigned cond() const { return s->cond(); }
    // Whether what follows it is reached only from elsewhere.
    bool ends() const {
      if (kind == Branch) return s->gidx < Bcond;
      bool jumps = kind >= Exchange || (kind == Block && bit(s->w, 20) && bit(s->w, 15));
      return kind == Foreign || (jumps && cond() == 14);
    }
    bool loops() const { return kind == Branch && s->to->pc <= s->pc; }
  };
  // Where code is entered.
  struct Head {
    gslot* s = nullptr;
    uint8_t* code = nullptr;  // null for what is not in the piece
    bool loop = false;        // branched to from behind
  };
  // A jump to a guest address, which leaves the piece unless it can land in it.
  struct Exit {
    uint8_t* from;
    uint32_t pc;
    bool behind;        // closes a loop
    uint32_t back = 0;  // instructions to give back to the budget
    Live live = Nothing;
    uint8_t owed = 0;  // flags that the host has, and the CPU record has not
  };
  // A jump to an instruction's own gadget, which must not lead back here.
  struct Refusal {
    uint8_t* from;
    uint32_t pc;
    uint32_t back;  // instructions to give back to the budget
    Live live = Nothing;
    uint8_t owed = 0;  // flags that have been saved
  };

  Head& head(gslot* s);
  void trace(gslot* s);
  void follow(const Item& i, gslot* to);
  // Instructions that are done one after the other.
  using Run = std::vector<const Item*>;
  Run run(size_t i) const;
  Run round(const Item& last) const;
  void begin(bool loop);
  void repeat(Run round);

  void op(size_t at);
  uint8_t wanted(size_t at, bool* owed) const;
  bool keepsFlags(const Item& i) const;
  void storeFlags(Live live, uint8_t flags);
  void perform(const Item& i);
  std::optional<Place> sum(const gslot& s) const;
  void compute(const gslot& s);
  void data(const gslot& s, unsigned form);
  void shiftByRegister(const gslot& s, unsigned type);
  void shifting(const Item& i);
  void mulAdd(const Item& i);
  void extend(const Item& i);
  void memory(const Item& i);
  void block(const Item& i);
  void pair(const Item& i);
  void exchange(const Item& i);
  void handle(const Item& i);
  void branch(const Item& i);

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

  Place reach(const Item& i, Place address, uint32_t size);
  Place address(uint8_t reg, uint32_t offset);
  void go();
  void go(const gslot& from, uint32_t to);
  void unspend();
  void refuse(uint8_t* jump, const gslot& s) { refusals_.push_back({jump, s.pc, left_}); }
  Cc condition(unsigned cc);
  void setflags(Live live);
  void spreadFlags();
  void finish();
  void leave(const Exit& e);
  void jumpTo(const uint8_t* code) { Assembler::land(a_.jump(), code); }

  Place R(uint8_t offset) const { return places_[offset / 4]; }
  Place F(unsigned offset) const;
  static Place member(Host base, const void* object, const void* p) {
    return at(base, size_t(static_cast<const char*>(p) - static_cast<const char*>(object)));
  }
  Place field(const void* p) const { return member(Cpu, &cpu_, p); }
  Place near(const void* p) const { return member(Memory, state_.native.memory(), p); }

  CPU& cpu_;
  const Threaded& state_;
  Assembler a_;
  const Native::Routines& routines_;

  std::vector<Item> items_;
  std::vector<gslot*> open_;                       // where traces start
  std::unordered_map<const gslot*, size_t> seen_;  // the item of each slot
  std::unordered_map<uint32_t, Head> heads_;       // by address
  size_t foreign_ = 0;

  Place places_[16];
  std::vector<Exit> exits_;
  std::vector<Refusal> refusals_;
  std::vector<Native::Access> accesses_;
  Live live_ = Nothing;
  Live before_ = Nothing;      // what the host's flags say as an instruction begins
  uint8_t wanted_ = AllFlags;  // those that someone may read before they are set again
  uint8_t owed_ = 0;           // those that who leaves has to store, as long as they live
  uint8_t* skip_ = nullptr;    // jumps over instructions whose common condition fails
  Run run_;
  uint32_t left_ = 0;    // instructions that it has yet to do
  size_t repeated_ = 0;  // instructions that are there twice
};

}  // namespace arm
