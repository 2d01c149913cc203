// A damaged frame, and one that is of another kind than the last, leave nothing behind: sound that
// fits together badly would be worse than none.

#include "zoruduzo/mp3/decoder.h"

#include <algorithm>

#include "zoruduzo/mp3/layer12.h"

namespace zoruduzo::mp3 {

int Decoder::decodeFrame(Bytes frame, std::span<int16_t, 2 * kMostSamples> out) {
  if (header_[0] == 0 || !hdrCompare(header_.data(), frame.data())) *this = {};
  std::copy_n(frame.begin(), 4, header_.begin());
  const int samples = decode(frame, out.data());
  if (samples < 0) *this = {};
  return std::max(samples, 0);
}

// -1: the frame is damaged.
int Decoder::decode(Bytes frame, int16_t* out) {
  const int channels = hdrChannels(frame.data());
  Subbands bands;
  if (hdrLayer(frame.data()) != 3) {
    Layer12 layer(frame);
    for (int part = 0; part < layer.parts(); part++, out += 384 * channels) {
      if (!layer.Decode(part, bands)) return -1;
      synth_.synthGranule(bands, 12, channels, out);
    }
    return hdrFrameSamples(frame.data());
  }

  const Layer3::State state = layer3_.Open(frame);
  if (state == Layer3::State::damaged) return -1;
  if (state == Layer3::State::good)
    for (int granule = 0; granule < layer3_.granules(); granule++, out += 576 * channels) {
      layer3_.Decode(granule, bands);
      synth_.synthGranule(bands, 18, channels, out);
    }
  layer3_.Close();
  return state == Layer3::State::good ? hdrFrameSamples(frame.data()) : 0;
}

}  // namespace zoruduzo::mp3
