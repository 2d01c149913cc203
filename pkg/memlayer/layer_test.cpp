// Windows against a model. Each window has a canvas of its own, a plain image on which
// everything is done that is done on the window. After any steps the screen shows the
// canvases laid over each other, and each window still has what its canvas has.

#include "pkg/memdraw/memdraw_test.h"
#include "pkg/memlayer/memlayer.h"

namespace memlayer {
namespace {

struct Window {
  Image image, canvas;
};

class Windows : public Drawing {
 protected:
  static void SetUpTestSuite() {
    Drawing::SetUpTestSuite();
    init();
  }
  void TearDown() override {
    for (Window& w : windows) Memldelete(std::move(w.image));
  }

  Rectangle rect(int min, int max) {
    Point p = point(min, max - 1);
    return {p, {from(p.X + 1, max), from(p.Y + 1, max)}};
  }
  Point point(int min, int max) { return {from(min, max), from(min, max)}; }

  void open(const Rectangle& r) {
    const uint32_t colour = random() << 8 | 0xFF;
    auto i = Memlalloc(&screen, r, nullptr, {}, colour);
    ASSERT_TRUE(i) << i.err().text();
    windows.push_back({std::move(*i), make(r, screen.Image->Chan, colour)});
  }
  void close(size_t k) {
    Memldelete(std::move(windows[k].image));
    windows.erase(windows.begin() + k);
  }
  void tofront(size_t k) {
    Memltofront(windows[k].image.get());
    std::rotate(windows.begin() + k, windows.begin() + k + 1, windows.end());
  }
  void torear(size_t k) {
    Memltorear(windows[k].image.get());
    std::rotate(windows.begin(), windows.begin() + k, windows.begin() + k + 1);
  }
  void move(size_t k, Point log, Point scr) {
    Window& w = windows[k];
    if (log == w.image->R.Min && scr == w.image->Layer->Screenr.Min) return;
    const bool moves = scr != w.image->Layer->Screenr.Min;
    auto moved = Memlorigin(w.image.get(), log, scr);
    ASSERT_TRUE(moved) << moved.err().text();
    EXPECT_EQ(*moved, moves);
    Image canvas = make(w.image->R, screen.Image->Chan);
    Memimagedraw(canvas.get(), canvas->R, w.canvas.get(), w.canvas->R.Min, nullptr, ZP, S);
    w.canvas = std::move(canvas);
    std::rotate(windows.begin() + k, windows.begin() + k + 1, windows.end());
  }

  void draw(Window& w, Window& other);
  void step();
  void check();

  Memscreen screen;
  std::vector<Window> windows;  // from back to front
};

// Something random on a window, and the same on its canvas.
void Windows::draw(Window& w, Window& other) {
  const Rectangle r = rect(-10, 70);
  const Point p0 = point(-10, 70), p1 = point(-10, 70);
  const auto op = Drawop(from(0, Ncomp - 1));
  const int radius = from(0, 4), end = from(0, 2);
  const uint32_t alpha = from(0, 255), grey = from(0, alpha);
  Image colour = solid(grey << 24 | grey << 16 | grey << 8 | alpha);
  Image mask = make(Rect(-10, -10, 80, 80), from(0, 1) ? GREY1 : GREY8);
  for (uint8_t& b : mask->Data->Bdata) b = random();
  Memimage* through = from(0, 1) ? mask.get() : nullptr;
  std::vector<uint8_t> data(Bytesperline(w.image->R, w.image->Depth) * Dy(w.image->R));
  for (uint8_t& b : data) b = random();
  Warp warp = {{{from(-9999, 9999), from(-999, 999), 0}, {from(-999, 999), from(-9999, 9999), 0}}};

  const int what = from(0, 7);
  auto on = [&](Memimage* i, Memimage* source) {
    const Point vert[] = {r.Min, p0, r.Max, p1};
    switch (what) {
      case 0:
        return Memdraw(i, r, colour.get(), p0, through, p1, op);
      case 1:
        return Memdraw(i, r, source, p0, through, p1, op);
      case 2:  // scrolls
        return Memdraw(i, r, i, r.Min + Point{radius - 2, end - 1}, through, p1, S);
      case 3:
        return Memline(i, p0, p1, end, Endarrow | 9 << 5 | 25 << 14 | 5 << 23, radius, colour.get(),
                       ZP, S);
      case 4:
        return Memfillpoly(i, vert, ~0, colour.get(), ZP, op);
      case 5:
        return Memarc(i, p0, Dx(r), Dy(r), radius, colour.get(), ZP, p1.X, 200, op);
      case 6:
        EXPECT_TRUE(Memload(i, i->R, data, false));
        return;
      case 7:
        if (i != source) Memlaffinewarp(i, p0, r, source, p1, warp, end == 0, op == S ? S : SoverD);
    }
  };
  on(w.image.get(), other.image.get());
  on(w.canvas.get(), other.canvas.get());
}

void Windows::step() {
  const int what = windows.size() < 2 ? 0 : from(0, 20);
  const size_t k = windows.empty() ? 0 : random() % windows.size();
  if (what == 0 && windows.size() < 7) return open(rect(-10, 70));
  if (what == 1) return close(k);
  if (what == 2) return tofront(k);
  if (what == 3) return torear(k);
  if (what == 4) return move(k, windows[k].image->R.Min, point(-20, 60));
  if (what == 5) return move(k, point(-20, 60), windows[k].image->Layer->Screenr.Min);
  if (what == 6) return move(k, point(-20, 60), point(-20, 60));
  draw(windows[k], windows[random() % windows.size()]);
}

Image unloaded(Memimage* i) {
  std::vector<uint8_t> data(Bytesperline(i->R, i->Depth) * Dy(i->R));
  EXPECT_TRUE(Memunload(i, i->R, data));
  Image copy = make(i->R, i->Chan);
  EXPECT_TRUE(Loadmemimage(copy.get(), i->R, data));
  return copy;
}

void expectsame(const Memimage* a, const Memimage* b) {
  ASSERT_EQ(a->R, b->R);
  auto colour = [](const Memimage* i, Point p) { return imgtorgba(i, pixelbits(i, p)); };
  for (int64_t y = a->R.Min.Y; y < a->R.Max.Y; y++)
    for (int64_t x = a->R.Min.X; x < a->R.Max.X; x++)
      ASSERT_EQ(colour(a, {x, y}), colour(b, {x, y})) << x << "," << y;
}

void Windows::check() {
  Image want = make(screen.Image->R, screen.Image->Chan);
  Memimagedraw(want.get(), want->R, screen.Fill, want->R.Min, nullptr, ZP, S);
  for (const Window& w : windows) {
    Memimagedraw(want.get(), w.image->Layer->Screenr, w.canvas.get(), w.canvas->R.Min, nullptr, ZP,
                 S);
    expectsame(unloaded(w.image.get()).get(), w.canvas.get());
  }
  expectsame(unloaded(screen.Image).get(), want.get());
}

TEST_F(Windows, KeepWhatIsDrawnOnThem) {
  Image fill = solid(0x336699FF);
  for (int round = 0; round < 60 && !HasFatalFailure(); round++) {
    const uint32_t formats[] = {XRGB32, GREY1, RGB16, GREY4};
    Image image = make(Rect(0, 0, 64, 60), formats[round % 4], 0x336699FF);
    screen = {.Image = image.get(), .Fill = fill.get()};
    for (int n = 0; n < 60 && !HasFatalFailure(); n++) {
      step();
      if (n % 4 == 0) check();
    }
    while (!windows.empty()) close(0);
    check();
  }
}

// The screen is a window itself, with another one half over it.
TEST_F(Windows, MayLieOnAWindow) {
  Image fill = solid(0x336699FF);
  for (int round = 0; round < 30 && !HasFatalFailure(); round++) {
    Image image = make(Rect(0, 0, 64, 60), round % 2 ? XRGB32 : GREY1);
    Memscreen below = {.Image = image.get()};
    auto parent = Memlalloc(&below, Rect(3, 5, 60, 70), nullptr, {}, 0x336699FF);
    auto cover = Memlalloc(&below, Rect(20, 20, 40, 50), nullptr, {}, DWhite);
    ASSERT_TRUE(parent && cover);
    ASSERT_TRUE(Memlorigin(parent->get(), {0, 0}, {3, 5}));
    screen = {.Image = parent->get(), .Fill = fill.get()};
    for (int n = 0; n < 60 && !HasFatalFailure(); n++) {
      if (n % 7 == 0) Memltofront(from(0, 1) ? parent->get() : cover->get());
      step();
      if (n % 4 == 0) check();
    }
    while (!windows.empty()) close(0);
    check();
    Memldelete(std::move(*cover));
    Memldelete(std::move(*parent));
  }
}

// --- Single windows on a white screen.

class Layers : public Windows {
 protected:
  Layers() : image(make(Rect(0, 0, 40, 40), GREY8, DWhite)) { screen.Image = image.get(); }

  Image alloc(const Rectangle& r, uint32_t val = DBlack) {
    auto i = Memlalloc(&screen, r, nullptr, {}, val);
    EXPECT_TRUE(i) << i.err().text();
    return std::move(*i);
  }
  // A window that notes what it is asked to repaint.
  Image refreshed(const Rectangle& r) {
    auto note = [](Memimage* dst, const Rectangle& r, const std::any& value) {
      if (value.has_value()) std::any_cast<Layers*>(value)->asked.emplace_back(dst, r);
    };
    auto i = Memlalloc(&screen, r, note, this, DNofill);
    EXPECT_TRUE(i) << i.err().text();
    return std::move(*i);
  }

  Image image;
  std::vector<std::pair<Memimage*, Rectangle>> asked;
};

TEST_F(Layers, AreRepaintedByTheirOwnersWithoutASaveArea) {
  Image w = refreshed(Rect(10, 10, 30, 30));
  EXPECT_TRUE(asked.empty());
  EXPECT_TRUE(isset(image.get(), 20, 20));
  ASSERT_TRUE(Memlorigin(w.get(), ZP, {10, 10}));

  Image cover = alloc(Rect(20, 5, 50, 35));
  Memdraw(w.get(), w->R, Memwhite, ZP, nullptr, ZP, S);
  EXPECT_FALSE(isset(image.get(), 25, 20));
  Memldelete(std::move(cover));
  EXPECT_EQ(asked, (decltype(asked){{image.get(), Rect(10, 0, 20, 20)}}));

  // With new coordinates it comes to the front, and what shows then is asked for in those.
  asked.clear();
  cover = alloc(Rect(20, 5, 50, 35));
  ASSERT_TRUE(Memlorigin(w.get(), {100, 0}, {10, 10}));
  EXPECT_EQ(asked, (decltype(asked){{image.get(), Rect(110, 0, 120, 20)}}));
  Memldelete(std::move(cover));

  // With a save area from now on, which the owner fills for the last time.
  asked.clear();
  ASSERT_TRUE(Memlsetrefresh(w.get(), nullptr, {}));
  EXPECT_EQ(asked, (decltype(asked){{w.get(), w->R}}));
  Memldelete(alloc(Rect(0, 0, 40, 40)));
  EXPECT_EQ(asked.size(), 1u);
  EXPECT_TRUE(isset(image.get(), 12, 12));
  Memldelete(std::move(w));
}

TEST_F(Layers, AreStackedAsListed) {
  std::vector<Image> w;
  std::vector<Memimage*> p;
  for (int k = 0; k < 4; k++) p.push_back(w.emplace_back(alloc(Rect(k, k, 20, 20))).get());
  auto order = [&] {
    std::vector<Memimage*> list;
    for (Memimage* i = screen.Frontmost; i; i = i->Layer->Rear) list.push_back(i);
    return list;
  };
  using List = std::vector<Memimage*>;
  EXPECT_EQ(order(), (List{p[3], p[2], p[1], p[0]}));
  Memltofrontn(List{p[0], p[2], p[1]});
  EXPECT_EQ(order(), (List{p[0], p[2], p[1], p[3]}));
  Memltorearn(List{p[0], p[1]});
  EXPECT_EQ(order(), (List{p[2], p[3], p[1], p[0]}));
  Memltofrontn({});
  Memltorearn({});

  // Freed, not deleted: the screen keeps its pixels.
  for (Image& i : w) Memlfree(std::move(i));
  EXPECT_EQ(order(), List{});
  EXPECT_FALSE(isset(image.get(), 10, 10));
}

TEST_F(Layers, SayWhyTheyCannotBe) {
  EXPECT_FALSE(Memlalloc(&screen, Rect(5, 5, 5, 9), nullptr, {}, DBlack));
  Image w = alloc(Rect(0, 0, 9, 9));
  EXPECT_EQ(Memlorigin(w.get(), ZP, {1 << 30, 0}).err().text(), "bad rectangle");
  EXPECT_EQ(w->Layer->Screenr, Rect(0, 0, 9, 9));
  Memldelete(std::move(w));
}

// Each one is compared with all others whenever one comes or goes.
TEST_F(Layers, CountWhatManyOfThemCost) {
  std::vector<Image> w;
  auto alloc = [&](int k) {
    const Rectangle r = Rect(0, 0, 1, 1) + Point{k % 20 * 2, k / 20 * 2};
    w.push_back(std::move(*Memlalloc(&screen, r, Memlnorefresh, {}, DNofill)));
  };
  Allowance = 1 << 21;
  EXPECT_THROW(for (int k = 0; k < 400; k++) alloc(k), Fault);
  Allowance = Unlimited;
  EXPECT_GT(w.size(), 100u);
  for (Image& i : w) Memlfree(std::move(i));
  EXPECT_EQ(screen.Frontmost, nullptr);
}

TEST_F(Layers, NestOnlySoDeep) {
  std::vector<std::unique_ptr<Memscreen>> screens;
  std::vector<Image> w, covers;
  Memscreen* s = &screen;
  for (;;) {
    auto i = Memlalloc(s, Rect(0, 0, 30, 30), nullptr, {}, DBlack);
    if (!i) break;
    covers.push_back(std::move(*Memlalloc(s, Rect(10, 10, 20, 20), nullptr, {}, DBlack)));
    s = screens.emplace_back(new Memscreen{.Image = i->get()}).get();
    w.push_back(std::move(*i));
  }
  EXPECT_GT(w.size(), 10u);
  Memdraw(w.back().get(), w.back()->R, Memwhite, ZP, nullptr, ZP, S);
  EXPECT_TRUE(isset(image.get(), 9, 9));
  EXPECT_FALSE(isset(image.get(), 10, 10));
  while (!w.empty()) {
    Memldelete(std::move(covers.back()));
    covers.pop_back();
    Memldelete(std::move(w.back()));
    w.pop_back();
  }
}

}  // namespace
}  // namespace memlayer
