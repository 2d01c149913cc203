// What a platform implements that has devices of its own: notifications, a location, sensors,
// a torch. A desktop has none.
//
// Operations with a request's number answer it through DeviceAnswers(), now or later. Unless
// implemented they answer that there is no such device. Called on the main thread.
#pragma once

#include <cstdint>
#include <string>

#include "native/requests/device_answers.h"

namespace game_runtime {

class DeviceServices {
 public:
  virtual ~DeviceServices() = default;

  virtual uint64_t DeviceCapabilities() = 0;  // which of the capabilities it has
  virtual void NotifyUser(uint32_t request_id, const std::string& title, const std::string& body,
                          const std::string& summary) = 0;
  virtual void RequestLocation(uint32_t request_id) = 0;

  // Cameras that measure distances, as lines of the camera list.
  virtual std::string DepthCameras() { return {}; }
  virtual void Depth(uint32_t request_id, const std::string&) {
    Unsupported(GAME_RAW_DEPTH, request_id);
  }

  virtual std::string Sensors() { return {}; }  // names between white space
  virtual void ReadSensor(uint32_t request_id, const std::string&) {
    Unsupported(GAME_RAW_SENSOR, request_id);
  }

  // A light is beside a camera that faces "front", "back" or "external".
  virtual void SetTorch(uint32_t request_id, const std::string&, bool) {
    Unsupported(GAME_RAW_TORCH, request_id);
  }
  virtual bool TorchForPhoto(const std::string&, bool) { return false; }  // false: there is none
  // Takes a photo with the platform's own flash. True when it will answer the request.
  virtual bool FlashPhoto(uint32_t, const std::string&, uint32_t, uint32_t, uint32_t) {
    return false;
  }
  virtual void CameraReleased() {}  // SDL has closed one

 private:
  static void Unsupported(uint32_t kind, uint32_t request_id) {
    DeviceAnswers().Post({kind, request_id, GAME_RAW_FLAG_UNSUPPORTED});
  }
};

}  // namespace game_runtime
