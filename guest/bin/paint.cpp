// paint: draws with the mouse. Button 1 is a pen, button 3 rubs out, Del ends it.
//
// The picture is a window over the whole screen. What the screen showed before is
// kept as the ground behind all windows, so it is there again afterwards, whatever
// ends this program: with the drawing device closed, the window is gone.
//
// When the screen has changed its size, the old one cannot be drawn on any more. Then
// everything is opened anew, and the strokes are repeated.
//
// The console writes what is typed on the screen, over the picture. Raw keys are not
// written, but then Del is one of them, which a second process looks out for. Behind the
// shell it leaves the keys to that.

#include "guest/lib/io.h"
#include "pkg/draw/draw.h"
#include "pkg/memdraw/defont.h"

using draw::Point, draw::Rect, draw::Rectangle;

namespace {

struct Stroke {
  Point from, to;
  bool pen;
};

class Canvas {
 public:
  explicit Canvas(std::string_view end);  // what ends the program
  ~Canvas() { close(data_), close(ctl_); }

  void line(const Stroke& s) {
    int32_t disc = 1, radius = s.pen ? 1 : 12;
    put('L', Window, s.from, s.to, disc, disc, radius, s.pen ? Black : White, Point());
  }
  void write(Point at, std::string_view text) {
    put('s', Window, Black, Font, at, screen_, Point(), uint16_t(text.size()));
    for (char c : text) add(uint16_t(c));
  }
  void show() {
    put('v');
    send();
  }

 private:
  // Our names for images. 0 is always the screen.
  enum Image : int32_t { Screen, Window, Ground, White, Black, Strike, Font };

  void allocate(Image id, uint32_t chan, const Rectangle& r, uint32_t value, int32_t windowof = 0) {
    uint8_t backup = 0, repeat = 0;
    put('b', id, windowof, backup, chan, repeat, r, r, value);
  }
  void colour(Image id, uint32_t value) {  // one pixel that is everywhere
    uint8_t backup = 0, repeat = 1;
    Rectangle everywhere = Rect(-1 << 29, -1 << 29, 1 << 29, 1 << 29);
    put('b', id, int32_t(0), backup, draw::GREY1, repeat, Rect(0, 0, 1, 1), everywhere, value);
  }
  void loadfont();

  // Adds a message: its code and its fields, least significant byte first.
  template <class... T>
  void put(char code, const T&... fields) {
    if (messages_.size() > 8192) send();
    messages_ += code;
    (add(fields), ...);
  }
  template <class T>
  void add(T v) {
    messages_.append(reinterpret_cast<const char*>(&v), sizeof v);
  }
  void add(Point p) { add(int32_t(p.X)), add(int32_t(p.Y)); }
  void add(Rectangle r) { add(r.Min), add(r.Max); }

  void send() {
    ::write(data_, messages_);
    messages_.clear();
  }

  int ctl_, data_;
  Rectangle screen_;
  std::string messages_;
};

// Fields of 12 characters each, as the devices write them.
std::string_view field(std::string_view all, int i) { return all.substr(12 * i, 11); }

Canvas::Canvas(std::string_view end) {
  // What is read first: our number, and the screen's pixel format and rectangle.
  char info[144];
  ctl_ = open("/dev/draw/new", ORDWR);
  if (ctl_ < 0 || read(ctl_, info, sizeof info) < 0) fail(errstr());
  std::string_view all(info, sizeof info);
  int client = number(field(all, 0));
  data_ = open(text("/dev/draw/", client, "/data").c_str(), ORDWR);
  if (data_ < 0) fail(errstr());
  screen_ = Rect(number(field(all, 4)), number(field(all, 5)), number(field(all, 6)),
                 number(field(all, 7)));
  uint32_t chan = 0;
  for (char c : field(all, 2)) {
    if (c >= '0' && c <= '9')
      chan |= c - '0';
    else if (c != ' ')
      chan = chan << 8 | uint32_t(std::string_view("rgbkamx").find(c)) << 4;
  }

  colour(White, 0xFFFFFFFF);
  colour(Black, 0x000000FF);
  allocate(Ground, chan, screen_, 0xFFFFFFFF);
  put('d', Ground, Screen, White, screen_, screen_.Min, Point());
  put('A', client, Screen, Ground, uint8_t(0));  // our number is nobody else's
  allocate(Window, chan, screen_, 0xFFFFFFFF, client);
  loadfont();
  write(screen_.Min + Point{10, 24}, text("Button 1 draws, button 3 rubs out, ", end, " ends."));
  show();
}

// The strike, an image of all characters in a row, becomes a font when each is told
// its place in it.
void Canvas::loadfont() {
  constexpr int Chars = 256, Width = 8, Height = 16, Ascent = 12, Header = 60;
  Rectangle strike = Rect(0, 0, Chars * Width, Height);
  allocate(Strike, draw::GREY1, strike, 0x000000FF);
  put('y', Strike, strike);
  messages_.append(reinterpret_cast<const char*>(&memdraw::Defontdata[Header]), Chars * Height);
  allocate(Font, draw::GREY1, strike, 0x000000FF);
  put('i', Font, int32_t(Chars), uint8_t(Ascent));
  for (int c = ' '; c < 0x7F; c++) {
    Rectangle cell = Rect(c * Width, 0, (c + 1) * Width, Height);
    put('l', Font, Strike, uint16_t(c), cell, cell.Min, uint8_t(0), uint8_t(Width));
  }
}

// The process that reads the keys. It has none of our descriptors, so that all of them
// are closed with this program.
int watchkeys() {
  int ctl = open("/dev/consctl", OWRITE);
  if (ctl < 0 || write(ctl, "rawon", 5) < 0) fail(errstr());
  int pid = rfork(RFPROC | RFCFDG | RFREND);
  if (pid != 0) return pid;
  int keys = open("/dev/cons", OREAD);
  char typed[64];
  // Control-C or Del.
  for (int n; (n = read(keys, typed, sizeof typed)) > 0;)
    if (std::string_view(typed, size_t(n)).find_first_of("\3\x7F") != std::string_view::npos)
      tell(text("/proc/", getpid(), "/notepg"), "interrupt");
  exits(nullptr);
}

// Del is the way out, and no failure.
Noted ended(Ureg*, const char* note) {
  if (std::string_view(note) == "interrupt") exits(nullptr);
  return NDFLT;
}

}  // namespace

int main() {
  notify(ended);
  int mouse = open("/dev/mouse", OREAD);
  if (mouse < 0) fail(errstr());
  const bool infront = pathof(0).ends_with("cons");
  const std::string_view end = infront ? "Del" : "kill $apid";
  std::optional<Canvas> canvas;
  canvas.emplace(end);
  int keys = infront ? watchkeys() : 0;

  std::vector<Stroke> strokes;
  Point last;
  int held = 0;
  char record[49];
  while (read(mouse, record, sizeof record) == sizeof record) {
    if (record[0] == 'r') {
      canvas.reset();
      canvas.emplace(end);
      for (const Stroke& s : strokes) canvas->line(s);
      canvas->show();
    }
    std::string_view all(record + 1, sizeof record - 1);
    Point at{int(number(field(all, 0))), int(number(field(all, 1)))};
    int now = number(field(all, 2)) & 5;
    if (now | held) {  // where a button was released, its stroke ends
      strokes.push_back({held ? last : at, at, bool((held ? held : now) & 1)});
      canvas->line(strokes.back());
      canvas->show();
    }
    held = now;
    last = at;
  }
  if (infront) tell(text("/proc/", keys, "/ctl"), "kill");
}
