// One sample rate and one number of channels from the first frame to the last: what an
// encoder needs, while the streams it gets may change theirs.
//
// Every encoder begins with it:
//
//   Err Encode(ByteSink& sink, Stream& source, const Options& options) {
//     Steady stream(source, kMostChannels, kRates);
//     const Info info = stream.info();  // holds for all that stream.Read gives
//
// A source that knows its parts beforehand gets a format that suits all of them, within
// what the encoder accepts. Any other keeps the format that it begins with, whatever the
// encoder accepts: so the encoder still checks it.
#pragma once

#include <optional>

#include "zoruduzo/format/format.h"
#include "zoruduzo/internal/resample/resample.h"

namespace zoruduzo::format {

class Steady : public Stream {
 public:
  // The source must outlive it. No limit on channels: 0. Any rate: none.
  explicit Steady(Stream& source, int64_t maxchannels = 0, std::span<const int64_t> rates = {});

  Info info() override { return info_; }
  ReadResult Read(std::span<float> samples) override;  // never gives ErrChanged
  Err SeekFrame(int64_t) override { return ErrNotSeekable; }

 private:
  void fill();
  Err change();

  Stream& source_;
  Info info_;
  int64_t channels_, rate_;  // the source's, now
  std::optional<resample::Resampler> resampler_;
  std::vector<float> buf_, mixed_;
  std::vector<float> out_;  // converted, and given out up to `given_`
  size_t given_ = 0;
  Err end_;  // of the source, or its failure; what is in out_ comes first
};

}  // namespace zoruduzo::format
