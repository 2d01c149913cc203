// The waves that all instruments are made of.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace zerovura::hvl {

// 63 sets of the same waves, which the filter's position chooses from: 1 to 31 are low passes,
// from the strongest on, 32 is no filter, and 33 to 63 are high passes.
class Waves {
 public:
  static constexpr int kNoise = 1920;  // samples

  static const Waves& get();  // made on first use; any task may call it

  // 4 << length samples.
  const int8_t* triangle(int filter, int length) const { return at(filter, offset(length)); }
  const int8_t* sawtooth(int filter, int length) const { return at(filter, 252 + offset(length)); }
  // 128 samples, of which 2 * width are high; 1 to 32.
  const int8_t* square(int filter, int width) const { return at(filter, 504 + (width - 1) * 128); }
  const int8_t* noise(int filter) const { return at(filter, 504 + 32 * 128); }

 private:
  static constexpr int kSet = 504 + 32 * 128 + kNoise;

  Waves();
  static int offset(int length) { return (4 << length) - 4; }
  const int8_t* at(int filter, int offset) const { return &samples_[(filter - 1) * kSet + offset]; }

  std::vector<int8_t> samples_;
};

// How loud the left side is for a place from 0, the left, to 255; the right side is the mirror
// image, but for its rounding.
struct Panning {
  std::array<uint8_t, 256> left, right;
  static const Panning& get();
};

}  // namespace zerovura::hvl
