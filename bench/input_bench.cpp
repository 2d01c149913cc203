// How long a key takes from the host's call to the program that reads the keyboard. The
// goal is 1 ms. The time includes the news that the program has it, which wakes a task
// once more.

#include <benchmark/benchmark.h>

#include <semaphore>

#include "cbridge/cbridge.h"
#include "pkg/gui/gui.h"
#include "pkg/kern/kern.h"

namespace {

struct App : runtime::Game, runtime::HostConfigurable, runtime::RawInputHandler {
  runtime::Err ConfigureHost(const runtime::HostConfig& config) override {
    display = screen::NewDisplay(host, config);
    screen::Use(display.get());
    return {};
  }
  runtime::Err HandleRawInput(std::span<const runtime::RawInput> events) override {
    display->HandleRawInput(events);
    return {};
  }
  runtime::Err Init(uint64_t, uint32_t, uint32_t) override { return {}; }
  runtime::Err HandleInput(std::span<const runtime::InputEvent>) override { return {}; }
  runtime::Err HandleLifecycle(const runtime::LifecycleEvent&) override { return {}; }
  runtime::Err Update() override { return {}; }
  runtime::Err Render(runtime::RenderWriter&) override { return {}; }
  runtime::Err Close() override { return {}; }

  runtime::Host host{runtime::CapabilityRawInput};
  std::unique_ptr<screen::Display> display;
};

std::shared_ptr<runtime::Game> newapp() {
  return {new App, [](runtime::Game*) {}};
}

std::binary_semaphore arrived(0);

// A kernel with a screen, and a process that reads its keyboard.
void boot() {
  kern::coresetup();
  kern::Init();
  static auto* first = new std::shared_ptr(kern::Procinit0());
  benchmark::DoNotOptimize(first);
  gui::Install({.Geometry = "640x480"});
  kern::Sysclose(kern::Sysopen("#i/draw", kern::OREAD).Value);
  const int64_t keys = kern::Sysopen("#b/kbd", kern::OREAD).Value;
  kern::Kproc("reader", [keys] {
    uint8_t key[16];
    while (kern::Sysread(keys, key).Value > 0) arrived.release();
  });
}

void KeyToProgram(benchmark::State& state) {
  cbridge::Register({newapp, runtime::CapabilityRawInput, cbridge::NoAssets});
  GameConfigV2 config{.struct_size = sizeof config, .abi_version = GAME_ABI_VERSION};
  config.viewport_width = config.viewport_height = 100;
  config.pixel_density = config.display_scale = 1;
  uint64_t game = 0;
  if (game_create_v2(&config, "bench", 6, &game) != GAME_STATUS_OK)
    return state.SkipWithError("no game");
  boot();

  GameRawInputV1 key{.struct_size = sizeof key, .kind = GAME_RAW_KEY, .flags = GAME_RAW_FLAG_DOWN};
  key.keycode = runtime::KeyReturn;
  for (auto _ : state) {
    ++key.sequence;
    if (game_submit_raw_input_v1(game, &key, 1, nullptr, 0) != GAME_STATUS_OK)
      return state.SkipWithError("refused");
    arrived.acquire();
  }
}
BENCHMARK(KeyToProgram)->Iterations(20000)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  std::fflush(stdout);
  _exit(0);  // the kernel's processes still run
}
