// A full-HD screen on its way from the kernel to the host's surface. The goals: 1 ms
// without a conversion, 4 ms with one. pixman makes the same copies beside it.

#include <benchmark/benchmark.h>
#include <pixman.h>

#include "pkg/screen/kscreen.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080;
const draw::Rectangle kAll = draw::Rect(0, 0, kWidth, kHeight);

struct Nobody final : screen::Kernel {
  void Absmousetrack(int, int, int, uint32_t) override {}
  void Kbdkey(int32_t, bool) override {}
  void Mousetrack(int, int, int, uint32_t) override {}
  void Screenresize(screen::Rectangle) override {}
};

void flush(benchmark::State& state, uint32_t chan) {
  const int64_t stride = kWidth * draw::Chantodepth(chan) / 8;
  std::vector<uint8_t> bytes(size_t(stride * kHeight), 0x5A);
  runtime::Host host(0);
  auto display = screen::NewDisplay(host, {.PixelWidth = kWidth, .PixelHeight = kHeight});
  Nobody kernel;
  screen::screen s(*display, kernel, {});
  if (s.setpixels(kAll, chan, {bytes, stride, nullptr})) return state.SkipWithError("refused");
  for (auto _ : state) s.flush(kAll);
}

void peer(benchmark::State& state, pixman_format_code_t format) {
  auto image = [](pixman_format_code_t f) {
    return pixman_image_create_bits(f, kWidth, kHeight, nullptr, 0);
  };
  pixman_image_t *from = image(format), *to = image(PIXMAN_x8r8g8b8);
  for (auto _ : state)
    pixman_image_composite32(PIXMAN_OP_SRC, from, nullptr, to, 0, 0, 0, 0, 0, 0, kWidth, kHeight);
  pixman_image_unref(from);
  pixman_image_unref(to);
}

}  // namespace

int main(int argc, char** argv) {
  const struct {
    const char *name, *peer;
    uint32_t chan;
    pixman_format_code_t format;
  } formats[] = {
      {"x8r8g8b8", "x8r8g8b8/pixman", draw::XRGB32, PIXMAN_x8r8g8b8},
      {"r5g6b5", "r5g6b5/pixman", draw::RGB16, PIXMAN_r5g6b5},
      {"r8g8b8", "r8g8b8/pixman", draw::RGB24, PIXMAN_r8g8b8},
      {"x8b8g8r8", "x8b8g8r8/pixman", draw::XBGR32, PIXMAN_x8b8g8r8},
      {"k8", nullptr, draw::GREY8, {}},
      {"k1", nullptr, draw::GREY1, {}},
      {"m8", nullptr, draw::CMAP8, {}},
  };
  for (const auto& f : formats) {
    benchmark::RegisterBenchmark(f.name, flush, f.chan)->Unit(benchmark::kMillisecond);
    if (f.peer) benchmark::RegisterBenchmark(f.peer, peer, f.format)->Unit(benchmark::kMillisecond);
  }
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
