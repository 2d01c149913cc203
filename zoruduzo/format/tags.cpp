// Lengths in an ID3 tag have seven bits a byte, so that they never look like an MPEG frame.

#include "zoruduzo/format/tags.h"

#include "base/bytes.h"

namespace zoruduzo::format {

std::vector<uint8_t> Comments(std::string_view writer, const Options& options, bool upper) {
  base::ByteWriter w;
  auto text = [&](std::string_view s) { w.le<uint32_t>(uint32_t(s.size())).text(s); };
  // Counts values, not keys: a key with two values is written as two entries, and the count stands
  // before them all.
  size_t count = 0;
  for (const auto& [key, values] : options.Tags) count += values.size();
  text(writer);
  w.le<uint32_t>(uint32_t(count));
  for (const auto& [key, values] : options.Tags) {
    std::string name = key;
    for (char& c : name)
      if (upper && c >= 'a' && c <= 'z') c -= 'a' - 'A';
    for (const std::string& value : values) text(name + "=" + value);
  }
  return std::move(w.bytes);
}

int64_t ID3Length(std::span<const uint8_t> bytes) {
  if (bytes.size() < 10 || !base::textof(bytes).starts_with("ID3")) return 0;
  if (bytes[3] == 0xFF || bytes[4] == 0xFF) return 0;
  int64_t length = 0;
  for (const uint8_t b : bytes.subspan(6, 4)) {
    // A set high bit cannot be part of such a length, so this is no tag.
    if (b & 0x80) return 0;
    // The bytes 0, 0, 2, 1 give 2 * 128 + 1 = 257.
    length = length << 7 | b;
  }
  const bool footer = bytes[5] & 0x10;
  // The stored length leaves out the header of 10 bytes and the footer of another 10: 257 becomes
  // 267, or 277 with a footer.
  return length + (footer ? 20 : 10);
}

}  // namespace zoruduzo::format
