// A program that asks for our clipboard may be gone before it gets it, or want it in a way that
// cannot be. SDL answers all the same, X11 reports an error, and what Xlib does then is to exit.
//
// When we copy right after another program, SDL may hear of that only then. It would forget our
// text, or free it and still hand it out.
//
// SDL loads Xlib when it runs, and so do we: the program must start without it.

#include "native/x11_guard.h"

#include <SDL3/SDL.h>
#include <dlfcn.h>

#include <cstring>
#include <string_view>

namespace game_runtime {
namespace {

// Xlib's.
struct XErrorEvent {
  int type;
  void* display;
  unsigned long resource, serial;
  unsigned char error, request, minor;
};
struct SelectionEvent {  // how two events begin
  int type;
  unsigned long serial;
  int sent;
  void* display;
  unsigned long window, selection;
};
using AnyEvent = long[24];
using ErrorHandler = int (*)(void* display, XErrorEvent* event);

constexpr unsigned char kBadWindow = 3, kChangeProperty = 18;
constexpr int kSelectionClear = 29, kSelectionNotify = 31;

ErrorHandler (*set_error_handler)(ErrorHandler);
unsigned long (*get_selection_owner)(void* display, unsigned long selection);
int (*check_typed_window_event)(void* display, unsigned long window, int type, AnyEvent* event);
int (*put_back_event)(void* display, AnyEvent* event);

template <class Function>
bool Find(void* library, const char* name, Function& function) {
  function = reinterpret_cast<Function>(dlsym(library, name));
  return function;
}

ErrorHandler next_handler;

int HandleError(void* display, XErrorEvent* event) {
  const bool harmless = event->error == kBadWindow || event->request == kChangeProperty;
  return harmless ? 0 : next_handler(display, event);
}

// What SDL is told of another program's clipboard is out of date when we have had it since.
bool SDLCALL StillTrue(void*, XEvent* event) {
  SelectionEvent told;
  std::memcpy(&told, event, sizeof told);
  if (told.type != kSelectionClear && told.type != kSelectionNotify) return true;
  if (get_selection_owner(told.display, told.selection) == told.window) return false;
  if (told.type == kSelectionClear) return true;
  AnyEvent lost;  // again, and SDL must hear of that first
  if (!check_typed_window_event(told.display, told.window, kSelectionClear, &lost)) return true;
  put_back_event(told.display, &lost);
  return false;
}

}  // namespace

void GuardAgainstOtherPrograms() {
  const char* driver = SDL_GetCurrentVideoDriver();
  if (next_handler || !driver || driver != std::string_view("x11")) return;
  void* xlib = dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD);
  if (!xlib || !Find(xlib, "XSetErrorHandler", set_error_handler) ||
      !Find(xlib, "XGetSelectionOwner", get_selection_owner) ||
      !Find(xlib, "XCheckTypedWindowEvent", check_typed_window_event) ||
      !Find(xlib, "XPutBackEvent", put_back_event))
    return;
  next_handler = set_error_handler(HandleError);
  SDL_SetX11EventHook(StillTrue, nullptr);
}

}  // namespace game_runtime
