#include "zerovura/sid/cpu.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <initializer_list>
#include <string>
#include <vector>

namespace zerovura::sid {
namespace {

using cpu::C, cpu::D, cpu::I, cpu::N, cpu::V, cpu::Z;

// Memory that remembers who asked.
struct Memory {
  std::vector<uint8_t> bytes = std::vector<uint8_t>(65536);
  std::string log;
  bool line = false;

  uint8_t Read(uint16_t a) {
    log += fmt::format("r{:04x} ", a);
    return bytes[a];
  }
  void Write(uint16_t a, uint8_t v) {
    log += fmt::format("w{:04x}={:02x} ", a, v);
    bytes[a] = v;
  }
  bool irq() { return line; }

  void put(uint16_t at, std::initializer_list<int> code) {
    for (int b : code) bytes[at++] = uint8_t(b);
  }
};

struct Registers {
  int A = 0, X = 0, Y = 0, P = 0, S = 0xFF;
};

TEST(CPU, RunsInstructions) {
  const struct {
    std::string what;
    std::initializer_list<int> code;  // at $1000
    Registers before, after;
    int cycles;
    int pc = 0;       // afterwards, when it is no plain next one
    std::string log;  // behind the reads of the code
  } cases[] = {
      {"LDA abs,X over a page", {0xBD, 0xFF, 0x12}, {.X = 1}, {0x55, 1}, 5, 0, "r1200 r1300 "},
      {"LDA abs,X within", {0xBD, 0xFE, 0x12}, {.X = 1}, {.X = 1, .P = Z}, 4, 0, "r12ff "},
      {"STA abs,X over", {0x9D, 0xFF, 0x12}, {7, 1}, {7, 1}, 5, 0, "r1200 w1300=07 "},
      {"STA abs,X within", {0x9D, 0x00, 0x12}, {7, 1}, {7, 1}, 5, 0, "r1201 w1201=07 "},
      {"INC writes twice", {0xEE, 0x00, 0x13}, {}, {}, 6, 0, "r1300 w1300=55 w1300=56 "},
      {"LDA (zp),Y", {0xB1, 0xFF}, {.Y = 1}, {.Y = 1, .P = Z}, 5, 0, "r00ff r0000 r0001 "},
      {"LDA (zp,X)", {0xA1, 0xFE}, {.X = 1}, {.X = 1, .P = Z}, 6, 0, "r00ff r0000 r0000 "},
      {"JMP by the page's end", {0x6C, 0xFF, 0x13}, {}, {}, 5, 0x5500, "r13ff r1300 "},
      {"BNE taken", {0xD0, 0x02}, {}, {}, 3, 0x1004, ""},
      {"BNE back over a page", {0xD0, 0xF0}, {}, {}, 4, 0x0FF2, ""},
      {"BNE not taken", {0xD0, 0x02}, {.P = Z}, {.P = Z}, 2, 0, ""},
      {"BRK", {0x00}, {}, {.P = I, .S = 0xFC}, 7, 0, "w01ff=10 w01fe=02 w01fd=30 rfffe rffff "},
      {"JSR", {0x20, 0x34, 0x12}, {}, {.S = 0xFD}, 6, 0x1234, "w01ff=10 w01fe=02 "},
      {"XAA", {0x8B, 0xFF}, {.X = 0xFF}, {0xEE, 0xFF, 0, N}, 2, 0, "r1001 "},
      {"LAX", {0xAF, 0x00, 0x13}, {}, {0x55, 0x55}, 4, 0, "r1300 "},
      {"SAX", {0x8F, 0x00, 0x14}, {0xF3, 0x3F}, {0xF3, 0x3F}, 4, 0, "w1400=33 "},
      {"AXS", {0xCB, 0x01}, {0x0F, 0x03}, {0x0F, 0x02, 0, C}, 2, 0, "r1001 "},
      {"ALR", {0x4B, 0xFF}, {3}, {1, 0, 0, C}, 2, 0, "r1001 "},
      {"ANC", {0x0B, 0xFF}, {0x80}, {0x80, 0, 0, C | N}, 2, 0, "r1001 "},
      {"ARR", {0x6B, 0xFF}, {0xC0, 0, 0, C}, {0xE0, 0, 0, C | N}, 2, 0, "r1001 "},
      {"SLO", {0x0F, 0x00, 0x13}, {1}, {0xAB, 0, 0, N}, 6, 0, "r1300 w1300=55 w1300=aa "},
      {"DCP", {0xCF, 0x00, 0x13}, {0x54}, {0x54, 0, 0, C | Z}, 6, 0, "r1300 w1300=55 w1300=54 "},
      {"SHX", {0x9E, 0x00, 0x13}, {.X = 0xFF}, {.X = 0xFF}, 5, 0, "r1300 w1300=14 "},
  };
  for (auto& c : cases) {
    Memory m;
    m.put(0x1000, c.code);
    m.bytes[0x1300] = 0x55;
    CPU<Memory> cpu(m);
    cpu.A = uint8_t(c.before.A), cpu.X = uint8_t(c.before.X), cpu.Y = uint8_t(c.before.Y);
    cpu.S = uint8_t(c.before.S), cpu.P = uint8_t(c.before.P | cpu::One);
    cpu.PC = 0x1000;
    EXPECT_EQ(cpu.Step(), c.cycles) << c.what;
    auto all = [](int a, int x, int y, int p, int s) {
      return fmt::format("A={:02x} X={:02x} Y={:02x} P={:02x} S={:02x}", a, x, y, p, s);
    };
    EXPECT_EQ(all(cpu.A, cpu.X, cpu.Y, cpu.P & ~cpu::One, cpu.S),
              all(c.after.A, c.after.X, c.after.Y, c.after.P, c.after.S))
        << c.what;
    const int next = c.what == "BRK" ? 0 : c.pc ? c.pc : 0x1000 + int(c.code.size());
    EXPECT_EQ(cpu.PC, next) << c.what;
    EXPECT_TRUE(m.log.ends_with(c.log)) << c.what << ": " << m.log;
  }
}

TEST(CPU, CountsInDecimal) {
  Memory m;
  m.put(0, {0x69, 0, 0xE9, 0});
  CPU<Memory> cpu(m);
  auto bcd = [](int n) { return n / 10 * 16 + n % 10; };
  for (int a = 0; a < 100; a++)
    for (int b = 0; b < 100; b++)
      for (int carry = 0; carry < 2; carry++) {
        for (bool minus : {false, true}) {
          m.bytes[1] = m.bytes[3] = uint8_t(bcd(b));
          cpu.A = uint8_t(bcd(a));
          cpu.P = uint8_t(D | (carry ? C : 0));
          cpu.PC = minus ? 2 : 0;
          cpu.Step();
          const int result = minus ? a - b - !carry : a + b + carry;
          ASSERT_EQ(cpu.A, bcd((result + 100) % 100)) << a << " " << b;
          ASSERT_EQ(bool(cpu.P & C), minus ? result >= 0 : result > 99) << a << " " << b;
        }
      }
}

TEST(CPU, TakesInterrupts) {
  Memory m;
  m.put(0xFFFA, {0, 0x20, 0, 0x10, 0, 0x30});
  m.put(0x1000, {0x58, 0xEA});
  m.put(0x2000, {0x40});
  m.put(0x3000, {0x02});
  CPU<Memory> cpu(m);
  cpu.Reset();
  m.line = true;
  EXPECT_EQ(cpu.Step(), 2);  // it may interrupt now
  EXPECT_EQ(cpu.Step(), 7);
  EXPECT_EQ(cpu.PC, 0x3000);
  EXPECT_EQ(m.bytes[0x1FB], cpu::One) << "the pushed flags tell it from a BRK";
  cpu.nmi = true;
  EXPECT_EQ(cpu.Step(), 7);
  EXPECT_EQ(cpu.PC, 0x2000);
  EXPECT_EQ(cpu.Step(), 6);
  EXPECT_EQ(cpu.PC, 0x3000);
  EXPECT_EQ(cpu.Step(), 2);  // an instruction that halts it
  cpu.nmi = true;
  EXPECT_EQ(cpu.Step(), 1);
  EXPECT_EQ(cpu.PC, 0x3000);
  EXPECT_TRUE(cpu.Jammed);
}

}  // namespace
}  // namespace zerovura::sid
