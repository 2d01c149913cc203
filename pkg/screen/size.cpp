// "1280x720" means a size in three places: the window's geometry, the user's settings
// and the terminal control file. They differ in what else they accept.

#include "pkg/screen/size.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/words.h"

namespace screen {
namespace {

std::string lower(std::string_view text) {
  std::string s(text);
  for (char& c : s)
    if ('A' <= c && c <= 'Z') c += 'a' - 'A';
  return s;
}

struct Named {
  std::string_view name, label;
  Point size;
  std::array<std::string_view, 4> others;  // filled up with repeats, as "" is a name, too
};
constexpr Named kNamed[] = {
    {"fit", "Fit device", ScreenFit, {"", "0", "off", "off"}},
    {"fullhd", "Full HD", ScreenFullHD, {"1", "on", "full-hd", "1080p"}},
    {"4k", "4K", Screen4K, {"uhd", "2160p", "uhd", "2160p"}},
};

}  // namespace

std::optional<int32_t> decimal(std::string_view text) {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return {};
  }
  return base::number<int32_t>(text);
}

std::optional<Point> parsepair(std::string_view text) {
  size_t x = text.find_first_of("xX");
  if (x == text.npos) return {};
  auto w = decimal(text.substr(0, x)), h = decimal(text.substr(x + 1));
  if (!w || !h) return {};
  return Point{*w, *h};
}

Point windowsize(Point kernel, float f, float density) {
  auto side = [&](int64_t v) { return base::saturate<int32_t>(float(v) * f / density + 0.5f); };
  return {side(kernel.X), side(kernel.Y)};
}

Result<Point> ParseScreenSize(std::string_view text) {
  const std::string name = lower(base::trim(text));
  for (const Named& n : kNamed)
    if (name == n.name || std::ranges::count(n.others, name)) return n.size;
  auto size = parsepair(name);
  if (size && screensize(*size)) return *size;
  return base::errorf("screen size {}: want fit, fullhd, 4k or WxH", base::quote(text));
}

std::string ScreenSizeName(Point size) {
  for (const Named& n : kNamed)
    if (size == n.size) return std::string(n.name);
  return fmt::format("{}x{}", size.X, size.Y);
}

std::string ScreenSizeLabel(Point size) {
  for (const Named& n : kNamed)
    if (size == n.size) return std::string(n.label);
  return fmt::format("{}×{}", size.X, size.Y);
}

Result<Geometry> parsegeometry(std::string_view text) {
  const Err bad = base::errorf("screen: bad geometry {}", base::quote(text));
  if (text.starts_with('=')) text.remove_prefix(1);
  Geometry g;

  size_t position = text.find_first_of("+-");
  if (position != text.npos) {
    size_t second = text.find_first_of("+-", position + 1);
    if (second == text.npos) return bad;
    auto x = decimal(text.substr(position, second - position)), y = decimal(text.substr(second));
    if (!x || !y) return bad;
    g.position = Point{*x, *y};
    text = text.substr(0, position);
  }

  if (text.empty()) return g;
  auto size = parsepair(text);  // without signs: they began the position
  if (!size) return bad;
  g.size = *size;
  return g;
}

}  // namespace screen
