// Small draws of a guest program: a filled rectangle of 10 by 10 pixels on a window,
// each in a write of its own and 100 in one, beside the engine's own call for the same
// draw. Wanted: 100,000 a second.

#include <benchmark/benchmark.h>

#include "pkg/kern/draw_test.h"

using namespace kern;

constexpr draw::Rectangle kSmall = Rect(100, 100, 110, 110);

static const DrawClient& client() {
  static const DrawClient& c = *[] {
    coresetup();
    Init();
    static const auto proc = Procinit0();
    Screeninit = [] { Softscreeninit(Rect(0, 0, 1920, 1080), draw::XRGB32); };
    auto* made = new DrawClient;
    made->draw(colour(1, draw::DWhite) + newscreen(1, 0, 1) +
               newwindow(2, 1, Rect(0, 0, 800, 600), draw::DBlack));
    return made;
  }();
  return c;
}

static void device(benchmark::State& state) {
  const DrawClient& c = client();
  std::vector<uint8_t> messages;
  for (int k = 0; k < state.range(0); k++) {
    const Message m = drawon(2, kSmall, 1, 1);
    messages.insert(messages.end(), m.begin(), m.end());
  }
  for (auto _ : state) Syswrite(c.data, messages);
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

static void engine(benchmark::State& state) {
  client();
  auto image = std::move(*memdraw::Allocmemimage(Rect(0, 0, 1920, 1080), draw::XRGB32));
  memdraw::Memscreen screen{.Image = image.get()};
  auto window = memlayer::Memlalloc(&screen, Rect(0, 0, 800, 600), nullptr, {}, draw::DBlack);
  for (auto _ : state)
    memlayer::Memdraw(window->get(), kSmall, memdraw::Memwhite, draw::ZP, memdraw::Memopaque,
                      draw::ZP, draw::SoverD);
  state.SetItemsProcessed(state.iterations());
  memlayer::Memldelete(std::move(*window));
}

BENCHMARK(device)->Arg(1)->Arg(100);
BENCHMARK(engine);
BENCHMARK_MAIN();
