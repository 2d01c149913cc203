// The banner: a line of text on a dark capsule near the upper edge, over everything else.
//
// It says which of the device's services are in use, and so does the window's title. A
// touch device shows no title, so there the banner has both texts.

#include <algorithm>

#include "pkg/screen/kscreen.h"

namespace screen {

namespace {

constexpr int32_t kBannerLayer = 4;
constexpr float kText = 15, kPad = 16, kTop = 12, kHeight = 34;  // points

// As wide as its text, or as `room` where there is some.
RGBA renderbanner(std::string_view text, int64_t room, float d) {
  const int size = int(topixels(kText, d));
  const int64_t pad = 2 * int64_t(kPad * d), natural = pad + textwidth(text, size);
  const int64_t w = room > 0 ? std::min(room, natural) : natural;
  RGBA img(w, topixels(kHeight, d));
  painter p(img);
  p.roundrect(img.bounds(), float(img.h) / 2, colourpal.banner);
  p.label(img.bounds(), text, labelfits(text, size, std::max<int64_t>(w - pad, 1)), white);
  return img;
}

}  // namespace

std::string Display::Banner() const {
  std::lock_guard lock(mu);
  return bannertext.empty() ? devicetext : bannertext;
}

void Display::drawbanner() {
  std::lock_guard lock(bannermu);
  const std::string text = Banner();
  if (text.empty() || Overlaid()) return hide(banner, kBannerLayer);

  const Rectangle safe = insets().safe;
  const float d = metrics().density;
  const RGBA img = renderbanner(text, draw::Dx(safe) - 2 * int64_t(kPad * d), d);
  const int64_t x = safe.Min.X + (draw::Dx(safe) - img.w) / 2, y = safe.Min.Y + int64_t(kTop * d);
  show(banner, img, kBannerLayer, float(x), float(y));
}

void Display::setdeviceindicators(std::string badge, std::string flash) {
  if (touchdevice()) {
    if (flash.empty()) flash = std::move(badge);
    badge.clear();
  }
  bool retitled, redrawn;
  {
    std::lock_guard lock(mu);
    retitled = std::exchange(devicebadge, badge) != badge;
    redrawn = std::exchange(devicetext, flash) != flash;
  }
  if (retitled) showtitle();
  if (redrawn) drawbanner();
}

void Display::settitle(std::string title) {
  {
    std::lock_guard lock(mu);
    basetitle = std::move(title);
  }
  showtitle();
}

void Display::showtitle() {
  std::string title;
  {
    std::lock_guard lock(mu);
    title = basetitle.empty() ? "pellago" : basetitle;
    if (!devicebadge.empty()) title += " — " + devicebadge;
  }
  host.SetTitle(title);
}

}  // namespace screen
