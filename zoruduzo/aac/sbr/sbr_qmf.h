// The filter banks between samples and bands: 32 at the core's rate, 64 at twice that rate. A slot
// of time is 32 samples of the core, or 64 of the output.
#pragma once

#include <array>
#include <cmath>
#include <span>

namespace zoruduzo::aac::sbr {

// The complex values of one slot, by band.
template <int N>
struct Row {
  alignas(32) float re[N], im[N];
};
using LowRow = Row<32>;
using HighRow = Row<64>;
using QmfMatrix = std::array<HighRow, 32>;  // an access unit

// Full scale is 32768; whatever is so far beyond comes from damaged data. It becomes 0 before a
// history keeps it, as does what is no number, and then no later sum leaves the range of floats.
inline constexpr float kLoudest = 1e15f;
inline float tame(float v) { return std::abs(v) < kLoudest ? v : 0; }

class Analysis {
 public:
  void run(std::span<const float, 1024> core, std::span<LowRow, 32> out);

 private:
  static constexpr size_t kHistory = 288;
  std::array<float, kHistory> x_{};  // the last samples
};

class Synthesis {
 public:
  void run(const QmfMatrix& in, std::span<float, 2048> out);

 private:
  static constexpr size_t kHistory = 9 * 128;
  std::array<float, kHistory> v_{};  // what the last slots became
};

}  // namespace zoruduzo::aac::sbr
