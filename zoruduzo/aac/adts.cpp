// An ADTS file may begin with an ID3v2 tag and with junk. So its first frame counts only when
// another one follows that fits. From there on frames lie side by side. Where the next one is
// damaged or a tag lies between them, as in files joined from the parts of a broadcast, the search
// begins again. Such a part may end anywhere, so its last frame goes on with the beginning of the
// next part: the search begins within that frame. Where it finds nothing there, decoding tells
// whether the frame is whole.

#include "zoruduzo/aac/adts.h"

#include <algorithm>
#include <optional>

#include "base/bits.h"
#include "zoruduzo/aac/decoder.h"
#include "zoruduzo/aac/tables.h"
#include "zoruduzo/format/tags.h"

namespace zoruduzo::aac {
namespace {

using base::Err;
using base::ErrorValue;
using base::HighBitReader;
using base::Result;

constexpr ErrorValue errCut{"the AAC configuration is cut (the file is damaged)"};
constexpr ErrorValue err960{"this AAC file has 960-sample frames, which this reader does not read"};
constexpr ErrorValue errBlocks{
    "this ADTS file has several raw data blocks in a frame, which this reader does not read: "
    "convert it with another program"};
constexpr ErrorValue errNoFrames{"no ADTS frames found in the file: is it an AAC file?"};

constexpr int kSBR = 5, kPS = 29;  // object types around that of the core
constexpr int kMostTests = 1000;   // of frames before a gap: each takes time

int readObjectType(HighBitReader& r) {
  const uint32_t type = r.bits(5);
  return int(type == 31 ? 32 + r.bits(6) : type);
}

int readRate(HighBitReader& r) {
  const uint32_t index = r.bits(4);
  if (index != 15) return int(index);
  const auto at = std::ranges::find(sampleRates, int(r.bits(24)));
  return at == std::end(sampleRates) ? -1 : int(at - sampleRates);
}

// The extension that old readers pass over: behind the configuration, with marks before it.
void readExtension(HighBitReader& r, AscInfo& info) {
  constexpr uint32_t kSBRFollows = 0x2B7, kPSFollows = 0x548;
  if (r.left() < 16 || r.bits(11) != kSBRFollows || readObjectType(r) != kSBR) return;
  info.sbr = r.bit();
  if (!info.sbr) return;
  readRate(r);
  if (r.left() >= 12 && r.bits(11) == kPSFollows) info.ps = r.bit();
  if (r.truncated()) info.sbr = info.ps = false;
}

// Each access unit of an ADTS file has such a header before it.
struct AdtsHeader {
  int objectType = 0, srIndex = 0, channelConfig = 0;
  int length = 0;  // of the header and the unit
  int headerLen = 0;
  int blocks = 0;  // access units in the frame
};
std::optional<AdtsHeader> parseADTS(Bytes b) {
  if (b.size() < 7 || b[0] != 0xFF || (b[1] & 0xF6) != 0xF0) return std::nullopt;
  const AdtsHeader h{.objectType = (b[2] >> 6) + 1,
                     .srIndex = b[2] >> 2 & 15,
                     .channelConfig = (b[2] & 1) << 2 | b[3] >> 6,
                     .length = (b[3] & 3) << 11 | b[4] << 3 | b[5] >> 5,
                     .headerLen = b[1] & 1 ? 7 : 9,
                     .blocks = (b[6] & 3) + 1};
  if (h.srIndex > 12 || h.length < h.headerLen) return std::nullopt;
  return h;
}

bool decodes(const AdtsHeader& h, Bytes unit) {
  Result<Decoder> decoder = Decoder::New(h.objectType, h.srIndex, h.channelConfig);
  std::vector<float> samples;
  return decoder && decoder->Decode(unit, samples);
}

}  // namespace

Result<AscInfo> audioSpecificConfig(Bytes bytes) {
  HighBitReader r(bytes);
  AscInfo info;
  info.objectType = readObjectType(r);
  info.srIndex = readRate(r);
  info.channels = int(r.bits(4));
  if (info.objectType == kSBR || info.objectType == kPS) {
    info.sbr = true;
    info.ps = info.objectType == kPS;
    readRate(r);
    info.objectType = readObjectType(r);
  }
  if (r.truncated()) return errCut;
  if (info.objectType != 1 && info.objectType != 2) return info;

  if (r.bit()) return err960;
  if (r.bit()) r.skip(14);
  r.skip(1);
  if (!info.sbr && info.channels && !r.truncated()) readExtension(r, info);
  return info;
}

Result<AdtsFile> openADTS(Bytes data) {
  AdtsFile file;
  std::optional<AdtsHeader> first;
  auto alike = [](const AdtsHeader& a, const AdtsHeader& b) {
    return a.srIndex == b.srIndex && a.channelConfig == b.channelConfig;
  };
  bool searching = true;
  int tests = 0;
  const auto tag = size_t(format::ID3Length(data));
  for (size_t pos = tag <= data.size() ? tag : 0; pos + 7 <= data.size();) {
    const auto h = parseADTS(data.subspan(pos));
    bool fits = h && size_t(h->length) <= data.size() - pos;
    // A cut header may look like one of another kind.
    if (fits && (searching || h->srIndex != first->srIndex || h->blocks > 1) &&
        data.size() - pos - h->length >= 7) {
      const auto next = parseADTS(data.subspan(pos + h->length));
      fits = next && alike(*next, *h);
    }
    if (searching) {
      if (!fits || (first && !alike(*h, *first))) {
        pos++;
        continue;
      }
      if (!first) {
        first = h;
      } else {
        const mp4::Packet& unit = file.frames.back();
        if (pos < size_t(unit.offset + unit.size) ||
            (tests++ < kMostTests && !decodes(*first, data.subspan(unit.offset, unit.size))))
          file.frames.pop_back();
      }
      searching = false;
    }
    if (!fits) {
      searching = true;
      pos = file.frames.back().offset;
      continue;
    }
    if (h->srIndex != first->srIndex) break;
    if (h->blocks > 1) return errBlocks;
    file.frames.push_back({int64_t(pos) + h->headerLen, h->length - h->headerLen});
    pos += h->length;
  }
  if (!first) return errNoFrames;
  file.config = {first->objectType, first->srIndex, first->channelConfig};
  return file;
}

}  // namespace zoruduzo::aac
