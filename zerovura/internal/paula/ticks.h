// Players of modules change the chip's registers in ticks. This turns their ticks into frames.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "zerovura/internal/paula/paula.h"
#include "zerovura/music/song.h"

namespace zerovura::paula {

class Ticks : public music::Renderer {
 public:
  // `tick` plays the next tick and gives how many frames it lasts, with their fraction; 0
  // ends the song. The player lives in `tick`. All samples are multiplied by `gain`.
  template <class Real>
  Ticks(std::shared_ptr<BasicPaula<Real>> chip, float gain, std::function<double()> tick)
      : play_([chip](auto left, auto right) { chip->Render(left, right); }),
        gain_(gain),
        tick_(std::move(tick)) {}

  int64_t Render(std::span<float> samples) override;

 private:
  const std::function<void(std::span<float>, std::span<float>)> play_;
  const float gain_;
  const std::function<double()> tick_;
  double left_ = 0;  // frames of the current tick
  std::vector<float> sides_[2];
};

}  // namespace zerovura::paula
