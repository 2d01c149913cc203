// Zero-filled bytes that can grow. Pages that nobody has written take no memory,
// neither here nor in a copy: a process has megabytes of stack and uses little.
//
// The same bytes can be seen in other places too: compiled code wants them where the
// guest has them, and processes share memory.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

namespace arm {

class Buffer {
 public:
  static constexpr size_t Page = 4096;

  Buffer() = default;
  explicit Buffer(size_t n) { resize(n); }
  explicit Buffer(std::span<const uint8_t> bytes);
  Buffer(const Buffer& from);
  Buffer(Buffer&& from) noexcept { swap(from); }
  Buffer& operator=(Buffer from) noexcept {
    swap(from);
    return *this;
  }
  ~Buffer() { resize(0); }

  uint8_t* data() { return data_; }
  const uint8_t* data() const { return data_; }
  size_t size() const { return size_; }

  // Added bytes are zero, also where the buffer was longer before. The bytes may
  // move but are never copied. Throws std::bad_alloc and then changes nothing.
  void resize(size_t n);

  // Whether `show` works on this host.
  static bool shows();
  // Maps the pages from one place up to another at `to` as well, in place of what is there.
  // They stay these pages for as long as `identity` does not change.
  bool show(uint8_t* to, size_t from, size_t end, bool writable) const;
  off_t identity() const { return at_; }

 private:
  void swap(Buffer& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(room_, other.room_);
    std::swap(at_, other.at_);
  }
  bool map(size_t room);

  uint8_t* data_ = nullptr;
  size_t size_ = 0;
  size_t room_ = 0;  // mapped; zeros from size_ on
  off_t at_ = 0;     // where the pages are in the file of all buffers
};

}  // namespace arm
