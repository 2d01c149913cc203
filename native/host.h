// A run of the host: what it owns, from the first check of the core to the exit status.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <memory>
#include <string>

#include "api/include/game_api.h"
#include "native/abi_check.h"
#include "native/app_events.h"
#include "native/geometry.h"
#include "native/input/raw_batch.h"
#include "native/input/remote.h"
#include "native/sound/sound.h"

namespace game_runtime {

class CommandRenderer;
class DeviceRequests;
class FramebufferStore;
class HostRequestApplier;
class Telephony;
class TextureStore;

// The whole program; gives its exit status: the core's own after a quit request, 0 when the
// user ends it, 1 after a failure.
int RunHost(int argc, char** argv);

struct Host {
  explicit Host(const Agreement& agreed);
  ~Host();

  Agreement agreed;
  std::string arguments;  // of the command line, each with its NUL
  std::string sound_manifest;

  SDL_Window* window = nullptr;
  SDL_Renderer* renderer = nullptr;
  VirtualSize viewport;
  uint64_t game = 0;  // the core's handle

  Sound sound;
  std::unique_ptr<Telephony> telephony;
  std::unique_ptr<DeviceRequests> devices;  // until the applier has them
  PauseState pause{false};                  // a desktop window goes on without the focus
  RawInputBatch batch;
  RemoteQueue remote;
  std::unique_ptr<HostRequestApplier> applier;     // when the core makes requests
  std::unique_ptr<FramebufferStore> framebuffers;  // when it has some
  std::unique_ptr<TextureStore> textures;
  std::unique_ptr<CommandRenderer> commands;

  int status = 0;       // the core's, when it quits
  bool failed = false;  // then the exit status is 1

  bool Core(uint64_t capability) const { return agreed.core & capability; }
  template <class Predicate>
  bool Both(Predicate predicate) const {  // one of capabilities.h
    return predicate(agreed.core, agreed.host);
  }

  bool Fail() {
    failed = true;
    return false;
  }
  // Whether the core's call went well; a failure is reported, and ends the run.
  bool Check(GameStatus answer, const char* what) {
    return CheckStatus(game, answer, what) || Fail();
  }
  bool SendLifecycle(uint32_t kind, const char* what, VirtualSize size = {0, 0});
  // False when the core fails, or has asked to quit.
  bool DrainRequests();
};

// The size that the viewport should have now.
VirtualSize WantedViewport(const Host& host);
bool SetViewport(Host& host, VirtualSize size);

// Gives the core its options and the command line. There may be no window yet.
bool CreateGame(Host& host);

}  // namespace game_runtime
