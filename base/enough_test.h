// For tests that do something very often, to meet a race.
#pragma once

#include <chrono>

namespace base {

// Whether they have done it for so long that a busy machine may leave it at that.
class Enough {
 public:
  explicit operator bool() const { return std::chrono::steady_clock::now() > end_; }

 private:
  const std::chrono::steady_clock::time_point end_ =
      std::chrono::steady_clock::now() + std::chrono::seconds(3);
};

}  // namespace base
