// The bytes of a file at any place.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "zoruduzo/format/format.h"

namespace zoruduzo::format {

// It keeps the bytes around the last place, so looking at one place after the other, in
// either direction, reads each byte about once. Several windows may share a source.
class Window {
 public:
  explicit Window(std::shared_ptr<ByteSource> source) : source_(std::move(source)) {}

  Err Open();  // learns the size
  int64_t size() const { return size_; }
  // The bytes from `off` on: n or more of them, or fewer where the file ends or fails. Valid
  // until the next call.
  std::span<const uint8_t> at(int64_t off, int64_t n);
  // Why the last reading found fewer bytes than the file has.
  const Err& err() const { return err_; }

 private:
  void load(int64_t off, int64_t end);

  std::shared_ptr<ByteSource> source_;
  int64_t size_ = 0;
  int64_t start_ = 0;  // of what is held
  std::vector<uint8_t> held_;
  Err err_;
};

}  // namespace zoruduzo::format
