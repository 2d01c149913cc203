// A finger on the map moves the frame there; one beside it pushes the screen itself, and may
// fling it. Lifting the finger closes the pill.

#include "pkg/screen/pill.h"

#include <cmath>

#include "pkg/screen/kscreen.h"

namespace screen {

using namespace std::chrono_literals;

static constexpr int32_t kPillLayer = 3;
static constexpr auto kFrame = 16ms;
static constexpr double kFlingLeast = 20;  // points a second

panpill::panpill(screen& s) : s_(s), animation_(s.inmu), fling_(s.inmu) {}

float panpill::density() const { return s_.curlayout().in.density; }

// ---- Islands ----

std::optional<island> panpill::islandat(float x, float y) const {
  if (!s_.pans() || !s_.viewport().pannable()) return {};
  for (const island& is : islands(s_.curlayout()))
    if (draw::Ptinrect({int64_t(x), int64_t(y)}, is.target)) return is;
  return {};
}

void panpill::drawslivers() {
  RGBA& img = s_.ch.img;
  if (img.px.empty() || !s_.pans()) return;
  painter p(img);
  for (const island& is : islands(s_.curlayout())) {
    Rectangle area = is.track;
    if (is.kind == islandHandle) draw::Combinerect(&area, is.r);
    img.clear(area, colourpal.strip);
    drawsliver(p, is, s_.viewport(), density());
    copyrgba(s_.d.chrome, img, area);
  }
}

// ---- Opening and closing ----

void panpill::open(const island& is) {
  open_ = true;
  from_ = is;
  s_.hidering();
  const Rectangle map = pillmap(is, s_.viewport().size, density());
  const auto [w, h] = s_.d.fb.Size();
  thumb_ = thumbnail(s_.d.fb.Read({0, 0, w, h}), w, h, draw::Dx(map), draw::Dy(map));
  animate(1);
}

void panpill::close() {
  if (!std::exchange(open_, false)) return;
  animation_.stop();
  t_ = 0;
  finger_.reset();
  draw();
}

void panpill::animate(int way) {
  const Time start = std::chrono::steady_clock::now();
  animation_.arm({}, [=, this, t0 = t_](Time now) { step(way, start, t0, now); });
}

void panpill::step(int way, Time start, float t0, Time now) {
  constexpr std::chrono::duration<float> whole = 200ms;
  const float gone = lowcolour().On ? 1 : (now - start) / whole;
  t_ = std::clamp(t0 + float(way) * gone, 0.0f, 1.0f);
  draw();
  if (way > 0 ? t_ < 1 : t_ > 0)
    animation_.arm(kFrame, [=, this](Time now) { step(way, start, t0, now); });
}

void panpill::draw() {
  if (t_ <= 0 || s_.d.Overlaid()) return hide(s_.d.pan, kPillLayer);
  const RGBA img = renderpill(from_, t_, s_.viewport(), thumb_, density());
  show(s_.d.pan, img, kPillLayer, float(from_.pill.Min.X), float(from_.pill.Min.Y));
}

void panpill::viewmoved() {
  drawslivers();
  if (open_) draw();
}

// ---- Fingers ----

bool panpill::takes(const Event& e) const {
  return open_ && (e.Phase == runtime::TouchDown || finger_ == e.Slot);
}

void panpill::touch(const Event& e, Time now) {
  map_ = pillmap(from_, s_.viewport().size, density());
  if (e.Phase == runtime::TouchDown) {
    if (!finger_) down(e, now);
  } else if (finger_ == e.Slot) {
    e.Phase == runtime::TouchMotion ? drag(e, now) : up(e, now);
  }
}

void panpill::down(const Event& e, Time now) {
  fling_.stop();
  finger_ = e.Slot;
  start_ = {e.X, e.Y};
  samples_ = {{e.X, e.Y, now}};
  const Point at{int64_t(e.X), int64_t(e.Y)};
  struct viewport v = s_.viewport();
  onmap_ = draw::Ptinrect(at, map_);
  moved_ = onmap_ && !draw::Ptinrect(at, mapview(map_, v));
  if (!moved_) return;
  v.centre(double(v.size.X) * (e.X - double(map_.Min.X)) / double(draw::Dx(map_)),
           double(v.size.Y) * (e.Y - double(map_.Min.Y)) / double(draw::Dy(map_)));
  s_.setoffset(v.ox, v.oy);
}

void panpill::drag(const Event& e, Time now) {
  const double dx = e.X - samples_.back().x, dy = e.Y - samples_.back().y;
  moved_ |= std::hypot(e.X - start_.x, e.Y - start_.y) > 8 * density();
  if (samples_.size() == 16) samples_.erase(samples_.begin());
  samples_.push_back({e.X, e.Y, now});
  const struct viewport& v = s_.viewport();
  if (onmap_)
    s_.setoffset(v.ox + double(v.size.X) * dx / double(draw::Dx(map_)),
                 v.oy + double(v.size.Y) * dy / double(draw::Dy(map_)));
  else
    s_.setoffset(v.ox - dx / v.f, v.oy - dy / v.f);
}

void panpill::up(const Event& e, Time now) {
  finger_.reset();
  if (moved_ && !onmap_ && e.Phase == runtime::TouchUp) {
    const Vec speed = velocity(samples_);
    if (std::hypot(speed.x, speed.y) > kFlingLeast * density())
      startfling({-speed.x, -speed.y}, now);
  }
  open_ = false;
  animate(-1);
}

void panpill::startfling(Vec speed, Time now) {
  speed_ = speed;
  flung_ = now;
  fling_.arm(kFrame, [this](Time now) { flingstep(now); });
}

void panpill::flingstep(Time now) {
  const Momentum m = momentumstep(speed_.x, speed_.y, now - flung_);
  const struct viewport& v = s_.viewport();
  const Vec old{v.ox, v.oy};
  s_.setoffset(v.ox + m.d.x / v.f, v.oy + m.d.y / v.f);
  if (old != Vec{v.ox, v.oy} && std::hypot(m.v.x, m.v.y) >= kFlingLeast * density())
    startfling(m.v, now);
}

}  // namespace screen
