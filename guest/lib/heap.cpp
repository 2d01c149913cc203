// Memory for new and delete: blocks of 16, 32, 64... bytes, each size with a list
// of free ones. What is asked from the kernel is never given back.
//
// Processes that share memory need a lock of their own around what allocates.

#include <algorithm>
#include <bit>
#include <new>

#include "guest/lib/sys.h"

extern "C" char _end[];

namespace {

// What stands before the caller's memory.
struct Block {
  int size;     // a power of two, as its exponent
  Block* next;  // while it is free
};

Block* unused[32];
char* top = _end;    // of what is given out
char* limit = _end;  // of what the kernel gave

}  // namespace

void* operator new(size_t n) {
  if (n >= 1u << 30) broken("no memory");
  int size = std::max(4, int(std::bit_width(n + sizeof(Block) - 1)));
  Block* block = unused[size];
  if (block) {
    unused[size] = block->next;
  } else {
    size_t bytes = size_t(1) << size;
    if (size_t(limit - top) < bytes) {
      limit = top + std::max<size_t>(bytes, 0x10000);
      if (brk(limit) < 0) broken("no memory");
    }
    block = reinterpret_cast<Block*>(top);
    top += bytes;
  }
  block->size = size;
  return block + 1;
}

void operator delete(void* p) noexcept {
  if (!p) return;
  Block* block = static_cast<Block*>(p) - 1;
  block->next = unused[block->size];
  unused[block->size] = block;
}
void operator delete(void* p, size_t) noexcept { operator delete(p); }

const std::nothrow_t std::nothrow;
void* operator new(size_t n, const std::nothrow_t&) noexcept { return operator new(n); }

// Objects of a program live until its end, and nothing comes after that.
extern "C" {
void* __dso_handle;
int __aeabi_atexit(void*, void (*)(void*), void*) { return 0; }
}
