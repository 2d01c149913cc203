// The pill: a map of a screen that is larger than its window. It opens from an island, and a
// finger on it moves the part in sight.
//
// The screen's inmu guards it, and every method expects that to be held.
#pragma once

#include <optional>
#include <vector>

#include "pkg/screen/event.h"
#include "pkg/screen/island.h"
#include "pkg/screen/timers.h"
#include "pkg/screen/touch.h"

namespace screen {

struct screen;

class panpill {
 public:
  explicit panpill(screen& s);

  std::optional<island> islandat(float x, float y) const;  // that it could open from
  void open(const island& is);
  void close();  // at once
  bool isopen() const { return open_; }
  bool takes(const Event& event) const;      // whether a finger is the pill's
  void touch(const Event& event, Time now);  // such a finger
  void viewmoved();                          // draws anew what shows the part in sight
  bool flies() const { return fling_.armed(); }

 private:
  float density() const;
  void animate(int way);  // 1 opens it, -1 closes it
  void step(int way, Time start, float t0, Time now);
  void draw();
  void drawslivers();
  void down(const Event& event, Time now);
  void drag(const Event& event, Time now);
  void up(const Event& event, Time now);
  void startfling(Vec speed, Time now);  // in window pixels a second
  void flingstep(Time now);

  screen& s_;
  Timer animation_, fling_;
  bool open_ = false;
  float t_ = 0;    // from 0, closed, to 1
  island from_;    // where it opened
  RGBA thumb_;     // the kernel's screen as it was then
  Rectangle map_;  // where that is, while a finger moves

  std::optional<uint32_t> finger_;  // the one that is followed
  Vec start_;                       // where it went down
  bool onmap_ = false;
  bool moved_ = false;
  std::vector<sample> samples_;  // its last positions
  Vec speed_;                    // of a flung view, in window pixels a second
  Time flung_;                   // when it last moved
};

}  // namespace screen
