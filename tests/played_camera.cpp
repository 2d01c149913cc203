// A camera for machines without one: loaded before SDL, this library answers in its place.
// The camera lies on its side, and gives a grey frame whenever it is asked.

#include <SDL3/SDL.h>

struct SDL_Camera {
  SDL_Surface* frame;
  bool taken;
};

const char* SDL_GetCurrentCameraDriver() { return "played"; }
SDL_CameraID* SDL_GetCameras(int* count) {
  auto* ids = static_cast<SDL_CameraID*>(SDL_calloc(2, sizeof(SDL_CameraID)));
  ids[0] = 3;
  *count = 1;
  return ids;
}
const char* SDL_GetCameraName(SDL_CameraID) { return "Played"; }
SDL_CameraPosition SDL_GetCameraPosition(SDL_CameraID) { return SDL_CAMERA_POSITION_BACK_FACING; }
SDL_CameraSpec** SDL_GetCameraSupportedFormats(SDL_CameraID, int* count) {
  static SDL_CameraSpec format{.width = 640, .height = 480};
  auto** formats = static_cast<SDL_CameraSpec**>(SDL_calloc(2, sizeof(void*)));
  formats[0] = &format;
  *count = 1;
  return formats;
}

SDL_Camera* SDL_OpenCamera(SDL_CameraID, const SDL_CameraSpec*) {
  SDL_Surface* frame = SDL_CreateSurface(640, 480, SDL_PIXELFORMAT_XRGB8888);
  SDL_FillSurfaceRect(frame, nullptr, 0x808080);
  SDL_SetFloatProperty(SDL_GetSurfaceProperties(frame), "SDL.surface.rotation", -90);
  return new SDL_Camera{frame, false};
}
void SDL_CloseCamera(SDL_Camera* camera) {
  SDL_DestroySurface(camera->frame);
  delete camera;
}
decltype(SDL_GetCameraPermissionState(nullptr)) SDL_GetCameraPermissionState(SDL_Camera*) {
  return decltype(SDL_GetCameraPermissionState(nullptr))(1);
}
// Every other time there is none, so that nobody takes frames for ever.
SDL_Surface* SDL_AcquireCameraFrame(SDL_Camera* camera, Uint64*) {
  camera->taken = !camera->taken;
  return camera->taken ? camera->frame : nullptr;
}
void SDL_ReleaseCameraFrame(SDL_Camera*, SDL_Surface*) {}
