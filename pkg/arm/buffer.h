// Zero-filled bytes that can grow. Pages that nobody has written take no memory,
// neither here nor in a copy: a process has megabytes of stack and uses little.
//
// Compiled code wants the bytes where the guest has them, in a window: a stretch of address
// space that holds nothing else. A buffer moves there and stays, or, where several windows
// need it, is seen in each.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>

namespace arm {

class Buffer {
 public:
  static constexpr size_t Page = 4096;
  using Window = std::shared_ptr<uint8_t>;

  Buffer() = default;
  explicit Buffer(size_t n) { resize(n); }
  explicit Buffer(std::span<const uint8_t> bytes);
  Buffer(const Buffer& from);
  Buffer(Buffer&& from) noexcept { swap(from); }
  Buffer& operator=(Buffer from) noexcept {
    swap(from);
    return *this;
  }
  ~Buffer();

  uint8_t* data() { return data_; }
  const uint8_t* data() const { return data_; }
  size_t size() const { return size_; }

  // Added bytes are zero, also where the buffer was longer before. The bytes may
  // move. Throws std::bad_alloc and then changes nothing.
  void resize(size_t n);

  // Moves the bytes to a place in a window, where they may grow to `room`. Whole pages only,
  // from then on too. These two change nothing when they fail.
  bool settle(const Window& window, uint8_t* at, size_t room);
  // Shows the bytes at a place too, those from an offset on, as long as shown() and size() stay
  // the same. Pages that are only read take memory from now on, and a copy reads them all.
  bool show(uint8_t* at, size_t from);
  uint64_t shown() const { return shared_; }  // a number that no other pages have, or 0
  // Makes a stretch of a window accessible, with zeros, or inaccessible again.
  static bool open(uint8_t* at, size_t n);
  static bool hide(uint8_t* at, size_t n);

 private:
  void swap(Buffer& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(room_, other.room_);
    std::swap(shared_, other.shared_);
    window_.swap(other.window_);
  }
  void fill(const Buffer& from, size_t start, size_t size);
  bool fit(size_t pages);
  bool map(size_t room);
  bool share(size_t room);

  uint8_t* data_ = nullptr;
  size_t size_ = 0;
  size_t room_ = 0;  // mapped, with zeros from size_ on; in a window, what may be
  uint64_t shared_ = 0;
  Window window_;  // which the bytes have moved to
};

}  // namespace arm
