/*
 * Checks the transforms against slow sums taken straight from their definitions, in double, for
 * float and double transforms alike. Another test sends noise through a window, forward(), dct4()
 * and join(), and expects the sound back where neighbouring blocks overlap. The typed tests draw
 * their input from the fixture's seeded generator. The last one needs no fixture and compares
 * interleave() with frames written out by hand.
 */
#include "zoruduzo/internal/fft/fft.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

namespace zoruduzo::fft {
namespace {

constexpr double kPi = std::numbers::pi;

template <typename T>
class Transforms : public testing::Test {
 protected:
  std::vector<T> noise(size_t n) {
    std::vector<T> v(n);
    // Drawn as double and then rounded, so float and double tests see the same sequence.
    for (T& x : v) x = T(std::uniform_real_distribution<double>(-1, 1)(random_));
    return v;
  }
  // How far a value may be off, for one that comes from n others up to 1.
  static double tolerance(size_t n) {
    // Grows with the root of n, as rounding errors of mixed sign do: for floats and n = 512 it is
    // about 7.4e-6.
    return (sizeof(T) == 4 ? 3e-7 : 1e-14) * (2 + std::sqrt(double(n)));
  }

 private:
  std::mt19937 random_{1};
};
using Types = testing::Types<float, double>;
TYPED_TEST_SUITE(Transforms, Types);

TYPED_TEST(Transforms, AreTheSumsOfTheirDefinition) {
  using C = std::complex<TypeParam>;
  for (size_t n : {1,  2,  3,  4,  5,  6,  8,  10,  12,  15,  16,  20,  24,  25, 30,
                   32, 36, 40, 48, 60, 64, 75, 120, 128, 180, 240, 256, 480, 512}) {
    const std::vector<TypeParam> noise = this->noise(2 * n);
    std::vector<C> in(n), forward(n), inverse(n);
    for (size_t i = 0; i < n; i++) in[i] = {noise[2 * i], noise[2 * i + 1]};
    const Fft<TypeParam>& fft = Fft<TypeParam>::of(n);
    fft.forward(in, forward);
    // The copy makes the inverse run in place, while forward() above had separate memory.
    inverse = in;
    fft.inverse(inverse, inverse);
    for (size_t k = 0; k < n; k++) {
      std::complex<double> down = 0, up = 0;
      for (size_t j = 0; j < n; j++) {
        // The remainder keeps the angle within one turn, so the reference stays exact for big
        // products: with n = 512, j = k = 511 gives 1.
        const auto turn = std::polar(1.0, 2 * kPi * double(j * k % n) / double(n));
        down += std::complex<double>(in[j]) * std::conj(turn);
        up += std::complex<double>(in[j]) * turn;
      }
      ASSERT_NEAR(std::abs(std::complex<double>(forward[k]) - down), 0, this->tolerance(n)) << n;
      ASSERT_NEAR(std::abs(std::complex<double>(inverse[k]) - up), 0, this->tolerance(n)) << n;
    }
  }
}

TYPED_TEST(Transforms, MdctIsTheSumOfItsDefinition) {
  const double scale = -0.5;
  for (size_t m : {2, 4, 6, 8, 12, 16, 32, 64, 120, 128, 240, 256, 480, 512, 960}) {
    const Mdct<TypeParam>& mdct = Mdct<TypeParam>::of(m, scale);
    const std::vector<TypeParam> lines = this->noise(m), samples = this->noise(2 * m);
    std::vector<TypeParam> out(2 * m), back(m), dct(lines);
    mdct.forward(samples, back);
    mdct.dct4(dct, dct);
    // For m = 4 this gives c2, c3, -c3, -c2, -c1, -c0, -c0, -c1.
    for (size_t i = 0, h = m / 2; i < h; i++) {
      out[i] = dct[h + i];
      out[h + i] = -dct[m - 1 - i];
      out[m + i] = -dct[h - 1 - i];
      out[m + h + i] = -dct[i];
    }

    std::vector<double> cosine(8 * m);  // of multiples of π / 4m
    for (size_t i = 0; i < 8 * m; i++) cosine[i] = std::cos(kPi * double(i) / double(4 * m));
    // Doubling both halves makes the angle (2i + 1)(2k + 1) steps of π / 4m, and 8m steps are a
    // full turn. With m = 2, i = k = 1 reads entry 9 of 16.
    auto factor = [&](size_t i, size_t k) { return cosine[(2 * i + 1) * (2 * k + 1) % (8 * m)]; };
    for (size_t i = 0; i < 2 * m; i++) {
      double sum = 0;
      for (size_t k = 0; k < m; k++)
        sum += scale * lines[k] * cosine[(2 * i + 1 + m) * (2 * k + 1) % (8 * m)];
      ASSERT_NEAR(out[i], sum, this->tolerance(m)) << m << " " << i;
    }
    for (size_t k = 0; k < m; k++) {
      double sum = 0, plain = 0;
      for (size_t i = 0; i < 2 * m; i++)
        sum += scale * samples[i] * cosine[(2 * i + 1 + m) * (2 * k + 1) % (8 * m)];
      for (size_t i = 0; i < m; i++) plain += scale * lines[i] * factor(i, k);
      ASSERT_NEAR(back[k], sum, this->tolerance(2 * m)) << m << " " << k;
      ASSERT_NEAR(dct[k], plain, this->tolerance(m)) << m << " " << k;
    }
  }
}

// A long block, a short one and a long one again give back the samples between their centres.
TYPED_TEST(Transforms, JoinedBlocksGiveTheSound) {
  using T = TypeParam;
  for (size_t overlap : {2, 6, 16, 64}) {
    const size_t longer = 64, sizes[] = {longer, overlap, longer};
    std::vector<T> window(overlap);
    // The squares of a value and its mirror image add up to 1. The round trip needs that, as the
    // window is applied both to the block and in join().
    for (size_t i = 0; i < overlap; i++) window[i] = T(std::sin((i + 0.5) * kPi / (2.0 * overlap)));
    const std::vector<T> sound = this->noise(longer * 4 + overlap);

    size_t middle = longer;  // of the block
    std::vector<T> previous;
    for (size_t b = 0; b < 3; b++) {
      const size_t m = sizes[b];
      std::vector<T> block(2 * m), c(m);
      for (size_t i = 0; i < 2 * m; i++) {
        // Counted from the nearer end, so the falling side mirrors the rising one. For m = 64 and
        // overlap 6, flat is 29: sides 0 to 28 become silent, 29 to 34 follow the window, the rest
        // stay whole.
        const size_t side = i < m ? i : 2 * m - 1 - i, flat = (m - overlap) / 2;
        const T w = side < flat ? 0 : side < flat + overlap ? window[side - flat] : 1;
        block[i] = w * sound[middle - m + i];
      }
      Mdct<T>::of(m, 2.0 / double(m)).forward(block, c);
      Mdct<T>::of(m).dct4(c, c);
      if (b > 0) {
        std::vector<T> out(overlap);
        join<T>(std::span(previous).first(overlap / 2), std::span(c).last(overlap / 2), window,
                out);
        for (size_t i = 0; i < overlap; i++) {
          ASSERT_NEAR(out[i], sound[middle - m / 2 - overlap / 2 + i], 1e-5) << overlap << " " << i;
        }
      }
      // Puts the centres of both overlaps on the same sample. With overlap 16 the middles are 64,
      // 104 and 144.
      if (b < 2) middle += m / 2 + sizes[b + 1] / 2;
      previous = c;
    }
  }
}

TEST(Interleave, PutsChannelsSideBySide) {
  const std::vector<float> a = {1, 2, 3, 4, 5, 6}, b = {11, 12, 13, 14, 15, 16}, c(6, 9);
  const float* const all[] = {a.data(), b.data(), c.data()};
  std::vector<float> out(12);
  interleave(std::span(all).first(2), 6, out.data());
  EXPECT_EQ(out, (std::vector<float>{1, 11, 2, 12, 3, 13, 4, 14, 5, 15, 6, 16}));
  // Takes only 4 of the 6 values, so three channels fill the same 12 places.
  interleave(all, 4, out.data());
  EXPECT_EQ(out, (std::vector<float>{1, 11, 9, 2, 12, 9, 3, 13, 9, 4, 14, 9}));
}

}  // namespace
}  // namespace zoruduzo::fft
