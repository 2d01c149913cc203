// The mouse: one pointer, moved by the host and by programs, read by one program.
//
// A reader wants the pointer's latest place, but every click. So changes of the
// buttons are queued, and plain motion is not: a read gives the oldest change, or
// when there is none the present state. Each state has a number, and a reader has
// news as long as the state that it was given last is not the present one.
//
// Readers look at the state while they hold the lock of the place where they sleep.
// So nobody is woken, and no hook is called, under the state's own lock.

#include <algorithm>
#include <array>
#include <mutex>

#include "base/bytes.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"

namespace kern {

enum { Qmousedir, Qcursor, Qmouse, Qmousectl, Qmousein };

static constexpr Dirtab mousedir[] = {
    {".", {.Path = Qmousedir, .Type = QTDIR}, 0, DMDIR | 0555},
    {"cursor", {.Path = Qcursor}, 0, 0666},
    {"mouse", {.Path = Qmouse}, 0, 0666},
    {"mousectl", {.Path = Qmousectl}, 0, 0222},
    {"mousein", {.Path = Qmousein}, 0, 0660},
};

static constexpr int kWheel = 8 | 16;  // the wheel's two directions, as buttons

struct Mousestate {
  Point Xy;
  int Buttons = 0;  // a bit each
  uint32_t Counter = 0;
  uint32_t Msec = 0;
};

static struct {
  Lock Lk;         // guards the rest up to Scrollswap
  Rectangle Clip;  // where the pointer may be; empty while there is no screen
  Mousestate State;
  uint32_t Lastcounter = 0;  // of the state that a reader was given last
  bool Resize = false;       // the screen has changed, and no reader knows
  int Inbuttons = 0;         // held down by programs

  std::array<Mousestate, 16> Queue;  // changes of the buttons
  uint32_t Ri = 0, Wi = 0;           // how many have been read and written

  std::array<uint8_t, 8> Buttonmap = {0, 1, 2, 3, 4, 5, 6, 7};  // what a set of buttons reads as
  bool Swap = false;
  bool Scrollswap = false;

  QLock Readers;
  Rendez R;
  std::atomic<bool> Open = false;
} mouse;

// ---- The cursor ----

constexpr Cursorinfo Arrow = {
    {-1, -1},
    {0xFF, 0xFF, 0x80, 0x01, 0x80, 0x02, 0x80, 0x0C, 0x80, 0x10, 0x80,
     0x10, 0x80, 0x08, 0x80, 0x04, 0x80, 0x02, 0x80, 0x01, 0x80, 0x02,
     0x8C, 0x04, 0x92, 0x08, 0x91, 0x10, 0xA0, 0xA0, 0xC0, 0x40},
    {0x00, 0x00, 0x7F, 0xFE, 0x7F, 0xFC, 0x7F, 0xF0, 0x7F, 0xE0, 0x7F,
     0xE0, 0x7F, 0xF0, 0x7F, 0xF8, 0x7F, 0xFC, 0x7F, 0xFE, 0x7F, 0xFC,
     0x73, 0xF8, 0x61, 0xF0, 0x60, 0xE0, 0x40, 0x40, 0x00, 0x00},
};

static struct {
  Lock Lk;
  Cursorinfo info = Arrow;
} cursor;

Cursorinfo Cursor() {
  std::scoped_lock lock(cursor.Lk);
  return cursor.info;
}

static void showcursor(const Cursorinfo& info) {
  {
    std::scoped_lock lock(cursor.Lk);
    cursor.info = info;
  }
  Setcursor();
}

// The record that programs read and write: the offset, then both bitmaps.
static constexpr int64_t kCursorsize = 8 + 32 + 32;

static int64_t readcursor(Buffer buf, int64_t offset) {
  if (offset != 0) return 0;
  if (std::ssize(buf) < kCursorsize) Error(Eshort);
  const Cursorinfo info = Cursor();
  base::putle(&buf[0], uint32_t(info.Offset.X));
  base::putle(&buf[4], uint32_t(info.Offset.Y));
  std::ranges::copy(info.Clr, &buf[8]);
  std::ranges::copy(info.Set, &buf[40]);
  return kCursorsize;
}

static int64_t writecursor(Bytes data) {
  if (std::ssize(data) < kCursorsize) {
    showcursor(Arrow);
    return std::ssize(data);
  }
  Cursorinfo info{{int32_t(base::le<uint32_t>(&data[0])), int32_t(base::le<uint32_t>(&data[4]))}};
  std::ranges::copy(data.subspan(8, 32), info.Clr);
  std::ranges::copy(data.subspan(40, 32), info.Set);
  showcursor(info);
  return kCursorsize;
}

// ---- Events ----

static void moveto(Point p, int buttons, uint32_t msec) {
  {
    std::scoped_lock lock(mouse.Lk);
    const Rectangle& r = mouse.Clip;
    if (empty(r)) return;
    Mousestate& now = mouse.State;
    const int before = now.Buttons;
    now.Xy.X = std::clamp(p.X, r.Min.X, r.Max.X - 1);
    now.Xy.Y = std::clamp(p.Y, r.Min.Y, r.Max.Y - 1);
    now.Buttons = buttons | mouse.Inbuttons;
    now.Counter++;
    now.Msec = msec;
    if (now.Buttons != before && mouse.Wi - mouse.Ri < mouse.Queue.size())
      mouse.Queue[mouse.Wi++ % mouse.Queue.size()] = now;
  }
  Wakeup(mouse.R);
}

void Absmousetrack(int x, int y, int buttons, uint32_t msec) { moveto({x, y}, buttons, msec); }

static Point mouseat() {
  std::scoped_lock lock(mouse.Lk);
  return mouse.State.Xy;
}

void Mousetrack(int dx, int dy, int buttons, uint32_t msec) {
  moveto(mouseat() + Point{dx, dy}, buttons, msec);
}

static Rectangle screenclip() {
  std::scoped_lock lock(mouse.Lk);
  return mouse.Clip;
}

void Mouseresize(Rectangle clip) {
  {
    std::scoped_lock lock(mouse.Lk);
    mouse.Clip = clip;
    mouse.Resize = true;
  }
  Wakeup(mouse.R);
}

// ---- Reading ----

// The lock is held.
static std::string record(char type, const Mousestate& s) {
  int buttons = mouse.Buttonmap[s.Buttons & 7] | (s.Buttons & kWheel);
  if (mouse.Scrollswap && (buttons == 8 || buttons == 16)) buttons ^= kWheel;
  return fmt::format("{}{:11} {:11} {:11} {:11} ", type, s.Xy.X, s.Xy.Y, buttons, int32_t(s.Msec));
}

static int64_t readmouse(Buffer buf) {
  auto reader = Eqlock(mouse.Readers);
  Sleep(mouse.R, [] {
    std::scoped_lock lock(mouse.Lk);
    return mouse.Lastcounter != mouse.State.Counter || mouse.Resize;
  });
  std::scoped_lock lock(mouse.Lk);
  const Mousestate& s =
      mouse.Ri == mouse.Wi ? mouse.State : mouse.Queue[mouse.Ri++ % mouse.Queue.size()];
  mouse.Lastcounter = s.Counter;
  return Readstr(0, buf, record(std::exchange(mouse.Resize, false) ? 'r' : 'm', s));
}

static int64_t readmousein(Buffer buf, int64_t offset) {
  if (offset != 0) return 0;
  std::scoped_lock lock(mouse.Lk);
  return Readstr(0, buf, record('m', mouse.State));
}

// ---- Writing ----

// The numbers of a record that a program writes.
class Numbers {
 public:
  explicit Numbers(std::string_view text) : text_(text) {}
  uint32_t next() {
    Number n = strtoul(text_);
    text_ = n.rest;
    return uint32_t(n.value);
  }
  // For numbers that others must follow.
  int32_t nextof() {
    int32_t n = int32_t(next());
    if (text_.empty()) Error(Eshort);
    return n;
  }

 private:
  std::string_view text_;
};

// A record as it is written: a letter and numbers.
static std::string_view recordof(Bytes data) {
  const std::string_view text = cstr(base::textof(data));
  if (text.empty()) Error(Eshort);
  return text;
}

static void writemouse(Bytes data) {
  Numbers numbers(recordof(data).substr(1));
  Point p;
  p.X = int32_t(numbers.next());
  p.Y = int32_t(numbers.next());
  if (draw::Ptinrect(p, screenclip())) Mouseset(p);
}

// The part x / 2^31 of a length, to the nearest; halves go to the even number.
static int64_t scaled(int64_t x, int64_t length) {
  const uint64_t product = uint64_t(uint32_t(x)) * uint64_t(length);
  const uint64_t whole = product >> 31, rest = product & 0x7FFFFFFF, half = 1 << 30;
  return int64_t(whole + (rest > half || (rest == half && whole & 1)));
}

static Point onscreen(Point p) {
  const Rectangle r = screenclip();
  return r.Min + Point{scaled(p.X, draw::Dx(r)), scaled(p.Y, draw::Dy(r))};
}

// An event made by a program. A button that it presses stays down until it releases
// it, whatever the host says.
static void writemousein(Chan& c, Bytes data) {
  const std::string_view text = recordof(data);
  Numbers numbers(text.substr(1));
  Point p;
  p.X = numbers.nextof();
  p.Y = numbers.nextof();
  const int32_t b = int32_t(numbers.next());
  uint32_t msec = numbers.next();
  if (msec == 0) msec = Ticks();

  int buttons;
  Point before;
  {
    std::scoped_lock lock(mouse.Lk);
    const int held = b & ~kWheel;
    const int changed = held ^ std::exchange(c.aux<int>(), held);
    mouse.Inbuttons = (mouse.Inbuttons & ~changed) | (held & changed);
    buttons = (b & kWheel) | (mouse.State.Buttons & ~changed & ~kWheel);
    before = mouse.State.Xy;
  }
  moveto(text[0] == 'A' ? p : text[0] == 'a' ? onscreen(p) : before + p, buttons, msec);
  const Point now = mouseat();
  if (now != before) Mouseset(now);
}

// Says which of the buttons 1 to 3 the first, second and third one are.
static void setbuttonmap(std::string_view m) {
  int bit[3] = {};  // of each digit: its place
  for (size_t i = 0; i < m.size(); i++) {
    size_t digit = size_t(m[i] - '1');
    if (digit >= 3 || bit[digit]) Error(Ebadarg);
    bit[digit] = 1 << i;
  }
  if (m.size() != 3) Error(Ebadarg);
  std::scoped_lock lock(mouse.Lk);
  for (int j = 0; j < 8; j++) {
    int set = 0;
    for (int i = 0; i < 3; i++) set |= j >> i & 1 ? bit[i] : 0;
    mouse.Buttonmap[size_t(set)] = uint8_t(j);
  }
}

static void writemousectl(Bytes data) {
  enum { CMbuttonmap, CMscrollswap, CMswap, CMhost };
  static constexpr Cmdtab mousectlmsg[] = {
      {CMbuttonmap, "buttonmap", 0}, {CMscrollswap, "scrollswap", 0}, {CMswap, "swap", 1},
      {CMhost, "accelerated", 0},    {CMhost, "linear", 1},           {CMhost, "res", 0},
      {CMhost, "hwaccel", 0},
  };
  const Cmdbuf cb = Parsecmd(data);
  switch (Lookupcmd(cb, mousectlmsg).Index) {
    case CMbuttonmap:
      return setbuttonmap(cb.F.size() > 1 ? cb.F[1] : "123");
    case CMscrollswap: {
      std::scoped_lock lock(mouse.Lk);
      mouse.Scrollswap = !mouse.Scrollswap;
      return;
    }
    case CMswap: {
      bool swapped;
      {
        std::scoped_lock lock(mouse.Lk);
        swapped = mouse.Swap = !mouse.Swap;
      }
      return setbuttonmap(swapped ? "321" : "123");
    }
  }
}

// ---- The device ----

static ChanRef mouseattach(std::string_view spec) {
  Setcursor();
  return Devattach('m', spec);
}

static ChanRef mouseopen(ChanRef c, int omode) {
  Devopencheck(*c, omode, mousedir, Devgen);
  if (c->Qid.Path == Qmouse) {
    if (mouse.Open.exchange(true)) Error(Einuse);
    std::scoped_lock lock(mouse.Lk);  // the reader gets only what comes from now on
    mouse.Resize = false;
    mouse.Lastcounter = mouse.State.Counter;
    mouse.Ri = mouse.Wi;
  }
  if (c->Qid.Path == Qmousein) c->Aux = std::make_shared<int>(0);  // the buttons it holds down
  return Opened(std::move(c), omode);
}

static void mouseclose(Chan& c) {
  if (!(c.Flag & COPEN)) return;
  if (c.Qid.Path == Qmouse) {
    mouse.Open = false;
    showcursor(Arrow);
  }
  if (c.Qid.Path == Qmousein) {
    std::scoped_lock lock(mouse.Lk);
    mouse.Inbuttons &= ~c.aux<int>();
  }
}

static int64_t mouseread(Chan& c, Buffer buf, int64_t offset) {
  switch (c.Qid.Path) {
    case Qmousedir:
      return Devdirread(c, buf, mousedir, Devgen);
    case Qcursor:
      return readcursor(buf, offset);
    case Qmouse:
      return readmouse(buf);
    case Qmousein:
      return readmousein(buf, offset);
  }
  return 0;
}

static int64_t mousewrite(Chan& c, Bytes data, int64_t) {
  const Bytes start = data.first(std::min<size_t>(data.size(), 63));
  switch (c.Qid.Path) {
    case Qmousedir:
      Error(Eisdir);
    case Qcursor:
      return writecursor(data);
    case Qmouse:
      writemouse(start);
      return std::ssize(start);
    case Qmousectl:
      writemousectl(data);
      return std::ssize(data);
    case Qmousein:
      writemousein(c, start);
      return std::ssize(start);
  }
  Error(Egreg);
}

const Dev mousedevtab = {
    .Dc = 'm',
    .Name = "mouse",
    .Tab = mousedir,
    .Attach = mouseattach,
    .Open = mouseopen,
    .Close = mouseclose,
    .Read = mouseread,
    .Write = mousewrite,
};

}  // namespace kern
