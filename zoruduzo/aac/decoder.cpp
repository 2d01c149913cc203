// An access unit is a row of elements: single channels, pairs, low-frequency channels, and what is
// no sound. All of them are read first. Then each channel becomes samples, SBR doubles the sample
// rate where the stream has it, and the channels take the order of WAVE.

#include "zoruduzo/aac/decoder.h"

#include <algorithm>

#include "base/vectors.h"
#include "zoruduzo/aac/tables.h"
#include "zoruduzo/aac/tools.h"
#include "zoruduzo/internal/fft/fft.h"

namespace zoruduzo::aac {
namespace {

using base::Err;
using base::errorf;
using base::ErrorValue;
using base::HighBitReader;
using base::Result;

constexpr ErrorValue errMask{
    "the AAC frame has the reserved ms_mask_present value 3 (the file is damaged)"};
constexpr ErrorValue errCoupling{
    "this AAC stream has a coupling channel element, which this reader does not read: "
    "convert it with another program"};
constexpr ErrorValue errNoChannels{"the AAC frame has no channels (the file is damaged)"};
constexpr ErrorValue errManyChannels{
    "the AAC frame has more than 64 channels (the file is damaged)"};

constexpr size_t kMostChannels = 64;
constexpr int kMostSBRCore = 48000;  // Hz
// Every decoder starts its noise here, so the same units decoded from the start give the same
// samples.
constexpr uint32_t kSeed = 0x1F2E3D4C;

enum ElementId { kSCE, kCPE, kCCE, kLFE, kDSE, kPCE, kFIL, kEND };

// Speakers, in the order of WAVE: each is its bit in a channel mask.
enum Position : uint8_t { kFL, kFR, kFC, kLow, kBL, kBR, kBC = 8, kSL, kSR };

// By channel configuration: where the channels play that come one after the other.
struct Positions {
  uint8_t count, at[8];
  operator std::span<const uint8_t>() const { return {at, count}; }
};
// Row 0 is empty because the stream itself tells the speakers then; finish() uses `order_` in its
// place.
constexpr Positions channelPositions[8] = {
    {},
    {1, {kFC}},
    {2, {kFL, kFR}},
    {3, {kFC, kFL, kFR}},
    {4, {kFC, kFL, kFR, kBC}},
    {5, {kFC, kFL, kFR, kBL, kBR}},
    {6, {kFC, kFL, kFR, kBL, kBR, kLow}},
    {8, {kFC, kFL, kFR, kSL, kSR, kBL, kBR, kLow}},
};

}  // namespace

Decoder::Decoder(int objectType, int srIndex, int channelConfig)
    : cfg_{objectType, srIndex},
      chConfig_(channelConfig),
      rnd_(kSeed),
      sbr_(2 * sampleRates[srIndex]) {}

// The constructor looks up the sample rate at once, and later code indexes tables with these
// numbers unchecked, so they have to be in range before it runs.
Result<Decoder> Decoder::New(int objectType, int srIndex, int channelConfig) {
  if (objectType != 1 && objectType != 2)
    return errorf(
        "the AAC object type is {}: this reader reads Low Complexity (2) and Main (1) without "
        "prediction",
        objectType);
  if (srIndex < 0 || srIndex > 11)
    return errorf("the AAC sampling frequency index is {}, which this reader does not know",
                  srIndex);
  if (channelConfig < 0 || channelConfig > 7)
    return errorf("the AAC channel configuration is {}, which this reader does not know",
                  channelConfig);
  return Decoder(objectType, srIndex, channelConfig);
}

Decoder Decoder::restarted() const {
  Decoder fresh(cfg_.objectType, cfg_.srIndex, chConfig_);
  fresh.order_ = order_;
  fresh.sbr_ = sbr_.restarted();
  return fresh;
}

int Decoder::Channels() const { return channelPositions[chConfig_].count; }

uint32_t Decoder::ChannelMask() const {
  uint32_t mask = 0;
  for (uint8_t position : std::span<const uint8_t>(channelPositions[chConfig_]))
    mask |= 1u << position;
  return mask;
}

int Decoder::SampleRate() const { return sampleRates[cfg_.srIndex] * (he_ ? 2 : 1); }

// ---- Elements ----

Result<int> Decoder::Decode(std::span<const uint8_t> unit, std::vector<float>& samples) {
  HighBitReader r(unit);
  count_ = 0;
  elems_.clear();
  sbrCount_ = 0;
  for (;;) {
    const int id = int(r.bits(3));
    if (r.truncated()) return errBits;
    Err err;
    switch (id) {
      case kSCE:
      case kCPE:
      case kLFE:
        err = readChannels(r, id);
        break;
      case kCCE:
        return errCoupling;
      case kDSE: {
        r.skip(4);
        const bool align = r.bit();
        size_t bytes = r.bits(8);
        // A first byte of 255 adds a second one: 255 and 10 skip 265 bytes. The alignment comes
        // after the count, just before the data.
        if (bytes == 255) bytes += r.bits(8);
        if (align) r.align();
        r.skip(8 * bytes);
        break;
      }
      case kPCE:
        readPCE(r);
        break;
      case kFIL:
        err = readFill(r);
        break;
      case kEND:
        return finish(samples);
    }
    if (err) return err;
    if (r.truncated()) return errBits;
  }
}

// Room for one more channel, from the units before if they had as many.
Channel& Decoder::add() {
  if (count_ == chans_.size()) chans_.push_back(std::make_unique<Channel>());
  return *chans_[count_++];
}

Err Decoder::readChannels(HighBitReader& r, int id) {
  const int n = id == kCPE ? 2 : 1;
  r.skip(4);
  if (count_ + n > kMostChannels) return errManyChannels;
  // A low-frequency channel gets -1, so that readFill() passes over SBR data behind it, and it
  // takes no number from the elements after it.
  elems_.push_back({int(count_), n, id == kLFE ? -1 : sbrCount_});
  if (id != kLFE) sbrCount_++;
  Channel& first = add();
  if (n == 1) return readChannel(r, first, cfg_, nullptr);

  // `first` stays valid even if this grows `chans_`, which holds pointers and not the channels
  // themselves.
  Channel& second = add();
  if (!r.bit()) {
    if (Err err = readChannel(r, first, cfg_, nullptr)) return err;
    return readChannel(r, second, cfg_, nullptr);
  }
  IcsInfo info;
  if (Err err = readICSInfo(r, cfg_, info)) return err;
  const int msMask = int(r.bits(2));
  if (msMask == 3) return errMask;
  Bands<bool> ms;
  if (msMask == 1)
    for (int g = 0; g < info.numGroups; g++)
      for (int sfb = 0; sfb < info.maxSfb; sfb++) ms[g][sfb] = r.bit();
  if (Err err = readChannel(r, first, cfg_, &info)) return err;
  if (Err err = readChannel(r, second, cfg_, &info)) return err;
  // stereo() works on both spectra, so they are dequantised here rather than in finish(), and
  // joined before TNS filters each of them.
  dequant(first, rnd_);
  dequant(second, rnd_);
  stereo(first, second, msMask, ms);
  return {};
}

// Says where the channels play, for a stream whose configuration doesn't. No room has a single side
// speaker: a common encoder declares the low-frequency channel as one, between front and back.
void Decoder::readPCE(HighBitReader& r) {
  r.skip(4 + 2 + 4);
  // The counts are read inside the braces, which C++ evaluates from left to right: front, side,
  // back, as in the stream.
  struct Row {
    uint32_t count;
    std::vector<uint8_t> pair, single;
  } rows[] = {{r.bits(4), {kFL, kFR}, {kFC}},
              {r.bits(4), {kSL, kSR}, {kLow}},
              {r.bits(4), {kBL, kBR}, {kBC}}};
  const uint32_t low = r.bits(2), data = r.bits(3), coupling = r.bits(4);
  if (r.bit()) r.skip(4);
  if (r.bit()) r.skip(4);
  if (r.bit()) r.skip(3);
  std::vector<uint8_t> order;
  // The order grows as the channels will come. A front single and pair, a back pair and one
  // low-frequency channel give 2, 0, 1, 4, 5, 3.
  for (const Row& row : rows) {
    for (uint32_t i = 0; i < row.count; i++) {
      const auto& positions = r.bit() ? row.pair : row.single;
      r.skip(4);
      order.insert(order.end(), positions.begin(), positions.end());
    }
  }
  order.insert(order.end(), low, kLow);
  r.skip(4 * low + 4 * data + 5 * coupling);
  r.align();
  r.skip(8 * r.bits(8));
  // The element is read to its end in any case, to find the next one, but a configuration other
  // than 0 has its own table.
  if (chConfig_ == 0) order_ = std::move(order);
}

Err Decoder::readFill(HighBitReader& r) {
  size_t bytes = r.bits(4);
  // 15 says that another byte counts on from 14, so 15 and 20 make 34 bytes. The type is part of
  // these bytes, which is why `end` is fixed before it is read.
  if (bytes == 15) bytes = 14 + r.bits(8);
  const size_t end = r.position() + 8 * bytes;
  constexpr uint32_t kSBR = 13, kSBRWithCRC = 14;
  const uint32_t type = bytes ? r.bits(4) : 0;
  // SBR data belongs to the element just before it, so there has to be one, and one that can have
  // SBR.
  if ((type == kSBR || type == kSBRWithCRC) && !elems_.empty() && elems_.back().sbrIdx >= 0) {
    if (Err err = sbr_.read(r, type == kSBRWithCRC, elems_.back(), end)) return err;
    // This stays set: later units without SBR data also give 2048 frames at the doubled rate.
    he_ = true;
  }
  // Whatever the fill held, and however much of it was read, the next element begins here.
  r.seek(end);
  return {};
}

// ---- Sound ----

Result<int> Decoder::finish(std::vector<float>& samples) {
  if (!count_) return errNoChannels;
  // The states carry each channel's overlap from unit to unit. With another number of channels
  // they no longer match, so all of them start anew.
  if (states_.size() != count_) states_.assign(count_, {});
  pcm_.resize(1024 * count_);
  for (size_t i = 0; i < count_; i++) {
    Channel& c = *chans_[i];
    dequant(c, rnd_);
    if (c.hasTNS) tns(c, cfg_);
    filterbank(c, states_[i], std::span<float, 1024>(&pcm_[1024 * i], 1024));
  }

  int channels = int(count_);
  if (he_) {
    if (const int rate = sampleRates[cfg_.srIndex]; rate > kMostSBRCore)
      return errorf(
          "the HE-AAC stream's core rate is {} Hz, more than the 48000 Hz SBR allows "
          "(the file is damaged)",
          rate);
    channels = sbr_.finish(pcm_, elems_, wide_);
  }

  // Which channel comes where.
  std::span<const uint8_t> positions = order_;
  if (chConfig_) positions = channelPositions[chConfig_];
  std::vector<int> from(channels);
  for (int i = 0; i < channels; i++) from[i] = i;
  // `from` lists the decoded channels by speaker. Configuration 3 has positions 2, 0, 1, so `from`
  // becomes 1, 2, 0: left, right, centre. Channels that share a speaker keep their order. If the
  // count differs from the table's, as when SBR returns more channels, the order of the stream
  // stays.
  if (std::ssize(positions) == channels)
    std::ranges::stable_sort(from, {}, [&](int i) { return positions[i]; });

  const size_t n = FrameSize();
  const float* pcm = he_ ? wide_.data() : pcm_.data();
  std::vector<const float*> in(channels);
  for (int c = 0; c < channels; c++) in[c] = pcm + n * from[c];
  samples.resize(n * channels);
  fft::interleave(in, n, samples.data());
  // Brings samples on the scale of 16 bits to 1.0 for 32768. Steps of four come out even, as `n`
  // is 1024 or 2048.
  for (size_t i = 0; i < samples.size(); i += 4) base::four(&samples[i]) *= 0x1p-15f;
  return channels;
}

}  // namespace zoruduzo::aac
