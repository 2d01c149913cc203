// One setup serves all files: seven codebooks, a floor with 30 points, and long blocks only.
//
// The floor follows the mean level of the spectrum around each point, times a step that the
// quality sets. The spectrum divided by it is rounded, and that is what is lost. It must be
// the very curve that a decoder draws; so the encoder makes a decoder from its own headers,
// and asks that one.
//
// A block holds 1024 new frames and those before them. The first begins with silence, so the
// sound that a packet completes ends where the block's old frames do. The last packet's
// position says how much of it is sound.

#include "zoruduzo/vorbis/encoder.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "zoruduzo/format/steady.h"
#include "zoruduzo/format/tags.h"
#include "zoruduzo/ogg/ogg.h"
#include "zoruduzo/vorbis/books.h"
#include "zoruduzo/vorbis/decoder.h"

namespace zoruduzo::vorbis {
namespace {

using namespace format;
using base::errorf;

constexpr int kLines = 1024;  // of a spectrum; frames from a block to the next
constexpr int kPart = 16, kParts = kLines / kPart;
constexpr uint32_t kSerial = 0x6C696261;

constexpr double encStep0 = 2.0, encDecay = 0.8;  // the step by quality
constexpr double encTilt = 3.0;                   // how much coarser high lines may be
constexpr double encWindow = 2.0;
constexpr double kSilence = 0.000001;

// Between 0 and 1024, in an order in which each lies between two that came before it.
constexpr int floorX[] = {126, 28, 460, 8,  70, 268, 900, 4,  16,  45,  104, 184, 386, 650,
                          974, 2,  6,   12, 22, 36,  56,  86, 152, 222, 322, 548, 768, 973};

using Lines = std::array<float, kLines>;
using Quantised = std::array<int, kLines>;
using Heights = std::array<int, kMostPoints>;

class Encoder {
 public:
  Encoder(const Info& info, const Options& o);

  Err Open();
  Err run(Stream& s);
  const std::vector<uint8_t>& Bytes() const { return pages_.Bytes(); }

 private:
  std::array<std::vector<uint8_t>, 3> writeHeaders();
  void transform(std::span<const float> block, Lines& lines);
  Heights floorTargets(const Lines& spec) const;
  void raise(const Lines& spec, Heights& heights) const;
  FloorData writeFloor(const Heights& heights);
  void quantise(const Lines& spec, const FloorData& floor, Quantised& q) const;
  void writeResidue();
  std::span<const uint8_t> packet();

  const Floor1& floor() const { return std::get<Floor1>(floorDec_->floors()[0]); }

  const int64_t rate_, ch_;
  double step_;
  int cutoff_;         // lines from here on are not coded
  double target_ = 0;  // bits of a packet; 0: as many as it takes
  const Options& options_;

  const std::vector<EncBook> books_ = buildBooks();
  const fft::Mdct<double>& mdct_ = fft::Mdct<double>::of(kLines, 2.0 / kLines);
  std::array<float, kLines> rising_;
  std::unique_ptr<Decoder> floorDec_;

  ogg::PageWriter pages_{kSerial};
  BitWriter w_;
  std::vector<Lines> spec_;
  std::vector<Quantised> q_;
  const int limit_;  // of a rounded value; the difference of two may be twice that
};

Encoder::Encoder(const Info& info, const Options& o)
    : rate_(info.SampleRate),
      ch_(info.Channels),
      options_(o),
      spec_(ch_),
      q_(ch_),
      limit_(ch_ == 2 ? 160 : 320) {
  const double quality = o.Quality == 0 ? 4 : double(std::clamp<int64_t>(o.Quality, 0, 10));
  step_ = encStep0 * std::pow(encDecay, quality);
  cutoff_ = int(std::min(1.0, 0.62 + 0.04 * quality) * kLines);
  if (o.Bitrate > 0) target_ = double(kLines) * double(o.Bitrate) / double(rate_);
  for (int i = 0; i < kLines; i++) rising_[i] = slope(i, kLines);
}

// ---- Headers ----

Err Encoder::Open() {
  const auto headers = writeHeaders();
  auto dec = NewDecoder(headers[0], headers[1], headers[2]);
  if (!dec)
    return base::wrap("vorbis: internal error: the encoder's own setup does not decode", dec.err());
  floorDec_ = std::move(*dec);
  pages_.Add(headers[0], 0, true, false);
  pages_.Add(headers[1], 0, false, false);
  pages_.Add(headers[2], 0, true, false);
  return {};
}

std::array<std::vector<uint8_t>, 3> Encoder::writeHeaders() {
  base::ByteWriter ident, comment;
  ident.text("\1vorbis").le<uint32_t>(0).le<uint8_t>(uint8_t(ch_)).le<uint32_t>(uint32_t(rate_));
  const int64_t nominal = std::max<int64_t>(options_.Bitrate, 0);
  ident.le<uint32_t>(0).le<uint32_t>(uint32_t(nominal)).le<uint32_t>(0);
  ident.le<uint8_t>(11 << 4 | 8).le<uint8_t>(1);  // blocks of 256 and 2048 frames

  comment.text("\3vorbis").add(Comments("zoruduzo", options_, /*upper=*/true)).le<uint8_t>(1);

  BitWriter w;
  for (char c : std::string_view("\5vorbis")) w.put(uint8_t(c), 8);
  w.put(books_.size() - 1, 8);
  for (const EncBook& book : books_) book.write(w);
  w.put(0, 6 + 16);  // no time domain transform

  w.put(0, 6);
  w.put(1, 16);                                   // a floor of type 1:
  w.put(std::size(floorX) / 4, 5);                // partitions,
  w.put(0, 4 * unsigned(std::size(floorX) / 4));  // all of class 0
  w.put(4 - 1, 3);                                // with four points,
  w.put(0, 2);
  w.put(1, 8);      // which are coded by book 0
  w.put(2 - 1, 2);  // the multiplier
  w.put(10, 4);
  for (int x : floorX) w.put(x, 10);

  w.put(0, 6);
  w.put(1, 16);  // a residue of type 1
  w.put(0, 24);
  w.put(kLines, 24);
  w.put(kPart - 1, 24);
  w.put(6 - 1, 6);                                           // classes,
  w.put(1, 8);                                               // coded by book 1
  for (int cascade : {0, 1, 1, 1, 1, 3}) w.put(cascade, 4);  // the passes of each class,
  for (int book : {2, 3, 4, 5, 6, 5}) w.put(book, 8);        // and their books

  w.put(0, 6 + 16 + 1);  // one mapping
  w.put(ch_ == 2, 1);
  if (ch_ == 2) w.put(1 << 9, 8 + 2);  // couples channel 0 with channel 1
  w.put(0, 2 + 3 * 8);

  w.put(0, 6);
  w.put(1, 1 + 16 + 16 + 8);  // one mode, with long blocks
  w.put(1, 1);
  return {ident.bytes, comment.bytes, w.take()};
}

// ---- Packets ----

Err Encoder::run(Stream& s) {
  std::vector<int> order = wavOrder(ch_);
  std::vector<std::array<float, 2 * kLines>> blocks(ch_);  // by Vorbis channel
  for (auto& block : blocks) block.fill(0);
  std::vector<float> chunk(kLines * ch_);
  double budget = 0, spent = 0;
  int64_t sum = 0;
  bool end = false;
  for (int64_t k = 0;; k++) {
    const auto [frames, err] = end ? ReadResult() : ReadBlock(s, chunk);
    if (is(err, ErrStuck)) return base::wrap("vorbis", err);
    if (err && !is(err, EndOfFile)) return err;
    end |= bool(err);
    sum += frames;
    const bool last = frames == 0;

    for (int64_t c = 0; c < ch_; c++) {
      auto& block = blocks[order[c]];
      std::copy_n(block.begin() + kLines, kLines, block.begin());
      std::fill_n(block.begin() + kLines, kLines, 0.f);
      for (int64_t i = 0; i < frames; i++) {
        const float v = chunk[i * ch_ + c];
        block[kLines + i] = std::isfinite(v) ? v : 0;
      }
    }
    for (int64_t c = 0; c < ch_; c++) transform(blocks[c], spec_[c]);
    const auto bytes = packet();
    if (target_ > 0) {
      budget += target_;
      spent += 8 * double(bytes.size());
      step_ = std::clamp(step_ * std::pow(spent / std::max(budget, 1.0), 0.15), 0.02, 8.0);
    }
    // The first one has a page of its own: some readers trim the end of a later page only.
    pages_.Add(bytes, last ? sum : k * kLines, last || k == 0 || k % 8 == 7, last);
    if (last) return {};
  }
}

void Encoder::transform(std::span<const float> block, Lines& lines) {
  std::array<double, 2 * kLines> in;
  std::array<double, kLines> out;
  for (int i = 0; i < kLines; i++) {
    in[i] = block[i] * rising_[i];
    in[kLines + i] = block[kLines + i] * rising_[kLines - 1 - i];
  }
  mdct_.forward(in, out);
  for (int i = 0; i < kLines; i++) lines[i] = float(out[i]);
}

std::span<const uint8_t> Encoder::packet() {
  w_.clear();
  w_.put(0b110, 3);  // sound, between long blocks
  std::array<bool, 8> silent;
  for (int64_t c = 0; c < ch_; c++)
    silent[c] = std::ranges::all_of(spec_[c], [](float v) { return std::abs(v) < kSilence; });
  if (std::all_of(silent.begin(), silent.begin() + ch_, std::identity())) {
    w_.put(0, unsigned(ch_));
    return w_.bytes();
  }

  for (int64_t c = 0; c < ch_; c++) {
    Heights heights{};
    if (!silent[c]) {
      heights = floorTargets(spec_[c]);
      raise(spec_[c], heights);
    }
    quantise(spec_[c], writeFloor(heights), q_[c]);
  }
  if (ch_ == 2)
    for (int k = 0; k < kLines; k++) {
      const int a = q_[0][k], b = q_[1][k];
      const int magnitude = std::abs(a) < std::abs(b) ? b : a;
      q_[0][k] = magnitude;
      q_[1][k] = magnitude > 0 ? a - b : b - a;
    }
  writeResidue();
  return w_.bytes();
}

// The height at each point that follows the spectrum there.
Heights Encoder::floorTargets(const Lines& spec) const {
  Heights heights{};
  const std::vector<int>& xlist = floor().xlist;
  for (size_t i = 0; i < xlist.size(); i++) {
    const int x = xlist[i], half = std::max(int(x / encWindow), 1);
    if (x >= cutoff_) continue;
    const int from = std::max(x - half, 0), to = std::min(x + half + 1, kLines);
    double level = 0;
    for (int k = from; k < to; k++) level += std::abs(spec[k]);
    const double place = double(x) / kLines;
    level = (place * place * encTilt + 1) * (level / (to - from)) * step_;

    const auto& table = floor1InverseDB;
    auto index = std::ranges::lower_bound(table, level) - table.begin();
    if (index > 0 && index < 256 && level - table[index - 1] < table[index] - level) index--;
    heights[i] = int(std::min<int64_t>(index, 255) / 2);
  }
  return heights;
}

// Lifts the curve where a line stands out so far that its value could not be coded.
void Encoder::raise(const Lines& spec, Heights& heights) const {
  const Floor1& f = floor();
  const int points = int(f.sorted.size());
  for (int i = 0; i < points; i++) {
    const int from = i > 0 ? f.xlist[f.sorted[i - 1]] : 0;
    const int to = std::min(i + 1 < points ? f.xlist[f.sorted[i + 1]] + 1 : kLines, cutoff_);
    float most = 0;
    for (int k = from; k < to; k++) most = std::max(most, std::abs(spec[k]));
    int& height = heights[f.sorted[i]];
    while (height < 127 && floor1InverseDB[2 * height] < most / (0.9 * limit_)) height++;
  }
}

FloorData Encoder::writeFloor(const Heights& heights) {
  const Floor1& f = floor();
  FloorData data;
  data.step2.fill(false);
  data.step2[0] = data.step2[1] = true;
  w_.put(1, 1);
  for (int i = 0; i < 2; i++) w_.put(data.y[i] = heights[i], 7);
  for (size_t i = 2; i < f.xlist.size(); i++) {
    const int predicted = f.predict(data, i), y = data.y[i] = heights[i];
    int v = 0;
    if (y != predicted) {
      const int highroom = 128 - predicted, lowroom = predicted;
      v = y > predicted ? 2 * (y - predicted) : 2 * (predicted - y) - 1;
      if (v >= 2 * std::min(highroom, lowroom)) v = lowroom < highroom ? y : 127 - y;
      data.step2[i] = data.step2[f.low[i]] = data.step2[f.high[i]] = true;
    }
    books_[0].put(w_, v);
  }
  return data;
}

void Encoder::quantise(const Lines& spec, const FloorData& data, Quantised& q) const {
  Lines curve;
  floor().curve(data, curve);
  q.fill(0);
  for (int k = 0; k < cutoff_; k++) {
    const double v = std::clamp<double>(double(spec[k]) / curve[k], -limit_, limit_);
    q[k] = int(v + std::copysign(0.5, v));
  }
}

void Encoder::writeResidue() {
  std::vector<std::array<uint8_t, kParts>> classes(ch_);
  for (int64_t c = 0; c < ch_; c++)
    for (int p = 0; p < kParts; p++) {
      int most = 0;
      for (int i = 0; i < kPart; i++) most = std::max(most, std::abs(q_[c][p * kPart + i]));
      classes[c][p] = uint8_t((most > 0) + (most > 1) + (most > 2) + (most > 6) + (most > 40));
    }
  auto eighth = [](int v) { return std::clamp((std::abs(v) + 4) / 8 * (v < 0 ? -1 : 1), -40, 40); };

  for (int p = 0; p < kParts; p++) {
    for (int64_t c = 0; p % 2 == 0 && c < ch_; c++)
      books_[1].put(w_, classes[c][p] * 6 + classes[c][p + 1]);
    for (int64_t c = 0; c < ch_; c++) {
      const int kind = classes[c][p];
      if (kind == 0) continue;
      const EncBook& book = books_[kind + 1];
      const int* v = &q_[c][p * kPart];
      for (int i = 0; i < kPart; i += book.dim) {
        int entry = 0;
        for (int d = book.dim; d-- > 0;)
          entry = entry * book.side + (kind == 5 ? eighth(v[i + d]) : v[i + d]) + book.side / 2;
        book.put(w_, entry);
      }
    }
  }
  for (int p = 0; p < kParts; p++)
    for (int64_t c = 0; c < ch_; c++)
      for (int i = 0; classes[c][p] == 5 && i < kPart; i++) {
        const int v = q_[c][p * kPart + i];
        books_[5].put(w_, v - 8 * eighth(v) + 40);
      }
}

}  // namespace

Err Encode(ByteSink& w, Stream& s, const Options& o) {
  Steady stream(s, 8);
  const Info info = stream.info();
  if (info.Channels < 1 || info.Channels > 8)
    return errorf(
        "vorbis: cannot write {} channels: Ogg Vorbis here holds 1 to 8, mix the audio down first",
        info.Channels);
  if (info.SampleRate < 2000 || info.SampleRate > 192000)
    return errorf(
        "vorbis: cannot write {} Hz: convert the audio to a rate from 2000 to 192000 Hz first",
        info.SampleRate);
  Encoder encoder(info, o);
  if (Err err = encoder.Open()) return err;
  if (Err err = encoder.run(stream)) return err;
  return w.Write(encoder.Bytes());
}

}  // namespace zoruduzo::vorbis
