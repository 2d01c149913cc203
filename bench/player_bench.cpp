// How much of a core a player needs that keeps a tenth of a second queued: all threads of
// the process while a stream of 44100 frames a second plays on SDL's silent device, beside
// that device alone.

#include <SDL3/SDL.h>
#include <benchmark/benchmark.h>
#include <time.h>

#include <algorithm>
#include <thread>

#include "zoruduzo/player/player.h"
#include "zoruduzo/player/sdl3/sdl3.h"

using namespace zoruduzo;

struct Endless : format::Stream {
  format::Info info() override { return {.SampleRate = 44100, .Channels = 2}; }
  format::ReadResult Read(std::span<float> samples) override {
    std::ranges::fill(samples, 0.5f);
    return {std::ssize(samples) / 2};
  }
  base::Err SeekFrame(int64_t) override { return {}; }
};

static double cputime() {
  timespec t;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &t);
  return double(t.tv_sec) + double(t.tv_nsec) / 1e9;
}

// For 5 seconds: the device alone, or with a player.
static void sound(benchmark::State& state, bool playing) {
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
  if (!SDL_InitSubSystem(SDL_INIT_AUDIO)) return state.SkipWithError(SDL_GetError());
  {
    player::Player player(std::make_shared<player::sdl3::Output>());
    player.SetMode(player::AsIs);
    if (player.Load(std::make_shared<Endless>())) return state.SkipWithError("no sound");
    if (playing) player.Play();
    for (auto _ : state) {
      const double before = cputime();
      std::this_thread::sleep_for(std::chrono::seconds(5));
      state.counters["percent_of_a_core"] = (cputime() - before) / 5 * 100;
    }
  }
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

BENCHMARK_CAPTURE(sound, device, false)->UseRealTime()->Iterations(1)->Repetitions(3);
BENCHMARK_CAPTURE(sound, player, true)->UseRealTime()->Iterations(1)->Repetitions(3);
BENCHMARK_MAIN();
