// An ASF file is a header of objects, each with its identifier and size, and then a data object
// of packets that all have one size. A packet has payloads of any stream. What an encoder made
// at once, a media object, may go through several packets, as fragments that tell their place
// in it. Of these, only complete runs from the front are of use.
//
// Nearly each field of a packet has a width of its own: flags in front tell 0, 1, 2 or 4 bytes.

#include "zoruduzo/wma/asf.h"

#include <algorithm>
#include <optional>

#include "base/bytes.h"

namespace zoruduzo::wma {
namespace {

using base::ByteReader;
using base::leat;

constexpr size_t kObject = 24;  // an identifier and a size
constexpr size_t kHeader = 30;  // with the number of objects
constexpr size_t kData = 50;    // with what stands before the packets
constexpr uint32_t kMostPacket = 1 << 20;

bool has(std::span<const uint8_t> d, size_t at, std::span<const uint8_t> guid) {
  return std::ranges::equal(d.subspan(at, guid.size()), guid);
}

// ---- The header ----

struct Header {
  WaveFormat wf;
  int stream = -1;
  uint32_t packetSize = 0;
  size_t size = 0;
};

Err readStream(std::span<const uint8_t> body, Header& header) {
  const uint32_t length = leat<uint32_t>(body, 40);
  if (length < 18 || length > body.size() - 54)
    return Err("the ASF audio stream has a wrong format size (the file is damaged)");
  header.stream = leat<uint16_t>(body, 48) & 0x7F;

  ByteReader r(body.subspan(54, length));
  WaveFormat& wf = header.wf;
  wf.tag = r.le<uint16_t>();
  wf.channels = r.le<uint16_t>();
  wf.sampleRate = r.le<uint32_t>();
  wf.avgBytes = r.le<uint32_t>();
  wf.blockAlign = r.le<uint16_t>();
  wf.bits = r.le<uint16_t>();
  const size_t extra = r.le<uint16_t>();
  const auto bytes = r.take(std::min(extra, r.left()));
  wf.extra.assign(bytes.begin(), bytes.end());
  return {};
}

Result<Header> readHeader(std::span<const uint8_t> d) {
  if (d.size() < kHeader || !has(d, 0, guidHeader)) return errNotASF;
  const uint64_t size = leat<uint64_t>(d, 16);
  if (size < kHeader || size > d.size())
    return Err("the ASF header is longer than the file (the file is cut or damaged)");

  Header header{.size = size_t(size)};
  d = d.first(header.size);
  size_t pos = kHeader;
  for (uint32_t count = leat<uint32_t>(d, 24); count > 0 && pos + kObject <= d.size(); count--) {
    const uint64_t length = leat<uint64_t>(d, pos + 16);
    if (length < kObject || length > d.size() - pos)
      return Err("an ASF header object has a wrong size (the file is damaged)");
    const auto body = d.subspan(pos + kObject, length - kObject);
    if (body.size() >= 72 && has(d, pos, guidFileProps)) {
      header.packetSize = leat<uint32_t>(body, 68);
    } else if (body.size() >= 72 && has(d, pos, guidStreamProp) && has(body, 0, guidAudio) &&
               header.stream < 0) {
      if (Err err = readStream(body, header)) return err;
    }
    pos += length;
  }
  if (header.stream < 0) return Err("the ASF file has no audio stream");
  if (header.packetSize == 0 || header.packetSize > kMostPacket)
    return base::errorf("the ASF file says a packet size of {}: the file is damaged",
                        header.packetSize);
  return header;
}

// ---- Packets ----

Result<std::span<const uint8_t>> findPackets(std::span<const uint8_t> d, size_t pos) {
  while (pos + kData <= d.size()) {
    const uint64_t size = leat<uint64_t>(d, pos + 16), left = d.size() - pos;
    if (has(d, pos, guidData))
      return d.subspan(pos + kData, (size > kData && size <= left ? size : left) - kData);
    if (size < kObject || size > left) break;
    pos += size;
  }
  return Err("the ASF file has no data object");
}

struct Payload {
  uint32_t num = 0, offset = 0;
  std::span<const uint8_t> data;
  bool compressed = false;  // several small objects, each behind a byte with its length
};

uint32_t field(ByteReader& r, int code) {
  switch (code & 3) {
    case 0:
      return 0;
    case 1:
      return r.u8();
    case 2:
      return r.le<uint16_t>();
  }
  return r.le<uint32_t>();
}

bool wellFormed(std::span<const uint8_t> compressed) {
  ByteReader r(compressed);
  while (r.left() > 0) r.skip(r.u8());
  return !r.truncated();
}

// The payloads of one stream; nothing when the packet is damaged.
std::optional<std::vector<Payload>> parsePacket(std::span<const uint8_t> p, int stream) {
  ByteReader r(p);
  int widths = r.u8();
  if (widths & 0x80) {  // error correction stands in front
    r.skip(widths & 0x0F);
    widths = r.u8();
  }
  const int properties = r.u8();
  const uint32_t length = field(r, widths >> 5);
  field(r, widths >> 1);
  const uint32_t padding = field(r, widths >> 3);
  r.skip(6);
  const size_t filled = length ? length : p.size();
  if (r.truncated() || filled > p.size() || padding > filled || filled - padding < r.position())
    return {};
  const size_t size = filled - padding;

  const bool several = widths & 1;
  const int counts = several ? r.u8() : 1;
  if (r.truncated()) return {};
  std::vector<Payload> payloads;
  for (int count = counts & 0x3F; count > 0; count--) {
    if (r.position() >= size) return {};
    const int number = r.u8() & 0x7F;
    Payload payload;
    payload.num = field(r, properties >> 4);
    payload.offset = field(r, properties >> 2);
    const uint32_t replicated = field(r, properties);
    r.skip(replicated);
    if (r.truncated() || r.position() > size) return {};
    const size_t n = several ? field(r, counts >> 6) : size - r.position();
    payload.data = r.take(n);
    if (r.truncated() || r.position() > size) return {};
    if (number != stream) continue;
    payload.compressed = replicated == 1;
    if (payload.compressed && !wellFormed(payload.data)) return {};
    payloads.push_back(payload);
  }
  return payloads;
}

// ---- Media objects ----

// They are put together at the front of the file: what has been read of it has more bytes.
class Objects {
 public:
  explicit Objects(Bytes& file) : file_(file) {}
  std::vector<size_t> ends;  // of each object

  void close() {
    if (std::exchange(open_, false)) ends.push_back(size_);
  }
  void add(const Payload& p) {
    if (p.compressed) {
      close();
      for (ByteReader r(p.data); r.left() > 0; ends.push_back(size_)) append(r.take(r.u8()));
    } else if (p.offset == 0) {
      close();
      open_ = true;
      num_ = p.num;
      append(p.data);
    } else if (open_ && p.num == num_ && p.offset == length()) {
      append(p.data);
    } else {
      close();
    }
  }

 private:
  void append(std::span<const uint8_t> data) {
    base::putbytes(file_.data() + size_, data);
    size_ += data.size();
  }
  size_t length() const { return size_ - (ends.empty() ? 0 : ends.back()); }

  Bytes& file_;
  size_t size_ = 0;
  bool open_ = false;  // the last object may go on
  uint32_t num_ = 0;
};

}  // namespace

Result<AsfFile> parseASF(Bytes d) {
  auto header = readHeader(d);
  if (!header) return header.err();
  auto packets = findPackets(d, header->size);
  if (!packets) return packets.err();

  Objects objects(d);
  for (auto left = *packets; left.size() >= 2;) {
    const auto packet = left.first(std::min<size_t>(left.size(), header->packetSize));
    left = left.subspan(packet.size());
    if (auto payloads = parsePacket(packet, header->stream)) {
      for (const Payload& p : *payloads) objects.add(p);
    } else {
      objects.close();
    }
  }
  objects.close();

  AsfFile file{std::move(header->wf), {}, std::make_unique<Bytes>(std::move(d))};
  const size_t align = size_t(file.wf.blockAlign);
  size_t start = 0;
  for (size_t end : objects.ends) {
    const size_t size = end - start;
    const size_t unit = align > 0 && size % align == 0 ? align : size;
    for (; start < end; start += unit) file.units.push_back(Unit(*file.bytes).subspan(start, unit));
  }
  return file;
}

}  // namespace zoruduzo::wma
