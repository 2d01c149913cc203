// Photos with the cameras that SDL knows.
//
// A camera is open only while it takes a photo: the user may have to allow it first, and it
// needs a moment to find its exposure. Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "native/input/raw_batch.h"
#include "native/requests/device_services.h"
#include "native/sdl_ptr.h"

namespace game_runtime {

class CameraService {
 public:
  static bool Start();  // SDL's cameras; false when it has no driver for them

  // A platform's services have the lights; there may be none. They must outlive this.
  explicit CameraService(DeviceServices* devices) : devices_(devices) {}

  // A line a camera: id, facing, kind, width, height, 0, with tabs between them.
  std::string List() const;

  // Begins a photo of at most this size; 0 by 0 is a good one. Poll or this adds the answer.
  void TakePhoto(uint32_t request_id, const std::string& camera, uint32_t width, uint32_t height,
                 uint32_t flags, RawInputBatch& batch);
  void Poll(RawInputBatch& batch);  // once a frame

 private:
  using OpenCamera = std::unique_ptr<SDL_Camera, SdlFree<SDL_CloseCamera>>;
  struct Capture {
    uint32_t request_id;
    OpenCamera camera;
    uint32_t width, height, flags;
    std::string facing;
    uint64_t deadline;
    uint64_t ready = 0;  // when its frames are good; 0 until the user has allowed it
    bool flash_decided = false, torch = false;
  };

  bool Advance(Capture& capture, uint64_t now, RawInputBatch& batch);
  bool Shoot(Capture& capture, SDL_Surface& frame, uint64_t now, RawInputBatch& batch);
  void Release(Capture& capture);

  DeviceServices* devices_;
  std::vector<Capture> captures_;
};

// "front", "back" or "external".
std::string CameraFacing(SDL_CameraID camera);
SDL_CameraID CameraNumber(const std::string& text);  // 0 when it is none

}  // namespace game_runtime
