// An MP4 file is a row of boxes, each with its size and a type of four letters, and many
// hold boxes themselves. "moov" describes the tracks:
//
//   moov  mvhd                     time scale of the whole
//         trak  mdia  hdlr         "soun": a sound track
//                     mdhd         time scale of the track
//                     minf  stbl   stsd  codec and its configuration
//                                  stsz  sizes of the packets, here called samples
//                                  stco  or co64: places of the chunks, rows of packets
//                                  stsc  runs of chunks with the same number of packets
//                                  stts  how long the packets last
//               edts  elst         what of the track is played
//
// The sound itself lies elsewhere, mostly in "mdat", before or behind. So the walk over the
// file reads headers only, and "moov" alone comes into memory. All numbers have their most
// significant byte first.
//
// Inside of "moov" a damaged box ends its row: what comes before it may be enough.

#include "zoruduzo/internal/mp4/mp4.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "base/bytes.h"
#include "base/text.h"
#include "zoruduzo/format/source.h"

namespace zoruduzo::mp4 {
namespace {

using base::Err;
using base::Result;
using format::ByteSource;
using format::Whence;
using Bytes = std::span<const uint8_t>;

constexpr uint64_t kBiggest = uint64_t{1} << 40;
constexpr uint64_t kMostTables = 1 << 30;  // of "moov"

// A number at an offset of a box; 0 behind its end.
template <typename T>
T number(Bytes body, size_t at) {
  return body.size() >= sizeof(T) && at <= body.size() - sizeof(T) ? base::be<T>(&body[at]) : 0;
}
uint32_t u32(Bytes body, size_t at) { return number<uint32_t>(body, at); }

// ---- Boxes ----

struct Box {
  std::string_view type;
  uint64_t header = 8, size = 0;  // in bytes; the size counts the header too
};

// A box from its first bytes, at least 8, where `left` bytes remain.
Result<Box> parse(Bytes start, uint64_t left) {
  Box box{base::textof(start.subspan(4, 4)), 8, u32(start, 0)};
  if (box.size == 1) {
    if (start.size() < 16) return Err("an MP4 box is cut");
    box.header = 16;
    box.size = number<uint64_t>(start, 8);
    if (box.size > kBiggest) return Err("an MP4 box is too big");
  } else if (box.size == 0) {
    box.size = left;
  }
  if (box.size < box.header || box.size > left)
    return Err("an MP4 box is cut or has a bad size (the file is damaged)");
  return box;
}

// The body of the next box of this type, which `row` begins behind afterwards.
std::optional<Bytes> next(Bytes& row, std::string_view type) {
  while (row.size() >= 8) {
    const Result<Box> box = parse(row, row.size());
    if (!box) break;
    const Bytes body = row.subspan(box->header, box->size - box->header);
    const bool found = box->type == type;
    row = row.subspan(box->size);
    if (found) return body;
  }
  return std::nullopt;
}

std::optional<Bytes> find(Bytes row, std::string_view type) { return next(row, type); }
std::optional<Bytes> find(Bytes row, std::string_view type, std::string_view inner) {
  const std::optional<Bytes> outer = find(row, type);
  return outer ? find(*outer, inner) : std::nullopt;
}

// Fills `bytes` from a place in the file.
Err readAt(ByteSource& source, int64_t at, std::span<uint8_t> bytes) {
  if (Err err = source.Seek(at, Whence::start).err) return err;
  if (Err err = format::ReadFull(source, bytes).err) return base::wrap("reading the AAC file", err);
  return {};
}

Result<std::vector<uint8_t>> readMovie(ByteSource& source) {
  const Result<int64_t> size = format::Size(source);
  if (!size) return size.err();
  for (int64_t at = 0; *size - at >= 8;) {
    uint8_t start[16];
    const Bytes got(start, size_t(std::min<int64_t>(*size - at, 16)));
    if (Err err = readAt(source, at, std::span(start, got.size()))) return err;
    const Result<Box> box = parse(got, uint64_t(*size - at));
    if (!box) {
      if (at == 0) return box.err();
      break;
    }
    if (box->type == "moov") {
      if (box->size > kMostTables) return Err("an MP4 box is too big");
      std::vector<uint8_t> body(box->size - box->header);
      if (Err err = readAt(source, at + int64_t(box->header), body)) return err;
      return body;
    }
    at += int64_t(box->size);
  }
  return Err("this MP4 file has no moov box (it is cut, or it is not an MP4 file)");
}

// ---- The codec ----

struct Descriptor {
  uint8_t tag = 0;
  Bytes body;  // empty when there is no whole one
};
Descriptor descriptor(Bytes bytes) {
  base::ByteReader r(bytes);
  const uint8_t tag = r.u8();
  uint32_t length = 0;
  for (int i = 0; i < 4; i++) {
    const uint8_t b = r.u8();
    length = length << 7 | (b & 127);
    if (!(b & 128)) break;
  }
  const Bytes body = r.take(length);
  return r.truncated() ? Descriptor() : Descriptor{tag, body};
}

// The AudioSpecificConfig lies in an "esds" box, in descriptors within descriptors.
Err readESDS(Bytes esds, Track& track) {
  const Err missing("the MP4 audio track has no AudioSpecificConfig");
  const Descriptor stream = descriptor(esds.subspan(4));
  if (stream.tag != 3 || stream.body.size() < 3) return missing;
  base::ByteReader r(stream.body);
  r.skip(2);
  const uint8_t flags = r.u8();
  if (flags & 0x80) r.skip(2);
  if (flags & 0x40) r.skip(r.u8());
  if (flags & 0x20) r.skip(2);
  const Descriptor decoder = descriptor(r.take(r.left()));
  if (decoder.tag != 4 || decoder.body.size() < 13) return missing;
  const uint8_t type = decoder.body[0];
  if (type != 0x40 && (type < 0x66 || type > 0x68)) {
    return base::errorf("the MP4 audio track has object type indication 0x{:02x}, which is not AAC",
                        type);
  }
  const Descriptor config = descriptor(decoder.body.subspan(13));
  if (config.tag != 5) return missing;
  track.config.assign(config.body.begin(), config.body.end());
  return {};
}

Err readCodec(Bytes stbl, Track& track) {
  const Err missing("an MP4 audio track has no sample description");
  const std::optional<Bytes> stsd = find(stbl, "stsd");
  if (!stsd || stsd->size() < 16) return missing;
  const Bytes entries = stsd->subspan(8);
  const Result<Box> box = parse(entries, entries.size());
  if (!box) return missing;
  track.codec = box->type;
  const Bytes entry = entries.subspan(box->header, box->size - box->header);

  const bool alac = track.codec == "alac";
  if (!alac && track.codec != "mp4a") {
    return base::errorf(
        "the MP4 audio track is {} coded, which this reader does not read: "
        "convert it with another program",
        base::quote(track.codec));
  }
  const uint16_t version = number<uint16_t>(entry, 8);
  const size_t fixed = version == 1 ? 44 : version == 2 ? 64 : 28;
  if (entry.size() < fixed) return Err("an MP4 audio sample entry is cut");
  const Bytes inner = entry.subspan(fixed);
  const std::string_view type = alac ? "alac" : "esds";
  std::optional<Bytes> config = find(inner, type);
  if (!config) config = find(inner, "wave", type);  // QuickTime
  if (!config || config->size() < 4) {
    return Err(alac ? "the ALAC track has no alac box with the magic cookie"
                    : "the MP4 audio track has no esds box");
  }
  if (!alac) return readESDS(*config, track);
  track.config.assign(config->begin() + 4, config->end());
  return {};
}

// ---- The tables ----

// Whether a table has as many entries as it says, from an offset of the box on.
bool whole(Bytes box, size_t from, uint64_t count, uint64_t each) {
  return box.size() >= from && count <= (box.size() - from) / each;
}

struct Chunks {
  Bytes entries;
  size_t width = 4;  // of an entry

  uint64_t count() const { return entries.size() / width; }
  uint64_t operator[](size_t i) const {
    return width == 4 ? u32(entries, 4 * i) : number<uint64_t>(entries, 8 * i);
  }
};
Result<Chunks> readChunks(Bytes stbl) {
  for (const size_t width : {4, 8}) {
    const std::optional<Bytes> box = find(stbl, width == 4 ? "stco" : "co64");
    if (!box || box->size() < 8) continue;
    const uint64_t count = u32(*box, 4);
    if (!whole(*box, 8, count, width))
      return Err("the MP4 chunk table is cut (the file is damaged)");
    return Chunks{box->subspan(8, count * width), width};
  }
  return Err("an MP4 audio track has no chunk offsets");
}

struct Run {
  uint32_t first;    // chunk, counted from 1
  uint32_t packets;  // in each chunk
};
Result<std::vector<Run>> readRuns(Bytes stbl) {
  const std::optional<Bytes> stsc = find(stbl, "stsc");
  if (!stsc || stsc->size() < 8) return Err("an MP4 audio track has no stsc box");
  const uint32_t count = u32(*stsc, 4);
  if (!whole(*stsc, 8, count, 12))
    return Err("the MP4 sample-to-chunk table is cut (the file is damaged)");
  std::vector<Run> runs(count);
  for (size_t i = 0; i < count; i++) runs[i] = {u32(*stsc, 8 + 12 * i), u32(*stsc, 12 + 12 * i)};
  std::ranges::stable_sort(runs, {}, &Run::first);  // of equal ones the last holds
  return runs;
}

Err readPackets(Bytes stbl, uint64_t filesize, Track& track) {
  const std::optional<Bytes> stsz = find(stbl, "stsz");
  if (!stsz || stsz->size() < 12)
    return Err("an MP4 audio track has no stsz box (compact sizes are not read)");
  const uint64_t same = u32(*stsz, 4), count = u32(*stsz, 8);
  if ((same == 0 && !whole(*stsz, 12, count, 4)) || count > filesize)
    return Err("the MP4 sample size table is cut (the file is damaged)");
  const Result<Chunks> chunks = readChunks(stbl);
  if (!chunks) return chunks.err();
  const Result<std::vector<Run>> runs = readRuns(stbl);
  if (!runs) return runs.err();

  auto run = runs->begin();
  uint64_t packets = 0;  // in a chunk
  for (uint64_t c = 0; c < chunks->count() && track.packets.size() < count; c++) {
    for (; run != runs->end() && run->first <= c + 1; run++) packets = run->packets;
    uint64_t offset = (*chunks)[c];
    for (uint64_t i = 0; i < packets && track.packets.size() < count; i++) {
      const uint64_t size = same ? same : u32(*stsz, 12 + 4 * track.packets.size());
      if (size > filesize || offset > filesize - size)
        return Err("an MP4 audio sample is past the end of the file (the file is cut)");
      track.packets.push_back({int64_t(offset), int64_t(size)});
      offset += size;
    }
  }
  return {};
}

// Packets that nobody gives a time are dropped.
Err readTimes(Bytes stbl, Track& track) {
  const std::optional<Bytes> stts = find(stbl, "stts");
  if (!stts || stts->size() < 8) return Err("an MP4 audio track has no stts box");
  const uint32_t count = u32(*stts, 4);
  if (!whole(*stts, 8, count, 8))
    return Err("the MP4 time-to-sample table is cut (the file is damaged)");
  for (size_t i = 0; i < count; i++) {
    const uint32_t packets = u32(*stts, 8 + 8 * i), each = u32(*stts, 12 + 8 * i);
    for (uint32_t n = 0; n < packets && track.times.size() < track.packets.size(); n++) {
      track.times.push_back(track.duration);
      track.duration += each;
    }
  }
  track.packets.resize(track.times.size());
  return {};
}

// Only the first edit counts. One that starts at -1 is a pause.
void readEdit(Bytes trak, uint32_t moviescale, Track& track) {
  const std::optional<Bytes> elst = find(trak, "edts", "elst");
  if (!elst || elst->size() < 8 || track.timescale == 0 || moviescale == 0) return;
  const bool wide = (*elst)[0] == 1;
  const uint32_t count = u32(*elst, 4);
  if (count == 0 || !whole(*elst, 8, count, wide ? 20 : 12)) return;
  const uint64_t length = wide ? number<uint64_t>(*elst, 8) : u32(*elst, 8);
  const int64_t start =
      wide ? int64_t(number<uint64_t>(*elst, 16)) : int64_t(int32_t(u32(*elst, 12)));
  if (start >= 0) track.edit = {start, track.timescale, length, moviescale};
}

// ---- Tracks ----

// The time scale of "mvhd" and "mdhd"; 0 when the box is missing.
uint32_t timescale(std::optional<Bytes> header) {
  if (!header || header->size() < 16) return 0;
  return u32(*header, (*header)[0] == 1 && header->size() >= 24 ? 20 : 12);
}

Result<Track> readTrack(Bytes trak, uint32_t moviescale, uint64_t filesize,
                        const std::function<Err(const Track&)>& accept) {
  const std::optional<Bytes> mdia = find(trak, "mdia");
  if (!mdia) return Err("an MP4 track has no mdia box");
  const std::optional<Bytes> hdlr = find(*mdia, "hdlr");
  if (!hdlr || u32(*hdlr, 8) != 0x736f756e) return Err("the MP4 track is not audio");  // "soun"
  const std::optional<Bytes> stbl = find(*mdia, "minf", "stbl");
  if (!stbl) return Err("an MP4 audio track has no sample table");

  Track track;
  track.timescale = timescale(find(*mdia, "mdhd"));
  if (Err err = readCodec(*stbl, track)) return err;
  if (accept) {
    if (Err err = accept(track)) return err;
  }
  if (Err err = readPackets(*stbl, filesize, track)) return err;
  if (track.codec == "alac") {
    if (Err err = readTimes(*stbl, track)) return err;
  }
  readEdit(trak, moviescale, track);
  return track;
}

// a * b / c, or INT64_MAX where that is too much.
int64_t scaled(uint64_t a, uint64_t b, uint64_t c) {
  const unsigned __int128 v = static_cast<unsigned __int128>(a) * b / c;
  return v > INT64_MAX ? INT64_MAX : int64_t(v);
}

}  // namespace

int64_t Track::skip(int64_t rate) const {
  return scaled(uint64_t(edit.start), uint64_t(rate), uint64_t(edit.startscale));
}

int64_t Track::limit(int64_t rate) const {
  return edit.length ? scaled(edit.length, uint64_t(rate), edit.lengthscale) : INT64_MAX;
}

Result<Track> audioTrack(ByteSource& source, const std::function<Err(const Track&)>& accept) {
  const Result<int64_t> filesize = format::Size(source);
  if (!filesize) return filesize.err();
  const Result<std::vector<uint8_t>> movie = readMovie(source);
  if (!movie) return movie.err();
  const uint32_t moviescale = timescale(find(*movie, "mvhd"));

  Result<Track> track = Err("this MP4 file has no audio track");
  Bytes row = *movie;
  while (!track) {
    const std::optional<Bytes> trak = next(row, "trak");
    if (!trak) break;
    track = readTrack(*trak, moviescale, uint64_t(*filesize), accept);
  }
  return track;
}

Err ReadPacket(ByteSource& source, const Packet& packet, std::vector<uint8_t>& bytes) {
  bytes.resize(size_t(packet.size));
  return readAt(source, packet.offset, bytes);
}

}  // namespace zoruduzo::mp4
