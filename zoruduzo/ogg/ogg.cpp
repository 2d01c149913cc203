// A page is a header, a table of up to 255 lacing values, and as many bytes as these add up
// to. Each value is a segment of a packet: 255 says that the packet goes on, anything less
// ends it. So a packet of 255 bytes has the values 255 and 0, and long packets cross pages.

#include "zoruduzo/ogg/ogg.h"

#include <array>
#include <numeric>

#include "base/bytes.h"

namespace zoruduzo::ogg {
namespace {

constexpr size_t kHeader = 27, kFlags = 5, kChecksum = 22, kMostSegments = 255, kFullBody = 4096;

// The polynomial 0x04C11DB7 with the highest bit first, which few others use. Table n has what a
// byte becomes when n others have followed it, so eight go at once.
constexpr auto crcTables = [] {
  std::array<std::array<uint32_t, 256>, 8> tables{};
  for (uint32_t i = 0; i < 256; i++) {
    uint32_t crc = i << 24;
    for (auto& table : tables) {
      for (int bit = 0; bit < 8; bit++) crc = crc << 1 ^ (crc >> 31 ? 0x04C11DB7 : 0);
      table[i] = crc;
    }
  }
  return tables;
}();

uint32_t add(uint32_t crc, std::span<const uint8_t> bytes) {
  for (; bytes.size() >= 8; bytes = bytes.subspan(8)) {
    const uint64_t next = base::be<uint64_t>(bytes.data()) ^ uint64_t(crc) << 32;
    crc = 0;
    for (int i = 0; i < 8; i++) crc ^= crcTables[i][next >> 8 * i & 255];
  }
  for (uint8_t byte : bytes) crc = crc << 8 ^ crcTables[0][crc >> 24 ^ byte];
  return crc;
}

// Of a whole page, whose own checksum counts as zeros.
uint32_t checksum(std::span<const uint8_t> page) {
  constexpr uint8_t zeros[4] = {};
  return add(add(add(0, page.first(kChecksum)), zeros), page.subspan(kChecksum + 4));
}

// The page at the front, which is whole.
Page split(std::span<const uint8_t> bytes) {
  base::ByteReader r(bytes.subspan(kFlags));
  Page page;
  page.Flags = r.u8();
  page.Granule = int64_t(r.le<uint64_t>());
  page.Serial = r.le<uint32_t>();
  page.Sequence = r.le<uint32_t>();
  page.Lacing = bytes.subspan(kHeader, bytes[kHeader - 1]);
  page.Body = bytes.subspan(kHeader + page.Lacing.size(),
                            std::accumulate(page.Lacing.begin(), page.Lacing.end(), size_t(0)));
  return page;
}

// The part of a packet that goes on behind this page.
std::span<const uint8_t> unfinished(const Page& page) {
  const auto end = std::find_if(page.Lacing.rbegin(), page.Lacing.rend(),
                                [](uint8_t length) { return length < 255; });
  return page.Body.last(255 * (end - page.Lacing.rbegin()));
}

}  // namespace

std::vector<uint8_t> Page::Bytes() const {
  base::ByteWriter w;
  w.text("OggS").le<uint8_t>(0).le<uint8_t>(Flags).le<uint64_t>(Granule);
  w.le<uint32_t>(Serial).le<uint32_t>(Sequence).le<uint32_t>(0);
  w.le<uint8_t>(uint8_t(Lacing.size())).add(Lacing).add(Body);
  base::putle(w.bytes.data() + kChecksum, checksum(w.bytes));
  return std::move(w.bytes);
}

base::Result<FoundPage> ReadPage(std::span<const uint8_t> bytes) {
  if (bytes.size() < kHeader || std::memcmp(bytes.data(), "OggS", 4) != 0) return ErrNotOgg;
  if (bytes[4] != 0)
    return base::errorf("the Ogg page is of version {}: only version 0 is known", bytes[4]);
  const size_t start = kHeader + bytes[26];
  if (bytes.size() < start)
    return base::Err("the Ogg file ends in the middle of a page header (it is cut or damaged)");
  const auto lacing = bytes.subspan(kHeader, bytes[26]);
  const size_t total = std::accumulate(lacing.begin(), lacing.end(), start);
  if (bytes.size() < total)
    return base::Err("the Ogg file ends in the middle of a page (it is cut or damaged)");

  const Page page = split(bytes);
  if (base::le<uint32_t>(&bytes[kChecksum]) != checksum(bytes.first(total)))
    return base::errorf("the Ogg page {} has a wrong checksum (the file is damaged)",
                        page.Sequence);
  return FoundPage{page, total};
}

// ---- Streams ----

StreamList Streams(std::vector<uint8_t> bytes) {
  StreamList list;
  auto file = std::make_shared<Stream::File>();
  file->bytes = std::move(bytes);
  auto& pages = file->pages;
  const std::span<const uint8_t> all = file->bytes;
  for (size_t at = 0; at < all.size();) {
    const auto found = ReadPage(all.subspan(at));
    if (!found) {
      list.err = found.err();
      break;
    }
    pages.push_back({found->page.Serial, uint32_t(at), 0});
    at += found->length;
  }
  std::ranges::sort(pages, {}, [](auto& page) { return std::pair(page.serial, page.at); });

  auto begins = [&](size_t i) {
    return i == 0 || pages[i].serial != pages[i - 1].serial || all[pages[i].at + kFlags] & BOS;
  };
  size_t count = 0;
  for (size_t i = 0; i < pages.size(); i++) count += begins(i);
  list.streams.reserve(count);
  for (size_t i = 0; i < pages.size();) {
    Stream stream;
    stream.file_ = file;
    stream.first_ = uint32_t(i);
    do {
      pages[i].before = stream.size_;
      for (uint8_t length : stream.page(i).Lacing) stream.size_ += length < 255;
    } while (++i < pages.size() && !begins(i));
    stream.end_ = uint32_t(i);
    if (stream.size_ > 0) list.streams.push_back(std::move(stream));
  }
  std::ranges::sort(list.streams, {}, [&](auto& stream) { return pages[stream.first_].at; });
  return list;
}

Page Stream::page(size_t i) const {
  return split(std::span(file_->bytes).subspan(file_->pages[i].at));
}

Stream Stream::After(size_t n) const {
  Stream rest = *this;
  rest.skipped_ += uint32_t(n);
  return rest;
}

Packet Stream::operator[](size_t i) const {
  const auto& pages = file_->pages;
  const auto number = uint32_t(i + skipped_);
  const auto after = std::upper_bound(pages.begin() + first_, pages.begin() + end_, number,
                                      [](uint32_t n, auto& page) { return n < page.before; });
  const size_t at = after - pages.begin() - 1;  // the page that it ends on
  const Page last = page(at);

  size_t from = 0, segment = 0;
  for (uint32_t before = number - pages[at].before; before > 0; segment++) {
    from += last.Lacing[segment];
    before -= last.Lacing[segment] < 255;
  }
  const bool first = segment == 0;
  size_t to = from;
  do to += last.Lacing[segment];
  while (last.Lacing[segment++] == 255);

  Packet packet;
  packet.Data = last.Body.subspan(from, to - from);
  if (number + 1 == (at + 1 < end_ ? pages[at + 1].before : size_)) {
    packet.Granule = last.Granule;
    packet.EOS = last.Flags & EOS;
  }
  if (!first || !(last.Flags & Continued)) return packet;

  // Back to where it begins, and forth again.
  size_t begin = at, length = packet.Data.size();
  bool more = true;
  while (more && begin > first_) {
    const Page before = page(--begin);
    length += unfinished(before).size();
    more = before.Flags & Continued && pages[begin].before == pages[begin + 1].before;
  }
  packet.joined.reserve(length);
  auto append = [&](auto part) {
    packet.joined.insert(packet.joined.end(), part.begin(), part.end());
  };
  for (; begin < at; begin++) append(unfinished(page(begin)));
  append(packet.Data);
  packet.Data = packet.joined;
  return packet;
}

void Timeline::Add(int64_t length) {
  if (size_ > 0 && size_ % kApart == 0) kept_.push_back(end_);
  size_++;
  end_ += length;
}

// ---- Writing ----

void PageWriter::append(std::span<const uint8_t> part, uint8_t lacing) {
  body_.insert(body_.end(), part.begin(), part.end());
  lacing_.push_back(lacing);
}

void PageWriter::Add(std::span<const uint8_t> packet, int64_t granule, bool flush, bool eos) {
  for (; packet.size() >= 255; packet = packet.subspan(255)) {
    append(packet.first(255), 255);
    if (lacing_.size() < kMostSegments) continue;
    emit(false);
    continued_ = true;
  }
  append(packet, uint8_t(packet.size()));
  granule_ = granule;
  if (flush || eos || lacing_.size() == kMostSegments || body_.size() >= kFullBody) emit(eos);
}

void PageWriter::emit(bool eos) {
  const Page page{
      .Flags = uint8_t((sequence_ ? 0 : BOS) | (continued_ ? Continued : 0) | (eos ? EOS : 0)),
      .Granule = granule_,
      .Serial = serial_,
      .Sequence = sequence_++,
      .Lacing = lacing_,
      .Body = body_};
  const std::vector<uint8_t> bytes = page.Bytes();
  out_.insert(out_.end(), bytes.begin(), bytes.end());
  lacing_.clear();
  body_.clear();
  granule_ = -1;
  continued_ = false;
}

}  // namespace zoruduzo::ogg
