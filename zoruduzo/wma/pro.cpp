// Frames become sound on one time line. The samples of a subframe reach half its length into
// those before and behind it, so each waits for its successor, and the overlap is as long as the
// shorter of the two. All times are absolute: channels need not be in step, and a subframe that
// does not begin where the last one ended is simply joined to nothing.
//
// The last frame may say that some samples at the end are too many. They can reach two frames
// back; so much is held back, always.
//
// A damaged frame takes no time: what follows it moves forward.

#include "zoruduzo/wma/pro.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/bytes.h"
#include "zoruduzo/wma/pro_tables.h"

namespace zoruduzo::wma {
namespace {

using base::errorf;

// Of a unit. Silent frames take so few bits that a unit may have minutes of them; one that has
// more is made to fill the memory.
constexpr size_t kMostSamples = 1 << 25;
// Damage may look like a channel transform; a stream that has one has it in many frames.
constexpr int kMostTransforms = 5;

std::vector<int> bandEdges(int64_t rate, int M) {
  std::vector<int> edges = {0};
  for (int64_t freq : proCriticalFreq) {
    const int64_t edge = (M * freq * 2 / rate + 2) & ~3;
    if (edge >= M) break;
    if (edge > edges.back()) edges.push_back(int(edge));
  }
  edges.push_back(M);
  return edges;
}

}  // namespace

Result<std::shared_ptr<const ProSetup>> newProSetup(const WaveFormat& wf) {
  auto setup = std::make_shared<ProSetup>(ProSetup{.rate = wf.sampleRate, .nc = wf.channels});
  ProSetup& s = *setup;
  if (wf.extra.size() < 18)
    return Err("the WMA Professional stream has too little codec data (the file is damaged)");
  base::ByteReader extra(wf.extra);
  s.bits = extra.le<uint16_t>();
  extra.skip(12);
  const int flags = extra.le<uint16_t>();

  if (s.nc != 1 && s.nc != 2)
    return errorf("a WMA Professional stream with {} channels is not read (1 and 2 are)", s.nc);
  if (wf.blockAlign < 2)
    return Err("the WMA Professional stream has no block align (the file is damaged)");
  if (s.bits < 8 || s.bits > 32)
    return errorf("a WMA Professional stream with {} bits is not read", s.bits);
  if (!(flags & 0x40))
    return Err("this WMA Professional stream has no frame lengths, which this reader needs");
  if (s.rate <= 0) return errorf("a WMA stream with a sample rate of {} Hz is not read", s.rate);
  s.drc = flags & 0x80;
  s.log2fs = std::bit_width(unsigned(wf.blockAlign)) + 3;

  int exponent = 9;
  for (int64_t most : {16000, 22050, 48000, 96000}) exponent += s.rate > most;
  exponent += std::array{0, 1, -1, -2}[flags >> 1 & 3];
  if (exponent < 6 || exponent > 12)
    return errorf("a WMA Professional stream with frames of 2^{} samples is not read", exponent);
  s.N = 1 << exponent;

  const int m = flags >> 3 & 7;
  s.maxSub = 1 << m;
  s.minSub = s.N / s.maxSub;
  if (s.minSub < 64)
    return Err(
        "the WMA Professional stream has subframes shorter than 64 samples, which this reader "
        "does not read");
  s.subLenBits = std::bit_width(unsigned(m));
  s.maxLenBit = s.maxSub == 4 || s.maxSub == 16;

  for (int j = 0; j <= m; j++) {
    const int M = s.N >> j;
    ProSetup::Size& size = s.sizes[j];
    size.bandOffs = bandEdges(s.rate, M);
    size.mdct = &fft::Mdct<float>::of(M);
    for (int i = 0; i < M; i++)
      size.window.push_back(float(std::sin((i + 0.5) * std::numbers::pi / (2 * M))));
  }
  s.scaleT = {proScale.bits, proScale.codes};
  s.scaleRLT = {proScaleRl.bits, proScaleRl.codes};
  for (int t = 0; t < 2; t++) s.coefT[t] = {proCoef[t].bits, proCoef[t].codes};
  s.vec4T = {proVec4.bits, proVec4.codes};
  s.vec2T = {proVec2.bits, proVec2.codes};
  s.vec1T = {proVec1.bits, proVec1.codes};
  for (size_t i = 0; i < s.powers.size(); i++) s.powers[i] = std::pow(10, double(i) / 20);
  return std::shared_ptr<const ProSetup>(std::move(setup));
}

Result<std::unique_ptr<UnitDecoder>> newProDecoder(const WaveFormat& wf) {
  auto setup = newProSetup(wf);
  if (!setup) return setup.err();
  return std::unique_ptr<UnitDecoder>(std::make_unique<ProDecoder>(std::move(*setup)));
}

ProDecoder::ProDecoder(std::shared_ptr<const ProSetup> setup)
    : s_(std::move(setup)), ch_(s_->nc), skip_(s_->N / 2) {}

// ---- Units ----

Err ProDecoder::decodeUnit(Unit u, std::vector<float>& pcm) {
  if (ended_) return {};
  Reader br(u);
  const int seq = int(br.bits(4));
  br.skip(2);
  const size_t before = br.bits(s_->log2fs);
  if (br.truncated()) return errDamaged;
  if (lastSeq_ >= 0 && seq != (lastSeq_ + 1) % 16) saved_.clear();
  lastSeq_ = seq;
  if (Err err = carried(u, br, before, pcm)) return err;

  // The room that a growing vector keeps could be the greater part.
  const size_t samples = framesIn(br) * size_t(s_->N * s_->nc);
  if (samples > kMostSamples) return errDamaged;
  pcm.reserve(pcm.size() + samples);
  while (!ended_ && br.left() > 0) {
    const size_t pos = br.position();
    const int64_t length = br.peek(s_->log2fs);
    if (br.left() < s_->log2fs || length > br.left()) {
      saved_ = shiftBits(u, pos);
      break;
    }
    if (length < s_->log2fs + 2) break;  // no frame, but zeros up to the end
    if (Err err = frame(br, pcm)) {
      if (is(err, errProTransform)) return err;
      resync();
    }
    br.seek(pos + size_t(length));
  }
  return {};
}

// The number of whole frames.
size_t ProDecoder::framesIn(Reader br) const {
  size_t frames = 0;
  for (;; frames++) {
    const int64_t length = br.peek(s_->log2fs);
    if (length < s_->log2fs + 2 || length > br.left()) return frames;
    br.skip(size_t(length));
  }
}

// The next `bits` of the unit complete the frame that the last one began. One that does not even
// end here is lost.
Err ProDecoder::carried(Unit u, Reader& br, size_t bits, std::vector<float>& pcm) {
  SavedBits joined = std::exchange(saved_, {});
  const bool begun = joined.count > 0, here = int64_t(bits) <= br.left();
  if (begun) joined.append(u, br.position(), bits);
  br.skip(bits);
  if (!begun || bits == 0) return {};

  Reader all(joined.bytes);
  if (!here && joined.count < all.peek(s_->log2fs)) return {};
  return frame(all, pcm);
}

void ProDecoder::dropState() {
  saved_.clear();
  resync();
}

// The next subframes follow none.
void ProDecoder::resync() {
  for (Channel& ch : ch_) ch.tail.clear();
}

void ProDecoder::finish(std::vector<float>& pcm) {
  ended_ = true;
  drain(pcm);
}

// ---- Frames ----

// A frame that is damaged anywhere leaves no trace.
Err ProDecoder::frame(Reader& br, std::vector<float>& pcm) {
  const size_t start = br.position(), length = br.bits(s_->log2fs);
  // While only counting, what follows a gap is still right: the gap may be long, and delivered
  // later than runIn() says.
  const bool heard = !counting_ || ch_[0].tail.empty();
  ProFrame frame(*s_, heard);
  if (Err err = frame.read(br)) {
    if (is(err, errProTransform) && ++transforms_ < kMostTransforms) return errDamaged;
    return err;
  }
  if (br.truncated() || br.position() - start + 2 != length) return errDamaged;

  for (int c = 0; c < s_->nc; c++)
    for (ProFrame::Sub sub : frame.subs(c))
      synth(ch_[c], frame.lines(c, sub), time_ + sub.off, heard);
  if (frame.endCount >= 0) end(frame);
  time_ += s_->N;
  drain(pcm);
  return {};
}

void ProDecoder::synth(Channel& ch, std::span<const float> lines, int64_t t, bool heard) const {
  const int M = int(lines.size()), before = int(ch.tail.size());
  const bool joined = before > 0 && t == ch.tailTime + before;
  std::array<float, ProSetup::kLongest> block;
  const std::span now = std::span(block).first(size_t(M));
  if (heard) s_->sizes[s_->sizeOf(M)].mdct->dct4(lines, now);

  ch.pendStart = joined ? ch.pendStart : t;
  if (joined) {
    const int n = std::min(M, before), half = n / 2;
    emitFrom(ch, t - half);
    const std::span both = grow(ch, t - half, n);
    if (heard)
      fft::join<float>(std::span(ch.tail).first(half), now.last(half),
                       s_->sizes[s_->sizeOf(n)].window, both);
    ch.pendStart = t + half;
  }
  ch.tail.resize(M);
  if (heard) std::ranges::copy(now, ch.tail.begin());
  ch.tailTime = t;
}

// ---- Time ----

// Room for n samples from the time tau on. Before them the channel is silent.
std::span<float> ProDecoder::grow(Channel& ch, int64_t tau, int64_t n) {
  ch.out.resize(ch.out.size() + size_t(tau + n - ch.outTime));
  ch.outTime = tau + n;
  return std::span(ch.out).last(size_t(n));
}

// The samples of the last subframe up to `end`.
void ProDecoder::emitFrom(Channel& ch, int64_t end) {
  if (end <= ch.pendStart) return;
  auto from = ch.tail.rbegin() + (ch.pendStart - ch.tailTime);
  for (float& sample : grow(ch, ch.pendStart, end - ch.pendStart)) sample = -*from++;
}

// The stream ends where the last subframes would meet the next ones, or earlier.
void ProDecoder::end(const ProFrame& frame) {
  int64_t t = time_ + s_->N;
  for (int c = 0; c < s_->nc; c++) t = std::min(t, time_ + s_->N - frame.subs(c).back().len / 2);
  t -= frame.endCount;
  for (Channel& ch : ch_) {
    emitFrom(ch, t);
    const int64_t cut = std::clamp<int64_t>(ch.outTime - t, 0, std::ssize(ch.out));
    ch.out.resize(ch.out.size() - size_t(cut));
    ch.outTime -= cut;
  }
  ended_ = true;
}

void ProDecoder::drain(std::vector<float>& pcm) {
  int64_t n = INT64_MAX;
  for (const Channel& ch : ch_) {
    const int64_t held = ended_ ? 0 : std::max<int64_t>(0, ch.outTime - (time_ - 2 * s_->N));
    n = std::min(n, std::ssize(ch.out) - held);
  }
  if (n <= 0) return;

  const int64_t first = std::min(n, skip_);
  skip_ -= first;
  const size_t start = pcm.size(), nc = ch_.size();
  pcm.resize(start + size_t(n - first) * nc);
  const float* const from[] = {ch_[0].out.data() + first, ch_[nc - 1].out.data() + first};
  if (!counting_) fft::interleave(std::span(from).first(nc), size_t(n - first), &pcm[start]);
  for (Channel& ch : ch_) ch.out.erase(ch.out.begin(), ch.out.begin() + n);
}

}  // namespace zoruduzo::wma
