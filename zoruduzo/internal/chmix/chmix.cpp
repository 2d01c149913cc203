// Each output channel is a weighted sum of the input's. The weights follow from where the
// usual speakers stand: a speaker that both sides have keeps its sound, and one that the
// output lacks has a list of stand-ins, of which the first that is there takes over.

#include "zoruduzo/internal/chmix/chmix.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <optional>

namespace zoruduzo::chmix {
namespace {

constexpr int kMost = 8;

enum Speaker { spNone, spFL, spFR, spFC, spLFE, spBL, spBR, spBC, spSL, spSR, kSpeakers };

// The speaker of each channel, by the number of channels.
constexpr Speaker layouts[kMost + 1][kMost] = {
    {},
    {spFC},
    {spFL, spFR},
    {spFL, spFR, spFC},
    {spFL, spFR, spBL, spBR},
    {spFL, spFR, spFC, spBL, spBR},
    {spFL, spFR, spFC, spLFE, spBL, spBR},
    {spFL, spFR, spFC, spLFE, spBC, spSL, spSR},
    {spFL, spFR, spFC, spLFE, spBL, spBR, spSL, spSR},
};

constexpr float kHalfPower = 0.70710677f, kQuarterPower = 0.35355338f;

// One speaker or two that take over a missing one's sound, each with the gain.
struct Standin {
  Speaker to, also;
  float gain;
};
constexpr Standin fallback[kSpeakers][4] = {
    {},
    /* FL  */ {{spFC, spNone, 0.5f}},
    /* FR  */ {{spFC, spNone, 0.5f}},
    /* FC  */ {{spFL, spFR, kHalfPower}},
    /* LFE */ {},
    /* BL  */ {{spSL, spNone, 1}, {spFL, spNone, kHalfPower}, {spFC, spNone, kQuarterPower}},
    /* BR  */ {{spSR, spNone, 1}, {spFR, spNone, kHalfPower}, {spFC, spNone, kQuarterPower}},
    /* BC  */
    {{spBL, spBR, kHalfPower}, {spSL, spSR, kHalfPower}, {spFL, spFR, 0.5f}, {spFC, spNone, 0.5f}},
    /* SL  */ {{spBL, spNone, 1}, {spFL, spNone, kHalfPower}, {spFC, spNone, kQuarterPower}},
    /* SR  */ {{spBR, spNone, 1}, {spFR, spNone, kHalfPower}, {spFC, spNone, kQuarterPower}},
};

// The weight of each input channel in each output channel.
using Matrix = std::array<std::array<float, kMost>, kMost>;

std::optional<Matrix> matrix(int64_t from, int64_t to) {
  if (from < 1 || from > kMost || to < 1 || to > kMost) return {};
  std::array<int, kSpeakers> out;
  out.fill(-1);
  for (int c = 0; c < to; c++) out[layouts[to][c]] = c;

  Matrix weight{};
  if (from == 1 && to > 1 && out[spFC] < 0) {
    weight[out[spFL]][0] = weight[out[spFR]][0] = 1;
    return weight;
  }
  for (int i = 0; i < from; i++) {
    const Speaker s = layouts[from][i];
    if (out[s] >= 0) {
      weight[out[s]][i] = 1;
      continue;
    }
    for (const auto& [first, second, gain] : fallback[s]) {
      if (!first || out[first] < 0 || (second && out[second] < 0)) continue;
      weight[out[first]][i] += gain;
      if (second) weight[out[second]][i] += gain;
      break;
    }
  }

  float most = 1;
  for (auto& row : weight) most = std::max(most, std::accumulate(row.begin(), row.end(), 0.f));
  for (auto& row : weight)
    for (float& w : row) w /= most;
  return weight;
}

}  // namespace

std::span<const float> Mix(std::span<const float> in, int64_t from, int64_t to,
                           std::vector<float>& buf) {
  if (from == to) return in;
  const size_t frames = in.size() / from;
  buf.assign(frames * to, 0);
  const auto weight = matrix(from, to);
  for (size_t f = 0; f < frames; f++) {
    const float* src = in.data() + f * from;
    float* dst = buf.data() + f * to;
    if (!weight) {
      std::copy_n(src, std::min(from, to), dst);
      continue;
    }
    for (int64_t c = 0; c < to; c++)
      for (int64_t i = 0; i < from; i++) dst[c] += (*weight)[c][i] * src[i];
  }
  return buf;
}

}  // namespace zoruduzo::chmix
