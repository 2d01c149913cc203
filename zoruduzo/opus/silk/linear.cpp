// The line spectral frequencies of a filter are where two polynomials made of it are 0 on the unit
// circle, and their roots alternate. So the search walks once along a table of cosines, from one
// polynomial to the other at each root, and halves the interval where the sign changes. It is in
// whole numbers: a root may hide between two steps of the table when the filter rings too much, and
// then its resonances are made wider until all are found.

#include "zoruduzo/opus/silk/linear.h"

#include <cmath>
#include <numbers>

#include "zoruduzo/opus/silk/fixed.h"
#include "zoruduzo/opus/silk/nlsf.h"
#include "zoruduzo/opus/silk/tables.h"

namespace zoruduzo::opus {

double dot(const double* x, const double* y, int n) {
  double sum[4] = {};
  int i = 0;
  for (; i + 4 <= n; i += 4)
    for (int k = 0; k < 4; k++) sum[k] += x[i + k] * y[i + k];
  for (; i < n; i++) sum[0] += x[i] * y[i];
  return sum[0] + sum[1] + (sum[2] + sum[3]);
}

double energy(const double* x, int n) { return dot(x, x, n); }

namespace {

// Every second value of the sine is the mean of its neighbours: a straight line.
void halfSine(double* out, const double* in, int length, double s0, double s1, double c) {
  for (int k = 0; k < length; k += 4) {
    out[k] = in[k] * 0.5 * (s0 + s1);
    out[k + 1] = in[k + 1] * s1;
    s0 = c * s1 - s0;
    out[k + 2] = in[k + 2] * 0.5 * (s1 + s0);
    out[k + 3] = in[k + 3] * s0;
    s1 = c * s0 - s1;
  }
}

}  // namespace

void window(double* out, const double* in, int length, int slope) {
  const double f = std::numbers::pi / (slope + 1), c = 2 - f * f;
  const int end = length - slope;
  halfSine(out, in, slope, 0, f, c);
  std::copy(in + slope, in + end, out + slope);
  halfSine(out + end, in + end, slope, 1, c / 2, c);
}

double predictor(double* a, const double* corr, int order) {
  double c[25][2];
  for (int k = 0; k <= order; k++) c[k][0] = c[k][1] = corr[k];
  for (int k = 0; k < order; k++) {
    const double rc = -c[k + 1][0] / std::max(c[0][1], 1e-9);
    for (int n = 0; n < order - k; n++) {
      const double t0 = c[n + k + 1][0], t1 = c[n][1];
      c[n + k + 1][0] = t0 + t1 * rc;
      c[n][1] = t1 + t0 * rc;
    }
    for (int n = 0; n < (k + 1) / 2; n++) {
      const double t1 = a[n], t2 = a[k - n - 1];
      a[n] = t1 + t2 * rc;
      a[k - n - 1] = t2 + t1 * rc;
    }
    a[k] = -rc;
  }
  return c[0][1];
}

void bwexpand(double* a, int order, double chirp) {
  double c = chirp;
  for (int i = 0; i < order; i++) {
    a[i] *= c;
    c *= chirp;
  }
}

void lpcFilter(double* out, const double* x, const double* a, int length, int order) {
  std::fill_n(out, order, 0.0);
  // Neighbours side by side, each summed in the same order.
  typedef double Two __attribute__((vector_size(16), aligned(8)));
  auto two = [x](int at) { return *reinterpret_cast<const Two*>(x + at); };
  int i = order;
  for (; i + 4 <= length; i += 4) {
    Two first{}, second{};
    for (int j = 0; j < order; j++) {
      first += a[j] * two(i - j - 1);
      second += a[j] * two(i - j + 1);
    }
    *reinterpret_cast<Two*>(out + i) = two(i) - first;
    *reinterpret_cast<Two*>(out + i + 2) = two(i + 2) - second;
  }
  for (; i < length; i++) {
    double pred = 0;
    for (int j = 0; j < order; j++) pred += a[j] * x[i - j - 1];
    out[i] = x[i] - pred;
  }
}

void nlsf2a(double* a, const int16_t* nlsf, int d) {
  int16_t q12[16];
  nlsf2a(q12, nlsf, d);
  for (int i = 0; i < d; i++) a[i] = q12[i] / 4096.0;
}

namespace {

// The two polynomials, in the cosine of the frequency.
struct Polynomials {
  int32_t p[2][9];
  int dd;

  Polynomials(const int32_t* aQ16, int d) : dd(d / 2) {
    p[0][dd] = p[1][dd] = 65536;
    for (int k = 0; k < dd; k++) {
      const int32_t low = sub32(0, aQ16[dd - k - 1]), high = aQ16[dd + k];
      p[0][k] = sub32(low, high);
      p[1][k] = add32(low, high);
    }
    for (int k = dd; k > 0; k--) {
      p[0][k - 1] = sub32(p[0][k - 1], p[0][k]);
      p[1][k - 1] = add32(p[1][k - 1], p[1][k]);
    }
    for (int32_t* q : {p[0], p[1]})
      for (int k = 2; k <= dd; k++) {
        for (int n = dd; n > k; n--) q[n - 2] = sub32(q[n - 2], q[n]);
        q[k - 2] = sub32(q[k - 2], mul32(2, q[k]));
      }
  }

  int32_t eval(int which, int32_t x) const {
    const int32_t* q = p[which];
    int32_t y = q[dd];
    for (int n = dd - 1; n >= 0; n--) y = add32(q[n], smulww(y, x * 16));
    return y;
  }
};

bool findRoots(int16_t* nlsf, const Polynomials& poly, int d) {
  int root = 0;
  int32_t xlo = silkLSFCosTabQ12[0], ylo = poly.eval(0, xlo), threshold = 0;
  if (ylo < 0) {
    nlsf[root++] = 0;
    ylo = poly.eval(1, xlo);
  }
  for (int k = 1; k <= 128;) {
    int32_t xhi = silkLSFCosTabQ12[k], yhi = poly.eval(root & 1, xhi);
    if (!((ylo <= 0 && yhi >= threshold) || (ylo >= 0 && yhi <= -threshold))) {
      k++;
      xlo = xhi;
      ylo = yhi;
      threshold = 0;
      continue;
    }

    // A root right on a step must not be found again from its other side.
    threshold = yhi == 0;
    int32_t frac = -256;
    for (int m = 0; m < 3; m++) {
      const int32_t xmid = rshiftRound(xlo + xhi, 1), ymid = poly.eval(root & 1, xmid);
      if ((ylo <= 0 && ymid >= 0) || (ylo >= 0 && ymid <= 0)) {
        xhi = xmid;
        yhi = ymid;
      } else {
        xlo = xmid;
        ylo = ymid;
        frac += 128 >> m;
      }
    }
    if (ylo > -65536 && ylo < 65536) {
      const int32_t den = sub32(ylo, yhi);
      if (den != 0) frac += (ylo * 32 + (den >> 1)) / den;
    } else {
      frac += int32_t(ylo / ((int64_t(ylo) - yhi) >> 5));
    }
    nlsf[root++] = int16_t(std::min(256 * k + frac, 32767));
    if (root == d) return true;
    xlo = silkLSFCosTabQ12[k - 1];
    ylo = root & 2 ? -4096 : 4096;
  }
  return false;
}

}  // namespace

void a2nlsf(int16_t* nlsf, const double* a, int d) {
  int32_t aQ16[16];
  for (int i = 0; i < d; i++) aQ16[i] = base::saturate<int32_t>(std::round(a[i] * 65536));
  for (int i = 0; i <= 16; i++) {
    if (i > 0) bwexpander32({aQ16, size_t(d)}, 65536 - (1 << i));
    if (findRoots(nlsf, Polynomials(aQ16, d), d)) return;
  }
  for (int i = 0; i < d; i++) nlsf[i] = int16_t(32768 / (d + 1) * (i + 1));
}

}  // namespace zoruduzo::opus
