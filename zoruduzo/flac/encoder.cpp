// A FLAC file begins with what is known only at its end: the number of samples, their MD5,
// the places that the seek table tells. So these are first written empty, and filled in when
// all frames are out. A sink that cannot go back gets the finished file from memory.
//
// Two channels that are alike are smaller as one of them, or their middle, and the
// difference. All four are coded, and the smallest pair is written.

#include "zoruduzo/flac/encoder.h"

#include <algorithm>
#include <cmath>

#include "zoruduzo/flac/frame.h"
#include "zoruduzo/flac/subframe.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/format/tags.h"
#include "zoruduzo/internal/rawpcm/rawpcm.h"

namespace zoruduzo::flac {
namespace {

using namespace format;
using base::errorf;

constexpr int64_t kBlock = 4096;             // samples of a channel in a frame
constexpr int64_t kLeastBlock = 16;          // that STREAMINFO may tell
constexpr int64_t kInfoAt = 8, kPoint = 18;  // its place; the bytes of a seek point
constexpr int64_t kMostBytes = 0xFFFFFF;     // of a metadata block
constexpr int64_t kMostTotal = 0xFFFFFFFFF;  // that the file can tell

struct Level {
  int lpc, part;  // the highest orders of prediction and of partitions
};
constexpr Level levels[] = {{0, 3}, {0, 4}, {6, 4}, {8, 5}, {8, 5}, {8, 6}, {12, 6}, {12, 6}};

struct RateCode {
  unsigned code;
  uint64_t extra = 0;  // behind the header
  unsigned width = 0;
};
RateCode rateCode(int64_t r) {
  if (auto rate = std::ranges::find(kRates, r); rate != std::end(kRates))
    return {unsigned(rate - kRates)};
  if (r % 1000 == 0 && r < 256'000) return {12, uint64_t(r / 1000), 8};
  if (r < 65'536) return {13, uint64_t(r), 16};
  if (r % 10 == 0 && r / 10 < 65'536) return {14, uint64_t(r / 10), 16};
  return {0};
}

// The code of a block's length, and the width of the length where it follows the header.
std::pair<unsigned, unsigned> blockCode(int64_t n) {
  if (n == 192) return {1, 0};
  for (unsigned i = 0; i < 4; i++)
    if (n == 576 << i) return {2 + i, 0};
  for (unsigned i = 0; i < 8; i++)
    if (n == 256 << i) return {8 + i, 0};
  return n <= 256 ? std::pair(6u, 8u) : std::pair(7u, 16u);
}

unsigned bitsCode(int64_t bps) {
  auto bits = std::ranges::find(kBits, bps);
  return bits == std::end(kBits) ? 0 : unsigned(bits - kBits);
}

// As UTF-8 writes a character, but up to 36 bits.
void putNumber(base::HighBitWriter& w, uint64_t v) {
  if (v < 0x80) return w.put(v, 8);
  unsigned more = 1;
  while (more < 6 && v >> (5 * more + 6)) more++;
  w.put((0xFF << (7 - more) & 0xFF) | v >> (6 * more), 8);
  while (more--) w.put(0x80 | (v >> (6 * more) & 0x3F), 8);
}

void blockHeader(base::ByteWriter& w, int type, bool last, size_t length) {
  w.be<uint32_t>(uint32_t(last) << 31 | uint32_t(type) << 24 | uint32_t(length));
}

class Encoder {
 public:
  Encoder(ByteSink& sink, Seekable& place, const Info& info, int64_t bps, Level level)
      : w_(sink), place_(place), info_(info), bps_(bps), predictor_(level.lpc, level.part) {}

  Err run(Stream& source, std::span<const uint8_t> comment);

 private:
  void makeHead(std::span<const uint8_t> comment);
  Err writeFrames(Stream& source);
  std::span<const uint8_t> encodeFrame(int64_t n);
  std::span<const uint8_t> emit(int64_t n, int assign, std::span<const Subframe* const> subs);
  Err patch(int64_t at, std::span<const uint8_t> bytes);
  std::vector<uint8_t> streamInfo();
  std::vector<uint8_t> seekTable() const;

  ByteSink& w_;
  Seekable& place_;
  Info info_;
  int64_t bps_;
  Predictor predictor_;
  std::vector<uint8_t> head_;
  int64_t every_ = 1, points_ = 0;  // frames from a seek point to the next; how many points
  std::vector<int64_t> frames_;     // where each lies behind the first, for the table
  int64_t frameNo_ = 0, total_ = 0, bytes_ = 0;  // written
  int64_t minFrame_ = INT64_MAX, maxFrame_ = 0, minBlock_ = 0, maxBlock_ = 0;
  MD5 md5_;
  std::vector<uint8_t> scratch_;
  std::vector<std::vector<int32_t>> pcm_;
  std::vector<int32_t> mid_, narrowside_;
  std::vector<int64_t> side_;
  std::vector<Subframe> subs_;
  base::HighBitWriter frame_;
};

Err Encoder::run(Stream& source, std::span<const uint8_t> comment) {
  makeHead(comment);
  if (Err err = w_.Write(head_)) return err;
  if (Err err = writeFrames(source)) return err;
  if (Err err = patch(kInfoAt, streamInfo())) return err;
  if (points_)
    if (Err err = patch(std::ssize(head_) - points_ * kPoint, seekTable())) return err;
  return place_.Seek(0, Whence::end).err;
}

Err Encoder::patch(int64_t at, std::span<const uint8_t> bytes) {
  if (Err err = place_.Seek(at, Whence::start).err) return err;
  return w_.Write(bytes);
}

// The metadata, with empty places for what comes later.
void Encoder::makeHead(std::span<const uint8_t> comment) {
  if (info_.Frames > 0) {
    every_ = std::max<int64_t>(1, std::llround(10.0 * double(info_.SampleRate) / kBlock));
    points_ = (info_.Frames / kBlock + (info_.Frames % kBlock != 0)) / every_ + 1;
    if (points_ > kMostBytes / kPoint) points_ = 0;
  }
  base::ByteWriter w;
  w.text("fLaC");
  blockHeader(w, 0, false, 34);
  w.bytes.resize(w.bytes.size() + 34);
  blockHeader(w, 4, points_ == 0, comment.size());
  w.add(comment);
  if (points_) blockHeader(w, 3, true, points_ * kPoint);
  for (int64_t i = 0; i < points_; i++) w.be<uint64_t>(UINT64_MAX).be<uint64_t>(0).be<uint16_t>(0);
  head_ = std::move(w.bytes);
}

Err Encoder::writeFrames(Stream& source) {
  const int64_t channels = info_.Channels;
  const double scale = std::ldexp(1.0, int(bps_ - 1));
  std::vector<float> buf(kBlock * channels);
  pcm_.resize(channels);
  subs_.resize(std::max<int64_t>(channels, 4));
  for (bool end = false; !end;) {
    const auto [n, err] = ReadBlock(source, buf);
    if (err && !is(err, EndOfFile)) return err;
    end = bool(err);
    if (n == 0) break;
    for (int64_t c = 0; c < channels; c++) {
      pcm_[c].resize(n);
      for (int64_t i = 0; i < n; i++)
        pcm_[c][i] = int32_t(rawpcm::quant(buf[i * channels + c], scale));
    }
    addMD5(md5_, pcm_, bps_, n, scratch_);

    const auto bytes = encodeFrame(n);
    if (points_) frames_.push_back(bytes_);
    if (Err err = w_.Write(bytes)) return err;
    const int64_t length = std::ssize(bytes);
    bytes_ += length;
    minFrame_ = std::min(minFrame_, length);
    maxFrame_ = std::max(maxFrame_, length);
    if (n == kBlock) minBlock_ = n;
    maxBlock_ = std::max(maxBlock_, n);
    frameNo_++;
    total_ += n;
  }
  return {};
}

// The frame's bytes, valid until the next one.
std::span<const uint8_t> Encoder::encodeFrame(int64_t n) {
  const auto bps = unsigned(bps_);
  std::vector<const Subframe*> subs;
  if (info_.Channels != 2) {
    for (int64_t c = 0; c < info_.Channels; c++) {
      predictor_.subframe(pcm_[c], bps, subs_[c]);
      subs.push_back(&subs_[c]);
    }
    return emit(n, int(info_.Channels) - 1, subs);
  }

  const auto &left = pcm_[0], &right = pcm_[1];
  Subframe &l = subs_[0], &r = subs_[1], &mid = subs_[2], &side = subs_[3];
  mid_.resize(n);
  side_.resize(n);
  for (int64_t i = 0; i < n; i++) {
    mid_[i] = int32_t((int64_t(left[i]) + right[i]) >> 1);
    side_[i] = int64_t(left[i]) - right[i];
  }
  predictor_.subframe(left, bps, l);
  predictor_.subframe(right, bps, r);
  predictor_.subframe(mid_, bps, mid);
  if (bps == 32) {
    predictor_.subframe(side_, bps + 1, side);
  } else {
    narrowside_.assign(side_.begin(), side_.end());
    predictor_.subframe(narrowside_, bps + 1, side);
  }

  struct Pair {
    int assign;
    const Subframe* subs[2];
    int64_t bits() const { return subs[0]->bits + subs[1]->bits; }
  };
  const Pair pairs[] = {
      {1, {&l, &r}}, {leftSide, {&l, &side}}, {sideRight, {&side, &r}}, {midSide, {&mid, &side}}};
  const Pair& best = *std::ranges::min_element(pairs, {}, &Pair::bits);
  return emit(n, best.assign, best.subs);
}

std::span<const uint8_t> Encoder::emit(int64_t n, int assign,
                                       std::span<const Subframe* const> subs) {
  const auto [blockcode, blockwidth] = blockCode(n);
  const RateCode rate = rateCode(info_.SampleRate);
  base::HighBitWriter& w = frame_;
  w.clear();
  w.put(0xFFF8, 16);
  w.put(blockcode, 4);
  w.put(rate.code, 4);
  w.put(uint64_t(assign), 4);
  w.put(bitsCode(bps_), 3);
  w.put(0, 1);
  putNumber(w, uint64_t(frameNo_));
  w.put(uint64_t(n - 1), blockwidth);
  w.put(rate.extra, rate.width);
  w.put(crc8(w.bytes()), 8);

  for (size_t c = 0; c < subs.size(); c++) {
    const bool side = assign == sideRight ? c == 0 : assign >= leftSide && c == 1;
    subs[c]->write(w, unsigned(bps_) + side);
  }
  w.put(crc16(w.bytes()), 16);
  return w.bytes();
}

std::vector<uint8_t> Encoder::streamInfo() {
  const int64_t most = std::max(maxBlock_, kLeastBlock), least = minBlock_ ? minBlock_ : most;
  const int64_t total = total_ > kMostTotal ? 0 : total_;
  base::HighBitWriter w;
  w.put(uint64_t(least), 16);
  w.put(uint64_t(most), 16);
  w.put(uint64_t(frameNo_ ? minFrame_ : 0), 24);
  w.put(uint64_t(maxFrame_), 24);
  w.put(uint64_t(info_.SampleRate), 20);
  w.put(uint64_t(info_.Channels - 1), 3);
  w.put(uint64_t(bps_ - 1), 5);
  w.put(uint64_t(total), 36);
  for (uint8_t b : md5_.sum()) w.put(b, 8);
  return w.take();
}

// A point every ten seconds; should the stream have been longer than it said, fewer.
std::vector<uint8_t> Encoder::seekTable() const {
  const int64_t frames = std::ssize(frames_);
  const bool fits = (frames + every_ - 1) / every_ <= points_;
  base::ByteWriter w;
  for (int64_t j = 0; j < points_; j++) {
    const int64_t i = fits ? j * every_ : frames * j / points_;
    if (i < frames)
      w.be<uint64_t>(uint64_t(i * kBlock)).be<uint64_t>(uint64_t(frames_[i])).be<uint16_t>(kBlock);
    else
      w.be<uint64_t>(UINT64_MAX).be<uint64_t>(0).be<uint16_t>(0);
  }
  return std::move(w.bytes);
}

}  // namespace

Err Encode(ByteSink& sink, Stream& source, const Options& options) {
  Steady stream(source, 8);
  const Info info = stream.info();
  if (info.Channels < 1 || info.Channels > 8)
    return errorf("FLAC holds 1 to 8 channels, not {}", info.Channels);
  if (info.SampleRate < 1 || info.SampleRate > 1'048'575)
    return errorf("FLAC does not hold a sample rate of {}", info.SampleRate);
  const int64_t bits = options.Bits ? options.Bits : 16;
  if (bits < 4 || bits > 32 || options.Float)
    return errorf(
        "FLAC holds 4 to 32 bit integer samples, not {} bit{}: choose a bit depth from 4 to 32",
        bits, options.Float ? " float" : "");
  const int64_t quality = options.Quality ? options.Quality : 5;
  if (quality < 1 || quality > std::ssize(levels))
    return Err("FLAC quality is 1 (fast) to 8 (small)");
  const auto comment = Comments("zoruduzo (Quenley)", options);
  if (std::ssize(comment) > kMostBytes) return Err("FLAC holds at most 16 MiB of tags");

  const Level level = levels[quality - 1];
  if (auto* place = dynamic_cast<Seekable*>(&sink))
    return Encoder(sink, *place, info, bits, level).run(stream, comment);
  MemorySink whole;
  if (Err err = Encoder(whole, whole, info, bits, level).run(stream, comment)) return err;
  return sink.Write(whole.bytes);
}

}  // namespace zoruduzo::flac
