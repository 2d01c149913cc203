// Ogg pages (RFC 3533): a whole file in memory as the packets of its streams, and packets as
// pages. What is in the packets is the codec's matter.
//
//   auto [streams, err] = ogg::Streams(std::move(file));   // good ones come before an error
//   for (size_t i = 0; i < streams[0].size(); i++) play(streams[0][i].Data);
//
//   ogg::PageWriter pages(serial);
//   pages.Add(header, 0, /*flush=*/true, false);
//   pages.Add(sound, granule, false, /*eos=*/true);
//   sink.Write(pages.Bytes());
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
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
  std::span<const uint8_t> Data;
  int64_t Granule = -1;  // its page's, for the last one that ends on it; else -1
  bool EOS = false;      // the last one on its stream's last page

  std::vector<uint8_t> joined;  // holds Data when the packet crosses pages

  Packet() = default;
  Packet(Packet&&) = default;  // Data stays true, as it would not in a copy
  Packet& operator=(Packet&&) = default;
};

// The packets of one stream, each found in the file when it is asked for: as many as there are
// bytes would not fit into memory in any other form. The file stays there as long as one of its
// streams. Any number of tasks may read.
class Stream {
 public:
  size_t size() const { return size_ - skipped_; }
  Packet operator[](size_t i) const;  // valid as long as a stream of the file
  // The same without the first n packets. There are at least so many.
  Stream After(size_t n) const;

 private:
  friend struct StreamList Streams(std::vector<uint8_t> file);
  struct PlacedPage {
    uint32_t serial;
    uint32_t at;      // its place in the file
    uint32_t before;  // packets of its stream that end on earlier pages
  };
  struct File {
    std::vector<uint8_t> bytes;
    std::vector<PlacedPage> pages;  // stream by stream
  };
  Page page(size_t i) const;

  std::shared_ptr<const File> file_;
  uint32_t first_ = 0, end_ = 0;  // pages
  uint32_t size_ = 0, skipped_ = 0;
};

// The streams of a file of less than 4 GiB, in the order of their beginnings. Files that were
// joined may have used the same serial number: then the first page of a stream tells it from the
// one before.
//
// A damaged page ends the list, with an error. What is missing its end or a part is left out,
// and so are streams without packets.
struct StreamList {
  std::vector<Stream> streams;
  base::Err err;
};
StreamList Streams(std::vector<uint8_t> file);

// Where packets begin that tell how long they sound. Only every 64th place is kept, and the
// others are counted from there.
class Timeline {
 public:
  void Add(int64_t length);             // of the next packet
  int64_t end() const { return end_; }  // of the last one

  struct Place {
    size_t packet = 0;
    int64_t start = 0;
  };
  // The last packet that begins at `position` or before, else the first one. length(i) tells
  // that of packet i again.
  template <typename Length>
  Place Find(int64_t position, Length length) const {
    const size_t kept = std::ranges::upper_bound(kept_, position) - kept_.begin();
    Place place{kept * kApart, kept ? kept_[kept - 1] : 0};
    while (place.packet + 1 < size_) {
      const int64_t next = place.start + length(place.packet);
      if (next > position) break;
      place = {place.packet + 1, next};
    }
    return place;
  }

 private:
  static constexpr size_t kApart = 64;
  std::vector<int64_t> kept_;  // of the packets 64, 128 ...
  size_t size_ = 0;
  int64_t end_ = 0;
};

// Builds the pages of one stream.
class PageWriter {
 public:
  explicit PageWriter(uint32_t serial) : serial_(serial) {}

  // `granule` is where the stream stands after this packet. Packets share a page until it
  // has 4096 bytes; `flush` ends it at once, and `eos` the stream.
  void Add(std::span<const uint8_t> packet, int64_t granule, bool flush, bool eos);

  // All finished pages.
  const std::vector<uint8_t>& Bytes() const& { return out_; }
  std::vector<uint8_t> Bytes() && { return std::move(out_); }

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
