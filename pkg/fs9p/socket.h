// A connection that carries bytes both ways: a socket of the host.
#pragma once

#include <cstdint>
#include <span>

#include "base/error.h"
#include "base/fd.h"

namespace fs9p {

// Connected, and closed at the end.
class Socket {
 public:
  explicit Socket(int fd) : fd_(fd) {}

  // Waits for at least one byte; 0 is the end of the stream.
  base::Result<size_t> read(std::span<uint8_t> buf);
  base::Err write(std::span<const uint8_t> bytes);  // all of them

 private:
  const base::Fd fd_;
};

}  // namespace fs9p
