// Kernel code that sleeps or raises errors needs a kernel process under it, and the task
// that brings the host's input has none. So it gets one with its first call.
//
// The kernel's colour map has 32 bits a component, the screen's 8; repeating the byte
// fills all four, so white stays white.

#include <mutex>

#include "pkg/gui/gui.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"

namespace gui {
namespace {

class Kernel final : public screen::Kernel {
 public:
  void Absmousetrack(int x, int y, int buttons, uint32_t msec) override {
    bind();
    kern::Absmousetrack(x, y, buttons, msec);
  }
  void Kbdkey(int32_t rune, bool down) override {
    bind();
    kern::Kbdkey(rune, down);
  }
  void Mousetrack(int dx, int dy, int buttons, uint32_t msec) override {
    bind();
    kern::Mousetrack(dx, dy, buttons, msec);
  }
  void Screenresize(draw::Rectangle r) override {
    bind();
    kern::Screenresize(r);
  }

 private:
  // Only the first call binds; the screen makes all of them on one task.
  void bind() {
    std::call_once(once_, [this] {
      if (kern::up) return;
      proc_ = kern::Newproc();
      proc_->Text = "pellago";
      kern::Setproc(proc_.get());
    });
  }
  std::once_flag once_;
  std::shared_ptr<kern::Proc> proc_;
};

// Kept for the screen, which begins later and then stays.
struct Installed {
  screen::Options options;
  Kernel kernel;
};
Installed* installed = nullptr;

void setcursor() { screen::Setcursor(kern::Cursor()); }

void screeninit() {
  auto format = screen::Screeninit(installed->kernel, installed->options);
  if (!format) kern::Panic("screeninit: {}", format.err().text());
  kern::Softscreeninit(format->r, format->chan);
  setcursor();
}

void screenbuffer(draw::Rectangle r, uint32_t chan, const kern::Pixels& pixels) {
  if (base::Err err = screen::Screensize(r, chan, pixels))
    kern::Print("screensize: {}\n", err.text());
}

kern::Colour getcolor(uint32_t i) {
  const uint32_t rgb = screen::Getcolor(i);
  auto wide = [&](int shift) { return (rgb >> shift & 0xFF) * 0x01010101; };
  return {wide(16), wide(8), wide(0)};
}

void setcolor(uint32_t i, kern::Colour c) {
  screen::Setcolor(i, (c.r & 0xFF) << 16 | (c.g & 0xFF) << 8 | (c.b & 0xFF));
}

int clipwrite(std::string_view text) { return screen::Clipwrite(text) ? -1 : int(text.size()); }

}  // namespace

void Install(screen::Options options) {
  screen::Reconfigure(options);
  if (!installed) installed = new Installed;
  installed->options = std::move(options);

  kern::Screeninit = screeninit;
  kern::Screenbuffer = screenbuffer;
  kern::Flushmemscreen = screen::Flushmemscreen;
  kern::Setcursor = setcursor;
  kern::Mouseset = screen::Mouseset;
  kern::Getcolor = getcolor;
  kern::Setcolor = setcolor;
  kern::Clipread = screen::Clipread;
  kern::Clipwrite = clipwrite;
  kern::Termctlread = screen::Termctlread;
  kern::Termctlwrite = screen::Termctlwrite;
}

}  // namespace gui
