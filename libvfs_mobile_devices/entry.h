// One file of the device tree.
#pragma once

#include "libvfs_mobile_devices/tree.h"

namespace mobile_devices {

struct Entry {
  enum Kind { Root, Notification, Location, CameraList, CameraControl, Photo, Depth, Sensor };

  std::string name;
  Kind kind;
  FileMode mode;
  Camera camera = {};  // of a photo or depth file
};

// An error that names the device, and still is the failure.
Err deverr(std::string_view device, const Err& failure);

}  // namespace mobile_devices
