// Plays a song of a tune: runs its program on a machine of its own, and makes frames of what
// the sound chips give in each cycle.
#pragma once

#include "zerovura/sid/c64.h"
#include "zerovura/sid/tune.h"

namespace zerovura::sid {

class Player : public music::Renderer, public music::Skipper {
 public:
  // Runs the song's init routine, which may take ten seconds of the machine's time.
  Player(std::shared_ptr<const Tune> tune, int64_t song, int64_t rate);

  int64_t Render(std::span<float> samples) override;
  int64_t Skip(int64_t frames) override;

 private:
  struct Biquad {
    double b0 = 0, b1 = 0, b2 = 0, a1 = 0, a2 = 0;
    double x1 = 0, x2 = 0, y1 = 0, y2 = 0;

    double step(double x) {
      const double y = b0 * x + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
      x2 = x1;
      x1 = x;
      y2 = y1;
      y1 = y;
      return y;
    }
  };
  static Biquad lowpass(double cutoff, double q, double rate);
  struct Side {  // what a side's signal passes before it becomes frames
    double lp = 0;
    Biquad aa[2];
    double sum = 0;         // of the cycles since the last frame
    double dc = 0, in = 0;  // the last frame, and what it was made from
  };

  void reset(Side& side) const;
  void call(uint16_t routine);
  int64_t step();
  int64_t idleCycles() const;
  void clock(int64_t cycles);
  void clockMachine(int64_t cycles);
  void filter(Side& side, double x) const;
  void emit();

  std::shared_ptr<const Tune> t_;
  C64 m_;
  bool callPlay_ = false;  // the play routine is called,
  bool viaCIA_ = false;    // when a timer says so
  const double perOut_;    // cycles a frame
  const double lpA_, dcR_;
  struct Gains {
    double left, right;
  };
  std::vector<Gains> pans_;
  Side sides_[2];
  const bool mono_;             // both sides are the same
  double accN_ = 0;             // cycles since the last frame, with its fraction
  int summed_ = 0;              // those in the sums
  std::vector<float> pending_;  // frames made, and
  size_t taken_ = 0;            // how much of them was handed out
};

}  // namespace zerovura::sid
