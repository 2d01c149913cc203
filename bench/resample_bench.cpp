// Ten seconds of stereo from 44100 to 48000 frames a second, in blocks of 20 ms, beside
// sox at its high quality. The time of sox is that of its process for an hour of sound,
// less what it needs for the same sound without a change of rate.

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <cstdlib>
#include <random>

#include "zoruduzo/internal/resample/resample.h"

constexpr int64_t kIn = 44100, kOut = 48000;

static void ours(benchmark::State& state) {
  std::mt19937 random(1);
  std::vector<float> block(kIn / 50 * 2), out;
  for (float& sample : block) sample = float(random()) / 4294967296.f - 0.5f;
  zoruduzo::resample::Resampler resampler(2, kIn, kOut);
  for (auto _ : state)
    for (int i = 0; i < 500; i++) {
      out.clear();
      resampler.AppendProcess(out, block, false);
      benchmark::DoNotOptimize(out.data());
    }
  state.counters["times_real_time"] =
      benchmark::Counter(10, benchmark::Counter::kIsIterationInvariantRate);
}

// Processor seconds of sox for `seconds` of sound.
static double soxtime(int seconds, const char* effect) {
  const std::string command =
      "sox --single-threaded -t raw -r 44100 -c 2 -b 32 -e float /dev/zero"
      " -t raw -b 32 -e float /dev/null trim 0 " +
      std::to_string(seconds) + effect;
  auto spent = [] {
    rusage use;
    getrusage(RUSAGE_CHILDREN, &use);
    return double(use.ru_utime.tv_sec + use.ru_stime.tv_sec) +
           double(use.ru_utime.tv_usec + use.ru_stime.tv_usec) / 1e6;
  };
  const double before = spent();
  return system(command.c_str()) ? 0 : spent() - before;
}

static void sox(benchmark::State& state) {
  constexpr int kSeconds = 3600;
  for (auto _ : state) {
    const double time = soxtime(kSeconds, " rate -h 48000") - soxtime(kSeconds, "");
    if (time <= 0) return state.SkipWithError("no sox");
    state.SetIterationTime(time * 10 / kSeconds);
  }
  state.counters["times_real_time"] =
      benchmark::Counter(10, benchmark::Counter::kIsIterationInvariantRate);
}

BENCHMARK(ours);
BENCHMARK(sox)->UseManualTime()->Iterations(3);
BENCHMARK_MAIN();
