// A file is a row of frames, without a table of them. So opening it finds every frame once, and
// reading decodes exactly those: where a frame can't be decoded, silence of its length keeps all
// others in their place.
//
// Encoders put samples in front of the sound and behind it. A frame that holds facts in place of
// sound may tell how many, and then they are left out. Files that were joined have several such
// frames, each for what follows it. So there are two kinds of places: in all that is decoded, and
// in the segments that are kept.
//
// What a frame sounds like depends on the two before it, and its bits may begin up to 511 bytes
// earlier. A seek decodes as much before its target, so it gives the samples of straight reading.

#include "zoruduzo/mp3/reader.h"

#include <algorithm>

#include "zoruduzo/format/source.h"
#include "zoruduzo/mp3/decoder.h"

namespace zoruduzo::mp3 {
namespace {

using namespace format;

constexpr base::ErrorValue errTooBig{"the MP3 file is too big to read (over 1 GiB)"};
constexpr int64_t kMostBytes = 1 << 30;
constexpr int64_t kReservoir = 511;  // bytes that a frame may reach back
constexpr int64_t kDecoderDelay = 529;

struct FrameRec {
  int64_t off = 0, size = 0;  // its bytes
  int64_t first = 0;          // the place of its first sample in all that is decoded
  int32_t samples = 0, channels = 0, hz = 0;
  bool joined = false;  // it follows the frame before without a gap
  int64_t end() const { return first + samples; }
};

// Samples that are kept: [from, to) of all that are decoded, which begin at `start` in the stream.
struct Segment {
  int64_t from = 0, to = 0, start = 0;
  int64_t end() const { return start + to - from; }
};

Segment cut(int64_t start, int64_t end, const std::optional<GaplessInfo>& g) {
  if (!g) return {start, end};
  const Segment kept{start + g->delay + kDecoderDelay,
                     end - std::max<int64_t>(g->padding - kDecoderDelay, 0)};
  return kept.from < kept.to ? kept : Segment{start, end};
}

class MP3Stream : public Stream, public Parted {
 public:
  explicit MP3Stream(std::vector<uint8_t> data) : data_(std::move(data)) {}
  Err scan();

  Info info() override { return info_; }
  ReadResult Read(std::span<float> samples) override;
  Err SeekFrame(int64_t frame) override;
  std::vector<Info> Parts() override;

 private:
  struct Place {
    int64_t at, left;  // in all that is decoded; samples up to the end of the segment
  };
  Place toFrames(int64_t pos) const;
  void decodeNext();
  int64_t mainData(const FrameRec& frame) const;

  std::vector<uint8_t> data_;
  std::vector<FrameRec> frames_;  // those with sound
  std::vector<Segment> segs_;
  Info info_;
  int64_t total_ = 0;

  Decoder dec_;
  size_t next_ = 0;                            // the frame to decode next
  std::array<int16_t, 2 * kMostSamples> pcm_;  // of the one before that
  int64_t pcmStart_ = 0, pcmEnd_ = 0;
  int64_t pos_ = 0;
};

Err MP3Stream::scan() {
  const Bytes data = trimTags(data_);
  FrameSearch search;
  std::optional<GaplessInfo> gapless;
  int64_t end = 0, begin = 0, behind = -1;  // samples so far; those of the last run; a frame's end
  auto finish = [&] {
    if (begin < end) segs_.push_back(cut(begin, end, gapless));
    begin = end;
  };
  for (size_t at = skipID3v2(data); at < data.size();) {
    const auto [offset, size] = search.next(data.subspan(at));
    at += offset;
    if (!size) continue;
    const Bytes frame = data.subspan(at, size);
    const uint8_t* h = frame.data();
    if (const VBRHeader vbr = parseVBRHeader(frame); vbr.info) {
      finish();
      gapless = vbr.gapless;
    } else {
      if (frames_.empty()) info_.Codec = fmt::format("mp{}", hdrLayer(h));
      frames_.push_back({.off = int64_t(at),
                         .size = int64_t(size),
                         .first = end,
                         .samples = hdrFrameSamples(h),
                         .channels = hdrChannels(h),
                         .hz = hdrSampleRateHz(h),
                         .joined = behind == int64_t(at)});
      end = frames_.back().end();
      behind = int64_t(at + size);
      info_.Channels = std::max<int64_t>(info_.Channels, hdrChannels(h));
    }
    at += size;
  }
  finish();
  if (frames_.empty()) return Err("no MP3 frames found in the file: is it an MP3?");
  for (Segment& seg : segs_) {
    seg.start = total_;
    total_ = seg.end();
  }
  info_.SampleRate = frames_[0].hz;
  info_.Frames = total_;
  return {};
}

MP3Stream::Place MP3Stream::toFrames(int64_t pos) const {
  const auto seg = std::ranges::upper_bound(segs_, pos, {}, &Segment::end);
  if (seg == segs_.end()) return {segs_.back().to, 0};
  const int64_t at = pos + seg->from - seg->start;
  return {at, seg->to - at};
}

void MP3Stream::decodeNext() {
  const FrameRec& frame = frames_[next_++];
  if (!frame.joined) dec_ = {};
  const int samples = dec_.decodeFrame(Bytes(data_).subspan(frame.off, frame.size), pcm_);
  if (!samples) pcm_ = {};
  if (samples && frame.channels < info_.Channels)
    for (int i = samples - 1; i >= 0; i--) pcm_[2 * i] = pcm_[2 * i + 1] = pcm_[i];
  pcmStart_ = frame.first;
  pcmEnd_ = frame.end();
}

ReadResult MP3Stream::Read(std::span<float> samples) {
  const int64_t channels = info_.Channels, want = std::ssize(samples) / channels;
  int64_t done = 0;
  while (done < want && pos_ < total_) {
    const auto [at, left] = toFrames(pos_);
    if (at < pcmStart_ || at >= pcmEnd_) {
      decodeNext();
      continue;
    }
    if (const int64_t hz = frames_[next_ - 1].hz; hz != info_.SampleRate) {
      if (done) break;
      info_.SampleRate = hz;
      return {0, ErrChanged};
    }
    const int64_t n = std::min({want - done, pcmEnd_ - at, left});
    const int16_t* from = &pcm_[(at - pcmStart_) * channels];
    float* to = &samples[done * channels];
    for (int64_t i = 0; i < n * channels; i++) to[i] = float(from[i]) * 0x1p-15f;
    done += n;
    pos_ += n;
  }
  return {done, done || !want ? Err() : Err(EndOfFile)};
}

// Bytes that later frames may use.
int64_t MP3Stream::mainData(const FrameRec& frame) const {
  const uint8_t* h = &data_[frame.off];
  return frame.size - 4 - (hdrCRC(h) ? 2 : 0) - hdrSideInfo(h);
}

Err MP3Stream::SeekFrame(int64_t frame) {
  if (Err err = CheckSeek(frame, total_, "an MP3")) return err;
  pos_ = frame;
  const auto behind = std::ranges::upper_bound(frames_, toFrames(frame).at, {}, &FrameRec::first);
  const size_t target = std::max<ptrdiff_t>(behind - frames_.begin(), 1) - 1;
  next_ = std::max<size_t>(target, 2) - 2;
  for (int64_t bytes = 0; next_ > 0 && bytes < kReservoir;)
    bytes += std::max<int64_t>(mainData(frames_[--next_]), 0);

  dec_ = {};
  while (next_ < target) decodeNext();
  pcmStart_ = pcmEnd_ = 0;
  return {};
}

std::vector<Info> MP3Stream::Parts() {
  std::vector<Info> parts;
  auto seg = segs_.begin();
  for (const FrameRec& frame : frames_) {
    while (seg != segs_.end() && seg->to <= frame.first) seg++;
    int64_t kept = 0;
    for (auto s = seg; s != segs_.end() && s->from < frame.end(); s++)
      kept += std::min(frame.end(), s->to) - std::max(frame.first, s->from);
    if (!kept) continue;
    if (parts.empty() || parts.back().SampleRate != frame.hz)
      parts.push_back(
          {.SampleRate = frame.hz, .Channels = info_.Channels, .Frames = 0, .Codec = info_.Codec});
    parts.back().Frames += kept;
  }
  return parts;
}

}  // namespace

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> source) {
  if (Err err = source->Seek(0, Whence::start).err) return err;
  auto data = ReadRest(*source, kMostBytes, errTooBig);
  if (!data)
    return is(data.err(), errTooBig) ? data.err() : wrap("reading the MP3 file", data.err());
  auto stream = std::make_unique<MP3Stream>(std::move(*data));
  if (Err err = stream->scan()) return err;
  return std::unique_ptr<Stream>(std::move(stream));
}

}  // namespace zoruduzo::mp3
