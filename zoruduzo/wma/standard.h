// WMA Standard, versions 1 and 2.
//
// A unit has one frame, or a number of them, the last of which may end in the next unit. A
// frame has N samples of each channel, in blocks of one or several sizes. A block brings for
// each channel an envelope and, divided by it, the lines of a spectrum; bands on high have only
// the strength of noise in them. Blocks overlap by half, and so become sound.
#pragma once

#include <array>

#include "base/bits.h"
#include "zoruduzo/internal/codes/codes.h"
#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/wma/codec.h"

namespace zoruduzo::wma {

// What follows from the header of a stream. Nothing of it changes later.
struct Setup {
  static constexpr int kLongest = 2048;  // N at most
  static constexpr int kSizes = 5;       // of blocks
  static constexpr int kBands = 25;

  int version = 2;
  int nc = 0;  // channels
  int64_t rate = 0;
  int N = 0, L = 0;        // samples of a frame: 2^L
  int k = 0;               // a block of size j = 0 to k has N >> j samples
  bool expVLC = false;     // envelopes by bands, else by line spectral pairs
  bool reservoir = false;  // units have several frames
  bool variable = false;   // blocks have several sizes
  bool lspBlock = false;   // line spectral pairs stretch with the block
  bool noise = false;      // high bands may be noise
  int coefsStart = 0;      // the first line that is coded
  int byteOffBit = 0;      // a place in a unit is told in 3 bits more than this
  int sizeBits = 0;        // the width of a block's size
  int pairT = 0;           // which codes coefficients have
  struct Bands {
    std::vector<int> bandW;  // widths of the envelope's bands
    std::vector<int> highW;  // of those that may be noise
    int highStart = 0;       // where these begin
    int coefsEnd = 0;        // behind the last line that is coded
  };
  std::array<Bands, kSizes> bands;  // for each size

  // Coefficients; those of the difference of two channels have codes of their own.
  struct Run {
    uint16_t run, level;
  };
  std::array<codes::HighBitCodes, 2> coefTree;
  std::array<std::vector<Run>, 2> runs;
  // The short ones with their sign, by the next kQuick bits: two, or the same one twice. The length
  // is 0 for all others.
  static constexpr int kQuick = 11;
  struct Quick {
    uint8_t length, run;  // before the first
    uint16_t lines;       // that both take
    int16_t level, second;
  };
  std::array<std::array<Quick, 1 << kQuick>, 2> quick{};
  codes::HighBitCodes scaleTree, hgainTree;

  std::array<const fft::Mdct<float>*, kSizes> mdct{};
  std::array<std::vector<float>, kSizes> window;  // rising halves
  std::vector<double> cosines;                    // 2 cos(π i / N)
  std::array<float, 129> scales;                  // of a band, from -60 on: 10^(i/16)
};

Result<std::shared_ptr<const Setup>> newSetup(const WaveFormat& wf);
Result<std::unique_ptr<UnitDecoder>> newDecoder(const WaveFormat& wf);

class Decoder : public UnitDecoder {
 public:
  explicit Decoder(std::shared_ptr<const Setup> setup);

  Err decodeUnit(Unit u, std::vector<float>& pcm) override;
  void dropState() override;
  std::unique_ptr<UnitDecoder> cloneDecoder() const override {
    return std::make_unique<Decoder>(*this);
  }
  // Whatever blocks have added up to is gone after two frames.
  void onlyCount(bool on) override;
  int64_t runIn() const override { return 2 * s_->N; }

  int channelCount() const override { return s_->nc; }
  int64_t sampleRate() const override { return s_->rate; }

 private:
  using Reader = base::HighBitReader;
  using Lines = std::array<float, Setup::kLongest>;

  // The envelope of a channel. Blocks without a new one use the last.
  struct Curve {
    std::array<uint8_t, Setup::kBands> values{};  // of bands, or chosen line spectral pairs
    int idx = 0;                                  // the size of its block
    float max = 0;
    bool ok = false;
    bool stale = false;  // others got a new one since: then this is flat
  };
  // The bands of a channel's block that are noise.
  struct High {
    std::array<bool, Setup::kBands> coded{};
    std::array<int, Setup::kBands> gain{};  // dB
  };
  struct Block {
    bool ms = false;  // the channels are sum and difference
    std::array<bool, 2> coded{};
    int gain = 1;  // dB
    std::array<High, 2> high;
  };

  Err decodeFrame(Reader& br, std::vector<float>& pcm);
  // These give false where the data is damaged.
  bool decodeBlock(Reader& br, int pos);
  bool readSizes(Reader& br);
  bool readBlock(Reader& br, Block& block);
  bool readHigh(Reader& br, High& high) const;
  bool decodeExponents(Reader& br, Curve& st) const;
  bool readCoefs(Reader& br, const Block& block, std::array<Lines, 2>& spectrum) const;
  bool runLevel(Reader& reader, int t, std::span<float> out, int escBits) const;

  void render(const Block& block, std::array<Lines, 2>& spectrum, int pos);
  void envelope(const Curve& st, std::span<float> ex) const;
  void reconstruct(const Curve& st, const High& high, int gain, Lines& lines);
  void addNoise(std::span<const float> ex, const High& high, float mult, double norm, Lines& lines);
  float draw();
  void synth(int c, std::span<float> lines, int pos);
  void emit(std::vector<float>& pcm);

  std::shared_ptr<const Setup> s_;
  std::vector<std::vector<float>> out_;  // for each channel 2N samples, which blocks add up to;
                                         // none while only counting
  std::vector<Curve> exp_;
  uint32_t noiseRNG_ = 0;
  bool reset_ = true;  // the next block tells all three sizes
  int prevIdx_ = 0, curIdx_ = 0, nextIdx_ = 0;
  SavedBits saved_;     // the beginning of a frame,
  size_t savedAt_ = 0;  // from this bit on
  bool counting_ = false;
};

}  // namespace zoruduzo::wma
