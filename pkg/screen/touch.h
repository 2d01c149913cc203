// Fingers on a touch screen as a mouse with three buttons:
//
//   a tap                                clicks button 1
//   a finger that moves                  drags with it, or on a trackpad just moves the pointer
//   a finger held still                  holds button 3
//   a second finger during a drag        holds button 2 too
//   a short tap with two                 clicks button 2
//   two that move together               turn the wheel
//   a finger on a button of the chrome   holds that mouse button
//
// It knows neither a clock nor a screen. Who drives it gives it the time, passes on the
// mouse events that it returns, and calls Tick at its Deadline.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "pkg/screen/event.h"
#include "pkg/screen/timers.h"
#include "pkg/screen/viewport.h"

namespace screen {

enum touchstate : uint8_t {
  touchIdle,
  touchPending,  // one finger, still where it went down
  touchDrag,     // holds button 1
  touchHold3,    // holds button 3
  touchTwo,      // a second finger, before either has moved
  touchPan,      // both turn the wheel
  touchPointer,  // moves the pointer while the chrome holds a button
  touchRest,     // moves the pointer
  touchDone,     // over, until all fingers are lifted
};

class touchmachine {
 public:
  // `selector` says which mouse button of the chrome is at a place, or 0.
  explicit touchmachine(std::function<uint8_t(float x, float y)> selector)
      : selector_(std::move(selector)) {}

  std::vector<Event> Touch(const Event& event, Time now);
  std::vector<Event> Tick(Time now);
  std::optional<Time> Deadline() const;

  touchstate state() const { return state_; }
  uint8_t held() const { return held_; }  // bit b: mouse button b is down
  // The only finger, held still so far: where, and since when.
  std::optional<sample> resting() const;

  float density = 1;     // window pixels in a point
  bool pad = false;      // as on a trackpad
  float px = 0, py = 0;  // the pointer, in window pixels

 private:
  struct finger {
    float x, y;
    float sx, sy;     // where it went down
    bool up = false;  // lifted, and kept for a tap with two

    void restart() { sx = x, sy = y; }  // its way so far belongs to an earlier gesture
  };

  void down(uint32_t slot, float x, float y, Time now);
  void motion(uint32_t slot, float x, float y);
  void up(uint32_t slot, float x, float y, Time now);
  void uptwo(Time now);
  void cancel();
  bool slipped(const finger& f) const;
  void wheel();
  void forget();
  void press(uint8_t b);
  void release(uint8_t b);
  void click(uint8_t b);
  void moveto(float x, float y);
  void emit(EventType type, uint8_t button = 0);

  const std::function<uint8_t(float x, float y)> selector_;
  touchstate state_ = touchIdle;
  std::map<uint32_t, finger> fingers_;  // by slot, as all of these
  uint32_t first_ = 0, second_ = 0;
  Time start_, second0_;                // when those two went down
  bool chord_ = false;                  // the second holds button 2
  std::map<uint32_t, uint8_t> selbtn_;  // on the chrome; 0: its button was down already
  uint8_t held_ = 0;
  float panlast_ = 0;  // where the wheel last turned
  std::vector<Event> out_;
};

// Prints a pointer event to standard error when $PELLAGO_DEBUG_TOUCH is set: where it was
// seen, and whether the host sends touches.
void tracetouch(std::string_view where, const Event& event, bool hastouch);

}  // namespace screen
