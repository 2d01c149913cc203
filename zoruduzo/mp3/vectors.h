// Four floats at once, the size that each x86-64 has.
#pragma once

#include <cstring>

namespace zoruduzo::mp3 {

typedef float Floats __attribute__((vector_size(16)));
typedef int Ints __attribute__((vector_size(16)));

inline Floats load(const float* p) {
  Floats v;
  std::memcpy(&v, p, sizeof v);
  return v;
}
inline void store(float* p, Floats v) { std::memcpy(p, &v, sizeof v); }

}  // namespace zoruduzo::mp3
