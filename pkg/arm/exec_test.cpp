// Every instruction against what another implementation made of it, on all engines.

#include "pkg/arm/exec.h"

#include <gtest/gtest.h>

#include "pkg/arm/machine_test.h"

namespace arm {
namespace {

struct Start {
  uint32_t r[13];
  unsigned nzcv;
  uint32_t f[16], mem[16];
};
struct Case {
  const char* text;
  std::vector<uint32_t> code;
  uint32_t at;
  int start;
  const char* changes;
};

#include "pkg/arm/recorded.inc"

std::string changes(const Machine& m, Seg& data, const Start& from) {
  std::string out;
  auto add = [&](const char* name, uint32_t i, uint32_t now, uint32_t before) {
    if (now != before) out += fmt::format("{}{}={:x} ", name, i, now);
  };
  for (int i = 0; i < 13; i++) add("r", i, m.R[i], from.r[i]);
  if (flags(m) != from.nzcv) out += fmt::format("nzcv={:x} ", flags(m));
  for (int i = 0; i < 16; i++) add("s", i, m.F[i], from.f[i]);
  if (m.FPSCR >> 28) out += fmt::format("fpscr={:x} ", m.FPSCR >> 28);
  auto mem = reinterpret_cast<const uint32_t*>(data.Data.data());
  for (int i = 0; i < 16; i++) add("m", 4 * i, mem[i], from.mem[i]);
  if (!out.empty()) out.pop_back();
  return out;
}

void restore(Machine& m, Seg& data, const Case& c) {
  const Start& from = starts[c.start];
  std::copy(std::begin(from.r), std::end(from.r), m.R);
  std::copy(std::begin(from.f), std::end(from.f), m.F);
  std::memcpy(data.Data.data(), from.mem, sizeof from.mem);
  setflags(m, from.nzcv);
  m.FPSCR = 0;
  m.R[15] = c.at;
}

TEST(Exec, AgreesWithRecordedResults) {
  for (const Case& c : cases)
    for (By engine : engines) {
      std::vector<uint32_t> code = c.code;
      code.push_back(0xEAFFFFFE);  // ends in a loop
      Machine m(code, c.at);
      Seg& data = m.segment("data", 0x20000, sizeof Start::mem);
      uint32_t end = c.at + uint32_t(4 * c.code.size());
      for (const char* state : {"cold", "warm", "compiled"}) {
        restore(m, data, c);
        if (state[1] == 'o' && state[2] == 'm' && !m.compile()) continue;
        m.run(engine, 40);
        EXPECT_EQ(m.R[15], end);
        EXPECT_EQ(changes(m, data, starts[c.start]), c.changes)
            << c.text << ", start " << c.start << ", engine " << int(engine) << ", " << state;
      }
    }
}

}  // namespace
}  // namespace arm
