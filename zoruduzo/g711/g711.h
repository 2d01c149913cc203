// A-law and mu-law: one byte a sample, as telephones use them (ITU-T G.711).
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace zoruduzo::g711 {

// The codes of silence.
inline constexpr uint8_t ALawSilence = 0xD5, MuLawSilence = 0xFF;

uint8_t LinearToALaw(int16_t x);
uint8_t LinearToMuLaw(int16_t x);

constexpr int16_t ALawToLinear(uint8_t b) {
  b ^= 0x55;
  const int segment = b >> 4 & 7, step = b & 15;
  const int t = segment == 0 ? step * 16 + 8 : (step * 16 + 264) << (segment - 1);
  return int16_t(b & 0x80 ? t : -t);
}
constexpr int16_t MuLawToLinear(uint8_t b) {
  b = ~b;
  const int t = (((b & 15) * 8 + 132) << (b >> 4 & 7)) - 132;
  return int16_t(b & 0x80 ? -t : t);
}

// The sound of each byte.
template <auto tolinear>
constexpr std::array<float, 256> sounds() {
  std::array<float, 256> table{};
  for (int b = 0; b < 256; b++) table[b] = tolinear(uint8_t(b)) / 32768.f;
  return table;
}
inline constexpr std::array<float, 256> aTable = sounds<ALawToLinear>();
inline constexpr std::array<float, 256> uTable = sounds<MuLawToLinear>();

// As many samples as both sides hold; each gives their number.
size_t EncodeALaw(std::span<uint8_t> dst, std::span<const float> src);
size_t EncodeMuLaw(std::span<uint8_t> dst, std::span<const float> src);
size_t DecodeALaw(std::span<float> dst, std::span<const uint8_t> src);
size_t DecodeMuLaw(std::span<float> dst, std::span<const uint8_t> src);

int16_t to16(float v);  // the nearest; beyond full scale its ends, and 0 for no number

}  // namespace zoruduzo::g711
