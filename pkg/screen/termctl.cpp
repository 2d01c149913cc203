// The terminal control file: a guest program reads how the screen is scaled and sized,
// changes it line by line, and keeps it for the user.
//
// On a desktop a size is a request for the window; the kernel's screen follows when the
// host reports it. Where the window cannot change, the kernel's screen gets a size of its
// own, and is scaled or moved.

#include <algorithm>
#include <cmath>
#include <ranges>

#include "base/words.h"
#include "pkg/screen/kscreen.h"

namespace screen {
namespace {

constexpr double kMinscale = 0.1, kMaxscale = 16;

using Words = std::span<const std::string_view>;

// Three decimals at most: "1", "1.5", "0.667".
std::string fnum(double v) { return fmt::format("{}", std::round(v * 1000) / 1000); }

Result<double> parsescale(std::string_view text) {
  if (text == "native") return 0.0;
  if (text == "points") return 1.0;
  if (text.starts_with('+')) text.remove_prefix(1);
  const double v = base::number<double>(text).value_or(0);
  if (!(v >= kMinscale && v <= kMaxscale))
    return base::errorf("scale: want native, points or a number from {} to {}", kMinscale,
                        kMaxscale);
  return v == 1 ? 0.0 : v;  // one window pixel a kernel pixel is native
}

// ScreenFit for "fit".
Result<Point> parsesize(Words words) {
  std::optional<Point> size;
  if (words.size() == 1) {
    if (words[0] == "fit") return ScreenFit;
    size = parsepair(words[0]);
  } else if (words.size() == 2) {
    auto w = decimal(words[0]), h = decimal(words[1]);
    if (w && h) size = Point{*w, *h};
  }
  if (size && screensize(*size)) return *size;
  return base::errorf("size: want fit, <w>x<h> or <w> <h>, from {}x{} to {}x{}", minw, minh,
                      maxsize, maxsize);
}

// What is in force now. Under inmu.
Termsettings current(const screen& s) {
  const auto [pw, ph, density] = s.d.metrics();
  if (s.d.ownsize()) return {s.opts.Scale, {}, s.vsize};
  return {s.opts.Scale, windowsize({pw, ph}, 1, density), {}};
}

// ---- Commands ----

void setscale(screen& s, double scale) {
  {
    std::lock_guard lock(s.inmu);
    s.opts.Scale = scale;
  }
  s.resized();
}

void setsize(screen& s, Point size) {
  if (s.d.ownsize()) {
    {
      std::lock_guard lock(s.inmu);
      s.vsize = s.virtualsize(size);
    }
    return s.resized();
  }
  std::lock_guard lock(s.inmu);
  const float density = s.d.metrics().density, f = s.factor(density);
  if (size == ScreenFit)
    size = s.d.defaultsizefor(f, density);
  else
    size = windowsize(size, f, density);
  auto side = [](int64_t v) { return std::clamp(v, minwindow, maxwindow); };
  s.d.setwindowsize({side(size.X), side(size.Y)});
}

Err scale(screen& s, Words args) {
  if (args.size() != 1) return Err("usage: scale native|points|<number>");
  auto v = parsescale(args[0]);
  if (!v) return v.err();
  setscale(s, *v);
  return {};
}

Err size(screen& s, Words args) {
  auto v = parsesize(args);
  if (!v) return v.err();
  setsize(s, *v);
  return {};
}

Err save(screen& s, Words args) {
  if (!args.empty()) return Err("usage: save");
  std::unique_lock lock(s.inmu);
  Termsettings now = current(s);
  if (!s.d.ownsize()) {
    // The window may be on its way to the size that a line before asked for.
    std::lock_guard window(s.d.mu);
    if (std::chrono::steady_clock::now() < s.d.askeduntil) now.Window = s.d.askedsize;
  }
  const auto onsave = s.opts.OnSave;
  lock.unlock();
  if (!onsave) return Err("save: nowhere to save this session's settings");
  if (Err err = onsave(now)) return base::wrap("save", err);
  lock.lock();
  s.opts.Saved = now;
  return {};
}

Err reset(screen& s, Words args) {
  if (!args.empty()) return Err("usage: reset");
  std::unique_lock lock(s.inmu);
  const auto onreset = s.opts.OnReset;
  lock.unlock();
  if (onreset) {
    if (Err err = onreset()) return base::wrap("reset", err);
    lock.lock();
    s.opts.Saved = Termsettings{};
    lock.unlock();
  }
  setscale(s, 1);
  setsize(s, ScreenFit);
  return {};
}

constexpr struct {
  std::string_view name;
  Err (*run)(screen& s, Words args);
} kCommands[] = {{"scale", scale}, {"size", size}, {"save", save}, {"reset", reset}};

}  // namespace

std::string Termctlread() {
  screen* s = get();
  return s ? s->termctlread() : std::string();
}

Err Termctlwrite(std::string_view message) {
  screen* s = get();
  return s ? s->termctlwrite(message) : Err("no screen");
}

std::string screen::termctlread() {
  std::lock_guard lock(inmu);
  const Termsettings now = current(*this);
  std::string text = fmt::format("scale {}\n", now.Scale == 0   ? "native"
                                               : now.Scale == 1 ? "points"
                                                                : fnum(now.Scale));
  text += fmt::format("pixels {}\ndensity {}\n", fnum(fbscale()), fnum(d.metrics().density));
  {
    std::lock_guard pixels(mu);
    text += fmt::format("size {} {}\n", draw::Dx(fbr), draw::Dy(fbr));
  }
  if (!d.ownsize()) text += fmt::format("window {} {}\n", now.Window.X, now.Window.Y);
  if (opts.OnSave) {
    const auto& s = opts.Saved;
    const bool same = s && s->Scale == now.Scale && s->Screen == now.Screen &&
                      (s->Window == Point{} || s->Window == now.Window);
    text += same ? "saved yes\n" : "saved no\n";
  }
  return text;
}

Err screen::termctlwrite(std::string_view message) {
  for (auto line : std::views::split(message, '\n')) {
    const auto words = base::words({line.begin(), line.end()});
    if (words.empty()) continue;
    auto c = std::ranges::find(kCommands, words[0], [](const auto& c) { return c.name; });
    if (c == std::end(kCommands)) return Err("unknown control message");
    if (Err err = c->run(*this, Words(words).subspan(1))) return err;
  }
  return {};
}

}  // namespace screen
