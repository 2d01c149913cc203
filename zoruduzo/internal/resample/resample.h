// Converts interleaved sound from one sample rate to another, block by block.
//
// Output frame j is the sound at the input's time j * in / out: there is no delay, only
// a few frames that wait for those after them. How the input is cut into blocks does not
// change the output.
//
// Used by one task at a time. Blocks hold whole frames.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

namespace zoruduzo::resample {

class Resampler {
 public:
  Resampler(int64_t channels, int64_t in, int64_t out);  // all at least 1

  // Appends to `dst` every frame that can be computed by now. `flush` marks the end of
  // the input: N frames in all have then become ceil(N * out / in).
  void AppendProcess(std::vector<float>& dst, std::span<const float> in, bool flush);
  std::vector<float> Process(std::span<const float> in, bool flush);

  // The input goes on at another rate: gives the last frames of the old one and the
  // resampler that continues. Neither side of the seam hears silence beyond it.
  std::pair<std::vector<float>, Resampler> Change(int64_t in);

  // The next block begins a new stream.
  void Reset();

 private:
  bool identity() const { return in_ == out_; }
  double kernel(double x) const;
  void taps(double* w, int64_t step) const;
  void emit(std::vector<float>& dst);
  void continueback();

  int64_t channels_;
  int64_t in_, out_;  // the rates, without their common divisor
  int64_t outrate_;
  double cut_;    // what passes of the input's frequencies
  int64_t half_;  // weights on each side of an output frame
  bool everyphase_ = false;
  std::vector<double> phases_;  // the weights of every step; else room for those of one

  // The input by channel: what the next output frames need, and before that what the end
  // of the stream is predicted from.
  std::vector<std::vector<double>> buf_;
  int64_t before_;  // frames in front that stand for those before the first
  // The next output frame: where its weights begin in buf_, and how far it lies between
  // two input frames, in steps of 1 / out_.
  int64_t first_, step_;
  bool carry_;  // the input continues another stream, and nothing has come of it yet
};

}  // namespace zoruduzo::resample
