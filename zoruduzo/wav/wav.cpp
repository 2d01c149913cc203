// A WAVE file is a row of chunks, each with a name and a length. Two of them matter: "fmt "
// says how the samples lie, and "data" holds them. Lengths have 32 bits, so a longer file
// says 0xFFFFFFFF and has the real length in a "ds64" chunk. A program that never came to
// fill in the length leaves 0 or 0xFFFFFFFF: then the samples go on to the end of the file.
//
// "fmt " is older than surround sound and 24 bits. For those it has an extensible form, with
// a mask of speakers, which says the kind of sample in the first bytes of an identifier.

#include "zoruduzo/wav/wav.h"

#include <bit>

#include "base/bytes.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/internal/rawpcm/rawpcm.h"

namespace zoruduzo::wav {
namespace {

using namespace format;
using base::errorf;
using rawpcm::Layout;

enum Tag { tagPCM = 1, tagFloat = 3, tagALaw = 6, tagMuLaw = 7, tagExtensible = 0xFFFE };

constexpr int64_t maxChannels = 256, maxSampleRate = 20'000'000;
constexpr int64_t kLongest = 0xFFFFFF00;  // bytes of samples that a plain file may hold

// ---- Reading ----

struct Fmt {
  Info info;
  Layout layout;
};

Result<Fmt> parseFmt(std::span<const uint8_t> body) {
  base::ByteReader r(body);
  int tag = r.le<uint16_t>();
  Info info;
  info.Channels = r.le<uint16_t>();
  info.SampleRate = r.le<uint32_t>();
  r.skip(4);
  const int align = r.le<uint16_t>(), bits = r.le<uint16_t>();
  if (tag == tagExtensible) {
    if (body.size() < 40) return Err("the WAVE file has a short extensible fmt chunk");
    r.skip(4);
    info.ChannelMask = r.le<uint32_t>();
    tag = r.le<uint16_t>();
  }
  if (info.Channels < 1 || info.Channels > maxChannels)
    return errorf("the WAVE file has {} channels", info.Channels);
  if (info.SampleRate < 1 || info.SampleRate > maxSampleRate)
    return errorf("the WAVE file has a sample rate of {}", info.SampleRate);

  // Samples may lie in wider places than they need.
  int64_t width = (bits + 7) / 8;
  const int64_t place = align / info.Channels;
  if (place >= 1 && align % info.Channels == 0 && place >= width && place <= 8) width = place;

  Layout layout{.Width = width};
  switch (tag) {
    case tagPCM:
      if (width < 1 || width > 4) return errorf("the WAVE file has PCM samples of {} bits", bits);
      layout.Kind = width == 1 ? rawpcm::Unsigned : rawpcm::Signed;
      break;
    case tagFloat:
      if (width != 4 && width != 8)
        return errorf("the WAVE file has float samples of {} bits", bits);
      layout.Kind = rawpcm::Float;
      break;
    case tagALaw:
    case tagMuLaw:
      layout = {tag == tagALaw ? rawpcm::ALaw : rawpcm::MuLaw, 1};
      break;
    default:
      return errorf(
          "the WAVE file uses format {:#x}, which is not read (PCM, float, A-law and mu-law are)",
          tag);
  }
  info.Bits = layout.Width * 8;
  return Fmt{info, layout};
}

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> source) {
  uint8_t head[12];
  if (auto read = ReadFull(*source, head); read.err)
    return base::wrap("reading the WAVE header", read.err);
  const std::string_view text = base::textof(head);
  const std::string_view form = text.substr(0, 4);
  if ((form != "RIFF" && form != "RF64" && form != "BW64") || text.substr(8) != "WAVE")
    return Err("not a WAVE file");

  auto size = Size(*source);
  if (!size) return size.err();
  std::optional<Fmt> fmt;
  int64_t longsize = -1;  // from "ds64"
  for (int64_t at = 12; at + 8 <= *size;) {
    if (auto sought = source->Seek(at, Whence::start); sought.err) return sought.err;
    if (ReadFull(*source, std::span(head).first(8)).err) break;
    const std::string_view name = text.substr(0, 4);
    const int64_t length = base::le<uint32_t>(head + 4), body = at + 8;

    if (name == "data") {
      if (!fmt) return Err("the WAVE file has its data before its fmt chunk");
      int64_t bytes = *size - body;
      if (length == 0xFFFFFFFF && longsize >= 0)
        bytes = std::min(bytes, longsize);
      else if (length != 0 && length != 0xFFFFFFFF)
        bytes = std::min(bytes, length);
      const int64_t frames = bytes / (fmt->info.Channels * fmt->layout.Width);
      return rawpcm::NewStream(std::move(source), fmt->info, fmt->layout, body, frames);
    }
    if (name == "ds64") {
      uint8_t sizes[16];
      const bool whole = length >= 16 && !ReadFull(*source, sizes).err;
      longsize = whole ? int64_t(base::le<uint64_t>(sizes + 8)) : -1;
    }
    if (name == "fmt ") {
      if (length < 16 || length > 65536) return Err("the WAVE file has a bad fmt chunk");
      std::vector<uint8_t> bytes(length);
      if (auto read = ReadFull(*source, bytes); read.err)
        return base::wrap("reading the fmt chunk", read.err);
      auto parsed = parseFmt(bytes);
      if (!parsed) return parsed.err();
      fmt = *parsed;
    }
    at = body + length + (length & 1);
  }
  return Err("the WAVE file has no data chunk");
}

// ---- Writing ----

std::vector<uint8_t> header(const Info& info, const Layout& layout, int64_t databytes, bool rf64) {
  const uint32_t usual = UsualMask(info.Channels);
  const bool fits = info.ChannelMask && std::popcount(info.ChannelMask) == info.Channels;
  const uint32_t mask = fits ? info.ChannelMask : usual;
  const bool isfloat = layout.Kind == rawpcm::Float;
  const bool extensible = info.Channels > 2 || (!isfloat && layout.Width > 2) || mask != usual;
  const uint16_t tag = isfloat ? tagFloat : tagPCM;
  const uint16_t align = uint16_t(info.Channels * layout.Width), bits = uint16_t(layout.Width * 8);
  const uint32_t fmtsize = extensible ? 40 : 16;
  const uint64_t riffsize = databytes + (databytes & 1) + fmtsize + 20;

  base::ByteWriter w;
  w.text(rf64 ? "RF64" : "RIFF").le<uint32_t>(rf64 ? 0xFFFFFFFF : uint32_t(riffsize)).text("WAVE");
  if (rf64) {
    w.text("ds64").le<uint32_t>(28).le<uint64_t>(riffsize + 36);
    w.le<uint64_t>(databytes).le<uint64_t>(databytes / align).le<uint32_t>(0);
  }
  w.text("fmt ").le<uint32_t>(fmtsize);
  w.le<uint16_t>(extensible ? uint16_t{tagExtensible} : tag).le<uint16_t>(info.Channels);
  w.le<uint32_t>(info.SampleRate).le<uint32_t>(info.SampleRate * align);
  w.le<uint16_t>(align).le<uint16_t>(bits);
  if (extensible) {
    w.le<uint16_t>(22).le<uint16_t>(bits).le<uint32_t>(mask).le<uint16_t>(tag);
    w.text({"\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 14});
  }
  w.text("data").le<uint32_t>(rf64 ? 0xFFFFFFFF : uint32_t(databytes));
  return w.bytes;
}

Err Encode(ByteSink& sink, Stream& source, const Options& options) {
  Steady stream(source, maxChannels);
  const Info info = stream.info();
  if (info.Channels < 1 || info.Channels > maxChannels || info.SampleRate <= 0)
    return Err("the audio has no channels or no sample rate");
  auto layout = rawpcm::OutLayout(options, false, "WAVE");
  if (!layout) return layout.err();

  // The first header fixes the form, since it has to keep its length.
  const int64_t align = info.Channels * layout->Width;
  const bool rf64 = info.Frames > kLongest / align;
  return rawpcm::Write(
      sink, stream, *layout,
      [&](int64_t frames) -> Result<std::vector<uint8_t>> {
        if (!rf64 && frames > kLongest / align)
          return Err(
              "the audio is over 4 GiB and its length was not known: write it to a file, which can "
              "be patched");
        return header(info, *layout, frames * align, rf64);
      },
      [](int64_t bytes) { return std::vector<uint8_t>(bytes & 1); });
}

}  // namespace

void init() {
  Register({.Name = "wav",
            .Description = "WAVE (RIFF, RF64)",
            .Extensions = {".wav", ".wave"},
            .MIME = "audio/x-wav",
            .Magic = {"RIFF????WAVE", "RF64????WAVE", "BW64????WAVE"},
            .Decode = Decode,
            .Encode = Encode});
}

}  // namespace zoruduzo::wav
