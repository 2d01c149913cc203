// The kernel's text window: its messages and the console's text, on the screen
// until programs draw over it.
//
// Whoever prints may hold Drawlock or any other lock, and the kernel may be broken.
// So printing never waits: it puts the text aside, and then whoever releases Drawlock
// draws it. That is the printing task itself, unless another one is drawing.
//
// Text that comes while a program has the screen is drawn over its pictures, and gone with
// them. So the window is drawn anew when the last program leaves.

#include <algorithm>

#include "pkg/kern/devdraw.h"
#include "pkg/kern/error.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/print.h"
#include "pkg/kern/proc.h"
#include "pkg/memdraw/memdraw.h"

namespace kern {

using namespace memdraw;

namespace {

class Term {
 public:
  Term(Memsubfont font) : font_(std::move(font)) {}

  void add(std::string_view text) {
    std::scoped_lock lock(addedlock_);
    added_ += text;
  }
  bool hasadded() {
    std::scoped_lock lock(addedlock_);
    return !added_.empty();
  }

  // The rest is done under Drawlock.
  void drawwindow();
  void drawadded();

 private:
  std::string takeadded() {
    std::scoped_lock lock(addedlock_);
    return std::exchange(added_, {});
  }
  void drawtext(std::string_view text);
  void drawchars(std::string_view text);
  void drawchar(std::string_view text);
  void advance(int64_t width);
  void erase();
  void nextrow();
  void linestart();
  void scroll();
  void clear(Rectangle r);

  const Memsubfont font_;
  const int64_t height_ = font_.Height;  // of a line
  const int64_t blank_ = Memsubfontwidth(font_, " ").X;

  Lock addedlock_;
  std::string added_;  // not drawn yet

  Rectangle area_;        // whole lines
  Point pos_;             // of the next character
  std::string partial_;   // the first bytes of a character
  bool covered_ = false;  // some text was drawn over a program's pictures
  Rectangle changed_;     // not shown yet; may be empty

  // Where each character of the line begins, for backspace. A line may take several rows.
  static constexpr size_t kMostchars = 1024;
  std::vector<int64_t> starts_;
};

void paint(const Rectangle& r, Memimage* colour) {
  Memimagedraw(Gscreen, r, colour, ZP, nullptr, ZP, S);
}

// ---- The window ----

void Term::drawwindow() {
  const Rectangle all = Gscreen->Clipr;
  Memfillcolor(Gscreen, 0x444488FF);
  const Rectangle frame = Insetrect(all, 20);
  paint(frame, Memblack);
  const Rectangle panel = Insetrect(frame, 4);
  paint(panel, Memwhite);

  // The title. A small window shows a part of it.
  auto grey = Allocmemimage(Rect(0, 0, 1, 1), GREY8);
  if (!grey) return;
  (*grey)->Flags |= Frepl;
  (*grey)->Clipr = all;
  Memfillcolor(grey->get(), 0xAAAAAAFF);
  Gscreen->Clipr = panel;
  paint({panel.Min, {panel.Max.X, panel.Min.Y + height_ + 11}}, grey->get());
  area_ = Insetrect(panel, 5);
  Memimagestring(Gscreen, area_.Min + Point{10, 0}, Memblack, ZP, font_, " Plan 9 Console ");
  Gscreen->Clipr = all;

  area_.Min.Y += height_ + 6;
  area_.Max.Y = area_.Min.Y + std::max<int64_t>(Dy(area_) / height_, 0) * height_;
  pos_ = area_.Min;
  starts_.clear();
  covered_ = false;
  Flushmemscreen(Gscreen->R);

  takeadded();  // the messages have it
  drawtext(kmesg());
}

// ---- Text ----

void Term::drawadded() {
  auto pictures = [] {
    return std::ranges::any_of(drawdev::clients(), [](auto& client) { return bool(client); });
  };
  std::string text = takeadded();
  if (!text.empty()) {
    drawtext(text);
    covered_ |= pictures();
  }
  if (covered_ && !pictures()) drawwindow();
}

bool goeson(char byte) { return (byte & 0xC0) == 0x80; }

// The bytes of a character, by its first one.
size_t length(uint8_t first) {
  return first < 0xC0 ? 1 : first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
}

// The length of the lines that the rest of a text scrolls away.
size_t gonelines(std::string_view text, int64_t rows) {
  size_t end = text.size() + 1;
  for (; rows > 0 && end > 0; rows--) end = text.substr(0, end - 1).rfind('\n') + 1;
  return end;
}

void Term::drawtext(std::string_view text) {
  if (Dy(area_) == 0) return;
  // A guest whose draw releases the lock does not pay for this.
  const int64_t allowance = std::exchange(Allowance, Unlimited);
  const Rectangle clip = std::exchange(Gscreen->Clipr, ZR);
  // Nobody will see these lines. They only move the position, and scroll away what was there.
  const size_t gone = gonelines(text, Dy(area_) / height_);
  drawchars(text.substr(0, gone));
  Gscreen->Clipr = area_;
  if (Dx(changed_) > 0) clear(area_);
  drawchars(text.substr(gone));
  Gscreen->Clipr = clip;
  Allowance = allowance;
  if (Dx(changed_) > 0) Flushmemscreen(std::exchange(changed_, ZR));
}

void Term::drawchars(std::string_view text) {
  for (char byte : text) {
    if (!goeson(byte)) partial_.clear();  // what was no whole character takes no room
    partial_ += byte;
    if (partial_.size() < length(uint8_t(partial_[0]))) continue;
    drawchar(partial_);
    partial_.clear();
  }
}

void Term::drawchar(std::string_view text) {
  if (starts_.size() == kMostchars) starts_.clear();
  switch (text[0]) {
    case '\b':
      return erase();
    case '\t':
      return advance((8 - (pos_.X - area_.Min.X) / blank_ % 8) * blank_);
    case '\n':
      nextrow();
      return linestart();
    case '\r':
      return linestart();
  }
  int64_t width = Memsubfontwidth(font_, text).X;
  if (pos_.X >= area_.Max.X - width) nextrow();
  const Point start = pos_;
  advance(width);
  Memimagestring(Gscreen, start, Memblack, ZP, font_, text);
}

void Term::advance(int64_t width) {
  starts_.push_back(pos_.X);
  clear({pos_, pos_ + Point{width, height_}});
  pos_.X += width;
}

void Term::erase() {
  if (starts_.empty()) return;
  const int64_t start = starts_.back();
  if (start > pos_.X) {  // on the row above
    if (pos_.Y == area_.Min.Y) return;
    pos_ = {area_.Max.X, pos_.Y - height_};
  }
  clear({{start, pos_.Y}, {pos_.X, pos_.Y + height_}});
  pos_.X = start;
  starts_.pop_back();
}

void Term::nextrow() {
  if (pos_.Y + height_ >= area_.Max.Y) scroll();
  pos_ = {area_.Min.X, pos_.Y + height_};
}

void Term::linestart() {
  starts_.clear();
  pos_.X = area_.Min.X;
}

// Several lines at once, since moving the pixels takes the time. Of a small window half stays.
void Term::scroll() {
  const int64_t lines = std::max<int64_t>(Dy(area_) / height_, 1);
  const int64_t up = std::min((lines > 8 ? 8 : (lines + 1) / 2) * height_, Dy(area_));
  const Point rest = {area_.Max.X, area_.Max.Y - up};
  Memimagedraw(Gscreen, {area_.Min, rest}, Gscreen, area_.Min + Point{0, up}, nullptr, ZP, S);
  clear({{area_.Min.X, rest.Y}, area_.Max});
  changed_ = area_;
  pos_.Y -= up;
}

void Term::clear(Rectangle r) {
  if (!Rectclip(&r, Gscreen->Clipr)) return;
  paint(r, Memwhite);
  if (Dx(changed_) > 0)
    Combinerect(&changed_, r);
  else
    changed_ = r;
}

Term* term = nullptr;

void termscreenputs(std::string_view text) {
  term->add(text);
  if (Drawlock.try_lock()) Drawlock.unlock();
}

}  // namespace

void Terminit() {
  auto font = Getmemdefont();
  if (!font) Panic("no font: {}", font.err().text());
  term = new Term(std::move(*font));
  screenwin();
  Screenputs = termscreenputs;
  Kproc("resize", [] {
    Procleave();  // it needs no files, and would keep those of the caller open
    resizeproc();
  });
}

void screenwin() { term->drawwindow(); }

// ---- The lock ----

// Text that comes too late to be drawn, but too early to get the lock itself, is
// looked for once more.
void Drawlocktype::unlock() {
  Term* t = term;
  do {
    if (t) t->drawadded();
    lock_.unlock();
  } while (t && t->hasadded() && lock_.try_lock());
}

constinit Drawlocktype Drawlock;

}  // namespace kern
