// Opus runs at 48 kHz whatever the sound had, and its file only remembers the old rate (RFC
// 7845). The first samples out of a decoder come from before the sound, and the last packet is
// filled up with silence: the header and the last page's position say how much of it to leave out.
//
// The mode for speech depends on the whole sound, so all of that is read first. Music is read as it
// is encoded.

#include "zoruduzo/opus/writer.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/format/tags.h"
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

// A stream's sound at 48 kHz, as far as it was asked for.
class Sound {
 public:
  Sound(format::Stream& stream, const format::Info& info)
      : stream_(stream),
        channels_(info.Channels),
        most_(kMostSeconds * std::min(info.SampleRate, kRate)),
        resampler_(info.Channels, info.SampleRate, kRate),
        read_(size_t(16384 * info.Channels)) {}

  // Reads until so many samples wait, or all that there are.
  format::Err fill(size_t samples);
  const Blocks& waiting() const { return blocks_; }  // before the first are taken
  // The next ones, with silence behind the end; gives how many there were.
  size_t take(std::span<float> samples);

 private:
  format::Stream& stream_;
  const int64_t channels_, most_;
  resample::Resampler resampler_;
  std::vector<float> read_;
  Blocks blocks_;
  size_t at_ = 0;       // how much of the first block was taken
  size_t waiting_ = 0;  // samples in all that were not
  int64_t frames_ = 0;  // read so far
  bool ended_ = false;
};

format::Err Sound::fill(size_t samples) {
  while (!ended_ && waiting_ < samples) {
    const auto [n, err] = format::ReadSome(stream_, read_);
    if (err && !is(err, format::EndOfFile)) return err;
    if ((frames_ += n) > most_) return format::Err("the audio is too long to read at once");
    const std::span<float> block(read_.data(), size_t(n * channels_));
    for (float& v : block)
      if (!std::isfinite(v)) v = 0;
    ended_ = bool(err);
    blocks_.push_back(resampler_.Process(block, ended_));
    waiting_ += blocks_.back().size();
  }
  return {};
}

size_t Sound::take(std::span<float> samples) {
  const size_t count = std::min(samples.size(), waiting_);
  waiting_ -= count;
  for (size_t left = count; left > 0;) {
    const std::vector<float>& first = blocks_.front();
    const size_t n = std::min(left, first.size() - at_);
    std::copy_n(first.begin() + std::ptrdiff_t(at_), n, samples.begin());
    samples = samples.subspan(n);
    left -= n;
    at_ += n;
    if (at_ < first.size()) break;
    blocks_.pop_front();
    at_ = 0;
  }
  std::fill(samples.begin(), samples.end(), 0.f);
  return count;
}

}  // namespace

format::Err Encode(format::ByteSink& w, format::Stream& s, const format::Options& o) {
  format::Steady stream(s, 2);
  const format::Info info = stream.info();
  if (info.SampleRate < 8000 || info.SampleRate > 768000)
    return base::errorf(
        "opus: the audio is at {} Hz: zoruduzo writes Opus from audio of 8000 to 768000 Hz",
        info.SampleRate);
  if (info.Channels < 1 || info.Channels > 2)
    return base::errorf("opus: the audio has {} channels and zoruduzo writes Opus with 1 or 2",
                        info.Channels);
  const int channels = int(info.Channels);
  const int64_t bitrate = o.Bitrate ? o.Bitrate : channels == 2 ? 96000 : 64000;

  Sound sound(stream, info);
  Mode mode = Mode::CELT;
  if (o.Speech) {
    if (format::Err err = sound.fill(SIZE_MAX)) return err;
    mode = chooseMode(sound.waiting(), channels, bitrate);
  }
  auto encoder = newEncoder(channels, bitrate, mode);
  if (!encoder) return encoder.err();
  (*encoder)->SetVBR(o.Quality > 0);
  const int64_t delay = (*encoder)->Delay(), length = (*encoder)->PacketSamples();

  ogg::PageWriter pages(kSerial);
  pages.Add(opusHead(channels, int(delay), info.SampleRate), 0, true, false);
  base::ByteWriter tags;
  tags.text("OpusTags").add(format::Comments("zoruduzo", o));
  pages.Add(tags.bytes, 0, true, false);
  std::vector<float> pcm(size_t(length * channels));
  int64_t heard = 0;
  for (int64_t k = 1; heard + delay > (k - 1) * length; k++) {
    if (format::Err err = sound.fill(pcm.size())) return err;
    heard += int64_t(sound.take(pcm)) / channels;
    const auto packet = (*encoder)->Encode(pcm);
    if (!packet) return packet.err();
    // A decoder gives all that was heard only after the delay.
    const int64_t end = heard + delay;
    const bool last = end <= k * length;
    pages.Add(*packet, std::min(k * length, end), last || k % kPagePackets == 0, last);
  }
  return w.Write(pages.Bytes());
}

}  // namespace zoruduzo::opus
