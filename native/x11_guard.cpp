// What SDL does not expect of the other programs at an X11 server:
//
// - Who asks for our clipboard may be gone before the answer, or want it in a way that cannot be.
//   SDL answers all the same, X11 reports an error, and what Xlib does then is to exit.
// - When we copy right after another program, SDL may hear of that only then and forget our text.
// - SDL asks whoever copies for the formats, which nobody here wants to know. It takes their
//   arrival for that of the text, and frees ours while it may still hand it out.
// - Who has copied a picture gives no text. SDL would find the last one still lying there.
// - Another program may destroy our window, and nobody could end us any more.
//
// SDL loads Xlib when it runs, and so do we: the program must start without it.

#include "native/x11_guard.h"

#include <X11/Xlib.h>
#include <X11/Xproto.h>
#include <dlfcn.h>

#include <string_view>

namespace game_runtime {
namespace {

decltype(&XSetErrorHandler) set_error_handler;
decltype(&XGetSelectionOwner) get_selection_owner;
decltype(&XInternAtom) intern_atom;
decltype(&XDeleteProperty) delete_property;

template <class Function>
bool Find(void* library, const char* name, Function& function) {
  function = reinterpret_cast<Function>(dlsym(library, name));
  return function;
}

XErrorHandler next_handler;

int HandleError(Display* display, XErrorEvent* event) {
  const bool gone = event->error_code == BadWindow || event->error_code == BadDrawable;
  return gone || event->request_code == X_ChangeProperty ? 0 : next_handler(display, event);
}

Window NumberOf(SDL_Window* window) {
  SDL_PropertiesID properties = SDL_GetWindowProperties(window);
  return Window(SDL_GetNumberProperty(properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0));
}

// Whether SDL shall see the event.
bool SDLCALL Filter(void* window, XEvent* event) {
  switch (event->type) {
    case DestroyNotify:
      if (event->xdestroywindow.window == NumberOf(static_cast<SDL_Window*>(window))) {
        SDL_Event quit{.type = SDL_EVENT_QUIT};
        SDL_PushEvent(&quit);
      }
      return true;
    case SelectionClear: {
      const XSelectionClearEvent& lost = event->xselectionclear;
      return get_selection_owner(lost.display, lost.selection) != lost.window;
    }
    case SelectionNotify: {
      const XSelectionEvent& answer = event->xselection;
      if (answer.target == intern_atom(answer.display, "TARGETS", False)) return false;
      if (!answer.property)
        delete_property(answer.display, answer.requestor,
                        intern_atom(answer.display, "SDL_SELECTION", False));
      return true;
    }
    default:
      return true;
  }
}

}  // namespace

void GuardAgainstOtherPrograms(SDL_Window* window) {
  const char* driver = SDL_GetCurrentVideoDriver();
  if (next_handler || !driver || driver != std::string_view("x11")) return;
  void* xlib = dlopen("libX11.so.6", RTLD_LAZY | RTLD_NOLOAD);
  if (!xlib || !Find(xlib, "XSetErrorHandler", set_error_handler) ||
      !Find(xlib, "XGetSelectionOwner", get_selection_owner) ||
      !Find(xlib, "XInternAtom", intern_atom) || !Find(xlib, "XDeleteProperty", delete_property))
    return;
  next_handler = set_error_handler(HandleError);
  SDL_SetX11EventHook(Filter, window);
}

}  // namespace game_runtime
