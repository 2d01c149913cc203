// A block's samples are numbers in a code (words.h), from which the passes (pass.h) make
// sound again, and then left and right from the difference and the middle.
//
// Integers of up to 32 bits may have had low bits taken off that are the same in all of
// them, or that lie in a stream of their own. The block's checksum is that of the samples
// without these, and they have one of theirs.

#include "zoruduzo/wavpack/decoder.h"

#include <algorithm>
#include <bit>

namespace zoruduzo::wavpack {

// Bounds a count that comes from the header alone, since a few bytes of bitstream can stand for
// very many samples.
constexpr int64_t kMostSamples = 1 << 24;
constexpr size_t kMostPasses = 16;

static Err nofloats() {
  return Err(
      "this WavPack block holds floating-point samples, which this reader does not read yet");
}

// Copies the body first, because the sub-blocks and both bit readers are views into body_ and must
// last through the calls of Decode. The state is replaced as a whole, so nothing of the block
// before it leaks into the passes or checksums.
Err BlockDecoder::Open(const Header& header, std::span<const uint8_t> body) {
  h_ = header;
  body_.assign(body.begin(), body.end());
  s_ = {};
  if (h_.flags & flagDSD) return Err("this WavPack block is DSD, which this reader does not read");
  if (h_.flags & flagMono && h_.flags & flagFalseStereo)
    return Err("this WavPack block has bad flags");
  auto metas = metadata(body_);
  if (!metas) return metas.err();
  // Goes by the order in the file: weights and history are assigned to passes that the terms have
  // made, so terms must come first.
  for (const Meta& meta : *metas)
    if (Err err = read(meta)) return err;
  if (h_.flags & flagHybrid) return errHybrid;
  if (h_.flags & flagFloat) return nofloats();
  left_ = h_.samples;
  // A block without samples is good and needs no bitstream.
  if (left_ == 0) return {};
  if (!s_.bits) return Err("the WavPack block has no samples");
  if (left_ > kMostSamples) return Err("the WavPack block says it has too many samples");
  return {};
}

Err BlockDecoder::read(const Meta& meta) {
  base::ByteReader r(meta.data);
  const size_t size = meta.data.size();
  switch (meta.id) {
    case idTerms:
      return readTerms(meta.data);
    case idWeights:
      return readWeights(meta.data);
    case idHistory:
      return readDecorrSamples(meta.data);
    case idEntropy:
      // Three 16-bit logarithms for each coded channel, so 6 bytes or 12. False stereo has one
      // coded channel.
      if (size != size_t(6 * h_.coded())) return Err("the WavPack block has bad entropy variables");
      for (int64_t c = 0; c < h_.coded(); c++)
        for (uint32_t& median : s_.words.c[c].median) median = uint32_t(wpExp2s(r.le<uint16_t>()));
      return {};
    case idHybridProfile:
    case idShaping:
      return errHybrid;
    case idFloat:
      return nofloats();
    case idExtended:
      if (size != 4) return Err("the WavPack block has bad 32-bit information");
      // Five bits each, so that each count alone is a valid shift of 32 bits.
      for (uint32_t* n : {&s_.sent, &s_.zeros, &s_.ones, &s_.dups}) *n = r.u8() & 31;
      return {};
    case idBitstream:
      if (size == 0 || size & 1) return Err("the WavPack block has a bad bitstream");
      s_.bits.emplace(meta.data);
      return {};
    case idExtraBits:
    case idExtraBitsWidth:
      if (size <= 4 || size & 1) return Err("the WavPack block has a bad extra bitstream");
      // The first four bytes are the checksum of the finished samples, and the bits follow. The
      // wide kind begins these with five bits for the largest width; 0 makes extend() read `sent`
      // bits for each sample.
      s_.crcWVX = r.le<uint32_t>();
      s_.extra.emplace(meta.data.subspan(4));
      s_.maxWidth = meta.id == idExtraBitsWidth ? int(s_.extra->bits(5)) : 0;
      return {};
  }
  // Other ids, idChannels and idRate among them, are passed over without an error.
  return {};
}

Err BlockDecoder::readTerms(std::span<const uint8_t> data) {
  if (data.size() > kMostPasses) return Err("the WavPack block has too many decorrelation terms");
  s_.passes.clear();
  // Walks backwards, since passes are undone in the reverse of their stored order. A byte has the
  // term plus 5 in its low five bits and delta in the top three: 86 is 22 + 2 * 32, so term 17 and
  // delta 2. Negative terms predict from the other channel and need two.
  for (size_t i = data.size(); i--;) {
    const int term = (data[i] & 31) - 5;
    const bool valid = (term >= 1 && term <= 8) || term == 17 || term == 18 ||
                       (term >= -3 && term <= -1 && h_.coded() == 2);
    if (!valid) return Err("the WavPack block has a bad decorrelation term");
    s_.passes.push_back({.term = term, .delta = data[i] >> 5});
  }
  return {};
}

Err BlockDecoder::readWeights(std::span<const uint8_t> data) {
  const size_t channels = h_.coded(), n = data.size() / channels;
  if (n > s_.passes.size()) return Err("the WavPack block has too many decorrelation weights");
  for (Pass& pass : s_.passes) pass.weight = {};
  // Weights are stored in the order of the terms, so the first belongs to the last of `passes`. If
  // there are fewer weights than passes, the rest keep 0.
  for (size_t i = 0; i < n; i++)
    for (size_t c = 0; c < channels; c++)
      s_.passes[s_.passes.size() - 1 - i].weight[c] = restoreWeight(int8_t(data[i * channels + c]));
  return {};
}

Err BlockDecoder::readDecorrSamples(std::span<const uint8_t> data) {
  const int64_t channels = h_.coded();
  base::ByteReader r(data);
  for (Pass& pass : s_.passes) pass.before = {};
  // Also in stored order. The history may stop after any pass, and those left keep zeros; but it
  // may neither end within a pass nor go on behind the last.
  for (size_t i = s_.passes.size(); i-- && r.left();) {
    Pass& pass = s_.passes[i];
    // The value of a channel so many frames before the first.
    auto take = [&](int64_t back, int64_t c) {
      // `before` ends where the first frame begins: one frame back in stereo is its last two
      // values.
      pass.before[std::ssize(pass.before) - back * channels + c] =
          wpExp2s(int16_t(r.le<uint16_t>()));
    };
    if (pass.term < 0) {  // each weight's source is the other channel
      take(1, 1);
      take(1, 0);
    } else if (pass.term > 8) {
      // Terms 17 and 18 store the newer value first, one channel after the other; terms 1 to 8
      // below store whole frames, the oldest first.
      for (int64_t c = 0; c < channels; c++)
        for (int64_t back : {1, 2}) take(back, c);
    } else {
      for (int64_t back = pass.term; back > 0; back--)
        for (int64_t c = 0; c < channels; c++) take(back, c);
    }
  }
  if (r.truncated() || r.left()) return Err("the WavPack block has bad decorrelation samples");
  return {};
}

// ---- Samples ----

Result<std::span<const int32_t>> BlockDecoder::Decode(int64_t frames) {
  // undo() gets a pointer with this many frames of room in front of it, so the samples must not
  // start at the beginning of buf_.
  const int64_t channels = h_.coded(), room = kFramesBefore * channels;
  frames = std::min(frames, left_);
  buf_.resize(room + frames * channels);
  const auto samples = std::span(buf_).subspan(room);
  if (!s_.words.lossless(*s_.bits, samples, channels) || s_.bits->truncated())
    return Err("the WavPack block ends before its samples do (the file is damaged)");
  for (Pass& pass : s_.passes) pass.undo(samples.data(), frames, channels);
  if (!check(samples)) return Err("a WavPack block has samples out of range (the file is damaged)");
  left_ -= frames;

  unsigned shift = h_.shift();
  if (h_.flags & flagExtended) {
    const uint32_t same = s_.zeros + s_.ones + s_.dups;
    // Bits that are all zero need only a shift. The slower way is for bits that must be read, and
    // for `zeros`, `ones` or `dups` when nothing was sent.
    if (s_.extra || (!s_.sent && same))
      extend(samples);
    else
      shift += s_.sent + same;
    // Both checksums run on over the calls, so they can be compared only once the last frame is
    // out.
    if (s_.extra && left_ == 0 && (s_.extra->truncated() || s_.extracrc != s_.crcWVX))
      return Err("a WavPack block fails its extra-bits checksum (the file is damaged)");
  }
  if (shift &= 31)
    for (int32_t& s : samples) s = int32_t(uint32_t(s) << shift);
  if (left_ == 0 && s_.crc != h_.crc)
    return Err("a WavPack block fails its checksum (the file is damaged)");
  if (!(h_.flags & flagFalseStereo)) return std::span<const int32_t>(samples);

  twice_.resize(2 * frames);
  for (int64_t i = 0; i < frames; i++) twice_[2 * i] = twice_[2 * i + 1] = samples[i];
  return std::span<const int32_t>(twice_);
}

// Makes left and right of joint stereo, and counts the checksum. False when a sample is
// larger than the header says.
bool BlockDecoder::check(std::span<int32_t> samples) {
  const int64_t limit = (int64_t{1} << h_.magnitude()) + 2;
  // One comparison for both ends: a sum below zero becomes a huge unsigned number. Magnitude 0
  // gives a limit of 3, so -3 to 3 pass and 4 does not.
  auto fits = [limit](int32_t s) { return uint64_t(s + limit) <= uint64_t(2 * limit); };
  bool good = true;
  uint32_t crc = s_.crc;
  if (h_.coded() == 1) {
    for (int32_t s : samples) {
      good &= fits(s);
      crc = checksum(crc, s);
    }
  } else {
    const bool joint = h_.flags & flagJoint;
    for (size_t i = 0; i < samples.size(); i += 2) {
      auto a = uint32_t(samples[i]), b = uint32_t(samples[i + 1]);
      if (joint) {
        // `a` is left less right and `b` the middle. Halving must be done on the signed value, so
        // that negative differences round down; the rest is unsigned, so that damaged numbers
        // wrap.
        b -= uint32_t(samples[i] >> 1);
        a += b;
      }
      samples[i] = int32_t(a);
      samples[i + 1] = int32_t(b);
      good &= fits(samples[i]) & fits(samples[i + 1]);
      crc = checksum(crc, samples[i], samples[i + 1]);
    }
  }
  s_.crc = crc;
  return good;
}

// Gives the samples the low bits back that they had.
void BlockDecoder::extend(std::span<int32_t> samples) {
  for (int32_t& s : samples) {
    auto v = uint32_t(s);
    if (s_.extra && s_.sent) {
      const int width = std::bit_width(uint32_t(s < 0 ? ~s : s)), room = s_.maxWidth - width;
      // A sample gets as many bits as fit in maxWidth with those it has, up to `sent`, and zeros
      // for the rest. With maxWidth 5 and `sent` 4, 3 has two bits, so three are read and one zero
      // is added.
      const unsigned n = s_.maxWidth == 0 ? s_.sent : unsigned(std::clamp(room, 0, int(s_.sent)));
      v = (v << n | s_.extra->bits(n)) << (s_.sent - n);
    }
    if (s_.zeros)
      v <<= s_.zeros;
    else if (s_.ones)
      v = ((v + 1) << s_.ones) - 1;
    else if (s_.dups)
      v = ((v + (v & 1)) << s_.dups) - (v & 1);
    s = int32_t(v);
    // Taken before Decode applies the header's shift, in halves of 16 bits.
    if (s_.extra) s_.extracrc = checksum(s_.extracrc, int32_t(v & 0xFFFF), int32_t(v >> 16));
  }
}

}  // namespace zoruduzo::wavpack
