// What a finger means shows only later: when it moves, when it has rested for a while, or
// when another one joins it. Until then nothing is pressed.
//
// The host's reports may be incomplete: fingers can vanish, or come down twice. So a
// gesture ends when nothing touches the screen any more, and a finger that comes down again
// without having been lifted ends all that was known.

#include "pkg/screen/touch.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "base/numbers.h"

namespace screen {

using namespace std::chrono_literals;

static constexpr float touchSlop = 10, touchWheelStep = 24;  // points
static constexpr auto touchLongPress = 500ms, touchTapMax = 500ms;

std::vector<Event> touchmachine::Touch(const Event& e, Time now) {
  switch (e.Phase) {
    case runtime::TouchDown:
      down(e.Slot, e.X, e.Y, now);
      break;
    case runtime::TouchMotion:
      motion(e.Slot, e.X, e.Y);
      break;
    case runtime::TouchUp:
      up(e.Slot, e.X, e.Y, now);
      break;
    case runtime::TouchCancel:
      cancel();
      break;
    case runtime::TouchNone:
      break;
  }
  return std::exchange(out_, {});
}

std::vector<Event> touchmachine::Tick(Time now) {
  if (state_ == touchPending && now - start_ >= touchLongPress) {
    press(3);
    state_ = touchHold3;
  } else if (state_ == touchTwo && now - second0_ > touchTapMax) {
    state_ = touchDone;
  }
  return std::exchange(out_, {});
}

std::optional<Time> touchmachine::Deadline() const {
  if (state_ == touchPending) return start_ + touchLongPress;
  if (state_ == touchTwo) return second0_ + touchTapMax + 1ms;
  return {};
}

std::optional<sample> touchmachine::resting() const {
  if (state_ != touchPending) return {};
  const finger& f = fingers_.at(first_);
  return sample{f.x, f.y, start_};
}

// ---- Fingers ----

void touchmachine::down(uint32_t slot, float x, float y, Time now) {
  const auto known = fingers_.find(slot);
  if (selbtn_.contains(slot) || (known != fingers_.end() && !known->second.up)) cancel();

  if (uint8_t b = selector_(x, y)) {
    if (state_ == touchPending) {
      press(1);
      state_ = touchDrag;
    }
    if (held_ >> b & 1) b = 0;
    selbtn_[slot] = b;
    if (b) press(b);
    return;
  }

  const finger fresh{x, y, x, y};
  switch (state_) {
    case touchIdle:
      first_ = slot;
      start_ = now;
      moveto(x, y);
      state_ = selbtn_.empty() ? touchPending : touchPointer;
      break;
    case touchRest:
      fingers_.at(first_).restart();
      [[fallthrough]];
    case touchPending:
      second_ = slot;
      second0_ = now;
      state_ = touchTwo;
      break;
    case touchDrag:
      if (chord_) break;
      second_ = slot;
      chord_ = true;
      press(2);
      break;
    default:
      break;
  }
  fingers_[slot] = fresh;
}

void touchmachine::motion(uint32_t slot, float x, float y) {
  const auto at = fingers_.find(slot);
  if (at == fingers_.end() || at->second.up) return;
  finger& f = at->second;
  f.x = x;
  f.y = y;

  switch (state_) {
    case touchPending:
      if (!slipped(f)) break;
      if (!pad) press(1);
      state_ = pad ? touchRest : touchDrag;
      moveto(x, y);
      break;
    case touchDrag:
    case touchHold3:
    case touchPointer:
    case touchRest:
      if (slot == first_) moveto(x, y);
      break;
    case touchTwo: {
      if (!slipped(f)) break;
      const finger &a = fingers_.at(first_), &b = fingers_.at(second_);
      state_ = touchDone;
      if (a.up || b.up) break;
      state_ = touchPan;
      panlast_ = (a.sy + b.sy) / 2;
      wheel();
      break;
    }
    case touchPan:
      wheel();
      break;
    case touchIdle:
    case touchDone:
      break;
  }
}

void touchmachine::up(uint32_t slot, float x, float y, Time now) {
  if (const auto selected = selbtn_.extract(slot)) {
    if (selected.mapped()) release(selected.mapped());
    return;
  }
  const auto at = fingers_.find(slot);
  if (at == fingers_.end() || at->second.up) return;
  at->second.x = x;
  at->second.y = y;
  at->second.up = true;

  switch (state_) {
    case touchPending:
      click(1);
      state_ = touchDone;
      break;
    case touchDrag:
      if (chord_ && (slot == first_ || slot == second_)) {
        chord_ = false;
        release(2);
      }
      if (slot != first_) break;
      release(1);
      state_ = touchDone;
      break;
    case touchHold3:
      if (slot != first_) break;
      release(3);
      state_ = touchDone;
      break;
    case touchTwo:
      uptwo(now);
      break;
    case touchPan:
      state_ = touchDone;
      break;
    case touchPointer:
    case touchRest:
      if (slot == first_) state_ = touchDone;
      break;
    case touchIdle:
    case touchDone:
      break;
  }
  forget();
}

// A tap with two is complete when the second finger is lifted, whether the first was or not.
void touchmachine::uptwo(Time now) {
  if (!fingers_.at(second_).up) return;
  const finger& f = fingers_.at(first_);
  if (now - second0_ <= touchTapMax) {
    f.up ? moveto(f.sx, f.sy) : moveto(f.x, f.y);
    click(2);
  }
  state_ = f.up ? touchIdle : touchRest;
}

void touchmachine::cancel() {
  chord_ = false;
  for (uint8_t b : {1, 2, 3}) release(b);
  selbtn_.clear();
  fingers_.clear();
  state_ = touchIdle;
}

// The fingers that were lifted, unless they are part of a tap with two.
void touchmachine::forget() {
  if (state_ == touchTwo) return;
  std::erase_if(fingers_, [](const auto& f) { return f.second.up; });
  if (state_ == touchIdle) fingers_.clear();
  if (state_ == touchDone && fingers_.empty()) state_ = touchIdle;
}

bool touchmachine::slipped(const finger& f) const {
  const float dx = f.x - f.sx, dy = f.y - f.sy, slop = touchSlop * density;
  return dx * dx + dy * dy > slop * slop;
}

// A notch for each step that both have gone together.
void touchmachine::wheel() {
  constexpr int most = 100;
  const float step = touchWheelStep * density;
  const float y = (fingers_.at(first_).y + fingers_.at(second_).y) / 2;
  const int notches = std::clamp(base::saturate<int>((y - panlast_) / step), -most, most);
  panlast_ += float(notches) * step;
  const int turn = notches < 0 ? -1 : 1;
  for (int i = 0; i != notches; i += turn)
    out_.push_back(
        {.Type = EventMouseWheel, .X = px, .Y = py, .WheelY = float(turn), .IWheelY = turn});
}

// ---- The mouse ----

void touchmachine::emit(EventType type, uint8_t button) {
  out_.push_back(
      {.Type = type, .Down = type == EventMouseButtonDown, .X = px, .Y = py, .Button = button});
}

void touchmachine::press(uint8_t b) {
  if (held_ >> b & 1) return;
  held_ |= uint8_t(1 << b);
  emit(EventMouseButtonDown, b);
}

void touchmachine::release(uint8_t b) {
  if (!(held_ >> b & 1)) return;
  held_ &= uint8_t(~(1 << b));
  emit(EventMouseButtonUp, b);
}

void touchmachine::click(uint8_t b) {
  press(b);
  release(b);
}

void touchmachine::moveto(float x, float y) {
  if (x == px && y == py) return;
  px = x;
  py = y;
  emit(EventMouseMotion);
}

// ---- Tracing ----

void tracetouch(std::string_view where, const Event& e, bool hastouch) {
  static const bool on = [] {
    const char* set = std::getenv("PELLAGO_DEBUG_TOUCH");
    return set && *set;
  }();
  if (!on) return;
  if (EventMouseMotion <= e.Type && e.Type <= EventMouseWheel)
    fmt::print(stderr,
               "touch: {} mouse type={} fromtouch={} hastouch={} button={} x={:.1f} y={:.1f}\n",
               where, int(e.Type), e.FromTouch, hastouch, e.Button, e.X, e.Y);
  else if (e.Type == EventTouch)
    fmt::print(stderr, "touch: {} touch slot={} phase={} x={:.1f} y={:.1f}\n", where, e.Slot,
               runtime::String(e.Phase), e.X, e.Y);
}

}  // namespace screen
