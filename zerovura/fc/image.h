// The memory that a module plays in: the file between built-in sounds and guards.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes.h"

namespace zerovura::fc {

inline constexpr int64_t kNone = -1;  // an offset that leads nowhere

// Programs of sounds are followed by offset and may run away. The bytes around the file end
// any program. Reads outside of the image give 0, and writes there do nothing.
class Image {
 public:
  explicit Image(std::span<const uint8_t> file);

  uint8_t u8(int64_t at) const { return base::leat<uint8_t>(bytes_, size_t(at)); }
  uint16_t be16(int64_t at) const { return base::beat<uint16_t>(bytes_, size_t(at)); }
  uint32_t be32(int64_t at) const { return base::beat<uint32_t>(bytes_, size_t(at)); }
  void silence(int64_t at);  // a word of samples

  std::span<const int8_t> samples() const {
    return {reinterpret_cast<const int8_t*>(bytes_.data()), bytes_.size()};
  }

  int64_t program() const { return program_; }  // one that does nothing, silently
  int64_t file() const { return file_; }

  // The built-in waves begin at offset 0, one after the other.
  static constexpr int kWaves = 47;
  static int wavewords(int wave);

 private:
  std::vector<uint8_t> bytes_;
  int64_t program_, file_;
};

}  // namespace zerovura::fc
