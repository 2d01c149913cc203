// A header holds a few small numbers; encoder and decoder derive the same tables from them. The
// master table divides the high band, evenly or by octaves. All others are taken from it: the
// groups of the envelopes, at two resolutions, those of the noise, and the runs of low bands that
// are copied upwards. The limiter's groups also end where such a run does.

#include "zoruduzo/aac/sbr/sbr_freq.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "zoruduzo/aac/sbr/tables.h"

namespace zoruduzo::aac::sbr {
namespace {

using Table = std::vector<int>;

int nint(double x) { return int(std::floor(x + 0.5)); }

// Turns n widths into n + 1 borders: start 28 with widths 2, 3, 3 gives 28, 30, 33, 36.
Table cumulate(int start, const Table& steps) {
  Table borders = {start};
  for (int step : steps) borders.push_back(start += step);
  return borders;
}

// Holds only if the borders rise strictly; a repeated one would mean a group without bands.
bool checkSteps(const Table& v) {
  return std::ranges::adjacent_find(v, std::greater_equal()) == v.end();
}

// The widths of n groups from lo to hi that grow evenly, the narrowest first.
Table steps(int lo, int hi, int n) {
  Table d(n);
  // The borders are rounded, not the widths, so the widths add up to hi - lo exactly, and sorting
  // keeps that sum. From 28 to 47 in 6 groups they come out as 3, 2, 3, 4, 3, 4.
  auto border = [&](int i) { return nint(lo * std::pow(double(hi) / lo, double(i) / n)); };
  for (int i = 0; i < n; i++) d[i] = border(i + 1) - border(i);
  std::ranges::sort(d);
  return d;
}

std::optional<Table> masterLinear(int k0, int k2, int alter) {
  const int step = alter ? 2 : 1;
  // n is even either way. With `alter`, a range of 6 gives nint(1.5) = 2, so 4 groups of 2; that
  // is 2 bands too many, and the first two groups shrink to 1.
  const int n = alter ? 2 * nint((k2 - k0) / 4.0) : 2 * ((k2 - k0) / 2);
  if (n < 1) return {};
  Table widths(n, step);
  // What is left over widens the last groups, what is missing narrows the first ones.
  int diff = k2 - (k0 + n * step);
  const int incr = diff > 0 ? -1 : 1;
  for (int k = diff > 0 ? n - 1 : 0; diff; k += incr, diff += incr) {
    if (k < 0 || k >= n) return {};
    widths[k] -= incr;
  }
  return cumulate(k0, widths);
}

std::optional<Table> masterLog(int k0, int k2, int scale, int alter) {
  const int bands = 14 - 2 * scale;  // per octave
  const double warp = alter ? 1.3 : 1.0;
  auto groups = [&](int from, int to, double by) {
    // Rounding half the count and doubling it keeps it even: 28 to 47 at 10 per octave and a warp
    // of 1.3 gives nint(2.87) = 3, so 6 groups.
    return 2 * nint(bands * std::log(double(to) / from) / (2 * std::log(2.0) * by));
  };
  const bool two = double(k2) / k0 > 2.2449;  // regions
  const int k1 = two ? 2 * k0 : k2;
  const int numBands0 = groups(k0, k1, 1);
  if (numBands0 <= 0) return {};
  const Table vDk0 = steps(k0, k1, numBands0);
  Table master = cumulate(k0, vDk0);
  if (two) {
    const int numBands1 = groups(k1, k2, warp);
    if (numBands1 <= 0) return {};
    Table vDk1 = steps(k1, k2, numBands1);
    if (vDk1.front() < vDk0.back()) {
      // Widens the first upper group towards the widest one below. The widest upper group pays for
      // it, so the end stays at k2.
      const int change = std::min(vDk0.back() - vDk1.front(), (vDk1.back() - vDk1.front()) / 2);
      vDk1.front() += change;
      vDk1.back() -= change;
      std::ranges::sort(vDk1);
    }
    const Table upper = cumulate(k1, vDk1);
    // `upper` starts with k1, which already ends `master`; having it twice would fail checkSteps.
    master.insert(master.end(), upper.begin() + 1, upper.end());
  }
  if (!checkSteps(master)) return {};
  return master;
}

// The ends of the master table; both 0 for a rate that has none.
struct Range {
  int k0, k2;
};
Range range(const SbrHeader& h, int fs) {
  int row = 0;
  if (fs > 64000) {
    row = 5;
  } else if (fs >= 44100) {
    row = 4;
  } else if (fs > 16000) {
    // Other rates in this span have no row; the zeros returned for them make newSBRFreq fail.
    row = fs == 22050 ? 1 : fs == 24000 ? 2 : fs == 32000 ? 3 : -1;
    if (row < 0) return {};
  }
  const double start = fs < 32000 ? 3000 : fs < 64000 ? 4000 : 5000;
  const int stopMin = nint(2 * start * 128 / fs);
  const int k0 = nint(start * 128 / fs) + startOffset[row][h.startFreq];
  // 14 and 15 make k2 twice and three times k0.
  if (h.stopFreq >= 14) return {k0, std::min((h.stopFreq - 12) * k0, 64)};
  int k2 = stopMin;
  const Table d = steps(stopMin, 64, 13);
  // Adds the narrowest widths first. At 44100, stopMin is 23 and the first nine widths add 24, so
  // stopFreq 9 gives 47.
  for (int i = 0; i < h.stopFreq; i++) k2 += d[i];
  return {k0, std::min(k2, 64)};
}

}  // namespace

bool SbrHeader::sameTables(const SbrHeader& o) const {
  return startFreq == o.startFreq && stopFreq == o.stopFreq && freqScale == o.freqScale &&
         alterScale == o.alterScale && xover == o.xover && noiseBands == o.noiseBands;
}

// Fields that are left out get the defaults of SbrHeader, not the values of the header before.
SbrHeader readSBRHeader(base::HighBitReader& r) {
  SbrHeader h;
  h.ampRes = r.bit();
  h.startFreq = int(r.bits(4));
  h.stopFreq = int(r.bits(4));
  h.xover = int(r.bits(3));
  r.skip(2);
  const bool extra1 = r.bit(), extra2 = r.bit();
  if (extra1) {
    h.freqScale = int(r.bits(2));
    h.alterScale = r.bit();
    h.noiseBands = int(r.bits(2));
  }
  if (extra2) {
    h.limiterBands = int(r.bits(2));
    h.limiterGains = int(r.bits(2));
    h.interpol = r.bit();
    h.smoothing = r.bit();
  }
  return h;
}

base::Result<SbrFreq> newSBRFreq(const SbrHeader& h, int fs) {
  SbrFreq f;
  const Range ends = range(h, fs);
  f.k0 = ends.k0;
  f.k2 = ends.k2;
  if (f.k0 <= 0 || f.k2 <= f.k0) return errSBRData;
  auto master = h.freqScale ? masterLog(f.k0, f.k2, h.freqScale, h.alterScale)
                            : masterLinear(f.k0, f.k2, h.alterScale);
  // At least one group must remain above the bands left to the core.
  if (!master || h.xover >= std::ssize(*master) - 1) return errSBRData;
  f.master = std::move(*master);

  f.high.assign(f.master.begin() + h.xover, f.master.end());
  const int high = int(f.high.size()) - 1, low = (high + 1) / 2;
  f.n[0] = low;
  f.n[1] = high;
  f.kx = f.high.front();
  f.m = f.high.back() - f.kx;
  if (f.kx > 32 || f.kx + f.m > 64) return errSBRData;
  f.low = {f.kx};
  // Each low group joins two high ones. If their number is odd, the first stands alone: 5 high
  // groups end the low ones at borders 1, 3 and 5.
  for (int k = 1; k <= low; k++) f.low.push_back(f.high[2 * k - high % 2]);

  f.nq = 1;
  if (h.noiseBands)
    f.nq = std::max(1, nint(h.noiseBands * std::log(double(f.k2) / f.kx) / std::log(2.0)));
  if (f.nq > 5 || f.nq > low) return errSBRData;
  f.noise = {f.kx};
  for (int k = 1, i = 0; k <= f.nq; k++) {
    // Shares the low groups out as evenly as whole numbers allow: 8 among 3 gives 2, 3, 3. As nq
    // is at most `low`, each share has one or more.
    i += (low - i) / (f.nq + 1 - k);
    f.noise.push_back(f.low[i]);
  }

  if (!f.patches(fs)) return errSBRData;
  f.limiter(h.limiterBands);
  return f;
}

// Fills the high band from kx upwards with runs whose sources end just below k0. Each pass takes
// the highest master border that the sources can still reach.
bool SbrFreq::patches(int fs) {
  const int goal = nint(2.048e6 / fs), last = int(master.size()) - 1;
  int k = last;
  if (goal < kx + m) k = int(std::ranges::lower_bound(master, goal) - master.begin());
  k = std::min(k, last);
  int msb = k0, usb = kx;
  for (int pass = 0, sb = 0; sb != kx + m; pass++) {
    if (pass == 65) return false;
    int j = k, odd;
    for (;; j--) {
      if (j < 0) return false;
      sb = master[j];
      // Lowers the top of the source by one band where needed, so that a run moves up by an even
      // number of bands.
      odd = (sb + k0 - 2) % 2;
      if (sb <= k0 - 1 + msb - odd) break;
    }
    const int num = std::max(sb - usb, 0), start = k0 - odd - num;
    if (num > 0) {
      if (patchNum.size() == 6 || start < 0) return false;
      patchNum.push_back(num);
      patchStart.push_back(start);
      usb = msb = sb;
    } else {
      // Nothing fitted, as can happen when kx lies above k0. Counting from kx lets the next pass
      // reach further.
      msb = kx;
    }
    if (master[k] - sb < 3) k = last;
  }
  // A last run of one or two bands is dropped, so the runs may cover fewer than m bands.
  if (patchNum.size() > 1 && patchNum.back() < 3) {
    patchNum.pop_back();
    patchStart.pop_back();
  }
  return !patchNum.empty();
}

// Needs only `low`, `kx` and `patchNum`, so SbrElem::read can call it alone when just the
// limiter's setting changes.
void SbrFreq::limiter(int bands) {
  lim = {low.front(), low.back()};
  if (!bands) return;
  const double per = bands == 1 ? 1.2 : bands == 2 ? 2.0 : 3.0;
  const Table borders = cumulate(kx, patchNum);
  lim = low;
  lim.insert(lim.end(), borders.begin() + 1, borders.end() - 1);
  std::ranges::sort(lim);
  auto border = [&](int band) { return std::ranges::find(borders, band) != borders.end(); };
  // Narrow groups join their neighbours, but no group goes on where a run of copies ends.
  for (size_t k = 1; k < lim.size();) {
    if (std::log2(double(lim[k]) / lim[k - 1]) * per >= 0.49) {
      k++;
    } else if (lim[k] == lim[k - 1] || !border(lim[k])) {
      lim.erase(lim.begin() + k);
    } else if (border(lim[k - 1])) {
      k++;
    } else {
      // The narrow group ends at a run's border, so its start goes instead. kx is itself in
      // `borders` and thus stays.
      lim.erase(lim.begin() + k - 1);
    }
  }
}

}  // namespace zoruduzo::aac::sbr
