// A WAVE file of 16-bit stereo, 100 MB, from and to memory.

#include <benchmark/benchmark.h>

#include <random>

#include "zoruduzo/format/source.h"
#include "zoruduzo/zoruduzo.h"

using namespace zoruduzo::format;

constexpr int64_t kFrames = 25'000'000;

// The same noise again and again.
struct Noise : Stream {
  Noise() : samples(4096 * 2) {
    std::mt19937 random(1);
    for (float& sample : samples) sample = float(random()) / 2147483648.f - 1;
  }
  Info info() override { return {.SampleRate = 44100, .Channels = 2, .Frames = kFrames}; }
  ReadResult Read(std::span<float> to) override {
    const int64_t n = std::min({std::ssize(to) / 2, int64_t{4096}, kFrames - at});
    std::copy_n(samples.begin(), n * 2, to.begin());
    at += n;
    return {n, at == kFrames ? Err(EndOfFile) : Err()};
  }
  Err SeekFrame(int64_t) override { return ErrNotSeekable; }

  std::vector<float> samples;
  int64_t at = 0;
};

static void encode(MemorySink& sink) {
  Noise noise;
  if (Lookup("wav")->Encode(sink, noise, {})) abort();
}

// Into memory that the program has already: getting it takes longer than all else.
static void write(benchmark::State& state) {
  MemorySink sink;
  encode(sink);
  for (auto _ : state) {
    sink.bytes.clear();
    sink.Seek(0, Whence::start);
    encode(sink);
  }
  state.SetBytesProcessed(state.iterations() * std::ssize(sink.bytes));
}

static void read(benchmark::State& state) {
  MemorySink sink;
  encode(sink);
  const auto file = std::make_shared<const std::vector<uint8_t>>(std::move(sink.bytes));
  std::vector<float> samples(4096 * 2);
  for (auto _ : state) {
    auto stream = Lookup("wav")->Decode(std::make_shared<MemorySource>(file));
    while (!(*stream)->Read(samples).err) benchmark::DoNotOptimize(samples.data());
  }
  state.SetBytesProcessed(state.iterations() * std::ssize(*file));
}

BENCHMARK(read);
BENCHMARK(write);

int main(int argc, char** argv) {
  zoruduzo::init();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
