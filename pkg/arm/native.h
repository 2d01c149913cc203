// Machine code for the hot parts of a program.
//
// Gadgets pass every value through memory. Where a program spends its time, the
// instructions around a slot are compiled into one piece that keeps guest registers
// in host registers; the slots where it is entered lead there in place of a gadget.
// A piece follows the gadgets' rules: the same arguments, the budget counted exactly,
// and before anything that it cannot finish it leaves to the instruction's own gadget.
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

  // Compiles what is reached from a slot, unless that does not pay.
  void compile(CPU& c, const Threaded& t, gslot* from);

  // Drops all code. No slot may lead to it any more.
  void clear();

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

 private:
  void open(const Threaded& t);

  static constexpr size_t Room = 16 << 20;  // address space; pages come when used

  uint8_t* code_ = nullptr;
  size_t used_ = 0;
  const uint8_t* locate_[2] = {};  // routines that find an address to store to, to load from
  Window windows_[16] = {};        // the last stays empty
};

}  // namespace arm
