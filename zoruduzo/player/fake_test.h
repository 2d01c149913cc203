// Devices for tests.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "zoruduzo/player/device.h"

namespace zoruduzo::player {

using namespace std::chrono_literals;

// Plays a hundred times as fast as a real device and remembers what it has played.
class FakeDevice : public Device {
 public:
  FakeDevice(int64_t rate, int64_t channels) : rate_(rate), channels_(channels) {}
  int64_t Rate() const override { return rate_; }
  int64_t Channels() const override { return channels_; }

  Written Write(std::span<const float> samples) override {
    std::unique_lock lock(mu_);
    cond_.wait(lock, [&] { return closed_ || queue_.size() < size_t(rate_ / 10 * channels_); });
    if (closed_) return {0, Err("closed")};
    if (broken) return {0, Err("broken")};
    queue_.insert(queue_.end(), samples.begin(), samples.end());
    cond_.notify_all();
    return {std::ssize(samples) / channels_};
  }
  int64_t Buffered() override {
    std::lock_guard lock(mu_);
    return std::ssize(queue_) / channels_;
  }
  Err Pause() override { return set(paused_, true); }
  Err Resume() override { return set(paused_, false); }
  Err Flush() override {
    std::lock_guard lock(mu_);
    queue_.clear();
    cond_.notify_all();
    return {};
  }
  Err Drain() override {
    std::unique_lock lock(mu_);
    cond_.wait(lock, [&] { return closed_ || paused_ || queue_.empty(); });
    return queue_.empty() ? Err() : paused_ ? Err("paused", ErrPaused) : Err("closed");
  }
  Err Close() override { return set(closed_, true); }

  std::vector<float> played() {
    std::lock_guard lock(mu_);
    return played_;
  }
  bool closed() {
    std::lock_guard lock(mu_);
    return closed_;
  }
  std::atomic<bool> broken = false;
  std::atomic<bool> frozen = false;  // takes no sound

 private:
  Err set(bool& state, bool to) {
    std::lock_guard lock(mu_);
    state = to;
    cond_.notify_all();
    return {};
  }
  void play(std::stop_token stop) {
    while (!stop.stop_requested()) {
      std::this_thread::sleep_for(100us);
      std::lock_guard lock(mu_);
      if (paused_ || frozen) continue;
      const auto end =
          queue_.begin() + std::min<int64_t>(std::ssize(queue_), rate_ / 100 * channels_);
      played_.insert(played_.end(), queue_.begin(), end);
      queue_.erase(queue_.begin(), end);
      cond_.notify_all();
    }
  }

  const int64_t rate_, channels_;
  std::mutex mu_;
  std::condition_variable cond_;
  std::vector<float> queue_, played_;
  bool paused_ = false, closed_ = false;
  std::jthread task_{[this](std::stop_token stop) { play(stop); }};
};

struct FakeOutput : Output {
  Result<std::shared_ptr<Device>> Open(int64_t, int64_t channels) override {
    if (broken) return Err("no device");
    devices.push_back(std::make_shared<FakeDevice>(rate, std::min(channels, most)));
    devices.back()->frozen = frozen;
    return std::shared_ptr<Device>(devices.back());
  }
  std::vector<std::shared_ptr<FakeDevice>> devices;
  int64_t rate = 48000, most = 2;
  bool broken = false;
  bool frozen = false;  // as its devices are at first
};

}  // namespace zoruduzo::player
