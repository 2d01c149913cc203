// Matroska has a container's worth of packets for codecs that know other containers. So each
// track becomes, in memory, the file that its codec reads: packets of FLAC and MPEG audio behind
// each other, Vorbis in Ogg pages, AAC with a header before each packet. Opus takes packets as
// they are. Plain samples are read here.
//
// The codecs come from the registry of formats, as for a file of their own.

#include "zoruduzo/matroska/matroska.h"

#include <algorithm>
#include <cmath>

#include "base/bits.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/internal/rawpcm/rawpcm.h"
#include "zoruduzo/matroska/file.h"
#include "zoruduzo/ogg/ogg.h"
#include "zoruduzo/opus/opus.h"
#include "zoruduzo/vorbis/decoder.h"

namespace zoruduzo::matroska {
namespace {

using namespace format;
using base::errorf;
using Opened = Result<std::unique_ptr<Stream>>;

constexpr int64_t maxFileBytes = 1 << 30;

// ---- Codecs ----

Opened refuse(const Track& track) {
  constexpr std::pair<std::string_view, std::string_view> codecNames[] = {
      {"A_AC3", "AC-3"},         {"A_EAC3", "E-AC-3"}, {"A_DTS", "DTS"},
      {"A_TRUEHD", "TrueHD"},    {"A_ALAC", "ALAC"},   {"A_MS/ACM", "Windows ACM (WMA and others)"},
      {"A_WAVPACK4", "WavPack"}, {"A_TTA1", "TTA"},
  };
  std::string_view name = track.Codec;
  for (const auto& [id, known] : codecNames)
    if (id == track.Codec) name = known;
  return errorf(
      "the audio track of the Matroska file is {} ({}), which zoruduzo does not decode: install "
      "ffmpeg to play it, or convert the audio",
      name, track.Codec);
}

// Lets the codec of another format read a file of its own, which takes the place of this one.
Opened decode(File& file, std::string_view name, std::vector<uint8_t> own) {
  const auto format = Lookup(name);
  if (!format || !format->CanRead()) return refuse(file.track);
  file = {};
  return format->Decode(std::make_shared<MemorySource>(std::move(own)));
}

Opened flacStream(File& file) {
  const Bytes head = file.track.Private;
  if (!base::textof(head).starts_with("fLaC"))
    return Err(
        "the FLAC track of the Matroska file has no stream header in its codec private data: the "
        "file is damaged");
  return decode(file, "flac", file.joined(head));
}

// The three headers stand behind their number less one and the lengths of the first two, each
// the sum of bytes up to one below 255.
std::vector<Bytes> vorbisHeaders(Bytes b) {
  if (b.size() <= 2 || b[0] != 2) return {};
  size_t at = 1, lengths[2] = {};
  for (size_t& length : lengths) {
    uint8_t byte = 255;
    while (byte == 255 && at < b.size()) length += byte = b[at++];
    if (byte == 255) return {};
  }
  b = b.subspan(at);
  if (lengths[0] + lengths[1] > b.size()) return {};
  return {b.first(lengths[0]), b.subspan(lengths[0], lengths[1]),
          b.subspan(lengths[0] + lengths[1])};
}

Opened vorbisStream(File& file) {
  const auto headers = vorbisHeaders(file.track.Private);
  if (headers.empty())
    return Err(
        "the Vorbis track of the Matroska file has damaged private data (its three headers): the "
        "file is damaged");
  const auto decoder = vorbis::NewDecoder(headers[0], headers[1], headers[2]);
  if (!decoder) return decoder.err();

  std::vector<int> blocks;  // the size of each packet's; 0 for what is not sound
  for (size_t i = 0; i < file.Packets.size(); i++)
    blocks.push_back((*decoder)->BlockSize(file.packet(i)));
  while (!blocks.empty() && !blocks.back()) blocks.pop_back();

  ogg::PageWriter pages(1);
  pages.Add(headers[0], 0, true, false);
  pages.Add(headers[1], 0, false, false);
  pages.Add(headers[2], 0, true, false);
  int64_t granule = 0;
  int before = 0;
  for (size_t i = 0; i < blocks.size(); i++) {
    if (!blocks[i]) continue;
    if (before) granule += before / 4 + blocks[i] / 4;
    before = blocks[i];
    const bool last = i + 1 == blocks.size();
    pages.Add(file.packet(i), granule, last || i % 16 == 15, last);
  }
  return decode(file, "ogg", std::move(pages).Bytes());
}

// What an AudioSpecificConfig says of the core codec. A field that is cut off is -1.
struct ASC {
  int64_t objectType, rateIndex, channels = 0;
};
ASC ascCore(Bytes b) {
  base::HighBitReader r(b);
  auto field = [&](unsigned bits) {
    const int64_t value = r.bits(bits);
    return r.truncated() ? -1 : value;
  };
  auto objectType = [&] {
    const int64_t type = field(5);
    if (type != 31) return type;
    const int64_t more = field(6);
    return more < 0 ? more : 32 + more;
  };
  ASC asc{objectType(), field(4)};
  if (asc.rateIndex == 15) return asc;
  asc.channels = field(4);
  if (asc.objectType == 5 || asc.objectType == 29) {  // high frequencies are added to a core
    if (field(4) == 15) field(24);
    asc.objectType = objectType();
  }
  return asc;
}

Opened aacStream(File& file) {
  if (file.track.Private.size() < 2)
    return Err(
        "the AAC track of the Matroska file has no AudioSpecificConfig: the file is damaged");
  const auto [type, rate, channels] = ascCore(file.track.Private);
  if (type < 1 || type > 4 || rate < 0 || rate > 12)
    return errorf(
        "the AAC track of the Matroska file has object type {} and rate index {}, which zoruduzo "
        "does not decode",
        type, rate);
  std::vector<uint8_t> all;
  for (size_t i = 0; i < file.Packets.size(); i++) {
    const std::vector<uint8_t> packet = file.packet(i);
    const size_t length = packet.size() + 7;
    if (length > 8191)
      return Err(
          "an AAC frame of the Matroska file is longer than ADTS can hold: the file is damaged");
    const uint8_t header[] = {0xFF,
                              0xF1,
                              uint8_t((type - 1) << 6 | rate << 2 | (channels >> 2 & 1)),
                              uint8_t((channels & 3) << 6 | length >> 11),
                              uint8_t(length >> 3),
                              uint8_t((length & 7) << 5 | 0x1F),
                              0xFC};
    all.insert(all.end(), std::begin(header), std::end(header));
    all.insert(all.end(), packet.begin(), packet.end());
  }
  return decode(file, "aac", std::move(all));
}

// ---- Plain samples ----

class PCMStream : public Stream {
 public:
  PCMStream(std::vector<uint8_t> raw, Info info, rawpcm::Layout layout)
      : raw_(std::move(raw)),
        info_(std::move(info)),
        layout_(layout),
        align_(layout.Width * info_.Channels) {
    info_.Frames = std::ssize(raw_) / align_;
  }

  Info info() override { return info_; }

  ReadResult Read(std::span<float> samples) override {
    const int64_t n = std::min(info_.Frames - at_, std::ssize(samples) / info_.Channels);
    if (n == 0) return {0, EndOfFile};
    layout_.Decode(samples.first(n * info_.Channels), std::span(raw_).subspan(at_ * align_));
    at_ += n;
    return {n, {}};
  }

  Err SeekFrame(int64_t frame) override {
    if (Err err = CheckSeek(frame, info_.Frames, "a track")) return err;
    at_ = frame;
    return {};
  }

 private:
  const std::vector<uint8_t> raw_;
  Info info_;
  const rawpcm::Layout layout_;
  const int64_t align_;
  int64_t at_ = 0;
};

Opened pcmStream(const File& file) {
  const Track& track = file.track;
  const int64_t bits = track.BitDepth;
  const bool isfloat = track.Codec == "A_PCM/FLOAT/IEEE";
  if (isfloat ? bits != 32 && bits != 64 : bits < 8 || bits > 32 || bits % 8)
    return errorf(
        "the PCM track of the Matroska file has {} bits, which zoruduzo cannot read: it reads 8, "
        "16, 24 and 32 bits of integers, and 32 and 64 of floats",
        bits);
  if (track.Channels < 1 || track.Channels > 64)
    return errorf("the PCM track of the Matroska file has {} channels: the file is damaged",
                  track.Channels);
  const double rate = std::round(track.SampleRate);
  if (!(rate >= 1 && rate <= 20'000'000))
    return Err("the PCM track of the Matroska file has no sample rate: the file is damaged");

  const Info info{
      .SampleRate = int64_t(rate), .Channels = track.Channels, .Bits = bits, .Codec = "pcm"};
  const auto kind = isfloat ? rawpcm::Float : bits == 8 ? rawpcm::Unsigned : rawpcm::Signed;
  const rawpcm::Layout layout{kind, bits / 8, track.Codec == "A_PCM/INT/BIG"};
  return std::unique_ptr<Stream>(new PCMStream(file.joined(), info, layout));
}

// ---- Files ----

Opened open(File& file) {
  const Track& track = file.track;
  const std::string_view codec = track.Codec;
  if (track.compression == encrypted)
    return Err("the audio track of the Matroska file is encrypted, which zoruduzo cannot read");
  if (track.compression >= 0 && track.compression != stripping)
    return errorf(
        "the audio track of the Matroska file is compressed with method {} (zlib, bzlib or lzo), "
        "which zoruduzo cannot read: only header stripping is supported",
        track.compression);

  if (codec == "A_MPEG/L3" || codec == "A_MPEG/L2" || codec == "A_MPEG/L1")
    return decode(file, "mp3", file.joined());
  if (codec == "A_FLAC") return flacStream(file);
  if (codec == "A_VORBIS") return vorbisStream(file);
  if (codec == "A_OPUS")
    return opus::FromPackets(
        track.Private, file.Packets.size(), [&](size_t i) { return file.packet(i); },
        int64_t(__int128(file.DiscardNS) * 48000 / 1'000'000'000));
  if (codec.starts_with("A_AAC")) return aacStream(file);
  if (codec.starts_with("A_PCM/I") || codec == "A_PCM/FLOAT/IEEE") return pcmStream(file);
  return refuse(track);
}

Opened Decode(std::shared_ptr<ByteSource> source) {
  if (auto sought = source->Seek(0, Whence::start); sought.err) return sought.err;
  auto bytes =
      ReadRest(*source, maxFileBytes, Err("the Matroska file is too big to read (over 1 GiB)"));
  if (!bytes) return bytes.err();
  auto file = Open(std::move(*bytes));
  return file ? open(*file) : file.err();
}

}  // namespace

void init() {
  Register({.Name = "mka",
            .Description = "Matroska and WebM audio",
            .Extensions = {".mka", ".webm", ".mkv"},
            .MIME = "audio/x-matroska",
            .Magic = {"\x1A\x45\xDF\xA3"},
            .Decode = Decode});
}

}  // namespace zoruduzo::matroska
