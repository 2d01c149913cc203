// The engines against each other: whatever a program does, and wherever a batch ends,
// both must leave exactly what the interpreter leaves.

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <random>

#include "pkg/arm/engine.h"
#include "pkg/arm/machine_test.h"

namespace arm {
namespace {

constexpr uint32_t Text = 0x1000, Size = 0x4000, Data = 0x220000, More = Data + Size;

// A form of instruction: fixed bits, and those drawn at random.
struct Form {
  uint32_t fixed, random;
  bool memory = false;  // Rn is one of the pointers
};
// The plain forms, which make hot loops, come first.
constexpr size_t Plain = 20;
constexpr Form forms[] = {
    {0x02000000, 0x01DF7FFF},       {0x00000000, 0x01FF7FEF},       {0x00000000, 0x01FF700F},
    {0x00000010, 0x01EF7F6F},       {0x00000090, 0x00277F0F},       {0x04000000, 0x01D070FF, true},
    {0x05000000, 0x00F070FF, true}, {0x07800000, 0x0050F183, true}, {0x01C000B0, 0x001070FF, true},
    {0x01D000D0, 0x002070FF, true}, {0x07A00050, 0x005F7F8F},       {0x07C00010, 0x001F7F8F},
    {0x05600000, 0x009070FF, true}, {0x016000B0, 0x009070FF, true}, {0x017000D0, 0x008070FF, true},
    {0x06000000, 0x01F071A3, true}, {0x00100010, 0x01EF7F6F},       {0x00A00090, 0x00577F0F},
    {0x016F0F10, 0x0000700F},       {0x06800070, 0x007F7C0F},       {0x00000090, 0x00FFFF0F},
    {0x01000080, 0x006FFF6F},       {0x01000090, 0x00F0F00F, true}, {0x04000000, 0x01F0F0FF, true},
    {0x06000000, 0x01F0F183, true}, {0x06000040, 0x01F0F183, true}, {0x000000B0, 0x01F0FF4F, true},
    {0x000000D0, 0x01F0FF2F, true}, {0x08000000, 0x00B000FF, true}, {0x06000010, 0x01FFFFEF},
    {0x0D000A00, 0x00D0F13F, true}, {0x0C400A10, 0x001FF12F},       {0x0E000A00, 0x00FFF1EF},
    {0x0EB00A40, 0x004FF1EF},       {0x0E000A10, 0x001FF080},       {0x0EF1FA10, 0},
    {0x0E000B10, 0x003FF080},
};

class Programs {
 public:
  explicit Programs(unsigned seed) : random_(seed) {}

  // One that walks moves two of its pointers on in each round, until there is no more memory.
  std::vector<uint32_t> next(size_t size, bool plain, bool walks) {
    std::vector<uint32_t> code(size);
    for (size_t i = 0; i < code.size(); i++) {
      do {
        code[i] = instruction(i, code.size(), plain);
      } while (undefined(code[i]) && word() % 80000);
    }
    // Jumps through a table, whose one entry that counts is seven words on.
    for (size_t i = 0; i + 7 < code.size(); i++)
      if (word() % 32 == 0) {
        code[i] = 0x079FF10B | (word() % 2 ? 14 : word() % 15) << 28;
        code[i + 6] = Text + 4 * uint32_t(word() % code.size());
        i += 6;
      }
    // A loop, which starts by setting the pointers and where to return to.
    const uint32_t start[] = {0xE3A09989, 0xE2498A02, 0xE288A001, 0xE1A0E00F};
    std::ranges::copy(start, code.begin());
    if (walks) code[1] = 0xE288800C;
    code.back() = branch(0x0A, 14, code.size() - 1, 0);
    return code;
  }
  uint32_t word() { return random_(); }

 private:
  bool undefined(uint32_t w) try {
    exec(judge_, w);
    return false;
  } catch (const Fault&) {
    return false;
  } catch (const Undef&) {
    return true;
  }

  static uint32_t branch(uint32_t op, uint32_t cond, size_t from, size_t to) {
    return cond << 28 | op << 24 | (uint32_t(to - from - 2) & 0xFFFFFF);
  }

  uint32_t instruction(size_t i, size_t n, bool plain) {
    uint32_t cond = word() % 4 ? 14 : word() % 15;
    if (word() % 64 == 0) {  // returns, and what comes before calls through pointers
      const uint32_t skip = 0x008FF00B | (word() & 0x1E0);  // a few words on: r11 is 4, shifted
      const uint32_t jumps[] = {0x012FFF1E, 0x01A0F00E, 0x01A0E00F, 0x01A0E00F, skip};
      return cond << 28 | jumps[word() % std::size(jumps)];
    }
    if (word() % 16 == 0) {  // a branch, mostly a short one
      size_t to = word() % 64 ? i + 1 + word() % 8 : word() % n;
      return branch(word() % 8 ? 0x0A : 0x0B, cond, i, to < n ? to : 0);
    }
    const uint32_t which = word();  // by itself: compilers differ in which operand they take first
    const Form& form = forms[which % (plain && word() % 32 ? Plain : std::size(forms))];
    uint32_t w = cond << 28 | form.fixed | (word() & form.random);
    // Results stay out of the pointers R8-R10, and rarely go to the program counter.
    if (word() % 8000) w &= ~0x00008000u;
    if (!form.memory) return word() % 8000 ? w & ~0x00080000u : w;
    w = (w & ~0x000F0000u) | (8 + word() % 3) << 16;
    uint32_t group = bits(w, 25, 3);
    bool byRegister = group == 3 || (group == 0 && !bit(w, 22) && bits(w, 5, 2));
    if (byRegister) w = (w & ~15u) | 11;
    return w;
  }

  std::mt19937 random_;
  Machine judge_;
};

struct Outcome {
  std::string error;
  std::vector<uint32_t> words;  // registers, flags, floating point, memory
};

Outcome outcome(const std::vector<uint32_t>& code, unsigned seed, By engine, uint64_t budget,
                uint64_t steps) {
  Machine m;
  Seg& text = m.segment("code", Text, code.size() * 4, true);
  std::memcpy(text.Data.data(), code.data(), code.size() * 4);
  m.segment("data", Data, Size);
  m.segment("more", More, Size);
  std::mt19937 random(seed);
  for (uint32_t& r : m.R) r = random() >> random() % 32;
  for (uint32_t& f : m.F) f = random() % 4 ? random() : 0x40000000 + random() % 0x1000000;
  m.R[8] = Data + Size / 2;
  m.R[9] = More;  // where two segments meet
  m.R[10] = Data + Size / 4 + 1;
  m.R[11] = 4;
  m.R[15] = Text;

  Outcome out;
  try {
    while (m.Steps < steps) m.run(engine, std::min(budget, steps - m.Steps));
  } catch (const Fault& fault) {
    out.error = fault.text();
  } catch (const Undef& undef) {
    out.error = undef.text();
  }
  out.words.assign(m.R, m.R + 16);
  out.words.insert(out.words.end(), {flags(m), m.FPSCR});
  out.words.insert(out.words.end(), m.F, m.F + 64);
  for (auto& s : m.Mem->Segs()) {
    auto from = reinterpret_cast<const uint32_t*>(s->Data.data());
    out.words.insert(out.words.end(), from, from + s->Data.size() / 4);
  }
  return out;
}

void compare(size_t size, int programs, uint64_t steps, std::initializer_list<uint64_t> budgets,
             bool walks = false) {
  Programs source(1);
  int survivors = 0;
  for (int seed = 0; seed < programs; seed++) {
    auto code = source.next(size, size < 100, walks);
    Outcome expected = outcome(code, seed, By::Interpreter, steps, steps);
    survivors += expected.error.empty();
    for (By engine : {By::Batch, By::Gadgets})
      for (uint64_t budget : budgets) {
        Outcome got = outcome(code, seed, engine, budget, steps);
        ASSERT_EQ(got.error, expected.error) << seed << " " << int(engine) << " " << budget;
        auto at = std::mismatch(got.words.begin(), got.words.end(), expected.words.begin()).first;
        ASSERT_EQ(at - got.words.begin(), got.words.end() - got.words.begin())
            << seed << " " << int(engine) << " " << budget;
      }
  }
  EXPECT_EQ(survivors > programs / 3, !walks);
  EXPECT_LT(survivors, programs);
}

// More than a page of code.
TEST(Engines, LeaveWhatTheInterpreterLeaves) { compare(1100, 25, 5000, {1, 2, 255, 0x100000}); }

// Loops that run long enough to be compiled.
TEST(Engines, LeaveTheSameAfterHotLoops) { compare(40, 100, 20000, {255, 0x100000}); }

TEST(Engines, FaultAlikeInHotLoops) { compare(12, 100, 50000, {255, 0x100000}, true); }

// Instructions that set flags from r0 and r1.
constexpr uint32_t setters[] = {0xE1500001, 0xE0502001, 0xE0702001, 0xE0902001,
                                0xE1700001, 0xE1100001, 0xE1B020A0, 0xE2902102};

TEST(Engines, BranchWithTheFlagsOfTheLastComparison) {
  // Sets flags, branches over cmp r6, r7, and counts each flag in r5, in a loop that adds
  // r1 to r0.
  for (uint32_t setter : setters)
    for (uint32_t cc = 0; cc < 14; cc++) {
      const std::vector<uint32_t> code = {0xE0800001, setter,     cc << 28 | 0x0A000000,
                                          0xE1560007, 0x42855001, 0x02855010,
                                          0x22855C01, 0x62855A01, 0xEAFFFFF6};
      uint32_t found[2];
      for (By engine : {By::Interpreter, By::Gadgets}) {
        Machine m(code);
        m.R[1] = 0x13579BDF;
        m.R[7] = 1;
        m.run(engine, 10000);
        found[engine == By::Gadgets] = m.R[5];
      }
      EXPECT_EQ(found[1], found[0]) << std::hex << setter << " " << cc;
    }
}

TEST(Engines, FaultWithTheFlagsOfTheLastComparison) {
  // add r4, r4, #4; one that sets flags; ldr r5, [r4]; cmp r6, r7; and again.
  const uint32_t numbers[] = {0, 1, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
  for (uint32_t setter : setters)
    for (uint32_t x : numbers)
      for (uint32_t y : numbers) {
        unsigned found[2];
        for (By engine : {By::Interpreter, By::Gadgets}) {
          Machine m({0xE2844004, setter, 0xE5945000, 0xE1560007, 0xEAFFFFFA});
          m.segment("data", Data, 0x1000);
          m.R[0] = x;
          m.R[1] = y;
          m.R[4] = Data - 4;
          m.R[7] = 1;
          EXPECT_THROW(m.run(engine, 100000), Fault);
          EXPECT_EQ(m.R[15], Text + 8);
          found[engine == By::Gadgets] = flags(m);
        }
        EXPECT_EQ(found[1], found[0]) << std::hex << setter << " " << x << " " << y;
      }
}

TEST(Engines, ContinueAtUnalignedAddresses) {
  for (By engine : engines) {
    // The word at 0x1006 is made of two halves: mov r0, #7.
    Machine m({0xE12FFF11, 0x00070000, 0x0000E3A0});
    m.R[1] = 0x1006;
    m.run(engine, 1);
    m.run(engine, 1);
    EXPECT_EQ(m.R[0], 7u);
    EXPECT_EQ(m.R[15], 0x100Au);
  }
}

TEST(Engines, SeeCodeChangeInWritableMemory) {
  for (By engine : engines) {
    Machine m;
    Seg& code = m.segment("data", 0x2000, 64);
    // Each round stores r3, then r4, over the word at the loop's start.
    const uint32_t words[] = {0xE2800001, 0xE5823000, 0xE1A03004, 0xEAFFFFFB};
    std::memcpy(code.Data.data(), words, sizeof words);
    m.R[2] = m.R[15] = 0x2000;
    m.R[3] = 0xE2800010;  // add r0, r0, #16
    m.R[4] = 0xE2800C01;  // add r0, r0, #256
    m.run(engine, 12);
    EXPECT_EQ(m.R[0], 0x111u);
  }
}

TEST(Engines, CrossPages) {
  for (By engine : engines)
    for (bool runs : {false, true}) {
      // ldreq r0, [r1] in the last word of a page, add r0, r0, #1 in the next page.
      Machine m;
      Seg& text = m.segment("code", Text, 8192, true);
      m.segment("data", Data, 16).Data.data()[0] = 5;
      base::putle(text.at(Text + 4092), 0x05910000u);
      base::putle(text.at(Text + 4096), 0xE2800001u);
      m.R[1] = Data;
      for (int round = 0; round < 2; round++) {
        m.R[0] = 10;
        m.R[15] = Text + 4092;
        m.Z = runs;
        m.run(engine, 2);
        EXPECT_EQ(m.R[0], runs ? 6u : 11u);
        EXPECT_EQ(m.R[15], Text + 4100);
      }
    }
}

TEST(Engines, MoveBetweenTexts) {
  for (By engine : engines) {
    // add r0, r0, #1; str r0, [r4]; bx r2 in one text, add r0, r0, #16; bx r3 in the other.
    Machine m({0xE2800001, 0xE5840000, 0xE12FFF12});
    Seg& other = m.segment("other", 0x2000, 8, true);
    Seg& data = m.segment("data", Data, 4);
    base::putle(other.at(0x2000), 0xE2800010u);
    base::putle(other.at(0x2004), 0xE12FFF13u);
    m.R[2] = 0x2000;
    m.R[3] = 0x1000;
    m.R[4] = Data;
    m.run(engine, 50);
    EXPECT_EQ(m.R[0], 170u);
    EXPECT_EQ(base::le<uint32_t>(data.at(Data)), 154u);
  }
}

TEST(Engines, NeverWriteText) {
  for (By engine : engines) {
    // Stores to data, then with the same instruction to text.
    Machine m({0xE4801004, 0xE1A00002, 0xEAFFFFFC});
    m.segment("data", Data, 16);
    m.R[0] = Data;
    m.R[1] = 0xBAD;
    m.R[2] = 0x1008;
    try {
      m.run(engine, 10);
      FAIL();
    } catch (const Fault& fault) {
      EXPECT_EQ(fault.text(), "fault write addr=0x1008");
    }
    EXPECT_EQ(m.R[15], 0x1000u);
    EXPECT_EQ(m.Mem->Read32(0x1008), 0xEAFFFFFCu);
  }
}

TEST(Engines, ReadTheTextUpToItsEnd) {
  const struct {
    const char* text;
    uint32_t word;
  } cases[] = {{"ldrb r0, [r1]", 0xE5D10000},        {"ldrsh r0, [r1]", 0xE1D100F0},
               {"ldr r0, [r1]", 0xE5910000},         {"ldrd r2, r3, [r1]", 0xE1C120D0},
               {"ldm r1, {r0, r2, r3}", 0xE891000D}, {"vldr d1, [r1]", 0xED911B00}};
  for (auto [text, word] : cases)
    for (uint32_t toggled : {0x00, 0x02}) {
      // Adds up what it finds from the text's front on, at each address; or reads data in turns.
      std::vector<uint32_t> code = {0xE2211900 | toggled, word,       0xE0844000,
                                    0xE0844003,           0xE2811001, 0xEAFFFFF9};
      while (code.size() < 2500) code.push_back(uint32_t(code.size()) * 0x01234567);
      std::vector<uint32_t> found[2];
      for (By engine : {By::Interpreter, By::Gadgets}) {
        Machine m(code);
        m.segment("data", 0x8000, 0x4000);
        m.R[1] = Text;
        auto& words = found[engine == By::Gadgets];
        try {
          while (m.Steps < 100000) m.run(engine, 100000);
        } catch (const Fault& fault) {
          words.push_back(fault.Addr);
        }
        words.insert(words.end(), m.R, m.R + 16);
        words.insert(words.end(), m.F, m.F + 4);
      }
      EXPECT_EQ(found[1], found[0]) << text;
      EXPECT_EQ(found[1][0] / 2, (Text + 4 * code.size()) / 2) << text;
    }
}

TEST(Engines, JumpThroughATableBeforeTheCode) {
  for (By engine : engines) {
    // The table's only entry; then add r0, r0, #1; ldr pc, [pc, r1, lsl #2], over and over.
    Machine m({0x1004, 0xE2800001, 0xE79FF101});
    m.R[1] = uint32_t(-4);
    m.R[15] = 0x1004;
    m.run(engine, 10000);
    EXPECT_EQ(m.R[0], 5000u);
  }
}

TEST(Engines, SplitUnalignedWordsBetweenSegments) {
  for (By engine : engines) {
    Machine m({0xE5910000, 0xE5820000, 0xEAFFFFFC});
    m.segment("low", Data, 16).Data.data()[15] = 0x11;
    m.segment("high", Data + 16, 16).Data.data()[0] = 0x22;
    m.R[1] = m.R[2] = Data + 15;
    m.run(engine, 6);
    EXPECT_EQ(m.R[0], 0x2211u);
    m.R[2] = Data + 30;  // the last two bytes, and two that do not exist
    EXPECT_THROW(m.run(engine, 6), Fault);
    EXPECT_EQ(m.Mem->Read16(Data + 30), 0x2211u);
  }
}

TEST(Engines, ShareMemoryThatGrowsAndShrinks) {
  // ldr r0, [r1]; add r0, r0, #1; str r0, [r1], in a loop.
  const std::vector<uint32_t> code = {0xE5910000, 0xE2800001, 0xE5810000, 0xEAFFFFFB};
  Machine one(code), other(code);
  Seg& data = one.segment("data", Data, 0);
  other.Mem->Add(one.Mem->Segs().back());
  struct {
    uint32_t size, count;  // what the last word counts up to
  } cases[] = {{0x1000, 2000}, {0x3000, 2000}, {0x1000, 4000}, {0x2000, 2000}};
  for (auto [size, count] : cases) {
    data.Data.resize(size);
    for (Machine* m : {&one, &other}) {
      m->R[1] = data.End() - 4;
      m->run(By::Gadgets, 4000);
      EXPECT_GT(m->engine->threads.native.size(), 0u);
    }
    EXPECT_EQ(base::le<uint32_t>(data.at(data.End() - 4)), count);
    one.R[1] = data.End();
    EXPECT_THROW(one.run(By::Gadgets, 4000), Fault);
    one.R[15] = Text;
  }
  data.Data.resize(0);
  one.R[1] = Data;
  EXPECT_THROW(one.run(By::Gadgets, 4000), Fault);
  EXPECT_GT(one.engine->threads.native.size(), 0u);
}

TEST(Engines, ShareMemoryThatIsGivenUpAndTakenAgain) {
  // ldr r0, [r1]; add r0, r0, #1; str r0, [r1], in a loop.
  const std::vector<uint32_t> code = {0xE5910000, 0xE2800001, 0xE5810000, 0xEAFFFFFB};
  Machine one(code), other(code);
  Seg& data = one.segment("data", Data, 0);
  other.Mem->Add(one.Mem->Segs().back());
  for (int round = 0; round < 3; round++) {
    data.Data.resize(0x50000);  // its place may be that of the last round
    for (Machine* m : {&one, &other, &one}) {
      m->R[1] = Data;
      m->run(By::Gadgets, 4000);
    }
    EXPECT_EQ(base::le<uint32_t>(data.at(Data)), 3000u);
    data.Data.resize(0);
  }
}

TEST(Engines, EndSoonWhenSomeoneWaits) {
  // Loops by a branch, one that is entered in its middle, and by a call through a pointer and
  // the return from it.
  const std::vector<uint32_t> loops[] = {
      {0xE2800001, 0xEAFFFFFD},
      {0xE3A02064, 0xEA000000, 0xE2800001, 0xE2811001, 0xE2522001, 0x1AFFFFFB, 0xEAFFFFF8},
      {0xE1A0E00F, 0xE12FFF13, 0xE2800001, 0xEAFFFFFB},
      {0xE28F3004, 0xE1A0E00F, 0xE12FFF13, 0xE12FFF1E}};
  for (auto code : loops) {
    code.resize(8, 0xE12FFF1E);  // bx lr
    Machine m(code);
    m.R[3] = 0x1010;
    m.run(By::Gadgets, 100000);
    EXPECT_EQ(m.Steps, 100000u);
    EXPECT_GT(m.engine->threads.native.size(), 0u);
    m.Pending = true;
    m.run(By::Gadgets, 100000);
    EXPECT_LT(m.Steps, 100010u);
  }
}

TEST(Engines, CompileLoadsAndStoresOfAllKinds) {
  const struct {
    const char* text;
    uint32_t word;
  } cases[] = {{"ldr r0, [r1], r2", 0xE6910002},    {"strb r0, [r1, -r2, lsr #1]!", 0xE76100A2},
               {"strh r0, [r1, -r2]", 0xE10100B2},  {"ldrsh r0, [r1, #4]!", 0xE1F100F4},
               {"ldrsb r0, [r1], -r2", 0xE01100D2}, {"ldrd r2, r3, [r1]", 0xE1C120D0},
               {"ldm r1, {r0, r2}", 0xE8910005},    {"vldr s1, [r1]", 0xEDD10A00},
               {"vstr s1, [r1, #4]", 0xEDC10A01},   {"vldr d1, [r1]", 0xED911B00}};
  for (auto [text, word] : cases) {
    Machine m({word, 0xEAFFFFFD});  // in a loop
    m.segment("data", Data, 64);
    m.R[1] = Data + 32;
    m.run(By::Gadgets, 4);
    EXPECT_TRUE(m.compile()) << text;
  }
}

TEST(Engines, PassOnFaultsThatAreNotTheGuests) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto faults = [] {
    signal(SIGSEGV, [](int) { _exit(7); });
    Machine m({0xE5910000, 0xEAFFFFFD});  // loads r0 from [r1], for ever
    m.segment("data", Data, 0x1000);
    m.R[1] = Data;
    m.run(By::Gadgets, 10000);
    m.R[1] = 0;
    EXPECT_THROW(m.run(By::Gadgets, 10000), Fault);
    *reinterpret_cast<volatile int*>(m.R[1] + 8) = 1;
  };
  EXPECT_EXIT(faults(), testing::ExitedWithCode(7), "");
}

TEST(Engines, CompileLongLoopsWithoutDelay) {
  // A loop of more instructions than a piece holds: add r0, r0, r1, ror #1.
  std::vector<uint32_t> code(5000, 0xE08000E1);
  code.push_back(0xEA000000 | (uint32_t(-int(code.size()) - 2) & 0xFFFFFF));
  Machine m(code);
  m.run(By::Gadgets, (Native::Hot + 10) * code.size());
  EXPECT_GT(m.engine->threads.native.size(), 4 * code.size());
}

TEST(Engines, CompileAfreshWhenCodeIsFull) {
  std::vector<uint32_t> code;
  for (uint32_t i = 0; i < 200; i++) {
    code.push_back(0xE3A01F4B);  // mov r1, #300
    for (uint32_t k = 0; k < 20; k++)
      code.push_back(0xE0800061 | (i + k) % 31 << 7);  // add r0, r0, r1, ror #n
    code.push_back(0xE2511001);                        // subs r1, r1, #1
    code.push_back(0x1AFFFFE9);                        // bne, to the first add
  }
  code.push_back(0xEA000000 | (uint32_t(-int(code.size()) - 2) & 0xFFFFFF));
  Machine expected(code), m(code);
  Native& native = m.engine->threads.native;
  native.room = 300 << 10;
  bool fell = false;
  for (int i = 0; i < 10; i++) {
    size_t before = native.size();
    m.run(By::Gadgets, 400000);
    fell |= native.size() < before;
    EXPECT_GT(native.size(), 0u);
    EXPECT_LT(native.size(), native.room);
    expected.run(By::Interpreter, 400000);
    EXPECT_TRUE(std::ranges::equal(m.R, expected.R));
  }
  EXPECT_TRUE(fell);
}

}  // namespace
}  // namespace arm
