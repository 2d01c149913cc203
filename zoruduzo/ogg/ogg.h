// Ogg pages (RFC 3533): a whole file in memory as the packets of its streams, and packets as
// pages. What is in the packets is the codec's matter.
//
//   auto [packets, err] = ogg::Packets(file);   // good ones come before an error
//
//   ogg::PageWriter pages(serial);
//   pages.Add(header, 0, /*flush=*/true, false);
//   pages.Add(sound, granule, false, /*eos=*/true);
//   sink.Write(pages.Bytes());
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/error.h"

namespace zoruduzo::ogg {

inline constexpr base::ErrorValue ErrNotOgg{
    "this is not an Ogg file: it does not start with a page (OggS)"};

enum Flag : uint8_t {
  Continued = 1,  // begins with more of an earlier page's last packet
  BOS = 2,        // the first page of its stream
  EOS = 4,        // the last
};

struct Page {
  uint8_t Flags = 0;
  int64_t Granule = -1;  // -1: no packet ends here
  uint32_t Serial = 0;   // of the stream
  uint32_t Sequence = 0;
  std::span<const uint8_t> Lacing;  // at most 255
  std::span<const uint8_t> Body;    // as long as their sum

  std::vector<uint8_t> Bytes() const;
};

// The page at the front of `bytes`, into which it points, and its length.
struct FoundPage {
  Page page;
  size_t length;
};
base::Result<FoundPage> ReadPage(std::span<const uint8_t> bytes);

struct Packet {
  std::vector<uint8_t> Data;
  int64_t Granule = -1;  // its page's, for the last one that ends on it; else -1
  uint32_t Serial = 0;
  bool BOS = false;  // the first that ends on the stream's first page
  bool EOS = false;  // the last one on its last page
};

// The packets of all streams, in the order of their ends. A damaged page ends the list, with
// an error. What is missing its end or a part is left out.
struct PacketList {
  std::vector<Packet> packets;
  base::Err err;
};
PacketList Packets(std::span<const uint8_t> file);

// The packets of each stream, in the order of the streams' beginnings. Files that were joined may
// have used the same serial number: then the first page of a stream tells it from the one before.
std::vector<std::vector<Packet>> Streams(std::vector<Packet> packets);

// Builds the pages of one stream.
class PageWriter {
 public:
  explicit PageWriter(uint32_t serial) : serial_(serial) {}

  // `granule` is where the stream stands after this packet. Packets share a page until it
  // has 4096 bytes; `flush` ends it at once, and `eos` the stream.
  void Add(std::span<const uint8_t> packet, int64_t granule, bool flush, bool eos);

  // All finished pages.
  const std::vector<uint8_t>& Bytes() const { return out_; }

 private:
  void append(std::span<const uint8_t> part, uint8_t lacing);
  void emit(bool eos);

  uint32_t serial_, sequence_ = 0;
  std::vector<uint8_t> lacing_, body_;  // of the page that is being built
  int64_t granule_ = -1;                // of the last packet that ends on it
  bool continued_ = false;              // it begins within a packet
  std::vector<uint8_t> out_;
};

}  // namespace zoruduzo::ogg
