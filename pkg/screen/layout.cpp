// The layout: first what is free of cut-outs, keyboard and hinge, then the buttons.
//
// Buttons go into the strips outside the safe area, where the kernel's screen could not
// be. Those that find no place there move to the key bar, or to a row of their own that
// takes its room from the screen.
//
// Lengths are designed in points and rounded in single precision.

#include "pkg/screen/layout.h"

#include <algorithm>
#include <cstdlib>

#include "pkg/screen/kscreen.h"

namespace screen {

using draw::Dx;
using draw::Dy;
using draw::Rect;

namespace {

constexpr float kMinButton = 44, kMaxButton = 52, kGap = 6;
constexpr float kCorner = 32;       // free at the ends of a strip
constexpr float kReserved = 52;     // height of a row of its own
constexpr float kBarHeight = 50;    // of the key bar
constexpr float kIslandInset = 54;  // a top inset from here on belongs to an island
constexpr ctl stripcontrols[] = {ctlButton1, ctlButton2, ctlButton3, ctlKeyboard};

Rectangle canon(int64_t x0, int64_t y0, int64_t x1, int64_t y1) {
  return draw::Canonrect(Rect(x0, y0, x1, y1));
}
bool overlap(const Rectangle& a, const Rectangle& b) {
  return !empty(a) && !empty(b) && draw::RectXrect(a, b);
}

struct Strip {
  Rectangle r;
  bool vertical;
  int64_t thick;
};

// The hinge of a device that it splits in two.
std::optional<Rectangle> foldsplit(const layoutin& in) {
  if (in.fold.Posture == runtime::FoldNone || !in.fold.Separating) return {};
  const runtime::Rect& a = in.fold.Area;
  auto span = [](int64_t from, int64_t length) {
    return std::pair(from, from + (length ? length : 1));
  };
  auto [x0, x1] = span(a.X, a.W);
  auto [y0, y1] = span(a.Y, a.H);
  Rectangle hinge = in.fold.Vertical ? canon(x0, 0, x1, in.ph) : canon(0, y0, in.pw, y1);
  if (!draw::Rectclip(&hinge, Rect(0, 0, in.pw, in.ph))) return {};
  return hinge;
}

// The part of the safe area on the better side of the hinge.
Rectangle foldside(const Rectangle& safe, const Rectangle& hinge, bool vertical) {
  if (!vertical) {
    const Rectangle above =
        Rect(safe.Min.X, safe.Min.Y, safe.Max.X, std::min(hinge.Min.Y, safe.Max.Y));
    return !empty(above)
               ? above
               : Rect(safe.Min.X, std::max(hinge.Max.Y, safe.Min.Y), safe.Max.X, safe.Max.Y);
  }
  const Rectangle left =
      Rect(safe.Min.X, safe.Min.Y, std::min(hinge.Min.X, safe.Max.X), safe.Max.Y);
  const Rectangle right =
      Rect(std::max(hinge.Max.X, safe.Min.X), safe.Min.Y, safe.Max.X, safe.Max.Y);
  if (empty(left) && empty(right)) return safe;
  return Dx(right) > Dx(left) ? right : left;
}

class Maker {
 public:
  explicit Maker(const layoutin& in) : l{.in = in} {}
  layout make();

 private:
  int64_t pt(float v) const { return l.in.pt(v); }
  int64_t slotsize(const Strip& s) const {
    return std::max(pt(kMinButton), std::min(pt(kMaxButton), s.thick - pt(12)));
  }
  void stripslots(const Strip& s);
  bool coverslots(const Strip& s);
  void reserved(const Rectangle& row, std::span<const ctl> controls, float corner);
  void keyboardrows(std::span<const ctl> overflow);
  void bottomrow(std::span<const ctl> overflow);
  void shrink(int64_t bottom) { l.screen.Max.Y = std::min(l.screen.Max.Y, bottom); }
  bool onhinge(const Rectangle& r) const {
    return hinge && overlap(r, draw::Insetrect(*hinge, -pt(kGap)));
  }

  layout l;
  std::optional<Rectangle> hinge;
  bool tabletop = false;  // the lower half lies on the table
  bool kbshown = false;
  int64_t usable = 0;  // the lower edge of what the soft keyboard leaves
  int64_t bartop = 0;
  std::vector<Rectangle> slots;
};

// Square slots along a strip, on both sides of its middle, where the camera is.
void Maker::stripslots(const Strip& s) {
  const int64_t least = pt(kMinButton), gap = pt(kGap), length = s.vertical ? Dy(s.r) : Dx(s.r);
  const int64_t cut = s.thick >= pt(kIslandInset) ? pt(68) : pt(110);
  const bool island = !s.vertical && s.r.Min.Y == 0 && s.thick >= pt(kIslandInset);
  const int64_t corner = island ? pt(26) : pt(kCorner);
  int64_t end = length - corner;
  if (s.vertical && kbshown && bartop < end) end = bartop - gap;

  struct Segment {
    int64_t from, to;
    int64_t length() const { return to - from; }
  };
  const Segment segments[] = {{corner, std::min(length / 2 - cut, end)}, {length / 2 + cut, end}};

  int64_t b = slotsize(s);
  for (const Segment& g : segments)
    if (const int64_t k = (g.length() + gap) / (least + gap); k > 0)
      b = std::max(least, std::min(b, (g.length() - gap * (k - 1)) / k));

  const int64_t across = island ? s.thick - pt(3) - b : (s.thick - b) / 2;
  for (const Segment& g : segments) {
    const int64_t k = (g.length() + gap) / (b + gap);
    int64_t at = g.from + (g.length() - b * k - gap * (k - 1)) / 2;
    for (int64_t i = 0; i < k; i++, at += b + gap) {
      const Point corner =
          s.vertical ? Point{s.r.Min.X + across, at} : Point{at, s.r.Min.Y + across};
      slots.push_back({corner, corner + Point{b, b}});
    }
  }
}

// The four controls above one another, the keyboard's lowest; false without room.
bool Maker::coverslots(const Strip& s) {
  const int64_t b = slotsize(s), gap = pt(kGap), length = Dy(s.r), corner = pt(kCorner);
  const int64_t bottom = kbshown && bartop < length - corner ? bartop - gap : length - corner;
  if (bottom - corner < 4 * b + 3 * gap) return false;
  const int64_t x = s.r.Min.X + (s.thick - b) / 2;
  for (int64_t step : {1, 2, 3, 0}) {
    const int64_t top = bottom - b - step * (b + gap);
    slots.push_back(Rect(x, top, x + b, top + b));
  }
  return true;
}

// Controls in a row: the keyboard's at its right end, the others from the left.
void Maker::reserved(const Rectangle& row, std::span<const ctl> controls, float corner) {
  const int64_t b = pt(kMinButton), step = b + pt(kGap), top = row.Min.Y + pt(4);
  int64_t left = row.Min.X + pt(corner), right = row.Max.X - pt(corner);
  std::vector<button> last;
  for (ctl c : controls) {
    if (c == ctlKeyboard) continue;
    l.buttons.push_back({c, Rect(left, top, left + b, top + b)});
    left += step;
  }
  for (size_t i = controls.size(); i-- > 0;) {
    if (controls[i] != ctlKeyboard) continue;
    last.insert(last.begin(), {ctlKeyboard, Rect(right - b, top, right, top + b)});
    right -= step;
  }
  l.buttons.insert(l.buttons.end(), last.begin(), last.end());
}

// The key bar above the soft keyboard, and a row above that for what does not fit it.
void Maker::keyboardrows(std::span<const ctl> overflow) {
  const layoutin& in = l.in;
  const int64_t e = in.safe.Min.X, x = in.safe.Max.X;
  l.bar =
      canon(std::max(e, in.kb.Min.X), bartop, std::min(x, std::max(in.kb.Max.X, e + 1)), usable);
  if (Dx(l.bar) <= 0) l.bar = canon(e, bartop, x, usable);
  shrink(bartop);

  const std::vector<ctl> rest = barlayout(in, l.bar, {overflow.begin(), overflow.end()}, l.buttons);
  if (rest.empty()) return;
  const Rectangle row = canon(e, bartop - pt(kReserved), x, bartop);
  reserved(row, rest, 6);
  shrink(row.Min.Y);
}

void Maker::bottomrow(std::span<const ctl> overflow) {
  const layoutin& in = l.in;
  if (tabletop) {
    const int64_t top = std::min(hinge->Max.Y + pt(kGap), in.ph);
    return reserved(canon(in.safe.Min.X, top, in.safe.Max.X, std::min(top + pt(kReserved), in.ph)),
                    overflow, kCorner);
  }
  const int64_t height = std::max(in.ph - in.safe.Max.Y, pt(kReserved));
  const Rectangle row = canon(0, in.ph - height, in.pw, in.ph);
  shrink(row.Min.Y);
  reserved(row, overflow, kCorner);
  std::erase_if(l.buttons, [&](const button& b) { return onhinge(b.r); });
}

layout Maker::make() {
  layoutin& in = l.in;
  if (!(in.density > 0)) in.density = 1;
  const Rectangle window = Rect(0, 0, in.pw, in.ph);
  if (!draw::Rectclip(&in.safe, window)) in.safe = window;
  const int64_t left = in.safe.Min.X, top = in.safe.Min.Y, right = in.safe.Max.X,
                bottom = in.safe.Max.Y;

  l.screen = in.safe;
  hinge = foldsplit(in);
  if (hinge) {
    tabletop = !in.fold.Vertical;
    l.screen = foldside(in.safe, *hinge, in.fold.Vertical);
  }

  // A keyboard that floats, or that would leave next to nothing, takes no room.
  kbshown =
      in.keyboard && Dy(in.kb) > 0 && in.kb.Max.Y >= in.ph - pt(2) && Dy(in.kb) <= in.ph * 7 / 10;
  usable = kbshown ? std::clamp<int64_t>(in.kb.Min.Y, 0, in.ph) : in.ph;

  if (!in.chrome) {
    if (kbshown) l.screen.Max.Y = std::max(std::min(l.screen.Max.Y, usable), l.screen.Min.Y + 1);
    return std::move(l);
  }
  bartop = kbshown ? std::max<int64_t>(usable - pt(kBarHeight), 0) : usable;

  const Strip strips[] = {
      {canon(0, 0, in.pw, top), false, top},
      {canon(0, 0, left, in.ph), true, left},
      {canon(right, 0, in.pw, in.ph), true, in.pw - right},
      {canon(0, bottom, in.pw, in.ph), false, kbshown ? 0 : in.ph - bottom},
  };
  for (const Strip& s : strips) {
    if (s.thick < pt(kMinButton)) continue;
    if (!(s.vertical && in.cover && coverslots(s))) stripslots(s);
  }
  std::erase_if(slots, [&](const Rectangle& r) {
    return onhinge(r) || (tabletop && r.Min.Y < hinge->Max.Y);
  });

  const size_t placed = std::min(slots.size(), std::size(stripcontrols));
  for (size_t i = 0; i < placed; i++) l.buttons.push_back({stripcontrols[i], slots[i]});
  const std::span overflow = std::span(stripcontrols).subspan(placed);
  if (kbshown)
    keyboardrows(overflow);
  else if (!overflow.empty())
    bottomrow(overflow);

  // Room for the handle of a screen that pans, where no inset has any.
  if (in.isvirtual && kbshown && top < pt(20)) l.screen.Max.Y -= pt(20);
  l.screen.Max.Y = std::max(l.screen.Max.Y, l.screen.Min.Y + 1);
  return std::move(l);
}

}  // namespace

layout computelayout(layoutin in) { return Maker(in).make(); }

std::string_view model() {
  static const char* const name = std::getenv("SIMULATOR_MODEL_IDENTIFIER");
  return name ? name : "";
}

// ---- The layout as it is now ----

// A phone with a small screen on its outside, which is in use.
static bool coverscreen(const Display::Metrics& m, const runtime::Fold& fold) {
  constexpr float kShortest = 600;  // points of a larger screen's shorter side
  return fold.Posture == runtime::FoldNone && model() == "iPhone19,4" && m.density > 0 &&
         m.pw > 0 && m.ph > 0 && float(std::min(m.pw, m.ph)) / m.density < kShortest;
}

bool screen::haschrome() const {
  if (!d.host.Has(runtime::CapabilityTouchInput) || d.tv()) return false;
  return opts.TouchButtons == TouchButtonsAuto ? touchdevice()
                                               : opts.TouchButtons == TouchButtonsOn;
}

struct layoutin screen::layoutin() {
  const Display::Metrics m = d.metrics();
  const Display::Insets insets = d.insets();
  struct layoutin in = {
      .pw = m.pw,
      .ph = m.ph,
      .density = m.density,
      .safe = d.tv() ? tv.area() : insets.safe,
      .keyboard = insets.kbshown,
      .kb = insets.kb,
      .fold = d.Fold(),
      .isvirtual = vsize != ScreenFit && !external.ID,
      .chrome = haschrome(),
      .page = keys.page,
  };
  in.cover = coverscreen(m, in.fold);
  return in;
}

const layout& screen::curlayout() {
  if (!laidout) laidout = computelayout(layoutin());
  return *laidout;
}

void screen::relayoutlocked() {
  const struct layoutin in = layoutin();
  const bool wide = in.ph < in.pw;
  if (landscape.value_or(wide) != wide && ch.kbwant && in.chrome) setkeyboard(false);
  if (in.pw > 0 && in.ph > 0) landscape = wide;
  const bool moved = extupdate(in.chrome);
  laidout = computelayout(in);
  pill.close();

  const Rectangle r = kernelrect(*laidout);
  const bool changed = !empty(r) && r != asked;
  if (changed) {
    asked = r;
    std::lock_guard lock(mu);
    fbr = r;
  }
  viewport();
  placescreen(*laidout);
  drawchrome(true);

  if (moved || changed) pointer.resized(moved);
  if (changed) q.Screenresize(r);
}

void screen::placescreen(const layout& l) {
  if (d.Overlaid()) return;
  const float f = fbscale();
  const auto [w, h] = d.fb.Size();
  double x = double(l.screen.Min.X), y = double(l.screen.Min.Y);
  if (pans()) {
    const struct viewport& v = viewport();
    x = double(v.win.Min.X) - v.ox * v.f;
    y = double(v.win.Min.Y) - v.oy * v.f;
  }
  // Made smaller, it would lose whole rows of pixels without smoothing.
  uint32_t flags = runtime::FramebufferVisible;
  if (f < 1) flags |= runtime::FramebufferLinear;
  d.fb.SetPlacement(flags, 0, float(x), float(y), float(w) * f, float(h) * f);
}

}  // namespace screen
