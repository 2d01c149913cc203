// Runs a functional test of the 6502 family on the processor:
//
//   functional6502 IMAGE ADDRESS
//
// The image is 64 KiB of memory and starts at $0400. Such a test ends in an endless loop: at
// the address, given in hexadecimal, when all is well.

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <vector>

#include "zerovura/sid/cpu.h"

struct Memory {
  std::vector<char> bytes;

  uint8_t Read(uint16_t a) { return uint8_t(bytes[a]); }
  void Write(uint16_t a, uint8_t v) { bytes[a] = char(v); }
  bool irq() { return false; }
};

int main(int argc, char** argv) {
  if (argc != 3) {
    fputs("usage: functional6502 IMAGE ADDRESS\n", stderr);
    return 2;
  }
  std::ifstream file(argv[1], std::ios::binary);
  Memory memory{{std::istreambuf_iterator<char>(file), {}}};
  if (!file) {
    fprintf(stderr, "%s can't be read\n", argv[1]);
    return 2;
  }
  memory.bytes.resize(65536);

  zerovura::sid::CPU<Memory> cpu(memory);
  cpu.PC = 0x0400;
  long instructions = 0, cycles = 0;
  for (int before = -1; before != cpu.PC; instructions++) {
    before = cpu.PC;
    cycles += cpu.Step();
  }
  const bool passed = cpu.PC == strtol(argv[2], nullptr, 16);
  printf("%s at $%04X after %ld instructions, %ld cycles\n", passed ? "passed" : "FAILED", cpu.PC,
         instructions, cycles);
  return passed ? 0 : 1;
}
