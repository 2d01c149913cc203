// What the engines of one CPU know about the code it runs.
#pragma once

#include "pkg/arm/decode.h"
#include "pkg/arm/threaded.h"

namespace arm {

struct Engine {
  Decoded code;
  Threaded threads;

  // Forgets everything, and starts with the code of another segment, or none.
  void reset(std::shared_ptr<Mem> mem, Seg* seg);
};

}  // namespace arm
