// Plain samples, as most containers hold them between their header and their end: a
// `Layout` says how they lie in bytes, `NewStream` reads them, `Write` writes them.
//
// A reader of a container parses its header and returns what NewStream makes. A writer
// gives Write a function that makes its header for a number of frames:
//
//   Err Encode(ByteSink& sink, Stream& source, const Options& options) {
//     Steady stream(source);
//     auto layout = rawpcm::OutLayout(options, /*big=*/true, "AU");
//     if (!layout) return layout.err();
//     return rawpcm::Write(sink, stream, *layout, [&](int64_t frames) { return …; });
//   }
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>

#include "zoruduzo/format/format.h"

namespace zoruduzo::rawpcm {

using format::Err;
using format::Result;

enum Kind : int { Signed, Unsigned, Float, ALaw, MuLaw };

struct Layout {
  rawpcm::Kind Kind = Signed;
  int64_t Width = 2;  // bytes a sample
  bool Big = false;   // the most significant byte comes first

  // Signed samples have 1 to 4 bytes, floats 4 or 8, all others 1.
  bool Valid() const;
  std::string Codec() const;  // "pcm_s16le"

  // As many samples as both sides hold. The layout must be valid.
  void Decode(std::span<float> out, std::span<const uint8_t> bytes) const;
  void Encode(std::span<uint8_t> bytes, std::span<const float> in) const;
  bool operator==(const Layout&) const = default;
};

// The nearest integer to v * scale, halves away from zero, from -scale to scale - 1; 0 for
// no number. `scale` is a power of two. All encoders of integers use it.
inline int64_t quant(float v, double scale) {
  double x = v * scale;
  x = x == x ? x + std::copysign(0.5, x) : 0;
  return int64_t(std::min(std::max(x, -scale), scale - 1));
}

// The frames of `source` from byte `start`: `frames` of them, or fewer when the file is
// shorter; a negative number stands for all. `info` tells rate, channels, Bits and mask.
Result<std::unique_ptr<format::Stream>> NewStream(std::shared_ptr<format::ByteSource> source,
                                                  format::Info info, Layout layout, int64_t start,
                                                  int64_t frames);

// The bytes before the samples, always of one length, and those after them.
using Header = std::function<Result<std::vector<uint8_t>>(int64_t frames)>;
using Trailer = std::function<std::vector<uint8_t>(int64_t bytes)>;

// Writes the whole stream. A sink that can seek gets the samples as they come, and the
// header again when the number of frames was not as told; any other sink gets the same
// bytes at the end, and none after a failure.
Err Write(format::ByteSink& sink, format::Stream& stream, const Layout& layout,
          const Header& header, const Trailer& trailer = {});

// What a container writes for these options: 16, 24 or 32-bit integers, or floats of 32
// or 64 bits. `name` is the container's, for the error.
Result<Layout> OutLayout(const format::Options& options, bool big, std::string_view name);

}  // namespace zoruduzo::rawpcm
