// The host's rasteriser with a busy scene: 100,000 triangles of 50 pixels, textured and
// shaded, none hidden by the others. The goal: 30 ms on 8 cores, or 150 on one.

#include <benchmark/benchmark.h>

#include <cmath>

#include "native/render/depth_raster.h"

namespace {

using game_runtime::DepthRaster;

constexpr int kWidth = 1920, kHeight = 1080, kTriangles = 100'000, kSide = 256;

// A landscape of squares of ten pixels, two triangles each, that lies a little askew. It is
// drawn again and again, each time nearer, until there are enough triangles.
std::vector<DepthRaster::MeshCorner> landscape() {
  constexpr int kSquare = 10, kColumns = kWidth / kSquare, kRows = kHeight / kSquare;
  std::vector<DepthRaster::MeshCorner> corners;
  for (int i = 0; i < kTriangles / 2; ++i) {
    const int column = i % kColumns, row = i / kColumns % kRows;
    const float z = 1 - float(i) / kTriangles;
    auto corner = [&](int dx, int dy) {
      float x = float(column + dx), y = float(row + dy);
      float light = 0.5f + 0.5f * std::sin(x * y);
      return DepthRaster::MeshCorner{x * kSquare + y * 0.1f,
                                     y * kSquare + x * 0.1f,
                                     z,
                                     light,
                                     light,
                                     light,
                                     1,
                                     x / kColumns,
                                     y / kRows};
    };
    for (auto [dx, dy] : {std::pair{0, 0}, {1, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 1}})
      corners.push_back(corner(dx, dy));
  }
  return corners;
}

void triangles(benchmark::State& state, float opacity) {
  const auto corners = landscape();
  std::vector<uint8_t> pixels(kSide * kSide * 4, 200);
  DepthRaster raster;
  for (auto _ : state) {
    state.PauseTiming();
    raster.Begin(kWidth, kHeight);
    state.ResumeTiming();
    raster.Mesh(corners, {pixels.data(), kSide, kSide}, 1, 1, 1, opacity);
    benchmark::DoNotOptimize(raster.Pixels());
  }
  state.SetItemsProcessed(state.iterations() * kTriangles);
}

BENCHMARK_CAPTURE(triangles, opaque, 1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(triangles, translucent, 0.5f)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
