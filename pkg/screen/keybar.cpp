// The key bar sits above the soft keyboard and has the keys that this lacks. They go
// through the same translation as the host's own keyboard, as events of its kind.
//
// Its Ctrl and Alt stick: one tap holds them for the next key, wherever that comes from,
// and a double tap until the next one. The kernel sees them go down just before that key
// and up after it.

#include "pkg/screen/keybar.h"

#include <algorithm>

#include "base/text.h"
#include "pkg/kern/keys.h"
#include "pkg/screen/kscreen.h"

namespace screen {

using namespace std::chrono_literals;
using runtime::KeyScancodeMask;

namespace {

constexpr auto keyRepeatDelay = 400ms, keyRepeatEvery = 70ms;

constexpr uint32_t Del = runtime::KeyDelete, Right = KeyScancodeMask | 0x4F,
                   Left = KeyScancodeMask | 0x50, Down = KeyScancodeMask | 0x51,
                   Up = KeyScancodeMask | 0x52, Home = KeyScancodeMask | 0x4A,
                   PgUp = KeyScancodeMask | 0x4B, End = KeyScancodeMask | 0x4D,
                   PgDn = KeyScancodeMask | 0x4E, F1 = runtime::KeyF1;
constexpr uint32_t LeftCtl = KeyScancodeMask | 0xE0, LeftAlt = KeyScancodeMask | 0xE2,
                   RightAlt = KeyScancodeMask | 0xE6;

constexpr barkey barfixed[] = {{"Esc", runtime::KeyEscape},
                               {"Tab", runtime::KeyTab},
                               {"Ctrl", 0, runtime::ModLCtrl},
                               {"Alt", 0, runtime::ModLAlt},
                               {"Del", Del}};
constexpr barkey barpages[kBarPages][4] = {
    {{"←", Left}, {"↓", Down}, {"↑", Up}, {"→", Right}},
    {{"Home", Home}, {"End", End}, {"PgUp", PgUp}, {"PgDn", PgDn}},
    {{"F1", F1}, {"F2", F1 + 1}, {"F3", F1 + 2}, {"F4", F1 + 3}},
    {{"F5", F1 + 4}, {"F6", F1 + 5}, {"F7", F1 + 6}, {"F8", F1 + 7}},
    {{"F9", F1 + 8}, {"F10", F1 + 9}, {"F11", F1 + 10}, {"F12", F1 + 11}},
};
constexpr barkey barpagekey{.label = "⋯", .page = true};
constexpr int64_t kKeys = std::size(barfixed) + std::size(barpages[0]) + 1;

bool repeats(uint32_t key) {
  constexpr uint32_t keys[] = {Del, PgUp, PgDn, Left, Down, Up, Right};
  return std::ranges::count(keys, key) > 0;
}

Event keyevent(bool down, uint32_t key, uint16_t mod, bool repeat = false) {
  return {.Type = down ? EventKeyDown : EventKeyUp,
          .Key = key,
          .Mod = mod,
          .Down = down,
          .Repeat = repeat};
}

}  // namespace

std::vector<ctl> barlayout(const layoutin& in, const Rectangle& bar, std::vector<ctl> extra,
                           std::vector<button>& out) {
  const int64_t ew = in.pt(47);
  auto share = [&] { return (draw::Dx(bar) - ew * std::ssize(extra)) / kKeys; };
  std::vector<ctl> left;
  while (!extra.empty() && share() < in.pt(32)) {
    left.insert(left.begin(), extra.back());
    extra.pop_back();
  }

  int64_t x = bar.Min.X;
  const int64_t width = std::min(share(), in.pt(64));
  auto place = [&](const barkey& key) {
    out.push_back({ctlBarKey, draw::Rect(x, bar.Min.Y, x + width, bar.Max.Y), key});
    x += width;
  };
  for (const barkey& key : barfixed) place(key);
  for (const barkey& key : barpages[base::floormod<int>(in.page, kBarPages)]) place(key);
  place(barpagekey);

  x = bar.Max.X;
  for (size_t i = extra.size(); i-- > 0; x -= ew)
    out.push_back({extra[i], draw::Rect(x - ew, bar.Min.Y, x, bar.Max.Y)});
  return left;
}

// ---- Ctrl and Alt ----

void latch::tap(Time now) {
  constexpr auto twice = 350ms;
  state = aftertap(state, now - tapped < twice);
  tapped = now;
}

keybar::keybar(screen& s) : s_(s), repeat_(s.inmu) {}

sticky keybar::stateof(const barkey& key) const {
  if (!key.mod) return stickyOff;
  return key.mod & runtime::ModCtrl ? ctrl.state : alt.state;
}

// The modifiers that stick now, in the order in which they go down.
keybar::modifiers keybar::stuck() const {
  modifiers m;
  if (ctrl.state) {
    m.mod |= runtime::ModLCtrl;
    m.keys.push_back(LeftCtl);
  }
  if (alt.state) {
    const bool mac = s_.opts.Mouse == MouseMac;
    m.mod |= mac ? runtime::ModRAlt : runtime::ModLAlt;
    m.keys.push_back(mac ? RightAlt : LeftAlt);
  }
  return m;
}

void keybar::press(const modifiers& m) {
  for (uint32_t key : m.keys) s_.in.key(keyevent(true, key, m.mod));
}

void keybar::release(const modifiers& m) {
  for (size_t i = m.keys.size(); i-- > 0;) s_.in.key(keyevent(false, m.keys[i], m.mod));
}

// False when it went down without them.
bool keybar::keyup(uint32_t key) {
  const auto held = pressed_.extract(key);
  if (!held) return false;
  s_.in.key(keyevent(false, key, held.mapped().mod));
  release(held.mapped());
  return true;
}

// Presses a key together with them. They go up with it, whatever is tapped meanwhile.
keybar::modifiers keybar::keydown(uint32_t key) {
  keyup(key);  // if another keyboard holds it
  const modifiers m = stuck();
  press(m);
  s_.in.key(keyevent(true, key, m.mod));
  pressed_[key] = m;
  return m;
}

// The armed ones have had their key.
void keybar::used() {
  for (latch* l : {&ctrl, &alt})
    if (l->state == stickyArmed) l->state = stickyOff;
}

void keybar::repeat(uint32_t key, uint16_t mod, std::chrono::nanoseconds wait) {
  repeat_.arm(wait, [this, key, mod](Time) {
    s_.in.key(keyevent(true, key, mod, true));
    repeat(key, mod, keyRepeatEvery);
  });
}

void keybar::typed(base::Rune rune) {
  const modifiers m = stuck();
  press(m);
  if (m.mod & runtime::ModCtrl) {
    Event e = keyevent(true, uint32_t('A' <= rune && rune <= 'Z' ? rune + 'a' - 'A' : rune), m.mod);
    e.ShiftKey = uint32_t(rune);
    s_.in.key(e);
    e.Type = EventKeyUp;
    e.Down = false;
    s_.in.key(e);
  } else {
    Event e{.Type = EventTextInput};
    base::appendrune(e.Text, rune);
    s_.in.text(e);
  }
  release(m);
  used();
}

// ---- Keys ----

void keybar::down(const barkey& k, Time now) {
  if (k.page) {
    page = (page + 1) % kBarPages;
    return s_.relayoutlocked();
  }
  if (k.mod) return (k.mod & runtime::ModCtrl ? ctrl : alt).tap(now);
  repeat_.stop();
  const modifiers m = keydown(k.key);
  if (repeats(k.key)) repeat(k.key, m.mod, keyRepeatDelay);
}

void keybar::up(const barkey& k) {
  repeat_.stop();
  keyup(k.key);
  used();
}

// Characters of the host's keyboard come as text; its other keys as keys.
bool keybar::take(const Event& e) {
  if (e.Type == EventKeyUp) return keyup(e.Key);
  if (!ctrl.state && !alt.state) return false;

  if (e.Type == EventTextInput) {
    std::string_view text = e.Text;
    while (!text.empty() && (ctrl.state || alt.state)) {
      const base::Decoded d = base::decoderune(text);
      text.remove_prefix(size_t(d.length));
      if (d.valid) typed(d.rune);
    }
    if (!text.empty()) s_.in.text({.Type = EventTextInput, .Text = std::string(text)});
  } else {
    const int32_t rune = Keyrune(e.Key, e.Mod, s_.opts.Mouse.value_or(MouseX11)).value_or(0);
    constexpr int32_t others[] = {kern::Kalt,  kern::Kshift, kern::Kctl,
                                  kern::Kcaps, kern::Kaltgr, kern::Kmod4};
    if (std::ranges::count(others, rune)) return false;
    if (!rune || e.Repeat) return true;
    keydown(e.Key);
    used();
  }
  s_.drawchrome(false);
  return true;
}

}  // namespace screen
