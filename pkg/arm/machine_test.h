// A CPU for tests, with a text and a data segment, that any of the engines can run.
#pragma once

#include <cstring>
#include <vector>

#include "pkg/arm/engine.h"
#include "pkg/arm/exec.h"

namespace arm {

enum class By { Interpreter, Batch, Gadgets };
inline constexpr By engines[] = {By::Interpreter, By::Batch, By::Gadgets};

struct Machine : CPU {
  explicit Machine(std::vector<uint32_t> code = {}, uint32_t at = 0x1000) {
    Mem = std::make_shared<arm::Mem>();
    segment("text", at, code.size() * 4, true);
    if (!code.empty()) std::memcpy(Mem->Segs()[0]->Data.data(), code.data(), code.size() * 4);
    R[15] = at;
  }

  Seg& segment(const char* name, uint32_t base, size_t size, bool readonly = false) {
    Mem->Add(std::make_shared<Seg>(Seg{name, base, Buffer(size), readonly}));
    return *Mem->Segs().back();
  }

  // Compiles the code at R[15], which must have run in the threaded engine; whether
  // there is anything to compile.
  bool compile() {
    Threaded& t = engine->threads;
    if (t.pages.empty() || !t.pages[0]) return false;
    size_t before = t.native.size();
    t.native.compile(*this, t, &(*t.pages[0])[(R[15] - t.base) / 4]);
    return t.native.size() > before;
  }

  // Runs up to n instructions in one batch; throws what they throw.
  bool run(By engine, uint64_t n = 1) {
    if (engine == By::Batch) return runbatch(*this, n);
    if (engine == By::Gadgets) return rungadgets(*this, n);
    bool called = false;
    for (; n && !called; n--, Steps++) {
      uint32_t w = Mem->Fetch(R[15]);
      next = R[15] + 4;
      if (w >> 28 == 15)
        uncond(*this, w);
      else if (cond(w >> 28, flags(*this)))
        called = exec(*this, w);
      R[15] = next;
    }
    return called;
  }
};

}  // namespace arm
