// An Opus packet taken apart (RFC 6716, 3): what its first byte says, and its frames.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zoruduzo::opus {

inline constexpr base::ErrorValue errPacket{"the Opus packet is damaged"};

enum class Mode { SILK, hybrid, CELT };
enum class Bandwidth { narrowband, mediumband, wideband, superWideband, fullband };  // 4 to 20 kHz

std::string_view String(Mode mode);
std::string_view String(Bandwidth bandwidth);

struct Packet {
  opus::Mode Mode = opus::Mode::SILK;
  opus::Bandwidth Bandwidth = opus::Bandwidth::narrowband;
  bool Stereo = false;
  int FrameSize = 0;                             // samples of a frame at 48 kHz
  std::vector<std::span<const uint8_t>> Frames;  // within the packet's bytes
  int Padding = 0;                               // bytes at its end

  int Samples() const { return FrameSize * int(Frames.size()); }
};

// Frames of 1275 bytes and 120 ms in all at most; else errPacket with the reason.
base::Result<Packet> ParsePacket(std::span<const uint8_t> bytes);

// The samples at 48 kHz that a packet's beginning promises. That is also where a packet of several
// streams, which ParsePacket doesn't know, tells its length.
int PromisedSamples(std::span<const uint8_t> bytes);

}  // namespace zoruduzo::opus
