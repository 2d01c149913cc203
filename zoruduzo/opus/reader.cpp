// Every packet tells its length in its first bytes, so all places are known once the file is in
// memory, and a seek needs no search. A decoder needs 80 ms to find its way, so that is decoded
// before the place that was asked for.
//
// What is heard is less than what is decoded: the encoder's delay goes at the start, and the last
// page tells where the sound ends within its last packet.

#include "zoruduzo/opus/reader.h"

#include <cmath>

#include "base/bytes.h"
#include "zoruduzo/external/external.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/opus/opus.h"

namespace zoruduzo::opus {

using format::Err;

namespace {

constexpr int64_t kPreRoll = 3840;
constexpr size_t kMostSamples = 5760;  // of a packet

// Sound in more than two channels is for ffmpeg.
base::Err errNoFFmpeg(const Head& head) {
  return base::errorf(
      "the Opus file uses channel mapping family {} (more than two channels): zoruduzo plays "
      "mono and stereo Opus, so install ffmpeg to play this file",
      head.Family);
}

}  // namespace

format::Result<std::unique_ptr<format::Stream>> Decode(std::shared_ptr<format::ByteSource> source) {
  if (auto [position, err] = source->Seek(0, format::Whence::start); err) return err;
  auto file =
      format::ReadRest(*source, 1 << 30, Err("the Ogg file is too big to read (over 1 GiB)"));
  if (!file) return file.err();
  auto links = Open(std::move(*file));
  if (!links) return links.err();
  if (links->front().Head.Family == 0) return Reader::New(std::move(*links));
  if (!external::Available()) return errNoFFmpeg(links->front().Head);
  links->clear();
  if (auto [position, err] = source->Seek(0, format::Whence::start); err) return err;
  return external::Decode(std::move(source));
}

format::Result<std::unique_ptr<format::Stream>> FromPackets(
    std::span<const uint8_t> head, size_t count,
    const std::function<std::vector<uint8_t>(size_t)>& packetat, int64_t discard) {
  if (head.size() < 19 || !base::textof(head).starts_with("OpusHead"))
    return Err("the Opus track has no OpusHead in its codec private data: the file is damaged");
  if (count == 0) return Err("the Opus track has no packets");
  const auto parsed = ReadHead(head);
  if (!parsed) return parsed.err();
  const bool surround = parsed->Family != 0;
  if (surround && !external::Available()) return errNoFFmpeg(*parsed);

  // In pages, like those of a file.
  ogg::PageWriter pages(1);
  pages.Add(head, 0, true, false);
  pages.Add(base::ByteWriter().text("OpusTags").le<uint64_t>(0).bytes, 0, true, false);
  int64_t end = 0;
  for (size_t i = 0; i < count; i++) {
    const std::vector<uint8_t> packet = packetat(i);
    if (!surround)
      if (const Err err = ParsePacket(packet).err())
        return base::wrap(fmt::format("packet {} of the Opus track", i), err);
    end += PromisedSamples(packet);
    const bool last = i + 1 == count;
    pages.Add(packet, last && discard > 0 && discard < end ? end - discard : end, last, last);
  }
  if (surround)
    return external::Decode(std::make_shared<format::MemorySource>(std::move(pages).Bytes()));
  auto links = Open(std::move(pages).Bytes());
  if (!links) return links.err();
  return Reader::New(std::move(*links));
}

format::Result<Reader::Part> Reader::measure(Link link) {
  Part part;
  part.preSkip = link.Head.PreSkip;
  part.gain = float(std::pow(10., link.Head.GainQ8 / 5120.));
  int64_t granule = -1;
  for (size_t i = 0; i < link.Packets.size(); i++) {
    const ogg::Packet packet = link.Packets[i];
    const auto parsed = ParsePacket(packet.Data);
    if (!parsed) return base::wrap(fmt::format("packet {} of the Opus stream", i), parsed.err());
    part.starts.Add(parsed->Samples());
    if (packet.Granule >= 0) granule = packet.Granule;
  }
  // The last position that is told can make the sound shorter, never longer.
  int64_t end = part.starts.end();
  if (granule >= 0) end = std::min(end, std::max(granule, part.preSkip));
  part.total = std::max<int64_t>(0, end - part.preSkip);
  part.packets = std::move(link.Packets);
  return part;
}

format::Result<std::unique_ptr<format::Stream>> Reader::New(Links links) {
  const int channels = links[0].Head.Channels;
  std::unique_ptr<Reader> reader(new Reader);
  int64_t frames = 0;
  for (; !links.empty(); links.pop_front()) {
    Link& link = links.front();
    // The sound can't change its channels, so it ends before.
    if (link.Head.Family != 0 || link.Head.Channels != channels) break;
    auto part = measure(std::move(link));
    if (!part) return part.err();
    part->offset = frames;
    frames += part->total;
    reader->parts_.push_back(std::move(*part));
  }
  reader->info_ = {.SampleRate = 48000, .Channels = channels, .Frames = frames, .Codec = "opus"};
  auto decoder = NewDecoderRate(channels, 48000);
  if (!decoder) return decoder.err();
  reader->decoder_ = std::move(*decoder);
  reader->buf_.resize(size_t(channels) * kMostSamples);
  return std::unique_ptr<format::Stream>(std::move(reader));
}

format::ReadResult Reader::Read(std::span<float> samples) {
  const size_t channels = size_t(info_.Channels), room = samples.size() / channels * channels;
  if (room == 0) return {0, {}};
  while (pending_.empty()) {
    if (!err_) err_ = fill();
    if (err_) return {0, err_};
  }
  const size_t n = std::min(room, pending_.size());
  std::copy_n(pending_.begin(), n, samples.begin());
  pending_ = pending_.subspan(n);
  return {int64_t(n / channels), {}};
}

// The next packet, or the next part.
Err Reader::fill() {
  const Part& part = parts_[part_];
  const int64_t end = part.preSkip + part.total;
  if (at_ >= end || packet_ >= part.packets.size()) {
    if (part_ + 1 == parts_.size()) return format::EndOfFile;
    startPart(part_ + 1, parts_[part_ + 1].preSkip);
    return {};
  }
  const auto n = decoder_->Decode(part.packets[packet_].Data, buf_);
  if (!n) return base::wrap(fmt::format("decoding packet {} of the Opus stream", packet_), n.err());
  packet_++;
  const int64_t from = std::max({at_, part.preSkip, want_}), to = std::min(end, at_ + *n);
  if (from < to) {
    const size_t channels = size_t(info_.Channels);
    const auto heard =
        std::span(buf_).subspan(size_t(from - at_) * channels, size_t(to - from) * channels);
    if (part.gain != 1)
      for (float& v : heard) v *= part.gain;
    pending_ = heard;
  }
  at_ += *n;
  return {};
}

Err Reader::SeekFrame(int64_t frame) {
  if (frame < 0 || frame > info_.Frames) return Err("seeking past the end of the audio");
  err_ = {};
  size_t i = 0;
  while (i + 1 < parts_.size() && frame >= parts_[i].offset + parts_[i].total) i++;
  startPart(i, frame + parts_[i].preSkip - parts_[i].offset);
  return {};
}

void Reader::startPart(size_t part, int64_t at) {
  const ogg::Stream& packets = parts_[part].packets;
  decoder_->Reset();
  part_ = part;
  want_ = at;
  pending_ = {};
  const auto place = parts_[part].starts.Find(
      at - kPreRoll, [&](size_t i) { return ParsePacket(packets[i].Data)->Samples(); });
  packet_ = place.packet;
  at_ = place.start;
}

}  // namespace zoruduzo::opus
