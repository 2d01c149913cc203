// A Segment holds everything: the description of the tracks, and Clusters, with blocks in them. A
// block belongs to one track and has one packet or, laced, up to 256.
//
// Files from a live source do not know the length of what they are still writing. Such a Cluster
// ends where something begins that only a Segment has. The same search finds the way back after
// damage, and it only moves forward, so no file makes it slow.
//
// Small blocks can stand for many packets, and for long ones: each may begin with the same bytes,
// which the file has once. What a file means may be 16 times as long as the file.

#include "zoruduzo/matroska/file.h"

#include <algorithm>

namespace zoruduzo::matroska {
namespace {

using base::Err;

enum ID : uint32_t {
  idEBML = 0x1A45DFA3,
  idSegment = 0x18538067,
  idSeekHead = 0x114D9B74,
  idInfo = 0x1549A966,
  idTags = 0x1254C367,
  idChapters = 0x1043A770,
  idAttachments = 0x1941A469,
  idCues = 0x1C53BB6B,

  idTracks = 0x1654AE6B,
  idTrackEntry = 0xAE,
  idTrackNumber = 0xD7,
  idTrackType = 0x83,
  idFlagEnabled = 0xB9,
  idCodecID = 0x86,
  idCodecPrivate = 0x63A2,
  idAudio = 0xE1,
  idSamplingFreq = 0xB5,
  idChannels = 0x9F,
  idBitDepth = 0x6264,
  idEncodings = 0x6D80,
  idEncoding = 0x6240,
  idEncodingType = 0x5033,
  idCompression = 0x5034,
  idCompAlgo = 0x4254,
  idCompSettings = 0x4255,

  idCluster = 0x1F43B675,
  idSimpleBlock = 0xA3,
  idBlockGroup = 0xA0,
  idBlock = 0xA1,
  idDiscardPadding = 0x75A2,
};

constexpr uint64_t kAudio = 2;  // a track type

// The packets may have so many times the file's size, and at least so much.
constexpr size_t kMostTimes = 16, kAlways = 16 << 20;

Err nopackets() {
  return Err("the audio track of the Matroska file has no packets: the file is cut or damaged");
}

// What stands directly in a Segment.
bool level1(uint32_t id) {
  switch (id) {
    case idCluster:
    case idCues:
    case idTracks:
    case idInfo:
    case idSeekHead:
    case idTags:
    case idChapters:
    case idAttachments:
      return true;
  }
  return false;
}

// Where the next of them may begin; the end without one.
size_t resync(Bytes segment, size_t from) {
  uint32_t last = 0;
  for (size_t i = from; i < segment.size(); i++) {
    last = last << 8 | segment[i];
    if (i >= from + 3 && level1(last)) return i - 3;
  }
  return segment.size();
}

// ---- Tracks ----

void parseEncodings(Track& track, Bytes b) {
  for (reader encodings(b); auto encoding = encodings.next();) {
    if (encoding->id != idEncoding) continue;
    for (reader r(encoding->data); auto e = r.next();) {
      if (e->id == idEncodingType && uintOf(e->data)) track.compression = encrypted;
      if (e->id != idCompression) continue;
      int64_t method = 0;
      for (reader c(e->data); auto setting = c.next();) {
        if (setting->id == idCompAlgo) method = int64_t(uintOf(setting->data));
        if (setting->id == idCompSettings) track.stripped = setting->data;
      }
      if (track.compression != encrypted) track.compression = method;
    }
  }
}

void parseAudio(Track& track, Bytes b) {
  for (reader r(b); auto e = r.next();) {
    if (e->id == idSamplingFreq) track.SampleRate = floatOf(e->data);
    if (e->id == idChannels) track.Channels = int64_t(uintOf(e->data));
    if (e->id == idBitDepth) track.BitDepth = int64_t(uintOf(e->data));
  }
}

Err parseTracks(File& file, Bytes b) {
  reader entries(b);
  while (auto entry = entries.next()) {
    if (entry->id != idTrackEntry) continue;
    Track track;
    uint64_t type = 0;
    for (reader r(entry->data); auto e = r.next();) {
      switch (e->id) {
        case idTrackNumber:
          track.Number = int64_t(uintOf(e->data));
          break;
        case idTrackType:
          type = uintOf(e->data);
          break;
        case idFlagEnabled:
          track.Enabled = uintOf(e->data) != 0;
          break;
        case idCodecID:
          track.Codec.assign(e->data.begin(), e->data.end());
          track.Codec.resize(track.Codec.find_last_not_of('\0') + 1);
          break;
        case idCodecPrivate:
          track.Private = e->data;
          break;
        case idAudio:
          parseAudio(track, e->data);
          break;
        case idEncodings:
          parseEncodings(track, e->data);
          break;
      }
    }
    if (type == kAudio) file.Tracks.push_back(std::move(track));
  }
  return entries.err();
}

// ---- Blocks ----

class Blocks {
 public:
  Blocks(File& file, size_t size) : file_(file), left_(std::max(size * kMostTimes, kAlways)) {}

  Err parseCluster(Bytes b) {
    for (reader r(b); auto e = r.next();) {
      if (e->id == idSimpleBlock)
        if (Err err = parseBlock(e->data)) return err;
      if (e->id == idBlockGroup)
        if (Err err = parseGroup(e->data)) return err;
    }
    return {};
  }

 private:
  Err parseGroup(Bytes b) {
    const size_t before = file_.Packets.size();
    int64_t discard = 0;
    for (reader r(b); auto e = r.next();) {
      if (e->id == idBlock)
        if (Err err = parseBlock(e->data)) return err;
      if (e->id == idDiscardPadding) discard = intOf(e->data);
    }
    if (discard > 0 && file_.Packets.size() > before) file_.DiscardNS = discard;
    return {};
  }

  // A track's number, two bytes of time, flags, and packets.
  Err parseBlock(Bytes b) {
    const auto track = readSize(b);
    if (!track || int64_t(track->value) != file_.track.Number || b.size() < track->length + 3)
      return {};
    const int lacing = b[track->length + 2] & 6;
    b = b.subspan(track->length + 3);
    if (lacing) return parseLaced(b, lacing);
    return add(b);
  }

  Err parseLaced(Bytes b, int lacing) {
    if (b.empty())
      return Err("a Matroska block has lacing and no frame count: the file is damaged");
    const size_t count = b[0] + 1;
    b = b.subspan(1);
    if (lacing == 4) {
      if (b.size() % count)
        return Err(
            "a Matroska block has fixed lacing and its data does not divide into frames: the file "
            "is damaged");
      for (size_t i = 0; i < count; i++)
        if (Err err = add(b.subspan(i * (b.size() / count), b.size() / count))) return err;
      return {};
    }

    // Sizes of 56 bits add up to more than 64.
    std::vector<__int128> sizes;
    if (Err err = lacing == 2 ? xiphSizes(b, count - 1, sizes) : ebmlSizes(b, count - 1, sizes))
      return err;
    __int128 sum = 0;
    for (__int128 size : sizes) {
      if (size < 0)
        return Err("a Matroska block has a laced frame of negative size: the file is damaged");
      sum += size;
    }
    if (sum > __int128(b.size()))
      return Err("a Matroska block has laced frames longer than the block: the file is damaged");
    for (__int128 size : sizes) {
      if (Err err = add(b.first(size_t(size)))) return err;
      b = b.subspan(size_t(size));
    }
    return add(b);
  }

  static Err xiphSizes(Bytes& b, size_t count, std::vector<__int128>& sizes) {
    size_t at = 0;
    while (sizes.size() < count) {
      __int128 size = 0;
      uint8_t byte;
      do {
        if (at == b.size())
          return Err(
              "a Matroska block has Xiph lacing that runs past its end: the file is damaged");
        size += byte = b[at++];
      } while (byte == 255);
      sizes.push_back(size);
    }
    b = b.subspan(at);
    return {};
  }

  // Each but the first is told by its difference from the one before.
  static Err ebmlSizes(Bytes& b, size_t count, std::vector<__int128>& sizes) {
    while (sizes.size() < count) {
      const auto number = readSize(b);
      if (!number)
        return Err("a Matroska block has EBML lacing that runs past its end: the file is damaged");
      const int64_t middle = (int64_t{1} << (7 * number->length - 1)) - 1;
      sizes.push_back(sizes.empty() ? __int128(number->value)
                                    : sizes.back() + int64_t(number->value) - middle);
      b = b.subspan(number->length);
    }
    return {};
  }

  Err add(Bytes packet) {
    const size_t costs = packet.size() + file_.track.stripped.size() + sizeof packet;
    if (costs > left_) return nopackets();
    left_ -= costs;
    file_.Packets.push_back(packet);
    return {};
  }

  File& file_;
  size_t left_;  // bytes that the packets may still have
};

}  // namespace

std::vector<uint8_t> File::packet(size_t i) const {
  std::vector<uint8_t> whole(track.stripped.begin(), track.stripped.end());
  whole.insert(whole.end(), Packets[i].begin(), Packets[i].end());
  return whole;
}

std::vector<uint8_t> File::joined(Bytes before) const {
  size_t size = before.size();
  for (Bytes packet : Packets) size += track.stripped.size() + packet.size();
  std::vector<uint8_t> all;
  all.reserve(size);
  all.insert(all.end(), before.begin(), before.end());
  for (Bytes packet : Packets) {
    all.insert(all.end(), track.stripped.begin(), track.stripped.end());
    all.insert(all.end(), packet.begin(), packet.end());
  }
  return all;
}

base::Result<File> Open(std::vector<uint8_t> bytes) {
  File file;
  file.bytes = std::move(bytes);
  reader top(file.bytes);
  const auto header = top.next();
  if (!header || header->id != idEBML)
    return Err("this is not a Matroska or WebM file: it does not start with an EBML header");
  const auto segment = top.next();
  if (top.err()) return top.err();
  if (!segment || segment->id != idSegment)
    return Err("the Matroska file has no Segment: it is cut or damaged");

  // The tracks may be described after their packets.
  std::vector<Bytes> clusters;
  const Bytes content = segment->data;
  reader r(content);
  for (;;) {
    const auto e = r.next();
    if (!e) {
      if (!r.err()) break;
      const size_t next = resync(content, r.pos + 1);
      if (next == content.size() && clusters.empty()) return r.err();
      r = reader(content, next);
    } else if (e->id == idTracks) {
      if (Err err = parseTracks(file, e->data)) return err;
    } else if (e->id == idCluster) {
      if (e->unknownLen) {
        reader inner(content, e->dataStart);
        auto next = inner.next();
        while (next && !level1(next->id)) next = inner.next();
        r.pos = next ? next->start : content.size();
      }
      clusters.push_back(content.subspan(e->dataStart, r.pos - e->dataStart));
    }
  }

  const auto track = std::ranges::find(file.Tracks, true, &Track::Enabled);
  if (track == file.Tracks.end())
    return Err(
        "the Matroska file has no audio track (it may be video only): zoruduzo plays the audio "
        "track of a file");
  file.track = *track;
  Blocks blocks(file, file.bytes.size());
  for (Bytes cluster : clusters)
    if (Err err = blocks.parseCluster(cluster)) return err;
  if (file.Packets.empty()) return nopackets();
  return file;
}

}  // namespace zoruduzo::matroska
