// The host's devices as files of the kernel: joins what the host offers, the tree of device
// files, and #N.
#pragma once

#include <memory>
#include <string>

#include "api/runtime/devices/devices.h"
#include "pkg/devices/activity.h"
#include "pkg/kern/hooks.h"

namespace devices {

// Which devices guests may use.
struct Switches {
  bool Notifications = false, Location = false, Camera = false, Sensors = false;
  bool Microphone = false;  // not in the tree, but for who lets guests record
};
// All that the host has, but the microphone; it may be null.
Switches Available(const runtime::Devices* host);

// The tree, for kern::Setdevicefs. Its end puts out a torch that a guest has lit. The host may
// be null, for an empty tree; the activity too. `title` sends the notifications, and `user`
// owns the files.
std::shared_ptr<kern::Devicefs> New(std::shared_ptr<runtime::Devices> host, Switches switches,
                                    std::string title, std::string user,
                                    std::shared_ptr<Activity> activity,
                                    std::function<Clock::time_point()> now = Clock::now);

// The error of a device file for one of the host's.
base::Err deviceErr(const base::Err& err);

// Red, green, blue and alpha, which is left out.
base::Result<std::string> JPEG(const runtime::Picture& picture, int quality);

}  // namespace devices
