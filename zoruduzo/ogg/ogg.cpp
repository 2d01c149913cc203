// A page is a header, a table of up to 255 lacing values, and as many bytes as these add up
// to. Each value is a segment of a packet: 255 says that the packet goes on, anything less
// ends it. So a packet of 255 bytes has the values 255 and 0, and long packets cross pages.

#include "zoruduzo/ogg/ogg.h"

#include <array>
#include <map>
#include <numeric>

#include "base/bytes.h"

namespace zoruduzo::ogg {
namespace {

constexpr size_t kHeader = 27, kChecksum = 22, kMostSegments = 255, kFullBody = 4096;

// The polynomial 0x04C11DB7 with the highest bit first, which few others use.
constexpr std::array<uint32_t, 256> crcTable = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 0; i < 256; i++) {
    table[i] = i << 24;
    for (int bit = 0; bit < 8; bit++) table[i] = table[i] << 1 ^ (table[i] >> 31 ? 0x04C11DB7 : 0);
  }
  return table;
}();

uint32_t add(uint32_t crc, std::span<const uint8_t> bytes) {
  for (uint8_t byte : bytes) crc = crc << 8 ^ crcTable[crc >> 24 ^ byte];
  return crc;
}

// Of a whole page, whose own checksum counts as zeros.
uint32_t checksum(std::span<const uint8_t> page) {
  constexpr uint8_t zeros[4] = {};
  return add(add(add(0, page.first(kChecksum)), zeros), page.subspan(kChecksum + 4));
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

  base::ByteReader r(bytes.subspan(5));
  Page page;
  page.Flags = r.u8();
  page.Granule = int64_t(r.le<uint64_t>());
  page.Serial = r.le<uint32_t>();
  page.Sequence = r.le<uint32_t>();
  page.Lacing = lacing;
  page.Body = bytes.subspan(start, total - start);
  if (r.le<uint32_t>() != checksum(bytes.first(total)))
    return base::errorf("the Ogg page {} has a wrong checksum (the file is damaged)",
                        page.Sequence);
  return FoundPage{page, total};
}

PacketList Packets(std::span<const uint8_t> file) {
  std::vector<Packet> packets;
  std::map<uint32_t, std::vector<uint8_t>> unfinished;  // by serial number
  while (!file.empty()) {
    auto found = ReadPage(file);
    if (!found) return {std::move(packets), found.err()};
    const Page& page = found->page;
    std::vector<uint8_t>& packet = unfinished[page.Serial];
    if (!(page.Flags & Continued)) packet.clear();

    const size_t before = packets.size();
    auto body = page.Body;
    for (uint8_t length : page.Lacing) {
      packet.insert(packet.end(), body.begin(), body.begin() + length);
      body = body.subspan(length);
      if (length == 255) continue;
      packets.push_back({.Data = std::move(packet), .Serial = page.Serial});
      packet.clear();
    }
    if (packets.size() > before) {
      packets[before].BOS = page.Flags & BOS;
      packets.back().EOS = page.Flags & EOS;
      packets.back().Granule = page.Granule;
    }
    file = file.subspan(found->length);
  }
  return {std::move(packets), {}};
}

std::vector<std::vector<Packet>> Streams(std::vector<Packet> packets) {
  std::vector<std::vector<Packet>> streams;
  std::map<uint32_t, size_t> current;  // by serial number
  for (Packet& packet : packets) {
    auto [at, fresh] = current.try_emplace(packet.Serial, streams.size());
    if (fresh || packet.BOS) {
      at->second = streams.size();
      streams.emplace_back();
    }
    streams[at->second].push_back(std::move(packet));
  }
  return streams;
}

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
