// The cameras here are played: these functions stand before SDL's own.

#include "native/requests/camera.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "base/bytes.h"
#include "native/requests/device_requests.h"

struct SDL_Camera {
  int open = 0;
};

namespace game_runtime {
namespace {

struct FakeCamera {
  const char* name = "";
  SDL_CameraPosition position = SDL_CAMERA_POSITION_UNKNOWN;
  std::vector<SDL_CameraSpec> formats;
};
struct Fake {
  std::map<SDL_CameraID, FakeCamera> cameras;
  SDL_Camera camera;
  SDL_CameraSpec opened{};
  bool busy = false;
  int permission = 1;
  uint64_t now = 1;
  SDL_Surface* frame = nullptr;  // given once a poll
  int held = 0;
} fake;

SDL_CameraSpec Format(int w, int h) { return {.width = w, .height = h}; }

}  // namespace
}  // namespace game_runtime

using game_runtime::fake;

Uint64 SDL_GetTicksNS() { return fake.now; }
SDL_CameraID* SDL_GetCameras(int* count) {
  auto* ids = static_cast<SDL_CameraID*>(SDL_calloc(fake.cameras.size() + 1, sizeof(SDL_CameraID)));
  *count = 0;
  for (auto& [id, camera] : fake.cameras) ids[(*count)++] = id;
  return ids;
}
const char* SDL_GetCameraName(SDL_CameraID id) { return fake.cameras[id].name; }
SDL_CameraPosition SDL_GetCameraPosition(SDL_CameraID id) { return fake.cameras[id].position; }
SDL_CameraSpec** SDL_GetCameraSupportedFormats(SDL_CameraID id, int* count) {
  if (!fake.cameras.contains(id)) return nullptr;
  auto& formats = fake.cameras[id].formats;
  auto** list = static_cast<SDL_CameraSpec**>(SDL_calloc(formats.size() + 1, sizeof(void*)));
  *count = int(formats.size());
  for (size_t i = 0; i < formats.size(); ++i) list[i] = &formats[i];
  return list;
}
SDL_Camera* SDL_OpenCamera(SDL_CameraID, const SDL_CameraSpec* spec) {
  if (fake.busy) return nullptr;
  if (spec) fake.opened = *spec;
  ++fake.camera.open;
  return &fake.camera;
}
void SDL_CloseCamera(SDL_Camera* camera) { --camera->open; }
decltype(SDL_GetCameraPermissionState(nullptr)) SDL_GetCameraPermissionState(SDL_Camera*) {
  return decltype(SDL_GetCameraPermissionState(nullptr))(fake.permission);
}
SDL_Surface* SDL_AcquireCameraFrame(SDL_Camera*, Uint64*) {
  if (fake.held || !fake.frame) return nullptr;
  ++fake.held;
  return fake.frame;
}
void SDL_ReleaseCameraFrame(SDL_Camera*, SDL_Surface*) {}

namespace game_runtime {
namespace {

// Lights, and a flash of its own.
struct Lights : DeviceServices {
  uint64_t DeviceCapabilities() override { return GAME_CAPABILITY_TORCH; }
  void NotifyUser(uint32_t id, const std::string& title, const std::string& body,
                  const std::string& summary) override {
    DeviceAnswers().Post({GAME_RAW_NOTIFIED, id, 0, title + "|" + body + "|" + summary});
  }
  void RequestLocation(uint32_t) override {}
  bool TorchForPhoto(const std::string& facing, bool on) override {
    told += facing + (on ? "+ " : "- ");
    return true;
  }
  bool FlashPhoto(uint32_t, const std::string&, uint32_t, uint32_t, uint32_t) override {
    return flash;
  }
  void CameraReleased() override { told += "released "; }
  bool flash = false;
  std::string told;
};

class CameraTest : public testing::Test {
 protected:
  CameraTest() {
    fake = {};
    fake.cameras[7] = {
        "HD Ultra Tele",
        SDL_CAMERA_POSITION_FRONT_FACING,
        {Format(640, 480), Format(1920, 1080), Format(4032, 3024), Format(20000, 1)}};
    fake.cameras[8] = {"ToF", SDL_CAMERA_POSITION_BACK_FACING, {}};
    Frame(4, 2);
  }

  // A frame of one colour with a mark in each corner.
  void Frame(int w, int h, uint32_t colour = 0xff808080) {
    frame.reset(SDL_CreateSurface(w, h, SDL_PIXELFORMAT_ABGR8888));
    SDL_FillSurfaceRect(frame.get(), nullptr, colour);
    if (colour != 0xff808080) return;
    const int xs[] = {0, w - 1, 0, w - 1}, ys[] = {0, 0, h - 1, h - 1};
    for (int i = 0; i < 4; ++i) Pixel(xs[i], ys[i]) = uint32_t(i + 1);
  }
  uint32_t& Pixel(int x, int y) {
    return reinterpret_cast<uint32_t*>(static_cast<uint8_t*>(frame->pixels) + frame->pitch * y)[x];
  }

  // One frame of the host, so many milliseconds later: the answer, or a record of kind 0.
  GameRawInputV1 Poll(CameraService& service, int ms = 0) {
    batch.Clear();
    fake.now += uint64_t(ms) * SDL_NS_PER_MS;
    fake.frame = frame.get();
    fake.held = 0;
    service.Poll(batch);
    return Answer();
  }
  GameRawInputV1 Answer() const {
    return batch.records().empty() ? GameRawInputV1{} : batch.records()[0];
  }
  GameRawInputV1 Take(CameraService& service, const char* camera = "7", uint32_t w = 0,
                      uint32_t h = 0, uint32_t flags = 0) {
    batch.Clear();
    service.TakePhoto(42, camera, w, h, flags, batch);
    return Answer();
  }
  std::string Text() const { return {batch.payload().begin(), batch.payload().end()}; }
  std::string Corners(const GameRawInputV1& a) const {
    const auto* p = reinterpret_cast<const uint32_t*>(batch.payload().data());
    const size_t w = a.width, last = w * (a.height - 1);
    return fmt::format("{}x{} {}{}{}{}", w, a.height, p[0], p[w - 1], p[last], p[last + w - 1]);
  }

  Surface frame;
  RawInputBatch batch;
  CameraService service{nullptr};
};

TEST_F(CameraTest, ListsWhatThereIs) {
  EXPECT_EQ(service.List(),
            "7\tfront\tultrawide\t4032\t3024\t0\n"
            "8\tback\ttof\t0\t0\t0\n");
}

TEST_F(CameraTest, OpensTheFormatThatFits) {
  for (auto [wanted, width] : {std::pair(0u, 1920), {100u, 640}, {5000u, 4032}}) {
    Take(service, "7", wanted, wanted);
    EXPECT_EQ(fake.opened.width, width) << wanted;
  }
}

TEST_F(CameraTest, KnowsOnlyItsCameras) {
  for (const char* name : {"", "0", "7x", " 7", "-7", "9", "99999999999"}) {
    EXPECT_EQ(Take(service, name).flags, GAME_RAW_FLAG_FAILED) << name;
    EXPECT_EQ(Text(), "no such camera");
  }
  fake.busy = true;
  EXPECT_EQ(Take(service).flags, GAME_RAW_FLAG_BUSY);
}

TEST_F(CameraTest, TakesAPhotoWhenTheCameraHasSettled) {
  fake.permission = 0;
  EXPECT_EQ(Take(service).kind, 0);
  EXPECT_EQ(Poll(service, 5000).kind, 0) << "nobody has allowed it";
  fake.permission = 1;
  EXPECT_EQ(Poll(service).kind, 0);
  EXPECT_EQ(Poll(service, 699).kind, 0);
  GameRawInputV1 photo = Poll(service, 1);
  EXPECT_EQ(photo.kind, GAME_RAW_PHOTO);
  EXPECT_EQ(photo.request_id, 42);
  EXPECT_EQ(Corners(photo), "4x2 1234");
  EXPECT_EQ(fake.camera.open, 0);
  EXPECT_EQ(Poll(service, 1).kind, 0);
}

TEST_F(CameraTest, GivesUp) {
  Take(service);
  fake.permission = -1;
  EXPECT_EQ(Poll(service).flags, GAME_RAW_FLAG_DENIED);
  fake.permission = 0;
  Take(service);
  EXPECT_EQ(Poll(service, 120000).kind, 0);
  EXPECT_EQ(Poll(service, 1).flags, GAME_RAW_FLAG_FAILED);
  EXPECT_EQ(Text(), "timed out");
  EXPECT_EQ(fake.camera.open, 0);
  {
    CameraService ended(nullptr);
    Take(ended);
  }
  EXPECT_EQ(fake.camera.open, 0);
}

TEST_F(CameraTest, TurnsAndShrinksPhotos) {
  struct Case {
    float rotation;
    uint32_t w, h;
    const char* corners;
  };
  for (const Case& c : {Case{0, 0, 0, "640x480 1234"}, Case{90, 0, 0, "480x640 3142"},
                        Case{180, 0, 0, "640x480 4321"}, Case{-90, 0, 0, "480x640 2413"},
                        Case{45, 0, 0, "640x480 1234"}, Case{0, 1000, 1000, "640x480 1234"}}) {
    Frame(640, 480);
    SDL_SetFloatProperty(SDL_GetSurfaceProperties(frame.get()), "SDL.surface.rotation", c.rotation);
    Take(service, "7", c.w, c.h);
    Poll(service);
    EXPECT_EQ(Corners(Poll(service, 700)), c.corners) << c.rotation;
  }
  Take(service, "7", 100, 100);
  Poll(service);
  GameRawInputV1 small = Poll(service, 700);
  EXPECT_EQ(small.width * 1000 + small.height, 100075);
  EXPECT_EQ(small.payload_bytes, 30000);
}

TEST_F(CameraTest, LightsWhatIsDark) {
  Lights lights;
  CameraService lit(&lights);
  auto shoot = [&](uint32_t flags) {
    lights.told.clear();
    Take(lit, "7", 0, 0, flags);
    Poll(lit);
    int ms = 700;
    while (ms < 5000 && !Poll(lit, ms == 700 ? 700 : 100).kind) ms += 100;
    return fmt::format("{}{}", lights.told, ms);
  };
  EXPECT_EQ(shoot(GAME_PHOTO_FLASH_AUTO), "released 700");
  EXPECT_EQ(shoot(GAME_PHOTO_TORCH), "front+ front- released 1300");
  Frame(64, 48, 0xff282828);
  EXPECT_EQ(shoot(GAME_PHOTO_FLASH_AUTO), "front+ front- released 1300");
  EXPECT_EQ(shoot(0), "released 700");
  lights.flash = true;
  EXPECT_EQ(Take(lit, "7", 0, 0, GAME_PHOTO_FLASH).kind, 0);
  EXPECT_EQ(fake.camera.open, 0) << "the platform takes it";
}

TEST_F(CameraTest, ThePlatformAnswersWhenItLikes) {
  DeviceRequests devices(std::make_unique<Lights>(), nullptr);
  const std::string texts("a\0b\0c\0", 6);
  auto ask = [&](uint32_t kind, std::string_view payload) {
    batch.Clear();
    devices.Handle({.kind = kind, .request_id = 5}, base::bytesof(payload), batch);
    EXPECT_EQ(Answer().kind, 0);
    std::thread([] { DeviceAnswers().Post({GAME_RAW_LOCATION, 6, 0, "1 2 3 4"}); }).join();
    devices.Collect(batch);
    return Answer();
  };
  EXPECT_EQ(ask(GAME_REQUEST_POST_NOTIFICATION, texts).request_id, 5);
  EXPECT_EQ(Text(), "a|b|c1 2 3 4");
  EXPECT_EQ(ask(GAME_REQUEST_SET_TORCH, "7").flags, GAME_RAW_FLAG_UNSUPPORTED);
}

}  // namespace
}  // namespace game_runtime
