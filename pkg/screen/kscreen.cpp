// The kernel's half of the screen begins when a guest program first wants to draw: only
// then is there a window. Its size says how large the kernel's screen is, by the scale
// setting; from then on the screen follows the window.
//
// Nothing here waits for the host. A window that has got another size than was asked for
// is reported as raw input, as any other change.

#include "pkg/screen/kscreen.h"

#include <algorithm>
#include <cstdlib>

#include "base/task.h"

namespace screen {

static struct {
  std::mutex mu;  // held while the screen is made, so that nobody sees half of it
  screen* s = nullptr;
} the;

screen* get() {
  std::lock_guard lock(the.mu);
  return the.s;
}

Point screen::virtualsize(Point asked) const {
  return asked == ScreenFit && d.tv() ? ScreenFullHD : asked;
}

screen::screen(Display& display, Kernel& kernel, Options options)
    : d(display),
      q(kernel),
      opts(std::move(options)),
      in(traced(q), opts.Mouse.value_or(MouseX11), getmacoption(opts.Macoption),
         getcommand(opts.Command)) {
  vsize = virtualsize(opts.ScreenSize);
  for (int i = 0; i < 256; i++) pal[i] = uint32_t(draw::Cmap2rgb(i));
  if (const char* name = std::getenv("WM_NAME"); opts.Title.empty() && name) opts.Title = name;
  if (opts.Title.empty()) opts.Title = "pellago";
  if (kbdtrace())
    fmt::print(stderr, "kbd: mouse mode {}, macoption {}, command {}\n",
               opts.Mouse == MouseMac ? "mac" : "x11",
               in.macoption == MacoptionUpstream ? "upstream" : "native",
               in.command == CommandMod4 ? "mod4" : "mac");
}

Result<Screenformat> Screeninit(Kernel& kernel, Options options) {
  Display* display = Current();
  if (!display) return ErrNoDisplay;
  std::lock_guard lock(the.mu);
  if (the.s) return Err("screen: already initialised");

  auto s = std::make_unique<screen>(*display, kernel, std::move(options));
  if (Err err = s->open()) return err;
  the.s = s.release();
  base::spawn("input", [] { the.s->q.run(); }).detach();
  return Screenformat{the.s->fbr, draw::XRGB32};
}

// Nobody else knows the screen yet, so there are no locks to take.
Err screen::open() {
  const float density = d.metrics().density, f = factor(density);
  Geometry g;
  if (!touchdevice() && !opts.Geometry.empty()) {
    auto given = parsegeometry(opts.Geometry);
    if (!given) return given.err();
    g = *given;
  }
  const Point usual = d.defaultsizefor(f, density);
  if (!g.size.X) g.size.X = usual.X;
  if (!g.size.Y) g.size.Y = usual.Y;
  g.size = {std::min(g.size.X, maxwindow), std::min(g.size.Y, maxwindow)};

  d.settitle(opts.Title);
  if (!touchdevice()) {
    d.host.SetMinimumSize(minwindow, minwindow);
    d.setwindowsize(g.size);
    if (g.position) d.host.SetWindowPosition(int32_t(g.position->X), int32_t(g.position->Y));
  }
  d.host.ShowWindow(true);
  setcursor(kern::Arrow);

  // On a desktop the window has not got its size yet.
  auto side = [&](int64_t units) {
    const float pixels = std::trunc(float(units) * density + 0.5f);
    return std::clamp<int64_t>(int64_t(pixels / f), 1, maxsize);
  };
  fbr = asked =
      touchdevice() ? kernelrect(curlayout()) : draw::Rect(0, 0, side(g.size.X), side(g.size.Y));
  return {};
}

void Reconfigure(const Options& options) {
  screen* s = get();
  if (s) s->reconfigure(options);
}

void screen::reconfigure(const Options& o) {
  if (!o.Title.empty()) d.settitle(o.Title);
  {
    std::lock_guard lock(inmu);
    opts.Scale = o.Scale;
    opts.Saved = o.Saved;
    opts.OnSave = o.OnSave;
    opts.OnReset = o.OnReset;
    opts.TrackpadSpeed = o.TrackpadSpeed;
    opts.TouchMode = o.TouchMode;
    if (o.OnClose) opts.OnClose = o.OnClose;
    in.macoption = getmacoption(o.Macoption);
    in.command = getcommand(o.Command);
    vsize = virtualsize(o.ScreenSize);
    pointer.restart();
  }
  resized();
}

Rectangle screen::kernelsize() {
  std::lock_guard lock(mu);
  return fbr;
}

float screen::factor(float density) const {
  return opts.Scale == 0 ? 1 : opts.Scale == 1 ? density : float(opts.Scale);
}

float screen::fbscale() {
  if (!d.tv() || vsize == ScreenFit || external.ID) return factor(d.metrics().density);
  const Rectangle area = tv.area();
  if (vsize.X <= 0 || vsize.Y <= 0 || empty(area)) return 1;
  return float(
      std::min(double(draw::Dx(area)) / double(vsize.X), double(draw::Dy(area)) / double(vsize.Y)));
}

void screen::resized() {
  if (d.Overlaid()) return;
  std::lock_guard lock(inmu);
  relayoutlocked();
}

void screen::place() {
  if (d.Overlaid()) return;
  std::lock_guard lock(inmu);
  placescreen(curlayout());
  drawchrome(true);
}

}  // namespace screen
