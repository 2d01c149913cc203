// Tells the user which devices guests use: as long as they do, and, at the first time for
// each, who it was.
//
// A task of its own sleeps until the devices change or something has been shown long enough.

#include <condition_variable>
#include <optional>

#include "base/task.h"
#include "pkg/devices/activity.h"
#include "pkg/screen/kscreen.h"

namespace screen {

namespace {

using devices::Clock;

constexpr auto kNotice = std::chrono::seconds(4);

// The name for a device that people know.
std::string_view word(std::string_view device) {
  if (device == "sensor") return "sensors";
  if (device == "notification") return "notifications";
  return device;
}

std::string badgetext(const std::vector<std::string>& used) {
  std::string text;
  for (const std::string& device : used) text.append(text.empty() ? "" : ", ").append(word(device));
  return text.empty() ? text : text + " in use";
}

std::string noticetext(const std::string& server, std::string_view device) {
  return fmt::format("{} used {}{}", server.empty() ? "The server" : server,
                     device == "notification" ? "" : "your ", word(device));
}

// What the watching task is woken for.
struct Wake {
  std::mutex mu;
  std::condition_variable cond;
  bool changed = true;
  std::string first;  // the device that was last used for the first time, until it is shown
  bool done = false;
};

void watchdevices(Display& display, const devices::Activity& activity, const std::string& server,
                  Wake& wake) {
  std::string notice;
  std::optional<Clock::time_point> until;  // the notice is shown
  std::unique_lock lock(wake.mu);
  while (!wake.done) {
    wake.changed = false;
    const std::string first = std::exchange(wake.first, {});
    lock.unlock();

    const Clock::time_point now = Clock::now();
    if (!first.empty()) {
      notice = noticetext(server, first);
      until = now + kNotice;
    } else if (until && *until <= now) {
      notice.clear();
      until.reset();
    }
    const auto [used, lapse] = activity.InUse();
    display.setdeviceindicators(badgetext(used), notice);

    std::optional<Clock::time_point> next = lapse;
    if (until && (!next || *until < *next)) next = until;
    lock.lock();
    const auto woken = [&] { return wake.changed || wake.done; };
    if (next)
      wake.cond.wait_until(lock, *next, woken);
    else
      wake.cond.wait(lock, woken);
  }
  lock.unlock();
  display.setdeviceindicators("", "");
}

}  // namespace

std::function<void()> Display::WatchDevices(std::shared_ptr<devices::Activity> activity,
                                            std::string server) {
  auto wake = std::make_shared<Wake>();
  activity->SetChanged([wake](std::string_view first) {
    std::lock_guard lock(wake->mu);
    wake->changed = true;
    if (!first.empty()) wake->first = first;
    wake->cond.notify_one();
  });
  auto task = std::make_shared<std::thread>(
      base::spawn("devices", [this, activity, server = std::move(server), wake] {
        watchdevices(*this, *activity, server, *wake);
      }));
  return [activity, wake, task] {
    activity->SetChanged(nullptr);
    {
      std::lock_guard lock(wake->mu);
      wake->done = true;
      wake->cond.notify_one();
    }
    task->join();
  };
}

}  // namespace screen
