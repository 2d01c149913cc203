// A line of text, 80 characters in the default font, on a plain image, on a window
// that is wholly visible, and on one that another window half covers. Wanted: under
// 20 microseconds on a plain image.

#include <benchmark/benchmark.h>

#include "pkg/memlayer/memlayer.h"

namespace memlayer {
namespace {

void text(benchmark::State& state, bool window, bool covered) {
  Memimageinit();
  init();
  auto image = std::move(*Allocmemimage(Rect(0, 0, 1920, 1080), XRGB32));
  Memscreen screen = {.Image = image.get()};
  std::unique_ptr<Memimage> w, cover;
  if (window) w = std::move(*Memlalloc(&screen, Rect(10, 10, 800, 600), nullptr, {}, DWhite));
  if (covered) cover = std::move(*Memlalloc(&screen, Rect(300, 0, 900, 28), nullptr, {}, DBlack));

  const Memsubfont font = std::move(*Getmemdefont());
  const std::string line =
      "The quick brown fox jumps over the lazy dog, 0123456789 times, and then it rests";
  for (auto _ : state)
    Memimagestring(window ? w.get() : image.get(), {20, 20}, Memblack, ZP, font, line);

  if (cover) Memldelete(std::move(cover));
  if (w) Memldelete(std::move(w));
}
BENCHMARK_CAPTURE(text, plain, false, false);
BENCHMARK_CAPTURE(text, window, true, false);
BENCHMARK_CAPTURE(text, halfcovered, true, true);

}  // namespace
}  // namespace memlayer

BENCHMARK_MAIN();
