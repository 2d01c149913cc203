// A file is a table of access units, each with the same number of frames. So the unit for any place
// is known, and a seek decodes it with a fresh decoder: after one unit before it, whose second half
// reaches into it, and after two with SBR, which remembers more.
//
// The first unit is decoded when the file is opened, since only that tells the number of channels,
// and whether there is SBR that nobody has announced.

#include "zoruduzo/aac/stream.h"

#include <algorithm>

#include "zoruduzo/aac/adts.h"
#include "zoruduzo/aac/decoder.h"
#include "zoruduzo/alac/alac.h"
#include "zoruduzo/format/source.h"

namespace zoruduzo::aac {
namespace {

using namespace format;
using base::ErrorValue;

constexpr ErrorValue errTooBig{"the AAC file is too big to read (over 1 GiB)"};
constexpr ErrorValue errNoFrames{"the AAC file has no frames"};
constexpr ErrorValue errChanges{
    "the AAC stream changes its channel count or its frame size here, which this reader does not "
    "follow"};
constexpr int64_t kMostBytes = 1 << 30;

class AACStream : public Stream {
 public:
  AACStream(std::shared_ptr<ByteSource> source, mp4::Track track, Decoder decoder)
      : source_(std::move(source)), track_(std::move(track)), dec_(std::move(decoder)) {}
  Err open(const AscInfo& config);

  Info info() override { return info_; }
  ReadResult Read(std::span<float> samples) override;
  Err SeekFrame(int64_t frame) override;

 private:
  void restart(int64_t unit);
  Err decode(int64_t unit);

  std::shared_ptr<ByteSource> source_;
  mp4::Track track_;
  Decoder dec_;
  Info info_;
  int64_t ch_ = 0, flen_ = 0;
  bool he_ = false;
  int64_t skip_ = 0;  // frames before the first one that plays

  int64_t next_ = 0;        // the unit that the decoder is ready for
  std::vector<float> buf_;  // the last one decoded
  int64_t start_ = 0;       // its first frame
  int64_t pos_ = 0;         // of reading, after `skip_`
  std::vector<uint8_t> unit_;
};

Err AACStream::open(const AscInfo& config) {
  if (track_.packets.empty()) return errNoFrames;
  if (config.sbr) dec_.expectHE();
  if (Err err = mp4::ReadPacket(*source_, track_.packets[0], unit_)) return err;
  const Result<int> channels = dec_.Decode(unit_, buf_);
  if (!channels) return channels.err();
  ch_ = *channels;
  he_ = dec_.HE();
  flen_ = dec_.FrameSize();
  const int64_t rate = dec_.SampleRate(), units = std::ssize(track_.packets);
  const bool ps = config.ps || dec_.PS();
  skip_ = std::min(track_.skip(rate), units * flen_);
  info_ = {.SampleRate = rate,
           .Channels = ch_,
           .Frames = std::min(units * flen_ - skip_, track_.limit(rate)),
           .Codec = ps    ? "he-aac v2"
                    : he_ ? "he-aac"
                          : "aac"};
  if (ch_ > 2 && ch_ == dec_.Channels()) info_.ChannelMask = dec_.ChannelMask();
  restart(0);
  return {};
}

// Makes the decoder ready for a unit.
void AACStream::restart(int64_t unit) {
  next_ = std::max<int64_t>(unit - (he_ ? 2 : 1), 0);
  dec_ = dec_.restarted();
  if (he_) dec_.expectHE();
  buf_.clear();
}

Err AACStream::decode(int64_t unit) {
  auto failed = [&](Err err) {
    buf_.clear();
    return err;
  };
  if (unit < next_) restart(unit);
  while (next_ <= unit) {
    if (Err err = mp4::ReadPacket(*source_, track_.packets[next_], unit_)) return failed(err);
    const Result<int> channels = dec_.Decode(unit_, buf_);
    if (!channels) return failed(channels.err());
    if (*channels != ch_ || std::ssize(buf_) != ch_ * flen_) return failed(errChanges);
    start_ = flen_ * next_++;
  }
  return {};
}

ReadResult AACStream::Read(std::span<float> samples) {
  const int64_t want = std::ssize(samples) / ch_;
  int64_t done = 0;
  while (done < want && pos_ < info_.Frames) {
    const int64_t at = pos_ + skip_;
    if (buf_.empty() || at < start_ || at >= start_ + flen_) {
      if (Err err = decode(at / flen_)) return {done, done ? Err() : err};
    }
    const int64_t n = std::min({want - done, start_ + flen_ - at, info_.Frames - pos_});
    std::copy_n(&buf_[(at - start_) * ch_], n * ch_, &samples[done * ch_]);
    pos_ += n;
    done += n;
  }
  return {done, done || !want ? Err() : Err(EndOfFile)};
}

Err AACStream::SeekFrame(int64_t frame) {
  if (Err err = CheckSeek(frame, info_.Frames, "an AAC file")) return err;
  pos_ = frame;
  restart((frame + skip_) / flen_);
  return {};
}

Result<std::unique_ptr<Stream>> newStream(std::shared_ptr<ByteSource> source, mp4::Track track,
                                          const AscInfo& config) {
  auto decoder = Decoder::New(config.objectType, config.srIndex, config.channels);
  if (!decoder) return decoder.err();
  auto stream =
      std::make_unique<AACStream>(std::move(source), std::move(track), std::move(*decoder));
  if (Err err = stream->open(config)) return err;
  return std::unique_ptr<Stream>(std::move(stream));
}

}  // namespace

Result<std::unique_ptr<Stream>> DecodeADTS(std::shared_ptr<ByteSource> source) {
  if (Err err = source->Seek(0, Whence::start).err) return err;
  auto data = ReadRest(*source, kMostBytes, errTooBig);
  if (!data)
    return is(data.err(), errTooBig) ? data.err() : wrap("reading the AAC file", data.err());
  auto file = openADTS(*data);
  if (!file) return file.err();
  mp4::Track track;
  track.packets = std::move(file->frames);
  return newStream(std::make_shared<MemorySource>(std::move(*data)), std::move(track),
                   file->config);
}

Result<std::unique_ptr<Stream>> DecodeMP4(std::shared_ptr<ByteSource> source) {
  AscInfo config;
  auto track = mp4::audioTrack(*source, [&](const mp4::Track& t) -> Err {
    if (t.codec == "alac") return {};
    const Result<AscInfo> info = audioSpecificConfig(t.config);
    if (info) config = *info;
    return info.err();
  });
  if (!track) return track.err();
  if (track->codec == "alac") return alac::Open(std::move(source), std::move(*track));
  return newStream(std::move(source), std::move(*track), config);
}

}  // namespace zoruduzo::aac
