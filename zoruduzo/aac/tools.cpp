// The tools change a spectrum in place, in this order: pulses are added; values are expanded and
// scaled; noise fills the bands that have only an energy; a pair of channels is unmixed; and
// filters along the spectrum shape the sound in time.
//
// Energies and positions from damaged data can be as large as they like, and give infinity. The
// filterbank deals with that.

#include "zoruduzo/aac/tools.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "base/once.h"
#include "zoruduzo/aac/tables.h"

namespace zoruduzo::aac {
namespace {

// With a sign, x^(4/3) of all quantised values: the largest one and four pulses on top.
constexpr int kLargest = 8191 + 4 * 15;

struct Powers {
  std::vector<float> pow43 = std::vector<float>(2 * kLargest + 1);
  std::array<float, 256> scale;  // by scalefactor

  Powers() {
    for (int q = 0; q <= kLargest; q++) {
      const auto v = float(std::pow(double(q), 4.0 / 3));
      pow43[kLargest + q] = v;
      pow43[kLargest - q] = -v;
    }
    pow43[kLargest] = 0;
    for (int sf = 0; sf < 256; sf++) scale[sf] = float(std::exp2((sf - 100) / 4.0));
  }
};

void addPulses(Channel& c) {
  int k = c.info.swb[c.pulse.start];
  for (int i = 0; i < c.pulse.n; i++) {
    k += c.pulse.off[i];
    if (k >= 1024) break;
    int16_t& q = c.quant[k];
    q = int16_t(q > 0 ? q + c.pulse.amp[i] : q - c.pulse.amp[i]);
  }
}

// A band of noise whose energy is 2^(nrg / 2).
void noise(uint32_t& rnd, float* spec, int n, int nrg) {
  float energy = 0;
  for (int i = 0; i < n; i++) {
    rnd = rnd * 1664525 + 1013904223;
    spec[i] = float(int32_t(rnd)) * 0x1p-31f;
    energy += spec[i] * spec[i];
  }
  if (energy == 0) return;
  const auto factor = float(std::exp2(nrg / 4.0) / std::sqrt(double(energy)));
  for (int i = 0; i < n; i++) spec[i] *= factor;
}

// Calls f(group, band, first line, width) for the bands of each window.
template <typename F>
void eachBand(const IcsInfo& info, F f) {
  for (int g = 0, window = 0; g < info.numGroups; window += info.groupLen[g++])
    for (int sfb = 0; sfb < info.maxSfb; sfb++)
      for (int w = 0; w < info.groupLen[g]; w++)
        f(g, sfb, 128 * (window + w) + info.swb[sfb], info.swb[sfb + 1] - info.swb[sfb]);
}

}  // namespace

void dequant(Channel& c, uint32_t& rnd) {
  if (c.dq) return;
  c.dq = true;
  if (c.pulse.n) addPulses(c);
  c.spec.fill(0);
  const Powers& p = base::once<Powers>();
  const float* pow43 = &p.pow43[kLargest];
  eachBand(c.info, [&](int g, int sfb, int start, int width) {
    const uint8_t book = c.sfbCb[g][sfb];
    if (book == kNoiseBook) {
      noise(rnd, &c.spec[start], width, c.sf[g][sfb]);
    } else if (book != kZeroBook && book < kNoiseBook) {
      const float scale = p.scale[c.sf[g][sfb]];
      for (int i = start; i < start + width; i++) c.spec[i] = pow43[c.quant[i]] * scale;
    }
  });
}

void stereo(Channel& left, Channel& right, int msMask, const Bands<bool>& ms) {
  eachBand(left.info, [&](int g, int sfb, int start, int width) {
    float *l = &left.spec[start], *r = &right.spec[start];
    const uint8_t book = right.sfbCb[g][sfb];
    const bool used = msMask == 1 && ms[g][sfb];
    if (book >= kIntensityBooks) {
      const bool negative = (book == kIntensityBooks) != used;
      const auto level = float(std::exp2(-right.sf[g][sfb] / 4.0)) * (negative ? -1 : 1);
      for (int i = 0; i < width; i++) r[i] = level * l[i];
    } else if ((used || msMask == 2) && book != kNoiseBook && left.sfbCb[g][sfb] != kNoiseBook) {
      for (int i = 0; i < width; i++) {
        const float mid = l[i], side = r[i];
        l[i] = mid + side;
        r[i] = mid - side;
      }
    }
  });
}

void tns(Channel& c, const Config& cfg) {
  const IcsInfo& info = c.info;
  const bool isshort = info.isShort();
  const int most = isshort ? 7 : cfg.objectType == 1 ? 20 : 12;
  const int bands = std::min<int>(
      isshort ? tnsMaxBandsShort[cfg.srIndex] : tnsMaxBandsLong[cfg.srIndex], info.maxSfb);
  for (int w = 0; w < info.numWindows; w++) {
    int top = info.numSwb;
    for (int f = 0; f < c.nTns[w]; f++) {
      const TnsFilter& filter = c.tns[w][f];
      const int end = info.swb[std::min(top, bands)];
      top = std::max(top - filter.length, 0);
      const int start = info.swb[std::min(top, bands)], order = std::min(filter.order, most);
      if (!order || end <= start) continue;

      // From reflection coefficients to those of the filter.
      float a[21] = {1};
      for (int m = 1; m <= order; m++) {
        const int index = filter.coef[m - 1];
        const double half = index < 0 ? 0.5 : -0.5, steps = (1 << (filter.res - 1)) + half;
        const auto k = float(std::sin(index * std::numbers::pi / 2 / steps));
        for (int i = 1, j = m - 1; i <= j; i++, j--) {
          const float before = a[i];
          a[i] += k * a[j];
          if (i < j) a[j] += k * before;
        }
        a[m] = k;
      }

      const int step = filter.direction ? -1 : 1;
      float* y = &c.spec[128 * w + (filter.direction ? end - 1 : start)];
      for (int n = 0; n < end - start; n++, y += step) {
        float sum = *y;
        for (int i = 1; i <= std::min(order, n); i++) sum -= a[i] * y[-i * step];
        *y = sum;
      }
    }
  }
}

}  // namespace zoruduzo::aac
