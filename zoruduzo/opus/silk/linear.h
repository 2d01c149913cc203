// Linear prediction in floating point, for the encoder's analysis. A filter `a` predicts x[n] as
// the sum of a[j] x[n - 1 - j].
#pragma once

#include <cstdint>

namespace zoruduzo::opus {

double energy(const double* x, int n);
double dot(const double* x, const double* y, int n);

// Fades `length` samples in and out, along half a sine over `slope` of them, a multiple of 4.
void window(double* out, const double* in, int length, int slope);

// From autocorrelations 0 to `order` (at most 24) to the filter; gives the energy that is left.
double predictor(double* a, const double* corr, int order);
// Makes the resonances wider.
void bwexpand(double* a, int order, double chirp);
// What the filter misses; the first `order` are 0. The two lie apart.
void lpcFilter(double* out, const double* x, const double* a, int length, int order);

// A filter of order d, 10 or 16, as line spectral frequencies, and back.
void a2nlsf(int16_t* nlsf, const double* a, int d);
void nlsf2a(double* a, const int16_t* nlsf, int d);

}  // namespace zoruduzo::opus
