// The bytes are pages of their own, straight from the system: they come zeroed and cost
// nothing until written, and growing moves page table entries in place of bytes. Even that
// adds up for a heap that grows by a page at a time, so a buffer that grows gets twice the
// address space. In a window it cannot: whatever lies behind its end must fault.
//
// A copy must not even read the pages that nobody has used: each first touch costs
// microseconds, and a stack has thousands of them. The system's page map tells which they
// are. It also makes it cheap to zero the few pages that a small process has used and keep
// them for the next. Of shared pages it knows only those that were used in the same place.
//
// A page that the host cannot give when it is touched would end all programs. So large buffers
// together never get more than the host has, and who asks for more is refused. The host itself
// does so too if it promises no more than it has: all is asked of it when a buffer grows.

#include "pkg/arm/buffer.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <fstream>
#include <mutex>
#include <new>
#include <string>

namespace arm {

namespace {

constexpr size_t Page = Buffer::Page;

size_t pages(size_t n) { return (n + Page - 1) & ~(Page - 1); }

// Calls f for each page, by its offset, that may hold anything but zeros, until f says no.
template <class F>
bool eachused(const uint8_t* p, size_t n, F f) {
  static const int file = ::open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC);
  uint64_t map[512];
  for (size_t i = 0; i < n;) {
    size_t count = std::min(std::size(map), pages(n - i) / Page);
    off_t at = off_t((uintptr_t(p) + i) / Page * sizeof map[0]);
    ssize_t known = pread(file, map, count * sizeof map[0], at) / ssize_t(sizeof map[0]);
    for (size_t k = 0; k < count; k++, i += Page) {
      bool used = ssize_t(k) >= known || map[k] >> 62;  // in memory, or swapped out
      if (used && !f(i)) return false;
    }
  }
  return true;
}

// The host's memory, or less if it limits ours.
size_t hostmemory() {
  struct sysinfo host = {};
  sysinfo(&host);
  size_t most = (host.totalram + host.totalswap) * host.mem_unit;
  std::ifstream groups("/proc/self/cgroup");
  for (std::string line; std::getline(groups, line);) {
    if (!line.starts_with("0::/")) continue;
    for (std::string group = line.substr(3); !group.empty(); group.resize(group.rfind('/'))) {
      size_t limit;
      if (std::ifstream("/sys/fs/cgroup" + group + "/memory.max") >> limit)
        most = std::min(most, limit);
    }
  }
  return most;
}

// What large buffers have together, beyond what any program may need.
std::atomic<size_t> promised = 0;
size_t large(size_t n) { return n - std::min<size_t>(n, 16 << 20); }

bool blank(const uint8_t* p, size_t n) { return p[0] == 0 && std::memcmp(p, p + 1, n - 1) == 0; }

// Zeroed pages for whoever needs as many again: for a small process, mapping and
// unmapping them takes the system longer than the process runs.
class Spares {
 public:
  // Null when there are none.
  uint8_t* take(size_t n) {
    std::lock_guard lock(mu_);
    auto it = std::ranges::find(spares_, n, &Spare::size);
    if (it == std::end(spares_)) return nullptr;
    it->size = 0;
    return it->at;
  }

  // Unmaps them when they are large or many are in use, or else those that have lain longest:
  // the host may limit address space too.
  void give(uint8_t* at, size_t n) {
    Spare spare = {at, n};
    if (large(n) == 0 && clear(at, n)) {
      std::lock_guard lock(mu_);
      auto free = std::ranges::find(spares_, size_t(0), &Spare::size);
      if (free == std::end(spares_)) free = &spares_[oldest_++ % std::size(spares_)];
      std::swap(*free, spare);
    }
    if (spare.size) munmap(spare.at, spare.size);
  }

 private:
  struct Spare {
    uint8_t* at;
    size_t size;  // 0: none
  };

  // Zeroes the pages in use; false when they are too many.
  static bool clear(uint8_t* at, size_t n) {
    uint8_t* dirty[32];
    size_t count = 0;
    bool few = eachused(at, n, [&](size_t i) {
      if (count == std::size(dirty)) return false;
      dirty[count++] = at + i;
      return true;
    });
    if (few)
      for (size_t i = 0; i < count; i++) std::memset(dirty[i], 0, Page);
    return few;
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

Buffer::Buffer(const Buffer& from) : Buffer(from.size_) { fill(from, 0, size_); }

Buffer::~Buffer() {
  promised -= large(size_);
  if (window_)
    hide(data_, pages(size_));
  else if (shared_)
    munmap(data_, room_);
  else if (room_)
    spares.give(data_, room_);
}

// Copies a part into zeros.
void Buffer::fill(const Buffer& from, size_t start, size_t size) {
  const uint8_t* source = from.data_ + start;
  auto copy = [&](size_t i) {
    size_t n = std::min(Page, size - i);
    if (!blank(source + i, n)) std::memcpy(data_ + start + i, source + i, n);
    return true;
  };
  if (!from.shared_)
    eachused(source, size, copy);
  else
    for (size_t i = 0; i < size; i += Page) copy(i);
}

void Buffer::resize(size_t n) {
  static const size_t most = hostmemory() / 4 * 3;  // the rest is for ourselves
  size_t want = pages(n), more = large(n) - large(size_);
  if (want == 0 && !window_) {
    *this = {};
    return;
  }
  if (n < size_) std::memset(data_ + n, 0, std::min(want, pages(size_)) - n);
  promised += more;
  bool refused = n > size_ && more && promised > most;
  if (uint8_t* spare = room_ || refused ? nullptr : spares.take(want)) {
    data_ = spare;
    room_ = want;
  } else if (refused || !fit(want)) {
    promised -= more;
    throw std::bad_alloc();
  }
  size_ = n;
}

// Makes place for as many pages, and gives back those behind them.
bool Buffer::fit(size_t want) {
  size_t have = pages(size_);
  if (window_) {
    uint8_t* end = data_ + want;
    if (want < have)  // sooner than hide()
      return !madvise(end, have - want, MADV_DONTNEED) && !mprotect(end, have - want, PROT_NONE);
    return want <= room_ && (want == have || open(data_ + have, want - have));
  }
  if (want <= room_ && want >= have) return true;
  size_t ample = want < have ? want : std::max(want, 2 * room_);
  if (!shared_) return map(ample) || map(want);
  if (want < have) return madvise(data_ + want, have - want, MADV_REMOVE) == 0;
  return share(ample) || share(want);
}

bool Buffer::map(size_t room) {
  void* p = room_ ? mremap(data_, room_, room, MREMAP_MAYMOVE)
                  : mmap(nullptr, room, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (p == MAP_FAILED) return false;
  data_ = static_cast<uint8_t*>(p);
  room_ = room;
  return true;
}

// Moves the bytes to pages that can be mapped again.
bool Buffer::share(size_t room) {
  static std::atomic<uint64_t> count = 0;
  void* p = mmap(nullptr, room, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (p == MAP_FAILED) return false;
  Buffer shared;
  shared.data_ = static_cast<uint8_t*>(p);
  shared.size_ = size_;
  shared.room_ = room;
  shared.shared_ = ++count;
  promised += large(size_);
  // Part by part: the host may not have room for all of it twice.
  constexpr size_t part = 4 << 20;
  for (size_t i = 0; i < size_; i += part) {
    size_t n = std::min(part, size_ - i);
    shared.fill(*this, i, n);
    madvise(data_ + i, pages(n), shared_ ? MADV_REMOVE : MADV_DONTNEED);
  }
  swap(shared);
  return true;
}

bool Buffer::settle(const Window& window, uint8_t* at, size_t room) {
  size_t all = pages(size_);
  if (shared_ || window_ || all > room) return false;
  if (mremap(data_, all, all, MREMAP_MAYMOVE | MREMAP_FIXED, at) == MAP_FAILED) return false;
  if (room_ > all) munmap(data_ + all, room_ - all);
  data_ = at;
  room_ = room;
  window_ = window;
  return true;
}

bool Buffer::show(uint8_t* at, size_t from) {
  constexpr int how = MREMAP_MAYMOVE | MREMAP_FIXED;
  size_t all = pages(size_);
  return (shared_ || share(all)) &&
         mremap(data_ + from, 0, all - from, how, at + from) != MAP_FAILED;
}

bool Buffer::open(uint8_t* at, size_t n) {
  constexpr int access = PROT_READ | PROT_WRITE, kind = MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED;
  if (mprotect(at, n, access) == 0) return true;
  if (mmap(at, n, access, kind, -1, 0) != MAP_FAILED) return true;  // it was not reserved
  hide(at, n);  // or the host may map something else there
  return false;
}

bool Buffer::hide(uint8_t* at, size_t n) {
  return n == 0 ||
         mmap(at, n, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) != MAP_FAILED;
}

}  // namespace arm
