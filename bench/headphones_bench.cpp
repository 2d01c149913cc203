// A second of surround sound for headphones, with the room; and the filters for a sample rate
// that is new, whose conversion is most of the work.

#include <benchmark/benchmark.h>

#include <random>

#include "zoruduzo/spatial/binaural.h"

using namespace zoruduzo::spatial;

std::span<const uint8_t> headphonedata();

static void render(benchmark::State& state) {
  constexpr int64_t kRate = 48000;
  auto renderer = Binaural::New(kRate, DefaultLayout(6), true);
  (*renderer)->SetLFE(0.7f);
  std::mt19937 random(1);
  std::vector<float> in(kRate / 50 * 6), out(kRate / 50 * 2);
  for (float& sample : in) sample = float(random()) / 4294967296.f - 0.5f;
  for (auto _ : state)
    for (int i = 0; i < 50; i++) (*renderer)->Process(in, out);
}

static void filters(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(makeSet(headphonedata(), state.range(0)));
}

BENCHMARK(render);
BENCHMARK(filters)->Arg(44100)->Arg(96000)->Arg(192000)->Arg(44101)->Arg(384000)->Unit(
    benchmark::kMillisecond);
BENCHMARK_MAIN();
