// The bytes are pages of their own, straight from the system: they come zeroed
// and cost nothing until written, growing moves page table entries in place of
// bytes, and what a process gives back goes back to the system at once.

#include "pkg/arm/buffer.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <new>

namespace arm {

namespace {

constexpr size_t Page = 4096;

size_t pages(size_t n) { return (n + Page - 1) & ~(Page - 1); }

bool blank(const uint8_t* p, size_t n) { return p[0] == 0 && std::memcmp(p, p + 1, n - 1) == 0; }

}  // namespace

Buffer::Buffer(std::span<const uint8_t> bytes) : Buffer(bytes.size()) {
  if (!bytes.empty()) std::memcpy(data_, bytes.data(), bytes.size());
}

Buffer::Buffer(const Buffer& from) : Buffer(from.size_) {
  for (size_t i = 0; i < size_; i += Page) {
    size_t n = std::min(Page, size_ - i);
    if (!blank(from.data_ + i, n)) std::memcpy(data_ + i, from.data_ + i, n);
  }
}

void Buffer::resize(size_t n) {
  size_t old = pages(size_), want = pages(n);
  if (n < size_) std::memset(data_ + n, 0, std::min(want, size_) - n);
  if (want == 0) {
    if (old) munmap(data_, old);
    data_ = nullptr;
  } else if (want != old) {
    void* p = old ? mremap(data_, old, want, MREMAP_MAYMOVE)
                  : mmap(nullptr, want, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (p == MAP_FAILED) throw std::bad_alloc();
    data_ = static_cast<uint8_t*>(p);
  }
  size_ = n;
}

}  // namespace arm
