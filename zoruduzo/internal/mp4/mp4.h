// The sound track of an MP4 or QuickTime file: where its packets lie, when they play, and
// what their decoder is made from.
//
// Only the tables are read into memory; the packets stay in the source.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "zoruduzo/format/format.h"

namespace zoruduzo::mp4 {

struct Packet {
  int64_t offset = 0;  // in the file; all of it lies there
  int64_t size = 0;
};

struct Track {
  std::string codec;            // "alac" or "mp4a"
  std::vector<uint8_t> config;  // the ALAC magic cookie, or the AudioSpecificConfig
  int64_t timescale = 0;        // units of media time in a second; 0 when nobody says
  std::vector<Packet> packets;  // in decoding order
  std::vector<int64_t> times;   // ALAC: when each packet starts, in media time
  int64_t duration = 0;         // ALAC: media time after the last packet

  // What the file wants to be played, in frames at `rate`: the first one, and how many.
  // INT64_MAX where it sets no limit. Both come from the file, so they may lie beyond the end.
  int64_t skip(int64_t rate) const;
  int64_t limit(int64_t rate) const;

  struct Edit {
    int64_t start = 0, startscale = 1;
    uint64_t length = 0, lengthscale = 1;  // of length 0: up to the end
  } edit;
};

// The first sound track whose tables are sound and whose codec `accept` takes: it sees
// `codec`, `config` and `timescale`, and its error passes the track over. When there is no
// such track, the error is that of the last one.
base::Result<Track> audioTrack(format::ByteSource& source,
                               const std::function<base::Err(const Track&)>& accept = {});

// Fills `bytes` with one packet.
base::Err ReadPacket(format::ByteSource& source, const Packet& packet, std::vector<uint8_t>& bytes);

}  // namespace zoruduzo::mp4
