// Each half second becomes a group of blocks, one for two channels. A block begins anew: its
// passes start with the same weights and no history, so a reader can start with any group.
//
// Every block tells how long the whole stream is. One that turns out longer or shorter than
// it said has all its blocks corrected at the end.

#include "zoruduzo/wavpack/encoder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <ranges>

#include "zoruduzo/format/source.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/internal/rawpcm/rawpcm.h"
#include "zoruduzo/wavpack/block.h"
#include "zoruduzo/wavpack/pass.h"
#include "zoruduzo/wavpack/words.h"

namespace zoruduzo::wavpack {
namespace {

using namespace format;
using base::errorf;

constexpr int32_t startWeight = 516;
constexpr int startDelta = 2;
constexpr int64_t kTotalAt = 11;  // the field for it in a header
constexpr int64_t kMostFrames = 131072;
constexpr int32_t kMostMissed = 30 << 20;  // by the predictions

std::span<const int> termsFor(int64_t quality) {
  static constexpr int fast[] = {18}, usual[] = {18, 2}, high[] = {18, 18, 2, 17},
                       small[] = {18, 18, 2, 3, 17, 5};
  if (quality >= 9) return small;
  if (quality >= 7) return high;
  if (quality >= 3 || quality <= 0) return usual;
  return fast;
}

class Encoder {
 public:
  Encoder(ByteSink& sink, const Info& info, int64_t bits, std::span<const int> terms)
      : w_(sink), info_(info), bits_(bits), terms_(terms) {
    rateIdx_ = std::ranges::find(sampleRates, info.SampleRate) - sampleRates;
  }

  Err run(Stream& source);
  // Tells all blocks how many frames there are. The first one lies at `base`.
  Err patch(Seekable& place, int64_t base);
  int64_t done() const { return done_; }

 private:
  Err writeGroup(std::span<const float> samples);
  std::vector<uint8_t> encodeBlock(std::span<const int32_t> samples, int64_t channels,
                                   uint32_t flags);
  bool decorrelate(int64_t frames, int64_t channels);

  ByteSink& w_;
  Info info_;
  int64_t bits_;
  std::span<const int> terms_;
  int64_t rateIdx_;
  int64_t done_ = 0, bytes_ = 0;  // written
  std::vector<int64_t> starts_;   // of the blocks
  std::vector<int32_t> pcm_, plain_, in_, out_;
  WordsEncoder words_;
};

Err Encoder::run(Stream& source) {
  const int64_t channels = info_.Channels;
  const int64_t perBlock =
      std::max<int64_t>(std::min(info_.SampleRate / 2, kMostFrames) / ((channels + 1) / 2), 1);
  std::vector<float> buf(perBlock * channels);
  for (bool end = false; !end;) {
    const auto [got, err] = ReadBlock(source, buf);
    if (got)
      if (Err failed = writeGroup(std::span(buf).first(got * channels))) return failed;
    if (err && !is(err, EndOfFile)) return err;
    end = bool(err);
  }
  return {};
}

Err Encoder::writeGroup(std::span<const float> samples) {
  const int64_t channels = info_.Channels, frames = std::ssize(samples) / channels;
  const double scale = std::ldexp(1.0, int(bits_ - 1));
  for (int64_t c = 0; c < channels; c += 2) {
    const int64_t n = std::min<int64_t>(channels - c, 2);
    pcm_.resize(frames * n);
    for (int64_t i = 0; i < frames; i++)
      for (int64_t k = 0; k < n; k++)
        pcm_[i * n + k] = int32_t(rawpcm::quant(samples[i * channels + c + k], scale));

    const bool last = c + n == channels;
    const auto block = encodeBlock(pcm_, n, (c == 0 ? flagInitial : 0u) | (last ? flagFinal : 0u));
    starts_.push_back(bytes_);
    if (Err err = w_.Write(block)) return err;
    bytes_ += std::ssize(block);
  }
  done_ += frames;
  return {};
}

std::vector<uint8_t> Encoder::encodeBlock(std::span<const int32_t> samples, int64_t channels,
                                          uint32_t flags) {
  const int64_t frames = std::ssize(samples) / channels, room = kFramesBefore * channels;
  uint32_t crc = UINT32_MAX, peak = 1;
  in_.assign(room, 0);
  for (int64_t i = 0; i < frames * channels; i += channels) {
    const int32_t left = samples[i];
    peak = std::max(peak, uint32_t(std::abs(left)));
    if (channels == 1) {
      crc = checksum(crc, left);
      in_.push_back(left);
    } else {
      const int32_t right = samples[i + 1], side = left - right;
      peak = std::max(peak, uint32_t(std::abs(right)));
      crc = checksum(crc, left, right);
      in_.push_back(side);
      in_.push_back(right + (side >> 1));
    }
  }

  std::vector<uint8_t> terms, weights, history;
  const bool predicted = decorrelate(frames, channels);
  for (int term : terms_.first(predicted ? terms_.size() : 1) | std::views::reverse) {
    terms.push_back(uint8_t((term + 5) | (predicted ? startDelta : 0) << 5));
    weights.insert(weights.end(), channels, uint8_t(predicted ? storeWeight(startWeight) : 0));
    history.resize(history.size() + 2 * channels * (term > 8 ? 2 : term));
  }

  std::vector<uint8_t> body;
  appendMeta(body, idTerms, terms);
  appendMeta(body, idWeights, weights);
  appendMeta(body, idHistory, history);
  appendMeta(body, idEntropy, std::vector<uint8_t>(6 * channels));
  if (rateIdx_ == 15) {
    uint8_t rate[4];
    base::putle(rate, uint32_t(info_.SampleRate));
    appendMeta(body, idRate, std::span(rate).first(rate[3] ? 4 : 3));
  }
  if (flags & flagInitial && (info_.Channels > 2 || info_.ChannelMask))
    appendMeta(body, idChannels, channelInfoFor(info_.Channels, info_.ChannelMask));
  const auto bits = words_.send(std::span(in_).subspan(room), channels);
  std::vector<uint8_t> even(bits.begin(), bits.end());
  even.resize((even.size() + 1) & ~size_t{1});
  appendMeta(body, idBitstream, even);

  flags |= uint32_t(rateIdx_) << 23 | uint32_t(std::bit_width(peak)) << 18;
  flags |= uint32_t(bits_ / 8 - 1) | (channels == 1 ? flagMono : flagJoint);
  const Header header{.size = uint32_t(body.size() + kHeader - 8),
                      .version = 0x410,
                      .index = done_,
                      .totalSamples = info_.Frames,
                      .samples = uint32_t(frames),
                      .flags = flags,
                      .crc = crc};
  std::vector<uint8_t> block = header.write();
  block.insert(block.end(), body.begin(), body.end());
  return block;
}

// Applies the passes to in_. Each makes loud noise larger, which no term knows. Not all readers
// take what has grown too large, nor a block without passes. So such a block stays as it is, and
// gives false: then it has a pass whose weights are 0.
bool Encoder::decorrelate(int64_t frames, int64_t channels) {
  const int64_t room = kFramesBefore * channels;
  plain_ = in_;
  for (int term : terms_ | std::views::reverse) {
    Pass pass{.term = term, .delta = startDelta, .weight = {startWeight, startWeight}};
    out_.assign(in_.size(), 0);
    pass.apply(in_.data() + room, out_.data() + room, frames, channels);
    in_.swap(out_);
  }
  const auto [least, most] = std::ranges::minmax(in_);
  if (least > -kMostMissed && most < kMostMissed) return true;
  in_.swap(plain_);
  return false;
}

Err Encoder::patch(Seekable& place, int64_t base) {
  const auto field = totalField(done_);
  for (int64_t start : starts_) {
    if (Err err = place.Seek(base + start + kTotalAt, Whence::start).err) return err;
    if (Err err = w_.Write(field)) return err;
  }
  return place.Seek(0, Whence::end).err;
}

}  // namespace

Err Encode(ByteSink& sink, Stream& source, const Options& options) {
  Steady stream(source);
  const Info info = stream.info();
  if (info.Channels < 1 || info.Channels > 4096 || info.SampleRate < 1)
    return Err("the audio has no channels or no sample rate");
  const int64_t bits = options.Bits ? options.Bits : 16;
  if (options.Float || (bits != 8 && bits != 16 && bits != 24))
    return errorf("WavPack writing does not write {}-bit {}: choose 8, 16 or 24 bit PCM", bits,
                  options.Float ? "float" : "PCM");
  const auto terms = termsFor(options.Quality);

  if (info.Frames < 0) {
    MemorySink whole;
    Encoder encoder(whole, info, bits, terms);
    if (Err err = encoder.run(stream)) return err;
    if (Err err = encoder.patch(whole, 0)) return err;
    return sink.Write(whole.bytes);
  }

  auto* place = dynamic_cast<Seekable*>(&sink);
  const auto start = place ? place->Seek(0, Whence::current) : Seekable::Position{};
  Encoder encoder(sink, info, bits, terms);
  if (Err err = encoder.run(stream)) return err;
  if (encoder.done() == info.Frames) return {};
  if (place && !start.err) return encoder.patch(*place, start.position);
  return errorf(
      "the audio stream ended after {} frames, but said it had {}: write it to a file, which can "
      "be patched",
      encoder.done(), info.Frames);
}

}  // namespace zoruduzo::wavpack
