// An AIFF file is a row of chunks, each with a name and a length. "COMM" says how the samples
// lie and "SSND" holds them; either may come first. AIFF-C adds to "COMM" a name of four
// letters for the kind of sample, so floats are written that way. All numbers have their
// most significant byte first, and the sample rate is a float of 80 bits.

#include "zoruduzo/aiff/aiff.h"

#include <bit>
#include <cmath>

#include "base/bytes.h"
#include "base/text.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/internal/rawpcm/rawpcm.h"

namespace zoruduzo::aiff {
namespace {

using namespace format;
using base::errorf;
using rawpcm::Layout;

constexpr uint32_t aifcVersion1 = 0xA2805140;
// Stays 255 below the largest 32-bit number, because the length of FORM also counts up to 84 bytes
// of headers and a padding byte.
constexpr int64_t kMostBytes = 0xFFFFFF00;  // of samples

using base::textof;

// ---- The 80-bit float ----

double extended(std::span<const uint8_t> b) {
  // The top bit is the sign, the next 15 are the exponent with 16383 added, and the mantissa has
  // 63 bits after its point: 16383 + 63 = 16446. With 0x400B and 0xFA00 << 48 this is 0xFA00 *
  // 2^48 * 2^-51 = 8000. An exponent too large for a double gives infinity, which parseComm
  // refuses.
  const int head = base::be<uint16_t>(b.data());
  const double value =
      std::ldexp(double(base::be<uint64_t>(b.data() + 2)), (head & 0x7FFF) - 16446);
  return head & 0x8000 ? -value : value;
}

void putExtended(base::ByteWriter& w, uint32_t v) {
  // 44100 has 48 leading zeros in 64 bits, so its exponent is 16383 + 63 - 48 = 0x400E and its
  // mantissa 0xAC44 << 48. Zero would need a shift by 64, which C++ leaves undefined, so it is a
  // case of its own.
  const int zeros = std::countl_zero(uint64_t{v});
  w.be<uint16_t>(v ? 16383 + 63 - zeros : 0).be<uint64_t>(v ? uint64_t{v} << zeros : 0);
}

// ---- Reading ----

Result<Layout> aifcLayout(std::string_view kind, int64_t bits) {
  // Samples take whole bytes: 12 bits lie in 2 and 20 in 3.
  const int64_t width = (bits + 7) / 8;
  if (kind == "NONE" || kind == "twos") return Layout{rawpcm::Signed, width, true};
  if (kind == "sowt") return Layout{rawpcm::Signed, width, false};
  if (kind == "in24") return Layout{rawpcm::Signed, 3, true};
  if (kind == "in32") return Layout{rawpcm::Signed, 4, true};
  if (kind == "raw ") return Layout{rawpcm::Unsigned, 1};
  if (kind == "fl32" || kind == "FL32") return Layout{rawpcm::Float, 4, true};
  if (kind == "fl64" || kind == "FL64") return Layout{rawpcm::Float, 8, true};
  if (kind == "alaw" || kind == "ALAW") return Layout{rawpcm::ALaw, 1};
  if (kind == "ulaw" || kind == "ULAW") return Layout{rawpcm::MuLaw, 1};
  return errorf(
      "the AIFF-C file is {} coded, which this reader does not read: convert it with another "
      "program",
      base::quote(kind));
}

struct Comm {
  Info info;  // Frames as declared
  Layout layout;
};

// Takes the fields in the order they lie in. The caller has checked that the body has at least 18
// bytes, or 22 for AIFF-C.
Result<Comm> parseComm(std::span<const uint8_t> body, bool aifc) {
  base::ByteReader r(body);
  Info info;
  info.Channels = r.be<uint16_t>();
  info.Frames = r.be<uint32_t>();
  info.Bits = r.be<uint16_t>();
  const double rate = extended(r.take(10));
  if (!(rate >= 1 && rate <= 20'000'000))
    return errorf("the AIFF file has a sample rate of {} Hz", base::shortest(rate));
  info.SampleRate = std::llround(rate);

  const std::string_view kind = aifc ? textof(r.take(4)) : "NONE";
  const bool integers = kind == "NONE" || kind == "twos" || kind == "sowt";
  // These kinds get their width from the declared bits, and a width of 0 would make Decode divide
  // by zero. The float kinds ignore the number, so an fl32 file may declare 0.
  if (integers && (info.Bits < 1 || info.Bits > 32))
    return errorf("the AIFF file has {}-bit samples: this reader reads 1 to 32", info.Bits);
  auto layout = aifcLayout(kind, info.Bits);
  if (!layout) return layout.err();
  // For floats and the two laws the size follows from the kind: mu-law declared with 16 bits is
  // reported as 8.
  if (layout->Kind != rawpcm::Signed && layout->Kind != rawpcm::Unsigned)
    info.Bits = layout->Width * 8;
  return Comm{info, *layout};
}

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> source) {
  uint8_t head[12];
  if (auto read = ReadFull(*source, head); read.err)
    return base::wrap("reading the AIFF header", read.err);
  const std::string_view form = textof(head).substr(8);
  if (textof(head).substr(0, 4) != "FORM" || (form != "AIFF" && form != "AIFC"))
    return Err("not an AIFF file");
  const bool aifc = form == "AIFC";

  auto size = Size(*source);
  if (!size) return size.err();
  std::optional<Comm> comm;
  int64_t start = -1, bytes = 0;  // of the samples
  // Goes from chunk to chunk by their own lengths; the one in FORM is not used. Other names are
  // stepped over, and if one of the two comes twice, the later chunk counts.
  for (int64_t at = 12; at + 8 <= *size;) {
    if (auto sought = source->Seek(at, Whence::start); sought.err) return sought.err;
    if (ReadFull(*source, std::span(head).first(8)).err) break;
    const std::string_view name = textof(head).substr(0, 4);
    const int64_t length = base::be<uint32_t>(head + 4);

    if (name == "COMM") {
      // The upper bound keeps a damaged length from asking for gigabytes of memory below.
      if (length < (aifc ? 22 : 18) || length > 65536)
        return Err("the AIFF file has a bad COMM chunk");
      std::vector<uint8_t> body(length);
      if (auto read = ReadFull(*source, body); read.err)
        return base::wrap("reading the COMM chunk", read.err);
      auto parsed = parseComm(body, aifc);
      if (!parsed) return parsed.err();
      comm = *parsed;
    }
    if (name == "SSND") {
      if (length < 8) return Err("the AIFF file has a bad SSND chunk");
      uint8_t fields[8];
      if (auto read = ReadFull(*source, fields); read.err)
        return base::wrap("reading the SSND chunk", read.err);
      const int64_t offset = base::be<uint32_t>(fields);
      if (offset > length - 8)
        return Err("the AIFF file has an SSND offset past the end of its chunk");
      start = at + 16 + offset;
      bytes = length - 8 - offset;
    }
    // An odd length has a padding byte after it that it does not count: 51 moves on by 60.
    at += 8 + length + (length & 1);
  }
  if (!comm) return Err("the AIFF file has no COMM chunk");
  if (start < 0) return Err("the AIFF file has no SSND chunk");
  auto& [info, layout] = *comm;
  // Must come before the division below.
  if (info.Channels == 0) return Err("the AIFF file has no channels");
  // Whole frames only, and no more than declared: 43 bytes of 16-bit stereo make 10 frames, even
  // if 100 are declared.
  const int64_t frames = std::min(bytes / (layout.Width * info.Channels), info.Frames);
  return rawpcm::NewStream(std::move(source), info, layout, start, frames);
}

// ---- Writing ----

// What does not fit in 32 bits says so with all of them.
uint32_t fitting(int64_t v) { return uint32_t(std::min<int64_t>(v, 0xFFFFFFFF)); }

std::vector<uint8_t> header(const Info& info, const Layout& layout, int64_t frames) {
  const bool aifc = layout.Kind == rawpcm::Float, wide = layout.Width == 8;
  // 54 is 12 for FORM, 26 for COMM and 16 for SSND with its fields. AIFF-C adds 12 for FVER and 26
  // for the kind and its name. Both must change along with what is written below.
  const int64_t length = aifc ? 92 : 54, bytes = frames * layout.Width * info.Channels;
  base::ByteWriter w;
  // Counts the padding byte, unlike the length of SSND below.
  w.text("FORM").be<uint32_t>(fitting(length - 8 + bytes + (bytes & 1)));
  w.text(aifc ? "AIFC" : "AIFF");
  if (aifc) w.text("FVER").be<uint32_t>(4).be<uint32_t>(aifcVersion1);
  w.text("COMM").be<uint32_t>(aifc ? 44 : 18).be<uint16_t>(info.Channels);
  w.be<uint32_t>(fitting(frames)).be<uint16_t>(layout.Width * 8);
  putExtended(w, uint32_t(info.SampleRate));
  if (aifc) {
    w.text(wide ? "fl64" : "fl32").be<uint8_t>(21);
    // Both names have 21 characters, as the byte before them says; together that is 22, so no
    // padding is needed.
    w.text(wide ? "64-bit floating point" : "32-bit floating point");
  }
  w.text("SSND").be<uint32_t>(fitting(bytes + 8)).be<uint32_t>(0).be<uint32_t>(0);
  return w.bytes;
}

Err Encode(ByteSink& sink, Stream& source, const Options& options) {
  Steady stream(source);
  auto layout = rawpcm::OutLayout(options, true, "AIFF");
  if (!layout) return layout.err();
  const Info info = stream.info();
  // Divides the limit, since multiplying the frames could overflow. For 16-bit stereo, up to
  // 0x3FFFFFC0 frames pass.
  if (info.Channels > 0 && info.Frames > kMostBytes / (layout->Width * info.Channels))
    return Err("AIFF files hold at most 4 GiB of samples: choose WAV or FLAC for this audio");
  // The second function gives what follows the samples: one zero byte if they take an odd number
  // of bytes, else nothing.
  return rawpcm::Write(
      sink, stream, *layout, [&](int64_t frames) { return header(info, *layout, frames); },
      [](int64_t bytes) { return std::vector<uint8_t>(bytes & 1); });
}

}  // namespace

void init() {
  Register({.Name = "aiff",
            .Description = "AIFF and AIFF-C",
            .Extensions = {".aiff", ".aif", ".aifc"},
            .MIME = "audio/aiff",
            .Magic = {"FORM????AIFF", "FORM????AIFC"},
            .Decode = Decode,
            .Encode = Encode});
}

}  // namespace zoruduzo::aiff
