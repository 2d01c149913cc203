// A tune is a program that takes the machine for a whole one. So all that it can notice is here:
// the banks of the memory, the beam that interrupts it in each picture, the timers, and the chips,
// which are found at many addresses. Nobody looks at a screen or presses a key.
//
// Of the system's ROM there are only the ways into and out of interrupts, which tunes use. What
// else they call there returns at once.

#include "zerovura/sid/c64.h"

#include <algorithm>

namespace zerovura::sid {
namespace {

constexpr int kROM = 0xE000;

// The system's routines: where each lies, and its code.
constexpr struct {
  uint16_t at;
  std::array<uint8_t, 19> code;
  int size;
} kRoutines[] = {
    {0xEA31, {0x4C, 0x7E, 0xEA}, 3},                    // the usual handler
    {0xEA7E, {0xAD, 0x0D, 0xDC}, 3},                    // acknowledges the timer
    {0xEA81, {0x68, 0xA8, 0x68, 0xAA, 0x68, 0x40}, 6},  // the way out
    {0xFCE2, {0x4C, 0xE2, 0xFC}, 3},                    // reset: waits for ever
    {0xFE43, {0x78, 0x6C, 0x18, 0x03}, 4},              // the other interrupt
    {0xFE47, {0x48, 0xAD, 0x0D, 0xDD, 0x68, 0x40}, 6},  // and its handler
    {0xFF48,
     {0x48, 0x8A, 0x48, 0x98, 0x48, 0xBA, 0xBD, 0x04, 0x01, 0x29, 0x10, 0xF0, 0x03, 0x6C, 0x16,
      0x03, 0x6C, 0x14, 0x03},
     19},                                               // the way in
    {0xFFFA, {0x43, 0xFE, 0xE2, 0xFC, 0x48, 0xFF}, 6},  // vectors
};

const std::array<uint8_t, 8192>& rom() {
  static const auto rom = [] {
    std::array<uint8_t, 8192> rom;
    rom.fill(0x60);
    for (auto& r : kRoutines) std::copy_n(r.code.begin(), r.size, rom.begin() + r.at - kROM);
    return rom;
  }();
  return rom;
}

}  // namespace

C64::C64(bool pal)
    : clockRate(pal ? 985248 : 1022727),
      vic{.lines = pal ? 312 : 263, .lineCycles = pal ? 63 : 65},
      cpu(*this) {
  constexpr struct {
    uint16_t at, value;
  } vectors[] = {{0x0000, 0x372F}, {0x0314, 0xEA31}, {0x0316, 0xEA81}, {0x0318, 0xFE47}};
  for (auto [at, value] : vectors) {
    ram[at] = uint8_t(value);
    ram[at + 1] = uint8_t(value >> 8);
  }
  ram[0x02A6] = pal;
  cia1.ta = {.counter = 0, .latch = uint16_t(pal ? 0x4025 : 0x4295), .ctrl = 1};
  cia1.ta.counter = cia1.ta.latch;
}

// ---- Memory ----

uint8_t C64::readHigh(uint16_t a) {
  if (a < kROM) return ioVisible() ? ioRead(a) : ram[a];
  return port & 2 ? rom()[a - kROM] : ram[a];
}

void C64::Write(uint16_t a, uint8_t v) {
  if (a >= 0xD000 && a < kROM && ioVisible()) return ioWrite(a, v);
  if (a == 1) port = v;
  ram[a] = v;
}

uint8_t C64::ioRead(uint16_t a) {
  if (a < 0xD400) return vic.read(a & 0x3F);
  if (a >= 0xD800 && a < 0xDC00) return ram[a];
  if (a >= 0xDC00 && a < 0xDD00) return cia1.read(a & 15);
  if (a >= 0xDD00 && a < 0xDE00) return cia2.read(a & 15);
  SID* sid = sidAt(a);
  return sid ? sid->chip.read((a - sid->base) & 0x1F) : 0;
}

void C64::ioWrite(uint16_t a, uint8_t v) {
  if (a < 0xD400) return vic.write(a & 0x3F, v);
  if (a >= 0xD800 && a < 0xDC00) {
    ram[a] = v;
  } else if (a >= 0xDC00 && a < 0xDD00) {
    cia1.write(a & 15, v);
  } else if (a >= 0xDD00 && a < 0xDE00) {
    cia2.write(a & 15, v);
  } else if (SID* sid = sidAt(a)) {
    sid->chip.write((a - sid->base) & 0x1F, v);
  }
}

C64::SID* C64::sidAt(uint16_t a) {
  for (size_t i = sids.size(); i-- > 1;)
    if (a >= sids[i].base && a < sids[i].base + 32) return &sids[i];
  return a < 0xD800 && !sids.empty() ? &sids[0] : nullptr;
}

bool C64::clock(int64_t cycles) {
  vic.clock(cycles);
  const bool underflow = cia1.clock(cycles);
  cia2.clock(cycles);
  const bool nmi = cia2.interrupts();
  if (nmi && !nmiWas_) cpu.nmi = true;
  nmiWas_ = nmi;
  return underflow;
}

// ---- The screen ----

uint8_t VIC::read(int reg) const {
  switch (reg) {
    case 0x11:
      return uint8_t((ctrl1 & 0x7F) | (line >> 8) << 7);
    case 0x12:
      return uint8_t(line);
    case 0x19:
      return uint8_t(irqFlags | 0x70 | (interrupts() ? 0x80 : 0));
    case 0x1A:
      return irqMask | 0xF0;
    default:
      return 0;
  }
}

void VIC::write(int reg, uint8_t v) {
  switch (reg) {
    case 0x11:
      ctrl1 = v;
      compare = (compare & 0xFF) | (v >> 7) << 8;
      break;
    case 0x12:
      compare = (compare & 0x100) | v;
      break;
    case 0x19:
      irqFlags &= ~(v & 15);
      break;
    case 0x1A:
      irqMask = v & 15;
  }
}

void VIC::clock(int64_t cycles) {
  int64_t at = cycle + cycles;
  for (; at >= lineCycles; at -= lineCycles) {
    if (++line == lines) line = 0;
    if (line == compare) irqFlags |= 1;
  }
  cycle = int(at);
}

// ---- Timers ----

int64_t Timer::clock(int64_t cycles) {
  int64_t underflows = 0;
  while (started() && cycles > 0) {
    if (cycles <= counter) {
      counter -= uint16_t(cycles);
      cycles = 0;
      if (counter) break;
    } else {
      cycles -= counter + 1;
    }
    underflows++;
    counter = latch;
    if (ctrl & 8) {
      ctrl &= ~1;
    } else if (!latch) {
      return underflows + cycles;
    }
  }
  return underflows;
}

bool CIA::clock(int64_t cycles) {
  const int64_t underflows = ta.clock(cycles);
  if (underflows) icr |= 1;
  // The second timer counts cycles, the first one's underflows, or a signal that never comes.
  const int mode = tb.ctrl >> 5 & 3;
  if (tb.clock(mode == 0 ? cycles : mode == 1 ? 0 : underflows)) icr |= 2;
  return underflows > 0;
}

uint8_t CIA::read(int reg) {
  const Timer& t = reg < 6 || reg == 14 ? ta : tb;
  switch (reg) {
    case 0:
    case 1:
      return 0xFF;  // no key, no joystick
    case 4:
    case 6:
      return uint8_t(t.counter);
    case 5:
    case 7:
      return uint8_t(t.counter >> 8);
    case 13: {
      const auto pending = uint8_t(icr | (interrupts() ? 0x80 : 0));
      icr = 0;
      return pending;
    }
    case 14:
    case 15:
      return t.ctrl & ~0x10;
    default:
      return 0;
  }
}

void CIA::write(int reg, uint8_t v) {
  Timer& t = reg < 6 || reg == 14 ? ta : tb;
  switch (reg) {
    case 4:
    case 6:
      t.latch = uint16_t((t.latch & 0xFF00) | v);
      break;
    case 5:
    case 7:
      t.latch = uint16_t((t.latch & 0xFF) | v << 8);
      if (!t.started()) t.counter = t.latch;
      break;
    case 13:
      mask = uint8_t(v & 0x80 ? mask | (v & 0x1F) : mask & ~(v & 0x1F));
      break;
    case 14:
    case 15:
      if (v & 0x10) t.counter = t.latch;
      t.ctrl = v & ~0x10;
  }
}

}  // namespace zerovura::sid
