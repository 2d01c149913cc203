// Nothing in a WMA file tells how many frames a unit has, nor where decoding could begin: each
// unit builds on those before. So opening a file decodes it all, counts, and keeps a copy of
// the decoder every few units. A seek goes on from the last copy that is far enough before its
// place, and gives the very samples of straight reading.

#include "zoruduzo/wma/stream.h"

#include <algorithm>

#include "zoruduzo/format/source.h"
#include "zoruduzo/wma/asf.h"

namespace zoruduzo::wma {
namespace {

using namespace format;

constexpr int64_t kMostBytes = 1 << 30;
constexpr int kMostDamaged = 5;  // units in a row
constexpr base::ErrorValue errTooBig{"the WMA file is too big to read (over 1 GiB)"};

// A decoder just before a unit.
struct Snapshot {
  size_t unit;
  int64_t frames;  // that came before
  std::unique_ptr<const UnitDecoder> dec;
};

// Long files have about 256 snapshots.
size_t snapEvery(size_t units) { return std::max<size_t>(32, units / 256 + 1); }

class WmaStream : public Stream {
 public:
  WmaStream(AsfFile file, std::unique_ptr<UnitDecoder> dec)
      : file_(std::move(file)), dec_(std::move(dec)), channels_(dec_->channelCount()) {}

  // Counts the frames.
  Err scan();

  Info info() override {
    return {.SampleRate = dec_->sampleRate(),
            .Channels = int64_t(channels_),
            .Frames = total_,
            .Codec = "wma"};
  }
  ReadResult Read(std::span<float> samples) override;
  Err SeekFrame(int64_t frame) override;

 private:
  Err step();
  void rewind(const Snapshot& snap);

  AsfFile file_;
  std::unique_ptr<UnitDecoder> dec_;
  size_t channels_;
  std::vector<Snapshot> snaps_;
  int64_t total_ = 0;

  size_t next_ = 0;         // unit
  std::vector<float> buf_;  // decoded
  size_t at_ = 0;           // what of it is delivered
  int64_t skip_ = 0;        // frames to drop after a seek
  int errs_ = 0;            // damaged units in a row
};

// Decodes the next unit.
Err WmaStream::step() {
  const Unit unit = file_.units[next_++];
  buf_.clear();
  at_ = 0;
  const Err err = dec_->decodeUnit(unit, buf_);
  if (!err) {
    errs_ = 0;
  } else {
    buf_.clear();
    if (is(err, errProTransform)) return err;
    if (!is(err, errProInVoice)) {
      dec_->dropState();
      if (++errs_ == kMostDamaged)
        return Err(fmt::format("the WMA file is damaged here: {} units in a row do not decode ({})",
                               errs_, err.text()),
                   err);
    }
  }
  if (next_ == file_.units.size()) dec_->finish(buf_);
  return {};
}

Err WmaStream::scan() {
  const size_t every = snapEvery(file_.units.size());
  snaps_.push_back({0, 0, dec_->cloneDecoder()});
  dec_->onlyCount(true);
  while (next_ < file_.units.size()) {
    if (next_ > 0 && next_ % every == 0) snaps_.push_back({next_, total_, dec_->cloneDecoder()});
    if (Err err = step()) return err;
    total_ += int64_t(buf_.size() / channels_);
  }
  if (total_ == 0) return Err("the WMA file has no audio that decodes");
  rewind(snaps_[0]);
  return {};
}

void WmaStream::rewind(const Snapshot& snap) {
  dec_ = snap.dec->cloneDecoder();
  dec_->onlyCount(false);
  next_ = snap.unit;
  buf_.clear();
  at_ = 0;
  errs_ = 0;
}

ReadResult WmaStream::Read(std::span<float> samples) {
  const size_t want = samples.size() / channels_ * channels_;
  size_t done = 0;
  while (done < want) {
    if (at_ < buf_.size()) {
      const size_t n = std::min(buf_.size() - at_, want - done);
      std::copy_n(&buf_[at_], n, &samples[done]);
      at_ += n;
      done += n;
      continue;
    }
    if (next_ == file_.units.size()) break;
    if (Err err = step()) {
      if (done == 0) return {0, err};
      break;
    }
    const int64_t dropped = std::min(int64_t(buf_.size() / channels_), skip_);
    at_ = size_t(dropped) * channels_;
    skip_ -= dropped;
  }
  if (done == 0 && want > 0) return {0, EndOfFile};
  return {int64_t(done / channels_), {}};
}

Err WmaStream::SeekFrame(int64_t frame) {
  if (Err err = CheckSeek(frame, total_, "a WMA file")) return err;
  // The first one needs no run-in: it is the beginning.
  const auto snap =
      std::upper_bound(snaps_.begin() + 1, snaps_.end(), frame - dec_->runIn(),
                       [](int64_t frame, const Snapshot& snap) { return frame < snap.frames; }) -
      1;
  rewind(*snap);
  skip_ = frame - snap->frames;
  return {};
}

}  // namespace

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> r) {
  if (Err err = r->Seek(0, Whence::start).err) return err;
  auto bytes = ReadRest(*r, kMostBytes, errTooBig);
  if (!bytes) {
    if (is(bytes.err(), errTooBig)) return bytes.err();
    return wrap("reading the WMA file", bytes.err());
  }
  auto file = parseASF(std::move(*bytes));
  if (!file) return file.err();
  auto dec = newUnitDecoder(file->wf);
  if (!dec) return dec.err();
  auto stream = std::make_unique<WmaStream>(std::move(*file), std::move(*dec));
  if (Err err = stream->scan()) return err;
  return std::unique_ptr<Stream>(std::move(stream));
}

}  // namespace zoruduzo::wma
