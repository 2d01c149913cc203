// Samples are converted in loops over one layout each, four at a time where the compiler does not
// find out by itself how to: nothing is decided per sample.
//
// Integers become floats by a multiplication with a power of two, which is exact, so the
// one rounding is that from 32 bits to a float's 24.

#include "zoruduzo/internal/rawpcm/rawpcm.h"

#include "base/bytes.h"
#include "base/vectors.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/g711/g711.h"

namespace zoruduzo::rawpcm {
namespace {

using namespace format;

// The biggest frame has 256 channels of 8 bytes, 2048 in all, so at least 32 frames fit.
constexpr int64_t kBuffer = 65536;
constexpr int64_t kMaxChannels = 256, kMaxRate = 20'000'000;

// ---- Samples in bytes ----

template <int width>
using Bits = std::conditional_t<
    width == 1, uint8_t,
    std::conditional_t<width == 2, uint16_t, std::conditional_t<width == 8, uint64_t, uint32_t>>>;

// The bytes of a sample as a number, at the top of its bits.
template <int width, bool big>
Bits<width> get(const uint8_t* p) {
  // Three bytes go to the top of 32 bits with a zero byte below, so the sign needs no extension:
  // FF FF FF becomes 0xFFFFFF00, which is -256 once signed, and -256 / 2^31 is -1 / 2^23.
  if constexpr (width == 3)
    return big ? p[0] << 24 | p[1] << 16 | p[2] << 8 : p[2] << 24 | p[1] << 16 | p[0] << 8;
  else
    return big ? base::be<Bits<width>>(p) : base::le<Bits<width>>(p);
}
// Unlike get(), this takes the number at the bottom of its bits; of four bytes for a width of 3,
// the top one is dropped.
template <int width, bool big>
void put(uint8_t* p, Bits<width> v) {
  if constexpr (width == 3) {
    p[big ? 0 : 2] = uint8_t(v >> 16);
    p[1] = uint8_t(v >> 8);
    p[big ? 2 : 0] = uint8_t(v);
  } else {
    big ? base::putbe(p, v) : base::putle(p, v);
  }
}

using base::Floats, base::Ints;

// What quant() makes of four samples, by way of their halves. Floats hold all of those for a scale
// of up to 2^23.
Ints quantfour(const float* in, float scale) {
  Floats x = base::four(in);
  // Only NaN differs from itself, and it becomes 0. Working in halves avoids adding 0.5 to a
  // float, which would round 0.49999997 up to 1.
  x = x == x ? x * (2 * scale) : 0;
  x = x > -2 * scale ? x : -2 * scale;
  // The top is the even number below: for a scale of 32768 it is 65534, which gives 32767. 65535
  // would round up to 32768 and wrap around in 16 bits.
  x = x < 2 * scale - 2 ? x : 2 * scale - 2;
  const Ints halves = __builtin_convertvector(x, Ints);
  // The conversion has cut off what is less than a half. The shift by 31 gives -1 for negative
  // numbers and so mirrors the rounding: 3 gives (3 + 1) >> 1 = 2, and -3 gives (-3 + 1 - 1) >> 1
  // = -2.
  return (halves + 1 + (halves >> 31)) >> 1;
}

// `n` counts samples, not frames or bytes. The layout is decided when a pair is picked, outside
// the loops.
struct Codec {
  void (*decode)(float* out, const uint8_t* bytes, size_t n);
  void (*encode)(uint8_t* bytes, const float* in, size_t n);
};

template <int width, bool big>
constexpr Codec integers{[](float* out, const uint8_t* bytes, size_t n) {
                           using Int = std::make_signed_t<Bits<width>>;
                           // Taken from the bits of Int, not from the width, because get() puts 3
                           // bytes at the top of 32 bits: their scale is 2^-31 here, but 2^23 in
                           // encoding.
                           constexpr float scale = 1.f / (uint64_t{1} << (sizeof(Int) * 8 - 1));
                           for (size_t i = 0; i < n; i++)
                             out[i] = float(Int(get<width, big>(bytes + i * width))) * scale;
                         },
                         [](uint8_t* bytes, const float* in, size_t n) {
                           constexpr double scale = uint64_t{1} << (width * 8 - 1);
                           size_t i = 0;
                           // Four bytes would need halves up to 2^32, too big for 32 bits and too
                           // fine for a float, so the loop below converts all of them in double.
                           // For smaller widths it takes the last three samples at most.
                           if constexpr (width < 4) {
                             for (; i + 4 <= n; i += 4) {
                               const Ints four = quantfour(in + i, scale);
                               for (int k = 0; k < 4; k++)
                                 put<width, big>(bytes + (i + k) * width, Bits<width>(four[k]));
                             }
                           }
                           for (; i < n; i++)
                             put<width, big>(bytes + i * width, Bits<width>(quant(in[i], scale)));
                         }};

// Nothing is clamped, so values beyond 1 stay as they are.
template <class F, bool big>
constexpr Codec floats{
    [](float* out, const uint8_t* bytes, size_t n) {
      for (size_t i = 0; i < n; i++)
        out[i] = float(std::bit_cast<F>(get<sizeof(F), big>(bytes + i * sizeof(F))));
    },
    [](uint8_t* bytes, const float* in, size_t n) {
      for (size_t i = 0; i < n; i++)
        put<sizeof(F), big>(bytes + i * sizeof(F), std::bit_cast<Bits<sizeof(F)>>(F(in[i])));
    }};

// 128 is silence: the bytes 0 to 255 stand for -1 to 127 / 128.
constexpr Codec unsigneds{[](float* out, const uint8_t* bytes, size_t n) {
                            for (size_t i = 0; i < n; i++) out[i] = float(bytes[i] - 128) / 128;
                          },
                          [](uint8_t* bytes, const float* in, size_t n) {
                            for (size_t i = 0; i < n; i++)
                              bytes[i] = uint8_t(quant(in[i], 128) + 128);
                          }};

template <auto decode, auto encode>
constexpr Codec companded{[](float* out, const uint8_t* bytes, size_t n) {
                            decode({out, n}, {bytes, n});
                          },
                          [](uint8_t* bytes, const float* in, size_t n) {
                            encode({bytes, n}, {in, n});
                          }};

// The width is not checked: a signed one other than 1 to 3 is taken for 4, and a float one other
// than 4 for 8. Valid() has to hold before.
template <bool big>
Codec codec(Kind kind, int64_t width) {
  switch (kind) {
    case Signed:
      return width == 1   ? integers<1, big>
             : width == 2 ? integers<2, big>
             : width == 3 ? integers<3, big>
                          : integers<4, big>;
    case Float:
      return width == 4 ? floats<float, big> : floats<double, big>;
    case Unsigned:
      return unsigneds;
    case ALaw:
      return companded<g711::DecodeALaw, g711::EncodeALaw>;
    default:
      return companded<g711::DecodeMuLaw, g711::EncodeMuLaw>;
  }
}

Codec codec(const Layout& l) {
  return l.Big ? codec<true>(l.Kind, l.Width) : codec<false>(l.Kind, l.Width);
}

// ---- Reading ----

class PCMStream : public Stream {
 public:
  // The source must stand at `start` already, as NewStream leaves it. align_ and frames_ are taken
  // from info_, as `info` has been moved from by then, so info_ must stay declared before them.
  PCMStream(std::shared_ptr<ByteSource> source, Info info, Layout layout, int64_t start)
      : source_(std::move(source)),
        info_(std::move(info)),
        layout_(layout),
        start_(start),
        align_(info_.Channels * layout.Width),
        frames_(info_.Frames),
        buf_(kBuffer) {}

  Info info() override { return info_; }

  ReadResult Read(std::span<float> samples) override {
    if (at_ == frames_) return {0, EndOfFile};
    // Whole frames only: as many as are left, as the caller has room for and as buf_ holds. Frames
    // of 16-bit stereo have 4 bytes, so a call gives at most 16384.
    const int64_t want =
        std::min({frames_ - at_, std::ssize(samples) / info_.Channels, std::ssize(buf_) / align_});
    if (want == 0) return {0, Err("the sample buffer is smaller than a frame")};

    auto [bytes, err] = ReadFull(*source_, std::span(buf_).first(want * align_));
    const int64_t n = bytes / align_;
    // An error that comes after whole frames is not told with them; the next call asks the source
    // again.
    if (n == 0) {
      if (!is(err, EndOfFile) && !is(err, ErrUnexpectedEOF)) return {0, err};
      frames_ = at_;  // the file has become shorter
      return {0, EndOfFile};
    }
    at_ += n;
    layout_.Decode(samples.first(n * info_.Channels), buf_);
    return {n, {}};
  }

  Err SeekFrame(int64_t frame) override {
    // The end itself is a valid place, where Read tells EndOfFile. at_ changes only after the
    // source has moved.
    if (frame < 0 || frame > frames_) return Err("seeking past the end of the audio");
    if (auto sought = source_->Seek(start_ + frame * align_, Whence::start); sought.err)
      return sought.err;
    at_ = frame;
    return {};
  }

 private:
  std::shared_ptr<ByteSource> source_;
  Info info_;
  Layout layout_;
  int64_t start_, align_;
  // frames_ shrinks when the file turns out shorter, while info_ keeps the number told at first.
  int64_t frames_, at_ = 0;
  std::vector<uint8_t> buf_;
};

}  // namespace

bool Layout::Valid() const {
  switch (Kind) {
    case Signed:
      return Width >= 1 && Width <= 4;
    case Float:
      return Width == 4 || Width == 8;
    case Unsigned:
    case ALaw:
    case MuLaw:
      return Width == 1;
  }
  return false;
}

std::string Layout::Codec() const {
  if (Kind == Unsigned) return "pcm_u8";
  if (Kind == ALaw) return "pcm_alaw";
  if (Kind == MuLaw) return "pcm_mulaw";
  if (Kind == Signed && Width == 1) return "pcm_s8";
  return fmt::format("pcm_{}{}{}", Kind == Float ? 'f' : 's', Width * 8, Big ? "be" : "le");
}

// The division counts whole samples, so a cut one at the end is left out. It is also why Width
// must not be 0.
void Layout::Decode(std::span<float> out, std::span<const uint8_t> bytes) const {
  codec(*this).decode(out.data(), bytes.data(), std::min(out.size(), bytes.size() / Width));
}

void Layout::Encode(std::span<uint8_t> bytes, std::span<const float> in) const {
  codec(*this).encode(bytes.data(), in.data(), std::min(in.size(), bytes.size() / Width));
}

Result<std::unique_ptr<Stream>> NewStream(std::shared_ptr<ByteSource> source, Info info,
                                          Layout layout, int64_t start, int64_t frames) {
  if (!layout.Valid()) return Err("the audio has a sample layout this reader does not know");
  if (info.Channels < 1 || info.Channels > kMaxChannels || info.SampleRate < 1 ||
      info.SampleRate > kMaxRate)
    return base::errorf("the audio has {} channels at {} Hz: choose a file with 1 to 256 channels",
                        info.Channels, info.SampleRate);

  auto size = Size(*source);
  if (!size) return size.err();
  // A start past the end gives 0 frames. A part of a frame is dropped: 43 bytes in frames of 4
  // give 10.
  const int64_t there = std::max<int64_t>(*size - start, 0) / (info.Channels * layout.Width);
  info.Frames = frames < 0 ? there : std::min(frames, there);
  info.Codec = layout.Codec();
  if (auto sought = source->Seek(start, Whence::start); sought.err) return sought.err;
  return std::unique_ptr<Stream>(new PCMStream(std::move(source), std::move(info), layout, start));
}

Err Write(ByteSink& sink, Stream& stream, const Layout& layout, const Header& header,
          const Trailer& trailer) {
  const Info info = stream.info();
  if (!layout.Valid()) return Err("the sample layout cannot be written");
  if (info.Channels < 1 || info.Channels > kMaxChannels || info.SampleRate <= 0)
    return Err("the audio has no channels or no sample rate");

  // Either the sink takes everything at once, or memory keeps the samples until their
  // number is known.
  auto* seekable = dynamic_cast<Seekable*>(&sink);
  MemorySink kept;
  ByteSink& samples = seekable ? sink : kept;
  const int64_t align = info.Channels * layout.Width;
  // A negative number becomes 0, and the upper bound keeps frames * align from overflowing.
  const int64_t told = std::clamp<int64_t>(info.Frames, 0, INT64_MAX / 2 / align);
  auto writeheader = [&](int64_t frames) {
    auto bytes = header(frames);
    return bytes ? sink.Write(*bytes) : bytes.err();
  };
  if (seekable)
    if (Err err = writeheader(told)) return err;

  std::vector<float> buf(4096 * info.Channels);
  std::vector<uint8_t> bytes(4096 * align);
  int64_t frames = 0;
  // Frames may come together with an error or with the end, so they are written before the error
  // is looked at.
  for (Err end; !end;) {
    auto [n, err] = ReadSome(stream, buf);
    layout.Encode(bytes, std::span(buf).first(n * info.Channels));
    if (Err failed = samples.Write(std::span(bytes).first(n * align))) return failed;
    frames += n;
    if (err && !is(err, EndOfFile)) return err;
    end = err;
  }

  const std::vector<uint8_t> tail = trailer ? trailer(frames * align) : std::vector<uint8_t>();
  // A sink that cannot seek gets its first bytes here, so an error above has left it untouched.
  if (!seekable) {
    if (Err err = writeheader(frames)) return err;
    if (Err err = sink.Write(kept.bytes)) return err;
  }
  if (Err err = sink.Write(tail)) return err;
  if (!seekable || frames == told) return {};
  // The new header goes over the old one from byte 0, so the sink must hold nothing in front of
  // it. Then the sink is put back to its end.
  if (auto start = seekable->Seek(0, Whence::start); start.err) return start.err;
  if (Err err = writeheader(frames)) return err;
  return seekable->Seek(0, Whence::end).err;
}

Result<Layout> OutLayout(const Options& options, bool big, std::string_view name) {
  // 0 bits stand for no choice, which gives 32 for floats and 16 for integers.
  const int64_t bits = options.Bits ? options.Bits : options.Float ? 32 : 16;
  if (options.Float ? bits == 32 || bits == 64 : bits == 16 || bits == 24 || bits == 32)
    return Layout{options.Float ? Float : Signed, bits / 8, big};
  return base::errorf(
      "{} does not write {}-bit {}: choose 16, 24 or 32 bit PCM, or 32 or 64 bit float", name, bits,
      options.Float ? "float" : "PCM");
}

}  // namespace zoruduzo::rawpcm
