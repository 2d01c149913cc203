// The core's questions to the machine's devices: SDL takes the photos, and the platform has
// the rest, where it has any. Main thread only.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "native/abi_check.h"
#include "native/requests/camera.h"
#include "native/requests/device_services.h"

namespace game_runtime {

class DeviceRequests {
 public:
  DeviceRequests() = default;  // without any device
  DeviceRequests(std::unique_ptr<DeviceServices> services, std::unique_ptr<CameraService> cameras)
      : services_(std::move(services)), cameras_(std::move(cameras)) {}

  // With what there is and the core can use, which is added to what the host offers.
  static DeviceRequests Start(Agreement& agreed);

  // A request of the kinds from GAME_REQUEST_POST_NOTIFICATION on. Each is answered by one
  // record, at once or by a later Collect.
  void Handle(const GameHostRequestV1& request, std::span<const uint8_t> payload,
              RawInputBatch& batch);
  void Collect(RawInputBatch& batch);  // once a frame

 private:
  void Notify(uint32_t id, std::span<const uint8_t> payload, RawInputBatch& batch);

  std::unique_ptr<DeviceServices> services_;
  std::unique_ptr<CameraService> cameras_;  // after the services, which it uses
};

}  // namespace game_runtime
