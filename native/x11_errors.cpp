// A program that asks for our clipboard may be gone before it gets it, or want it in a way that
// cannot be. SDL answers all the same, X11 reports an error, and what Xlib does then is to exit.
//
// SDL loads Xlib when it runs, and so do we: the program must start without it.

#include "native/x11_errors.h"

#include <SDL3/SDL.h>
#include <dlfcn.h>

#include <string_view>

namespace game_runtime {
namespace {

struct XErrorEvent {  // Xlib's
  int type;
  void* display;
  unsigned long resource, serial;
  unsigned char error, request, minor;
};
using Handler = int (*)(void* display, XErrorEvent* event);

constexpr unsigned char kBadWindow = 3, kChangeProperty = 18;
Handler others;

int Handle(void* display, XErrorEvent* event) {
  const bool harmless = event->error == kBadWindow || event->request == kChangeProperty;
  return harmless ? 0 : others(display, event);
}

}  // namespace

void OutliveOtherWindows() {
  const char* driver = SDL_GetCurrentVideoDriver();
  if (others || !driver || driver != std::string_view("x11")) return;
  void* xlib = dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD);
  if (!xlib) return;
  if (auto set = reinterpret_cast<Handler (*)(Handler)>(dlsym(xlib, "XSetErrorHandler")))
    others = set(Handle);
}

}  // namespace game_runtime
