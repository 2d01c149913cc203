// The number of samples in a file has 40 bits in two fields, with a low part that counts up
// to 2^32 - 2 only: the last value says that nobody knows it. Logarithms have 8 bits behind
// the point, and their values one bit more than a table of 256 entries tells.

#include "zoruduzo/wavpack/block.h"

#include <bit>
#include <cmath>

#include "base/numbers.h"

namespace zoruduzo::wavpack {

using base::ByteReader;

constexpr uint32_t kLargest = 0x4000000;  // what a header may say of its block
// The low field counts 0 to 2^32 - 2, so one in the high byte stands for 2^32 - 1 samples, not
// 2^32.
constexpr int64_t kTotalStep = 0xFFFFFFFF;

Result<Header> parseHeader(std::span<const uint8_t> bytes) {
  ByteReader r(bytes);
  Header h;
  const uint32_t tag = r.be<uint32_t>();
  h.size = r.le<uint32_t>();
  h.version = r.le<uint16_t>();
  const int64_t indexhigh = r.u8(), totalhigh = r.u8(), total = r.le<uint32_t>();
  h.index = indexhigh << 32 | r.le<uint32_t>();
  h.totalSamples = total == kTotalStep ? -1 : total + totalhigh * kTotalStep;
  h.samples = r.le<uint32_t>();
  h.flags = r.le<uint32_t>();
  h.crc = r.le<uint32_t>();
  // One check after all fields is enough, since a short input shows in truncated(). The size
  // leaves out the tag and itself, so 24 is a header with no body.
  if (r.truncated() || tag != 0x7776706B || h.version < 0x402 || h.version > 0x410 ||
      h.size < kHeader - 8 || h.size > kLargest)
    return errNotBlock;
  return h;
}

// A remainder never reaches 0xFFFFFFFF, which stays free for an unknown total. 2^32 - 1 samples
// give 1 and 0, and 2^39 give 128 and 128.
std::array<uint8_t, 5> totalField(int64_t total) {
  std::array<uint8_t, 5> field = {0, 0xFF, 0xFF, 0xFF, 0xFF};
  if (total < 0) return field;
  field[0] = uint8_t(total / kTotalStep);
  base::putle(&field[1], uint32_t(total % kTotalStep));
  return field;
}

std::vector<uint8_t> Header::write() const {
  base::ByteWriter w;
  w.text("wvpk").le<uint32_t>(size).le<uint16_t>(version).le<uint8_t>(uint8_t(index >> 32));
  w.add(totalField(totalSamples)).le<uint32_t>(uint32_t(index)).le<uint32_t>(samples);
  return w.le<uint32_t>(flags).le<uint32_t>(crc).bytes;
}

// ---- Sub-blocks ----

Result<std::vector<Meta>> metadata(std::span<const uint8_t> body) {
  const Err cut("a metadata block of the WavPack file is cut");
  std::vector<Meta> all;
  ByteReader r(body);
  while (r.left() >= 2) {
    const uint8_t id = r.u8();
    size_t length = size_t(r.u8()) * 2;
    // Sizes count 16-bit words, and these are bits 8 to 23 of the count: 8 places, and one more to
    // make bytes. Size bytes 0, 1, 0 are 256 words, or 512 bytes.
    if (id & 0x80) length += size_t(r.le<uint16_t>()) << 9;
    const size_t odd = id >> 6 & 1;
    if (r.truncated()) return cut;
    // An odd block drops its last byte, the padding, so with no bytes `length - odd` would wrap.
    if (odd && length == 0)
      return Err("a metadata block of the WavPack file has an odd size of zero");
    const auto data = r.take(length);
    if (r.truncated()) return cut;
    all.push_back({id & 0x3F, data.first(length - odd)});
  }
  return all;
}

void appendMeta(std::vector<uint8_t>& body, int id, std::span<const uint8_t> data) {
  const size_t odd = data.size() & 1, words = (data.size() + 1) / 2;
  const bool large = words > 255;
  body.push_back(uint8_t(id | (odd ? 0x40 : 0) | (large ? 0x80 : 0)));
  for (int i = 0; i < (large ? 3 : 1); i++) body.push_back(uint8_t(words >> (8 * i)));
  body.insert(body.end(), data.begin(), data.end());
  if (odd) body.push_back(0);
}

Channels parseChannels(std::span<const uint8_t> data) {
  ByteReader r(data);
  if (data.empty()) return {};
  int64_t count = r.u8();
  // The long form has the count less one in 12 bits: 0x2B, and 1 in the third byte, are 299, so
  // 300 channels. The short form has the count itself.
  if (data.size() >= 6) {
    r.skip(1);
    count = (count | (r.u8() & 15) << 8) + 1;
  }
  return {count, r.lecut<uint32_t>()};
}

std::vector<uint8_t> channelInfoFor(int64_t channels, uint32_t mask) {
  if (!mask || std::popcount(mask) != channels || channels > 255)
    mask = channels > 2 ? format::UsualMask(channels) : 0;
  base::ByteWriter w;
  if (mask) return w.le<uint32_t>(uint32_t(channels) | mask << 8).bytes;
  // Without a mask the long form is written. Its last three bytes are zero, which parseChannels
  // takes for mask 0.
  const int64_t most = channels - 1, streams = (channels + 1) / 2 - 1;
  w.le<uint8_t>(uint8_t(most)).le<uint8_t>(uint8_t(streams));
  return w.le<uint32_t>(uint32_t((most >> 8 & 15) | (streams >> 4 & 0xF0))).bytes;
}

int32_t wpExp2s(int log) {
  if (log < 0) return base::wrapmul(wpExp2s(-log), -1);
  // The fraction gives 256 to 511, which the whole part then shifts into place: for 0x454 it is
  // 321, and 321 >> 5 is 10.
  const auto fraction = std::lround(256 * std::exp2((log & 0xFF) / 256.0));
  const auto value = uint32_t(fraction);
  const int e = log >> 8;
  return int32_t(e <= 9 ? value >> (9 - e) : value << ((e - 9) & 31));
}

}  // namespace zoruduzo::wavpack
