// Frame headers, the search for frames in a file, and what else lies between them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "base/bits.h"

namespace zoruduzo::mp3 {

using Bytes = std::span<const uint8_t>;

// What the four bytes of a header say.
bool hdrValid(const uint8_t* h);
bool hdrCompare(const uint8_t* h1, const uint8_t* h2);  // h2 continues a stream that has h1
inline bool hdrMpeg1(const uint8_t* h) { return h[1] & 8; }
inline int hdrLayer(const uint8_t* h) { return 4 - (h[1] >> 1 & 3); }
inline int hdrChannels(const uint8_t* h) { return h[3] >> 6 == 3 ? 1 : 2; }
inline bool hdrCRC(const uint8_t* h) { return !(h[1] & 1); }
inline bool hdrJoint(const uint8_t* h) { return h[3] >> 6 == 1; }
int hdrSampleRateHz(const uint8_t* h);
int hdrBitrateKbps(const uint8_t* h);  // 0: free format
int hdrFrameSamples(const uint8_t* h);
int hdrPadding(const uint8_t* h);
// Without padding. One of free format has the bytes that the search found.
int hdrFrameBytes(const uint8_t* h, int freeFormatBytes);
int hdrSideInfo(const uint8_t* h);  // bytes of side information in Layer III

// What follows the header of a frame, and the checksum where it has one.
inline base::HighBitReader frameBits(Bytes frame) {
  base::HighBitReader bits(frame);
  bits.skip(hdrCRC(frame.data()) ? 48 : 32);
  return bits;
}

// Finds the frames of a file, one after the other.
class FrameSearch {
 public:
  struct Found {
    size_t offset = 0, size = 0;  // size 0: there is none up to the offset
  };
  // The first frame in what is left of the file.
  Found next(Bytes bytes);

 private:
  std::array<uint8_t, 4> header_ = {};  // of the frame before
  int freeFormatBytes_ = 0;
};

size_t skipID3v2(Bytes bytes);  // the length of such a tag in front
Bytes trimTags(Bytes bytes);    // what is left without the tags at the end

// A frame of Layer III may hold facts about the file in place of sound.
struct GaplessInfo {
  int64_t delay = 0, padding = 0;  // samples that the encoder added
};
struct VBRHeader {
  bool info = false;  // it is such a frame
  std::optional<GaplessInfo> gapless;
};
VBRHeader parseVBRHeader(Bytes frame);

}  // namespace zoruduzo::mp3
