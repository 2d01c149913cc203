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
#pragma once

#include <cstddef>
#include <cstdint>

namespace arm {

struct CPU;
struct gslot;
struct gseg;
struct Threaded;

class Native {
 public:
  static constexpr int Hot = 256;  // taken branches that make a slot worth compiling

  Native();
  Native(const Native&) = delete;
  Native& operator=(const Native&) = delete;
  ~Native() { clear(); }

  // Compiles what is reached from a slot, unless that does not pay. When there is no more
  // room, all code goes and what is hot then is compiled anew.
  void compile(CPU& c, Threaded& t, gslot* from);

  // Drops all code. No slot may lead to it any more.
  void clear();

  // The code that a slot leads to, or null.
  const uint8_t* code(const gslot& s) const;

  // Connects the jump that has just left compiled code with the code at its target.
  void connect(const gslot& s);

  // Says where the memory's segment i is during this run.
  void segment(size_t i, const gseg& at, bool writable);

  size_t size() const { return used_; }

  // N Z C V after a comparison, by what LAHF gives on the host.
  uint8_t compares[0x48] = {};

  // A segment, and the offsets below which a word can be loaded or stored. There are
  // fifteen; any other is empty.
  struct Window {
    uint8_t* ptr;
    uint32_t base, load, store, unused;
  };
  const Window& window(size_t i) const { return windows_[i < 15 ? i : 15]; }

  // Where computed jumps have gone, by the lowest bits of the address.
  struct Landing {
    uint64_t pc = 1;  // none
    const uint8_t* code = nullptr;
  };
  static constexpr uint32_t Landings = 512;
  Landing landings[Landings];

  uint8_t* left = nullptr;  // after the call by which a jump left that can be connected

  // Routines that all pieces share.
  struct Routines {
    const uint8_t* locate[2];  // find an address to store to, to load from
    const uint8_t* in;         // from a gadget to the code at rax
    const uint8_t* resume;     // to the gadgets: go on at the guest address in rax,
    const uint8_t* connect;    // the same, called by a jump that can be connected,
    const uint8_t* single;     // and the instruction there by its own gadget
  };

  size_t room = 16 << 20;  // address space; pages come when used

 private:
  void open(CPU& c, const Threaded& t);

  uint8_t* code_ = nullptr;
  size_t mapped_ = 0, used_ = 0;
  Routines routines_ = {};
  Window windows_[16] = {};  // the last stays empty
};

}  // namespace arm
