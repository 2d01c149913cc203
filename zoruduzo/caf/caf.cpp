// A CAF file is a row of chunks, each with a name and a length of 64 bits: "desc" says how the
// samples lie, "chan" which speakers the channels belong to, and "data" holds the samples. All
// numbers have their most significant byte first.
//
// The file may have its channels in any order: a tag names one of many known orders. Streams
// have them in the order of their bits in the channel mask, so the reader puts them there.

#include "zoruduzo/caf/caf.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "base/bytes.h"
#include "base/text.h"
#include "zoruduzo/caf/layouts.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/internal/rawpcm/rawpcm.h"

namespace zoruduzo::caf {
namespace {

using namespace format;
using base::errorf;
using rawpcm::Layout;

// Bits of the flags in "desc" for linear PCM. With neither set, samples are signed integers with
// the most significant byte first.
enum FormatFlag { flagFloat = 1, flagLittleEndian = 2 };
// Two tags name no order themselves: with 0 each channel has its own description, with 0x10000 the
// bitmap tells the speakers. Other tags go to tagLayout.
constexpr uint32_t tagDescriptions = 0, tagBitmap = 0x10000;

using base::textof;

// ---- Channels ----

std::vector<Speaker> chanSpeakers(std::span<const uint8_t> chan, int64_t channels) {
  // Without a "chan" chunk the span is empty; the reader then counts as truncated, and the last
  // check gives no speakers.
  base::ByteReader r(chan);
  const auto tag = r.be<uint32_t>(), bitmap = r.be<uint32_t>(), count = r.be<uint32_t>();
  std::vector<Speaker> speakers;
  if (tag == tagBitmap) {
    // Bits are taken from the lowest up, so speakers from a bitmap are in mask order already and
    // need no sorting.
    for (int bit = 0; bit < kSpeakers; bit++)
      if (bitmap >> bit & 1) speakers.push_back(Speaker(bit));
  } else if (tag != tagDescriptions) {
    speakers = tagLayout(tag);
  } else if (count == channels) {
    for (int64_t i = 0; i < channels; i++) {
      const auto label = r.be<uint32_t>();
      // Labels count from 1 and speakers from 0, so label 3 is speaker 2. A label outside the
      // range becomes `none`, for which order() gives up the whole layout.
      speakers.push_back(label >= 1 && label <= kSpeakers ? Speaker(label - 1) : none);
      // A description has 20 bytes; the 16 after the label are not used.
      r.skip(16);
    }
  }
  // All or nothing: a layout for another number of channels than "desc" tells is dropped, and the
  // file plays without a mask.
  if (r.truncated() || std::ssize(speakers) != channels) return {};
  return speakers;
}

// Output channel i takes input channel `from[i]`, unless they have their order already.
struct Order {
  // 0 when the speakers are not known; the channels then stay as they are in the file.
  uint32_t mask = 0;
  std::vector<int> from;
};
// Sorts channel numbers by their speaker. Labels 3 1 2 5 6 4 are speakers 2 0 1 4 5 3, so `from`
// becomes 1 2 0 5 3 4: the first output channel is the file's second.
Order order(const std::vector<Speaker>& speakers) {
  uint32_t mask = 0;
  for (Speaker s : speakers) {
    // A mask has one bit for each speaker, so it can express neither an unknown speaker nor the
    // same one twice.
    if (s == none || mask >> s & 1) return {};
    mask |= 1u << s;
  }
  std::vector<int> from(speakers.size());
  std::iota(from.begin(), from.end(), 0);
  if (std::ranges::is_sorted(speakers)) return {mask, {}};
  std::ranges::sort(from, {}, [&](int channel) { return speakers[channel]; });
  return {mask, from};
}

// Wraps a stream and permutes the samples within each frame. Frames keep their places, so seeking
// and info pass straight through. `from` must have an entry for each channel and must not be
// empty, since Read divides by its size.
class Reordered : public Stream {
 public:
  Reordered(std::unique_ptr<Stream> stream, std::vector<int> from)
      : stream_(std::move(stream)), from_(std::move(from)) {}

  Info info() override { return stream_->info(); }
  Err SeekFrame(int64_t frame) override { return stream_->SeekFrame(frame); }

  ReadResult Read(std::span<float> samples) override {
    const size_t channels = from_.size();
    // The buffer grows to the largest request and is kept for later calls. It is needed because
    // permuting in place would overwrite samples that are still to be read.
    buf_.resize(std::max(buf_.size(), samples.size()));
    // The request is cut to whole frames: room for 20 samples of 6 channels asks for 18.
    ReadResult read = stream_->Read(std::span(buf_).first(samples.size() / channels * channels));
    const float* in = buf_.data();
    for (int64_t frame = 0; frame < read.frames; frame++, in += channels)
      for (size_t i = 0; i < channels; i++) samples[frame * channels + i] = in[from_[i]];
    return read;
  }

 private:
  std::unique_ptr<Stream> stream_;
  std::vector<int> from_;
  std::vector<float> buf_;
};

// ---- Reading ----

struct Desc {
  Info info;
  Layout layout;
};

Result<Desc> parseDesc(std::span<const uint8_t> body) {
  base::ByteReader r(body);
  const auto rate = std::bit_cast<double>(r.be<uint64_t>());
  // A view into `body`, so it must not outlive this call.
  const std::string_view kind = textof(r.take(4));
  const auto flags = r.be<uint32_t>(), packetbytes = r.be<uint32_t>(),
             packetframes = r.be<uint32_t>();
  const int64_t channels = r.be<uint32_t>(), bits = r.be<uint32_t>();
  // Written as a negated range so that a rate that is not a number fails too. Zero channels must
  // be out before the remainder and the division below.
  if (!(rate >= 1 && rate <= 20'000'000) || channels < 1 || channels > 256)
    return errorf("the CAF file has {} channels at {} Hz", channels, base::shortest(rate));

  // Stays as it is for "alaw"; the other kinds replace what differs.
  Layout layout{rawpcm::ALaw, 1};
  if (kind == "ulaw") {
    layout.Kind = rawpcm::MuLaw;
  } else if (kind == "lpcm") {
    // Zero bytes need their own test, because 0 leaves no remainder either.
    if (packetframes != 1 || packetbytes == 0 || packetbytes % channels != 0)
      return Err("the CAF file has linear PCM packets that are not one frame of whole bytes");
    // The width comes from the packet, not from the bits: 20-bit samples in packets of 3 bytes for
    // one channel have a width of 3.
    layout = {flags & flagFloat ? rawpcm::Float : rawpcm::Signed, packetbytes / channels,
              !(flags & flagLittleEndian)};
    if (!layout.Valid())
      return errorf("the CAF file has {}-byte linear PCM samples, which this reader does not read",
                    layout.Width);
  } else if (kind != "alaw") {
    return errorf(
        "the CAF file is {} coded, which this reader does not read: convert it with another "
        "program",
        base::quote(kind));
  }

  Info info{.SampleRate = std::llround(rate), .Channels = channels, .Bits = layout.Width * 8};
  // The bits may be fewer than the bytes hold, as 20 in 3 bytes, but not more. 0 keeps the full
  // width, and so do floats.
  if (layout.Kind == rawpcm::Signed && bits > 0) info.Bits = std::min(info.Bits, bits);
  return Desc{info, layout};
}

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> source) {
  uint8_t head[12];
  if (auto read = ReadFull(*source, std::span(head).first(8)); read.err)
    return base::wrap("reading the CAF header", read.err);
  if (textof(head).substr(0, 4) != "caff") return Err("not a CAF file");
  if (const int version = base::be<uint16_t>(head + 4); version != 1)
    return errorf("the CAF file is version {}: this reader reads version 1", version);

  auto size = Size(*source);
  if (!size) return size.err();
  std::optional<Desc> desc;
  std::vector<uint8_t> chan;
  int64_t start = -1, bytes = -1;  // of the samples; -1 bytes: to the end of the file
  // The walk ends at the first "data" chunk, so "desc" and "chan" count only if they stand before
  // it.
  for (int64_t at = 8; start < 0 && at <= *size - 12;) {
    if (auto sought = source->Seek(at, Whence::start); sought.err) return sought.err;
    // A failed read ends the walk, and the checks after it tell which chunk was missed.
    if (ReadFull(*source, head).err) break;
    const std::string_view name = textof(head).substr(0, 4);
    // Signed, so that the length of all ones, which means "to the end of the file", becomes -1.
    const auto length = int64_t(base::be<uint64_t>(head + 4));

    if (name == "desc") {
      if (length < 32) return Err("the CAF file has a bad desc chunk");
      uint8_t body[32];
      if (auto read = ReadFull(*source, body); read.err)
        return base::wrap("reading the desc chunk", read.err);
      auto parsed = parseDesc(body);
      if (!parsed) return parsed.err();
      desc = *parsed;
    } else if (name == "chan" && length >= 12 && length <= 12 + 20 * 1024) {
      // A chunk of another size is skipped like an unknown one, which also bounds the allocation.
      // If reading fails, the file loses its layout but still opens.
      chan.resize(length);
      if (ReadFull(*source, chan).err) chan.clear();
    } else if (name == "data") {
      if (length < 4 && length != -1) return Err("the CAF file has a bad data chunk");
      // The samples lie behind 12 bytes of chunk header and a number of 4 bytes, which the chunk's
      // length includes. A length of 10 thus means 6 bytes of samples.
      start = at + 16;
      bytes = length < 0 ? -1 : length - 4;
    }
    // This comes after the branches so that a "data" chunk claiming more than the file holds is
    // still used. For other chunks it stops the walk before a huge length could overflow `at`.
    if (length < 0 || length > *size - at) break;
    at += 12 + length;
  }
  if (!desc) return Err("the CAF file has no desc chunk before its audio");
  if (start < 0) return Err("the CAF file has no data chunk");

  auto& [info, layout] = *desc;
  const int64_t frames = bytes < 0 ? -1 : bytes / (layout.Width * info.Channels);
  const auto [mask, from] = order(chanSpeakers(chan, info.Channels));
  // Must be set before NewStream, which is given the info.
  info.ChannelMask = mask;
  auto stream = rawpcm::NewStream(std::move(source), info, layout, start, frames);
  if (!stream || from.empty()) return stream;
  return std::unique_ptr<Stream>(new Reordered(std::move(*stream), from));
}

// ---- Writing ----

Err Encode(ByteSink& sink, Stream& source, const Options& options) {
  Steady stream(source);
  auto layout = rawpcm::OutLayout(options, true, "CAF");
  if (!layout) return layout.err();
  const Info info = stream.info();
  return rawpcm::Write(sink, stream, *layout, [&](int64_t frames) {
    const int64_t align = layout->Width * info.Channels;
    base::ByteWriter w;
    w.text("caff").be<uint16_t>(1).be<uint16_t>(0);
    // The 32 bytes are the rate as a double, the kind, and five numbers of 4 bytes, in the order
    // in which parseDesc reads them.
    w.text("desc").be<uint64_t>(32).be<uint64_t>(std::bit_cast<uint64_t>(double(info.SampleRate)));
    w.text("lpcm").be<uint32_t>(layout->Kind == rawpcm::Float ? flagFloat : 0);
    // One packet is one frame, the only form of linear PCM that parseDesc accepts.
    w.be<uint32_t>(align)
        .be<uint32_t>(1)
        .be<uint32_t>(info.Channels)
        .be<uint32_t>(layout->Width * 8);
    // The 4 added bytes are the number that follows, which is written as 0.
    w.text("data").be<uint64_t>(frames * align + 4).be<uint32_t>(0);
    return w.bytes;
  });
}

}  // namespace

void init() {
  Register({.Name = "caf",
            .Description = "Core Audio Format",
            .Extensions = {".caf"},
            .MIME = "audio/x-caf",
            .Magic = {"caff"},
            .Decode = Decode,
            .Encode = Encode});
}

}  // namespace zoruduzo::caf
