// One FLAC frame: its header, and its samples from its bytes. What surrounds the frames is
// decoder.h's.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/bits.h"
#include "zoruduzo/flac/md5.h"
#include "zoruduzo/format/format.h"

namespace zoruduzo::flac {

using format::Err;

inline constexpr base::ErrorValue errCorrupt{"the FLAC data is corrupt"};

// The checksums of a frame's header and of the whole frame.
uint8_t crc8(std::span<const uint8_t> bytes);
uint16_t crc16(std::span<const uint8_t> bytes);

// The metadata block that tells about the whole stream.
struct StreamInfo {
  int64_t minBlock = 0, maxBlock = 0;  // samples a channel in a frame
  int64_t minFrame = 0, maxFrame = 0;  // bytes of a frame
  int64_t rate = 0, channels = 0, bps = 0;
  int64_t total = 0;  // samples a channel; 0: unknown
  std::array<uint8_t, 16> md5 = {};
  bool valid = false;
};

enum Assign { leftSide = 8, sideRight = 9, midSide = 10 };  // below: channels by themselves

struct FrameHeader {
  bool variable = false;  // `number` counts samples, not frames
  int64_t number = 0;
  int64_t blockSize = 0;  // samples a channel
  int64_t rate = 0;       // 0: nobody says it
  int64_t channels = 0;
  int assign = 0;
  int64_t bps = 0;     // 0: nobody says it
  int64_t length = 0;  // bytes

  static constexpr int64_t kLongest = 18;  // no header has more bytes
};

// What the codes of a header stand for; 0: something else tells it.
inline constexpr int64_t kRates[] = {0,     88200, 176400, 192000, 8000,  16000,
                                     22050, 24000, 32000,  44100,  48000, 96000};
inline constexpr int64_t kBits[] = {0, 8, 12, 0, 16, 20, 24, 32};

// The header that `bytes` begin with, if one does. Some leave the rate and the bits to `si`.
std::optional<FrameHeader> parseHeader(std::span<const uint8_t> bytes, const StreamInfo& si);

// Decodes one frame after the other into the same memory.
class FrameDecoder {
 public:
  // Decodes the frame whose header was parsed from the front of `bytes`. ErrUnexpectedEOF
  // means that it is longer.
  Err Decode(const FrameHeader& header, std::span<const uint8_t> bytes);

  int64_t length = 0;   // bytes that the decoding has looked at; those of a frame without error
  int64_t samples = 0;  // decoded, of all channels, also when the frame turned out damaged
  std::array<std::vector<int32_t>, 8> pcm;  // each channel's samples

 private:
  std::vector<int64_t> wide_;  // a side channel of 33 bits
};

// Adds n samples of each channel in the form that the file's MD5 is made of.
void addMD5(MD5& md5, std::span<const std::vector<int32_t>> channels, int64_t bps, int64_t n,
            std::vector<uint8_t>& scratch);

// Adds the prediction to each sample from the coefficients' count on, where its residual
// lies. The sum of products >> shift predicts. No sample has more than `width` bits.
void restoreLPC(std::span<int32_t> out, std::span<const int32_t> coef, int shift, unsigned width);

}  // namespace zoruduzo::flac
