// An Ogg file may hold several streams, one after the other, each with headers of its own.

#include "zoruduzo/opus/head.h"

#include "base/bytes.h"

namespace zoruduzo::opus {
namespace {

bool startsWith(std::span<const uint8_t> bytes, std::string_view text) {
  return base::textof(bytes).starts_with(text);
}

base::Err damaged(std::string_view what) {
  return base::errorf("the Opus {}: the file is damaged", what);
}

}  // namespace

base::Result<Head> ReadHead(std::span<const uint8_t> b) {
  if (b.size() < 19 || !startsWith(b, "OpusHead"))
    return base::Err(fmt::format("{}: it has no OpusHead packet", errNotOpus.text), errNotOpus);
  base::ByteReader in(b.subspan(8));
  Head h;
  h.Version = in.u8();
  if (h.Version > 15)
    return base::errorf(
        "the Opus stream is of version {}, which is not compatible with version 1 (RFC 7845): "
        "this reader does not know it",
        h.Version);
  h.Channels = in.u8();
  if (h.Channels == 0) return damaged("ID header says 0 channels");
  h.PreSkip = in.le<uint16_t>();
  h.InputRate = int(in.le<uint32_t>());
  h.GainQ8 = int16_t(in.le<uint16_t>());
  h.Family = in.u8();
  if (h.Family == 0) {
    if (h.Channels > 2)
      return damaged(fmt::format(
          "stream has channel mapping family 0 and {} channels, and family 0 has 1 or 2",
          h.Channels));
    h.Streams = 1;
    h.Coupled = h.Channels - 1;
    h.ChannelMap = {0, 1};
    h.ChannelMap.resize(size_t(h.Channels));
    return h;
  }

  h.Streams = in.u8();
  h.Coupled = in.u8();
  const auto map = in.take(size_t(h.Channels));
  if (in.truncated())
    return damaged("ID header is cut short (its channel mapping table is missing)");
  if (h.Streams == 0 || h.Streams < h.Coupled)
    return damaged("ID header has a bad stream count or coupled stream count");
  h.ChannelMap.assign(map.begin(), map.end());
  for (int channel : h.ChannelMap)
    if (channel != 255 && channel >= h.Streams + h.Coupled)
      return damaged("channel mapping names a decoded channel that is not there");
  if (h.Family != 1 && h.Family != 255)
    return base::errorf(
        "the Opus stream has channel mapping family {}, which this reader does not know", h.Family);
  return h;
}

base::Result<Tags> ReadTags(std::span<const uint8_t> b, int& room) {
  if (!startsWith(b, "OpusTags"))
    return damaged("stream has no OpusTags header after the ID header");
  base::ByteReader in(b.subspan(8));
  Tags tags;
  tags.Vendor = base::textof(in.take(in.le<uint32_t>()));
  if (in.truncated()) return base::Err("the OpusTags header is cut short: the file is damaged");
  for (uint32_t left = in.le<uint32_t>(); left > 0 && room > 0; left--) {
    const std::string_view comment = base::textof(in.take(in.le<uint32_t>()));
    if (in.truncated()) break;
    const size_t equals = comment.find('=');
    if (equals == 0 || equals == comment.npos) continue;
    std::string key(comment.substr(0, equals));
    for (char& c : key)
      if (c >= 'a' && c <= 'z') c = char(c - 'a' + 'A');
    tags.Values[key].emplace_back(comment.substr(equals + 1));
    room--;
  }
  return tags;
}

base::Result<Links> Open(std::vector<uint8_t> file) {
  const auto [streams, err] = ogg::Streams(std::move(file));
  if (streams.empty()) return err ? err : base::Err(ogg::ErrNotOgg);

  Links links;
  int comments = 1 << 17;  // of the whole file
  for (const ogg::Stream& packets : streams) {
    if (!startsWith(packets[0].Data, "OpusHead")) continue;
    Link link;
    auto head = ReadHead(packets[0].Data);
    if (!head) return head.err();
    link.Head = std::move(*head);
    if (packets.size() < 2)
      return base::Err("the Opus stream has no OpusTags header: the file is cut or damaged");
    auto tags = ReadTags(packets[1].Data, comments);
    if (!tags) return tags.err();
    link.Vendor = std::move(tags->Vendor);
    link.Tags = std::move(tags->Values);
    link.Packets = packets.After(2);
    links.push_back(std::move(link));
  }
  if (links.empty())
    return base::Err(
        fmt::format("{} (it starts with another codec): zoruduzo reads Ogg Vorbis and, in part, "
                    "Ogg Opus",
                    errNotOpus.text),
        errNotOpus);
  return links;
}

}  // namespace zoruduzo::opus
