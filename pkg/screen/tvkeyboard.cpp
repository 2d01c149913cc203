// Rows have keys of different widths, and their sums differ too. So a step up or down goes
// to the key whose middle is nearest in proportion to the row, as the eye expects.
//
// The keyboard takes the lower part of the safe area, and the kernel's screen shrinks to
// what is left above it.

#include "pkg/screen/tvkeyboard.h"

#include <algorithm>
#include <cstdlib>

#include "pkg/screen/kscreen.h"
#include "pkg/screen/tvmenu.h"

namespace screen {

using draw::Rect;
using namespace runtime;
using namespace std::chrono_literals;

static constexpr int32_t kKbdLayer = 3;
static constexpr float tvkbdKey = 64, tvkbdGap = 8;  // points
static constexpr int kRows = 5;
// There is a gap above and below each row, hence one more than rows: 5 * 64 + 6 * 8 = 368 points.
static constexpr float tvkbdHeight = kRows * tvkbdKey + (kRows + 1) * tvkbdGap;
static constexpr auto tvStickyDouble = 700ms;

// ---- The keys ----

namespace {

using Row = std::vector<tvkey>;

// SDL's code for a key without a character is its scancode with this bit set.
constexpr uint32_t scancode(uint32_t code) { return KeyScancodeMask | code; }

// Takes its left side by value, so that a row such as esc can be used on both pages.
Row operator+(Row a, const Row& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

Row key(std::string_view label, uint32_t key, int w = 2) {
  return {{.label = label, .key = key, .w = w}};
}
Row modifier(std::string_view label, uint16_t mod, int w) {
  return {{.label = label, .mod = mod, .w = w}};
}

// A key a character, with what Shift makes of it.
Row typing(std::string_view plain, std::string_view shifted) {
  // Takes one byte for each key, so both strings must be ASCII and equally long. The keys keep
  // views into them, so they must outlive the keys, as literals do.
  Row keys;
  for (size_t i = 0; i < plain.size(); i++) {
    const std::string_view text = plain.substr(i, 1);
    keys.push_back({.label = text, .text = text, .shift = shifted.substr(i, 1)});
  }
  return keys;
}

// The page is the one to go to, counted from 1, because 0 marks a key that changes no page. Space
// needs its shift text too, or it would type nothing while Shift is on. The widths sum to 3 + 3 +
// 12 + 3 * 2 = 24.
Row lastrow(std::string_view label, int page) {
  return modifier("Alt", ModLAlt, 3) + Row{{.label = label, .page = page, .w = 3}} +
         Row{{.label = "Space", .text = " ", .shift = " ", .w = 12}} + key("←", scancode(0x50)) +
         key("↓", scancode(0x51)) + key("→", scancode(0x4F));
}

Row functionkeys() {
  static constexpr std::string_view labels[] = {"F1", "F2", "F3", "F4",  "F5",  "F6",
                                                "F7", "F8", "F9", "F10", "F11", "F12"};
  // The size before each push is the key's offset from F1: 0 for F1 and 11 for F12.
  Row keys;
  for (std::string_view label : labels)
    keys.push_back({.label = label, .key = KeyF1 + uint32_t(keys.size())});
  return keys;
}

using Page = std::array<Row, kRows>;

std::array<Page, 2> makepages() {
  constexpr std::string_view symbols = "!@#$%^&*()";
  const Row esc = key("Esc", KeyEscape, 3), backspace = key("⌫", KeyBackspace, 3),
            tab = key("Tab", KeyTab, 3), del = key("Del", KeyDelete, 3),
            ctrl = modifier("Ctrl", ModLCtrl, 4), enter = key("Enter", KeyReturn, 4);
  return {
      Page{
          esc + typing("1234567890", symbols) + backspace,
          tab + typing("qwertyuiop", "QWERTYUIOP") + del,
          ctrl + typing("asdfghjkl", "ASDFGHJKL") + enter,
          modifier("Shift", ModLShift, 4) + typing("zxcvbnm,.", "ZXCVBNM<>") +
              key("↑", scancode(0x52)) + typing("/", "?"),
          lastrow("F1 #+", 2),
      },
      Page{
          functionkeys(),
          esc + typing("-=[]\\;'`<>", "_+{}|:\"~<>") + backspace,
          tab + typing(symbols, symbols) + del,
          ctrl + key("Home", scancode(0x4A), 3) + key("End", scancode(0x4D), 3) +
              key("PgUp", scancode(0x4B), 3) + key("PgDn", scancode(0x4E), 3) +
              typing("_+?", "_+?") + enter,
          lastrow("abc", 1),
      },
  };
}

// Given only the keys before one, this is also where that key begins.
int units(std::span<const tvkey> row) {
  int sum = 0;
  for (const tvkey& k : row) sum += k.w;
  return sum;
}

}  // namespace

std::span<const tvkey> tvkeyboard::keys(int row) const {
  // Made once and never changed, so spans and references to keys stay valid when the page changes.
  // Drawing finds the highlighted key by its address and relies on that too.
  static const std::array<Page, 2> tvpages = makepages();
  return tvpages[size_t(page)][size_t(row)];
}

tvkeyact tvkeyboard::press(Time now) {
  const tvkey& k = key();
  // The row stays, and the column is cut to the new page's row in case that is shorter. Both last
  // rows have six keys, so the highlight stays on the key that leads back.
  if (k.page) {
    page = k.page - 1;
    col = std::min(col, int(keys(row).size()) - 1);
    return {};
  }
  if (k.mod) {
    // Has to come before the two lines that overwrite what it compares. Ctrl and then Shift is not
    // a double press, however quick.
    const bool twice = lastkind == k.mod && now - lastmod < tvStickyDouble;
    lastmod = now;
    lastkind = k.mod;
    // Ctrl and Alt are only reported, for presskey() to change the screen's state. Shift is
    // changed here and reported as nothing.
    if (k.mod != ModLShift) return {.mod = k.mod, .twice = twice};
    shift = aftertap(shift, twice);
    return {};
  }
  // Returns before Shift is looked at, so an armed Shift outlasts Tab or an arrow and still waits
  // for its letter.
  if (k.text.empty()) return {.key = k.key};
  if (!shift) return {.text = k.text};
  // An armed Shift is spent on this text, a locked one stays.
  if (shift == stickyArmed) shift = stickyOff;
  return {.text = k.shift};
}

void tvkeyboard::move(RemoteButton arrow) {
  const std::span<const tvkey> from = keys(row);
  // The ends of a row stop the highlight, unlike those of the menu.
  if (arrow == RemoteLeft) col = std::max(col - 1, 0);
  if (arrow == RemoteRight) col = std::min(col + 1, int(from.size()) - 1);
  if (arrow != RemoteUp && arrow != RemoteDown) return;
  const int target = arrow == RemoteUp ? row - 1 : row + 1;
  if (target < 0 || target >= kRows) return;

  // Middles are counted in half units, each times the other row's width.
  const std::span<const tvkey> to = keys(target);
  const int width = units(from), towidth = units(to);
  // Multiplying by the other row's width compares proportions without dividing. Space begins at
  // unit 6 and is 12 wide in a row of 24, so its middle is 26 * (2 * 6 + 12) = 624. Above it b
  // begins at 12 in a row of 26: 24 * (2 * 12 + 2) = 624, a distance of 0.
  const int middle = towidth * (2 * units(from.first(size_t(col))) + from[size_t(col)].w);
  int best = 0, least = INT_MAX, x = 0;
  for (int i = 0; i < std::ssize(to); x += to[size_t(i++)].w) {
    const int distance = std::abs(width * (2 * x + to[size_t(i)].w) - middle);
    // Of two equally near keys the left one wins: up from k, i and o are equally far and i is
    // taken.
    if (distance < least) least = distance, best = i;
  }
  row = target;
  col = best;
}

// ---- Drawing ----

RGBA renderkbd(const tvkeyboard& k, sticky ctrl, sticky alt, int64_t w, int64_t h, float density) {
  constexpr colour locked{61, 94, 89, 255};
  const int64_t gap = topixels(tvkbdGap, density);
  const int64_t height = topixels(tvkbdKey, density);
  auto state = [&](const tvkey& key) {
    if (!key.mod) return stickyOff;
    return key.mod == ModLShift ? k.shift : key.mod == ModLCtrl ? ctrl : alt;
  };

  RGBA img(w, h);
  painter p(img);
  drawcard(p, img.bounds(), density);
  int64_t y = gap;
  for (int row = 0; row < kRows; row++, y += height + gap) {
    const std::span<const tvkey> keys = k.keys(row);
    // What the gaps leave is shared out by units. At 800 pixels and density 1, the last row has
    // 800 - 7 * 8 = 744 for 24 units, so Space gets 12 * 31 = 372. Where it does not divide
    // evenly, each key loses less than a pixel and the rest stays free at the right.
    const int64_t free = w - gap * (std::ssize(keys) + 1);
    int64_t x = gap;
    for (const tvkey& key : keys) {
      const int64_t width = key.w * free / units(keys);
      const Rectangle r = Rect(x, y, x + width, y + height);
      // Space is left out because its shifted text is a blank, which would wipe out its label.
      const bool shifted = k.shift && !key.text.empty() && key.text != " ";
      const std::string_view label = shifted ? key.shift : key.label;
      const int size = labelfits(label, int(26 * density), width - int64_t(8 * density));
      drawentry(p, r, label, size, &key == &k.key(), density,
                state(key) == stickyLocked ? locked : menuButton);
      // An armed modifier has a frame, a locked one a face of another colour.
      if (state(key) == stickyArmed) p.roundframe(r, 10 * density, 3 * density, menuAccent);
      x += width + gap;
    }
  }
  return img;
}

// ---- On the screen ----

Rectangle television::keyboardrect() const {
  // Begins with safe() and not area(), since area() is itself cut short by the top that is
  // computed here.
  Rectangle r = safe();
  r.Min.Y = r.Max.Y - topixels(tvkbdHeight, s_.d.metrics().density);
  return r;
}

void television::drawkeyboard() {
  if (!keyboard) return;
  const Rectangle r = keyboardrect();
  show(s_.d.kbd,
       renderkbd(*keyboard, s_.keys.ctrl.state, s_.keys.alt.state, draw::Dx(r), draw::Dy(r),
                 s_.d.metrics().density),
       kKbdLayer, float(r.Min.X), float(r.Min.Y));
}

// The kernel's screen moves, and what is drawn over it too.
void television::makeroom(int64_t top) {
  // Set before the new layout, because area() reads it. A top of 0 is never inside the safe area,
  // so it stands for no keyboard. The pointer and the badge come last, as their places depend on
  // the new viewport.
  keyboardtop = top;
  s_.relayoutlocked();
  s_.pointer.draw();
  drawbadge();
}

void television::openkeyboard() {
  if (!keyboard) keyboard.emplace();
  // A finger that still rests from the menu counts from where it is next seen, not from where it
  // was there.
  swipe_.reset();
  makeroom(keyboardrect().Min.Y);
  drawkeyboard();
}

void television::closekeyboard() {
  if (!keyboard) return;
  keyboard.reset();
  hide(s_.d.kbd, kKbdLayer);
  makeroom(0);
}

void television::keyboardinput(const RemoteEvent& e, Time now) {
  if (e.Button == RemoteTouch)
    for (RemoteButton arrow : swipes(e, double(std::max<int64_t>(1, s_.curlayout().in.ph)) / 12))
      keyboard->move(arrow);
  else if (e.Button == RemoteSelect)
    presskey(now);
  else
    keyboard->move(e.Button);
  // Drawn after every input, because a press can change the labels, the page or a modifier's look
  // as well as the highlight.
  drawkeyboard();
}

void television::presskey(Time now) {
  const tvkeyact act = keyboard->press(now);
  if (act.mod) {
    // Shift is never reported, so what is not Ctrl is Alt.
    sticky& state = act.mod == ModLCtrl ? s_.keys.ctrl.state : s_.keys.alt.state;
    state = aftertap(state, act.twice);
  } else if (act.key) {
    const barkey key{.key = act.key};
    // Down and up come together, because the release of select goes to the pointer's machine and
    // is not seen here.
    s_.keys.down(key, now);
    s_.keys.up(key);
  } else if (!act.text.empty()) {
    const Event e{.Type = EventTextInput, .Text = std::string(act.text)};
    // An armed Ctrl or Alt gets the letter first. Only what they do not take is typed as text.
    if (!s_.keys.take(e)) s_.in.text(e);
  }
}

}  // namespace screen
