// Plays a song of a tune: runs its program on a machine of its own, and makes frames of what
// the sound chips give in each cycle.
#pragma once

#include "zerovura/sid/c64.h"
#include "zerovura/sid/tune.h"

namespace zerovura::sid {

class Player : public music::Renderer, public music::Skipper {
 public:
  // Runs the song's init routine, which may take ten seconds of the machine's time. The tune
  // outlives the player.
  Player(const Tune& tune, int64_t song, int64_t rate);

  int64_t Render(std::span<float> samples) override;
  int64_t Skip(int64_t frames) override;

 private:
  typedef double Sides __attribute__((vector_size(16)));  // left and right

  struct Lowpass {  // of second order
    double b = 0, a1 = 0, a2 = 0;
    Sides x1 = {}, x2 = {}, y1 = {}, y2 = {};  // what went in, times b, and what came out

    Sides step(Sides in) {
      const Sides x = b * in, y = x + 2 * x1 + x2 - a1 * y1 - a2 * y2;
      x2 = x1;
      x1 = x;
      y2 = y1;
      y1 = y;
      return y;
    }
  };
  static Lowpass lowpass(double cutoff, double q, double rate);
  struct Output {  // what the signal passes before it becomes frames
    Sides lp = {};
    Lowpass aa[2];
    Sides sum = {};  // of the cycles since the last frame
    int summed = 0;
    double accN = 0;         // their number, with the fraction that the last frame left
    Sides dc = {}, in = {};  // the last frame, and what it was made from
  };

  void reset();
  void call(uint16_t routine);
  int64_t run();
  int64_t step();
  int64_t idleCycles() const;
  void clockMachine(int64_t cycles);
  void makeFrames();

  const Tune& t_;
  C64 m_;
  bool callPlay_ = false;  // the play routine is called,
  bool viaCIA_ = false;    // when a timer says so
  const double perOut_;    // cycles a frame
  const double lpA_, dcR_;
  std::vector<Sides> pans_;
  int64_t due_ = 0;           // cycles that are in no frame yet, and
  std::vector<Sides> mixed_;  // what all chips but the last gave in them
  Output output_;
  std::vector<float> pending_;  // frames made, and
  size_t taken_ = 0;            // how much of them was handed out
};

}  // namespace zerovura::sid
