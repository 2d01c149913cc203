// All buffers lie in one file, which exists in memory only. So their pages come zeroed and
// cost nothing until written, growing moves page table entries in place of bytes, and a
// page can be mapped twice. Each buffer has a stretch of the file that is longer than it
// ever gets. To grow a heap by a page at a time would still add up, so a buffer that grows
// gets twice the address space.
//
// A copy must not even read the pages that nobody has used: each first touch costs
// microseconds, and a stack has thousands of them. The file tells which they are. It also
// makes it cheap to zero the few pages that a small process has used and keep them for the
// next.

#include "pkg/arm/buffer.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <new>
#include <vector>

namespace arm {

namespace {

constexpr size_t Page = Buffer::Page;
constexpr off_t Stretch = off_t(8) << 30;

size_t pages(size_t n) { return (n + Page - 1) & ~(Page - 1); }

// There is none where the host limits the size of files. Memory is then like any other, and
// every page counts as used.
int file() {
  static const int fd = [] {
    rlimit largest;
    getrlimit(RLIMIT_FSIZE, &largest);
    int made = largest.rlim_cur == RLIM_INFINITY ? memfd_create("guest memory", MFD_CLOEXEC) : -1;
    return ftruncate(made, off_t(1) << 62) == 0 ? made : -1;
  }();
  return fd;
}

// Makes n bytes from a place in the file on zeros that take no memory.
void drop(off_t at, size_t n) {
  fallocate(file(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, at, off_t(n));
}

// Calls f for each page, by its offset, that may hold anything but zeros, until f says no.
template <class F>
bool eachused(off_t at, size_t n, F f) {
  const off_t end = at + off_t(n);
  for (off_t i = at; i < end;) {
    off_t hole = end;
    if (file() >= 0) {
      i = lseek(file(), i, SEEK_DATA);
      if (i < 0 || i >= end) break;
      hole = std::min(end, lseek(file(), i, SEEK_HOLE));
    }
    for (; i < hole; i += Page)
      if (!f(size_t(i - at))) return false;
  }
  return true;
}

bool blank(const uint8_t* p, size_t n) { return p[0] == 0 && std::memcmp(p, p + 1, n - 1) == 0; }

// Zeroed pages for whoever needs as many again: for a small process, mapping and
// unmapping them takes the system longer than the process runs.
struct Spare {
  uint8_t* data = nullptr;
  size_t size = 0;
  off_t at = 0;
};
class Spares {
 public:
  // Of size 0 when there are none.
  Spare take(size_t n) {
    std::lock_guard lock(mu_);
    auto it = std::ranges::find(spares_, n, &Spare::size);
    return it == std::end(spares_) ? Spare() : std::exchange(*it, {});
  }

  // Unmaps them when many are in use, or else those that have lain longest.
  void give(Spare spare) {
    if (clear(spare)) {
      std::lock_guard lock(mu_);
      auto free = std::ranges::find(spares_, size_t(0), &Spare::size);
      if (free == std::end(spares_)) free = &spares_[oldest_++ % std::size(spares_)];
      std::swap(*free, spare);
    }
    if (!spare.size) return;
    munmap(spare.data, spare.size);
    drop(spare.at, spare.size);
    std::lock_guard lock(mu_);
    stretches().push_back(spare.at);
  }

  // A stretch of the file that no buffer has.
  off_t stretch() {
    std::lock_guard lock(mu_);
    if (stretches().empty()) return std::exchange(end_, end_ + Stretch);
    off_t at = stretches().back();
    stretches().pop_back();
    return at;
  }

 private:
  static std::vector<off_t>& stretches() {  // given back
    static auto* all = new std::vector<off_t>;
    return *all;
  }

  // Zeroes the pages in use; false when they are too many.
  static bool clear(const Spare& spare) {
    uint8_t* dirty[32];
    size_t count = 0;
    bool few = eachused(spare.at, spare.size, [&](size_t i) {
      if (count == std::size(dirty)) return false;
      dirty[count++] = spare.data + i;
      return true;
    });
    if (few)
      for (size_t i = 0; i < count; i++) std::memset(dirty[i], 0, Page);
    return few;
  }

  std::mutex mu_;
  Spare spares_[16] = {};
  unsigned oldest_ = 0;
  off_t end_ = 0;  // of all stretches
};
constinit Spares spares;

}  // namespace

Buffer::Buffer(std::span<const uint8_t> bytes) : Buffer(bytes.size()) {
  if (!bytes.empty()) std::memcpy(data_, bytes.data(), bytes.size());
}

Buffer::Buffer(const Buffer& from) : Buffer(from.size_) {
  eachused(from.at_, size_, [&](size_t i) {
    size_t n = std::min(Page, size_ - i);
    if (!blank(from.data_ + i, n)) std::memcpy(data_ + i, from.data_ + i, n);
    return true;
  });
}

void Buffer::resize(size_t n) {
  size_t want = pages(n);
  if (n < size_) std::memset(data_ + n, 0, std::min(want, size_) - n);
  if (want == 0) {
    if (room_) spares.give({data_, room_, at_});
    data_ = nullptr;
    room_ = 0;
  } else if (Spare spare = room_ ? Spare() : spares.take(want); spare.size) {
    data_ = spare.data;
    room_ = spare.size;
    at_ = spare.at;
  } else if (want > room_ || n < size_) {
    size_t ample = want > room_ ? std::max(want, 2 * room_) : want;
    if (!map(ample) && !map(want)) throw std::bad_alloc();
  }
  size_ = n;
}

bool Buffer::map(size_t room) {
  if (room > size_t(Stretch)) return false;
  if (!room_) {
    off_t at = spares.stretch();
    int kind = file() < 0 ? MAP_PRIVATE | MAP_ANONYMOUS : MAP_SHARED;
    void* p = mmap(nullptr, room, PROT_READ | PROT_WRITE, kind, file(), at);
    if (p == MAP_FAILED) return false;
    at_ = at;
    data_ = static_cast<uint8_t*>(p);
  } else {
    void* p = mremap(data_, room_, room, MREMAP_MAYMOVE);
    if (p == MAP_FAILED) return false;
    if (room < room_) drop(at_ + off_t(room), room_ - room);
    data_ = static_cast<uint8_t*>(p);
  }
  room_ = room;
  return true;
}

bool Buffer::shows() { return file() >= 0; }

bool Buffer::show(uint8_t* to, size_t from, size_t end, bool writable) const {
  int access = writable ? PROT_READ | PROT_WRITE : PROT_READ;
  return mmap(to, end - from, access, MAP_SHARED | MAP_FIXED, file(), at_ + off_t(from)) !=
         MAP_FAILED;
}

}  // namespace arm
