// Panels that show few greys, and slowly. None is known today: lowcolour() is off.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

namespace screen {

struct screen;

struct LowColour {
  bool On = false, Dither = false;
  int Levels = 2;
  int Refresh = 0;  // flushes from one full refresh to the next; 0: none
};
LowColour lowcolour();  // the settings now

// Turns converted pixels, which show a row of the screen from (x, y) on, into greys.
void togreys(std::span<uint8_t> row, int64_t x, int64_t y, const LowColour& settings);

// Clears the ghosts of earlier pictures from time to time.
class panel {
 public:
  explicit panel(screen& s) : s_(s) {}

  void countflush();  // under the screen's mu
  void refresh();     // takes no lock; another task does the work

 private:
  void fill(uint8_t value);  // under mu
  void repaint();            // takes the screen's locks

  screen& s_;
  int flushes_ = 0;  // since the last refresh; under mu
  std::atomic<bool> refreshing_ = false;
};

}  // namespace screen
