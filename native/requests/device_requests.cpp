#include "native/requests/device_requests.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "native/platform.h"

namespace game_runtime {
namespace {

void AnswerText(RawInputBatch& batch, uint32_t kind, uint32_t id, std::string_view text,
                uint32_t flags = 0) {
  GameRawInputV1& answer = AddAnswer(batch, kind, id, flags);
  batch.AttachPayload(answer, base::bytesof(text));
}

// The core names a camera, or the side of the machine.
std::string TorchFacing(const std::string& camera) {
  if (camera.empty()) return "back";
  const SDL_CameraID id = CameraNumber(camera);
  return id ? CameraFacing(id) : camera;
}

}  // namespace

DeviceRequests DeviceRequests::Start(Agreement& agreed) {
  std::unique_ptr<DeviceServices> services = MakeDeviceServices();
  std::unique_ptr<CameraService> cameras;
  uint64_t offer = services ? services->DeviceCapabilities() : 0;
  if (agreed.core & GAME_CAPABILITY_CAMERA && CameraService::Start()) {
    cameras = std::make_unique<CameraService>(services.get());
    offer |= GAME_CAPABILITY_CAMERA;
  }
  agreed.host |= HostCapabilitiesFor(offer, agreed.version);
  return {std::move(services), std::move(cameras)};
}

void DeviceRequests::Handle(const GameHostRequestV1& request, std::span<const uint8_t> payload,
                            RawInputBatch& batch) {
  const uint32_t id = request.request_id;
  const std::string text(payload.begin(), payload.end());  // a camera's or a sensor's name
  switch (request.kind) {
    case GAME_REQUEST_POST_NOTIFICATION:
      return Notify(id, payload, batch);
    case GAME_REQUEST_LIST_CAMERAS:
      return AnswerText(
          batch, GAME_RAW_CAMERAS, id,
          (cameras_ ? cameras_->List() : "") + (services_ ? services_->DepthCameras() : ""));
    case GAME_REQUEST_TAKE_PHOTO:
      if (!cameras_) break;
      return cameras_->TakePhoto(id, text, request.width, request.height, uint32_t(request.value),
                                 batch);
    case GAME_REQUEST_LIST_SENSORS:
      return AnswerText(batch, GAME_RAW_SENSORS, id, services_ ? services_->Sensors() : "");
    case GAME_REQUEST_GET_LOCATION:
      if (!services_) break;
      return services_->RequestLocation(id);
    case GAME_REQUEST_GET_DEPTH:
      if (!services_) break;
      return services_->Depth(id, text);
    case GAME_REQUEST_READ_SENSOR:
      if (!services_) break;
      return services_->ReadSensor(id, text);
    case GAME_REQUEST_SET_TORCH:
      if (!services_) break;
      return services_->SetTorch(id, TorchFacing(text), request.value);
  }
  // The answers have the order of the questions.
  AddAnswer(batch, GAME_RAW_NOTIFIED + (request.kind - GAME_REQUEST_POST_NOTIFICATION), id,
            GAME_RAW_FLAG_UNSUPPORTED);
}

// Title, body and summary, each with its NUL.
void DeviceRequests::Notify(uint32_t id, std::span<const uint8_t> payload, RawInputBatch& batch) {
  if (std::ranges::count(payload, 0) != 3 || payload.back() != 0)
    return AnswerText(batch, GAME_RAW_NOTIFIED, id, "malformed notification", GAME_RAW_FLAG_FAILED);
  if (!services_) {
    AddAnswer(batch, GAME_RAW_NOTIFIED, id, GAME_RAW_FLAG_UNSUPPORTED);
    return;
  }
  const char* title = reinterpret_cast<const char*>(payload.data());
  const char* body = title + std::strlen(title) + 1;
  services_->NotifyUser(id, title, body, body + std::strlen(body) + 1);
}

void DeviceRequests::Collect(RawInputBatch& batch) {
  if (cameras_) cameras_->Poll(batch);
  DeviceAnswers().Collect(batch);
}

}  // namespace game_runtime
