// A hybrid packet has one range coder for both layers: SILK writes first and CELT takes what is
// left. SILK's sound comes out of the decoder later, so CELT's input waits for it.
//
// At low rates two channels are worth less than one good one, so they are mixed.

#include "zoruduzo/opus/encoder.h"

#include <algorithm>

namespace zoruduzo::opus {
namespace {

constexpr int kLowest = 6000, kHighest = 510000;
constexpr int kHybridLowest = 20000, kHybridLowest10 = 24000;  // the second for 10 ms
constexpr int kHybridFullband = 40000;
// Below this rate SILK leaves out what is above 4 kHz: to describe more of the spectrum, frames
// would need all their bits, and have none for the sound.
constexpr int kSilkWideband = 8000;
constexpr int kCeltDelay = celtOverlap;
constexpr int kMostBytes = 1274;  // behind the first one

}  // namespace

base::Result<std::unique_ptr<Encoder>> newEncoder(int channels, int64_t bitrate, Mode mode) {
  if (channels != 1 && channels != 2)
    return base::errorf("opus: cannot encode {} channels: use 1 or 2", channels);
  if (bitrate < kLowest || bitrate > kHighest)
    return base::errorf("opus: bit rate {} is out of range: use {} to {} bits a second", bitrate,
                        kLowest, kHighest);
  if (mode == Mode::hybrid && bitrate < kHybridLowest)
    return base::errorf(
        "opus: the hybrid mode needs {} bits a second or more, not {}: choose SILK for less",
        kHybridLowest, bitrate);
  std::unique_ptr<Encoder> encoder(new Encoder(channels, int(bitrate), mode));
  if (base::Err err = encoder->SetPacketMS(20)) return err;
  return encoder;
}

Encoder::Encoder(int channels, int bitrate, Mode mode)
    : channels_(channels),
      bitrate_(bitrate),
      mode_(mode),
      silkKHz_(mode == Mode::SILK && bitrate < kSilkWideband ? 8 : 16) {}

base::Err Encoder::SetPacketMS(int ms) {
  struct Lengths {
    std::vector<int> ms;
    const char* text;
  };
  const Lengths all[] = {
      {{10, 20, 40, 60}, "10, 20, 40 or 60"}, {{10, 20}, "10 or 20"}, {{5, 10, 20}, "5, 10 or 20"}};
  const Lengths& lengths = all[size_t(mode_)];
  if (std::find(lengths.ms.begin(), lengths.ms.end(), ms) == lengths.ms.end())
    return base::errorf("opus: {} packets cannot last {} ms: use {}", String(mode_), ms,
                        lengths.text);
  if (mode_ == Mode::hybrid && ms == 10 && bitrate_ < kHybridLowest10)
    return base::errorf(
        "opus: hybrid packets of 10 ms need {} bits a second or more, not {}: use 20 ms or SILK",
        kHybridLowest10, bitrate_);
  if (ms == packetMS_) return {};
  packetMS_ = ms;
  setup();
  return {};
}

void Encoder::setup() {
  bytes_ = std::min(bitrate_ * packetMS_ / 8000 - 1, kMostBytes);
  stream_ = channels_;
  if (channels_ == 2 && mode_ != Mode::CELT) {
    // Short packets spend more on what is not sound.
    const int rate = bitrate_ - (packetMS_ == 10 ? 5000 : 0);
    if (rate - rate / 12 <= 17614) stream_ = 1;
  }
  if (mode_ != Mode::CELT) silk_.emplace(stream_, bytes_, silkKHz_, packetMS_);
  if (mode_ != Mode::SILK) celt_.emplace(stream_);
  if (mode_ == Mode::hybrid) {
    celt_->start = 17;
    celt_->end = bitrate_ < kHybridFullband ? 19 : celtBands;
    celtPending_.assign(size_t((silkDelay(silkKHz_) - kCeltDelay) * stream_), 0);
  }
  SetVBR(vbr_);
}

void Encoder::SetVBR(bool on) {
  vbr_ = on;
  if (mode_ == Mode::CELT) celt_->vbrRate = on ? (bitrate_ * packetMS_ * 48 + 3000) / 6000 : 0;
}

int Encoder::Delay() const { return mode_ == Mode::CELT ? kCeltDelay : silkDelay(silkKHz_); }

uint8_t Encoder::toc() const {
  int config;
  if (mode_ == Mode::SILK)
    config = silkKHz_ - 8 + (packetMS_ == 10 ? 0 : packetMS_ / 20);
  else if (mode_ == Mode::hybrid)
    config = 12 + 2 * (celt_->end == celtBands) + (packetMS_ == 20);
  else
    config = 29 + packetMS_ / 10;
  return uint8_t(config << 3 | (stream_ == 2) << 2);
}

base::Result<std::vector<uint8_t>> Encoder::Encode(std::span<const float> pcm) {
  if (pcm.size() != size_t(channels_ * PacketSamples()))
    return base::errorf("opus: a packet takes {} samples per channel, not {}", PacketSamples(),
                        pcm.size() / size_t(channels_));
  std::vector<float> mono;
  if (stream_ < channels_) {
    for (size_t i = 0; i < pcm.size(); i += 2) mono.push_back((pcm[i] + pcm[i + 1]) * 0.5f);
    pcm = mono;
  }

  std::vector<uint8_t> packet;
  if (mode_ == Mode::SILK) {
    packet = silk_->encodePacket(pcm);
    packet.insert(packet.begin(), toc());
    return packet;
  }
  const std::span<const float> celtIn = mode_ == Mode::hybrid ? holdBack(pcm) : pcm;
  celt_->analysis = analysis_.run(celtIn, stream_);
  if (mode_ == Mode::hybrid) return encodeHybrid(pcm, celtIn);

  packet.resize(size_t(vbr_ ? std::min(3 * bytes_ + 3, kMostBytes + 1) : bytes_ + 1));
  packet[0] = toc();
  const auto n = celt_->encode(pcm, PacketSamples(), std::span(packet).subspan(1));
  if (!n) return n.err();
  packet.resize(size_t(*n + 1));
  return packet;
}

std::span<const float> Encoder::holdBack(std::span<const float> pcm) {
  celtIn_ = celtPending_;
  celtIn_.insert(celtIn_.end(), pcm.begin(), pcm.end());
  celtPending_.assign(celtIn_.begin() + std::ssize(pcm), celtIn_.end());
  return std::span(celtIn_).first(pcm.size());
}

int computeSilkRateForHybrid(int rate, bool swb, bool frame20, int channels) {
  struct Row {
    int total, silk10, silk20;  // of a channel, for packets of 10 and 20 ms
  };
  constexpr Row rows[] = {{0, 0, 0},
                          {12000, 10000, 10000},
                          {16000, 13500, 13500},
                          {20000, 16000, 16000},
                          {24000, 18000, 18000},
                          {32000, 22000, 22000},
                          {64000, 38000, 38000}};
  auto silk = [frame20](const Row& row) { return frame20 ? row.silk20 : row.silk10; };
  const int r = rate / channels;
  const Row* above = std::upper_bound(std::begin(rows) + 1, std::end(rows), r,
                                      [](int v, const Row& row) { return v < row.total; });
  int s;
  if (above == std::end(rows)) {
    s = silk(above[-1]) + (r - above[-1].total) / 2;
  } else {
    const Row& below = above[-1];
    s = (silk(below) * (above->total - r) + silk(*above) * (r - below.total)) /
        (above->total - below.total);
  }
  s = (s + (swb ? 400 : 100)) * channels;
  return channels == 2 && r >= 12000 ? s - 1000 : s;
}

base::Result<std::vector<uint8_t>> Encoder::encodeHybrid(std::span<const float> pcm,
                                                         std::span<const float> celtIn) {
  const int rate = computeSilkRateForHybrid(bytes_ * 8000 / packetMS_, celt_->end != celtBands,
                                            packetMS_ == 20, stream_);
  // SILK may take a quarter of what is meant for CELT.
  const int all = 8 * bytes_, forCelt = std::max(0, all - rate * packetMS_ / 1000);
  ecEnc enc(celtMaxPacket);
  celt_->silkVoiced = silk_->encodeInto(enc, pcm, rate, std::max(0, all - forCelt * 3 / 4));

  const int bytes = std::max(bytes_, (enc.tell() + 7) / 8 + 4);
  if (bytes > celtMaxPacket) return errCELTEncode;
  enc.shrink(size_t(bytes));
  if (8 * bytes >= enc.tell() + 37) enc.bitLogp(0, 12);  // there is no redundant frame
  if (const auto n = celt_->encodeTo(enc, celtIn, PacketSamples(), bytes); !n) return n.err();
  std::vector<uint8_t> packet = enc.done();
  if (enc.err) return errCELTEncode;
  packet.insert(packet.begin(), toc());
  return packet;
}

}  // namespace zoruduzo::opus
