/*
 * Builds the wave table and the panning curves when they are first asked for. The constructor
 * writes the unfiltered set into the middle of the table. From it, for 31 strengths, it derives a
 * low-pass set in front and a high-pass set behind. So the plain set has to be complete before the
 * filter runs, and its layout has to match the offsets in the header.
 */
#include "zerovura/hvl/waves.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace zerovura::hvl {
namespace {

constexpr int kFilters = 31;  // of each kind
constexpr int kPlain = 32;    // the filter's position without one

// A quarter that rises, and then its mirror images.
void maketriangle(int8_t* wave, int size) {
  // Size 8 has step 64 and gives 0, 64, 127, 64, 0, -64, -128, -64. The peak of 128 does not fit
  // into int8_t and is cut to 127; its mirror still reaches -128.
  const int quarter = size / 4, step = 128 / quarter;
  for (int i = 0; i < size / 2; i++)
    wave[i] = int8_t(std::min(127, step * (i <= quarter ? i : 2 * quarter - i)));
  for (int i = 0; i < size / 2; i++) wave[size / 2 + i] = wave[i] == 127 ? -128 : int8_t(-wave[i]);
}

void makesawtooth(int8_t* wave, int size) {
  // The division is whole, so the steps are even but the top varies: size 4 ends at 127, size 8 at
  // 124.
  for (int i = 0; i < size; i++) wave[i] = int8_t(-128 + i * (256 / (size - 1)));
}

void makenoise(int8_t* wave, int size) {
  uint32_t state = 0x41595321;
  for (int i = 0; i < size; i++) {
    wave[i] = state & 0x100 ? 127 : int8_t(state);
    state = std::rotr(state, 5) ^ 0x9A;
    const uint32_t turned = std::rotl(state, 2);
    const auto low = uint16_t((state + turned) ^ turned);
    state = std::rotr((turned & 0xFFFF0000) | low, 3);
  }
}

// One period of a wave through both filters. The first pass only lets them settle.
void filter(const int8_t* wave, int size, double strength, int8_t* lowpass, int8_t* highpass) {
  auto clip = [](double x) { return std::clamp(x, -128., 127.); };
  double low = 0, middle = 0;
  for (int pass = 0; pass < 2; pass++)
    for (int i = 0; i < size; i++) {
      // The order matters: `middle` takes the new `high`, and `low` the new `middle`.
      const double high = clip(wave[i] - middle - low);
      middle = clip(middle + high * strength);
      low = clip(low + middle * strength);
      lowpass[i] = int8_t(low);
      highpass[i] = int8_t(high);
    }
}

}  // namespace

const Waves& Waves::get() {
  static const auto* waves = new Waves;
  return *waves;
}

Waves::Waves() : samples_((2 * kFilters + 1) * kSet) {
  int8_t* plain = &samples_[(kPlain - 1) * kSet];
  for (int length = 0; length < 6; length++) {
    maketriangle(plain + offset(length), 4 << length);
    makesawtooth(plain + 252 + offset(length), 4 << length);
  }
  for (int width = 1; width <= 32; width++) {
    int8_t* square = plain + 504 + (width - 1) * 128;
    std::fill_n(square, 128 - 2 * width, int8_t(-128));
    std::fill_n(square + 128 - 2 * width, 2 * width, int8_t(127));
  }
  makenoise(plain + 504 + 32 * 128, kNoise);

  for (int i = 0; i < kFilters; i++) {
    // Runs from 0.1 at i = 0 to 1.225 at i = 30.
    const double strength = (8 + 3 * i) * 1.25 / 100;
    auto wave = [&](int at, int size) {
      filter(plain + at, size, strength, &samples_[i * kSet + at],
             &samples_[(kPlain + i) * kSet + at]);
    };
    for (int family : {0, 252})
      for (int length = 0; length < 6; length++) wave(family + offset(length), 4 << length);
    for (int square = 0; square < 32; square++) wave(504 + square * 128, 128);
    wave(504 + 32 * 128, kNoise);
  }
}

const Panning& Panning::get() {
  static const Panning made = [] {
    constexpr double kStep = 0.00613592314453125;
    Panning p;
    double left = 1.5707963705062866, right = 0;
    for (int i = 0; i < 256; i++, left += kStep, right += kStep) {
      p.left[i] = uint8_t(std::sin(left) * 255);
      p.right[i] = uint8_t(std::sin(right) * 255);
    }
    // The sine would leave 1 at left[255], cut from 1.56, and the far right would not be silent on
    // the left.
    p.left[255] = p.right[0] = 0;
    return p;
  }();
  return made;
}

}  // namespace zerovura::hvl
