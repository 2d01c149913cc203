// Speech goes through SILK, music through CELT, and a hybrid frame has both: SILK up to 8 kHz and
// CELT above.
//
// Where the mode changes, the two don't meet: each has a past of its own. A careful encoder adds 5
// ms of CELT to the frame at the seam, and the sound fades over to it. Without that, the old
// mode goes on for 5 ms as if a packet were lost, and the sound fades over from there.

#include "zoruduzo/opus/decoder.h"

#include <algorithm>

namespace zoruduzo::opus {

base::Result<std::unique_ptr<Decoder>> NewDecoderRate(int channels, int rate) {
  if (channels != 1 && channels != 2)
    return base::errorf("opus: cannot decode to {} channels: use 1 or 2", channels);
  if (rate != 8000 && rate != 12000 && rate != 16000 && rate != 24000 && rate != 48000)
    return base::errorf("opus: cannot decode to {} Hz: use 8000, 12000, 16000, 24000 or 48000",
                        rate);
  return std::unique_ptr<Decoder>(new Decoder(channels, rate));
}

Decoder::Decoder(int channels, int rate)
    : channels_(channels), rate_(rate), ds_(48000 / rate), celt_(channels), silk_(rate) {
  celt_.downsample = ds_;
  Reset();
}

void Decoder::Reset() {
  celt_.reset();
  silk_.reset();
  havePrev_ = prevRedundancy_ = false;
  frameSize_ = rate_ / 400;
  streamChannels_ = channels_;
}

base::Result<int> Decoder::Decode(std::span<const uint8_t> bytes, std::span<float> pcm) {
  if (bytes.empty()) return DecodeLost(pcm);
  const auto packet = ParsePacket(bytes);
  if (!packet) return packet.err();
  const int room = int(pcm.size()) / channels_, all = packet->Samples() / ds_;
  if (room < all)
    return base::Err(fmt::format("{}: {} samples for {}", errOutputSize.text, room, all),
                     errOutputSize);
  mode_ = packet->Mode;
  bandwidth_ = packet->Bandwidth;
  frameSize_ = packet->FrameSize / ds_;
  streamChannels_ = packet->Stereo ? 2 : 1;

  int n = 0;
  for (const auto& data : packet->Frames) {
    const auto count = frame(data, pcm.subspan(size_t(n * channels_)));
    if (!count) return count.err();
    n += *count;
  }
  return n;
}

base::Result<int> Decoder::DecodeLost(std::span<float> pcm) {
  const int n = int(pcm.size()) / channels_;
  const int piece = havePrev_ ? std::min(frameSize_, n) : n;
  for (int done = 0; done < n;) {
    const int count = std::min(piece, n - done);
    if (base::Err err = lost(pcm.subspan(size_t(done * channels_), size_t(count * channels_))))
      return err;
    done += count;
  }
  return n;
}

// ---- Parts of a frame ----

void Decoder::setBands(int start) {
  constexpr int ends[] = {13, 17, 17, 19, 21};
  celt_.start = start;
  celt_.end = ends[size_t(bandwidth_)];
}

// n samples to silkOut_.
base::Err Decoder::silk(ecDec* dec, const silkDecoder::Packet& packet, int n) {
  std::span<int16_t> out = silkOut_;
  for (int done = 0; done < n;) {
    const auto count =
        silk_.decode(dec, packet, channels_, done == 0, out.subspan(size_t(done * channels_)));
    if (!count) {
      if (dec) return count.err();
      std::fill(out.begin() + done * channels_, out.end(), int16_t(0));
      break;
    }
    done += *count;
  }
  return {};
}

void Decoder::addSilk(std::span<float> pcm) const {
  for (size_t i = 0; i < pcm.size(); i++) pcm[i] += float(silkOut_[i]) / 32768;
}

// Over 2.5 ms. `out` may be one of the others.
void Decoder::fade(const float* from, const float* to, float* out) const {
  for (int i = 0; i < rate_ / 400; i++) {
    const float w = celtWindow120[i * ds_] * celtWindow120[i * ds_];
    for (int c = 0; c < channels_; c++, out++) *out = w * *to++ + (1 - w) * *from++;
  }
}

// Behind SILK's symbols. What is found is taken from the end of the main frame.
void Decoder::findRedundant(ecDec& dec, Redundant& extra) const {
  const bool hybrid = mode_ == Mode::hybrid;
  const int bytes = int(dec.buf.size());
  if (mode_ == Mode::CELT || dec.tell() + 17 + (hybrid ? 20 : 0) > 8 * bytes) return;
  if (hybrid && !dec.bitLogp(12)) return;
  extra.first = dec.bitLogp(1);
  const int length = hybrid ? int(dec.uint(256)) + 2 : bytes - (dec.tell() + 7) / 8;
  if (8 * (bytes - length) < dec.tell()) return;
  extra.data = dec.buf.last(size_t(length));
  dec.buf = dec.buf.first(size_t(bytes - length));
}

base::Err Decoder::decodeRedundant(Redundant& extra) {
  setBands(0);
  ecDec dec(extra.data);
  base::Err err = celt_.decode(dec, 240, streamChannels_, extra.pcm);
  extra.rng = celt_.rng();
  return err;
}

// ---- Whole frames ----

base::Err Decoder::lost(std::span<float> pcm) {
  const int n = int(pcm.size()) / channels_, most = rate_ / 50;
  if (n < rate_ / 400) return errOutputSize;
  std::fill(pcm.begin(), pcm.end(), 0.f);
  if (!havePrev_) return {};
  if (n > most && prevMode_ != Mode::SILK) {
    const size_t piece = size_t(most * channels_);
    for (; pcm.size() > piece; pcm = pcm.subspan(piece))
      if (base::Err err = lost(pcm.first(piece))) return err;
    return lost(pcm);
  }

  if (prevMode_ != Mode::SILK) {
    setBands(prevMode_ == Mode::CELT ? 0 : 17);
    if (base::Err err = celt_.conceal(pcm, n * ds_)) return err;
  }
  if (prevMode_ != Mode::CELT) {
    silk(nullptr, silk_.like(std::max(10, 1000 * n / rate_)), n);
    addSilk(pcm);
  }
  finalRange_ = 0;
  prevRedundancy_ = false;
  return {};
}

base::Result<int> Decoder::frame(std::span<const uint8_t> data, std::span<float> pcm) {
  const int n = frameSize_, f5 = rate_ / 200, half = rate_ / 400 * channels_;
  pcm = pcm.first(size_t(n * channels_));
  if (data.size() < 2) {
    if (base::Err err = lost(pcm)) return err;
    return n;
  }
  const Mode mode = mode_;
  ecDec dec(data);

  // The old mode goes on for a moment. SILK must be heard before its state is replaced, CELT only
  // when it is clear that no redundant frame does better.
  const bool wasCELT = havePrev_ && prevMode_ == Mode::CELT;
  bool transition = havePrev_ && (mode == Mode::CELT ? !wasCELT && !prevRedundancy_ : wasCELT);
  float old[2 * 240];
  auto goOn = [&] { return lost({old, size_t(std::min(f5, n) * channels_)}); };
  if (transition && mode == Mode::CELT)
    if (base::Err err = goOn()) return err;

  if (mode != Mode::CELT) {
    if (wasCELT) silk_.reset();
    const int rate = mode == Mode::hybrid ? 16000 : 8000 + 4000 * int(bandwidth_);
    if (base::Err err = silk(&dec, {rate, 1000 * n / rate_, streamChannels_}, n)) return err;
  }
  Redundant extra;
  findRedundant(dec, extra);
  const bool redundant = !extra.data.empty();
  transition = transition && !redundant;
  if (transition && mode != Mode::CELT)
    if (base::Err err = goOn()) return err;
  if (redundant && extra.first)
    if (base::Err err = decodeRedundant(extra)) return err;

  setBands(mode == Mode::CELT ? 0 : 17);
  if (mode != Mode::SILK) {
    if (havePrev_ && mode != prevMode_ && !prevRedundancy_) celt_.reset();
    if (base::Err err = celt_.decode(dec, n * ds_, streamChannels_, pcm)) return err;
  } else {
    std::fill(pcm.begin(), pcm.end(), 0.f);
    // What CELT had above SILK fades out.
    if (havePrev_ && prevMode_ == Mode::hybrid && !(redundant && extra.first && prevRedundancy_)) {
      constexpr uint8_t silence[] = {0xFF, 0xFF};
      ecDec nothing(silence);
      setBands(0);
      if (base::Err err = celt_.decode(nothing, 120, streamChannels_, pcm)) return err;
    }
  }
  if (mode != Mode::CELT) addSilk(pcm);

  if (redundant && !extra.first) {
    celt_.reset();
    if (base::Err err = decodeRedundant(extra)) return err;
    float* end = pcm.data() + pcm.size() - half;
    fade(end, extra.pcm + half, end);
  }
  // The first half of 5 ms is that of the old sound, and then comes the change.
  auto begin = [&](const float* from) {
    std::copy_n(from, half, pcm.data());
    fade(from + half, pcm.data() + half, pcm.data() + half);
  };
  if (redundant && extra.first && (!havePrev_ || prevMode_ != Mode::SILK || prevRedundancy_))
    begin(extra.pcm);
  if (transition) {
    if (n >= f5)
      begin(old);
    else
      fade(old, pcm.data(), pcm.data());
  }

  finalRange_ = dec.rng ^ extra.rng;
  prevMode_ = mode;
  havePrev_ = true;
  prevRedundancy_ = redundant && !extra.first;
  return n;
}

}  // namespace zoruduzo::opus
