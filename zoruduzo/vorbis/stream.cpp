// An Ogg file is a chain of links, each with its own headers: a recording of a radio station
// has one for each song. They play one after the other, as long as rate and channels stay.
//
// Blocks have a fixed length, and sound hasn't. So pages tell the granule position: how many
// samples there are up to here. At the end it cuts off what the last block has too much. At
// the start it may say that less has gone by than the packets hold: then so much is dropped.
// A link that was cut from a longer one begins with a large position, which cuts nothing.
//
// Positions within a link, here, count from the end of its first packet, which gives no sound.
//
// Links mostly have the same setup as the one before, and then they share a decoder. That
// saves time, and a file of many tiny links can't cost much memory.

#include "zoruduzo/vorbis/stream.h"

#include <algorithm>
#include <map>

#include "base/bytes.h"
#include "base/text.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/ogg/ogg.h"
#include "zoruduzo/vorbis/decoder.h"

namespace zoruduzo::vorbis {
namespace {

using namespace format;
using base::errorf;

constexpr int64_t kMostBytes = 1 << 30;
constexpr int64_t kNone = -1;                    // no granule position
constexpr int64_t kFarthest = int64_t(1) << 60;  // that one counts for: no sum overflows

using Bytes = std::vector<uint8_t>;
using Packets = std::vector<ogg::Packet>;

struct Link {
  std::shared_ptr<Decoder> dec;
  std::vector<Bytes> packets;    // those with sound
  std::vector<int64_t> end;      // where the sound of each one ends
  int64_t start = 0, total = 0;  // what is played of all this
  int64_t offset = 0;            // where that begins in the whole stream
};

// What the granule positions say about the start and the length. `granule` has one for each
// packet, or kNone.
void trim(Link& link, const std::vector<int64_t>& granule) {
  auto known = [](int64_t g) { return g != kNone; };
  const auto first = std::find_if(granule.begin() + 1, granule.end(), known);
  int64_t cut = 0;
  if (first != granule.end()) {
    const auto last = std::find_if(granule.rbegin(), granule.rend(), known).base() - 1;
    auto excess = [&](auto g) { return link.end[g - granule.begin()] - *g; };
    if (first != last) link.start = std::max<int64_t>(excess(first), 0);
    cut = std::max<int64_t>(excess(last) - (first != last ? excess(first) : 0), 0);
  }
  link.total = std::max<int64_t>(link.end.back() - cut - link.start, 0);
}

// The decoders of a file, by the headers that they are made of.
struct Decoders {
  Room room;
  std::map<std::pair<Bytes, Bytes>, std::shared_ptr<Decoder>> made;

  Result<std::shared_ptr<Decoder>> of(Packets& packets) {
    Bytes &ident = packets[0].Data, &comment = packets[1].Data, &setup = packets[2].Data;
    if (auto found = made.find({ident, setup}); found != made.end()) {
      if (Err err = checkComment(comment)) return err;
      return found->second;
    }
    auto dec = NewDecoder(ident, comment, setup, room);
    if (!dec) return dec.err();
    return made[{std::move(ident), std::move(setup)}] = std::move(*dec);
  }
};

Result<Link> newLink(Packets packets, Decoders& decoders) {
  if (packets.size() < 3)
    return Err("the Vorbis stream has fewer than three header packets: the file is cut or damaged");
  auto dec = decoders.of(packets);
  if (!dec) return dec.err();
  Link link{.dec = std::move(*dec)};

  std::vector<int64_t> granule;
  int previous = 0;
  for (ogg::Packet& packet : std::span(packets).subspan(3)) {
    const int size = link.dec->BlockSize(packet.Data);
    if (size == 0) continue;
    link.end.push_back(link.end.empty() ? 0 : link.end.back() + previous / 4 + size / 4);
    link.packets.push_back(std::move(packet.Data));
    granule.push_back(std::clamp(packet.Granule, -kFarthest, kFarthest));
    previous = size;
  }
  if (link.packets.empty())
    return Err("the Vorbis stream has no audio: the file is cut or damaged");
  trim(link, granule);
  return link;
}

bool begins(const Packets& stream, std::string_view with) {
  return base::textof(stream[0].Data).starts_with(with);
}

class VorbisStream : public Stream {
 public:
  Err Open(std::vector<Packets> streams);

  Info info() override { return info_; }
  ReadResult Read(std::span<float> samples) override;
  Err SeekFrame(int64_t frame) override;

 private:
  void enter(size_t link, int64_t frame);
  Err fill();

  std::vector<Link> links_;
  Info info_{.Codec = "vorbis"};
  std::vector<int> order_;  // the decoded channel for each one of ours
  size_t li_ = 0, pi_ = 0;  // the next packet
  int64_t at_ = 0;          // the next frame to play, as a position in its link

  std::span<const std::vector<float>> sound_;  // decoded
  size_t from_ = 0, to_ = 0;                   // what is left of it
};

Err VorbisStream::Open(std::vector<Packets> streams) {
  Err reason;
  Decoders decoders;
  for (Packets& packets : streams) {
    if (!begins(packets, "\1vorbis")) {
      const auto start = base::textof(packets[0].Data).substr(0, 8);
      if (!reason)
        reason = errorf(
            "the Ogg stream is not Vorbis (it starts with {}): zoruduzo plays Ogg Vorbis, so "
            "install ffmpeg to play other audio in Ogg",
            base::quote(start));
      continue;
    }
    auto link = newLink(std::move(packets), decoders);
    if (!link && links_.empty()) return link.err();
    if (!link) break;
    if (!links_.empty()) {
      const Link& last = links_.back();
      if (link->dec->Channels != info_.Channels || link->dec->SampleRate != info_.SampleRate) break;
      link->offset = last.offset + last.total;
    }
    info_.Channels = link->dec->Channels;
    info_.SampleRate = link->dec->SampleRate;
    info_.Frames = link->offset + link->total;
    links_.push_back(std::move(*link));
  }
  if (links_.empty()) return reason;
  order_ = wavOrder(info_.Channels);
  enter(0, 0);
  return {};
}

// Makes this frame of a link the next one. The packet before the one that has it must be
// decoded too.
void VorbisStream::enter(size_t index, int64_t frame) {
  const Link& link = links_[index];
  li_ = index;
  at_ = link.start + frame;
  const auto packet = std::ranges::upper_bound(link.end, at_) - link.end.begin();
  pi_ = size_t(std::max<int64_t>(std::min(packet, std::ssize(link.end) - 1) - 1, 0));
  link.dec->Reset();
  from_ = to_ = 0;
}

// Decodes up to the next frame.
Err VorbisStream::fill() {
  while (from_ == to_) {
    const Link& link = links_[li_];
    const int64_t last = link.start + link.total;
    if (at_ >= last || pi_ == link.packets.size()) {
      if (li_ + 1 == links_.size()) return EndOfFile;
      enter(li_ + 1, 0);
      continue;
    }
    const int64_t end = link.end[pi_];
    const auto sound = link.dec->Decode(link.packets[pi_++]);
    if (!sound || sound->empty()) continue;
    sound_ = *sound;
    const int64_t begin = end - std::ssize(sound_[0]);
    from_ = size_t(std::clamp(at_, begin, end) - begin);
    to_ = std::max(size_t(std::clamp(last, begin, end) - begin), from_);
    at_ = std::max(at_, end);
  }
  return {};
}

ReadResult VorbisStream::Read(std::span<float> samples) {
  const size_t channels = order_.size(), frames = samples.size() / channels;
  size_t done = 0;
  while (done < frames) {
    if (from_ == to_)
      if (Err err = fill()) return {int64_t(done), done ? Err() : err};
    const size_t n = std::min(frames - done, to_ - from_);
    float* const to = &samples[done * channels];
    for (size_t c = 0; c < channels; c++) {
      const float* const in = &sound_[order_[c]][from_];
      for (size_t i = 0; i < n; i++) to[i * channels + c] = in[i];
    }
    from_ += n;
    done += n;
  }
  return {int64_t(done), {}};
}

Err VorbisStream::SeekFrame(int64_t frame) {
  if (frame < 0 || frame > info_.Frames)
    return errorf(
        "seeking to frame {} in a Vorbis stream of {} frames: choose a frame inside the file",
        frame, info_.Frames);
  const auto link = std::ranges::upper_bound(links_, frame, {}, &Link::offset) - 1;
  enter(link - links_.begin(), frame - link->offset);
  return {};
}

}  // namespace

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> r) {
  if (Err err = r->Seek(0, Whence::start).err) return err;
  auto file = ReadRest(*r, kMostBytes, Err("the Ogg file is too big to read (over 1 GiB)"));
  if (!file) return file.err();
  auto [packets, err] = ogg::Packets(*file);
  if (packets.empty()) return err ? err : Err(ogg::ErrNotOgg);
  *file = {};

  std::vector<Packets> streams = ogg::Streams(std::move(packets));
  if (begins(streams[0], "OpusHead"))
    if (const auto opus = Lookup("opus"); opus && opus->CanRead()) return opus->Decode(r);
  auto stream = std::make_unique<VorbisStream>();
  if (Err failed = stream->Open(std::move(streams))) return failed;
  return std::unique_ptr<Stream>(std::move(stream));
}

}  // namespace zoruduzo::vorbis
