// A frame is read block by block: sizes, the overall gain, which bands are noise and how
// strong, the envelopes, and the lines of the spectrum, which the envelope scales.
//
// At low bit rates each line also gets a little noise, so that there are no holes. The
// generator of that noise is the same in all decoders, and its numbers go to the lines in one
// fixed order: no draw may be left out, or added.

#include <algorithm>
#include <cmath>

#include "base/vectors.h"
#include "zoruduzo/wma/standard.h"
#include "zoruduzo/wma/standard_tables.h"

namespace zoruduzo::wma {
namespace {

using base::Floats, base::four;

// The strongest line of a damaged block: its sums stay finite.
constexpr double kLoudest = 1e15;

double fromdB(double dB) { return std::pow(10, dB / 20); }

}  // namespace

Err Decoder::decodeFrame(Reader& br, std::vector<float>& pcm) {
  for (int pos = 0; pos < s_->N; pos += s_->N >> curIdx_)
    if (!decodeBlock(br, pos)) return errDamaged;
  emit(pcm);
  return {};
}

bool Decoder::decodeBlock(Reader& br, int pos) {
  Block block;
  if (!readSizes(br) || pos + (s_->N >> curIdx_) > s_->N || !readBlock(br, block)) return false;
  if (!block.coded[0] && !block.coded[1]) return !br.truncated();

  std::array<Lines, 2> spectrum;
  for (Lines& lines : spectrum)
    if (!counting_) std::fill_n(lines.begin(), s_->N >> curIdx_, 0.f);
  if (!readCoefs(br, block, spectrum)) return false;
  if (!counting_) {
    render(block, spectrum, pos);
  } else if (s_->noise) {
    for (int i = 0; i < (s_->N >> curIdx_) * (block.coded[0] + block.coded[1]); i++) draw();
  }
  return true;
}

bool Decoder::readSizes(Reader& br) {
  if (!s_->variable) return true;
  auto read = [&](int& idx) {
    idx = int(br.bits(s_->sizeBits));
    const bool good = idx <= s_->k;
    if (!good) idx = 0;
    return good;
  };
  if (std::exchange(reset_, false)) {
    if (!read(prevIdx_) || !read(curIdx_)) return false;
  } else {
    prevIdx_ = curIdx_;
    curIdx_ = nextIdx_;
  }
  return read(nextIdx_);
}

// What stands before the coefficients.
bool Decoder::readBlock(Reader& br, Block& block) {
  const int nc = s_->nc;
  auto& coded = block.coded;
  block.ms = nc == 2 && br.bit();
  for (int c = 0; c < nc; c++) coded[c] = br.bit();
  if (!coded[0] && !coded[1]) return true;

  for (int v = 127; v == 127;) {
    v = int(br.bits(7));
    block.gain += v;
    if (block.gain > 199) return false;
  }

  if (s_->noise) {
    const size_t bands = s_->bands[curIdx_].highW.size();
    for (int c = 0; c < nc; c++)
      for (size_t b = 0; coded[c] && b < bands; b++) block.high[c].coded[b] = br.bit();
    for (int c = 0; c < nc; c++)
      if (coded[c] && !readHigh(br, block.high[c])) return false;
  }

  const bool fresh = curIdx_ == 0 || br.bit();
  for (int c = 0; c < nc; c++)
    if (coded[c] && !(fresh ? decodeExponents(br, exp_[c]) : exp_[c].ok)) return false;
  for (int c = 0; c < nc; c++) exp_[c].stale |= fresh && !coded[c];
  return true;
}

bool Decoder::readHigh(Reader& br, High& high) const {
  bool first = true;
  int gain = 0;
  for (size_t b = 0; b < high.coded.size(); b++) {
    if (!high.coded[b]) continue;
    if (std::exchange(first, false)) {
      gain = int(br.bits(7)) - 19;
    } else {
      const int symbol = s_->hgainTree.read(br);
      if (symbol < 0) return false;
      gain += symbol - 18;
    }
    high.gain[b] = gain;
  }
  return true;
}

bool Decoder::readCoefs(Reader& br, const Block& block, std::array<Lines, 2>& spectrum) const {
  const Setup::Bands& bands = s_->bands[curIdx_];
  const int gain = block.gain;
  const int escBits = gain < 15 ? 13 : gain < 32 ? 12 : gain < 40 ? 11 : gain < 45 ? 10 : 9;
  for (int c = 0; c < s_->nc; c++) {
    if (block.coded[c]) {
      int count = bands.coefsEnd - s_->coefsStart;
      for (size_t b = 0; b < bands.highW.size(); b++)
        if (block.high[c].coded[b]) count -= bands.highW[b];
      const auto lines = std::span(spectrum[c]).subspan(s_->coefsStart, count);
      if (!runLevel(br, block.ms && c == 1, lines, escBits)) return false;
    }
    // Also behind a channel that has none.
    if (s_->version == 1 && s_->nc == 2) br.align();
  }
  return !br.truncated();
}

// Each code has a number of zeros and the level that ends them.
bool Decoder::runLevel(Reader& reader, int t, std::span<float> out, int escBits) const {
  const codes::HighBitCodes& tree = s_->coefTree[t];
  const Setup::Run* const runs = s_->runs[t].data();
  const auto& quick = s_->quick[t];
  Reader br = reader;
  for (size_t off = 0; off < out.size(); off++) {
    const Setup::Quick& both = quick[br.peek(Setup::kQuick)];
    if (both.length > 0 && off + both.lines <= out.size()) {
      br.drop(both.length);
      out[off + both.run] = both.level;
      off += both.lines - 1;
      out[off] = both.second;
      continue;
    }
    const int symbol = tree.read(br);
    if (symbol < 0) return false;
    if (symbol == 1) break;
    auto [run, level] = runs[symbol];
    if (symbol == 0) {
      level = uint16_t(br.bits(escBits));
      run = uint16_t(br.bits(s_->L));
    }
    off += run;
    const bool positive = br.bit();
    if (off >= out.size()) break;
    out[off] = positive ? level : -level;
  }
  reader = br;
  return true;
}

bool Decoder::decodeExponents(Reader& br, Curve& st) const {
  st.idx = curIdx_;
  st.ok = st.stale = false;
  st.max = 0;
  if (s_->expVLC) {
    int e = 36;
    for (size_t b = 0; b < s_->bands[st.idx].bandW.size(); b++) {
      if (b == 0 && s_->version == 1) {
        e = int(br.bits(5)) + 10;
      } else {
        const int symbol = s_->scaleTree.read(br);
        if (symbol < 0) return false;
        e += symbol - 60;
      }
      if (e < -60 || e > 68) return false;
      st.values[b] = uint8_t(e + 60);
      st.max = std::max(st.max, s_->scales[st.values[b]]);
    }
  } else {
    for (int i = 0; i < 10; i++) st.values[i] = uint8_t(br.bits(i == 0 || i >= 8 ? 3 : 4));
    Lines lines;
    const auto ex = std::span(lines).first(s_->N >> st.idx);
    envelope(st, ex);
    st.max = *std::ranges::max_element(ex);
  }
  return st.ok = !br.truncated();
}

// The envelope in this block, which need not be the one that brought it, nor as long.
void Decoder::envelope(const Curve& st, std::span<float> ex) const {
  const int j = curIdx_;
  if (st.stale) {
    std::ranges::fill(ex, st.max);
    return;
  }
  if (s_->expVLC) {
    size_t band = 0, from = 0;
    for (int pos = 0; from < ex.size(); band++) {
      pos += s_->bands[st.idx].bandW[band] << st.idx;
      // Version 1 has bands for the whole frame also where the block is shorter.
      const size_t to = std::min((size_t(pos) + (size_t(1) << j) - 1) >> j, ex.size());
      std::fill(ex.begin() + from, ex.begin() + to, s_->scales[st.values[band]]);
      from = to;
    }
    return;
  }

  // Ten frequencies, in pairs: the envelope is high between two that are close.
  std::array<double, 10> lsp;
  for (int i = 0; i < 10; i++) lsp[i] = lspCodebook[i][st.values[i]];
  for (size_t b = 0; b < ex.size(); b++) {
    const size_t i = b << j >> st.idx;
    const double w = s_->cosines[s_->lspBlock ? i << st.idx : i];
    double p = 1, q = 1;
    for (int r = 0; r < 10; r += 2) {
      p *= w - lsp[r + 1];
      q *= w - lsp[r];
    }
    const double z = std::max((2 - w) * p * p + (2 + w) * q * q, 1e-30);
    ex[b] = float(1 / std::sqrt(std::sqrt(z)));
  }
}

void Decoder::render(const Block& block, std::array<Lines, 2>& spectrum, int pos) {
  const int M = s_->N >> curIdx_;
  for (int c = 0; c < s_->nc; c++)
    if (block.coded[c]) reconstruct(exp_[c], block.high[c], block.gain, spectrum[c]);
  if (block.ms) {
    for (int i = 0; i < M; i += 4) {
      const Floats a = four(&spectrum[0][i]), b = four(&spectrum[1][i]);
      four(&spectrum[0][i]) = a + b;
      four(&spectrum[1][i]) = a - b;
    }
  }
  for (int c = 0; c < s_->nc; c++)
    if (block.coded[c] || block.ms) synth(c, std::span(spectrum[c]).first(M), pos);
}

// Turns coefficients into the lines of a spectrum.
void Decoder::reconstruct(const Curve& st, const High& high, int gain, Lines& lines) {
  const int M = s_->N >> curIdx_;
  Lines ex;
  envelope(st, std::span(ex).first(M));
  const double norm = 2.0 / M * (s_->version == 1 ? std::sqrt(0.5 * M) : 1) / st.max;
  const float mult = float(fromdB(gain) * norm);
  if (s_->noise) return addNoise(std::span(ex).first(M), high, mult, norm, lines);
  for (int i = 0; i < M; i += 4) four(&lines[i]) *= four(&ex[i]) * mult;
}

void Decoder::addNoise(std::span<const float> ex, const High& high, float mult, double norm,
                       Lines& lines) {
  const Setup::Bands& bands = s_->bands[curIdx_];
  const int M = int(ex.size()), highs = int(bands.highW.size());
  const Lines coefs = lines;
  const float* coef = &coefs[s_->coefsStart];

  // The strength of each band of noise is told beside that of the last one.
  std::array<double, Setup::kBands> power{};
  double lastPower = 0;
  for (int b = 0, i = bands.highStart; b < highs; i += bands.highW[b++]) {
    if (!high.coded[b]) continue;
    for (int m = 0; m < bands.highW[b]; m++) power[b] += double(ex[i + m]) * ex[i + m];
    lastPower = power[b] /= bands.highW[b];
  }

  int i = 0;
  for (; i < s_->coefsStart; i++) lines[i] = draw() * ex[i] * mult;
  for (; i < std::min(bands.highStart, bands.coefsEnd); i++)
    lines[i] = (draw() + *coef++) * ex[i] * mult;
  for (int b = 0; b < highs; b++) {
    const int width = bands.highW[b], end = i + width;
    if (high.coded[b]) {
      const double level = fromdB(high.gain[b]) * std::sqrt(power[b] / lastPower);
      const float scale = float(std::min(level, kLoudest) * norm / (s_->expVLC ? 0.02 : 0.04));
      for (; i < end; i++) lines[i] = draw() * ex[i] * scale;
    } else {
      // A band of a single line takes the envelope of the next.
      const int ahead = width == 1 && i + 1 < M;
      for (; i < end; i++) lines[i] = (draw() + *coef++) * ex[i + ahead] * mult;
    }
  }
  const float last = ex[bands.coefsEnd - 1];
  for (; i < M; i++) lines[i] = draw() * last * mult;
}

float Decoder::draw() {
  const auto before = int32_t(noiseRNG_);
  noiseRNG_ = noiseRNG_ * 1664525 + 1013904223;
  const float step = s_->expVLC ? 0x1p-31f * 0.025f : 0x1p-31f * 0.05f;
  return float(double(int32_t(noiseRNG_)) - before) * step;
}

}  // namespace zoruduzo::wma
