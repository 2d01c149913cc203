// Samples on their way from one thread to another, without a lock: one thread pushes, one
// pops. Each side owns a counter that only grows; the other reads it to see how far it may go.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <utility>
#include <vector>

namespace game_runtime {

class VoiceRing {
 public:
  // Empties it, for so many samples. Nobody else may use it meanwhile.
  void Reset(size_t capacity) {
    samples_.assign(std::max<size_t>(capacity, 1), 0);
    read_.store(0, std::memory_order_relaxed);
    written_.store(0, std::memory_order_relaxed);
  }

  // The number of samples that had room.
  size_t Push(const float* in, size_t count) {
    const uint64_t written = written_.load(std::memory_order_relaxed);
    const uint64_t held = written - read_.load(std::memory_order_acquire);
    count = std::min<size_t>(count, samples_.size() - held);
    const auto [at, first] = Split(written, count);
    std::copy_n(in, first, at);
    std::copy_n(in + first, count - first, samples_.begin());
    written_.store(written + count, std::memory_order_release);
    return count;
  }

  // The number of samples taken; without a place for them they are dropped.
  size_t Pop(float* out, size_t count) {
    const uint64_t read = read_.load(std::memory_order_relaxed);
    count = std::min<size_t>(count, written_.load(std::memory_order_acquire) - read);
    if (out) {
      const auto [at, first] = Split(read, count);
      std::copy_n(at, first, out);
      std::copy_n(samples_.begin(), count - first, out + first);
    }
    read_.store(read + count, std::memory_order_release);
    return count;
  }

  size_t Size() const {  // the reader's counter first: it never overtakes the writer's
    const uint64_t read = read_.load(std::memory_order_acquire);
    return written_.load(std::memory_order_acquire) - read;
  }

 private:
  // Where the counter stands, and how many samples come before the end of the buffer.
  std::pair<std::vector<float>::iterator, size_t> Split(uint64_t counter, size_t count) {
    const size_t slot = counter % samples_.size();
    return {samples_.begin() + ptrdiff_t(slot), std::min(count, samples_.size() - slot)};
  }

  std::vector<float> samples_ = {0};
  std::atomic<uint64_t> read_ = 0, written_ = 0;
};

}  // namespace game_runtime
