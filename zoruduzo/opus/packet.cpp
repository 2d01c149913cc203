// Frames stand one after the other behind a header of a byte or more. Only as many lengths as are
// needed are written: the last frame takes what is left, and equal ones share it.
//
// All lengths are checked here, so that decoders get frames that are there.

#include "zoruduzo/opus/packet.h"

#include <numeric>

namespace zoruduzo::opus {

std::string_view String(Mode mode) {
  constexpr std::string_view names[] = {"SILK", "hybrid", "CELT"};
  return names[size_t(mode)];
}

std::string_view String(Bandwidth bandwidth) {
  constexpr std::string_view names[] = {"narrowband", "mediumband", "wideband", "super wideband",
                                        "fullband"};
  return names[size_t(bandwidth)];
}

namespace {

constexpr size_t kMostBytes = 1275;
constexpr int kMostSamples = 5760;

template <class... T>
base::Err damaged(fmt::format_string<T...> reason, T&&... args) {
  return base::Err(
      fmt::format("{}: {}", errPacket.text, fmt::format(reason, std::forward<T>(args)...)),
      errPacket);
}

void describe(Packet& p, uint8_t toc) {
  const int c = toc >> 3;
  if (c < 12) {
    p.Mode = Mode::SILK;
    p.Bandwidth = Bandwidth(c / 4);
    p.FrameSize = c % 4 == 0 ? 480 : 960 * (c % 4);
  } else if (c < 16) {
    p.Mode = Mode::hybrid;
    p.Bandwidth = c < 14 ? Bandwidth::superWideband : Bandwidth::fullband;
    p.FrameSize = 480 << c % 2;
  } else {
    constexpr Bandwidth widths[] = {Bandwidth::narrowband, Bandwidth::wideband,
                                    Bandwidth::superWideband, Bandwidth::fullband};
    p.Mode = Mode::CELT;
    p.Bandwidth = widths[(c - 16) / 4];
    p.FrameSize = 120 << c % 4;
  }
  p.Stereo = toc & 4;
}

// Takes a frame's length from the front, or gives false.
bool takeLength(std::span<const uint8_t>& b, size_t& length) {
  if (b.empty() || (b[0] >= 252 && b.size() < 2)) return false;
  length = b[0];
  if (b[0] >= 252) length += 4u * b[1];
  b = b.subspan(b[0] >= 252 ? 2 : 1);
  return true;
}

// The lengths of a packet with any number of frames; b shrinks to these frames.
base::Result<std::vector<size_t>> manyLengths(Packet& p, std::span<const uint8_t>& b) {
  if (b.empty()) return damaged("it has no frame count byte");
  const int flags = b[0], count = flags & 63;
  b = b.subspan(1);
  if (count == 0 || count * p.FrameSize > kMostSamples)
    return damaged("{} frames of {} samples make no packet of 1 to 120 ms", count, p.FrameSize);

  if (flags & 64) {
    size_t padding = 0;
    for (int byte = 255; byte == 255;) {
      if (b.empty()) return damaged("the padding length runs past the end");
      byte = b[0];
      padding += size_t(byte == 255 ? 254 : byte);
      b = b.subspan(1);
    }
    if (padding > b.size()) return damaged("the padding is longer than the packet");
    p.Padding = int(padding);
    b = b.first(b.size() - padding);
  }

  std::vector<size_t> lengths(size_t(count), b.size() / size_t(count));
  if (flags & 128) {
    for (int i = 0; i + 1 < count; i++)
      if (!takeLength(b, lengths[size_t(i)]))
        return damaged("a frame length is bad or runs past the end");
    const size_t others = std::accumulate(lengths.begin(), lengths.end() - 1, size_t(0));
    if (others > b.size() || b.size() - others > kMostBytes)
      return damaged("the frame lengths do not fit the packet");
    lengths.back() = b.size() - others;
  } else if (b.size() % size_t(count) != 0 || lengths[0] > kMostBytes) {
    return damaged("{} constant frames do not divide the {} bytes", count, b.size());
  }
  return lengths;
}

}  // namespace

base::Result<Packet> ParsePacket(std::span<const uint8_t> b) {
  if (b.empty()) return damaged("it has no bytes");
  Packet p;
  describe(p, b[0]);
  const int code = b[0] & 3;
  b = b.subspan(1);

  std::vector<size_t> lengths;
  switch (code) {
    case 0:
      lengths = {b.size()};
      break;
    case 1:
      if (b.size() % 2 != 0 || b.size() / 2 > kMostBytes)
        return damaged("two equal frames do not divide the {} bytes", b.size());
      lengths = {b.size() / 2, b.size() / 2};
      break;
    case 2: {
      size_t first;
      if (!takeLength(b, first) || first > b.size())
        return damaged("the length of the first frame does not fit");
      lengths = {first, b.size() - first};
      break;
    }
    default: {
      auto many = manyLengths(p, b);
      if (!many) return many.err();
      lengths = std::move(*many);
    }
  }
  for (size_t length : lengths) {
    if (length > kMostBytes) return damaged("a frame is longer than 1275 bytes");
    p.Frames.push_back(b.first(length));
    b = b.subspan(length);
  }
  return p;
}

int PromisedSamples(std::span<const uint8_t> b) {
  if (b.empty()) return 0;
  Packet p;
  describe(p, b[0]);
  const int code = b[0] & 3, many = b.size() > 1 ? b[1] & 63 : 0;
  return p.FrameSize * (code == 0 ? 1 : code == 3 ? many : 2);
}

}  // namespace zoruduzo::opus
