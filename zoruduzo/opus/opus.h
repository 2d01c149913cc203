// Opus (RFC 6716) in Ogg files: speech and music, mono and stereo.
#pragma once

#include <functional>

#include "zoruduzo/format/format.h"

namespace zoruduzo::opus {

void init();  // registers the format

// The stream of a track that another container holds: its OpusHead, how many packets it has and a
// function that gives them, and how many samples at 48 kHz to leave out at the end.
format::Result<std::unique_ptr<format::Stream>> FromPackets(
    std::span<const uint8_t> head, size_t count,
    const std::function<std::vector<uint8_t>(size_t)>& packetat, int64_t discard);

}  // namespace zoruduzo::opus
