// Text: characters are masks, cut from one long image (the strike), through which a
// colour is drawn. A character that the font lacks takes no room.
//
// A font file begins with text fields of 12 characters each: the strike's log2 depth
// and rectangle; then come its pixels; then number of characters, height and ascent;
// then six bytes for each character and for the end of the strike.

#include "base/bytes.h"
#include "base/text.h"
#include "pkg/memdraw/memdraw.h"

namespace memdraw {
namespace {

// Calls glyph(this one, the next one) for each character that the font has.
template <class Glyph>
void eachglyph(const Memsubfont& f, std::string_view cs, Glyph glyph) {
  cs = cs.substr(0, cs.find('\0'));
  while (!cs.empty()) {
    auto [rune, length, valid] = base::decoderune(cs);
    cs.remove_prefix(length);
    int64_t k = int64_t(rune) - f.Min;
    if (k >= 0 && k < f.N) glyph(f.Info[k], f.Info[k + 1]);
  }
}

}  // namespace

Result<Memsubfont> Getmemdefont() {
  std::span<const uint8_t> data = Defontdata;
  auto number = [&](int field) { return atoi(data.subspan(12 * field)); };
  Rectangle r = Rect(number(1), number(2), number(3), number(4));
  auto strike = Allocmemimage(r, Drawld2chan[number(0)]);
  if (!strike) return strike.err();
  data = data.subspan(60);
  auto used = Loadmemimage(strike->get(), r, data);
  if (!used) return used.err();
  data = data.subspan(*used);

  Memsubfont f;
  f.Name = "*default*";
  f.N = number(0);
  f.Height = number(1);
  f.Ascent = number(2);
  f.Bits = std::move(*strike);
  const uint8_t* p = &data[36];
  for (int k = 0; k <= f.N; k++, p += 6)
    f.Info.push_back({base::le<uint16_t>(p), p[2], p[3], int8_t(p[4]), p[5]});
  return f;
}

Point Memimagestring(Memimage* b, Point p, Memimage* color, Point cp, const Memsubfont& f,
                     std::string_view cs) {
  eachglyph(f, cs, [&](const Fontchar& c, const Fontchar& next) {
    Rectangle r = Rect(c.Left, c.Top, c.Left + next.X - c.X, c.Bottom) + p;
    Memdraw(b, r, color, cp, f.Bits.get(), {c.X, c.Top}, SoverD);
    p.X += c.Width;
    cp.X += c.Width;
  });
  return p;
}

Point Memsubfontwidth(const Memsubfont& f, std::string_view cs) {
  Point size = {0, f.Height};
  eachglyph(f, cs, [&](const Fontchar& c, const Fontchar&) { size.X += c.Width; });
  return size;
}

}  // namespace memdraw
