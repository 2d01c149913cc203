// Host keys have SDL3's codes: a character, or a bit over the key's scancode. Neither
// says what is typed. That comes as text right after the press, with dead keys, layouts
// and Shift already in it. So character keys wait for their text, other keys have runes
// of their own, and with Control the key itself is the character.

#include "pkg/screen/input.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "base/numbers.h"
#include "base/text.h"
#include "pkg/kern/keys.h"

namespace screen {

using namespace kern;

namespace {

constexpr uint32_t kScancode = 1u << 30;  // a key without a character
constexpr uint32_t kExtended = 1u << 29;

enum Mod : uint16_t {
  ModShift = 0x0003,
  ModCtl = 0x00C0,
  ModAlt = 0x0300,
  ModRightAlt = 0x0200,
  ModGui = 0x0C00,
  ModNum = 0x1000,
  ModMode = 0x4000,  // AltGr where the layout has one
  ModAltGr = ModMode | ModRightAlt,
};

enum Scancode : uint32_t {
  LeftCtl = kScancode | 0xE0,
  LeftAlt = kScancode | 0xE2,
  LeftGui = kScancode | 0xE3,
  RightCtl = kScancode | 0xE4,
  RightAlt = kScancode | 0xE6,
  RightGui = kScancode | 0xE7,
};

struct Special {
  uint32_t key;
  int32_t rune;
};

constexpr Special special[] = {
    {0x08, Kbs},          {0x09, '\t'},        {0x0D, '\n'},          {0x1B, Kesc},
    {0x7F, Kdel},         {0x40000039, Kcaps}, {0x40000047, Kscroll}, {0x40000049, Kins},
    {0x4000004A, Khome},  {0x4000004B, Kpgup}, {0x4000004D, Kend},    {0x4000004E, Kpgdown},
    {0x4000004F, Kright}, {0x40000050, Kleft}, {0x40000051, Kdown},   {0x40000052, Kup},
    {0x40000058, '\n'},   {0x4000007F, Kmute}, {0x40000080, Kvolup},  {0x40000081, Kvoldn},
    {0x400000BA, '\t'},   {0x400000BB, Kbs},   {0x400000CD, ' '},     {0x400000E0, Kctl},
    {0x400000E1, Kshift}, {0x400000E2, Kalt},  {0x400000E3, Kmod4},   {0x400000E4, Kctl},
    {0x400000E5, Kshift}, {0x400000E6, Kalt},  {0x400000E7, Kmod4},   {0x40000101, Kaltgr},
    {0x40000106, Kpause}, {0x4000010B, Ksfwd}, {0x4000010C, Ksbwd},   {0x4000010F, Kpause},
};

// The number pad without Num Lock, from 1 to the period, and what its keys say.
constexpr uint32_t kPad = 0x40000059, kPadText = 0x40000054;
constexpr int32_t pad[] = {Kend, Kdown, Kpgdown, Kleft, 0, Kright, Khome, Kup, Kpgup, Kins, 0};
constexpr std::string_view padtext = "/*-+\n1234567890.";

bool ismodifier(int32_t rune) {
  return rune == Kalt || rune == Kshift || rune == Kctl || rune == Kcaps || rune == Kaltgr ||
         rune == Kmod4;
}
bool ischaracter(uint32_t key) { return key && !(key & (kScancode | kExtended)); }

// Whether Control makes a control character: with AltGr it is part of the layout.
bool controls(uint16_t mod) { return (mod & ModCtl) && !(mod & ModAltGr); }

}  // namespace

std::optional<int32_t> Keyrune(uint32_t key, uint16_t mod, Mousemode mode) {
  if ((key == LeftGui || key == RightGui) && mode == MouseMac) return 0;
  auto s = std::ranges::find(special, key, &Special::key);
  if (s != std::end(special)) return s->rune;

  uint32_t scancode = key & ~kScancode;
  if (!(key & kScancode)) {
    if (key & kExtended) return 0;
    return {};
  }
  if (scancode >= 0x3A && scancode <= 0x45) return KF + int32_t(scancode - 0x39);
  if (key >= kPad && key < kPad + std::size(pad)) {
    if (!(mod & ModNum)) return pad[key - kPad];
    return {};
  }
  const bool padcharacter = (scancode >= 0x54 && scancode <= 0x57) || scancode == 0x67;
  if (padcharacter) return {};
  return 0;
}

// ---- Keys ----

void input::press(uint32_t key, int32_t rune) {
  auto [at, fresh] = held_.try_emplace(key, rune);
  if (!fresh && at->second != rune) {
    k_.Kbdkey(at->second, false);
    at->second = rune;
  }
  k_.Kbdkey(rune, true);
}

void input::release(uint32_t key) {
  auto at = held_.find(key);
  if (at == held_.end()) return;
  int32_t rune = at->second;
  held_.erase(at);
  k_.Kbdkey(rune, false);
  if (rune == Kalt && std::exchange(breakcompose_, false)) endcompose();
}

// A compose without a key yet ends with a second Alt.
void input::endcompose() {
  altlast_ = false;
  stroke(Kalt);
}

void input::stroke(int32_t rune, size_t times) {
  for (; times > 0; times--) {
    k_.Kbdkey(rune, true);
    k_.Kbdkey(rune, false);
  }
}

// The text that comes with a key has the layout in it, and dead keys. There is none, or it
// says less than the key, with Control, with Alt, and with the Command key where that is a
// modifier.
bool input::named(uint16_t mod) const {
  if (controls(mod)) return true;
  if (mode_ == MouseMac) return command == CommandMod4 && (mod & ModGui);
  return (mod & ModAlt) && !(mod & (ModCtl | ModMode));
}

// The character of a key that is named.
static std::optional<int32_t> character(const Event& e) {
  const bool control = controls(e.Mod);
  // Layouts without Latin letters have them as keys, for Control.
  const bool shifted = control ? e.ShiftKey <= 0x7F || e.Key > 0x7F : e.Mod & ModShift;
  if (ischaracter(e.ShiftKey) && shifted) return int32_t(e.ShiftKey);
  if (ischaracter(e.Key)) return int32_t(e.Key);
  if (!control && e.Key - kPadText < padtext.size()) return padtext[e.Key - kPadText];
  return {};
}

void input::key(const Event& e) {
  const bool mac = mode_ == MouseMac, gui = e.Key == LeftGui || e.Key == RightGui;
  std::optional<int32_t> rune = Keyrune(e.Key, e.Mod, mode_);
  if (rune && ismodifier(*rune) && e.Repeat) return;
  if (mac && macoption == MacoptionNative && e.Key == LeftAlt) rune = Kaltgr;
  if (mac && chordkey(e)) return;
  if (mac && command == CommandMod4 && gui) rune = Kmod4;

  pendkey_ = 0;
  altlast_ = rune == Kalt && (e.Down || altlast_);
  if (!e.Down) return release(e.Key);

  if (!rune) {
    if (!named(e.Mod)) {
      pendkey_ = e.Key;
      return;
    }
    rune = character(e);
    if (!rune) return;
  }
  if (rune == 0xAD) rune = '-';  // some layouts have a soft hyphen there
  if (controls(e.Mod) && *rune <= 0x7F) *rune &= 0x1F;
  if (*rune) press(e.Key, *rune);
}

// With a mouse button held, a modifier is another button.
bool input::chordkey(const Event& e) {
  if (!e.Down) return chords_.erase(e.Key) > 0;
  if (e.Repeat || buttons_ == 0) return false;
  int more = 0;
  if (e.Key == LeftCtl || e.Key == RightCtl) more = 1;
  if (e.Key == LeftAlt || e.Key == RightAlt) more = 2;
  if (e.Key == LeftGui || e.Key == RightGui) more = 4;
  if (!more) return false;
  chords_.insert(e.Key);
  k_.Mousetrack(0, 0, buttons_ | more, uint32_t(e.Timestamp / 1'000'000));
  return true;
}

// The host has released its keys by now. Alt may have been for the window manager, and what
// is typed later is not composed with it.
void input::focuslost() {
  pendkey_ = 0;
  while (!held_.empty()) release(held_.begin()->first);
  if (altlast_) endcompose();
  breakcompose_ = false;
}

// ---- Text ----

void input::text(const Event& e) {
  // A text has the modifiers of the moment when the host was read. Another key may have
  // changed them since, so they say nothing about the one that waits for this text.
  if (!pendkey_ && named(e.Mod)) return;
  clearmark();
  const uint32_t key = std::exchange(pendkey_, 0);
  std::string_view text = e.Text;
  const base::Decoded first = base::decoderune(text);
  if (key && first.valid && size_t(first.length) == text.size() && first.rune != base::kBadRune)
    return press(key, first.rune);
  while (!text.empty()) {
    const base::Decoded d = base::decoderune(text);
    text.remove_prefix(size_t(d.length));
    if (d.valid) stroke(d.rune);
  }
}

void input::editing(const Event& e) {
  clearmark();
  std::vector<int32_t> runes;
  for (std::string_view text = e.Text; !text.empty();) {
    const base::Decoded d = base::decoderune(text);
    text.remove_prefix(size_t(d.length));
    runes.push_back(d.rune);
  }
  if (runes.empty()) return;

  const int64_t length = std::ssize(runes);
  const int64_t cursor = std::clamp<int64_t>(e.Start, 0, length);
  const int64_t selected = std::clamp<int64_t>(e.Length, 0, length - cursor);
  stroke('[');
  for (int64_t i = 0; i <= length; i++) {
    if (selected && i == cursor) stroke('{');
    if (selected && i == cursor + selected) stroke('}');
    stroke(i < length ? runes[size_t(i)] : ']');
  }
  mark_ = size_t(length);
  markselected_ = selected > 0;
  markback_ = size_t(length + markselected_ - cursor - selected + 1);
  stroke(Kleft, markback_);
}

void input::clearmark() {
  if (!mark_) return;
  stroke(Kright, markback_);
  stroke(Kbs, mark_ + (markselected_ ? 4 : 2));
  mark_ = 0;
}

// ---- The mouse ----

void input::move(const Event& e, float scale) {
  x_ = base::saturate<int>(e.X * scale);
  y_ = base::saturate<int>(e.Y * scale);
}

// The buttons, when the first one may stand for others.
int input::chord(uint16_t mod) {
  if (mode_ != MouseMac || buttons_ != 1) return buttons_;
  if (mod & ModAlt) {
    if (macoption == MacoptionUpstream || (mod & ModRightAlt)) breakcompose_ = true;
    return 2;
  }
  return mod & ModGui ? 4 : buttons_;
}

void input::track(int buttons, const Event& e) {
  k_.Absmousetrack(x_, y_, buttons, uint32_t(e.Timestamp / 1'000'000));
}

void input::mouse(const Event& e, float scale) {
  const int bit = e.Button >= 1 && e.Button <= 3 ? 1 << (e.Button - 1) : 0;
  if (e.Type == EventMouseButtonDown) buttons_ |= bit;
  if (e.Type == EventMouseButtonUp) buttons_ &= ~bit;
  move(e, scale);
  track(chord(e.Mod), e);
}

void input::wheel(const Event& e, float scale) {
  if (e.IWheelY == 0) return;
  move(e, scale);
  const int buttons = chord(e.Mod), turn = e.IWheelY > 0 ? 8 : 16;
  for (int64_t n = std::min<int64_t>(std::abs(int64_t(e.IWheelY)), 10); n > 0; n--) {
    track(buttons | turn, e);
    track(buttons, e);
  }
}

// ---- Settings and tracing ----

// The index of the environment's word, 0 when there is none or another.
static int setting(const char* variable, std::string_view first, std::string_view second) {
  const char* text = std::getenv(variable);
  if (!text || !*text || text == first) return 0;
  if (text == second) return 1;
  fmt::print(stderr, "pellago: {}={}: want {} or {}\n", variable, base::quote(text), first, second);
  return 0;
}

Macoption getmacoption(std::optional<Macoption> given) {
  return given ? *given : Macoption(setting("PELLAGO_MACOPTION", "native", "upstream"));
}
Commandkey getcommand(std::optional<Commandkey> given) {
  return given ? *given : Commandkey(setting("PELLAGO_COMMAND", "mac", "mod4"));
}

namespace {

std::string quoted(int32_t rune) {  // as a character, in single quotes
  if (rune == '\'') return R"('\'')";
  if (rune == '"') return R"('"')";
  std::string text;
  base::appendrune(text, rune);
  text = base::quote(text);
  text.front() = text.back() = '\'';
  return text;
}

struct Tracer final : Kernel {
  explicit Tracer(Kernel& kernel) : k(kernel) {}
  void Absmousetrack(int x, int y, int b, uint32_t msec) override {
    k.Absmousetrack(x, y, b, msec);
  }
  void Mousetrack(int dx, int dy, int b, uint32_t msec) override { k.Mousetrack(dx, dy, b, msec); }
  void Screenresize(Rectangle r) override { k.Screenresize(r); }
  void Kbdkey(int32_t rune, bool down) override {
    fmt::print(stderr, "kbd: -> kernel U+{:04X} {} down={}\n", rune, quoted(rune), down);
    k.Kbdkey(rune, down);
  }
  Kernel& k;
};

}  // namespace

Kernel& traced(Kernel& k) { return kbdtrace() ? *new Tracer(k) : k; }

}  // namespace screen
