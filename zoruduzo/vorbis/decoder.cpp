// A packet holds a block of the sound as a spectrum. Blocks are long or short, and overlap: a
// block fades in while the one before it fades out, so a packet completes the samples from
// the middle of the last block to the middle of its own. Between a long and a short block the
// slopes are short, and stand in the middle of the long one's half.
//
// The transform's result has each sample of a block twice, but for the sign. So only that is
// kept, and fft::join() makes the sound where two blocks meet.
//
// Packets may be cut anywhere: what is missing counts as zero. A damaged one can hold numbers
// that are none, and these are silence.

#include "zoruduzo/vorbis/decoder.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <numbers>

#include "base/bytes.h"
#include "base/vectors.h"

namespace zoruduzo::vorbis {
namespace {

using base::Err;
using base::errorf;

using base::Floats, base::four;  // all sizes are multiples of that

Err checkHeader(Packet b, uint8_t kind, std::string_view what) {
  if (b.size() >= 7 && b[0] == kind && base::textof(b.subspan(1, 6)) == "vorbis") return {};
  return errorf(
      "the Vorbis {} header packet is missing or wrong: this is not a Vorbis stream, or the file "
      "is damaged",
      what);
}

Err tooMany() { return Err("the Vorbis file has too many streams with headers of their own"); }

// Channels that are alike are coded as the louder one and the difference.
void uncouple(float* magnitude, float* angle, size_t n) {
  for (size_t i = 0; i < n; i += 4) {
    const Floats m = four(magnitude + i), a = four(angle + i), size = a > 0 ? a : -a;
    const Floats other = m > 0 ? m - size : m + size;
    four(magnitude + i) = a > 0 ? m : other;
    four(angle + i) = a > 0 ? other : m;
  }
}

void multiply(float* v, float* by, size_t n) {
  for (size_t i = 0; i < n; i += 4) four(v + i) *= four(by + i);
}

void silenceWrong(float* v, size_t n) {
  for (size_t i = 0; i < n; i += 4) {
    auto& x = four(v + i);
    x = x >= -FLT_MAX && x <= FLT_MAX ? x : Floats{};
  }
}

}  // namespace

float slope(int i, int n) {
  const double s = std::sin((i + 0.5) / n * (std::numbers::pi / 2));
  return float(std::sin(std::numbers::pi / 2 * s * s));
}

std::vector<int> wavOrder(int64_t channels) {
  switch (channels) {
    case 3:
      return {0, 2, 1};
    case 5:
      return {0, 2, 1, 3, 4};
    case 6:
      return {0, 2, 1, 5, 3, 4};
    case 7:
      return {0, 2, 1, 6, 5, 3, 4};
    case 8:
      return {0, 2, 1, 7, 5, 6, 3, 4};
  }
  std::vector<int> order(channels);
  for (int c = 0; c < channels; c++) order[c] = c;
  return order;
}

// ---- Headers ----

base::Result<std::unique_ptr<Decoder>> NewDecoder(Packet ident, Packet comment, Packet setup,
                                                  Room& room) {
  auto dec = std::make_unique<Decoder>();
  if (Err err = dec->readIdent(ident, room)) return err;
  if (Err err = checkComment(comment)) return err;
  if (Err err = dec->readSetup(setup, room)) return err;
  return dec;
}

Err Decoder::readIdent(Packet b, Room& room) {
  if (Err err = checkHeader(b, 1, "identification")) return err;
  if (b.size() < 30)
    return Err("the Vorbis identification header is too short: the file is damaged");
  if (const auto version = base::le<uint32_t>(&b[7]))
    return errorf("the Vorbis stream is of version {}, and only version 0 (Vorbis I) is known",
                  version);
  Channels = b[11];
  SampleRate = base::le<uint32_t>(&b[12]);
  blocksize_ = {1 << (b[28] & 15), 1 << (b[28] >> 4)};
  if (Channels == 0 || SampleRate == 0)
    return Err("the Vorbis stream has no channels or no sample rate: the file is damaged");
  for (int size : blocksize_)
    if (size < 64 || size > 8192)
      return errorf(
          "the Vorbis stream has a block size of {}, and Vorbis I has 64 to 8192: the file is "
          "damaged",
          size);
  if (blocksize_[1] < blocksize_[0] || !(b[29] & 1))
    return Err(
        "the Vorbis identification header is not valid (block sizes or the framing bit): the file "
        "is damaged");
  if ((room.samples -= Channels * blocksize_[1]) < 0) return tooMany();

  for (int i = 0; i < 2; i++) {
    const int n = blocksize_[i] / 2;
    for (int k = 0; k < n; k++) slopes_[i].push_back(slope(k, n));
    mdct_[i] = &fft::Mdct<float>::of(n);
  }
  const std::vector<float> block(blocksize_[1] / 2);
  block_.assign(Channels, block);
  last_.assign(Channels, block);
  out_.resize(Channels);
  channels_.resize(Channels);
  return {};
}

Err checkComment(Packet b) {
  if (Err err = checkHeader(b, 3, "comment")) return err;
  base::ByteReader r(b.subspan(7));
  r.take(r.le<uint32_t>());
  for (uint32_t n = r.le<uint32_t>(); n > 0 && !r.truncated(); n--) r.take(r.le<uint32_t>());
  if (r.truncated()) return Err("the Vorbis comment header is cut short: the file is damaged");
  return {};
}

Err Decoder::readSetup(Packet b, Room& room) {
  if (Err err = checkHeader(b, 5, "setup")) return err;
  BitReader r(b.subspan(7));
  for (uint32_t n = r.bits(8) + 1; n > 0; n--) {
    auto book = readCodebook(r, room);
    if (!book) return book.err();
    books_.push_back(std::move(*book));
  }

  for (uint32_t n = r.bits(6) + 1; n > 0; n--)
    if (r.bits(16))
      return Err(
          "the Vorbis setup header has a time domain transform, which Vorbis I does not have: the "
          "file is damaged");

  for (uint32_t n = r.bits(6) + 1; n > 0; n--) {
    const uint32_t type = r.bits(16);
    if (type > 1)
      return errorf(
          "the Vorbis setup header has a floor of type {}, which Vorbis I does not have: the file "
          "is damaged",
          type);
    if (type == 0 && (room.samples -= blocksize_[0] + blocksize_[1]) < 0) return tooMany();
    auto floor = type == 1 ? readFloor1(r, books_.size())
                           : readFloor0(r, books_, {blocksize_[0] / 2, blocksize_[1] / 2});
    if (!floor) return floor.err();
    floors_.push_back(std::move(*floor));
  }

  for (uint32_t n = r.bits(6) + 1; n > 0; n--) {
    const uint32_t type = r.bits(16);
    if (type > 2)
      return errorf(
          "the Vorbis setup header has a residue of type {}, which Vorbis I does not have: the "
          "file is damaged",
          type);
    auto residue = readResidue(r, int(type), books_);
    if (!residue) return residue.err();
    residues_.push_back(std::move(*residue));
  }

  for (uint32_t n = r.bits(6) + 1; n > 0; n--)
    if (Err err = readMapping(r)) return err;

  for (uint32_t n = r.bits(6) + 1; n > 0; n--) {
    const bool isLong = r.bit();
    const uint32_t types = r.bits(32);  // of the window and the transform
    const uint32_t mapping = r.bits(8);
    if (types || mapping >= mappings_.size())
      return Err("the Vorbis setup header has a bad mode: the file is damaged");
    modes_.push_back({isLong, int(mapping)});
  }
  if (!r.bit() || r.truncated())
    return Err("the Vorbis setup header has no framing bit at its end: the file is damaged");
  return {};
}

Err Decoder::readMapping(BitReader& r) {
  if (r.bits(16))
    return Err(
        "the Vorbis setup header has a mapping of a type Vorbis I does not have: the file is "
        "damaged");
  Mapping mapping;
  mapping.submaps.resize(r.bit() ? r.bits(4) + 1 : 1);
  if (r.bit()) {
    const unsigned width = std::bit_width(uint64_t(Channels - 1));
    for (uint32_t n = r.bits(8) + 1; n > 0; n--) {
      const int magnitude = int(r.bits(width)), angle = int(r.bits(width));
      if (magnitude == angle || magnitude >= Channels || angle >= Channels)
        return Err("the Vorbis setup header has a bad channel coupling: the file is damaged");
      mapping.coupling.emplace_back(magnitude, angle);
    }
  }
  if (r.bits(2))
    return Err("the Vorbis setup header has a reserved mapping field set: the file is damaged");
  mapping.mux.resize(Channels);
  if (mapping.submaps.size() > 1)
    for (int& submap : mapping.mux) {
      submap = int(r.bits(4));
      if (submap >= std::ssize(mapping.submaps))
        return Err(
            "the Vorbis setup header sends a channel to a submap that is not there: the file is "
            "damaged");
    }
  for (auto& [floor, residue] : mapping.submaps) {
    r.bits(8);
    floor = int(r.bits(8));
    residue = int(r.bits(8));
    if (floor >= std::ssize(floors_) || residue >= std::ssize(residues_))
      return Err(
          "the Vorbis setup header names a floor or residue that is not there: the file is "
          "damaged");
  }
  mappings_.push_back(std::move(mapping));
  return {};
}

// ---- Audio packets ----

int Decoder::BlockSize(Packet pkt) const {
  BitReader r(pkt);
  if (pkt.empty() || r.bit()) return 0;
  const uint32_t mode = r.bits(std::bit_width(modes_.size() - 1));
  return r.truncated() || mode >= modes_.size() ? 0 : blocksize_[modes_[mode].isLong];
}

base::Result<std::span<const std::vector<float>>> Decoder::Decode(Packet pkt) {
  BitReader r(pkt);
  if (r.bit()) return Err("not an audio packet");
  const uint32_t number = r.bits(std::bit_width(modes_.size() - 1));
  if (r.truncated() || number >= modes_.size())
    return Err("the Vorbis audio packet is cut short or names a mode that is not there");
  const Mode& mode = modes_[number];
  const int n = blocksize_[mode.isLong], half = n / 2;
  Shape shape{n, n, n};
  if (mode.isLong) {
    if (!r.bit()) shape.left = blocksize_[0];
    if (!r.bit()) shape.right = blocksize_[0];
  }

  readSpectra(r, mappings_[mode.mapping], half);
  for (int64_t c = 0; c < Channels; c++) {
    const auto lines = std::span(block_[c]).first(half);
    if (channels_[c].sounds)
      mdct_[mode.isLong]->dct4(lines, lines);
    else
      std::ranges::fill(lines, 0.f);
    if (!havePrev_) continue;
    out_[c].resize(prev_.n / 4 + n / 4);
    overlap(last_[c].data(), block_[c].data(), out_[c], shape);
    silenceWrong(out_[c].data(), out_[c].size());
  }
  std::swap(block_, last_);
  prev_ = shape;
  if (std::exchange(havePrev_, true)) return std::span<const std::vector<float>>(out_);
  return std::span<const std::vector<float>>();
}

// The spectra of all channels that sound.
void Decoder::readSpectra(BitReader& r, const Mapping& mapping, int half) {
  for (int64_t c = 0; c < Channels; c++) {
    const Floor& floor = floors_[mapping.submaps[mapping.mux[c]].floor];
    channels_[c].sounds =
        std::visit([&](auto& f) { return f.decode(r, books_, channels_[c].floor); }, floor);
  }
  if (r.truncated()) {
    for (Channel& channel : channels_) channel.sounds = false;
    return;
  }

  // A coupled channel has its part in the other one's sound, even when it has none itself.
  std::array<bool, 256> dont;
  for (int64_t c = 0; c < Channels; c++) dont[c] = !channels_[c].sounds;
  for (auto [m, a] : mapping.coupling)
    if (!dont[m] || !dont[a]) dont[m] = dont[a] = false;

  for (int64_t c = 0; c < Channels; c++) std::fill_n(block_[c].begin(), half, 0.f);
  for (int submap = 0; submap < std::ssize(mapping.submaps); submap++) {
    std::array<float*, 256> vecs;
    std::array<bool, 256> marks;
    size_t count = 0;
    for (int64_t c = 0; c < Channels; c++)
      if (mapping.mux[c] == submap) {
        vecs[count] = block_[c].data();
        marks[count++] = dont[c];
      }
    residue_.decode(r, residues_[mapping.submaps[submap].residue], books_,
                    std::span(vecs).first(count), std::span(marks).first(count), half);
  }
  for (auto step = mapping.coupling.rbegin(); step != mapping.coupling.rend(); step++)
    uncouple(block_[step->first].data(), block_[step->second].data(), half);

  gains_.resize(half);
  for (int64_t c = 0; c < Channels; c++) {
    if (!channels_[c].sounds) continue;
    const Floor& floor = floors_[mapping.submaps[mapping.mux[c]].floor];
    std::visit([&](auto& f) { f.curve(channels_[c].floor, gains_); }, floor);
    multiply(block_[c].data(), gains_.data(), half);
  }
}

// `before` and `after` are the transforms of the last block and of this one. With h for half of
// their length, the last block goes on behind its middle with -before[h - 1] ... -before[0],
// -before[0] ..., and this one comes to its middle with after[h] ... after[2h - 1],
// -after[2h - 1] ... -after[h].
void Decoder::overlap(const float* before, const float* after, std::span<float> out,
                      Shape shape) const {
  const int length = int(out.size()), last = prev_.n / 4, h = shape.n / 4;
  if (prev_.right == shape.left) {
    const int width = shape.left / 2, from = last - width / 2;
    for (int i = 0; i < from; i++) out[i] = -before[last - 1 - i];
    fft::join<float>({before, size_t(width / 2)}, {after + 2 * h - width / 2, size_t(width / 2)},
                     rising(shape.left), out.subspan(from, width));
    for (int i = from + width; i < length; i++) out[i] = -after[2 * h - 1 - (i - last)];
    return;
  }

  // A packet is missing between the two, and the slopes do not fit: each has its own.
  const auto down = rising(prev_.right), up = rising(shape.left);
  auto weight = [](std::span<const float> slope, int i) {
    return i < 0 ? 0 : i < int(slope.size()) ? slope[i] : 1;
  };
  for (int i = 0; i < length; i++) {
    const int place = i - last;  // from the middle between the two
    out[i] = 0;
    if (place < last)
      out[i] -= (place < 0 ? before[-place - 1] : before[place]) *
                weight(down, int(down.size()) / 2 - 1 - place);
    if (place >= -h)
      out[i] += (place < 0 ? after[2 * h + place] : -after[2 * h - 1 - place]) *
                weight(up, int(up.size()) / 2 + place);
  }
}

}  // namespace zoruduzo::vorbis
