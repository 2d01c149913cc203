// As much of a Commodore 64 as its music needs: memory with its banks, the interrupts of the
// screen and of the timers, and the sound chips. Its system ROM holds only the way into and
// out of an interrupt.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "zerovura/sid/chip.h"
#include "zerovura/sid/cpu.h"

namespace zerovura::sid {

struct Timer {
  uint16_t counter = 0xFFFF, latch = 0xFFFF;
  uint8_t ctrl = 0;

  bool started() const { return ctrl & 1; }
  int64_t clock(int64_t cycles);  // gives how often it has underflowed
};

struct CIA {  // two timers, and the interrupts that they raise
  Timer ta, tb;
  uint8_t icr = 0, mask = 0;

  uint8_t read(int reg);
  void write(int reg, uint8_t v);
  bool clock(int64_t cycles);  // whether timer A has underflowed
  bool interrupts() const { return icr & mask & 0x1F; }
};

struct VIC {  // the screen's beam
  int lines, lineCycles;
  int line = 0, cycle = 0;
  int compare = 0;  // the line that raises its interrupt
  uint8_t irqFlags = 0, irqMask = 0;
  uint8_t ctrl1 = 0x1B;

  uint8_t read(int reg) const;
  void write(int reg, uint8_t v);
  void clock(int64_t cycles);
  bool interrupts() const { return irqFlags & irqMask & 15; }
  // In some lines the screen takes the memory from the processor.
  bool badLine() const {
    return ctrl1 & 0x10 && line >= 48 && line <= 247 && (line & 7) == (ctrl1 & 7);
  }
};

class C64 {
 public:
  explicit C64(bool pal);
  C64(const C64&) = delete;

  uint8_t Read(uint16_t a) {
    if (a < 0xD000) [[likely]]
      return a == 1 ? port : ram[a];
    return readHigh(a);
  }
  void Write(uint16_t a, uint8_t v);
  bool irq() const { return !irqOff && (vic.interrupts() || cia1.interrupts()); }

  bool clock(int64_t cycles);  // whether the first timer has underflowed

  const double clockRate;
  std::array<uint8_t, 65536> ram = {};
  uint8_t port = 0x37;
  VIC vic;
  CIA cia1, cia2;
  struct SID {
    uint16_t base;
    Chip chip;
  };
  std::vector<SID> sids;  // one at least; the first is found in all of its range
  CPU<C64> cpu;
  bool irqOff = false;  // the processor does not hear the interrupt line

 private:
  bool ioVisible() const { return port & 3 && port & 4; }
  uint8_t readHigh(uint16_t a);
  uint8_t ioRead(uint16_t a);
  void ioWrite(uint16_t a, uint8_t v);
  SID* sidAt(uint16_t a);

  bool nmiWas_ = false;
};

}  // namespace zerovura::sid
