// Opus runs at 48 kHz whatever the sound had, and its file only remembers the old rate (RFC
// 7845). The first samples out of a decoder come from before the sound, and the last packet is
// filled up with silence: the header and the last page's position say how much of it to leave out.
//
// The mode depends on the whole sound, so all of it is read first.

#include "zoruduzo/opus/writer.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/ogg/ogg.h"
#include "zoruduzo/opus/encoder.h"
#include "zoruduzo/opus/mode_choice.h"

namespace zoruduzo::opus {
namespace {

constexpr int64_t kRate = 48000, kMostSeconds = 6 * 3600;
constexpr uint32_t kSerial = 0x6F707573;
constexpr int64_t kPagePackets = 25;  // half a second, as players seek from page to page

std::vector<uint8_t> opusHead(int channels, int preSkip, int64_t inputRate) {
  base::ByteWriter head;
  head.text("OpusHead").le<uint8_t>(1).le<uint8_t>(uint8_t(channels));
  head.le<uint16_t>(uint16_t(preSkip)).le<uint32_t>(uint32_t(inputRate));
  head.le<uint16_t>(0).le<uint8_t>(0);
  return std::move(head.bytes);
}

std::vector<uint8_t> opusTags(const std::map<std::string, std::vector<std::string>>& tags) {
  std::vector<std::string> comments;
  for (const auto& [key, values] : tags)
    for (const std::string& value : values) comments.push_back(key + "=" + value);
  base::ByteWriter out;
  auto add = [&out](std::string_view text) { out.le<uint32_t>(uint32_t(text.size())).text(text); };
  out.text("OpusTags");
  add("zoruduzo");
  out.le<uint32_t>(uint32_t(comments.size()));
  for (const std::string& comment : comments) add(comment);
  return std::move(out.bytes);
}

}  // namespace

format::Err Encode(format::ByteSink& w, format::Stream& s, const format::Options& o) {
  format::Steady stream(s, 2);
  const auto [rate, channels64] = std::pair(stream.info().SampleRate, stream.info().Channels);
  if (rate < 8000 || rate > 768000)
    return base::errorf(
        "opus: the audio is at {} Hz: zoruduzo writes Opus from audio of 8000 to 768000 Hz", rate);
  if (channels64 < 1 || channels64 > 2)
    return base::errorf("opus: the audio has {} channels and zoruduzo writes Opus with 1 or 2",
                        channels64);
  const int channels = int(channels64);

  auto [pcm, info, err] = format::ReadAll(stream, kMostSeconds * std::min(rate, kRate));
  if (err) return err;
  for (float& v : pcm)
    if (!std::isfinite(v)) v = 0;
  if (rate != kRate) pcm = resample::Resampler(channels, rate, kRate).Process(pcm, true);

  const int64_t bitrate = o.Bitrate ? o.Bitrate : channels == 2 ? 96000 : 64000;
  const Mode mode = o.Speech ? chooseMode(pcm, channels, bitrate) : Mode::CELT;
  auto encoder = newEncoder(channels, bitrate, mode);
  if (!encoder) return encoder.err();
  (*encoder)->SetVBR(o.Quality > 0);

  const int64_t delay = (*encoder)->Delay(), length = (*encoder)->PacketSamples();
  const int64_t end = std::ssize(pcm) / channels + delay;
  const int64_t packets = std::max<int64_t>(1, (end + length - 1) / length);
  pcm.resize(size_t(packets * length * channels));

  ogg::PageWriter pages(kSerial);
  pages.Add(opusHead(channels, int(delay), rate), 0, true, false);
  pages.Add(opusTags(o.Tags), 0, true, false);
  const size_t samples = size_t(length * channels);
  for (int64_t k = 1; k <= packets; k++) {
    const auto packet = (*encoder)->Encode({pcm.data() + size_t(k - 1) * samples, samples});
    if (!packet) return packet.err();
    const bool last = k == packets;
    pages.Add(*packet, std::min(k * length, end), last || k % kPagePackets == 0, last);
  }
  return w.Write(pages.Bytes());
}

}  // namespace zoruduzo::opus
