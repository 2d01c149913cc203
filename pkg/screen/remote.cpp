// Few buttons have to do much, so how long one is held matters: each press notes its time,
// and Tick sees what it has become.
//
// A button's release counts only after its press. So whoever takes a press away, a menu
// for instance, can let the release through.

#include "pkg/screen/remote.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace screen {

using namespace std::chrono_literals;
using namespace runtime;

namespace {

constexpr auto remoteLongPress = 500ms, remoteRingDelay = 150ms, remoteRingFrame = 33ms;
constexpr auto remoteRepeatDelay = 350ms, remoteRampEvery = 500ms;

}  // namespace

remotepace remotestep(std::chrono::nanoseconds held) {
  constexpr std::chrono::milliseconds every[] = {50ms, 25ms, 16ms};
  const int64_t k = std::clamp<int64_t>((held - remoteRepeatDelay) / remoteRampEvery, 0, 5);
  return {double(1 << k), every[std::min<int64_t>(k, 2)]};
}

remotemachine::remotemachine(double w, double h, double gain) {
  resize(w, h, gain);
  warp(std::floor(w / 2), std::floor(h / 2));
}

void remotemachine::resize(double w, double h, double gain) {
  w_ = std::max(1.0, w);
  h_ = std::max(1.0, h);
  gain_ = gain;
  warp(x_, y_);
}

void remotemachine::warp(double x, double y) {
  x_ = std::clamp(x, 0.0, w_ - 1);
  y_ = std::clamp(y, 0.0, h_ - 1);
}

// ---- Events ----

std::vector<remoteaction> remotemachine::Remote(const RemoteEvent& e, Time now) {
  switch (e.Button) {
    case RemoteSelect:
      select(e.Down, now);
      break;
    case RemotePlayPause:
      if (!e.Down || latched_ || sel_) break;
      active_ = uint8_t(active_ % 3 + 1);
      badge();
      break;
    case RemoteMenu:
      menu(e.Down, now);
      break;
    case RemoteUp:
    case RemoteDown:
    case RemoteLeft:
    case RemoteRight:
      arrow(e.Button, e.Down, now);
      break;
    case RemoteTouch:
      touch(e);
      break;
  }
  return std::exchange(out_, {});
}

void remotemachine::select(bool down, Time now) {
  if (down == sel_) return;
  sel_ = down;
  if (down) {
    selstart_ = now;
    sellatch_ = false;
    return;
  }
  if (ring_) hidering();
  if (sellatch_) return;
  if (latched_) return release();
  mouse(raDown);
  mouse(raUp);
}

void remotemachine::menu(bool down, Time now) {
  if (down == back_) return;
  back_ = down;
  if (down) {
    backstart_ = now;
    backfired_ = false;
  } else if (!backfired_) {
    if (latched_) return release();
    out_.push_back({raBack});
  }
}

void remotemachine::arrow(RemoteButton button, bool down, Time now) {
  if (down) {
    arrow_ = button;
    arrowdown_ = now;
    arrownext_ = now + remoteRepeatDelay;
    nudge(1);
  } else if (arrow_ == button) {
    arrow_.reset();
  }
}

void remotemachine::touch(const RemoteEvent& e) {
  if (!e.Down && e.Moved && !touching_) return;
  const float dx = e.X - tx_, dy = e.Y - ty_;
  tx_ = e.X;
  ty_ = e.Y;
  if (e.Down || !e.Moved) {
    touching_ = e.Down;
    return;
  }
  // The thumb that presses select must not move what it clicks on.
  if (!sel_ || sellatch_) moveto(x_ + dx * gain_, y_ + dy * gain_);
}

// ---- Time ----

std::vector<remoteaction> remotemachine::Tick(Time now) {
  if (deciding() && now - selstart_ >= remoteLongPress) {
    sellatch_ = latched_ = true;
    if (ring_) hidering();
    mouse(raDown);
    badge();
  } else if (deciding() && now - selstart_ >= remoteRingDelay) {
    ring_ = true;
    ringat_ = now;
    const double frac = std::chrono::duration<double>(now - selstart_) / remoteLongPress;
    out_.push_back({.kind = raRing, .x = x_, .y = y_, .frac = frac});
  }

  if (back_ && !backfired_ && now - backstart_ >= remoteLongPress) {
    backfired_ = true;
    out_.push_back({raMenu});
  }

  while (arrow_ && arrownext_ <= now) {
    const remotepace pace = remotestep(arrownext_ - arrowdown_);
    nudge(pace.step);
    arrownext_ += pace.every;
  }
  return std::exchange(out_, {});
}

std::optional<Time> remotemachine::Deadline() const {
  Time next = Time::max();
  if (deciding())
    next = ring_ ? std::min(ringat_ + remoteRingFrame, selstart_ + remoteLongPress)
                 : selstart_ + remoteRingDelay;
  if (back_ && !backfired_) next = std::min(next, backstart_ + remoteLongPress);
  if (arrow_) next = std::min(next, arrownext_);
  if (next == Time::max()) return {};
  return next;
}

// ---- Actions ----

void remotemachine::moveto(double x, double y) {
  const double oldx = x_, oldy = y_;
  warp(x, y);
  if (x_ != oldx || y_ != oldy) out_.push_back({raMove, x_, y_});
}

void remotemachine::nudge(double step) {
  switch (*arrow_) {
    case RemoteUp:
      return moveto(x_, y_ - step);
    case RemoteDown:
      return moveto(x_, y_ + step);
    case RemoteLeft:
      return moveto(x_ - step, y_);
    default:
      return moveto(x_ + step, y_);
  }
}

void remotemachine::mouse(remoteactkind kind) { out_.push_back({kind, x_, y_, active_}); }

void remotemachine::badge() {
  out_.push_back({.kind = raBadge, .button = active_, .latched = latched_});
}

void remotemachine::release() {
  latched_ = false;
  mouse(raUp);
  badge();
}

void remotemachine::hidering() {
  ring_ = false;
  out_.push_back({.kind = raRing, .frac = -1});
}

}  // namespace screen
