// The Sound Blaster Pro: the tracker mixed for it, into one value of 8 bits for each side.
#pragma once

#include <span>

#include "zerovura/s3m/channel.h"
#include "zerovura/s3m/resampler.h"

namespace zerovura::s3m {

class SBPro {
 public:
  // It plays these channels, which outlive it.
  SBPro(std::span<Channel> channels, int mastermul, double rate);

  void render(std::span<float> frames) { resampler_.render(*this, frames); }
  void samples(std::span<float> stereo);  // of the card's own

 private:
  void play(Channel& c);

  std::span<Channel> channels_;
  const bool stereo_;
  std::array<int8_t, 2048> post_;  // from a sum to what is heard
  std::vector<int> sums_[2];
  Resampler resampler_;
};

}  // namespace zerovura::s3m
