// WMA Professional, of one or two channels.
//
// A unit has frames of any number of bits, the last of which may end in the next unit. A frame
// has N samples of each channel, which every channel cuts into subframes of its own. Channels
// whose subframes are the same are coded together.
#pragma once

#include <array>

#include "base/bits.h"
#include "zoruduzo/internal/codes/codes.h"
#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/wma/codec.h"

namespace zoruduzo::wma {

// What follows from the header of a stream. Nothing of it changes later.
struct ProSetup {
  static constexpr int kLongest = 4096;  // N at most
  static constexpr int kSizes = 7;       // of subframes
  static constexpr int kBands = 29;

  int64_t rate = 0;
  int nc = 0;              // channels
  int bits = 0;            // of a sample
  int log2fs = 0;          // the width of a frame's length
  int N = 0;               // samples of a frame, a power of two
  int maxSub = 1;          // subframes of a frame
  int minSub = 0;          // samples of a subframe
  int subLenBits = 0;      // the width of a subframe's length
  bool maxLenBit = false;  // one bit says that it has all of the frame
  bool drc = false;        // frames have a gain, which is not used

  struct Size {
    std::vector<int> bandOffs;  // where its bands begin, and the end of the last
    const fft::Mdct<float>* mdct = nullptr;
    std::vector<float> window;  // the rising half
    int bands() const { return int(bandOffs.size()) - 1; }
  };
  std::array<Size, kSizes> sizes;  // subframes of sizes[j] have N >> j samples
  std::array<double, 256> powers;  // 10^(i/20)
  int sizeOf(int M) const { return std::countr_zero(unsigned(N / M)); }

  codes::HighBitCodes scaleT, scaleRLT, vec4T, vec2T, vec1T;
  std::array<codes::HighBitCodes, 2> coefT;
};

Result<std::shared_ptr<const ProSetup>> newProSetup(const WaveFormat& wf);
Result<std::unique_ptr<UnitDecoder>> newProDecoder(const WaveFormat& wf);

// The spectra of a frame. It depends on no other frame.
class ProFrame {
 public:
  using Reader = base::HighBitReader;
  struct Sub {
    int off, len;  // samples
  };

  // Without `lines` it only finds out whether the frame is good.
  ProFrame(const ProSetup& setup, bool lines) : s_(setup), lines_(lines) {}

  // Reads all but the length that a frame begins with.
  Err read(Reader& br);

  // Of a frame that was read without an error.
  std::span<const Sub> subs(int c) const { return {ch_[c].subs.data(), ch_[c].count}; }
  std::span<const float> lines(int c, Sub sub) const {
    return {&ch_[c].lines[size_t(sub.off)], size_t(sub.len)};
  }
  int endCount = -1;  // samples to cut from the end of the stream, which is here; -1: it is not

 private:
  using Scales = std::array<int, ProSetup::kBands>;

  struct Channel {
    std::array<Sub, 32> subs;
    size_t count = 0, cur = 0;
    int decoded = 0;  // samples

    std::array<Scales, 2> sf;  // scale factors that later subframes build on
    int sfIdx = 0;             // the newest
    int sfSize = 0;            // of the subframe that they were coded for
    Scales curSF;              // those in force
    int maxSF = 0;
    int sfStep = 1;
    bool haveSF = false;
    int quant = 0;

    int numVec = 0;  // lines that come in vectors
    bool numVecSent = false;
    bool transmit = false;

    std::array<float, ProSetup::kLongest> lines;  // each subframe's at its place
  };
  // The channels that share a subframe.
  struct Group {
    std::array<int, 2> channels;
    int count = 0;
    int size = 0, M = 0, off = 0;
    std::span<const int> all() const { return {channels.data(), size_t(count)}; }
  };

  Err tiling(Reader& br);
  int subframeLength(Reader& br, int offset) const;
  Err subframe(Reader& br);
  Group nextGroup() const;
  void quantisers(Reader& br, const Group& group);
  // These give false where the data is damaged.
  bool scaleFactors(Reader& br, Channel& ch, int size) const;
  bool refine(Reader& br, Scales& sf, int bands) const;
  bool coefficients(Reader& br, const Channel& ch, std::span<float> lines) const;
  bool vectors(Reader& reader, const Channel& ch, std::span<float> lines, size_t& pos) const;
  bool pairs(Reader& br, std::array<uint32_t, 4>& v) const;
  bool scale(const Channel& ch, int size, std::span<float> lines) const;
  void inverseTransform(const Group& group, uint32_t bands);

  std::span<float> linesOf(int c, const Group& group) {
    return std::span(ch_[c].lines).subspan(size_t(group.off), size_t(group.M));
  }

  const ProSetup& s_;
  const bool lines_;
  std::array<Channel, 2> ch_;
};

class ProDecoder : public UnitDecoder {
 public:
  explicit ProDecoder(std::shared_ptr<const ProSetup> setup);

  Err decodeUnit(Unit u, std::vector<float>& pcm) override;
  void finish(std::vector<float>& pcm) override;
  void dropState() override;
  std::unique_ptr<UnitDecoder> cloneDecoder() const override {
    return std::make_unique<ProDecoder>(*this);
  }
  // Samples wait for two frames, and subframes reach half a frame beyond their own.
  void onlyCount(bool on) override { counting_ = on; }
  int64_t runIn() const override { return 3 * s_->N; }

  int channelCount() const override { return s_->nc; }
  int64_t sampleRate() const override { return s_->rate; }

 private:
  using Reader = base::HighBitReader;

  // All times are samples from the beginning of the first frame.
  struct Channel {
    std::vector<float> out;  // not delivered yet
    int64_t outTime = 0;     // the end of `out`

    // The last subframe, as dct4() gives it; empty: nothing follows it.
    std::vector<float> tail;
    int64_t tailTime = 0;
    int64_t pendStart = 0;  // the first of its samples that is not in `out`
  };

  size_t framesIn(Reader br) const;
  Err carried(Unit u, Reader& br, size_t bits, std::vector<float>& pcm);
  Err frame(Reader& br, std::vector<float>& pcm);
  void synth(Channel& ch, std::span<const float> lines, int64_t t, bool heard) const;
  static std::span<float> grow(Channel& ch, int64_t tau, int64_t n);
  static void emitFrom(Channel& ch, int64_t end);
  void end(const ProFrame& frame);
  void drain(std::vector<float>& pcm);
  void resync();

  std::shared_ptr<const ProSetup> s_;
  std::vector<Channel> ch_;
  int64_t time_ = 0;    // where the next frame begins
  int64_t skip_;        // samples to drop at the beginning of the stream
  SavedBits saved_;     // the beginning of a frame
  int lastSeq_ = -1;    // of the last unit
  int transforms_ = 0;  // frames that seem to have one
  bool ended_ = false;
  bool counting_ = false;
};

}  // namespace zoruduzo::wma
