// The draw device's records, and what of the screen waits to be shown.
//
// Shared ownership does the counting. The last reference to a window takes it off
// its screen; the last window and the last user of a screen let go of the images
// that it is built on. That may go on from screen to screen, so it is limited how
// many there may be on top of each other.
//
// A name is good while it is published. Images attached by it share the name's
// record and look there; a screen remembers that its images are good until the next
// name is withdrawn.
//
// Changes of the screen are gathered in one rectangle, as long as most of it has
// changed or it is small.

#include <algorithm>
#include <cstdio>

#include "pkg/kern/devdraw.h"

namespace kern {

void (*Drawlogpanic)(std::string_view, std::string_view) = [](std::string_view failure,
                                                              std::string_view where) {
  fmt::print(stderr, "devdraw: recovered from {}\n{}\n", failure, where);
};

namespace drawdev {
namespace {

constexpr int64_t kMostheld = int64_t(1) << 30;  // bytes, for all clients
constexpr int64_t kRecord = 1024;                // an image, window, screen or name without pixels
constexpr int kMostnesting = 64;

struct State {
  int Clientid = 0;  // the last one given
  std::vector<std::shared_ptr<Client>> Clients;
  std::unordered_map<std::string, std::shared_ptr<DName>> Names;
  int64_t Withdrawn = 0;  // names, so far
  std::unordered_map<int32_t, DScreen*> Screens;

  std::shared_ptr<DImage> Screenimage;
  std::shared_ptr<DName> Screenname;
  int Screennameid = 0;
  Rectangle Flushrect;
  int64_t Waste = 0;  // about how much of it has not changed
};
State* state;

int64_t area(const Rectangle& r) { return Dx(r) * Dy(r); }

int nesting(const DImage& d) {
  return d.Dscreen ? d.Dscreen->Nesting : d.Fromname ? nesting(*d.Fromname) : 0;
}

bool good(const DImage& d);

bool good(DScreen& s) {
  if (s.Checked < 0 || s.Checked == state->Withdrawn) return s.Checked >= 0;
  s.Checked = good(*s.Dimage) && good(*s.Dfill) ? state->Withdrawn : -1;
  return s.Checked >= 0;
}

// Whether its own name still holds, and those that its screen depends on.
bool good(const DImage& d) {
  return (!d.Dscreen || good(*d.Dscreen)) && (!d.Name || d.Name->Image);
}

}  // namespace

void startdraw() {
  if (state) return;
  if (Err err = Memimageinit()) Panic("draw: {}", err.text());
  memlayer::init();
  state = new State;
}

// --- Limits.

std::atomic<int64_t> Held::all = 0;

Held hold(int64_t bytes) {
  bytes += kRecord;
  if (bytes > kMostheld - Held::all) Error(Enoimage);
  Held held;
  Held::all += held.bytes_ = bytes;
  return held;
}

Held holdpixels(const Rectangle& r, uint32_t chan) {
  int depth = Chantodepth(chan);
  if (depth == 0 || Badrect(r)) Error(Enoimage);
  return hold(4 * Wordsperline(r, depth) * Dy(r));
}

bool Turn::pause() {
  if (Allowance > Most - Long) return false;
  Drawlock.unlock();
  Drawlock.lock();
  Allowance = Most;
  return true;
}

Err drawn(const std::function<void()>& draw) {
  try {
    draw();
    return {};
  } catch (const draw::Fault& fault) {
    return Err(fault.text);
  } catch (const std::bad_alloc& e) {
    return Err(e.what());
  } catch (const std::length_error& e) {
    return Err(e.what());
  }
}

// --- Images and screens.

DImage::DImage(std::unique_ptr<Memimage> image, Held memory)
    : Own(std::move(image)), Image(Own.get()), Memory(std::move(memory)) {}

DImage::DImage(std::shared_ptr<DName> name)
    : Image(name->Image->Image),
      Name(std::move(name)),
      Fromname(Name->Image->shared_from_this()),
      Memory(hold()) {}

DImage::~DImage() {
  if (Published) std::erase_if(state->Names, [this](auto& n) { return n.second->Image == this; });
  if (!Own || !Own->Layer) return;
  addflush(onscreen(Image, Image->R));
  auto leave = good(*this) ? memlayer::Memldelete : memlayer::Memlfree;
  if (Err failure = drawn([&] { leave(std::move(Own)); }))
    Drawlogpanic(failure.text(), "while a window was removed");
}

DScreen::DScreen(Client& owner, int32_t id, std::shared_ptr<DImage> image,
                 std::shared_ptr<DImage> fill, bool ispublic)
    : Id(id),
      Public(ispublic),
      Owner(owner.weak_from_this()),
      Dimage(std::move(image)),
      Dfill(std::move(fill)),
      Nesting(1 + std::max(nesting(*Dimage), nesting(*Dfill))),
      Screen{.Image = Dimage->Image, .Fill = Dfill->Image},
      Memory(hold()) {
  if (Nesting > kMostnesting) Error(Enoimage);
  state->Screens[id] = this;
}

DScreen::~DScreen() { state->Screens.erase(Id); }

const std::shared_ptr<DImage>& findimage(Client& c, int32_t id) {
  auto d = c.Images.find(id);
  if (d == c.Images.end()) Error(Enodrawimage);
  return d->second;
}

const std::shared_ptr<DImage>& image(Client& c, int32_t id) {
  const auto& d = findimage(c, id);
  if (!good(*d)) Error("named image no longer valid");
  return d;
}

const std::shared_ptr<DScreen>& screen(Client& c, int32_t id) {
  auto use = c.Screens.find(id);
  if (use == c.Screens.end()) Error(Enodrawscreen);
  return use->second.Dscreen;
}

std::shared_ptr<DScreen> anyscreen(int32_t id) {
  auto s = state->Screens.find(id);
  return s == state->Screens.end() ? nullptr : s->second->shared_from_this();
}

void install(Client& c, int32_t id, std::shared_ptr<DImage> d) {
  if (c.Images.contains(id)) uninstall(c, id);
  c.Images[id] = std::move(d);
}

void uninstall(Client& c, int32_t id) {
  auto node = c.Images.extract(id);
  if (!node) Error(Enodrawimage);
  std::erase_if(c.Refreshes, [id](auto& r) { return r.Id == id; });
  c.tellnews();
  // The window may go on for others; this client repaints it no more.
  const DImage& d = *node.mapped();
  if (d.Dscreen) d.Image->Layer->Refreshptr.reset();
}

// --- Names.

std::shared_ptr<DName> findname(std::string_view name) {
  auto n = state->Names.find(std::string(name));
  return n == state->Names.end() ? nullptr : n->second;
}

void publish(std::string_view text, int clientid, DImage& d) {
  std::string name(cstr(text));
  if (findname(name)) Error("image name in use");
  Held memory = clientid ? hold() : Held();  // the kernel's own name always has room
  std::shared_ptr<DName> record(new DName{name, clientid, &d, std::move(memory)});
  state->Names[name] = std::move(record);
  d.Published = true;
}

void withdraw(DName& name) {
  name.Image = nullptr;
  state->Withdrawn++;
  state->Names.erase(name.Name);
}

// --- Clients.

const std::vector<std::shared_ptr<Client>>& clients() { return state->Clients; }

int addclient(std::shared_ptr<Client> c) {
  c->Clientid = ++state->Clientid;
  auto& all = state->Clients;
  auto slot = std::ranges::find(all, nullptr);
  if (slot == all.end()) slot = all.insert(slot, nullptr);
  *slot = std::move(c);
  return int(slot - all.begin());
}

void endclient(Client& c) {
  Turn turn;
  std::shared_ptr<Client> last;  // nobody finds it any more
  std::ranges::find(state->Clients, &c, &std::shared_ptr<Client>::get)->swap(last);

  std::vector<std::shared_ptr<DName>> names;
  for (auto& [text, name] : state->Names)
    if (name->Clientid == c.Clientid) names.push_back(name);
  for (auto& name : names) withdraw(*name);

  c.Readdata.reset();
  c.Screens.clear();
  while (!c.Images.empty()) {
    uninstall(c, c.Images.begin()->first);
    turn.pause();
  }
  Drawflush();
}

void openscreen(Client& c) {
  if (!state->Screenimage) Error(Enoframe);
  install(c, 0, std::make_shared<DImage>(state->Screenname));
}

// --- Repainting.

void Client::tellnews() {
  News = Refreshme || !Refreshes.empty();
  if (News) Wakeup(Refrend);
}

void drawrefresh(Memimage*, const Rectangle& r, const std::any& value) {
  auto* x = std::any_cast<Refx>(&value);
  if (!x) return;
  auto& all = x->client->Refreshes;
  auto known = std::ranges::find(all, x->id, &Client::Refresh::Id);
  if (known == all.end())
    all.push_back({x->id, r});
  else
    Combinerect(&known->R, r);
  x->client->tellnews();
}

void repaintothers(const DImage& d, const Client& c) {
  const DImage* i = &d;
  while (i && !i->Dscreen) i = i->Fromname.get();
  auto owner = i ? i->Dscreen->Owner.lock() : nullptr;
  if (!owner || owner.get() == &c) return;
  owner->Refreshme = true;
  owner->tellnews();
}

// --- The screen.

DImage* screenimage() { return state->Screenimage.get(); }
std::string_view screenname() {
  return state->Screenname ? state->Screenname->Name : std::string_view();
}

// Cuts r to the screen; false when nothing is left.
static bool visible(Rectangle* r) {
  return !empty(*r) && screenimage() && Rectclip(r, screenimage()->Image->R);
}

Rectangle onscreen(const Memimage* i, Rectangle r) {
  if (!screenimage() || i->Data != screenimage()->Image->Data) return ZR;
  for (; i->Layer; i = i->Layer->Screen->Image) r += i->Layer->Delta;
  return r;
}

void Drawflush() {
  const Rectangle r = std::exchange(state->Flushrect, ZR);
  state->Waste = 0;
  if (area(r) == 0) return;
  Allowance -= area(r);
  Flushmemscreen(r);
}

void addflush(Rectangle r) {
  if (!visible(&r)) return;
  Rectangle& flush = state->Flushrect;
  if (Rectinrect(r, flush)) {
    state->Waste = std::max<int64_t>(state->Waste - area(r), 0);
    return;
  }
  if (area(flush) == 0) {
    flush = r;
    return;
  }
  Rectangle both = flush;
  Combinerect(&both, r);
  state->Waste = std::max<int64_t>(state->Waste + area(both) - area(flush) - area(r), 0);
  if (area(both) > 1024 && 2 * state->Waste >= area(both) && !RectXrect(flush, r)) {
    Drawflush();
    both = r;
  }
  flush = both;
}

void dstflush(int32_t id, const Memimage* dst, Rectangle r) {
  if (id != 0) return addflush(onscreen(dst, r));
  if (!visible(&r)) return;
  if (area(state->Flushrect) == 0) state->Flushrect = r;
  Combinerect(&state->Flushrect, r);
}

}  // namespace drawdev

void initscreenimage() {
  using namespace drawdev;
  // Whoever still has the old image draws nothing more.
  if (screenimage()) screenimage()->Image->Clipr = ZR;
  state->Screenimage = nullptr;
  state->Flushrect = ZR;
  if (!Gscreen) return;

  auto image = Sharememimage(Gscreen, Gscreen->Clipr);
  if (!image) return;
  state->Screenimage = std::make_shared<DImage>(std::move(*image), Held());

  std::string name;
  do name = fmt::format("noborder.screen.{}", ++state->Screennameid);
  while (findname(name));
  publish(name, 0, *state->Screenimage);
  state->Screenname = findname(name);
  Mouseresize(Gscreen->Clipr);
}

}  // namespace kern
