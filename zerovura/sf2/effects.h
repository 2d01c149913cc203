// A room and a chorus around the sound of all voices: each takes one signal and adds what it
// makes of it to both sides.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "zerovura/sf2/block.h"

namespace zerovura::sf2 {

class Reverb {
 public:
  explicit Reverb(int64_t rate);
  void process(const Block& in, Block& l, Block& r);

 private:
  struct Line {
    std::vector<float> buf;
    size_t i = 0;
  };
  struct Side {
    std::array<Line, 8> combs;      // side by side
    std::array<Line, 4> allpasses;  // one after the other
    void process(const Block& in, Block& out);
  };
  Side left_, right_;
};

class Chorus {
 public:
  explicit Chorus(int64_t rate);
  void process(const Block& in, Block& l, Block& r);

 private:
  std::vector<float> buf_;
  size_t i_ = 0;
  const double rate_;
  double phase_ = 0;
};

}  // namespace zerovura::sf2
