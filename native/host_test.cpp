// Whole runs of the host without a display, with a small application for its core.

#include "native/host.h"

#include <gtest/gtest.h>

#include <thread>

#include "cbridge/cbridge.h"
#include "native/step_clock.h"

namespace game_runtime {
namespace {

using namespace std::chrono_literals;

constexpr uint64_t kPlain = 0;
constexpr uint64_t kFull = runtime::CapabilityFramebuffer | runtime::CapabilityRawInput |
                           runtime::CapabilityClipboard | runtime::CapabilityWindowControl |
                           runtime::CapabilityHostArguments;

// Notes what the host does: u an update, r a frame drawn, p a pause, g going on, k a key.
struct App : runtime::Game,
             runtime::HostConfigurable,
             runtime::RawInputHandler,
             runtime::HostRequestSource {
  static inline std::string log;
  static inline std::function<runtime::Err(App&, int step)> update;
  static inline std::function<void(App&)> init;

  base::Err ConfigureHost(const runtime::HostConfig& config) override {
    host.emplace(config.Capabilities);
    return {};
  }
  base::Err Init(uint64_t, uint32_t, uint32_t) override {
    if (init) init(*this);
    return {};
  }
  base::Err HandleInput(std::span<const runtime::InputEvent> events) override {
    for (const auto& event : events) log += event.Value ? "k" : "K";
    return {};
  }
  base::Err HandleRawInput(std::span<const runtime::RawInput> events) override {
    for (const auto& event : events)
      if (event.Kind == runtime::RawCloseRequested) host->Quit(7);
    return {};
  }
  base::Err HandleLifecycle(const runtime::LifecycleEvent& event) override {
    log += event.Kind == runtime::LifecyclePause ? "p" : "g";
    return {};
  }
  base::Err Update() override {
    log += "u";
    return update(*this, ++steps);
  }
  base::Err Render(runtime::RenderWriter&) override {
    log += "r";
    return {};
  }
  base::Err Close() override { return {}; }
  runtime::Host* HostRequests() override { return host ? &*host : nullptr; }

  std::optional<runtime::Host> host;
  int steps = 0;
};

class HostTest : public testing::Test {
 protected:
  void SetUp() override {
    setenv("SDL_VIDEO_DRIVER", "dummy", true);
    setenv("SDL_AUDIO_DRIVER", "dummy", true);
    App::init = nullptr;
  }

  // Runs until something ends it; gives the exit status.
  int run(uint64_t capabilities, decltype(App::update) update) {
    App::log.clear();
    App::update = std::move(update);
    cbridge::Register({[]() -> std::shared_ptr<runtime::Game> { return std::make_shared<App>(); },
                       capabilities, cbridge::NoAssets});
    char name[] = "host_test";
    char* argv[] = {name, nullptr};
    return RunHost(1, argv);
  }
  static std::string updates() {  // the log without the drawing
    std::string log = App::log;
    std::erase(log, 'r');
    return log;
  }
  static SDL_WindowID window() {
    Allocated<SDL_Window*> windows(SDL_GetWindows(nullptr));
    return SDL_GetWindowID(windows.get()[0]);
  }
  static void push(SDL_EventType type) {
    SDL_Event event{};
    event.type = type;
    SDL_PushEvent(&event);
  }
  static void key(SDL_Keycode code, bool down) {
    SDL_Event event{};
    event.key = {.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP, .key = code, .down = down};
    event.key.windowID = window();
    SDL_PushEvent(&event);
  }
};

TEST(StepClock, KeepsTheRhythmAndForgetsStalls) {
  StepClock::Clock::time_point now{};
  StepClock clock(now);
  auto steps = [&](std::chrono::nanoseconds time) {
    clock.Advance(now += time);
    while (clock.Step()) {
    }
    return clock.Steps();
  };
  EXPECT_EQ(steps(1s), 5);
  EXPECT_EQ(steps(16ms), 0);
  EXPECT_EQ(clock.Wait(), 1);
  EXPECT_EQ(steps(1ms), 1);
  EXPECT_EQ(clock.Wait(), 17);
  int all = 0;
  for (int i = 0; i < 6000; ++i) all += steps(10ms);
  EXPECT_EQ(all, 3600);
  clock.Restart(now += 1h);
  EXPECT_EQ(steps(0ns), 0);
}

TEST_F(HostTest, AStallCostsFiveStepsAndInputComesWithTheFirst) {
  int status = run(kPlain, [](App&, int step) {
    if (step == 3) {
      App::log += "|";
      key(SDLK_SPACE, true);
      key(SDLK_SPACE, false);
      std::this_thread::sleep_for(300ms);
    }
    if (step == 9) push(SDL_EVENT_QUIT);
    return runtime::Err();
  });
  EXPECT_EQ(status, 0);
  std::string after = App::log.substr(App::log.find('|'));
  EXPECT_NE(after.find("rkKuuuuur"), after.npos) << App::log;
}

TEST_F(HostTest, TheCoreDecidesAboutClosing) {
  auto close = [](App&, int step) {
    if (step == 2) {
      SDL_Event event{};
      event.window.type = SDL_EVENT_WINDOW_CLOSE_REQUESTED;
      event.window.windowID = window();
      SDL_PushEvent(&event);
    }
    return runtime::Err();
  };
  EXPECT_EQ(run(kFull, close), 7);
  EXPECT_EQ(run(kPlain, close), 0) << "a core that does not decide";
}

TEST_F(HostTest, AFailingCoreEndsTheRun) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(run(kPlain, [](App&, int) { return runtime::Err("no more"); }), 1);
  std::string said = testing::internal::GetCapturedStderr();
  EXPECT_NE(said.find("game_update failed (ABI status 6): no more\n"), said.npos) << said;
  EXPECT_EQ(updates(), "u");
}

TEST_F(HostTest, StandsStillInTheBackground) {
  std::thread later;
  int status = run(kFull, [&](App& app, int step) {
    if (step == 2) {
      push(SDL_EVENT_WILL_ENTER_BACKGROUND);
      push(SDL_EVENT_DID_ENTER_BACKGROUND);
      later = std::thread([] {
        std::this_thread::sleep_for(150ms);
        push(SDL_EVENT_DID_ENTER_FOREGROUND);
      });
    }
    if (step == 4) {
      push(SDL_EVENT_DID_ENTER_BACKGROUND);
      later.join();
      later = std::thread([&app] {
        std::this_thread::sleep_for(150ms);
        app.host->Quit(3);
      });
    }
    return runtime::Err();
  });
  later.join();
  EXPECT_EQ(status, 3) << "the core can end it there, too";
  EXPECT_NE(updates().find("pgu"), std::string::npos) << App::log;
}

// Other programs put anything into the clipboard; reading it must never end the run.
TEST_F(HostTest, AClipboardThatIsNotUtf8) {
  std::thread reader;
  std::string text;
  int status = run(kFull, [&](App& app, int step) {
    if (step == 1) {
      SDL_SetClipboardText("caf\xe9");
      reader = std::thread([&] {
        auto clipboard = app.host->Clipboard(5s);
        if (clipboard) text = *clipboard;
        app.host->Quit(4);
      });
    }
    return runtime::Err();
  });
  reader.join();
  EXPECT_EQ(status, 4);
  EXPECT_EQ(text, "caf\uFFFD");
}

TEST_F(HostTest, RunsWithoutAWindowUntilOneComes) {
  setenv("GAME_HOST_BACKGROUND_LAUNCH", "1", true);
  setenv("GAME_HOST_AUTOMATION", "1", true);
  App::init = [](App& app) {
    EXPECT_FALSE(SDL_WasInit(SDL_INIT_VIDEO));
    app.host->Quit(5);
  };
  EXPECT_EQ(run(kFull, nullptr), 5);

  App::init = [](App& app) {
    app.host->SetTitle("kept");
    push(SDL_EVENT_DID_ENTER_FOREGROUND);
  };
  int status = run(kFull, [](App& app, int step) {
    if (step == 1) {
      EXPECT_STREQ(SDL_GetWindowTitle(SDL_GetWindowFromID(window())), "kept");
      app.host->Quit(6);
    }
    return runtime::Err();
  });
  EXPECT_EQ(status, 6);
  EXPECT_EQ(updates(), "pgu");
  unsetenv("GAME_HOST_AUTOMATION");
  unsetenv("GAME_HOST_BACKGROUND_LAUNCH");
}

}  // namespace
}  // namespace game_runtime
