// Nodes of the tree are folders of nodes or files. A file may be packed, and its node says how
// long it is then. A few bytes can unpack to a thousand times as many, and the events and zones
// that these stand for take much more memory still. Real songs and sounds pack far less well,
// so the limit for all nodes together follows the size of the file.

#include <zlib.h>

#include <algorithm>

#include "base/bytes.h"
#include "base/text.h"
#include "zerovura/music/riff.h"
#include "zerovura/xmf/xmf.h"

namespace zerovura::xmf {
namespace {

using base::Err;
using Bytes = std::span<const uint8_t>;

constexpr uint64_t kMostUnpacked = 64 << 20;  // of a node
constexpr uint64_t kAlways = 4 << 20, kMostTogether = 256 << 20, kBestRatio = 64;
constexpr int kDeepest = 100;

// Numbers have seven bits in each byte, and another byte follows where the eighth is set.
struct Reader {
  Bytes data;
  uint64_t pos = 0;
  bool err = false;  // one could not be read; it was 0

  uint64_t number() {
    uint64_t v = 0;
    for (int i = 0; i < 5 && pos < data.size(); i++) {
      const uint8_t byte = data[pos++];
      v = v << 7 | (byte & 0x7F);
      if (byte < 0x80) return v;
    }
    err = true;
    return 0;
  }
};

class Parser {
 public:
  explicit Parser(const music::Data& data)
      : data_(data), spare_(std::clamp(kBestRatio * data->size(), kAlways, kMostTogether)) {}
  music::Result<File> parse();

 private:
  music::Result<uint64_t> node(uint64_t off, uint64_t end, int depth);
  Err resource(Resource found, bool packed, uint64_t size);
  music::Result<music::Data> unpack(Bytes packed, uint64_t size);

  const music::Data data_;
  File file_;
  uint64_t spare_;  // bytes that nodes may still unpack to
};

music::Result<music::Data> Parser::unpack(Bytes packed, uint64_t size) {
  if (size == 0 || size > std::min(kMostUnpacked, spare_))
    return Err("an XMF node unpacks to a size that cannot be");
  spare_ -= size;
  std::vector<uint8_t> out(size + 1);  // one more shows that there is more
  z_stream z{};
  z.next_in = const_cast<uint8_t*>(packed.data());
  z.avail_in = uInt(std::min<size_t>(packed.size(), UINT32_MAX));
  z.next_out = out.data();
  z.avail_out = uInt(out.size());
  int status = inflateInit(&z);
  if (status == Z_OK) status = inflate(&z, Z_FINISH);
  const std::string why = z.msg ? z.msg : zError(status);
  const bool full = z.avail_out == 0;
  inflateEnd(&z);
  if (status != Z_STREAM_END && !full) return base::errorf("unpacking an XMF node: {}", why);
  if (z.total_out != size) return Err("an XMF node unpacks to another size than it says");
  out.pop_back();
  return music::Data(std::make_shared<const std::vector<uint8_t>>(std::move(out)));
}

Err Parser::resource(Resource found, bool packed, uint64_t size) {
  if (packed) {
    auto data = unpack(found.bytes, size);
    if (!data) return data.err();
    found = {*data, **data};
  }
  if (!file_.DLS.owner && !riff::file(found.bytes, "DLS ").empty()) file_.DLS = found;
  if (!file_.SMF.owner && base::textof(found.bytes).starts_with("MThd")) file_.SMF = found;
  return {};
}

// Gives where the node ends.
music::Result<uint64_t> Parser::node(uint64_t off, uint64_t end, int depth) {
  if (depth > kDeepest) return Err("the XMF file's folders are nested too deep");
  const Bytes data = *data_;
  Reader r{data, off};
  const uint64_t length = r.number();
  if (r.err || length < 1 || off + length > end) return Err("an XMF node runs past its folder");
  end = off + length;

  const uint64_t items = r.number(), header = r.number(), metadata = r.number();
  if (r.err || header < 1 || header > length) return Err("an XMF node's header is damaged");
  const uint64_t contents = off + header;
  r.pos += metadata;

  bool packed = false;
  uint64_t size = 0;
  const uint64_t unpackers = r.number();
  for (const uint64_t last = r.pos + unpackers; !r.err && r.pos < last;) {
    if (const uint64_t unpacker = r.number())
      return base::errorf("an XMF node is packed with unpacker {}: only zlib is known", unpacker);
    const uint64_t standard = r.number();
    if (standard > 1)
      return base::errorf("an XMF node is packed with standard unpacker {}: only zlib is known",
                          standard);
    packed |= standard == 1;
    size = r.number();
  }
  if (r.err || r.pos > contents) return Err("an XMF node's unpackers are damaged");

  r.pos = contents;
  const uint64_t reference = r.number();
  if (r.err || r.pos > end) return Err("an XMF node's reference is damaged");
  if (items) {
    uint64_t at = r.pos;
    for (uint64_t i = 0; i < items; i++) {
      auto next = node(at, end, depth + 1);
      if (!next) return next.err();
      at = *next;
    }
    return end;
  }
  Bytes bytes;
  if (reference == 1) {
    bytes = data.subspan(r.pos, end - r.pos);
  } else if (reference == 2) {
    const uint64_t at = r.number();
    if (r.err || at >= data.size()) return Err("an XMF node points outside the file");
    bytes = data.subspan(at);
  } else {
    return end;
  }
  if (auto err = resource({data_, bytes}, packed, size)) return err;
  return end;
}

music::Result<File> Parser::parse() {
  const Bytes data = *data_;
  const std::string_view text = base::textof(data);
  if (text.size() < 8 || !text.starts_with("XMF_")) return Err("not an XMF file: no XMF_ header");
  file_.Version = text.substr(4, 4);
  Reader r{data, 8};
  if (file_.Version == "2.00") {
    if (data.size() < 16) return Err("the XMF 2.00 header is cut short");
    r.pos = 16;  // behind the kind of file
  } else if (file_.Version != "1.00" && file_.Version != "1.01") {
    return base::errorf("XMF version {}: only 1.00, 1.01 and 2.00 exist",
                        base::quote(file_.Version));
  }
  const uint64_t length = r.number(), metadata = r.number();
  r.pos += metadata;
  const uint64_t start = r.number(), end = r.number();
  if (r.err || length == 0 || start > end || end >= data.size())
    return Err("the XMF file's header is damaged");
  if (auto root = node(start, end + 1, 0); !root) return root.err();
  if (!file_.SMF.owner) return Err("the XMF file has no MIDI file in it");
  return std::move(file_);
}

}  // namespace

music::Result<File> Parse(const music::Data& data) { return Parser(data).parse(); }

}  // namespace zerovura::xmf
