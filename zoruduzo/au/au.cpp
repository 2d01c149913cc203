// An AU file is a header of six numbers, words for people, and the samples. All numbers have
// their most significant byte first.

#include "zoruduzo/au/au.h"

#include "base/bytes.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/internal/rawpcm/rawpcm.h"

namespace zoruduzo::au {
namespace {

using namespace format;
using base::errorf;
using rawpcm::Layout;

// The six numbers take four bytes each, so samples can start at byte 24 at the earliest. A size
// with all bits set means that the length is not known.
constexpr uint32_t kHeader = 24, unknownSize = 0xFFFFFFFF;

constexpr struct {
  uint32_t encoding;
  Layout layout;
} layouts[] = {
    {1, {rawpcm::MuLaw, 1}},        {2, {rawpcm::Signed, 1, true}}, {3, {rawpcm::Signed, 2, true}},
    {4, {rawpcm::Signed, 3, true}}, {5, {rawpcm::Signed, 4, true}}, {6, {rawpcm::Float, 4, true}},
    {7, {rawpcm::Float, 8, true}},  {27, {rawpcm::ALaw, 1}},
};

// The place in this list is the encoding less kFirstADPCM, so the order counts: 23 is the first
// name and 26 the last.
constexpr std::string_view adpcm[] = {"G.721 ADPCM", "G.722 ADPCM", "G.723 3-bit ADPCM",
                                      "G.723 5-bit ADPCM"};
constexpr uint32_t kFirstADPCM = 23;

Result<Layout> layoutof(uint32_t encoding) {
  for (auto& [known, layout] : layouts)
    if (known == encoding) return layout;
  // The subtraction is unsigned, so one comparison checks both ends: 25 gives 2, the third name,
  // while 8 wraps to a huge number and goes on to the error below.
  if (encoding - kFirstADPCM < std::size(adpcm))
    return errorf(
        "the AU file is {} coded, which this reader does not read: convert it with another program",
        adpcm[encoding - kFirstADPCM]);
  return errorf("the AU file has encoding {}, which this reader does not know", encoding);
}

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> source) {
  uint8_t head[kHeader];
  if (auto read = ReadFull(*source, head); read.err)
    return base::wrap("reading the AU header", read.err);
  if (std::memcmp(head, ".snd", 4) != 0) return Err("not an AU file");
  base::ByteReader r(head);
  r.skip(4);
  // Each declarator is complete before the next begins, so the reads follow the order of the
  // fields in the header.
  const auto start = r.be<uint32_t>(), size = r.be<uint32_t>(), encoding = r.be<uint32_t>();
  const int64_t rate = r.be<uint32_t>(), channels = r.be<uint32_t>();
  if (start < kHeader)
    return errorf("the AU header says the data starts at byte {}, inside the header", start);
  auto layout = layoutof(encoding);
  if (!layout) return layout.err();
  // Zero channels must be refused before the division below.
  if (channels < 1 || channels > 256 || rate < 1 || rate > 20'000'000)
    return errorf("the AU file has {} channels at {} Hz", channels, rate);

  // The division drops a last frame that is cut short: 11 bytes of two 16-bit channels give 11 / 4
  // = 2 frames. -1 stands for an unknown length.
  const int64_t frames = size == unknownSize ? -1 : size / (channels * layout->Width);
  const Info info{.SampleRate = rate, .Channels = channels, .Bits = layout->Width * 8};
  return rawpcm::NewStream(std::move(source), info, *layout, start, frames);
}

Err Encode(ByteSink& sink, Stream& source, const Options& options) {
  Steady stream(source);
  auto layout = rawpcm::OutLayout(options, true, "AU");
  if (!layout) return layout.err();
  const Info info = stream.info();
  // This inverts the table that layoutof searches: signed samples of 1 to 4 bytes get 2 to 5,
  // floats 6 or 7.
  const uint32_t encoding = layout->Kind == rawpcm::Signed ? 1 + layout->Width
                            : layout->Width == 4           ? 6
                                                           : 7;
  return rawpcm::Write(sink, stream, *layout, [&](int64_t frames) {
    const int64_t bytes = frames * layout->Width * info.Channels;
    base::ByteWriter w;
    // A length beyond 32 bits becomes unknownSize, which Decode takes as not known, where a plain
    // cast would wrap to a wrong small number.
    w.text(".snd").be<uint32_t>(kHeader).be<uint32_t>(std::min<int64_t>(bytes, unknownSize));
    w.be<uint32_t>(encoding).be<uint32_t>(info.SampleRate).be<uint32_t>(info.Channels);
    return w.bytes;
  });
}

}  // namespace

void init() {
  Register({.Name = "au",
            .Description = "Sun AU",
            .Extensions = {".au", ".snd"},
            .MIME = "audio/basic",
            .Magic = {".snd"},
            .Decode = Decode,
            .Encode = Encode});
}

}  // namespace zoruduzo::au
