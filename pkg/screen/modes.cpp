// What a desktop with a mouse has no use for: buttons on the screen, fingers, remote
// controls, and displays that only they can point at.

#include "pkg/screen/kscreen.h"

namespace screen {

void screen::drawchrome(bool) {}
void screen::drawpill() {}
void screen::setkeyboard(bool) {}
bool screen::stickykey(const Event&) { return false; }
void screen::touchinput(const Event&, Time) {}
void screen::gesture(const Event&, Time) {}
std::optional<sample> screen::resting() { return {}; }
void screen::remoteinput(const runtime::RemoteEvent&, Time) {}
bool screen::swcursor() { return false; }
bool screen::padmode() { return false; }
void screen::padstart() {}
bool screen::extupdate(bool) { return false; }
Rectangle screen::extkernelrect() { return {}; }
Vec screen::extclamp(double x, double y) { return {x, y}; }
void screen::extmouse(Event&) {}
void screen::extpointer(const Event&) {}
void screen::extcursor() {}
void screen::paintcursorlocked() {}

std::vector<ctl> barlayout(const layoutin&, const Rectangle&, std::vector<ctl> extra,
                           std::vector<button>&) {
  return extra;
}

}  // namespace screen
