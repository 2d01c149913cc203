// A connection that carries bytes both ways.
#pragma once

#include <cstdint>
#include <span>

#include "base/error.h"
#include "base/fd.h"

namespace fs9p {

class Stream {
 public:
  virtual ~Stream() = default;

  // Waits for at least one byte; 0 is the end of the stream.
  virtual base::Result<size_t> read(std::span<uint8_t> buf) = 0;
  virtual base::Err write(std::span<const uint8_t> bytes) = 0;  // all of them
};

// A connected socket of the host, closed at the end.
class Socket : public Stream {
 public:
  explicit Socket(int fd) : fd_(fd) {}

  base::Result<size_t> read(std::span<uint8_t> buf) override;
  base::Err write(std::span<const uint8_t> bytes) override;

 private:
  const base::Fd fd_;
};

}  // namespace fs9p
