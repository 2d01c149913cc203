// The sound chip of the Amiga: voices that play samples by themselves, once their registers
// say where the samples lie, how many, how fast and how loud.
//
// A voice plays blocks. When one ends, it begins the block that its registers name at that
// moment. So what is written after Start becomes the part that repeats.
//
// Paula counts a voice's way through its samples in doubles. One music program is known for
// sound that was counted in floats, which BasicPaula<float> does.
//
// Nothing fails: data that is not there is silence. Samples belong to the player, which may
// change them while they play. Used by one task at a time.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "zerovura/internal/paula/blep.h"

namespace zerovura::paula {

inline constexpr double kClock = 3546895;  // a period counts its ticks

// Whose output stage sounds.
enum class Model {
  A1200,
  A500,  // softer
  NoFilters,
};

// Where samples lie: `words` pairs from `at` on.
struct Block {
  std::span<const int8_t> data;
  int64_t at = 0;
  int64_t words = 0;
};

template <class Real>
class BasicPaula;

template <class Real>
struct BasicVoice {
  double Pan = 0;  // 0 is left, 1 is right

  // The registers, as the player has written them.
  Block block;
  double period = 0;
  int64_t volume = 0;
  bool active = false;

 private:
  friend class BasicPaula<Real>;
  void fetch();
  void edge();
  void render(std::span<float> left, std::span<float> right);

  Block then_;  // the registers after this block
  bool hasthen_ = false;

  Block playing_;  // where the next word lies, and how many are left
  int8_t word_[2] = {};
  int inword_ = 0;  // samples left in the word
  bool juststarted_ = false;
  bool due_ = false;  // the next frame has a new sample
  float sample_ = 0;
  // In samples: how far a frame goes by the registers, by the current sample and by the one
  // before, where the current sample is, and where it was when it began.
  Real step_ = 0, now_ = 0, before_ = 0, phase_ = 0, began_ = 0;
  Blep blep_;
};

template <class Real>
class BasicPaula {
 public:
  using Voice = BasicVoice<Real>;

  // The voices sound left, right, right, left, and so on.
  BasicPaula(int64_t voices, int64_t rate, Model model);

  std::vector<Voice> Voices;
  bool LED = false;         // the switch of the softening filter
  int64_t MinPeriod = 113;  // shorter periods count as this one

  // The registers. A block counts from the voice's next one on, a period from its next sample.
  void SetData(int64_t voice, std::span<const int8_t> data, int64_t at);
  void SetLength(int64_t voice, int64_t words);   // 0 or less: 65536
  void SetPeriod(int64_t voice, int64_t period);  // 0: 65536
  void SetPeriodF(int64_t voice, double period);
  void SetVolume(int64_t voice, int64_t volume);  // seven bits; 64 and more is full

  void Start(int64_t voice);  // at once, even when it plays
  void Stop(int64_t voice);
  // The registers change by themselves when the next block begins. So the voice plays that
  // one once, and then this.
  void Then(int64_t voice, std::span<const int8_t> data, int64_t at, int64_t words);

  // Fills both sides, which are equally long. A full voice reaches 1.
  void Render(std::span<float> left, std::span<float> right);

 private:
  // y = b0 x + b1 x1 + b2 x2 - a1 y1 - a2 y2
  struct Filter {
    double b0 = 0, b1 = 0, b2 = 0, a1 = 0, a2 = 0;
  };
  struct Side {
    double low = 0, high = 0;
    double x1 = 0, x2 = 0, y1 = 0, y2 = 0;  // of the LED's filter
  };
  void setstep(Voice& voice, double period);
  void filter(Side& side, std::span<float> samples) const;

  double rate_;
  Model model_;
  double low_, high_;  // how much of the last output the simple filters keep
  Filter led_;
  Side sides_[2];
};

extern template class BasicPaula<double>;
extern template class BasicPaula<float>;

using Paula = BasicPaula<double>;
using Voice = Paula::Voice;

}  // namespace zerovura::paula
