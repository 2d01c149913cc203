// A Creative Voice file is a chain of blocks. Sound blocks may each have their own rate, number
// of channels and kind of sample; others continue the last one, are silent, or describe the
// one after them. All are walked when the file opens. What comes of it is a list of parts,
// which point into the file, in runs of one format.
//
// Silence has a rate of its own, but no channels: it takes the format of the sound before it,
// or after it at the start, and keeps its length in seconds.

#include "zoruduzo/voc/voc.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/internal/rawpcm/rawpcm.h"

namespace zoruduzo::voc {
namespace {

using namespace format;
using base::errorf;
using rawpcm::Layout;

// Twenty bytes long; the offset of the first block follows it in the header.
constexpr std::string_view kSignature = "Creative Voice File\x1A";
// Bounds the memory for parts, as a silence block of seven bytes in the file becomes a larger Part
// here.
constexpr size_t maxParts = 1 << 20;
// Keeps buf_ small however large the caller's buffer is.
constexpr int64_t kMostFrames = 65536;  // at a time

enum Block {
  blockEnd = 0,
  blockSound = 1,
  blockCont = 2,
  blockSilence = 3,
  blockExtended = 8,
  blockSoundNew = 9,
};

// A steady format.
struct Coding {
  int64_t rate = 0, channels = 0;
  Layout layout;

  // Bytes in one frame, 4 for two channels of 16 bits. It is 0 for silence not yet filled in, so
  // check the channels before dividing by it.
  int64_t align() const { return channels * layout.Width; }
  bool operator==(const Coding&) const = default;
};

struct Part {
  Coding coding;
  int64_t offset;  // of its first sample in the file; -1 for silence
  int64_t frames;
};
using Run = std::vector<Part>;

// Old sound blocks give the codec in one byte and new ones in two, so 0x200 can only come from a
// new one.
Result<Layout> layout(int codec) {
  switch (codec) {
    case 0:
      return Layout{rawpcm::Unsigned, 1};
    case 4:
      return Layout{rawpcm::Signed, 2};
    case 6:
      return Layout{rawpcm::ALaw, 1};
    case 7:
      return Layout{rawpcm::MuLaw, 1};
    case 1:
    case 2:
    case 3:
    case 0x200:
      return Err(
          "the VOC file is Sound Blaster ADPCM coded, which this reader does not read: convert it "
          "with another program");
  }
  return errorf("the VOC file has codec {}, which this reader does not know", codec);
}

// The divisor runs from 256 down to 1 and is never zero; a constant of 156 gives 1,000,000 / 100 =
// 10,000 Hz.
int64_t blockrate(uint8_t timeconstant) { return 1'000'000 / (256 - timeconstant); }

// ---- Opening ----

class Blocks {
 public:
  Blocks(ByteSource& source, int64_t size) : source_(source), size_(size) {}

  // All parts from `at` on; those of silence have no channels yet.
  Result<std::vector<Part>> walk(int64_t at) {
    // Each round moves on by at least the four bytes of a block's head, so the walk ends on every
    // file. A head that is cut off ends it like an end block, and the parts found so far are kept.
    for (uint8_t head[4]; at < size_;) {
      if (!read(at, head) || head[0] == blockEnd) break;
      const int type = head[0];
      const bool sound = type == blockSound || type == blockCont || type == blockSoundNew;
      const int64_t body = at + 4;
      // The type is the lowest byte and the length the three above it: 01 02 10 00 is type 1 with
      // 0x1002 = 4098 bytes.
      int64_t length = base::le<uint32_t>(head) >> 8;
      // A sound block of length zero runs to the end of the file.
      if (length == 0 && sound) length = size_ - body;
      // The end is held to the file's size, so a last block that was cut off still gives the
      // frames it has.
      if (Err err = block(type, body, std::min(body + length, size_))) return err;
      at = body + length;
    }
    return std::move(parts_);
  }

 private:
  bool read(int64_t at, std::span<uint8_t> buf) {
    return at + std::ssize(buf) <= size_ && !source_.Seek(at, Whence::start).err &&
           !ReadFull(source_, buf).err;
  }

  // Types without a case are skipped, and so is a block whose own head cannot be read; neither is
  // an error.
  Err block(int type, int64_t body, int64_t end) {
    uint8_t b[12];
    switch (type) {
      case blockSound: {
        if (!read(body, std::span(b).first(2))) return {};
        auto known = layout(b[1]);
        if (!known) return known.err();
        // An extended block counts for one sound block only, so it is taken and cleared at once.
        // It replaces the rate and channels, but the codec still comes from this block.
        coding_ = std::exchange(extended_, {});
        if (!coding_) coding_ = Coding{blockrate(b[0]), 1};
        coding_->layout = *known;
        return add(body + 2, end);
      }
      case blockCont:
        if (!coding_)
          return Err("the VOC file continues a sound block it does not have: it is damaged");
        return add(body, end);
      case blockSilence:
        if (!read(body, std::span(b).first(3))) return {};
        // The length is stored less one, so 0 means one frame. Zero channels mark a format that
        // fillsilence() has yet to supply.
        return add({{blockrate(b[2]), 0, {}}, -1, base::le<uint16_t>(b) + 1});
      case blockExtended: {
        if (!read(body, std::span(b).first(4))) return {};
        const int64_t channels = b[3] + 1;
        // The rate is shared among the channels: 60536 leaves 5000, which is 51,200 Hz for one
        // channel and 25,600 Hz for two.
        extended_ = Coding{256'000'000 / (channels * (65536 - base::le<uint16_t>(b))), channels};
        return {};
      }
      case blockSoundNew: {
        if (!read(body, b)) return {};
        auto known = layout(base::le<uint16_t>(b + 6));
        if (!known) return known.err();
        coding_ = Coding{std::min<int64_t>(base::le<uint32_t>(b), INT32_MAX), b[5], *known};
        return add(body + 12, end);
      }
    }
    return {};
  }

  // Samples in the current coding.
  Err add(int64_t start, int64_t end) {
    const auto& [rate, channels, layout] = *coding_;
    // Must come before align() divides below, which would be by zero without channels.
    if (channels < 1 || channels > 256 || rate < 1 || rate > 20'000'000)
      return errorf("a VOC block has {} channels at {} Hz: the file is damaged", channels, rate);
    // Bytes short of a whole frame at the end are left out. A block shorter than its own head
    // gives zero or less here, and adds no part.
    const int64_t frames = (end - start) / coding_->align();
    return frames > 0 ? add({*coding_, start, frames}) : Err();
  }

  Err add(const Part& part) {
    if (parts_.size() == maxParts)
      return errorf("the VOC file has more than {} blocks: it is damaged", maxParts);
    parts_.push_back(part);
    return {};
  }

  ByteSource& source_;
  int64_t size_;
  std::vector<Part> parts_;
  std::optional<Coding> coding_;    // of the last sound block
  std::optional<Coding> extended_;  // for the next one
};

// Gives silence the format of its neighbour.
Err fillsilence(std::vector<Part>& parts) {
  auto sound = std::ranges::find_if(parts, [](const Part& part) { return part.offset >= 0; });
  if (sound == parts.end())
    return Err(parts.empty() ? "the VOC file has no sound"
                             : "the VOC file has silence but no sound");
  Coding coding = sound->coding;
  for (Part& part : parts) {
    if (part.offset < 0) {
      const double frames = double(part.frames) * double(coding.rate) / double(part.coding.rate);
      part = {coding, -1, std::llround(frames)};
    }
    // Silences in a row thus all take the format of the last sound before them.
    coding = part.coding;
  }
  return {};
}

// ---- Reading ----

class VOCStream : public Stream {
 public:
  // There must be at least one run, and no run or part may be empty: setInfo() looks at the first
  // part at once, and Read() relies on the rest.
  VOCStream(std::shared_ptr<ByteSource> source, std::vector<Run> runs)
      : source_(std::move(source)), runs_(std::move(runs)) {
    setInfo();
  }

  Info info() override { return info_; }

  ReadResult Read(std::span<float> samples) override {
    if (run_ == runs_.size()) return {0, EndOfFile};
    // The new format is in place before ErrChanged is returned, so the caller can ask info() for
    // it and read on.
    if (part_ == runs_[run_].size()) {
      if (++run_ == runs_.size()) return {0, EndOfFile};
      part_ = 0;
      setInfo();
      return {0, ErrChanged};
    }

    const auto& [coding, offset, frames] = runs_[run_][part_];
    const int64_t n =
        std::min({std::ssize(samples) / coding.channels, frames - done_, kMostFrames});
    // done_ is always less than the frames of the part, so only a small buffer can lead here.
    if (n == 0) return {0, Err("the sample buffer is smaller than a frame")};
    samples = samples.first(n * coding.channels);
    if (offset < 0) {
      std::ranges::fill(samples, 0.f);
    } else {
      buf_.resize(std::max<size_t>(buf_.size(), n * coding.align()));
      const auto bytes = std::span(buf_).first(n * coding.align());
      // Seeks before every read, since parts lie apart in the file; SeekFrame() therefore only has
      // to move the counters.
      Err err = source_->Seek(offset + done_ * coding.align(), Whence::start).err;
      if (!err) err = ReadFull(*source_, bytes).err;
      if (err) return {0, base::wrap("reading the VOC samples", err)};
      coding.layout.Decode(samples, bytes);
    }
    // Only reached when the samples were read, so a failed read leaves the position as it was.
    done_ += n;
    if (done_ == frames) {
      part_++;
      done_ = 0;
    }
    return {n, {}};
  }

  Err SeekFrame(int64_t frame) override {
    if (runs_.size() > 1) return ErrNotSeekable;
    if (frame < 0 || frame > info_.Frames) return Err("seeking past the end of the audio");
    run_ = part_ = 0;
    // With parts of 100 and 50 frames, frame 120 is frame 20 of the second. Frame 150 passes both,
    // and the next Read() reports the end.
    for (const Run& run = runs_[0]; part_ < run.size() && frame >= run[part_].frames; part_++)
      frame -= run[part_].frames;
    done_ = frame;
    return {};
  }

 private:
  void setInfo() {
    const Run& run = runs_[run_];
    const Coding& coding = run[0].coding;
    info_ = {.SampleRate = coding.rate,
             .Channels = coding.channels,
             .Bits = coding.layout.Width * 8,
             .Codec = coding.layout.Codec()};
    // A total over runs of different rates would mean little, so only a single run gets its
    // length.
    if (runs_.size() > 1) return;
    info_.Frames = 0;
    for (const Part& part : run) info_.Frames += part.frames;
  }

  std::shared_ptr<ByteSource> source_;
  std::vector<Run> runs_;
  size_t run_ = 0, part_ = 0;
  int64_t done_ = 0;  // frames of the part
  Info info_;
  std::vector<uint8_t> buf_;
};

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> source) {
  auto size = Size(*source);
  if (!size) return size.err();
  uint8_t head[26];
  if (source->Seek(0, Whence::start).err || ReadFull(*source, head).err ||
      std::memcmp(head, kSignature.data(), kSignature.size()) != 0)
    return Err("not a VOC file");
  const int64_t start = base::le<uint16_t>(head + 20);
  // Blocks cannot start inside the header. A start right at the end of the file passes, and
  // fillsilence() then reports that there is no sound.
  if (start < std::ssize(head) || start > *size)
    return errorf("the VOC header says the blocks start at byte {}: the file is damaged", start);

  auto parts = Blocks(*source, *size).walk(start);
  if (!parts) return parts.err();
  if (Err err = fillsilence(*parts)) return err;
  std::vector<Run> runs;
  for (const Part& part : *parts) {
    // A short silence can round to no frames, which Read() would take for a buffer that is too
    // small.
    if (part.frames == 0) continue;
    // Neighbours of one format share a run, so sound, silence and the same sound again stay
    // seekable, and ErrChanged always means a real change.
    if (runs.empty() || runs.back()[0].coding != part.coding) runs.emplace_back();
    runs.back().push_back(part);
  }
  return std::unique_ptr<Stream>(new VOCStream(std::move(source), std::move(runs)));
}

}  // namespace

void init() {
  Register({.Name = "voc",
            .Description = "Creative Voice",
            .Extensions = {".voc"},
            .MIME = "audio/x-voc",
            .Magic = {std::string(kSignature)},
            .Decode = Decode});
}

}  // namespace zoruduzo::voc
