// Four neighbours of an array at once, anywhere in memory.
#pragma once

namespace zoruduzo::fft {

typedef float Floats __attribute__((vector_size(16), aligned(4), may_alias));

inline Floats& four(float* p) { return *reinterpret_cast<Floats*>(p); }
inline const Floats& four(const float* p) { return *reinterpret_cast<const Floats*>(p); }
inline Floats reversed(Floats v) { return __builtin_shufflevector(v, v, 3, 2, 1, 0); }

}  // namespace zoruduzo::fft
