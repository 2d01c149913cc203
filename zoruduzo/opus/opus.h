// Opus (RFC 6716) in Ogg files: speech and music, mono and stereo.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::opus {

void init();  // registers the format

// The stream of a track that another container holds: its OpusHead, its packets in order, and how
// many samples at 48 kHz to leave out at the end.
format::Result<std::unique_ptr<format::Stream>> FromPackets(
    std::span<const uint8_t> head, std::vector<std::vector<uint8_t>> packets, int64_t discard);

}  // namespace zoruduzo::opus
