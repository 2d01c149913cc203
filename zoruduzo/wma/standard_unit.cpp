// Blocks become sound: an inverse MDCT gives twice as many samples as a block has, the first
// half of which belongs to the end of the block before. They meet with the slope that fits the
// shorter one of the two.
//
// With a reservoir, frames need not end with their unit. A unit first tells how many bits of
// it complete the frame that was begun in the one before.

#include <algorithm>

#include "base/vectors.h"
#include "zoruduzo/wma/standard.h"

namespace zoruduzo::wma {
namespace {

// Units without a whole frame may follow each other; what they bring is kept up to here.
constexpr size_t kMostSaved = 262144;

using base::Floats, base::four, base::reversed;

// A block of 2M samples is laid out from the M values that its transform has (see dct4 in fft.h).
// All lengths are multiples of 4.

// The overlap with the block before, from the last values.
void addRising(float* out, const float* end, std::span<const float> window) {
  const size_t n = window.size(), h = n / 2;
  for (size_t i = 0; i < h; i += 4) {
    const size_t k = n - 4 - i;
    const Floats y = four(end - h + i);
    four(out + i) += y * four(&window[i]);
    four(out + k) -= reversed(y) * four(&window[k]);
  }
}
// The overlap with the next block, from the first values.
void setFalling(float* out, const float* begin, std::span<const float> window) {
  const size_t h = window.size() / 2;
  for (size_t i = 0; i < h; i += 4) {
    const size_t k = h - 4 - i;
    const Floats y = -four(begin + i);
    four(out + h + i) = y * reversed(four(&window[k]));
    four(out + k) = reversed(y * four(&window[h + i]));
  }
}
// What lies beside an overlap: the n values before `end`, backwards.
void setPlain(float* out, const float* end, size_t n) {
  for (size_t i = 0; i < n; i += 4) four(out + i) = -reversed(four(end - 4 - i));
}

}  // namespace

Decoder::Decoder(std::shared_ptr<const Setup> setup) : s_(std::move(setup)), exp_(s_->nc) {
  onlyCount(false);
}

void Decoder::onlyCount(bool on) {
  counting_ = on;
  out_.assign(s_->nc, std::vector<float>(on ? 0 : 2 * s_->N));
}

void Decoder::synth(int c, std::span<float> lines, int pos) {
  const Setup& s = *s_;
  const int M = int(lines.size());
  s.mdct[curIdx_]->dct4(lines, lines);
  const float *const y = lines.data(), *const end = y + M;

  float* out = out_[c].data() + pos + s.N / 2 - M / 2;
  const int before = std::max(prevIdx_, curIdx_), after = std::max(nextIdx_, curIdx_);
  const int P = s.N >> before, Q = s.N >> after;
  int flat = (M - P) / 2;
  addRising(out + flat, end, s.window[before]);
  setPlain(out + flat + P, end - P / 2, flat);

  out += M;
  flat = (M - Q) / 2;
  setPlain(out, y + M / 2, flat);
  setFalling(out + flat, y, s.window[after]);
  std::fill_n(out + flat + Q, flat, 0.f);
}

// The frame is complete; what lies behind it waits for the next.
void Decoder::emit(std::vector<float>& pcm) {
  const int nc = s_->nc, N = s_->N;
  const size_t start = pcm.size();
  pcm.resize(start + size_t(N * nc));
  if (counting_) return;
  const float* const from[] = {out_[0].data(), out_[nc - 1].data()};
  fft::interleave(std::span(from).first(nc), size_t(N), &pcm[start]);
  for (size_t i = start; i < pcm.size(); i += 4) {
    auto& v = four(&pcm[i]);
    v = v < -1 ? Floats{} - 1 : v > 1 ? Floats{} + 1 : v;
  }
  for (std::vector<float>& out : out_) {
    std::copy_n(&out[N], N, &out[0]);
    std::fill_n(&out[N], N, 0.f);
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
