// The windows of a screen: a list from front to back.
//
// What the screen shows of a window is nowhere else; what it hides is in the window's
// save area. So before a window is covered, the part that will be hidden is copied
// from the screen ("hidden"), and after it is uncovered that part is copied back
// ("exposed"). All restacking is one step, repeated: a window passes the one in front
// of it. Moving and deleting are made from restacking.

#include "pkg/memlayer/memlayer.h"

namespace memlayer {
namespace {

// A window on a window on a window: each one costs stack when the innermost is drawn on.
constexpr int Maxnesting = 100;

Memlayer& layer(const Memimage* i) { return *i->Layer; }

// The part of a screen's image on which windows show.
Rectangle visible(const Memscreen* s) {
  Rectangle r = s->Image->R;
  return Rectclip(&r, s->Image->Clipr) ? r : ZR;
}

void unlink(Memimage* i) {
  Memlayer& l = layer(i);
  (l.Front ? layer(l.Front).Rear : l.Screen->Frontmost) = l.Rear;
  (l.Rear ? layer(l.Rear).Front : l.Screen->Rearmost) = l.Front;
}

// Puts a window behind another one, or at the front.
void link(Memimage* i, Memimage* front) {
  Memlayer& l = layer(i);
  l.Front = front;
  l.Rear = front ? layer(front).Rear : l.Screen->Frontmost;
  (l.Front ? layer(l.Front).Rear : l.Screen->Frontmost) = i;
  (l.Rear ? layer(l.Rear).Front : l.Screen->Rearmost) = i;
}

// Finds out which windows are wholly visible. That must not fail, so its steps are counted
// without a look at the limit.
void setclear(Memscreen* s) {
  const Rectangle screenr = visible(s);
  for (Memimage* i = s->Rearmost; i; i = layer(i).Front) {
    Memlayer& l = layer(i);
    l.Clear = Rectinrect(l.Screenr, screenr);
    for (Memimage* f = l.Front; f && l.Clear; f = layer(f).Front, Allowance--)
      l.Clear = !RectXrect(l.Screenr, layer(f).Screenr);
  }
}

// Owns a window in a list, which it leaves first, also when a draw throws.
struct Unlink {
  void operator()(Memimage* i) const {
    Memscreen* s = layer(i).Screen;
    unlink(i);
    setclear(s);
    delete i;
  }
};
using Listed = std::unique_ptr<Memimage, Unlink>;

// Brings a window before the one in front of it. With fill, what shows now is painted.
void pass(Memimage* i, bool fill) {
  spend(10);
  Memimage* f = layer(i).Front;
  Rectangle common = layer(i).Screenr;
  bool covers = Rectclip(&common, layer(f).Screenr);
  if (covers) {
    Memlhide(f, common);
    layer(f).Clear = false;
  }
  unlink(i);
  link(i, layer(f).Front);
  if (covers && fill) Memlexpose(i, common);
}

void tofront(Memimage* i, Memimage* front, bool fill) {
  while (layer(i).Front != front) pass(i, fill);
}
void torear(Memimage* i, Memimage* rear) {
  while (layer(i).Rear != rear) pass(layer(i).Rear, true);
}

// The image that paints new windows: one pixel that fills the plane.
Result<Memimage*> paint(uint32_t chan, uint32_t val) {
  static Memimage* paint;
  if (!paint) {
    auto image = Allocmemimage(Rect(0, 0, 1, 1), RGBA32);
    if (!image) return image.err();
    paint = image->release();
    paint->Flags |= Frepl;
    paint->Clipr = Memopaque->Clipr;
  }
  if (Err err = Memsetchan(paint, chan)) return err;
  Memfillcolor(paint, val);
  return paint;
}

// Cuts r to `middle`, which it overlaps, and gives the parts cut off to part().
template <class Part>
void cut(Rectangle* r, const Rectangle& middle, Part part) {
  if (middle.Max.Y < r->Max.Y) {
    part({{r->Min.X, middle.Max.Y}, r->Max});
    r->Max.Y = middle.Max.Y;
  }
  if (r->Min.Y < middle.Min.Y) {
    part({r->Min, {r->Max.X, middle.Min.Y}});
    r->Min.Y = middle.Min.Y;
  }
  if (middle.Max.X < r->Max.X) {
    part({{middle.Max.X, r->Min.Y}, r->Max});
    r->Max.X = middle.Max.X;
  }
  if (r->Min.X < middle.Min.X) {
    part({r->Min, {middle.Min.X, r->Max.Y}});
    r->Min.X = middle.Min.X;
  }
}

}  // namespace

std::vector<Layerpiece> Memlayerop_(Memimage* i, Rectangle r) {
  const Memlayer& l = layer(i);
  Memimage* screen = l.Screen->Image;
  if (!Rectclip(&r, l.Screenr)) return {};
  if (l.Clear) return {{screen, r, l.Delta}};

  std::vector<Layerpiece> pieces;
  auto hidden = [&](const Rectangle& part) {
    if (l.Save) pieces.push_back({l.Save.get(), part - l.Delta, ZP});
  };
  const Rectangle screenr = visible(l.Screen);
  if (!RectXrect(r, screenr)) {
    hidden(r);
    return pieces;
  }
  cut(&r, screenr, hidden);

  // Each part is compared with the windows from one on; those before don't touch it.
  struct Part {
    Rectangle r;
    Memimage* front;
  };
  std::vector<Part> parts = {{r, l.Screen->Frontmost}};
  while (!parts.empty()) {
    Part p = parts.back();
    parts.pop_back();
    spend(20);
    for (; p.front != i && !RectXrect(p.r, layer(p.front).Screenr); p.front = layer(p.front).Rear)
      spend(1);
    if (p.front == i) {
      pieces.push_back({screen, p.r, l.Delta});
      continue;
    }
    const Memlayer& front = layer(p.front);
    cut(&p.r, front.Screenr, [&](const Rectangle& part) { parts.push_back({part, front.Rear}); });
    hidden(p.r);
  }
  return pieces;
}

void Memlhide(Memimage* i, Rectangle screenr) {
  Memimage* save = layer(i).Save.get();
  if (!save) return;
  for (const Layerpiece& p : Memlayerop_(i, screenr))
    if (p.dst != save) Memdraw(save, p.r - p.delta, p.dst, p.r.Min, nullptr, p.r.Min, S);
}

void Memlexpose(Memimage* i, Rectangle screenr) {
  const Memlayer& l = layer(i);
  for (const Layerpiece& p : Memlayerop_(i, screenr)) {
    if (p.dst == l.Save.get()) continue;
    Rectangle r = p.r - p.delta;
    if (l.Save)
      Memdraw(p.dst, p.r, l.Save.get(), r.Min, nullptr, r.Min, S);
    else if (l.refreshfn)
      l.refreshfn(p.dst, r, l.Refreshptr);
  }
}

Result<std::unique_ptr<Memimage>> Memlalloc(Memscreen* s, const Rectangle& screenr,
                                            Refreshfn refreshfn, std::any refreshptr,
                                            uint32_t val) {
  const Memimage* screen = s->Image;
  int nesting = 0;
  for (const Memimage* i = screen; i->Layer; i = layer(i).Screen->Image)
    if (++nesting > Maxnesting) return Err("windows are nested too deeply");

  auto window = Sharememimage(screen, screenr);
  if (!window) return window;
  Memimage* i = window->get();
  i->Layer = std::make_unique<Memlayer>();
  Memlayer& l = layer(i);
  l.Screenr = screenr;
  l.Screen = s;
  l.refreshfn = refreshfn;
  if (!refreshfn) {
    auto save = Allocmemimage(screenr, screen->Chan);
    if (!save) return save;
    Memfillcolor(save->get(), val);
    l.Save = std::move(*save);
  }

  link(i, s->Rearmost);
  Listed listed(window->release());
  tofront(i, nullptr, val != DNofill);
  setclear(s);
  l.Refreshptr = std::move(refreshptr);  // until here there was nobody to repaint it
  if (val != DNofill) {
    auto colour = paint(i->Chan, val);
    if (!colour) return colour.err();
    Memdraw(i, i->R, *colour, i->R.Min, nullptr, i->R.Min, S);
  }
  return std::unique_ptr<Memimage>(listed.release());
}

void Memldelete(std::unique_ptr<Memimage> i) {
  Listed window(i.release());
  Memlayer& l = layer(window.get());
  l.Save = nullptr;  // nothing of it needs to be kept on the way back
  l.Refreshptr.reset();
  Memltorear(window.get());

  // What only this window covered.
  Memimage* fill = l.Screen->Fill;
  if (!fill) return;
  window->Clipr = window->R;
  Memdraw(window.get(), window->R, fill, window->R.Min, nullptr, window->R.Min, S);
}

void Memlfree(std::unique_ptr<Memimage> i) { Listed window(i.release()); }

void Memltofront(Memimage* i) { Memltofrontn({&i, 1}); }

void Memltofrontn(std::span<Memimage* const> ip) {
  if (ip.empty()) return;
  Memimage* front = nullptr;
  for (Memimage* i : ip) {
    tofront(i, front, true);
    front = i;
  }
  setclear(layer(front).Screen);
}

void Memltorear(Memimage* i) { Memltorearn({&i, 1}); }

void Memltorearn(std::span<Memimage* const> ip) {
  if (ip.empty()) return;
  Memimage* rear = nullptr;
  for (Memimage* i : ip) {
    torear(i, rear);
    rear = i;
  }
  setclear(layer(rear).Screen);
}

Result<bool> Memlorigin(Memimage* i, Point log, Point scr) {
  Memlayer& l = layer(i);
  Memscreen* s = l.Screen;
  const Rectangle oldr = l.Screenr, newr = oldr + (scr - oldr.Min);
  const Rectangle newR = i->R + (log - i->R.Min);
  if (newr == oldr && newR == i->R) return false;
  if (Badrect(newr) || Badrect(newR)) return Err("bad rectangle");

  // New coordinates: the save area has the same. They come first, so that what shows now is
  // repainted in them.
  if (newR != i->R && l.Save) {
    auto save = Allocmemimage(newR, i->Chan);
    if (!save) return save.err();
    if (!l.Clear) Memimagedraw(save->get(), newR, l.Save.get(), i->R.Min, nullptr, ZP, S);
    l.Save = std::move(*save);
  }
  i->Clipr += log - i->R.Min;
  i->R = newR;
  l.Delta = oldr.Min - log;
  Memltofront(i);
  const bool wasclear = l.Clear;
  if (newr == oldr) return false;

  // A shadow window holds the old place. As it comes to the front, the windows that it
  // covers save their pixels there, this one too; as it goes, they show them again.
  auto alloc = Memlalloc(s, oldr, Memlnorefresh, {}, DNofill);
  if (!alloc) return alloc.err();
  Listed shadow(alloc->release());
  unlink(i);
  link(i, nullptr);
  layer(shadow.get()).Clear = false;

  for (Memimage* behind = layer(shadow.get()).Rear; behind; behind = layer(behind).Rear) {
    Rectangle common = newr;
    if (!Rectclip(&common, layer(behind).Screenr)) continue;
    Memlhide(behind, common);
    layer(behind).Clear = false;
  }
  l.Screenr = newr;
  l.Delta = scr - log;
  l.Clear = Rectinrect(newr, visible(s));
  if (wasclear)
    Memdraw(s->Image, newr, s->Image, oldr.Min, nullptr, ZP, S);
  else
    Memlexpose(i, newr);
  Memldelete(std::unique_ptr<Memimage>(shadow.release()));
  return true;
}

bool Memlsetrefresh(Memimage* i, Refreshfn fn, std::any value) {
  Memlayer& l = layer(i);
  if (l.refreshfn && !fn) {
    auto save = Allocmemimage(i->R, i->Chan);
    if (!save) return false;
    l.Save = std::move(*save);
    l.refreshfn(i, i->R, l.Refreshptr);  // paints the hidden parts into the save area
  } else {
    l.Save = nullptr;
  }
  l.refreshfn = fn;
  l.Refreshptr = std::move(value);
  return true;
}

void Memlnorefresh(Memimage*, const Rectangle&, const std::any&) {}

}  // namespace memlayer
