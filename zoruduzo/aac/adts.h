// What an AAC stream is decoded with, as ADTS files and MP4 tracks tell it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/error.h"
#include "zoruduzo/internal/mp4/mp4.h"

namespace zoruduzo::aac {

using Bytes = std::span<const uint8_t>;

// An AudioSpecificConfig, or what stands for it.
struct AscInfo {
  int objectType = 0;  // of the core
  int srIndex = 0;     // -1: a rate that is not in the table
  int channels = 0;    // the channel configuration
  bool sbr = false, ps = false;
};
base::Result<AscInfo> audioSpecificConfig(Bytes bytes);

// Each access unit of an ADTS file has such a header before it.
struct AdtsHeader {
  int objectType = 0, srIndex = 0, channelConfig = 0;
  int length = 0;  // of the header and the unit
  int headerLen = 0;
  int blocks = 0;  // access units in the frame
};
std::optional<AdtsHeader> parseADTS(Bytes bytes);

struct AdtsFile {
  AscInfo config;
  std::vector<mp4::Packet> frames;  // the access units
};
base::Result<AdtsFile> openADTS(Bytes data);

}  // namespace zoruduzo::aac
