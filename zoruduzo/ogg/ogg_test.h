// What tests want of Ogg files.
#pragma once

#include "zoruduzo/ogg/ogg.h"

namespace zoruduzo::ogg {

inline std::vector<uint8_t> BytesOf(const Packet& packet) {
  return {packet.Data.begin(), packet.Data.end()};
}

inline std::vector<std::vector<uint8_t>> PacketsOf(const Stream& stream) {
  std::vector<std::vector<uint8_t>> packets;
  for (size_t i = 0; i < stream.size(); i++) packets.push_back(BytesOf(stream[i]));
  return packets;
}

}  // namespace zoruduzo::ogg
