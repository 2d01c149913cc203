// The menu is worked by arrows or swipes and select. It is made anew each time it opens, so
// it always begins with its first entry.
//
// It covers the whole window, and painting that takes longer than the host's thread has. So
// the queue's task does it, without the screen's lock, from a copy of the menu as it is then.
// On a window larger than 4K the picture is coarser.

#include "pkg/screen/tvmenu.h"

#include "base/numbers.h"
#include "base/task.h"
#include "pkg/screen/kscreen.h"

namespace screen {

using draw::Rect;
using namespace runtime;

static constexpr int32_t kMenuLayer = 5;
static constexpr int64_t kMenuSide = 4096;  // pixels

std::string tvmenu::title() const {
  // confirm is the index of the entry whose question is shown, or -1 while the list is.
  return confirm < 0 ? "pellago" : items[size_t(confirm)].question;
}

std::vector<std::string> tvmenu::entries() const {
  // press() counts on this order: 0 is yes and 1 is Cancel.
  if (confirm >= 0) return {items[size_t(confirm)].yes, "Cancel"};
  std::vector<std::string> labels;
  for (const tvitem& item : items) labels.push_back(item.label);
  return labels;
}

tvaction tvmenu::press(RemoteButton button) {
  // Never 0, as openmenu() always puts in the keyboard's entry and a question has two. The steps
  // below divide by it.
  const int n = int(entries().size());
  switch (button) {
    case RemoteSelect: {
      if (confirm >= 0) return sel ? tvClose : items[size_t(confirm)].action;
      const tvitem& item = items[size_t(sel)];
      if (item.question.empty()) return item.action;
      confirm = sel;
      // A question begins at Cancel, so pressing select twice by mistake does no harm.
      sel = 1;
      return tvNone;
    }
    case RemoteMenu:
      if (confirm < 0) return tvClose;
      // Back to the list, with the entry that asked highlighted again.
      sel = std::exchange(confirm, -1);
      return tvNone;
    case RemoteUp:
    case RemoteLeft:
      // From the first entry this is -1, which floormod turns into n - 1, where % would leave it
      // negative.
      sel = base::floormod(sel - 1, n);
      return tvNone;
    case RemoteDown:
    case RemoteRight:
      sel = base::floormod(sel + 1, n);
      return tvNone;
    default:
      return tvNone;
  }
}

// ---- Drawing ----

void drawcard(painter& p, const Rectangle& r, float density) {
  p.roundrect(r, 16 * density, menuEdge);
  // The smaller card leaves one point of the first visible as an edge. Its radius is one less too,
  // so the edge is equally wide around the corners.
  p.roundrect(draw::Insetrect(r, topixels(1, density)), 15 * density, menuCard);
}

void drawentry(painter& p, const Rectangle& r, std::string_view label, int size, bool highlighted,
               float density, colour face) {
  p.roundrect(r, 10 * density, highlighted ? menuAccent : face);
  p.label(r, label, size, highlighted ? menuOnAcc : menuText);
}

RGBA rendermenu(const tvmenu& menu, int64_t pw, int64_t ph, float density) {
  auto pt = [density](float v) { return topixels(v, density); };
  const int64_t width = pt(520), margin = pt(32), entry = pt(56), gap = pt(14), title = pt(40);
  const std::vector<std::string> entries = menu.entries();
  // Each entry counts with one gap, the first one's being that below the title. Two entries at
  // density 1 make 40 + 2 * 70 + 64 = 244, so in 800 x 600 the card reaches from 140, 178 to 660,
  // 422.
  const int64_t height = title + std::ssize(entries) * (entry + gap) + 2 * margin;
  const Rectangle card =
      Rect((pw - width) / 2, (ph - height) / 2, (width + pw) / 2, (height + ph) / 2);

  RGBA img(pw, ph);
  painter p(img);
  img.clear(img.bounds(), menuShade);
  drawcard(p, card, density);

  const int64_t left = card.Min.X + margin, right = card.Max.X - margin;
  int64_t y = card.Min.Y + margin;
  const std::string text = menu.title();
  // The title can hold a host's name of any length, so its size is fitted to the card.
  p.label(Rect(left, y, right, y + title), text, labelfits(text, int(pt(24)), width - 2 * margin),
          menuText);
  y += title + gap;
  for (size_t i = 0; i < entries.size(); i++, y += entry + gap)
    drawentry(p, Rect(left, y, right, y + entry), entries[i], int(pt(20)), int(i) == menu.sel,
              density);
  return img;
}

// ---- On the screen ----

void television::openmenu() {
  const Display::Session session = s_.d.session();
  menu.emplace();
  menu->items = {{keyboard ? "Hide keyboard" : "Keyboard", tvKeyboard}};
  // Only a session that can be ended gets this entry.
  if (session.disconnect)
    menu->items.push_back({"Disconnect", tvDisconnect,
                           fmt::format("Disconnect from {}?", session.host), "Disconnect"});
  swipe_.reset();
  drawmenu();
}

void television::drawmenu() {
  // While a paint is waiting, further changes need no other, as it will copy the menu in its
  // latest state.
  if (!std::exchange(menuchanged_, true)) s_.q.push([this](Kernel&) { paintmenu(); });
}

void television::paintmenu() {
  std::optional<tvmenu> now;
  {
    std::lock_guard lock(s_.inmu);
    // Cleared under the same lock as the copy is made. A change before it is in the copy, and one
    // after it queues another paint.
    menuchanged_ = false;
    now = menu;
  }
  const auto [pw, ph, density] = s_.d.metrics();
  if (!now || pw <= 0 || ph <= 0) return;
  // Rounds up: 4096 pixels give 1, 4097 give 2. The density is divided as well, so the card keeps
  // its share of the window when the picture is stretched over it.
  const int64_t coarse = 1 + (std::max(pw, ph) - 1) / kMenuSide;
  const RGBA img = rendermenu(*now, pw / coarse, ph / coarse, density / float(coarse));
  s_.d.menu.Resize(img.w, img.h);
  copyrgba(s_.d.menu, img, img.bounds());

  std::lock_guard lock(s_.inmu);
  // The menu may have closed during the painting, and its surface was hidden then. Showing it
  // without another look would bring it back for good.
  if (menu) s_.d.menu.SetPlacement(FramebufferVisible, kMenuLayer, 0, 0, float(pw), float(ph));
}

void television::menuinput(const RemoteEvent& e) {
  if (e.Button != RemoteTouch) return menuact(menu->press(e.Button));
  // Half as many steps as on the keyboard for the same way: 100 pixels each in a window of 600.
  const double unit = double(std::max<int64_t>(1, s_.curlayout().in.ph)) / 6;
  // Sideways swipes are dropped. Up and down only move the highlight, so the menu cannot close
  // within this loop, which goes on using it.
  for (RemoteButton arrow : swipes(e, unit))
    if (arrow == RemoteUp || arrow == RemoteDown) menuact(menu->press(arrow));
}

void television::menuact(tvaction action) {
  if (action == tvNone) return drawmenu();
  // Gone before anything else happens, so a paint under way finds it closed and does not show it.
  menu.reset();
  hide(s_.d.menu, kMenuLayer);
  if (action == tvKeyboard) keyboard ? closekeyboard() : openkeyboard();
  if (action != tvDisconnect) return;
  // Runs in a task of its own, because input comes here with the screen's lock held.
  if (auto disconnect = s_.d.session().disconnect) base::spawn("disconnect", disconnect).detach();
}

}  // namespace screen
