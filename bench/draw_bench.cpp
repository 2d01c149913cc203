// Compositing at full HD, each against pixman's general entry point on the same
// buffers. Every pair runs the same draw; the goal is 1.5 times its time at most.

#include <benchmark/benchmark.h>
#include <pixman.h>

#include <random>

#include "pkg/memdraw/memdraw.h"

namespace {

using namespace memdraw;

constexpr int kWidth = 1920, kHeight = 1080;
const Rectangle kScreen = Rect(0, 0, kWidth, kHeight);

struct Images {
  std::unique_ptr<Memimage> screen, picture, translucent, levels, colour;

  Images() {
    Memimageinit();
    auto make = [](const Rectangle& r, uint32_t ch) { return std::move(*Allocmemimage(r, ch)); };
    screen = make(kScreen, XRGB32);
    picture = make(kScreen, XRGB32);
    translucent = make(kScreen, ARGB32);
    levels = make(kScreen, GREY8);
    colour = make(Rect(0, 0, 1, 1), XRGB32);
    colour->Flags |= Frepl;
    colour->Clipr = Memopaque->Clipr;
    Memfillcolor(colour.get(), 0x336699FF);

    std::minstd_rand rng(1);
    for (auto& b : picture->Data->Bdata) b = uint8_t(rng());
    for (auto& b : levels->Data->Bdata) b = uint8_t(rng());
    auto& px = translucent->Data->Bdata;
    for (size_t k = 0; k < px.size(); k += 4) {
      px[k + 3] = uint8_t(rng());
      for (int c = 0; c < 3; c++) px[k + c] = uint8_t(rng() % (px[k + 3] + 1));
    }
  }
};

Images& images() {
  static Images all;
  return all;
}

struct Case {
  const char* name;
  std::unique_ptr<Memimage> Images::*src;
  bool masked;
  Drawop op;
};
const Case cases[] = {
    {"fill", &Images::colour, false, SoverD},
    {"fill_mask", &Images::colour, true, SoverD},
    {"copy", &Images::picture, false, S},
    {"copy_mask", &Images::picture, true, S},
    {"over", &Images::translucent, false, SoverD},
    {"over_mask", &Images::translucent, true, SoverD},
};

void ours(benchmark::State& state, const Case& c) {
  Images& i = images();
  for (auto _ : state) {
    Memimagedraw(i.screen.get(), kScreen, (i.*c.src).get(), ZP, c.masked ? i.levels.get() : nullptr,
                 ZP, c.op);
  }
}

pixman_image_t* view(const Memimage* i) {
  auto format = i->Chan == GREY8    ? PIXMAN_a8
                : i->Chan == XRGB32 ? PIXMAN_x8r8g8b8
                                    : PIXMAN_a8r8g8b8;
  auto* view = pixman_image_create_bits(format, int(Dx(i->R)), int(Dy(i->R)),
                                        reinterpret_cast<uint32_t*>(i->Data->Bdata.data()),
                                        int(4 * i->Width));
  if (i->Flags & Frepl) pixman_image_set_repeat(view, PIXMAN_REPEAT_NORMAL);
  return view;
}

void theirs(benchmark::State& state, const Case& c) {
  Images& i = images();
  auto *d = view(i.screen.get()), *s = view((i.*c.src).get()), *m = view(i.levels.get());
  auto op = c.op == S ? PIXMAN_OP_SRC : PIXMAN_OP_OVER;
  for (auto _ : state) {
    pixman_image_composite32(op, s, c.masked ? m : nullptr, d, 0, 0, 0, 0, 0, 0, kWidth, kHeight);
  }
  for (auto* image : {d, s, m}) pixman_image_unref(image);
}

// A filled ellipse, or the quarter of it from 0 degrees on.
void ellipse(benchmark::State& state, int64_t degrees) {
  Images& i = images();
  for (auto _ : state)
    Memarc(i.screen.get(), {960, 540}, 900, 500, -1, i.colour.get(), ZP, 0, degrees, SoverD);
}

}  // namespace

int main(int argc, char** argv) {
  for (const Case& c : cases) {
    benchmark::RegisterBenchmark(c.name, ours, c)->Unit(benchmark::kMicrosecond);
    benchmark::RegisterBenchmark((std::string(c.name) + "/pixman").c_str(), theirs, c)
        ->Unit(benchmark::kMicrosecond);
  }
  benchmark::RegisterBenchmark("ellipse", ellipse, 360)->Unit(benchmark::kMicrosecond);
  benchmark::RegisterBenchmark("ellipse/quarter", ellipse, 90)->Unit(benchmark::kMicrosecond);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
