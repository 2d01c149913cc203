// Cameras give frames as they like: in their own format, lying on their side, the first ones
// dark. A photo is the first frame after a pause, turned upright and made no larger than
// wanted.

#include "native/requests/camera.h"

#include <fmt/format.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/words.h"
#include "native/render/pixels.h"

namespace game_runtime {
namespace {

constexpr uint64_t kGoodPhoto = 5'000'000;  // pixels, when no size is wanted
constexpr int kMaxSide = 16384;
constexpr uint64_t kDeadline = 120 * SDL_NS_PER_SECOND;
constexpr uint64_t kSettle = 700 * SDL_NS_PER_MS, kLight = 600 * SDL_NS_PER_MS;
constexpr int kDark = 49;  // the mean brightness that wants a flash, of 255

void Fail(uint32_t id, uint32_t flags, std::string_view message, RawInputBatch& batch) {
  GameRawInputV1& answer = AddAnswer(batch, GAME_RAW_PHOTO, id, flags);
  const std::string text = base::cleanutf8(message);
  batch.AttachPayload(answer, base::bytesof(text));
}

std::string Kind(const char* name) {
  static constexpr std::pair<std::string_view, const char*> kKinds[] = {{"ultra", "ultrawide"},
                                                                        {"tele", "telephoto"},
                                                                        {"lidar", "lidar"},
                                                                        {"tof", "tof"},
                                                                        {"time of flight", "tof"}};
  std::string lower = name ? name : "";
  for (char& c : lower) c = char(SDL_tolower(uint8_t(c)));
  for (auto [part, kind] : kKinds)
    if (lower.find(part) != lower.npos) return kind;
  return "wide";
}

// The largest format of at most so many pixels, or else the smallest of all. A camera that
// lists no formats has no size. False when it cannot be used.
bool Largest(SDL_CameraID camera, uint64_t max_pixels, SDL_CameraSpec& spec) {
  int count = 0;
  const Allocated<SDL_CameraSpec*> formats(SDL_GetCameraSupportedFormats(camera, &count));
  if (!formats) return false;
  const SDL_CameraSpec *best = nullptr, *smallest = nullptr;
  auto area = [](const SDL_CameraSpec* f) { return uint64_t(f->width) * uint64_t(f->height); };
  for (int i = 0; i < count; ++i) {
    const SDL_CameraSpec* f = formats.get()[i];
    if (std::min(f->width, f->height) <= 0 || std::max(f->width, f->height) > kMaxSide) continue;
    if (!smallest || area(f) < area(smallest)) smallest = f;
    if (area(f) <= max_pixels && (!best || area(f) > area(best))) best = f;
  }
  if (!best) best = smallest;
  if (best) spec = *best;
  return best || !count;
}

Surface ToRGBA(SDL_Surface& frame) {
  return Surface(SDL_ConvertSurface(&frame, SDL_PIXELFORMAT_ABGR8888));
}

// Of a grid of pixels; white when nobody knows.
int MeanLuma(SDL_Surface& frame) {
  const Surface rgba = ToRGBA(frame);
  if (!rgba) return 255;
  const int dx = std::max(rgba->w / 32, 1), dy = std::max(rgba->h / 32, 1);
  int64_t sum = 0, samples = 0;
  for (int y = 0; y < rgba->h; y += dy) {
    for (int x = 0; x < rgba->w; x += dx, ++samples) {
      const auto* p =
          static_cast<const uint8_t*>(rgba->pixels) + ptrdiff_t(rgba->pitch) * y + x * 4;
      sum += (p[0] * 299 + p[1] * 587 + p[2] * 114) / 1000;
    }
  }
  return samples ? int(sum / samples) : 255;
}

// The frame as it is meant to be seen.
Surface Upright(SDL_Surface& frame) {
  Surface from = ToRGBA(frame);
  const float turned =
      SDL_GetFloatProperty(SDL_GetSurfaceProperties(&frame), "SDL.surface.rotation", 0);
  const int degrees = base::floormod(base::saturate<int>(turned), 360);
  if (!from || (degrees != 90 && degrees != 180 && degrees != 270)) return from;

  const int w = from->w, h = from->h;
  const bool lying = degrees != 180;
  Surface to(SDL_CreateSurface(lying ? h : w, lying ? w : h, SDL_PIXELFORMAT_ABGR8888));
  if (!to) return to;
  // Where the first pixel goes, and how far its neighbours are from there.
  const ptrdiff_t row = to->pitch / 4;
  auto* out = static_cast<uint32_t*>(to->pixels);
  ptrdiff_t right, down;
  if (degrees == 90) {
    out += h - 1;
    right = row;
    down = -1;
  } else if (degrees == 180) {
    out += (h - 1) * row + w - 1;
    right = -1;
    down = -row;
  } else {
    out += (w - 1) * row;
    right = -row;
    down = 1;
  }
  for (int y = 0; y < h; ++y) {
    const auto* in = reinterpret_cast<const uint32_t*>(static_cast<const uint8_t*>(from->pixels) +
                                                       ptrdiff_t(from->pitch) * y);
    for (int x = 0; x < w; ++x) out[x * right + y * down] = in[x];
  }
  return to;
}

// No larger than wanted, in the same proportions.
Surface Fit(Surface photo, uint32_t width, uint32_t height) {
  if (!photo || !width || !height) return photo;
  const double scale = std::min(double(width) / photo->w, double(height) / photo->h);
  if (scale >= 1) return photo;
  return Surface(SDL_ScaleSurface(photo.get(), std::max(1, int(photo->w * scale)),
                                  std::max(1, int(photo->h * scale)), SDL_SCALEMODE_LINEAR));
}

}  // namespace

std::string CameraFacing(SDL_CameraID camera) {
  const SDL_CameraPosition position = SDL_GetCameraPosition(camera);
  return position == SDL_CAMERA_POSITION_FRONT_FACING  ? "front"
         : position == SDL_CAMERA_POSITION_BACK_FACING ? "back"
                                                       : "external";
}

SDL_CameraID CameraNumber(const std::string& text) {
  return base::number<SDL_CameraID>(text).value_or(0);
}

bool CameraService::Start() {
  if (!SDL_InitSubSystem(SDL_INIT_CAMERA)) return false;
  const char* driver = SDL_GetCurrentCameraDriver();
  if (driver && driver != std::string_view("dummy")) return true;
  SDL_QuitSubSystem(SDL_INIT_CAMERA);
  return false;
}

std::string CameraService::List() const {
  int count = 0;
  const Allocated<SDL_CameraID> cameras(SDL_GetCameras(&count));
  std::string lines;
  for (int i = 0; cameras && i < count; ++i) {
    const SDL_CameraID id = cameras.get()[i];
    SDL_CameraSpec spec{};
    Largest(id, UINT64_MAX, spec);
    lines += fmt::format("{}\t{}\t{}\t{}\t{}\t0\n", id, CameraFacing(id),
                         Kind(SDL_GetCameraName(id)), spec.width, spec.height);
  }
  return lines;
}

void CameraService::TakePhoto(uint32_t request_id, const std::string& text, uint32_t width,
                              uint32_t height, uint32_t flags, RawInputBatch& batch) {
  const SDL_CameraID id = CameraNumber(text);
  const uint64_t wanted = width && height ? uint64_t(width) * height : kGoodPhoto;
  SDL_CameraSpec spec{};
  if (!id || !Largest(id, wanted, spec))
    return Fail(request_id, GAME_RAW_FLAG_FAILED, "no such camera", batch);

  const std::string facing = CameraFacing(id);
  if (flags & GAME_PHOTO_TORCH) flags |= GAME_PHOTO_FLASH;
  if (flags & (GAME_PHOTO_FLASH | GAME_PHOTO_FLASH_AUTO) && devices_ &&
      devices_->FlashPhoto(request_id, facing, width, height, flags))
    return;

  OpenCamera camera(SDL_OpenCamera(id, &spec));
  if (!camera) camera.reset(SDL_OpenCamera(id, nullptr));  // in the format it likes
  if (!camera) return Fail(request_id, GAME_RAW_FLAG_BUSY, {}, batch);
  captures_.push_back({.request_id = request_id,
                       .camera = std::move(camera),
                       .width = width,
                       .height = height,
                       .flags = flags,
                       .facing = facing,
                       .deadline = SDL_GetTicksNS() + kDeadline});
}

void CameraService::Poll(RawInputBatch& batch) {
  const uint64_t now = SDL_GetTicksNS();
  std::erase_if(captures_, [&](Capture& capture) {
    const bool ended = Advance(capture, now, batch);
    if (ended) Release(capture);
    return ended;
  });
}

// True when the photo has been answered.
bool CameraService::Advance(Capture& capture, uint64_t now, RawInputBatch& batch) {
  SDL_Camera* camera = capture.camera.get();
  const int permission = int(SDL_GetCameraPermissionState(camera));
  if (permission < 0 || now > capture.deadline) {
    const bool denied = permission < 0;
    Fail(capture.request_id, denied ? GAME_RAW_FLAG_DENIED : GAME_RAW_FLAG_FAILED,
         denied ? "" : "timed out", batch);
    return true;
  }
  if (!permission) return false;
  if (!capture.ready) capture.ready = now + kSettle;

  // Frames that come too early are let go, so that the next one is new.
  bool answered = false;
  while (SDL_Surface* frame = answered ? nullptr : SDL_AcquireCameraFrame(camera, nullptr)) {
    answered = now >= capture.ready && Shoot(capture, *frame, now, batch);
    SDL_ReleaseCameraFrame(camera, frame);
  }
  return answered;
}

// False when it is too dark, and the light needs a moment.
bool CameraService::Shoot(Capture& capture, SDL_Surface& frame, uint64_t now,
                          RawInputBatch& batch) {
  if (devices_ && !std::exchange(capture.flash_decided, true)) {
    const bool needed = capture.flags & GAME_PHOTO_FLASH ||
                        (capture.flags & GAME_PHOTO_FLASH_AUTO && MeanLuma(frame) <= kDark);
    capture.torch = needed && devices_->TorchForPhoto(capture.facing, true);
    if (capture.torch) {
      capture.ready = now + kLight;
      return false;
    }
  }

  const Surface photo = Fit(Upright(frame), capture.width, capture.height);
  if (!photo || uint64_t(photo->w) * uint64_t(photo->h) * 4 > GAME_TRANSFER_MAX_PAYLOAD_BYTES) {
    Fail(capture.request_id, GAME_RAW_FLAG_FAILED, photo ? "photo too large" : SDL_GetError(),
         batch);
    return true;
  }
  GameRawInputV1& answer = AddAnswer(batch, GAME_RAW_PHOTO, capture.request_id);
  answer.width = uint32_t(photo->w);
  answer.height = uint32_t(photo->h);
  batch.AttachPayload(answer, PackedPixels(*photo));
  return true;
}

void CameraService::Release(Capture& capture) {
  if (capture.torch) devices_->TorchForPhoto(capture.facing, false);
  capture.camera.reset();
  if (devices_) devices_->CameraReleased();
}

}  // namespace game_runtime
