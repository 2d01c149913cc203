// Which of the machine's devices are in use, and were a moment ago: a photo is over before
// anybody sees that the camera was on.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "libvfs_mobile_devices/tree.h"

namespace devices {

using Clock = std::chrono::steady_clock;

// Thread-safe.
class Activity {
 public:
  explicit Activity(std::function<Clock::time_point()> now = Clock::now) : now_(std::move(now)) {}

  void Use(const mobile_devices::Use& use);

  struct Used {
    std::vector<std::string> Devices;        // sorted
    std::optional<Clock::time_point> Until;  // when the next one will be gone by itself
  };
  Used InUse() const;

  // Called without a lock after each use that begins or ends, with the device's name when it
  // has never been used before. A call may still be under way when another one, or none,
  // takes its place.
  using Changed = std::function<void(std::string_view first)>;
  void SetChanged(Changed call);
  // The same for each use that ends, with the device's name and the time.
  using Last = std::function<void(std::string_view device, Clock::time_point now)>;
  void SetLast(Last call);

 private:
  struct Device {
    bool seen = false;
    int active = 0;           // uses now
    Clock::time_point until;  // it is shown so long after the last one
  };

  const std::function<Clock::time_point()> now_;
  mutable std::mutex mu_;  // guards the rest
  std::map<std::string, Device> devices_;
  Changed changed_;
  Last last_;
};

}  // namespace devices
