// A block holds the samples of one or two channels. Those of one time follow one another and
// make a group; a group after the other makes the file. So opening a file goes from header
// to header, and reading decodes a group when it is reached.
//
// Blocks say where their samples belong. A file that was cut from a longer one begins with a
// large number, so places count from the first block. Where a block is missing there is
// silence, and one that says it belongs far away is damaged.

#include "zoruduzo/wavpack/stream.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "zoruduzo/format/window.h"
#include "zoruduzo/wavpack/decoder.h"

namespace zoruduzo::wavpack {
namespace {

using namespace format;
using base::errorf;

constexpr int64_t kFarthest = 1 << 24;    // frames from a block to the next
constexpr int64_t kMostValues = 1 << 26;  // of a group
constexpr int64_t kPart = 1 << 22;        // values that are decoded at a time

struct BlockRef {
  int64_t off = 0;
  Header h;
};

struct Group {
  int64_t index = 0;    // the place of its first frame in the stream
  int64_t samples = 0;  // a channel
  std::vector<BlockRef> blocks;
};

class WavPackStream : public Stream {
 public:
  explicit WavPackStream(std::shared_ptr<ByteSource> source) : file_(std::move(source)) {}
  Err Open();

  Info info() override { return info_; }
  ReadResult Read(std::span<float> samples) override;
  Err SeekFrame(int64_t frame) override;

 private:
  Err scan();
  void add(const BlockRef& block);
  int64_t findBlock(int64_t pos);
  Result<std::span<const uint8_t>> body(const BlockRef& block);
  Err load(int64_t group, int64_t frame);
  Err open(int64_t group);
  Err decode();

  Window file_;
  Info info_{.Codec = "wavpack"};
  std::vector<Group> groups_;
  float scale_ = 1;
  int64_t pos_ = 0;

  int64_t curIdx_ = -1;               // the group that is being decoded
  std::vector<BlockDecoder> blocks_;  // its blocks
  std::vector<float> cur_;            // a part of its frames
  int64_t curFrom_ = 0, curTo_ = 0;   // which one
};

Err WavPackStream::Open() {
  if (Err err = file_.Open()) return err;
  if (Err err = scan()) return err;
  if (groups_.empty()) return Err("no WavPack blocks found in the file: is it a WavPack file?");
  const BlockRef& first = groups_[0].blocks[0];
  auto bytes = body(first);
  if (!bytes) return bytes.err();
  if (first.h.flags & flagHybrid) return errHybrid;

  int64_t rate =
      first.h.rateIndex() < std::size(sampleRates) ? sampleRates[first.h.rateIndex()] : 44100;
  Channels channels;
  if (auto metas = metadata(*bytes))
    for (const Meta& meta : *metas) {
      if (meta.id == idChannels) channels = parseChannels(meta.data);
      if (meta.id == idRate && (meta.data.size() == 3 || meta.data.size() == 4))
        rate = base::leat<uint32_t>(meta.data, 0) & 0x7FFFFFFF;
    }
  if (channels.count == 0)
    for (const BlockRef& block : groups_[0].blocks) channels.count += block.h.channels();
  if (first.h.flags & flagFloat)
    return Err(
        "this WavPack file holds floating-point samples, which this reader does not read yet");
  if (channels.count > 4096 || rate < 1 || rate > 1 << 30)
    return errorf("the WavPack file has {} channels at {} Hz", channels.count, rate);

  info_.SampleRate = rate;
  info_.Channels = channels.count;
  info_.Frames = groups_.back().index + groups_.back().samples;
  info_.Bits = 8 * first.h.bytes() - first.h.shift();
  info_.ChannelMask = channels.mask;
  scale_ = float(std::ldexp(1.0, int(1 - 8 * first.h.bytes())));
  return {};
}

// Goes through all headers.
Err WavPackStream::scan() {
  for (int64_t pos = 0; pos + kHeader <= file_.size();) {
    const auto h = parseHeader(file_.at(pos, kHeader));
    if (file_.err()) return file_.err();
    if (!h) {
      pos = findBlock(pos + 1);
      continue;
    }
    const int64_t next = pos + h->size + 8;
    if (next > file_.size()) break;
    if (h->samples) add({pos, *h});
    pos = next;
  }
  // Only what follows tells a wrong place, and behind the last block that is the end.
  if (groups_.size() > 1) {
    const Group& before = groups_.end()[-2];
    Group& last = groups_.back();
    const int64_t total = groups_[0].blocks[0].h.totalSamples;
    if (total >= 0)
      last.index =
          std::max(before.index + before.samples, std::min(last.index, total - last.samples));
  }
  // Places in the stream.
  for (int64_t first = groups_.empty() ? 0 : groups_[0].index; Group & group : groups_)
    group.index -= first;
  return {};
}

void WavPackStream::add(const BlockRef& block) {
  const Header& h = block.h;
  if (!groups_.empty()) {
    Group& last = groups_.back();
    if (h.index == last.index && !(h.flags & flagInitial)) {
      last.blocks.push_back(block);
      return;
    }
    // When a group begins in front of the last one, and that did not follow the one before it,
    // the last one is the damaged one.
    const Group* before = groups_.size() > 1 ? &last - 1 : nullptr;
    const bool follows = before && last.index == before->index + before->samples;
    if (h.flags & flagInitial && h.index < last.index && !follows &&
        (!before || h.index > before->index))
      groups_.pop_back();
  }
  if (!groups_.empty()) {
    const int64_t step = h.index - groups_.back().index;
    if (step <= 0 || step > kFarthest) return;
    // The rest of a group that has lost its beginning counts where it follows the last one.
    if (!(h.flags & flagInitial) && step != groups_.back().samples) return;
  }
  groups_.push_back({h.index, h.samples, {block}});
}

// The next place where a block may begin, or the end.
int64_t WavPackStream::findBlock(int64_t pos) {
  while (pos + 4 <= file_.size()) {
    const auto bytes = file_.at(pos, kHeader);
    if (bytes.size() < 4) break;
    if (const void* found = memmem(bytes.data(), bytes.size(), "wvpk", 4))
      return pos + (static_cast<const uint8_t*>(found) - bytes.data());
    pos += std::ssize(bytes) - 3;
  }
  return file_.size();
}

Result<std::span<const uint8_t>> WavPackStream::body(const BlockRef& block) {
  const int64_t length = block.h.size + 8 - kHeader;
  const auto bytes = file_.at(block.off + kHeader, length);
  if (std::ssize(bytes) >= length) return bytes.first(length);
  return base::wrap("reading a WavPack block", file_.err() ? file_.err() : ErrUnexpectedEOF);
}

ReadResult WavPackStream::Read(std::span<float> samples) {
  const int64_t channels = info_.Channels, frames = std::ssize(samples) / channels;
  int64_t done = 0;
  while (done < frames && pos_ < info_.Frames) {
    const auto after = std::ranges::upper_bound(groups_, pos_, {}, &Group::index);
    const Group& group = after[-1];
    const int64_t most = frames - done, inside = pos_ - group.index;
    float* to = samples.data() + done * channels;
    int64_t n;
    if (inside >= group.samples) {
      n = std::min(most, after->index - pos_);
      std::fill_n(to, n * channels, 0.f);
    } else {
      if (Err err = load(after - groups_.begin() - 1, inside)) return {done, done ? Err() : err};
      n = std::min(most, curTo_ - inside);
      std::copy_n(cur_.begin() + (inside - curFrom_) * channels, n * channels, to);
    }
    pos_ += n;
    done += n;
  }
  return {done, done || frames < 1 ? Err() : EndOfFile};
}

Err WavPackStream::SeekFrame(int64_t frame) {
  if (Err err = CheckSeek(frame, info_.Frames, "a WavPack file")) return err;
  pos_ = frame;
  return {};
}

// Sees to it that `cur_` holds this frame of the group.
Err WavPackStream::load(int64_t group, int64_t frame) {
  Err err;
  if (group != curIdx_ || frame < curFrom_) err = open(group);
  while (!err && frame >= curTo_) err = decode();
  if (err) curIdx_ = -1;  // the next read tries again
  return err;
}

Err WavPackStream::open(int64_t index) {
  const Group& group = groups_[index];
  if (group.samples > kMostValues / info_.Channels)
    return Err("the WavPack block says it has too many samples");
  curIdx_ = index;
  curFrom_ = curTo_ = 0;
  blocks_.resize(group.blocks.size());
  int64_t channels = 0;
  for (size_t i = 0; i < blocks_.size(); i++) {
    const BlockRef& block = group.blocks[i];
    auto bytes = body(block);
    if (!bytes) return bytes.err();
    if (Err err = blocks_[i].Open(block.h, *bytes)) return err;
    channels += block.h.channels();
    if (channels > info_.Channels)
      return Err("the WavPack blocks hold more channels than the file says");
  }
  return {};
}

// The next part of the group: nearly always the whole of it.
Err WavPackStream::decode() {
  const int64_t channels = info_.Channels, left = groups_[curIdx_].samples - curTo_;
  const int64_t frames = std::min(left, kPart / channels);
  cur_.assign(frames * channels, 0);
  int64_t ch = 0;
  for (BlockDecoder& block : blocks_) {
    auto samples = block.Decode(frames);
    if (!samples) return samples.err();
    const int64_t n = block.channels();
    for (int64_t c = 0; c < n; c++, ch++)
      for (size_t i = c, to = ch; i < samples->size(); i += n, to += channels)
        cur_[to] = float((*samples)[i]) * scale_;
  }
  curFrom_ = curTo_;
  curTo_ += frames;
  return {};
}

}  // namespace

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> source) {
  auto stream = std::make_unique<WavPackStream>(std::move(source));
  if (Err err = stream->Open()) return err;
  return std::unique_ptr<Stream>(std::move(stream));
}

}  // namespace zoruduzo::wavpack
