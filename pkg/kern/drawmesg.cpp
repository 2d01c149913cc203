// The draw protocol: what guest graphics programs say.
//
// A write is any number of messages, one after the other: a code byte, then fields of
// fixed widths, least significant byte first, and for some a list or pixels behind
// them. A message reads all its fields before it looks anything up or changes it. The
// first that fails ends the write; those before it stay done.
//
// Clients choose the numbers of their images and screens. Image 0 is the screen.

#include <tuple>
#include <unordered_set>

#include "base/bytes.h"
#include "pkg/kern/devdraw.h"
#include "pkg/kern/proc.h"

namespace kern::drawdev {
namespace {

constexpr std::string_view Eshortdraw = "short draw message", Eimageinuse = "image id in use",
                           Enotfont = "image not a font", Eindex = "character index out of range",
                           Enoname = "no image with that name";

using Id = int32_t;

struct Matrix {
  int32_t M[3][3];
};

class Messages {
 public:
  Messages(Client& client, Bytes data) : c(client), data_(data), in_(data) {}

  void run(Turn& turn) {
    const auto late = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    while (in_.left() > 0) {
      // Somebody else may use this client meanwhile; the operator is for this write.
      const Drawop op = std::exchange(c.Op, SoverD);
      if (turn.pause() && std::chrono::steady_clock::now() > late && takenote(*up)) Error(Eintr);
      c.Op = op;
      spend(50);
      code_ = in_.u8();
      execute();
    }
  }
  char code() const { return char(code_); }

 private:
  Client& c;
  const Bytes data_;
  base::ByteReader in_;
  uint8_t code_ = 0;

  // --- Fields.

  template <class T>
  T field() {
    if constexpr (std::is_same_v<T, Point>) {
      int64_t x = field<int32_t>();
      return {x, field<int32_t>()};
    } else if constexpr (std::is_same_v<T, Rectangle>) {
      Point min = field<Point>();
      return {min, field<Point>()};
    } else if constexpr (std::is_same_v<T, Matrix>) {
      Matrix m;
      for (auto& row : m.M)
        for (int32_t& v : row) v = field<int32_t>();
      return m;
    } else if constexpr (std::is_same_v<T, std::string_view>) {
      Bytes text = in_.take(in_.u8());
      return base::textof(text);
    } else {
      return T(in_.le<std::make_unsigned_t<T>>());
    }
  }

  template <class... T>
  std::tuple<T...> fields() {
    std::tuple<T...> all{field<T>()...};
    complete();
    return all;
  }
  void complete() const {
    if (in_.truncated()) Error(Eshortdraw);
  }
  Bytes list(size_t size) {
    Bytes bytes = in_.take(size);
    complete();
    return bytes;
  }

  // A polygon's coordinate: near the one before it, or a number of 23 bits.
  int64_t coordinate(int64_t before) {
    uint8_t low = in_.u8();
    if (low < 0x80) return before + (int8_t(low << 1) >> 1);
    uint32_t value = (low & 0x7F) | uint32_t(in_.le<uint16_t>()) << 7;
    return int32_t(value << 9) >> 9;
  }

  // --- What messages have in common.

  Memimage* memimage(Id id) { return image(c, id)->Image; }
  Drawop takeop() { return std::exchange(c.Op, SoverD); }
  void use(std::shared_ptr<DScreen> s) {
    Client::Use& use = c.Screens[s->Id];
    use.Dscreen = std::move(s);
    use.Count++;
  }
  void checkfree(Id id) const {
    if (c.Images.contains(id)) Error(Eimageinuse);
  }

  // --- Messages.

  // clang-format off
  void execute() {
    switch (code_) {
      case 'A': return allocscreen();
      case 'D': return void(fields<uint8_t>());
      case 'E': return ellipse(true);
      case 'F': return freescreen();
      case 'L': return line();
      case 'N': return name();
      case 'O': return setop();
      case 'P': return fillpolygon();
      case 'S': return publicscreen();
      case 'Y': return load(true);
      case 'a': Error("deprecated draw command");
      case 'b': return allocimage();
      case 'c': return clip();
      case 'd': return draw();
      case 'e': return ellipse(false);
      case 'f': return freeimage();
      case 'i': return initfont();
      case 'l': return loadchar();
      case 'n': return attach();
      case 'o': return origin();
      case 'p': return polyline();
      case 'r': return unload();
      case 's': return string(false);
      case 't': return restack();
      case 'v': return Drawflush();
      case 'w': return warp();
      case 'x': return string(true);
      case 'y': return load(false);
      default: Error("bad draw command");
    }
  }
  // clang-format on

  // Screens.

  void allocscreen() {
    auto [id, imageid, fillid, ispublic] = fields<Id, Id, Id, uint8_t>();
    if (id == 0) Error(Ebadarg);
    if (anyscreen(id)) Error("screen id in use");
    const auto &below = image(c, imageid), &fill = image(c, fillid);
    use(std::make_shared<DScreen>(c, id, below, fill, ispublic));
  }

  void publicscreen() {
    auto [id, chan] = fields<Id, uint32_t>();
    if (id == 0) Error(Ebadarg);
    auto s = anyscreen(id);
    if (!s || !(s->Public || s->Owner.lock().get() == &c)) Error(Enodrawscreen);
    if (s->Screen.Image->Chan != chan) Error("inconsistent chan");
    use(std::move(s));
  }

  void freescreen() {
    auto [id] = fields<Id>();
    screen(c, id);
    if (--c.Screens[id].Count == 0) c.Screens.erase(id);
  }

  // Images and windows.

  void allocimage() {
    auto [id, screenid, refresh, chan, repl, r, clipr, colour] =
        fields<Id, Id, uint8_t, uint32_t, uint8_t, Rectangle, Rectangle, uint32_t>();
    checkfree(id);
    std::shared_ptr<DImage> d;
    if (screenid != 0) {
      const auto& s = screen(c, screenid);
      if (repl || chan != s->Screen.Image->Chan) Error("image parameters incompatible with screen");
      d = window(id, s, refresh, r, colour);
    } else {
      Held memory = holdpixels(r, chan);
      auto i = Allocmemimage(r, chan);
      if (!i) Error(Enoimage);
      Memfillcolor(i->get(), colour);
      d = std::make_shared<DImage>(std::move(*i), std::move(memory));
    }
    if (repl) d->Image->Flags |= Frepl;
    d->Image->Clipr = clipr;
    if (!repl) Rectclip(&d->Image->Clipr, r);
    install(c, id, std::move(d));
  }

  std::shared_ptr<DImage> window(Id id, const std::shared_ptr<DScreen>& s, uint8_t refresh,
                                 const Rectangle& r, uint32_t colour) {
    static constexpr Refreshfn how[] = {nullptr, memlayer::Memlnorefresh, drawrefresh};
    if (refresh >= std::size(how)) Error("unknown refresh method");
    // The record comes first: it knows how a window has to go.
    auto d = std::make_shared<DImage>(
        nullptr, refresh == Refbackup ? holdpixels(r, s->Screen.Image->Chan) : hold());
    auto i = memlayer::Memlalloc(&s->Screen, r, how[refresh], Refx{&c, id}, colour);
    if (!i) Error(Enoimage);
    d->Own = std::move(*i);
    d->Image = d->Own.get();
    d->Dscreen = s;
    addflush(onscreen(d->Image, r));
    return d;
  }

  void freeimage() {
    auto [id] = fields<Id>();
    const auto& d = findimage(c, id);
    if (d->Dscreen) repaintothers(*d, c);
    uninstall(c, id);
  }

  void clip() {
    auto [id, repl, clipr] = fields<Id, uint8_t, Rectangle>();
    const auto& d = image(c, id);
    if (d->Name) Error("cannot change repl/clipr of shared image");
    if (repl) d->Image->Flags |= Frepl;
    d->Image->Clipr = clipr;
  }

  void name() {
    auto [id, in, text] = fields<Id, uint8_t, std::string_view>();
    if (text.empty()) Error(Eshortdraw);
    const auto& d = findimage(c, id);
    if (d->Name) Error("image already has name");
    if (in) return publish(text, c.Clientid, *d);
    auto n = findname(text);
    if (!n) Error(Enoname);
    if (n->Image != d.get()) Error("wrong name for image");
    withdraw(*n);
  }

  void attach() {
    auto [id, text] = fields<Id, std::string_view>();
    if (text.empty()) Error(Eshortdraw);
    checkfree(id);
    auto n = findname(text);
    if (!n) Error(Enoname);
    install(c, id, std::make_shared<DImage>(n));
    c.Infoid = id;
  }

  void origin() {
    auto [id, log, scr] = fields<Id, Point, Point>();
    const auto& d = image(c, id);
    Memimage* i = d->Image;
    if (!i->Layer) return;
    const Rectangle before = onscreen(i, i->R);
    auto moved = memlayer::Memlorigin(i, log, scr);
    if (!moved) Error("image origin failed");
    if (!*moved) return;
    addflush(before);
    addflush(onscreen(i, i->R));
    repaintothers(*d, c);
  }

  void restack() {
    auto [top, n] = fields<uint8_t, uint16_t>();
    if (n == 0) return;
    base::ByteReader ids(list(4 * size_t(n)));
    std::vector<Memimage*> windows;
    std::unordered_set<Memimage*> listed;
    const DImage* first = nullptr;
    while (ids.left() > 0) {
      const auto& d = image(c, Id(ids.le<uint32_t>()));
      if (!first) first = d.get();
      if (!d->Image->Layer) Error("images are not windows");
      if (d->Image->Layer->Screen != first->Image->Layer->Screen)
        Error("images not on same screen");
      if (!listed.insert(d->Image).second) Error("window listed twice");
      windows.push_back(d->Image);
    }
    (top ? memlayer::Memltofrontn : memlayer::Memltorearn)(windows);
    for (Memimage* i : windows) addflush(onscreen(i, i->R));
    repaintothers(*first, c);
  }

  // Drawing.

  void setop() {
    auto [op] = fields<uint8_t>();
    c.Op = Drawop(op);
  }

  void draw() {
    auto [dstid, srcid, maskid, r, p0, p1] = fields<Id, Id, Id, Rectangle, Point, Point>();
    Memimage *dst = memimage(dstid), *src = memimage(srcid), *mask = memimage(maskid);
    memlayer::Memdraw(dst, r, src, p0, mask, p1, takeop());
    dstflush(dstid, dst, r);
  }

  void warp() {
    auto [dstid, p, r, srcid, sp, maskid, maskp, matrix, flags] =
        fields<Id, Point, Rectangle, Id, Point, Id, Point, Matrix, uint8_t>();
    Memimage *dst = memimage(dstid), *src = memimage(srcid);
    memimage(maskid);  // must be there, and is not used
    Warp w{.Flags = flags >> 1};
    std::copy_n(&matrix.M[0][0], 9, &w.M[0][0]);
    memlayer::Memlaffinewarp(dst, p, r, src, sp, w, flags & 1, takeop());
    dstflush(dstid, dst, r);
  }

  void line() {
    auto [dstid, p0, p1, end0, end1, radius, srcid, sp] =
        fields<Id, Point, Point, int32_t, int32_t, int32_t, Id, Point>();
    Memimage* dst = memimage(dstid);
    if (radius < 0) Error("negative line width");
    Memimage* src = memimage(srcid);
    memlayer::Memline(dst, p0, p1, end0, end1, radius, src, sp, takeop());
    if (dstid == 0 || onscreen(dst, dst->R) != ZR)
      dstflush(dstid, dst,
               Insetrect(Memlinebbox(p0, p1, end0, end1, radius), -int64_t(radius) - 2));
  }

  void ellipse(bool filled) {
    auto [dstid, srcid, centre, a, b, thick, sp, alpha, phi] =
        fields<Id, Id, Point, int32_t, int32_t, int32_t, Point, uint32_t, int32_t>();
    Memimage *dst = memimage(dstid), *src = memimage(srcid);
    if (a < 0 || b < 0) Error("invalid ellipse semidiameter");
    if (thick < 0) Error("negative ellipse thickness");
    const int64_t t = filled ? -1 : thick;
    // The top bit says that it is an arc; the others are its start.
    if (alpha >> 31)
      Memarc(dst, centre, a, b, t, src, sp, int32_t(alpha << 1) >> 1, phi, takeop());
    else
      Memellipse(dst, centre, a, b, t, src, sp, takeop());
    const Point reach = Point{a, b} + Point{thick, thick};
    dstflush(dstid, dst, {centre - reach, centre + reach + Point{1, 1}});
  }

  std::vector<Point> points(size_t n) {
    std::vector<Point> all;
    Point p;
    while (all.size() < n) {
      p.X = coordinate(p.X);
      p.Y = coordinate(p.Y);
      complete();
      all.push_back(p);
    }
    return all;
  }
  static Rectangle bounds(std::span<const Point> points) {
    Rectangle box = {points[0], points[0]};
    for (Point p : points) Combinerect(&box, {p, p + Point{1, 1}});
    return box;
  }

  void polyline() {
    auto [dstid, count, end0, end1, radius, srcid, sp] =
        fields<Id, uint16_t, int32_t, int32_t, int32_t, Id, Point>();
    Memimage* dst = memimage(dstid);
    if (radius < 0) Error("negative polygon line width");
    Memimage* src = memimage(srcid);
    const auto p = points(size_t(count) + 1);
    Mempoly(dst, p, end0, end1, radius, src, sp, takeop());

    Rectangle changed = Insetrect(bounds(p), -radius);
    if (count > 0) {
      Combinerect(&changed, Memlinebbox(p[0], p[1], end0, Endsquare, radius));
      Combinerect(&changed, Memlinebbox(p[count - 1], p[count], Endsquare, end1, radius));
    }
    if (Rectclip(&changed, dst->Clipr)) dstflush(dstid, dst, changed);
  }

  void fillpolygon() {
    auto [dstid, count, winding, end1, radius, srcid, sp] =
        fields<Id, uint16_t, int32_t, int32_t, int32_t, Id, Point>();
    Memimage *dst = memimage(dstid), *src = memimage(srcid);
    const auto p = points(size_t(count) + 1);
    Memfillpoly(dst, p, winding, src, sp, takeop());
    Rectangle changed = bounds(p);
    if (Rectclip(&changed, dst->Clipr)) dstflush(dstid, dst, changed);
  }

  // Text.

  void initfont() {
    auto [id, n, ascent] = fields<Id, int32_t, uint8_t>();
    if (id == 0) Error("cannot use display as font");
    DImage& d = *image(c, id);
    if (d.Image->Layer) Error("cannot use window as font");
    if (n < 1 || n > 4096) Error("bad font size (4096 chars max)");
    d.Fontmemory = hold(n * int64_t(sizeof(Character)));
    d.Fchar.assign(size_t(n), {});
    d.Ascent = ascent;
  }

  void loadchar() {
    auto [fontid, srcid, index, r, p, left, width] =
        fields<Id, Id, uint16_t, Rectangle, Point, int8_t, uint8_t>();
    DImage& font = *image(c, fontid);
    if (font.Fchar.empty()) Error(Enotfont);
    Memimage* src = memimage(srcid);
    if (index >= font.Fchar.size()) Error(Eindex);
    memlayer::Memdraw(font.Image, r, src, p, Memopaque, p, S);
    font.Fchar[index] = {
        int32_t(r.Min.X), int32_t(r.Max.X), uint8_t(r.Min.Y), uint8_t(r.Max.Y), left, width};
  }

  void string(bool withbackground) {
    auto [dstid, srcid, fontid, start, clipr, sp, n] =
        fields<Id, Id, Id, Point, Rectangle, Point, uint16_t>();
    auto [backid, backp] = withbackground ? fields<Id, Point>() : std::tuple<Id, Point>();
    if (n == 0) return;
    const Bytes indices = list(2 * size_t(n));
    Memimage *dst = memimage(dstid), *src = memimage(srcid);
    const DImage& font = *image(c, fontid);
    if (font.Fchar.empty()) Error(Enotfont);
    Memimage* back = withbackground ? memimage(backid) : nullptr;
    auto character = [&](size_t k) -> const Character& {
      uint16_t index = base::le<uint16_t>(&indices[2 * k]);
      if (index >= font.Fchar.size()) Error(Eindex);
      return font.Fchar[index];
    };

    struct Clipped {
      Memimage* i;
      Rectangle old;
      ~Clipped() { i->Clipr = old; }
    } clipped{dst, std::exchange(dst->Clipr, clipr)};
    const Drawop op = takeop();
    Rectangle line = Rect(0, 0, 0, Dy(font.Image->R)) + start - Point{0, font.Ascent};
    if (back) {
      for (size_t k = 0; k < n; k++) line.Max.X += character(k).Width;
      memlayer::Memdraw(dst, line, back, backp, Memopaque, ZP, op);
    }

    Point p = start;
    Rectangle changed = line;
    for (size_t k = 0; k < n; k++) {
      const Character& ch = character(k);
      const Point glyph = {ch.Minx, ch.Miny}, size = Point{ch.Maxx, ch.Maxy} - glyph;
      const Point at = p + Point{ch.Left, ch.Miny - font.Ascent};
      memlayer::Memdraw(dst, {at, at + size}, src, sp + Point{ch.Left, ch.Miny}, font.Image, glyph,
                        op);
      Combinerect(&changed, {at, at + size});  // it may stand out beyond its width
      p.X += ch.Width;
      sp.X += ch.Width;
    }
    line.Max.X = p.X;
    Combinerect(&changed, line);
    dstflush(dstid, dst, changed);
  }

  // Pixels.

  void load(bool compressed) {
    auto [id, r] = fields<Id, Rectangle>();
    Memimage* dst = memimage(id);
    if (!Rectinrect(r, dst->R)) Error("writeimage outside image");
    auto n = memlayer::Memload(dst, r, data_.subspan(in_.position()), compressed);
    dstflush(id, dst, r);  // compressed data may go wrong half way
    if (!n) Error("bad writeimage call");
    in_.skip(size_t(*n));
  }

  void unload() {
    auto [id, r] = fields<Id, Rectangle>();
    Memimage* i = memimage(id);
    if (!Rectinrect(r, i->R)) Error("readimage outside image");
    c.Readdata.reset();
    const int64_t size = Bytesperline(r, i->Depth) * Dy(r);
    if (size < 0) Error("readimage malloc failed");
    spend(size);
    Client::Pixels pixels = {.Data = {}, .Memory = hold(size)};
    pixels.Data.resize(size_t(size));
    auto n = memlayer::Memunload(i, r, pixels.Data);
    if (!n) Error("bad readimage call");
    pixels.Data.resize(size_t(*n));
    c.Readdata = std::move(pixels);
  }
};

}  // namespace

void Drawmesg(Client& c, Bytes data) {
  Messages messages(c, data);
  Turn turn;
  Err failure = drawn([&] { messages.run(turn); });
  if (!failure) return;
  Drawlogpanic(failure.text(),
               fmt::format("in message '{}' of client {}", messages.code(), c.Clientid));
  Error(Enoimage);
}

}  // namespace kern::drawdev
