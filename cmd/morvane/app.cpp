// The application: what the host drives.
//
// The host's thread only hands things on. The guest system runs on tasks of its own,
// beginning with the boot task, which the first update starts and whose end is the
// application's: it asks the host to quit, with the exit status.

#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "base/sync.h"
#include "base/task.h"
#include "base/text.h"
#include "base/timer.h"
#include "cbridge/cbridge.h"
#include "cmd/morvane/home.h"
#include "cmd/morvane/session.h"
#include "pkg/guest/guest.h"
#include "pkg/gui/gui.h"
#include "zerovura/zerovura.h"
#include "zoruduzo/player/sdl3/sdl3.h"
#include "zoruduzo/zoruduzo.h"

using base::Err;

namespace {

// Guests' open files are the application's, which may have as many as the host allows.
void raisefilelimit() {
  rlimit files;
  if (getrlimit(RLIMIT_NOFILE, &files) < 0) return;
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
}

// Each guest process has a task. With a heap for each, all would keep the room of pictures that
// were drawn there, even after their end. Four keep less, and ten busy programs are as fast with
// them as with more. Each reserves 64 MB of address space, so there is but one where that is short.
void limitheaps() {
  rlimit space;
  const bool plenty = getrlimit(RLIMIT_AS, &space) < 0 || space.rlim_cur == RLIM_INFINITY;
  mallopt(M_ARENA_MAX, plenty ? 4 : 1);
}

// Boots and runs the first program; the exit status.
int boot(std::vector<std::string> args) {
  // From here on any sound file or song can be opened by its format.
  zoruduzo::init();
  zerovura::init();
  if (!args.empty()) args.erase(args.begin());  // the program's own name
  const char* root = getenv("MORVANE_ROOT");
  if (args.empty() && root && *root) args = {root};

  auto session = parseargs(args);
  if (!session) {
    fputs(session.err().text().c_str(), stderr);
    return 1;
  }
  raisefilelimit();
  signal(SIGXFSZ, SIG_IGN);  // a file larger than the host allows fails, and harms nobody
  auto status = run(*session);
  if (!status)
    fmt::print(stderr, "Morvane: {}\n", status.err().text());
  else if (!status->empty())
    fmt::print(stderr, "Morvane: exit status {}\n", base::quote(*status));
  return status && status->empty() ? 0 : 1;
}

struct App : runtime::Game,
             runtime::HostConfigurable,
             runtime::RawInputHandler,
             runtime::HostRequestSource,
             runtime::FramebufferSource,
             runtime::AudioServiceGame {
  Err ConfigureHost(const runtime::HostConfig& config) override {
    limitheaps();  // before tasks begin, which would have their own
    args_ = config.Args;
    host_ = std::make_unique<runtime::Host>(config.Capabilities);
    display_ = screen::NewDisplay(*host_, config);
    screen::Use(display_.get());
    return {};
  }

  Err Init(uint64_t, uint32_t, uint32_t) override {
    return host_ ? Err() : Err("Morvane needs an ABI 1.5 host (game_create_v2)");
  }

  Err Update() override {
    gui::Findaudio();
    if (std::exchange(booted_, true)) return {};
    base::spawn("boot", [this] {
      int status = 1;
      try {
        status = boot(args_);
      } catch (const base::Panicked&) {  // has told its reason
      }
      status_ = status;
      host_->Quit(status);
    }).detach();
    return {};
  }

  Err HandleRawInput(std::span<const runtime::RawInput> events) override {
    display_->HandleRawInput(events);
    return {};
  }

  Err HandleLifecycle(const runtime::LifecycleEvent& event) override {
    if (event.Kind == runtime::LifecyclePause) guest::Pause();
    if (event.Kind == runtime::LifecycleResume) guest::Resume();
    if (event.Kind == runtime::LifecyclePause || event.Kind == runtime::LifecycleLowMemory)
      guest::Trim();
    return {};
  }

  runtime::Host* HostRequests() override { return host_.get(); }
  std::span<runtime::Framebuffer* const> Framebuffers() override {
    return display_->Framebuffers();
  }

  // Input comes as raw input, and pictures as framebuffers.
  Err HandleInput(std::span<const runtime::InputEvent>) override { return {}; }
  Err Render(runtime::RenderWriter&) override { return {}; }

  // The guests make the sounds, so the host's list of them has no use. On a machine without
  // an output the host learns it here, and comes again with a silent one.
  Err InitializeAudioService(std::string_view) override {
    auto output = std::make_shared<zoruduzo::player::sdl3::Output>();
    auto tried = output->Open(44100, 2);
    if (!tried) return tried.err();
    // Closing it takes the time of some pieces of sound, and the program starts meanwhile.
    closed_ = std::make_shared<base::Event>();
    base::spawn("close audio", [device = *tried, closed = closed_] {
      device->Close();
      closed->set();
    }).detach();
    gui::Installaudioout(output);
    return {};
  }
  Err SuspendAudioService(bool suspend) override { return gui::Audiosuspend(suspend); }

  // SDL may wait for the sound server, and the window must not.
  Err ReopenAudioService() override {
    base::spawn("reopen audio", gui::Audioreopen).detach();
    return {};
  }

  // Guests may still play and record, and the host's sound ends after this. Where that hangs, as a
  // sound server may, the program ends all the same.
  Err Close() override {
    base::after(std::chrono::seconds(5), [this] {
      removetemp();
      fflush(nullptr);
      _exit(status_);
    });
    if (closed_) closed_->wait();
    gui::Setrecording(false, nullptr);
    gui::Installaudioout(nullptr);
    removetemp();
    return {};
  }

 private:
  std::vector<std::string> args_;
  std::unique_ptr<runtime::Host> host_;
  std::unique_ptr<screen::Display> display_;
  std::shared_ptr<base::Event> closed_;  // the output that was tried
  bool booted_ = false;
  std::atomic<int> status_ = 0;
};

// Never destroyed: guest processes may run until the program has ended.
std::shared_ptr<runtime::Game> newapp() {
  return {new App, [](runtime::Game*) {}};
}

constexpr uint64_t kCapabilities =
    runtime::CapabilityAudioService | runtime::CapabilityFramebuffer | runtime::CapabilityRawInput |
    runtime::CapabilityClipboard | runtime::CapabilityCursor | runtime::CapabilityWindowControl |
    runtime::CapabilityHostArguments | runtime::CapabilityTextEditing | runtime::CapabilityPinch |
    runtime::CapabilityNotifications | runtime::CapabilityLocation | runtime::CapabilityCamera |
    runtime::CapabilityDepth | runtime::CapabilitySensors | runtime::CapabilityTorch;
static_assert(kCapabilities == 0x7E00303F4);

// The host asks for the capabilities before anything else runs.
[[maybe_unused]] const bool registered =
    (cbridge::Register({newapp, kCapabilities, cbridge::NoAssets}), true);

}  // namespace
