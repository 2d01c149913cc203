// A computation that must give the same in a guest program and on the host.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

// Sorts numbers from all kinds of arithmetic, and condenses them into one.
inline uint64_t compute() {
  static double values[5000];
  uint64_t seed = 1;
  double x = 0.5;
  float f = 1;
  for (double& v : values) {
    seed = seed * 6364136223846793005 + 1442695040888963407;
    x = 3.9 * x * (1 - x);
    f = f * 1.25f + float(int32_t(seed >> 40)) / 3;
    if (f > 1e6f) f -= 1e6f;
    v = x * double(seed >> 33 | 1) - __builtin_sqrt(f) + double(int64_t(seed) % 1000) / 7;
  }
  std::sort(std::begin(values), std::end(values));
  uint64_t sum = 0;
  for (double v : values)
    sum = std::rotl(sum, 7) ^ std::bit_cast<uint64_t>(v) ^ uint32_t(int32_t(v));
  return sum;
}
