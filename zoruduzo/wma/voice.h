// WMA Voice: speech of one channel.
//
// The voice is a filter, the mouth, that an excitation passes: noise, pulses, and what was
// there one period of the voice ago. A unit has superframes of three frames, each 160 samples
// long; the last superframe may end in the next unit.
#pragma once

#include <array>
#include <optional>

#include "base/bits.h"
#include "zoruduzo/wma/codec.h"

namespace zoruduzo::wma {

Result<std::unique_ptr<UnitDecoder>> newVoiceDecoder(const WaveFormat& wf);

namespace voice {

inline constexpr int kFrame = 160;
inline constexpr int kHalf = kFrame / 2;
inline constexpr int kMostOrder = 16;
inline constexpr int kMostPitch = 408;
inline constexpr int kMostHistory = kMostPitch + 8;

using Reader = base::HighBitReader;
using Filter = std::array<double, kMostOrder>;  // `order` values, for frequencies too

// What follows from the header of a stream.
struct Setup {
  int64_t rate = 0;
  int order = 10;  // of the filter
  int qmode = 0;
  const double* mean = nullptr;  // what all sets of frequencies have in common
  bool apf = false;              // there is a filter behind the decoder
  int denoise = 0;               // which this and the next two tune
  bool tilt = false;
  int dcLevel = 0;
  std::array<int8_t, 25> tree;  // types of frames by their code, or -1
  int spillBits = 0;
  // How pitches, in samples, are coded.
  int minPitch = 0, maxPitch = 0, pitchBits = 0, histLen = 0;
  int conv[4] = {};
  int deltaHalf = 0, deltaBits = 0;
  int blockBits = 0, blockCodes = 0;
};

// The filter behind the decoder.
struct Apf {
  std::array<double, kMostHistory + kHalf> excHist{};
  Filter syn{};
  double gainMem = 0, dc[2] = {};
  std::array<double, 47> overlap{};

  // Filters the frame behind the first `order` values of r.
  void postfilter(const Setup& s, std::span<const double> r, const Filter& prevLSF,
                  const Filter& cur, int pitch, int fcb, std::span<double, kFrame> out);

 private:
  using Half = std::array<double, kHalf>;
  void wiener(const Setup& s, Half& sig, std::span<const double> a, bool hardcoded);
};

// What superframes change.
struct State {
  Filter prevLSF{};
  int lastPitch = 40, lastACB = 0;
  int frameCount = 0;
  std::array<double, kMostHistory> exc{};  // the last histLen samples of the excitation,
  Filter syn{};                            // and the last `order` of the sound
  std::array<double, 6> gainPred{};
  Apf pf;
};

// The filter whose resonances are these line spectral frequencies.
Filter lpcFromLSF(const Filter& lsf, int order);

class Decoder : public UnitDecoder {
 public:
  explicit Decoder(std::shared_ptr<const Setup> setup) : s_(std::move(setup)) { dropState(); }

  Err decodeUnit(Unit u, std::vector<float>& pcm) override;
  void dropState() override;
  std::unique_ptr<UnitDecoder> cloneDecoder() const override {
    return std::make_unique<Decoder>(*this);
  }
  int channelCount() const override { return 1; }
  int64_t sampleRate() const override { return s_->rate; }

 private:
  using Frame = std::span<double, kFrame>;

  Err superframe(Reader& br, bool resid, std::vector<float>& pcm);
  Filter independent(Reader& br) const;
  void residual(Reader& br, const Filter& ind, Filter& f0, Filter& f1) const;
  void addMean(Filter& lsf) const;

  int frameType(Reader& br) const;
  bool frame(Reader& br, const Filter& cur, Frame out);

  // The pitch of a frame in which it goes from one to the other.
  struct Glide {
    int from, to;
    int in(int b, int blocks) const;  // in the middle of a block
  };
  Glide readGlide(Reader& br) const;
  // In other frames each block has its own, as a code.
  int readLag(Reader& br, int b, int before) const;
  int hammingLag(int code) const;

  // Of 2^lb blocks.
  double pulseGain(int code, int lb);
  void pushGain(double v, int lb);
  void speak(std::span<const double> excitation, const Filter& lsf, double* out) const;

  std::shared_ptr<const Setup> s_;
  State st_;
  std::optional<SavedBits> cache_;  // the beginning of a superframe
};

}  // namespace voice
}  // namespace zoruduzo::wma
