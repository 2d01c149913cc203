// What an access unit says of one channel, up to its quantised spectrum.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/bits.h"
#include "base/error.h"

namespace zoruduzo::aac {

struct Config {
  int objectType = 2;  // 1 Main, 2 LC
  int srIndex = 0;     // 0 to 11
};

enum WindowSequence : uint8_t { kOnlyLong, kLongStart, kEightShort, kLongStop };

// The books of bands without a spectrum of their own.
constexpr uint8_t kZeroBook = 0, kNoiseBook = 13, kIntensityBooks = 14;

// The windows of a block. One that has eight short ones joins them in groups, whose bands share
// all but the spectrum; a long window is a group of its own.
struct IcsInfo {
  WindowSequence windowSequence = kOnlyLong;
  uint8_t windowShape = 0;  // 0 sine, 1 KBD
  int maxSfb = 0;           // bands that are coded
  int numGroups = 1;
  std::array<uint8_t, 8> groupLen{1};
  int numWindows = 1;
  std::span<const uint16_t> swb;  // where the bands begin, and the end of the last one
  int numSwb = 0;

  bool isShort() const { return windowSequence == kEightShort; }
};

struct TnsFilter {
  int length = 0;  // bands
  int order = 0;
  int res = 0;  // bits of a coefficient
  bool direction = false;
  std::array<int8_t, 20> coef{};
};

template <typename T>
using Bands = std::array<std::array<T, 51>, 8>;  // by group and band

struct Channel {
  IcsInfo info;
  int gain = 0;
  Bands<uint8_t> sfbCb;  // codebooks
  Bands<int> sf;         // scalefactors, energies of noise or intensity positions
  alignas(32) std::array<int16_t, 1024> quant;
  alignas(32) std::array<float, 1024> spec;  // as dequant() leaves it

  struct Pulse {
    int n = 0;  // 0: none
    int start = 0;
    std::array<uint8_t, 4> off{}, amp{};
  } pulse;

  bool hasTNS = false;
  std::array<int, 8> nTns{};
  std::array<std::array<TnsFilter, 3>, 8> tns;
  bool dq = false;  // spec is there
};

base::Err readICSInfo(base::HighBitReader& r, const Config& cfg, IcsInfo& info);

// Fills `c`. A channel of a pair may share the other one's `info`.
base::Err readChannel(base::HighBitReader& r, Channel& c, const Config& cfg, const IcsInfo* info);

}  // namespace zoruduzo::aac
