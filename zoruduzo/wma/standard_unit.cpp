// Blocks become sound: an inverse MDCT gives twice as many samples as a block has, the first
// half of which belongs to the end of the block before. They meet with the slope that fits the
// shorter one of the two.
//
// With a reservoir, frames need not end with their unit. A unit first tells how many bits of
// it complete the frame that was begun in the one before.

#include <algorithm>

#include "zoruduzo/wma/standard.h"

namespace zoruduzo::wma {
namespace {

// Units without a whole frame may follow each other; what they bring is kept up to here.
constexpr size_t kMostSaved = 262144;

typedef float Floats __attribute__((vector_size(16), aligned(4), may_alias));
Floats& at(float* p) { return *reinterpret_cast<Floats*>(p); }
const Floats& at(const float* p) { return *reinterpret_cast<const Floats*>(p); }
Floats reversed(Floats v) { return __builtin_shufflevector(v, v, 3, 2, 1, 0); }

// All lengths are multiples of 4.
void addRising(float* out, const float* y, std::span<const float> window) {
  for (size_t i = 0; i < window.size(); i += 4) at(out + i) += at(y + i) * at(&window[i]);
}
void setFalling(float* out, const float* y, std::span<const float> window) {
  const float* const last = window.data() + window.size() - 4;
  for (size_t i = 0; i < window.size(); i += 4) at(out + i) = at(y + i) * reversed(at(last - i));
}

}  // namespace

Decoder::Decoder(std::shared_ptr<const Setup> setup) : s_(std::move(setup)), exp_(s_->nc) {
  onlyCount(false);
}

void Decoder::onlyCount(bool on) {
  counting_ = on;
  out_.assign(s_->nc, std::vector<float>(on ? 0 : 2 * s_->N));
}

void Decoder::synth(int c, std::span<const float> spectrum, int pos) {
  const Setup& s = *s_;
  const int M = int(spectrum.size());
  std::array<float, 2 * Setup::kLongest> block;
  const float* y = block.data();
  s.mdct[curIdx_]->inverse(spectrum, std::span(block).first(2 * M));

  float* out = out_[c].data() + pos + s.N / 2 - M / 2;
  const int before = std::max(prevIdx_, curIdx_), after = std::max(nextIdx_, curIdx_);
  const int P = s.N >> before, Q = s.N >> after;
  int flat = (M - P) / 2;
  addRising(out + flat, y + flat, s.window[before]);
  std::copy_n(y + flat + P, flat, out + flat + P);

  out += M, y += M;
  flat = (M - Q) / 2;
  std::copy_n(y, flat, out);
  setFalling(out + flat, y + flat, s.window[after]);
  std::fill_n(out + flat + Q, flat, 0.f);
}

// The frame is complete; what lies behind it waits for the next.
void Decoder::emit(std::vector<float>& pcm) {
  const int nc = s_->nc, N = s_->N;
  const size_t start = pcm.size();
  pcm.resize(start + size_t(N * nc));
  if (counting_) return;
  for (int c = 0; c < nc; c++) {
    float *const to = &pcm[start + c], *const out = out_[c].data();
    for (int i = 0; i < N; i++) to[i * nc] = std::clamp(out[i], -1.f, 1.f);
    std::copy_n(out + N, N, out);
    std::fill_n(out + N, N, 0.f);
  }
}

Err Decoder::decodeUnit(Unit u, std::vector<float>& pcm) {
  Reader br(u);
  if (!s_->reservoir) {
    reset_ = true;
    return decodeFrame(br, pcm);
  }

  br.skip(4);
  const int frames = int(br.bits(4));
  const uint64_t rest = br.bits64(s_->byteOffBit + 3);
  const size_t header = br.position();
  if (frames == 0) {
    if (saved_.count > 0) saved_.append(u, header);
    return saved_.bytes.size() > kMostSaved ? errDamaged : Err();
  }
  if (br.truncated() || rest > uint64_t(br.left())) return errDamaged;

  if (saved_.count > 0) {
    saved_.append(u, header, rest);
    Reader joined(saved_.bytes);
    joined.skip(savedAt_);
    if (Err err = decodeFrame(joined, pcm)) return err;
  }
  br.skip(rest);
  reset_ = true;
  for (int i = 1; i < frames; i++)
    if (Err err = decodeFrame(br, pcm)) return err;
  // From a whole byte on, because version 1 goes on at whole bytes of the unit.
  savedAt_ = br.position() % 8;
  saved_ = shiftBits(u, br.position() - savedAt_);
  return {};
}

void Decoder::dropState() {
  saved_.clear();
  reset_ = true;
}

}  // namespace zoruduzo::wma
