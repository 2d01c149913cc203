#include "zerovura/fc/image.h"

#include <algorithm>

namespace zerovura::fc {
namespace {

constexpr size_t kGuard = 16384;
constexpr uint8_t kEnd = 0xE1;  // ends every program

using Bytes = std::vector<uint8_t>;

// `count` bytes of the first value, and then the second one up to `size`.
Bytes square(size_t size, size_t count, uint8_t low) {
  Bytes wave(size, 0x7F);
  std::fill_n(wave.begin(), count, low);
  return wave;
}

// Twice the lowest value, and then upwards in steps.
Bytes saw(size_t size, uint8_t from, uint8_t step) {
  Bytes wave(size, 0x7F);
  wave[0] = wave[1] = 0x80;
  for (size_t i = 2; i < size; i++, from += step) {
    wave[i] = from;
    if (from == 0x70) break;
  }
  return wave;
}

Bytes wave(int number) {
  if (number < 16) {
    Bytes wave = {0xC0, 0xC0, 0xD0, 0xD8, 0xE0, 0xE8, 0xF0, 0xF8, 0x00, 0xF8, 0xF0,
                  0xE8, 0xE0, 0xD8, 0xD0, 0xC8, 0x3F, 0x37, 0x2F, 0x27, 0x1F, 0x17,
                  0x0F, 0x07, 0xFF, 0x07, 0x0F, 0x17, 0x1F, 0x27, 0x2F, 0x37};
    constexpr uint8_t kFolded[] = {0xC0, 0xB8, 0xB0, 0xA8, 0xA0, 0x98, 0x90, 0x88,
                                   0x80, 0x88, 0x90, 0x98, 0xA0, 0xA8, 0xB0};
    std::copy_n(kFolded, number, wave.begin() + 16);
    return wave;
  }
  if (number < 30) return square(32, number, 0x81);
  if (number < 32) return square(32, number, 0x80);
  if (number < 40) return square(16, 8 - (std::min(number, 38) - 32), 0x80);
  switch (number) {
    case 40:
      return saw(32, 0x90, 8);
    case 41:
      return saw(16, 0xA0, 16);
    case 42:
      return {0x45, 0x45, 0x79, 0x7D, 0x7A, 0x77, 0x70, 0x66, 0x61, 0x58, 0x53,
              0x4D, 0x2C, 0x20, 0x18, 0x12, 0x04, 0xDB, 0xD3, 0xCD, 0xC6, 0xBC,
              0xB5, 0xAE, 0xA8, 0xA3, 0x9D, 0x99, 0x93, 0x8E, 0x8B, 0x8A};
    case 43:
      return {0x45, 0x45, 0x79, 0x7D, 0x7A, 0x77, 0x70, 0x66, 0x5B, 0x4B, 0x43,
              0x37, 0x2C, 0x20, 0x18, 0x12, 0x04, 0xF8, 0xE8, 0xDB, 0xCF, 0xC6,
              0xBE, 0xB0, 0xA8, 0xA4, 0x9E, 0x9A, 0x95, 0x94, 0x8D, 0x83};
    case 46: {
      Bytes both = wave(40), last = wave(41);
      both.insert(both.end(), last.begin(), last.end());
      return both;
    }
    default:
      return {0x00, 0x00, 0x40, 0x60, 0x7F, 0x60, 0x40, 0x20,
              0x00, 0xE0, 0xC0, 0xA0, 0x80, 0xA0, 0xC0, 0xE0};
  }
}

}  // namespace

int Image::wavewords(int wave) {
  constexpr int kLast[] = {16, 8, 16, 16, 8, 8, 24};
  return wave < 32 ? 16 : wave < 40 ? 8 : kLast[wave - 40];
}

Image::Image(std::span<const uint8_t> file) {
  for (int i = 0; i < kWaves; i++) {
    const Bytes next = wave(i);
    bytes_.insert(bytes_.end(), next.begin(), next.end());
  }
  program_ = std::ssize(bytes_);
  bytes_.insert(bytes_.end(), {1, 0, 0, 0, 0, 0, 0, kEnd});
  bytes_.insert(bytes_.end(), kGuard, kEnd);
  file_ = std::ssize(bytes_);
  bytes_.insert(bytes_.end(), file.begin(), file.end());
  bytes_.insert(bytes_.end(), kGuard, kEnd);
}

void Image::silence(int64_t at) {
  for (int64_t i = std::max<int64_t>(at, 0); i < std::min(at + 2, std::ssize(bytes_)); i++)
    bytes_[i] = 0;
}

}  // namespace zerovura::fc
