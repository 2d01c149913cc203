// How a WavPack file is laid out: a row of blocks, each a header and a body of sub-blocks.
// Both the reader and the writer go by this.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "zoruduzo/format/format.h"

namespace zoruduzo::wavpack {

using format::Err;
using format::Result;

inline constexpr base::ErrorValue errNotBlock{"not a WavPack block"};
inline constexpr base::ErrorValue errHybrid{
    "this WavPack block is hybrid (lossy) coded, which this reader does not read: convert it with "
    "wvunpack"};

inline constexpr int64_t kHeader = 32;  // bytes
inline constexpr int64_t sampleRates[] = {6000,  8000,  9600,  11025, 12000, 16000, 22050, 24000,
                                          32000, 44100, 48000, 64000, 88200, 96000, 192000};

enum Flag : uint32_t {
  flagMono = 1 << 2,
  flagHybrid = 1 << 3,
  flagJoint = 1 << 4,
  flagFloat = 1 << 7,
  flagExtended = 1 << 8,
  flagInitial = 1 << 11,  // first and last block of those that hold the same samples
  flagFinal = 1 << 12,
  flagFalseStereo = 1 << 30,
  flagDSD = 1u << 31,
};

struct Header {
  uint32_t size = 0;  // of the block, less 8
  uint16_t version = 0;
  int64_t index = 0;         // of its first sample
  int64_t totalSamples = 0;  // of the file; -1: unknown
  uint32_t samples = 0;      // a channel
  uint32_t flags = 0;
  uint32_t crc = 0;

  int64_t channels() const { return flags & flagMono ? 1 : 2; }
  int64_t coded() const { return flags & (flagMono | flagFalseStereo) ? 1 : 2; }  // in the data
  int64_t bytes() const { return (flags & 3) + 1; }                               // of a sample
  unsigned shift() const { return flags >> 13 & 31; }
  unsigned magnitude() const { return flags >> 18 & 31; }
  unsigned rateIndex() const { return flags >> 23 & 15; }

  std::vector<uint8_t> write() const;
};
Result<Header> parseHeader(std::span<const uint8_t> bytes);

// The field for the number of samples: the byte at 11, then the four at 12.
std::array<uint8_t, 5> totalField(int64_t total);

enum ID {
  idTerms = 0x02,
  idWeights = 0x03,
  idHistory = 0x04,
  idEntropy = 0x05,
  idHybridProfile = 0x06,
  idShaping = 0x07,
  idFloat = 0x08,
  idExtended = 0x09,
  idBitstream = 0x0A,
  idExtraBits = 0x0C,
  idChannels = 0x0D,
  idRate = 0x27,
  idExtraBitsWidth = 0x2C,
};

struct Meta {
  int id = 0;
  std::span<const uint8_t> data;  // within the body
};
Result<std::vector<Meta>> metadata(std::span<const uint8_t> body);
void appendMeta(std::vector<uint8_t>& body, int id, std::span<const uint8_t> data);

// What the sub-block with the channels holds.
struct Channels {
  int64_t count = 0;  // 0: unknown
  uint32_t mask = 0;
};
Channels parseChannels(std::span<const uint8_t> data);
std::vector<uint8_t> channelInfoFor(int64_t channels, uint32_t mask);

int32_t wpExp2s(int log);  // a stored logarithm's value

// Adds samples to a block's checksum: those of one channel, or frames of two.
inline uint32_t checksum(uint32_t crc, int32_t s) { return crc * 3 + uint32_t(s); }
inline uint32_t checksum(uint32_t crc, int32_t left, int32_t right) {
  return crc * 9 + uint32_t(left) * 3 + uint32_t(right);
}

}  // namespace zoruduzo::wavpack
