// What the interface between host and core costs: a step in which nothing happens, and
// fetching a full-HD frame, beside memcpy of as many bytes.

#include <benchmark/benchmark.h>

#include <cstring>
#include <string>
#include <vector>

#include "api/include/game_api.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080;
constexpr size_t kFrame = size_t(kWidth) * kHeight * 4;

// The stand-in application with eight framebuffers, drawn anew in each of its steps.
uint64_t start() {
  std::string arguments("bench\0\0", 7);
  for (int id = 1; id <= 8; ++id) {
    std::string fill =
        R"({"step": 1, "fill": {"id": ID, "width": 1920, "height": 1080, "pixel": 1}})";
    arguments += fill.replace(fill.find("ID"), 2, std::to_string(id)) + '\0';
  }
  GameConfigV2 config{};
  config.struct_size = sizeof config;
  config.abi_version = GAME_ABI_VERSION;
  config.viewport_width = config.viewport_height = 100;
  config.pixel_density = config.display_scale = 1;
  uint64_t game = 0;
  game_create_v2(&config, arguments.data(), arguments.size(), &game);
  game_update(game);
  return game;
}

void IdleStep(benchmark::State& state) {
  uint64_t game = start();
  for (auto _ : state) {
    uint32_t count, bytes;
    GameFramebufferInfoV1 framebuffers[8];
    GameStatus status = game_submit_input(game, nullptr, 0);
    status |= game_submit_raw_input_v1(game, nullptr, 0, nullptr, 0);
    status |= game_update(game);
    status |= game_host_requests_v1(game, nullptr, 0, &count, nullptr, 0, &bytes);
    status |= game_framebuffers_v1(game, framebuffers, 8, &count);
    if (status != GAME_STATUS_OK || count != 8) state.SkipWithError("the step failed");
  }
  game_destroy(game);
}
BENCHMARK(IdleStep);

void CopyFrame(benchmark::State& state) {
  uint64_t game = start();
  std::vector<uint8_t> to(kFrame);
  GameRectV1 all{0, 0, kWidth, kHeight};
  for (auto _ : state)
    if (game_framebuffer_copy_v1(game, 1, 1, &all, to.data(), kWidth * 4, to.size()) !=
        GAME_STATUS_OK)
      state.SkipWithError("the copy failed");
  state.SetBytesProcessed(state.iterations() * kFrame);
  game_destroy(game);
}
BENCHMARK(CopyFrame);

void Memcpy(benchmark::State& state) {
  std::vector<uint8_t> from(kFrame, 1), to(kFrame);
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), kFrame);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * kFrame);
}
BENCHMARK(Memcpy);

}  // namespace

BENCHMARK_MAIN();
