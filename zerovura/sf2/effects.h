// A room and a chorus around the sound of all voices: each takes one signal and adds what it
// makes of it to both sides.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "zerovura/sf2/block.h"

namespace zerovura::sf2 {

// Tells when a signal has been silent for so many frames.
class Silence {
 public:
  explicit Silence(int64_t frames) : frames_(frames), now_(frames) {}
  bool lasts(const Block& in);

 private:
  const int64_t frames_;
  int64_t now_;
};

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
    void clear();
  };
  Side left_, right_;
  Silence silence_;
  bool sounds_ = false;
};

class Chorus {
 public:
  explicit Chorus(int64_t rate);
  void process(const Block& in, Block& l, Block& r);

 private:
  void sweep();

  std::vector<float> buf_;
  size_t i_ = 0;
  const double rate_;
  double phase_ = 0;
  Silence silence_;
};

}  // namespace zerovura::sf2
