// What the engines of one CPU know about the code it runs.
#pragma once

#include "pkg/arm/threaded.h"

namespace arm {

struct Engine {
  std::shared_ptr<Mem> mem;  // held, so that no other Mem gets its address
  Seg* text = nullptr;       // the read-only segment whose code is kept
  Threaded threads;
  gslot scratch = {};  // for code elsewhere

  // Forgets everything, and starts with the code of another segment, or none.
  void reset(std::shared_ptr<Mem> mem, Seg* seg);
};

// Decodes the instruction of a slot and gives it its gadget.
void translate(Engine& e, gslot& s);

}  // namespace arm
