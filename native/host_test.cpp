// Whole runs of the host without a display, with a small application for its core.

#include "native/host.h"

#include <gtest/gtest.h>

#include <deque>
#include <thread>

#include "cbridge/cbridge.h"
#include "native/render/pixels.h"
#include "native/sdl_ptr.h"
#include "native/step_clock.h"

#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#include <stb/stb_image_write.h>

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
             runtime::HostRequestSource,
             runtime::FramebufferSource {
  static inline std::string log;
  static inline std::function<void(App&, int step)> update;
  static inline std::function<void(App&)> init;
  static inline std::function<void(runtime::RenderWriter&)> render;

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
    update(*this, ++steps);
    return answer;
  }
  base::Err Render(runtime::RenderWriter& frame) override {
    log += "r";
    if (render) render(frame);
    return {};
  }
  base::Err Close() override { return {}; }
  runtime::Host* HostRequests() override { return host ? &*host : nullptr; }
  std::span<runtime::Framebuffer* const> Framebuffers() override { return framebuffers; }

  std::optional<runtime::Host> host;
  std::vector<runtime::Framebuffer*> framebuffers;
  int steps = 0;
  base::Err answer;  // to the update
};

// Each time it is read, the game's one picture has the next of these colours.
struct Pictures final : runtime::AssetService {
  static inline std::deque<uint32_t> colours;

  base::Result<runtime::OpenAsset> Open(uint32_t id) override {
    file_.clear();
    stbi_write_png_to_func(
        [](void* file, void* bytes, int size) {
          static_cast<std::string*>(file)->append(static_cast<char*>(bytes), size_t(size));
        },
        &file_, 1, 1, 4, &colours.front(), 4);
    colours.pop_front();
    return runtime::OpenAsset{1, id, file_.size()};
  }
  runtime::AssetRead Read(uint64_t, std::span<uint8_t> to) override {
    const size_t n = file_.copy(reinterpret_cast<char*>(to.data()), to.size());
    file_.erase(0, n);
    return {n};
  }
  base::Err CloseFile(uint64_t) override { return {}; }
  base::Err Close() override { return {}; }

 private:
  std::string file_;
};

class HostTest : public testing::Test {
 protected:
  void SetUp() override {
    setenv("SDL_VIDEO_DRIVER", "dummy", true);
    setenv("SDL_AUDIO_DRIVER", "dummy", true);
    App::init = nullptr;
    App::render = nullptr;
  }

  // Runs until something ends it; gives the exit status.
  int run(uint64_t capabilities, decltype(App::update) update) {
    App::log.clear();
    App::update = std::move(update);
    cbridge::Register({[]() -> std::shared_ptr<runtime::Game> { return std::make_shared<App>(); },
                       capabilities, assets});
    char name[] = "host_test";
    char* argv[] = {name, nullptr};
    return RunHost(1, argv);
  }
  decltype(cbridge::Config::Assets) assets = cbridge::NoAssets;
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
  };
  EXPECT_EQ(run(kFull, close), 7);
  EXPECT_EQ(run(kPlain, close), 0) << "a core that does not decide";
}

TEST_F(HostTest, TheScreenMayLock) {
  bool may = false;
  run(kPlain, [&](App&, int) {
    may = SDL_ScreenSaverEnabled();
    push(SDL_EVENT_QUIT);
  });
  EXPECT_TRUE(may);
}

TEST_F(HostTest, AFailingCoreEndsTheRun) {
  testing::internal::CaptureStderr();
  const std::string why = std::string(3000, 'x') + " and no more";  // a reason may be long
  EXPECT_EQ(run(kPlain, [&](App& app, int) { app.answer = runtime::Err(why); }), 1);
  std::string said = testing::internal::GetCapturedStderr();
  EXPECT_NE(said.find("game_update failed (ABI status 6): " + why + "\n"), said.npos) << said;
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
  });
  later.join();
  EXPECT_EQ(status, 3) << "the core can end it there, too";
  EXPECT_NE(updates().find("pgu"), std::string::npos) << App::log;
}

// A renderer that was reset has none of its textures any more. That cannot be had here, so
// what they were made of is another colour by then.
TEST_F(HostTest, ShowsEverythingAnewAfterTheRendererWasReset) {
  constexpr uint32_t kBefore = 0xFF0000FF, kAfter = 0xFF00FF00;
  Pictures::colours = {kBefore, kAfter};
  assets = [] { return cbridge::Assets(std::make_unique<Pictures>()); };
  runtime::Framebuffer surface(1, runtime::PixelXRGB8888);
  surface.Resize(10, 10);
  auto fill = [&](uint8_t value) {  // without a mark
    surface.Update({},
                   [=](std::span<uint8_t> pixels, size_t) { std::ranges::fill(pixels, value); });
  };
  fill(0x40);
  App::init = [&](App& app) { app.framebuffers = {&surface}; };
  App::render = [](runtime::RenderWriter& frame) {
    EXPECT_FALSE(frame.Sprite(0, 5, 0, 0, 1, 1, 200, 100, 50, 50, 1, 0, 0, 0));
  };
  // The surface is in a corner of the window, and the picture somewhere in it.
  auto shows = [](uint8_t corner, uint32_t colour) {
    SDL_Renderer* renderer = SDL_GetRenderer(SDL_GetWindowFromID(window()));
    int w, h;
    SDL_GetRenderOutputSize(renderer, &w, &h);
    std::vector<uint8_t> pixels;
    EXPECT_TRUE(ReadWindowPixels(renderer, {0, 0, w, h}, pixels));
    const uint8_t bgr[] = {uint8_t(colour >> 16), uint8_t(colour >> 8), uint8_t(colour)};
    bool found = false;
    for (size_t i = 0; i < pixels.size() && !found; i += 4)
      found = std::equal(bgr, bgr + 3, &pixels[i]);
    return found && pixels[0] == corner;
  };
  int reset = 0;
  const int status = run(kFull, [&](App& app, int step) {
    if (!reset && shows(0x40, kBefore)) {
      reset = step;
      fill(0x80);
      push(SDL_EVENT_RENDER_DEVICE_RESET);
    } else if (reset && shows(0x80, kAfter)) {
      app.host->Quit(3);
    } else if (step > 300) {
      app.host->Quit(4);
    }
  });
  EXPECT_EQ(status, 3) << "reset at " << reset;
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
  });
  EXPECT_EQ(status, 6);
  EXPECT_EQ(updates(), "pgu");
  unsetenv("GAME_HOST_AUTOMATION");
  unsetenv("GAME_HOST_BACKGROUND_LAUNCH");
}

}  // namespace
}  // namespace game_runtime
