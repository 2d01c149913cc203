// An Ogg file is a chain of links, each with its own headers: a recording of a radio station
// has one for each song. They play one after the other, as long as rate and channels stay.
//
// Blocks have a fixed length, and sound hasn't. So pages tell the granule position: how many
// samples there are up to here. At the end it cuts off what the last block has too much. At
// the start it may say that less has gone by than the packets hold: then so much is dropped.
// A link that was cut from a longer one begins with a large position, which cuts nothing.
//
// A block overlaps its neighbours by half, so it counts for half of its samples. Positions within
// a link, here, count from where its first packet begins in this sense. The sound of a packet
// ends a quarter of its block later, in the middle.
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

struct Link {
  std::shared_ptr<Decoder> dec;
  ogg::Stream packets;           // without the headers
  ogg::Timeline blocks;          // where they begin
  int64_t start = 0, total = 0;  // what is played of all this
  int64_t offset = 0;            // where that begins in the whole stream

  int BlockSize(size_t packet) const { return dec->BlockSize(packets[packet].Data); }
};

// The decoders of a file, by the headers that they are made of.
struct Decoders {
  Room room;
  std::map<std::pair<Bytes, Bytes>, std::shared_ptr<Decoder>> made;

  Result<std::shared_ptr<Decoder>> of(const ogg::Stream& packets) {
    const ogg::Packet ident = packets[0], comment = packets[1], setup = packets[2];
    auto bytes = [](const ogg::Packet& p) { return Bytes(p.Data.begin(), p.Data.end()); };
    std::pair key(bytes(ident), bytes(setup));
    if (auto found = made.find(key); found != made.end()) {
      if (Err err = checkComment(comment.Data)) return err;
      return found->second;
    }
    auto dec = NewDecoder(ident.Data, comment.Data, setup.Data, room);
    if (!dec) return dec.err();
    return made[std::move(key)] = std::move(*dec);
  }
};

Result<Link> newLink(const ogg::Stream& packets, Decoders& decoders) {
  if (packets.size() < 3)
    return Err("the Vorbis stream has fewer than three header packets: the file is cut or damaged");
  auto dec = decoders.of(packets);
  if (!dec) return dec.err();
  Link link{.dec = std::move(*dec), .packets = packets.After(3)};

  int64_t end = kNone;          // of the sound so far
  int64_t first = 0, last = 0;  // how much more that is than granule positions say
  int told = 0;                 // how many do; the first packet's does not count
  for (size_t i = 0; i < link.packets.size(); i++) {
    const ogg::Packet packet = link.packets[i];
    const int size = link.dec->BlockSize(packet.Data);
    const int64_t begin = link.blocks.end();
    link.blocks.Add(size / 2);
    if (size == 0) continue;
    if (end == kNone) {
      end = link.start = size / 4;
      continue;
    }
    end = begin + size / 4;
    if (packet.Granule == kNone) continue;
    last = end - link.start - std::clamp(packet.Granule, -kFarthest, kFarthest);
    if (told++ == 0) first = last;
  }
  if (end == kNone) return Err("the Vorbis stream has no audio: the file is cut or damaged");
  if (told == 1) first = 0;  // it tells the end
  link.start += std::max<int64_t>(first, 0);
  link.total = std::max<int64_t>(end - link.start - std::max<int64_t>(last - first, 0), 0);
  return link;
}

bool begins(const ogg::Stream& stream, std::string_view with) {
  return base::textof(stream[0].Data).starts_with(with);
}

class VorbisStream : public Stream {
 public:
  Err Open(std::span<const ogg::Stream> streams);

  Info info() override { return info_; }
  ReadResult Read(std::span<float> samples) override;
  Err SeekFrame(int64_t frame) override;

 private:
  void enter(size_t link, int64_t frame);
  Err fill();

  std::vector<Link> links_;
  Info info_{.Codec = "vorbis"};
  std::vector<int> order_;  // the decoded channel for each one of ours
  size_t li_ = 0;           // the next packet's link
  ogg::Timeline::Place next_;
  int64_t at_ = 0;  // the next frame to play, as a position in its link

  std::span<const std::vector<float>> sound_;  // decoded
  size_t from_ = 0, to_ = 0;                   // what is left of it
};

Err VorbisStream::Open(std::span<const ogg::Stream> streams) {
  Err reason;
  Decoders decoders;
  for (const ogg::Stream& packets : streams) {
    if (!begins(packets, "\1vorbis")) {
      if (!reason)
        reason = errorf(
            "the Ogg stream is not Vorbis (it starts with {}): zoruduzo plays Ogg Vorbis, so "
            "install ffmpeg to play other audio in Ogg",
            base::quote(base::textof(packets[0].Data).substr(0, 8)));
      continue;
    }
    auto link = newLink(packets, decoders);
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
  next_ = link.blocks.Find(at_ - link.dec->LongBlock() / 4,
                           [&](size_t i) { return link.BlockSize(i) / 2; });
  link.dec->Reset();
  from_ = to_ = 0;
}

// Decodes up to the next frame.
Err VorbisStream::fill() {
  while (from_ == to_) {
    const Link& link = links_[li_];
    const int64_t last = link.start + link.total;
    if (at_ >= last || next_.packet == link.packets.size()) {
      if (li_ + 1 == links_.size()) return EndOfFile;
      enter(li_ + 1, 0);
      continue;
    }
    const ogg::Packet packet = link.packets[next_.packet++];
    const int size = link.dec->BlockSize(packet.Data);
    const int64_t end = next_.start + size / 4;
    next_.start += size / 2;
    const auto sound = link.dec->Decode(packet.Data);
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
    const float* from[255];
    for (size_t c = 0; c < channels; c++) from[c] = &sound_[order_[c]][from_];
    fft::interleave(std::span(from).first(channels), n, &samples[done * channels]);
    from_ += n;
    done += n;
  }
  return {int64_t(done), {}};
}

Err VorbisStream::SeekFrame(int64_t frame) {
  if (Err err = CheckSeek(frame, info_.Frames, "a Vorbis stream")) return err;
  const auto link = std::ranges::upper_bound(links_, frame, {}, &Link::offset) - 1;
  enter(link - links_.begin(), frame - link->offset);
  return {};
}

}  // namespace

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> r) {
  if (Err err = r->Seek(0, Whence::start).err) return err;
  auto file = ReadRest(*r, kMostBytes, Err("the Ogg file is too big to read (over 1 GiB)"));
  if (!file) return file.err();
  auto [streams, err] = ogg::Streams(std::move(*file));
  if (streams.empty()) return err ? err : Err(ogg::ErrNotOgg);
  if (begins(streams[0], "OpusHead"))
    if (const auto opus = Lookup("opus"); opus && opus->CanRead()) {
      streams.clear();  // the file is read again
      return opus->Decode(r);
    }
  auto stream = std::make_unique<VorbisStream>();
  if (Err failed = stream->Open(streams)) return failed;
  return std::unique_ptr<Stream>(std::move(stream));
}

}  // namespace zoruduzo::vorbis
