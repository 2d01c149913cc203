// Threaded code: each instruction of the decoded segment has a slot that names the
// native routine, the gadget, which performs it, moves on and jumps into the next
// slot's gadget. A run of a million instructions is one call.
//
// Control comes back only between instructions: when the budget is used up or
// another task wants attention, or before an instruction that needs more than a
// gadget. rungadgets then does that one and re-enters.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "pkg/arm/decode.h"
#include "pkg/arm/native.h"

namespace arm {

// Small pages: memory is spent near code that ran, not on whole stretches of it.
constexpr uint32_t PageWords = 32;

// The slots of a page of code, and one that leads to the next page.
using gpage = std::array<gslot, PageWords + 1>;

struct gseg {
  uint8_t* ptr;
  uint32_t base, len;
};

// What the gadgets and their caller tell each other.
struct gstate {
  gslot* slot;      // where to start; where the gadgets stopped
  uint64_t budget;  // instructions left
  // They stop after an instruction, before one that needs help or is hot, or where
  // there is no slot yet.
  enum Reason : uint64_t { Done = 1, Before, Hot, Away } reason;
  uint32_t pc, gidx;  // of that slot
  gseg segtab[16];    // entry 0 is empty, the others are segments of the memory
};
static_assert(sizeof(gstate) == 288 && offsetof(gstate, segtab) == 32);

struct Threaded : gstate {
  uint32_t base = 0, words = 0;               // the code
  std::vector<std::unique_ptr<gpage>> pages;  // its slots, made on first use
  Native native;                              // its hot parts
  size_t known = 0;                           // segments in the table
  uint64_t rest = 0;                          // of the budget, when a run ends early
  bool stale = false;                         // machine code is to be made anew

  // Forgets all slots, for other code.
  void reset(uint32_t base, uint32_t words);

  // Gives the slots their gadgets back and drops all machine code.
  void dropnative();

  // Whether an address lies in the code and is aligned.
  bool holds(uint32_t pc) const { return std::rotr(pc - base, 2) < words; }

  // The slot of an address that the code holds.
  gslot& at(uint32_t pc);

  // The slot of an address if there is one, or null.
  gslot* find(uint32_t pc) const {
    uint32_t i = (pc - base) / 4;
    gpage* page = i < words ? pages[i / PageWords].get() : nullptr;
    return page ? &(*page)[i % PageWords] : nullptr;
  }
};

// Runs the threaded code from t->slot until it stops.
void gadgetRun(CPU* c, Threaded* t);

// The gadgets by code.
extern const std::array<Gadget, Codes> gaddr;

// For compiled code, which gives an address in place of the slot: performs the
// instruction there by its own gadget, or goes on there as after a branch.
void single(GADGET_ARGS);
void resume(GADGET_ARGS);

// Runs up to n instructions from R[15] on, or up to a supervisor call; whether it
// was one. Charges what it ran. Throws Fault and Undef, never through a gadget.
bool rungadgets(CPU& c, uint64_t n);

}  // namespace arm
