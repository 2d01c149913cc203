// Machine code for the hot parts of a program.
//
// Gadgets pass every value through memory. Where a program spends its time, the
// instructions around a slot are compiled into one piece that keeps guest registers
// in host registers; the slots where it is entered lead there in place of a gadget.
// A piece follows the gadgets' rules: the same arguments, the budget counted exactly,
// and before anything that it cannot finish it leaves to the instruction's own gadget.
//
// All pieces keep the guest's registers in the same places, so one jumps into another
// as it is. A jump to where no code was yet leaves through `resume`, which connects it
// once there is some.
//
// Compiled code does not look for the memory's segments. It finds them where the guest
// does, in four gigabytes that hold nothing else. Whatever else it touches there is a fault
// of the host, whose handler lets the instruction's own gadget do it again.
#pragma once

#include <signal.h>

#include <cstddef>
#include <cstdint>
#include <vector>

#include "pkg/arm/buffer.h"

namespace arm {

struct CPU;
struct gslot;
class Mem;
struct Threaded;

class Native {
 public:
  static constexpr int Hot = 255;  // taken branches that make a slot worth compiling

  Native() = default;
  Native(const Native&) = delete;
  Native& operator=(const Native&) = delete;
  // Compiles what is reached from a slot, unless that does not pay. When there is no more
  // room, all code goes and what is hot then is compiled anew.
  void compile(CPU& c, Threaded& t, gslot* from);

  // Drops all code. No slot may lead to it any more.
  void clear();
  // The same before another memory comes.
  void close();

  // The code that a slot leads to, or null.
  const uint8_t* code(const gslot& s) const;

  // Connects the jump that has just left compiled code with the code at its target.
  void connect(const gslot& s);

  // Puts the segments as they are now where the code finds them, if there is any code; their
  // data may move. When that fails, the code must go: it may reach what is no more.
  bool map(const Mem& mem);

  // The one whose code the calling task may be in.
  static inline constinit thread_local Native* running = nullptr;

  size_t size() const { return used_; }

  // Where computed jumps have gone, by the lowest bits of the address.
  struct Landing {
    uint64_t pc = 1;  // none
    const uint8_t* code = nullptr;
  };
  static constexpr uint32_t Landings = 512;

  // What compiled code reaches from the guest's memory, far below it.
  struct Near {
    Landing landings[Landings];
    uint8_t* left;           // after the call by which a jump left that can be connected
    uint8_t compares[0x48];  // N Z C V after a comparison, by what LAHF gives on the host
    uint8_t tail[Buffer::Page];
  };
  Near* near() const { return near_; }
  uint8_t* memory() const { return memory_; }  // the guest's address 0

  // What the text has behind its last whole page: a copy is nearby.
  struct Tail {
    uint32_t from = 0, size = 0;
  };
  Tail tail() const { return tail_; }

  // Routines that all pieces share.
  struct Routines {
    const uint8_t* in;       // from a gadget to the code at rax
    const uint8_t* resume;   // to the gadgets: go on at the guest address in rax,
    const uint8_t* connect;  // the same, called by a jump that can be connected,
    const uint8_t* single;   // and the instruction there by its own gadget
  };

  // From here up to the next access, a fault is that of the instruction at pc.
  struct Access {
    const uint8_t* code;
    uint32_t pc;
    uint32_t left;  // instructions to give back to the budget
    uint8_t owed;   // flags that only the host has,
    bool borrow;    // with its carry being the opposite of the guest's
  };

  size_t room = 16 << 20;  // address space; pages come when used

 private:
  void open(CPU& c, const Threaded& t);
  bool extend();
  bool bring(CPU& c, uint32_t pc, uint32_t from);
  static void fault(int signal, siginfo_t* info, void* context);

  Buffer::Window window_;
  uint8_t* code_ = nullptr;
  size_t used_ = 0;
  Near* near_ = nullptr;
  uint8_t* memory_ = nullptr;
  Routines routines_ = {};
  std::vector<Access> accesses_;  // in the order of the code
  struct Shown {
    uint64_t number = 0;
    size_t size = 0;
  };
  Tail tail_;
  std::vector<Shown> shown_;  // of each segment that lies elsewhere too
};

}  // namespace arm
