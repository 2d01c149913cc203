// The headers of Opus in Ogg files (RFC 7845), and the streams of such a file.
#pragma once

#include <deque>
#include <map>
#include <string>

#include "base/error.h"
#include "zoruduzo/ogg/ogg.h"

namespace zoruduzo::opus {

inline constexpr base::ErrorValue errNotOpus{"the Ogg stream is not Opus"};

struct Head {  // the ID header
  int Version = 1;
  int Channels = 0;
  int PreSkip = 0;    // samples at 48 kHz that are decoded but not heard
  int InputRate = 0;  // of the sound before it was encoded, which matters to nobody
  int GainQ8 = 0;     // dB, in 1/256
  int Family = 0;     // 0: mono or stereo
  int Streams = 0, Coupled = 0;
  std::vector<uint8_t> ChannelMap;
};
base::Result<Head> ReadHead(std::span<const uint8_t> bytes);

using TagMap = std::map<std::string, std::vector<std::string>>;  // by key in upper case
struct Tags {
  std::string Vendor;
  TagMap Values;
};
// `room` is how many comments may still be kept. Small ones take ten times their bytes.
base::Result<Tags> ReadTags(std::span<const uint8_t> bytes, int& room);

struct Link {
  opus::Head Head;
  std::string Vendor;
  TagMap Tags;
  ogg::Stream Packets;  // those with sound
};
using Links = std::deque<Link>;  // a file may have many, and these never move
// All Opus streams of a file, in order. What comes behind a damaged page is missing.
base::Result<Links> Open(std::vector<uint8_t> file);

}  // namespace zoruduzo::opus
