// Numbers in bytes of a fixed order, and a reader for bytes from outside.
#pragma once

#include <algorithm>
#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace base {

static_assert(std::endian::native == std::endian::little);

// The bytes of a text, and the text that bytes are: the same memory.
inline std::span<const uint8_t> bytesof(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::span<uint8_t> bytesof(std::string& text) {
  return {reinterpret_cast<uint8_t*>(text.data()), text.size()};
}
inline std::string_view textof(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Copies bytes, however many. std::ranges::copy takes them one by one out of const memory in
// Debian 12's library, some twenty times as slowly.
inline void putbytes(uint8_t* p, std::span<const uint8_t> bytes) {
  std::copy(bytes.begin(), bytes.end(), p);
}

template <std::unsigned_integral T>
constexpr T swapped(T v) {
  if constexpr (sizeof(T) == 1) return v;
  if constexpr (sizeof(T) == 2) return __builtin_bswap16(v);
  if constexpr (sizeof(T) == 4) return __builtin_bswap32(v);
  if constexpr (sizeof(T) == 8) return __builtin_bswap64(v);
}

// Least significant byte first. The pointer needs no alignment.
template <std::unsigned_integral T>
T le(const uint8_t* p) {
  T v;
  std::memcpy(&v, p, sizeof v);
  return v;
}
template <std::unsigned_integral T>
void putle(uint8_t* p, T v) {
  std::memcpy(p, &v, sizeof v);
}

// Most significant byte first.
template <std::unsigned_integral T>
T be(const uint8_t* p) {
  return swapped(le<T>(p));
}
template <std::unsigned_integral T>
void putbe(uint8_t* p, T v) {
  putle(p, swapped(v));
}

// The number at any offset. Of one that the end cuts, the bytes that are there count, and
// those beyond are 0.
template <std::unsigned_integral T>
T leat(std::span<const uint8_t> bytes, size_t at) {
  uint8_t number[sizeof(T)] = {};
  for (size_t i = 0; i < sizeof(T) && at < bytes.size() && i < bytes.size() - at; i++)
    number[i] = bytes[at + i];
  return le<T>(number);
}
template <std::unsigned_integral T>
T beat(std::span<const uint8_t> bytes, size_t at) {
  return swapped(leat<T>(bytes, at));
}

// Bytes read from outside, with every access checked. Reading past the end
// gives zeros and sets truncated(), so a parser tests once, at the end.
//
// Not thread-safe. The bytes must outlive the reader.
class ByteReader {
 public:
  explicit ByteReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  template <std::unsigned_integral T>
  T le() {
    const uint8_t* p = next(sizeof(T));
    return p ? base::le<T>(p) : 0;
  }
  template <std::unsigned_integral T>
  T be() {
    const uint8_t* p = next(sizeof(T));
    return p ? base::be<T>(p) : 0;
  }
  uint8_t u8() { return le<uint8_t>(); }

  // The same, but of a number that the end cuts, the bytes that are there count.
  template <std::unsigned_integral T>
  T lecut() {
    const T v = leat<T>(bytes_, at_);
    skip(sizeof(T));
    return v;
  }
  template <std::unsigned_integral T>
  T becut() {
    return swapped(lecut<T>());
  }

  // The next n bytes; empty, and truncated, when there are fewer.
  std::span<const uint8_t> take(size_t n) {
    const uint8_t* p = next(n);
    return p ? std::span(p, n) : std::span<const uint8_t>();
  }
  void skip(size_t n) { next(n); }

  size_t position() const { return at_; }
  size_t left() const { return bytes_.size() - at_; }
  bool truncated() const { return truncated_; }

 private:
  const uint8_t* next(size_t n) {
    if (truncated_ || n > left()) {
      truncated_ = true;
      at_ = bytes_.size();
      return nullptr;
    }
    const uint8_t* p = bytes_.data() + at_;
    at_ += n;
    return p;
  }

  std::span<const uint8_t> bytes_;
  size_t at_ = 0;
  bool truncated_ = false;
};

// Bytes written one after the other:
//
//   ByteWriter().text("RIFF").le<uint32_t>(size).text("WAVE").bytes
struct ByteWriter {
  std::vector<uint8_t> bytes;

  template <std::unsigned_integral T>
  ByteWriter& le(std::type_identity_t<T> v) {
    bytes.resize(bytes.size() + sizeof v);
    putle<T>(bytes.data() + bytes.size() - sizeof v, v);
    return *this;
  }
  template <std::unsigned_integral T>
  ByteWriter& be(std::type_identity_t<T> v) {
    return le<T>(swapped(v));
  }
  ByteWriter& add(std::span<const uint8_t> data) {
    bytes.insert(bytes.end(), data.begin(), data.end());
    return *this;
  }
  ByteWriter& text(std::string_view s) { return add(bytesof(s)); }
};

}  // namespace base
