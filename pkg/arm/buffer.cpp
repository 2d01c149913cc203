// The bytes are pages of their own, straight from the system: they come zeroed
// and cost nothing until written, and growing moves page table entries in place of
// bytes. Even that adds up for a heap that grows by a page at a time, so a buffer that
// grows gets twice the address space.
//
// A copy must not even read the pages that nobody has used: each first touch costs
// microseconds, and a stack has thousands of them. The system's page map tells which
// they are. It also makes it cheap to zero the few pages that a small process has
// used and keep them for the next.

#include "pkg/arm/buffer.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <new>

namespace arm {

namespace {

constexpr size_t Page = 4096;

size_t pages(size_t n) { return (n + Page - 1) & ~(Page - 1); }

// Tells of one page after another whether it may hold anything but zeros.
class Used {
 public:
  explicit Used(const uint8_t* first) : at_(off_t(uintptr_t(first) / Page * sizeof map_[0])) {}

  bool next() {
    if (i_ == std::size(map_)) refill();
    return map_[i_++] >> 62 != 0;  // in memory, or swapped out
  }

 private:
  void refill() {
    static const int file = open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC);
    ssize_t n = std::max<ssize_t>(0, pread(file, map_, sizeof map_, at_));
    at_ += sizeof map_;
    std::fill(map_ + size_t(n) / sizeof map_[0], std::end(map_), ~uint64_t(0));
    i_ = 0;
  }

  off_t at_;  // in the page map
  uint64_t map_[512];
  size_t i_ = std::size(map_);
};

bool blank(const uint8_t* p, size_t n) { return p[0] == 0 && std::memcmp(p, p + 1, n - 1) == 0; }

// Zeroed pages for whoever needs as many again: for a small process, mapping and
// unmapping them takes the system longer than the process runs.
class Spares {
 public:
  // Null when there are none.
  void* take(size_t n) {
    std::lock_guard lock(mu_);
    auto it = std::ranges::find(spares_, n, &Spare::size);
    if (it == std::end(spares_)) return nullptr;
    it->size = 0;
    return it->at;
  }

  // Unmaps them when many are in use, or else those that have lain longest.
  void give(uint8_t* at, size_t n) {
    if (!clear(at, n)) {
      munmap(at, n);
      return;
    }
    Spare old;
    {
      std::lock_guard lock(mu_);
      auto free = std::ranges::find(spares_, size_t(0), &Spare::size);
      if (free == std::end(spares_)) free = &spares_[oldest_++ % std::size(spares_)];
      old = std::exchange(*free, {at, n});
    }
    if (old.size) munmap(old.at, old.size);
  }

 private:
  struct Spare {
    void* at;
    size_t size;  // 0: none
  };

  // Zeroes the pages in use; false when they are too many.
  static bool clear(uint8_t* at, size_t n) {
    uint8_t* dirty[32];
    size_t count = 0;
    Used used(at);
    for (size_t i = 0; i < n; i += Page)
      if (used.next()) {
        if (count == std::size(dirty)) return false;
        dirty[count++] = at + i;
      }
    for (size_t i = 0; i < count; i++) std::memset(dirty[i], 0, Page);
    return true;
  }

  std::mutex mu_;
  Spare spares_[16] = {};
  unsigned oldest_ = 0;
};
constinit Spares spares;

}  // namespace

Buffer::Buffer(std::span<const uint8_t> bytes) : Buffer(bytes.size()) {
  if (!bytes.empty()) std::memcpy(data_, bytes.data(), bytes.size());
}

Buffer::Buffer(const Buffer& from) : Buffer(from.size_) {
  Used used(from.data_);
  for (size_t i = 0; i < size_; i += Page) {
    size_t n = std::min(Page, size_ - i);
    if (used.next() && !blank(from.data_ + i, n)) std::memcpy(data_ + i, from.data_ + i, n);
  }
}

void Buffer::resize(size_t n) {
  size_t want = pages(n);
  if (n < size_) std::memset(data_ + n, 0, std::min(want, size_) - n);
  if (want == 0) {
    if (room_) spares.give(data_, room_);
    data_ = nullptr;
    room_ = 0;
  } else if (void* spare = room_ ? nullptr : spares.take(want)) {
    data_ = static_cast<uint8_t*>(spare);
    room_ = want;
  } else if (want > room_ || n < size_) {
    size_t ample = want > room_ ? std::max(want, 2 * room_) : want;
    if (!map(ample) && !map(want)) throw std::bad_alloc();
  }
  size_ = n;
}

bool Buffer::map(size_t room) {
  void* p = room_ ? mremap(data_, room_, room, MREMAP_MAYMOVE)
                  : mmap(nullptr, room, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (p == MAP_FAILED) return false;
  data_ = static_cast<uint8_t*>(p);
  room_ = room;
  return true;
}

}  // namespace arm
