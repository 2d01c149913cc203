// What is held begins with a whole block of 64 KB. So a search that goes backward finds the
// rest of its block there, and one that goes forward drops a block when it has left it.

#include "zoruduzo/format/window.h"

#include <algorithm>

#include "zoruduzo/format/source.h"

namespace zoruduzo::format {

constexpr int64_t kBlock = 1 << 16;

Err Window::Open() {
  auto size = Size(*source_);
  if (!size) return size.err();
  size_ = *size;
  return {};
}

std::span<const uint8_t> Window::at(int64_t off, int64_t n) {
  if (off < 0 || off >= size_) return {};
  const int64_t end = off + std::min(n, size_ - off);
  if (off < start_ || end > start_ + std::ssize(held_)) load(off, end);
  return std::span(held_).subspan(std::min<size_t>(off - start_, held_.size()));
}

void Window::load(int64_t off, int64_t end) {
  const int64_t from = off / kBlock * kBlock, gone = from - start_;
  if (gone >= 0 && gone <= std::ssize(held_))
    held_.erase(held_.begin(), held_.begin() + gone);
  else
    held_.clear();
  start_ = from;

  const int64_t have = std::ssize(held_);
  err_ = source_->Seek(start_ + have, Whence::start).err;
  if (err_) return;
  held_.resize(std::min((end + kBlock - 1) / kBlock * kBlock, size_) - start_);
  auto [got, err] = ReadFull(*source_, std::span(held_).subspan(have));
  held_.resize(have + got);
  if (err && !is(err, EndOfFile) && !is(err, ErrUnexpectedEOF)) err_ = err;
}

}  // namespace zoruduzo::format
