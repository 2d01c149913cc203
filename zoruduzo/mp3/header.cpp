// A frame begins with twelve set bits or eleven, which sound data has too. So one is taken for
// genuine when others follow it, each where the one before says that it ends.
//
// In free format a header doesn't say how long its frame is. All frames of the file have the
// same length then, so the distance to the next two headers tells it.

#include "zoruduzo/mp3/header.h"

#include <algorithm>

#include "base/bytes.h"
#include "zoruduzo/format/tags.h"
#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

constexpr size_t kMostFreeFormat = 2304;
constexpr int kFollowing = 10;  // frames that continue a stream for sure
constexpr int kEnough = 3;      // where junk comes behind them, unless in free format

bool begins(Bytes bytes, std::string_view text) { return base::textof(bytes).starts_with(text); }

// Whether frames follow the one that `bytes` begin with.
bool matchFrame(Bytes bytes, int frameBytes) {
  size_t at = 0;
  for (int n = 0; n < kFollowing; n++) {
    at += hdrFrameBytes(&bytes[at], frameBytes) + hdrPadding(&bytes[at]);
    if (at + 4 > bytes.size()) return n > 0;
    if (!hdrCompare(bytes.data(), &bytes[at])) return n >= kEnough && hdrBitrateKbps(bytes.data());
  }
  return true;
}

bool syncsAt(Bytes bytes) {
  if (bytes.size() < 4 || !hdrValid(bytes.data())) return false;
  const int frameBytes = hdrFrameBytes(bytes.data(), 0);
  return frameBytes && matchFrame(bytes, frameBytes);
}

// The length of the frames of a stream in free format, without padding; 0: it is none.
int freeFormat(Bytes bytes) {
  const uint8_t* h = bytes.data();
  for (size_t k = 4; k < kMostFreeFormat && 2 * k + 4 < bytes.size(); k++) {
    if (!hdrCompare(h, h + k)) continue;
    const size_t size = k - hdrPadding(h), next = k + size + hdrPadding(h + k);
    if (next + 4 <= bytes.size() && hdrCompare(h, h + next)) return int(size);
  }
  return 0;
}

FrameSearch::Found findFrame(Bytes bytes, int& freeFormatBytes) {
  for (size_t i = 0; i + 4 < bytes.size(); i++) {
    const uint8_t* h = &bytes[i];
    if (!hdrValid(h)) continue;
    const Bytes rest = bytes.subspan(i);
    int frameBytes = hdrFrameBytes(h, freeFormatBytes);
    if (!frameBytes) frameBytes = freeFormatBytes = freeFormat(rest);
    const size_t size = frameBytes + hdrPadding(h);
    if ((frameBytes && size <= rest.size() && matchFrame(rest, frameBytes)) ||
        (i == 0 && size == rest.size()))
      return {i, size};
    freeFormatBytes = 0;
  }
  return {bytes.size(), 0};
}

// What follows the tags in front.
Bytes afterTag(Bytes bytes) {
  for (;;) {
    size_t size = skipID3v2(bytes);
    if (bytes.size() >= 128 && begins(bytes, "TAG"))
      size = 128;
    else if (bytes.size() >= 32 && begins(bytes, "APETAGEX") && bytes[23] & 0x20)
      size = size_t(base::le<uint32_t>(&bytes[12])) + 32;
    if (size == 0 || size > bytes.size()) return bytes;
    bytes = bytes.subspan(size);
  }
}

}  // namespace

bool hdrValid(const uint8_t* h) {
  return h[0] == 0xFF && ((h[1] & 0xF0) == 0xF0 || (h[1] & 0xFE) == 0xE2) && (h[1] >> 1 & 3) != 0 &&
         h[2] >> 4 != 15 && (h[2] >> 2 & 3) != 3;
}

bool hdrCompare(const uint8_t* h1, const uint8_t* h2) {
  return hdrValid(h2) && ((h1[1] ^ h2[1]) & 0xFE) == 0 && ((h1[2] ^ h2[2]) & 0x0C) == 0 &&
         (h1[2] >> 4 == 0) == (h2[2] >> 4 == 0);
}

int hdrSampleRateHz(const uint8_t* h) {
  static constexpr int kRates[] = {44100, 48000, 32000, 0};
  return kRates[h[2] >> 2 & 3] >> !(h[1] & 8) >> !(h[1] & 16);
}

int hdrBitrateKbps(const uint8_t* h) {
  const int layer = hdrLayer(h);
  return bitrates[hdrMpeg1(h) ? layer - 1 : layer == 1 ? 3 : 4][h[2] >> 4];
}

int hdrFrameSamples(const uint8_t* h) {
  const int layer = hdrLayer(h);
  return layer == 1 ? 384 : layer == 3 && !hdrMpeg1(h) ? 576 : 1152;
}

int hdrPadding(const uint8_t* h) { return h[2] & 2 ? hdrLayer(h) == 1 ? 4 : 1 : 0; }

int hdrFrameBytes(const uint8_t* h, int freeFormatBytes) {
  int bytes = hdrFrameSamples(h) * hdrBitrateKbps(h) * 125 / hdrSampleRateHz(h);
  if (hdrLayer(h) == 1) bytes &= ~3;
  return bytes ? bytes : freeFormatBytes;
}

int hdrSideInfo(const uint8_t* h) {
  return hdrMpeg1(h) ? hdrChannels(h) == 1 ? 17 : 32 : hdrChannels(h) == 1 ? 9 : 17;
}

FrameSearch::Found FrameSearch::next(Bytes bytes) {
  Found found;
  size_t size = 0;  // of the frame that goes on where the last one ended
  if (bytes.size() > 4 && header_[0] == 0xFF && hdrCompare(header_.data(), bytes.data())) {
    const uint8_t* h = bytes.data();
    size = hdrFrameBytes(h, freeFormatBytes_) + hdrPadding(h);
    if (size == bytes.size() || (size + 4 <= bytes.size() && hdrCompare(h, h + size)) ||
        (size < bytes.size() && syncsAt(afterTag(bytes.subspan(size)))))
      found.size = size;
  }
  if (!found.size) {
    header_ = {};
    freeFormatBytes_ = 0;
    found = findFrame(bytes, freeFormatBytes_);
    // When no other frame begins inside of that one, it was good, with junk behind it.
    if (size && size <= found.offset) return {0, size};
  }
  if (found.size) std::copy_n(bytes.begin() + found.offset, 4, header_.begin());
  return found;
}

size_t skipID3v2(Bytes bytes) { return std::min(size_t(format::ID3Length(bytes)), bytes.size()); }

Bytes trimTags(Bytes bytes) {
  for (int tags = 0; tags < 2; tags++) {
    if (bytes.size() >= 128 && begins(bytes.last(128), "TAG")) {
      bytes = bytes.first(bytes.size() - 128);
    } else if (bytes.size() >= 32 && begins(bytes.last(32), "APETAGEX")) {
      const Bytes footer = bytes.last(32);
      const size_t header = footer[23] & 0x80 ? 32 : 0;
      const size_t size = size_t(base::le<uint32_t>(&footer[12])) + header;
      if (size < 32 || size > bytes.size()) break;
      bytes = bytes.first(bytes.size() - size);
    }
  }
  return bytes;
}

VBRHeader parseVBRHeader(Bytes frame) {
  if (frame.size() < 8 || frame[0] != 0xFF || hdrLayer(frame.data()) != 3) return {};
  if (frame.size() >= 40 && begins(frame.subspan(36), "VBRI")) return {true, {}};
  const size_t at = 4 + hdrSideInfo(frame.data());
  Bytes tag;
  auto found = [&](size_t from) {
    tag = frame.subspan(std::min(from, frame.size()));
    return tag.size() >= 8 && (begins(tag, "Xing") || begins(tag, "Info"));
  };
  // Where frames have a checksum, most encoders don't count it here.
  if (!found(at) && !(hdrCRC(frame.data()) && found(at + 2))) return {};
  const uint8_t flags = tag[7];
  if (!(flags & 1)) return {true, {}};
  const size_t encoder = 12 + (flags & 2 ? 4 : 0) + (flags & 4 ? 100 : 0) + (flags & 8 ? 4 : 0);
  if (encoder >= tag.size()) return {};
  if (tag[encoder] == 0) return {true, {}};
  if (encoder + 36 > tag.size()) return {};
  const uint8_t* trim = &tag[encoder + 21];
  return {true, GaplessInfo{trim[0] << 4 | trim[1] >> 4, (trim[1] & 15) << 8 | trim[2]}};
}

}  // namespace zoruduzo::mp3
