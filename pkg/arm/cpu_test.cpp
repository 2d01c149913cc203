#include "pkg/arm/cpu.h"

#include <gtest/gtest.h>

#include <thread>

#include "pkg/arm/machine_test.h"

namespace arm {
namespace {

constexpr uint32_t Svc = 0xEF000000, Loop = 0xEAFFFFFE, Inc = 0xE2800001;  // add r0, r0, #1

TEST(Run, StopsAtTheLimit) {
  Machine m({Inc, 0xEAFFFFFD});
  m.Limit = 1000;
  EXPECT_EQ(m.Run({}).text(), "");
  EXPECT_EQ(m.Steps, 1000u);
  EXPECT_EQ(m.R[0], 500u);
  EXPECT_EQ(m.Run({}).text(), "");
  EXPECT_EQ(m.R[0], 500u);
}

TEST(Run, AsksAfterEachSupervisorCall) {
  Machine m({Inc, Svc, 0xEAFFFFFC});
  int calls = 0, asked = 0;
  m.SVC = [&](CPU& c) {
    EXPECT_EQ(c.R[15], 0x1004u);
    EXPECT_EQ(c.Next(), 0x1008u);
    if (++calls == 2) c.Branch(0x1004);  // the same call again
  };
  EXPECT_EQ(m.Run([&] { return ++asked == 4; }).text(), "");
  EXPECT_EQ(calls, 4);
  EXPECT_EQ(m.R[0], 3u);
  EXPECT_EQ(m.R[15], 0x1008u);
}

TEST(Run, ReturnsFaultsAndUndefinedInstructions) {
  struct {
    uint32_t word;
    const char* error;
  } cases[] = {
      {0xE5910000, "fault read addr=0xdead0000"},
      {0xE5010004, "fault write addr=0xdeacfffc"},
      {0xE12FFF11, "fault read addr=0xdead0000"},
      {0xE7F000F0, "undefined instruction 0xe7f000f0 at pc=0x1004"},
      {0x06000010, "undefined instruction 0x06000010 at pc=0x1004"},
      {0xE12FFF12, "undefined instruction 0xe12fff12 at pc=0x1004"},  // bx to an odd address
      {0xE7EC0A50, "undefined instruction 0xe7ec0a50 at pc=0x1004"},  // ubfx beyond bit 31
      {0xE1C010D0, "undefined instruction 0xe1c010d0 at pc=0x1004"},  // ldrd r1
      {0xECBD8B02, "undefined instruction 0xecbd8b02 at pc=0x1004"},  // vpop
      {0xEEB20A40, "undefined instruction 0xeeb20a40 at pc=0x1004"},  // half precision
      {0xE320F005, "undefined instruction 0xe320f005 at pc=0x1004"},  // a hint of later times
      {0xFA000000, "undefined instruction 0xfa000000 at pc=0x1004"},  // blx to Thumb code
      {Svc, "undefined instruction 0xef000000 at pc=0x1004"},         // nobody serves it
  };
  for (auto& c : cases) {
    Machine m({Inc, c.word, Inc});
    m.Z = true;
    m.R[1] = 0xDEAD0000;
    m.R[2] = 0x1001;
    EXPECT_EQ(m.Run({}).text(), c.error);
    EXPECT_EQ(m.R[0], 1u);
  }
}

TEST(Run, EndsSoonOncePending) {
  Machine m({Loop});
  std::thread other([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));  // the loop gets hot
    m.Pending = true;
  });
  EXPECT_EQ(m.Run([] { return true; }).text(), "");
  other.join();
}

TEST(Run, ForgetsCodeWhenMemoryIsReplaced) {
  Machine m({0xE3A00001, Svc, Loop});
  int value = 1;
  // Each call loads another program, as exec does; the old memory may be reused.
  m.SVC = [&](CPU& c) {
    EXPECT_EQ(c.R[0], uint32_t(value));
    value++;
    c.Mem = nullptr;
    c.Mem = Machine({0xE3A00000u + value, Svc, Loop}).Mem;
    c.Branch(0x1000);
  };
  EXPECT_EQ(m.Run([&] { return value == 100; }).text(), "");
}

TEST(Run, PassesOtherExceptionsOn) {
  Machine m({Svc});
  m.SVC = [](CPU&) { throw 42; };
  EXPECT_THROW(m.Run({}), int);
}

TEST(CPU, LosesExclusiveAccess) {
  // ldrex r0, [r1]; svc or nop; strex r2, r0, [r1]
  for (uint32_t between : {0xE320F000u, Svc}) {
    Machine m({0xE1910F9F, between, 0xE1812F90});
    m.segment("data", 0x2000, 4);
    m.SVC = [](CPU&) {};
    m.R[1] = 0x2000;
    m.R[2] = 7;
    while (m.R[15] < 0x100C) {
      m.Limit = m.Steps + 1;
      m.Run({});
    }
    EXPECT_EQ(m.R[2], between == Svc);
  }
}

TEST(CPU, CopiesRegistersOnly) {
  CPU a, b;
  a.R[3] = 1;
  a.F[63] = 2;
  a.FPSCR = 3;
  a.Z = true;
  a.Steps = 4;
  b.CopyRegs(a);
  EXPECT_EQ(b.R[3] + b.F[63] + b.FPSCR + b.Z, 7u);
  EXPECT_EQ(b.Steps, 0u);
}

}  // namespace
}  // namespace arm
