#include "pkg/devices/activity.h"

#include <algorithm>
#include <utility>

namespace devices {

constexpr auto kLinger = std::chrono::seconds(3);

void Activity::Use(const mobile_devices::Use& use) {
  std::unique_lock lock(mu_);
  const Clock::time_point now = now_();
  Device& device = devices_[use.Device];
  bool first = false;
  if (use.Active) {
    device.active++;
    first = !std::exchange(device.seen, true);
  } else {
    device.active = std::max(device.active - 1, 0);
    device.until = now + kLinger;
  }
  const Changed changed = changed_;
  const Last last = use.Active ? nullptr : last_;
  lock.unlock();
  if (changed) changed(first ? std::string_view(use.Device) : std::string_view());
  if (last) last(use.Device, now);
}

Activity::Used Activity::InUse() const {
  Used used;
  std::lock_guard lock(mu_);
  const Clock::time_point now = now_();
  for (const auto& [name, device] : devices_) {
    if (!device.active && device.until <= now) continue;
    used.Devices.push_back(name);
    if (!device.active) used.Until = std::min(used.Until.value_or(device.until), device.until);
  }
  return used;
}

void Activity::SetChanged(Changed call) {
  std::lock_guard lock(mu_);
  changed_.swap(call);
}

void Activity::SetLast(Last call) {
  std::lock_guard lock(mu_);
  last_.swap(call);
}

}  // namespace devices
