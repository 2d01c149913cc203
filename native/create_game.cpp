// The core is made with a picture of its surroundings: the window in its own units and in
// pixels, the room on the display, and what the host can do. A window that is still to come
// is described as well as anybody knows it.

#include <algorithm>
#include <cmath>

#include "native/calls/telephony.h"
#include "native/capabilities.h"
#include "native/environment.h"
#include "native/host.h"
#include "native/platform.h"
#include "native/requests/applier.h"

namespace game_runtime {
namespace {

constexpr std::chrono::milliseconds kScriptedDialogDelay{200};

void DescribeWindow(SDL_Window* window, GameConfigV2& config) {
  int w = 0, h = 0;
  SDL_GetWindowSize(window, &w, &h);
  config.window_width = uint32_t(w);
  config.window_height = uint32_t(h);
  SDL_GetWindowSizeInPixels(window, &w, &h);
  config.pixel_width = uint32_t(w);
  config.pixel_height = uint32_t(h);
  config.pixel_density = PixelDensity(window);
  config.display_scale = DisplayScale(window);

  SDL_Rect usable{};
  SDL_GetDisplayUsableBounds(SDL_GetDisplayForWindow(window), &usable);
  config.display_width = uint32_t(std::max(usable.w, 0));
  config.display_height = uint32_t(std::max(usable.h, 0));
}

void DescribeComingWindow(Host& host, GameConfigV2& config) {
  int w = int(host.viewport.w), h = int(host.viewport.h);
  float density = 1;
  HeadlessMetrics(w, h, density);
  config.window_width = config.display_width = uint32_t(std::max(w, 0));
  config.window_height = config.display_height = uint32_t(std::max(h, 0));
  config.pixel_width = uint32_t(std::lround(float(config.window_width) * density));
  config.pixel_height = uint32_t(std::lround(float(config.window_height) * density));
  config.pixel_density = config.display_scale = density;
  if (host.Both(FitsWindow)) host.viewport = FitSize(w, h);
}

}  // namespace

bool CreateGame(Host& host) {
  constexpr uint64_t kSeed = 1;
  GameStatus status;
  const char* what;
  if (host.Core(GAME_CAPABILITY_HOST_ARGUMENTS)) {
    GameConfigV2 config{.struct_size = sizeof config,
                        .abi_version = host.agreed.version,
                        .seed = kSeed,
                        .host_capabilities = host.agreed.host};
    if (host.window)
      DescribeWindow(host.window, config);
    else
      DescribeComingWindow(host, config);
    config.viewport_width = host.viewport.w;
    config.viewport_height = host.viewport.h;
    what = "game_create_v2";
    status =
        game_create_v2(&config, host.arguments.data(), uint32_t(host.arguments.size()), &host.game);
  } else {
    GameConfigV1 config{.struct_size = sizeof config,
                        .abi_version = game_abi_version(),
                        .seed = kSeed,
                        .viewport_width = host.viewport.w,
                        .viewport_height = host.viewport.h};
    what = "game_create";
    status = game_create(&config, &host.game);
  }
  if (!host.Check(status, what)) return false;
  if (!host.game) return host.Fail();
  if (DrainsHostRequests(host.agreed.core)) {
    host.applier = std::make_unique<HostRequestApplier>(host.window, host.agreed.host,
                                                        std::move(*host.devices));
    std::string script = Environment("GAME_HOST_FOLDER_DIALOG_RESULT");
    if (host.agreed.automation && !script.empty())
      host.applier->SetFolderDialog(ScriptedFolderDialog(script, kScriptedDialogDelay));
  }
  return host.telephony->Connect(host.game, host.agreed) || host.Fail();
}

}  // namespace game_runtime
