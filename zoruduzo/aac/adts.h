// What an AAC stream is decoded with, as ADTS files and MP4 tracks tell it.
#pragma once

#include <cstdint>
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

struct AdtsFile {
  AscInfo config;
  std::vector<mp4::Packet> frames;  // the access units
};
base::Result<AdtsFile> openADTS(Bytes data);

}  // namespace zoruduzo::aac
