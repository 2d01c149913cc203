// Four numbers at once, in the size of vector that each x86-64 has.
#pragma once

#include <cstdint>

namespace base {

typedef float Floats __attribute__((vector_size(16)));
typedef int32_t Ints __attribute__((vector_size(16)));

// Four neighbours of an array, anywhere in memory.
typedef Floats Four __attribute__((aligned(4), may_alias));
inline Four& four(float* p) { return *reinterpret_cast<Four*>(p); }
inline const Four& four(const float* p) { return *reinterpret_cast<const Four*>(p); }

inline Floats reversed(Floats v) { return __builtin_shufflevector(v, v, 3, 2, 1, 0); }

}  // namespace base
