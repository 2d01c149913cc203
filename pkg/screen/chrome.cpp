// The chrome: buttons on a touch screen, around the kernel's. They are drawn into one
// image as large as the window, with a hole where the kernel's screen shows through.
//
// A finger belongs to whatever it went down on until it lifts: to a button, to an island,
// to bare chrome, which swallows it, or to the gestures that make a mouse of it. Those ask
// for the mouse buttons on the chrome themselves, because their fingers are part of a
// gesture.
//
// A finger held still becomes a long press. A ring that fills around it says when.

#include <algorithm>
#include <cmath>

#include "pkg/screen/kscreen.h"

namespace screen {

using draw::Dx;
using draw::Dy;
using draw::Rect;
using namespace std::chrono_literals;

namespace {

constexpr int32_t kChromeLayer = 1, kRingLayer = 2;

bool selects(ctl c) { return ctlButton1 <= c && c <= ctlButton3; }

const button* buttonat(const layout& l, float x, float y) {
  const Point p{int64_t(std::floor(x)), int64_t(std::floor(y))};
  const auto b =
      std::ranges::find_if(l.buttons, [&](const button& b) { return draw::Ptinrect(p, b.r); });
  return b == l.buttons.end() ? nullptr : &*b;
}

bool lit(const screen& s, const button& b) {
  for (const auto& [slot, finger] : s.ch.fingers)
    if (finger.b.c == b.c && finger.b.key.label == b.key.label) return true;
  if (selects(b.c)) return s.ch.held >> b.c & 1;
  return b.c == ctlKeyboard ? s.ch.kbwant : s.keys.stateof(b.key) != stickyOff;
}

void drawkeyboardicon(painter& p, const Rectangle& r, float d, colour c) {
  auto len = [d](float v) { return int64_t(v * d); };
  const int64_t w = len(26), h = len(17);
  const int64_t x0 = r.Min.X + (Dx(r) - w) / 2, y0 = r.Min.Y + (Dy(r) - h) / 2;
  p.roundframe(Rect(x0, y0, x0 + w, y0 + h), 3 * d, 1.8f * d, c);
  for (int row = 0; row < 2; row++)
    for (int column = 0; column < 5; column++)
      p.disc(float(x0) + (5 + 4 * float(column)) * d, float(y0) + (5 + 4 * float(row)) * d,
             1.3f * d, c);
  p.roundrect(Rect(x0 + len(7), y0 + len(12.5), x0 + w - len(7), y0 + len(14.5)), d, c);
}

void drawkey(painter& p, const Rectangle& r, const barkey& key, float d, colour c, bool locked) {
  if (key.page) {
    const float x = float(r.Min.X + r.Max.X) / 2, y = float(r.Min.Y + r.Max.Y) / 2;
    for (float at : {-6.0f, 0.0f, 6.0f}) p.disc(x + at * d, y, 1.8f * d, c);
    return;
  }
  p.label(r, key.label, labelfits(key.label, int(15 * d), Dx(r) - int64_t(4 * d)), c);
  if (!locked) return;
  const int64_t third = Dx(r) / 3, top = r.Max.Y - int64_t(6 * d);
  p.roundrect(
      Rect(r.Min.X + third, top, r.Max.X - third, top + std::max<int64_t>(int64_t(2 * d), 2)), d,
      colourpal.lock);
}

void drawbutton(painter& p, const screen& s, const button& b) {
  const float d = s.laidout->in.density;
  const bool key = b.c == ctlBarKey, onbar = key || draw::Rectinrect(b.r, s.laidout->bar);
  p.rect(b.r, onbar ? colourpal.bar : colourpal.strip);
  const Rectangle r = onbar ? draw::Insetrect(b.r, topixels(1.5f, d)) : b.r;

  const bool on = lit(s, b);
  const colour label = on ? colourpal.labelLit : colourpal.label;
  p.roundrect(r, (key ? 6 : 9) * d, on ? colourpal.faceLit : key ? colourpal.key : colourpal.face);
  if (key) {
    drawkey(p, r, b.key, d, label, s.keys.stateof(b.key) == stickyLocked);
  } else if (b.c == ctlKeyboard) {
    drawkeyboardicon(p, r, d, label);
  } else {
    const char number = char('0' + b.c);
    p.label(r, {&number, 1}, int(20 * d), label);
  }
}

RGBA renderchrome(const screen& s) {
  const layout& l = *s.laidout;
  RGBA img(l.in.pw, l.in.ph);
  painter p(img);
  p.rect(img.bounds(), colourpal.strip);
  img.clear(l.screen, {});
  p.rect(l.bar, colourpal.bar);
  for (const button& b : l.buttons) drawbutton(p, s, b);
  return img;
}

colour ringfill(float c) {
  auto mix = [c](int s, int e) { return uint8_t(float(s) + float(e - s) * c + 0.5f); };
  const colour s = colourpal.ringStart, e = colourpal.ringEnd;
  return {mix(s.r, e.r), mix(s.g, e.g), mix(s.b, e.b), 255};
}

}  // namespace

RGBA renderring(float frac, float d) {
  constexpr float circle = 6.2832f, outline = 2;
  const float radius = 46 * d, width = 23 * d, inside = width - 2 * outline * d;
  const int64_t n = int64_t((radius + width) * 2) + 4;
  const float middle = float(n) / 2, c = std::clamp(frac, 0.0f, 1.0f);
  RGBA img(n, n);
  painter p(img);
  p.arc(middle, middle, radius, width, 0, circle, colourpal.ringEdge);
  p.arc(middle, middle, radius, inside, 0, circle, colourpal.ringTrack);
  p.arc(middle, middle, radius, inside, 0, circle * c, ringfill(c));

  const float opacity = 0.5f + 0.5f * std::clamp((c - 0.2f) / 0.8f, 0.0f, 1.0f);
  if (opacity < 1 && !lowcolour().On) {
    auto fade = [opacity](uint8_t v) { return uint8_t(float(v) * opacity + 0.5f); };
    for (colour& v : img.px) v = {fade(v.r), fade(v.g), fade(v.b), fade(v.a)};
  }
  return img;
}

// ---- Drawing ----

void screen::drawchrome(bool all) {
  if (!laidout || !laidout->in.chrome || d.Overlaid()) return hide(d.chrome, kChromeLayer);
  const layout& l = *laidout;
  if (l.in.pw <= 0 || l.in.ph <= 0) return;

  if (!all && ch.img.bounds() == Rect(0, 0, l.in.pw, l.in.ph)) {
    painter p(ch.img);
    for (const button& b : l.buttons) {
      drawbutton(p, *this, b);
      copyrgba(d.chrome, ch.img, b.r);
    }
    return;
  }

  ch.img = renderchrome(*this);
  painter p(ch.img);
  if (external.ID) drawtrackpad(p, l);
  if (pans())
    for (const island& is : islands(l)) drawsliver(p, is, viewport(), l.in.density);
  show(d.chrome, ch.img, kChromeLayer, 0, 0);
}

void screen::updatering(Time now) {
  constexpr auto delay = 100ms, longpress = 500ms;
  const std::optional<sample> finger = touch.resting();
  if (!finger || !curlayout().in.chrome || d.Overlaid()) return hidering();

  const bool low = lowcolour().On;
  if (!ring.armed()) ring.arm(low ? 125ms : 33ms, [this](Time now) { updatering(now); });
  if (now - finger->t < delay) return;

  const float frac = std::chrono::duration<float>(now - finger->t) / longpress;
  drawring({finger->x, finger->y}, low ? std::ceil(4 * frac) / 4 : frac);
}

void screen::drawring(Vec at, float frac) {
  const RGBA img = renderring(frac, d.metrics().density);
  const double half = double(img.w) / 2;
  show(d.ring, img, kRingLayer, float(at.x - half), float(at.y - half),
       runtime::FramebufferVisible | runtime::FramebufferLinear);
  ch.ringon = true;
}

void screen::hidering() {
  ring.stop();
  if (std::exchange(ch.ringon, false)) hide(d.ring, kRingLayer);
}

// ---- Fingers ----

uint8_t screen::selectorhit(float x, float y) {
  const layout& l = curlayout();
  const button* b = l.in.chrome ? buttonat(l, x, y) : nullptr;
  return b && selects(b->c) ? b->c : 0;
}

void screen::touchinput(const Event& e, Time now) {
  const bool down = e.Phase == runtime::TouchDown;
  const auto finger = ch.fingers.find(e.Slot);
  if (finger != ch.fingers.end()) {
    if (e.Phase != runtime::TouchUp && e.Phase != runtime::TouchCancel) return;
    const chromefinger f = ch.fingers.extract(finger).mapped();
    return chromeup(f, e.Phase == runtime::TouchCancel, now);
  }
  if (pill.takes(e)) return pill.touch(e, now);
  if (down && chromedown(e, now)) return;

  // As on a trackpad, the finger moves the pointer from where that is.
  Event moved = e;
  pointer.touch(moved);
  gesture(moved, now);
}

// Whether the chrome takes the finger.
bool screen::chromedown(const Event& e, Time now) {
  const layout& l = curlayout();
  if (!l.in.chrome) return false;
  const button* hit = buttonat(l, e.X, e.Y);
  if (!hit) {
    if (const std::optional<island> is = pill.islandat(e.X, e.Y)) {
      ch.fingers[e.Slot] = {{ctlIsland}, now, *is};
      return true;
    }
    if (draw::Ptinrect({int64_t(e.X), int64_t(e.Y)}, l.screen)) return false;
    ch.fingers[e.Slot] = {{}, now, {}};
    return true;
  }
  if (selects(hit->c)) return false;

  const button b = *hit;  // the layout may change
  ch.fingers[e.Slot] = {b, now, {}};
  if (b.c == ctlBarKey) keys.down(b.key, now);
  drawchrome(false);
  return true;
}

void screen::chromeup(const chromefinger& f, bool cancelled, Time now) {
  if (f.b.c == ctlIsland) {
    if (!cancelled) pill.open(f.is);
    return;
  }
  if (f.b.c == ctlKeyboard && !cancelled) {
    if (lowcolour().On && now - f.down >= 500ms)
      greys.refresh();
    else
      setkeyboard(!ch.kbwant);
  }
  if (f.b.key.key) keys.up(f.b.key);
  drawchrome(false);
}

void screen::setkeyboard(bool on) {
  ch.kbwant = on;
  if (touchdevice()) d.host.SetTextInputPlain(on);
}

}  // namespace screen
