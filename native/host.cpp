// From the program's start to the first frame, and back.
//
// The core is checked before anything of the machine is touched, so that one that does not
// fit ends with a line of text and no window. After that every step may fail, and the run
// then ends in order: whatever was made so far is given back. Sound, icon and input methods
// are extras; without them the run goes on.

#include "native/host.h"

#include <fmt/format.h>

#include <span>

#include "native/assets.h"
#include "native/calls/telephony.h"
#include "native/capabilities.h"
#include "native/closing.h"
#include "native/environment.h"
#include "native/headless.h"
#include "native/loop.h"
#include "native/render/framebuffer_store.h"
#include "native/render/render_commands.h"
#include "native/render/texture_store.h"
#include "native/requests/applier.h"
#include "native/requests/device_requests.h"
#include "native/sdl_failure.h"
#include "native/window_icon.h"
#include "native/x11_guard.h"

std::span<const uint8_t> game_window_icon_png();

namespace game_runtime {
namespace {

constexpr char kName[] = "Morvane";
constexpr char kAssets[] = "/usr/share/morvane/assets";  // of an installed program

bool StartSdl(Host& host) {
  if (!SDL_SetAppMetadata(kName, "26.1.0 (2)", "io.github.morvane.Morvane"))
    SdlFailed("SDL_SetAppMetadata");
  if (host.Both(SendsTextEditing)) SDL_SetHint(SDL_HINT_IME_IMPLEMENTED_UI, "composition");
  SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");  // or the screen would never lock
  SDL_InitFlags video = host.agreed.events_only ? 0 : SDL_INIT_VIDEO;
  if (!SDL_Init(SDL_INIT_EVENTS | video)) return SdlFailed("SDL_Init");

  std::string assets = ResolveAssetDirectory(kAssets);
  host.sound_manifest = ResolveAudioManifest(assets, std::string(kAssets) + "/audio-manifest.tsv");
  if (SDL_setenv_unsafe("GAME_ASSET_ROOT", assets.c_str(), true)) {
    fmt::print(stderr, "Could not set game asset root: {}\n", SDL_GetError());
    return false;
  }
  host.sound.Open();
  if (host.Both(SendsSteering) && !SDL_InitSubSystem(SDL_INIT_GAMEPAD))
    fmt::print(stderr, "Gamepads unavailable: {}\n", SDL_GetError());
  return true;
}

bool OpenWindow(Host& host) {
  SDL_WindowFlags flags = SDL_WINDOW_RESIZABLE | SDL_WINDOW_HIGH_PIXEL_DENSITY;
  // Such a core shows the window when it has given it a size.
  if (host.Core(GAME_CAPABILITY_WINDOW_CONTROL)) flags |= SDL_WINDOW_HIDDEN;
  host.window = SDL_CreateWindow(kName, int(host.viewport.w), int(host.viewport.h), flags);
  if (!host.window) return SdlFailed("SDL_CreateWindow");
  if (!SetWindowIcon(host.window, game_window_icon_png()) &&
      SDL_GetCurrentVideoDriver() != std::string_view("dummy"))
    fmt::print(stderr, "Window icon not set: {}\n", SDL_GetError());

  host.renderer = SDL_CreateRenderer(host.window, nullptr);
  if (!host.renderer) return SdlFailed("SDL_CreateRenderer");
  GuardAgainstOtherPrograms(host.window);
  if (!SDL_SetRenderDrawBlendMode(host.renderer, SDL_BLENDMODE_BLEND))
    return SdlFailed("SDL_SetRenderDrawBlendMode");
  // A core that runs already is told of its new viewport by the loop.
  return SetViewport(host, host.game ? host.viewport : WantedViewport(host));
}

// The core's pictures: it reads the files itself, or leaves them to us.
bool StartPictures(Host& host) {
  host.textures = std::make_unique<TextureStore>(host.renderer);
  host.commands =
      std::make_unique<CommandRenderer>(host.renderer, host.game, host.agreed.core, *host.textures);
  if (host.Core(GAME_CAPABILITY_ASSETS)) {
    host.textures->SetAssetLoader([game = host.game](uint32_t id) { return ReadAsset(game, id); });
    return true;
  }
  Err err = host.textures->LoadManifest(Environment("GAME_ASSET_ROOT"));
  if (err) fmt::print(stderr, "Asset setup failed: {}\n", err.text());
  return !err;
}

// Everything between the window and the first frame.
bool StartGame(Host& host) {
  bool headless = host.game;
  if (!headless && !CreateGame(host)) return false;
  if (host.applier) host.applier->SetWindow(host.window);
  if (host.Core(GAME_CAPABILITY_RAW_INPUT) && !SDL_StartTextInput(host.window))
    SdlFailed("SDL_StartTextInput");
  if (host.Core(GAME_CAPABILITY_FRAMEBUFFERS))
    host.framebuffers = std::make_unique<FramebufferStore>(host.renderer);
  if (!StartPictures(host)) return false;
  host.sound.Start(host.game, host.agreed.core, host.sound_manifest);

  if (headless) {
    if (host.pause.Paused()) host.sound.Suspend(true);
    if (host.Core(GAME_CAPABILITY_RAW_INPUT))
      WindowMetrics(host.window, host.batch.Add(GAME_RAW_WINDOW_RESIZED, SDL_GetTicksNS()));
  }
  return true;
}

void ShutDown(Host& host) {
  host.telephony->StopScript();
  if (host.game) host.Check(game_destroy(host.game), "game_destroy");
  host.sound.Close();
  host.applier.reset();
  host.framebuffers.reset();
  host.commands.reset();
  host.textures.reset();
  SDL_DestroyRenderer(host.renderer);
  SDL_DestroyWindow(host.window);
  SDL_Quit();
}

}  // namespace

int RunHost(int argc, char** argv) {
  if (!HeadlessLaunch::Shared().Enter()) {
    fmt::print(stderr, "A window scene connected: the running host attaches its window\n");
    return 0;
  }
  struct Leave {
    ~Leave() { HeadlessLaunch::Shared().Leave(); }
  } leave;
  if (!CheckAbi()) return 1;

  Host host(Negotiate());
  host.telephony->Start(host.agreed);
  *host.devices = DeviceRequests::Start(host.agreed);
  for (char* argument : std::span(argv, argc)) host.arguments.append(argument).push_back('\0');
  ConfigureCloseHandling(BridgeDecidesClose(host.agreed.core));
  if (!StartSdl(host)) {
    SDL_Quit();
    return 1;
  }
  SDL_SetAtomicInt(&gBackground, 0);
  if (!host.agreed.events_only || HeadlessWait(host)) {
    if (OpenWindow(host) && StartGame(host))
      Loop(host).Run();
    else
      host.Fail();
  }
  ShutDown(host);
  return host.failed ? 1 : host.status;
}

Host::Host(const Agreement& agreed)
    : agreed(agreed),
      telephony(std::make_unique<Telephony>()),
      devices(std::make_unique<DeviceRequests>()) {}

Host::~Host() = default;

bool Host::SendLifecycle(uint32_t kind, const char* what, VirtualSize size) {
  GameLifecycleV1 event{.struct_size = sizeof event,
                        .kind = kind,
                        .viewport_width = size.w,
                        .viewport_height = size.h};
  return Check(game_lifecycle(game, &event), what);
}

bool Host::DrainRequests() {
  if (!applier->Drain(game, batch))
    return Check(GAME_STATUS_INTERNAL_ERROR, "game_host_requests_v1");
  if (applier->QuitRequested()) status = applier->ExitStatus();
  return !applier->QuitRequested();
}

VirtualSize WantedViewport(const Host& host) {
  int w, h;
  bool fits = host.Both(FitsWindow) && SDL_GetWindowSize(host.window, &w, &h);
  return fits ? FitSize(w, h) : host.viewport;
}

bool SetViewport(Host& host, VirtualSize size) {
  if (!SDL_SetRenderLogicalPresentation(host.renderer, int(size.w), int(size.h),
                                        SDL_LOGICAL_PRESENTATION_LETTERBOX)) {
    SdlFailed("SDL_SetRenderLogicalPresentation");
    return host.Fail();
  }
  host.viewport = size;
  return true;
}

}  // namespace game_runtime
