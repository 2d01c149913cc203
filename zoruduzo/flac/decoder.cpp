// A FLAC file is metadata, then frames, each of which begins with the same 15 bits and
// carries two checksums. So a frame is found anywhere: in a stream that lost its beginning,
// behind damaged metadata, and at the end, where the last one tells how long the sound is.
// What looks like a frame is believed when all of it decodes and its checksum is right. Only a
// file whose checksum is that of no samples may do without.
//
// Frames are numbered, or their samples are, and a few files have the one where their
// headers say the other. Positions count from the first frame that is there.
//
// A file can be made of headers that lead to nothing, each of which costs the decoding of a
// large frame. So a search has a budget, which no sound file comes near.

#include "zoruduzo/flac/decoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/bytes.h"
#include "base/text.h"
#include "base/words.h"
#include "zoruduzo/format/tags.h"

namespace zoruduzo::flac {

using namespace format;

constexpr int64_t kSearch = 1 << 20;         // bytes in which another frame has to follow
constexpr int64_t kNear = 1 << 16;           // the same, in a seek
constexpr int64_t kEnd = 64 << 16;           // bytes at the end that may hold no frame
constexpr int64_t kBudget = 1 << 26;         // samples that false frames may cost
constexpr int64_t kLongestFrame = 64 << 20;  // bytes
constexpr int64_t kMostPoints = 4'194'304 / 18;

Result<std::unique_ptr<Stream>> Decode(std::shared_ptr<ByteSource> source) {
  auto decoder = std::make_unique<Decoder>(std::move(source));
  if (Err err = decoder->Open()) return err;
  return std::unique_ptr<Stream>(std::move(decoder));
}

Err Decoder::Open() {
  if (Err err = file_.Open()) return err;
  budget_ = kBudget;
  if (Err err = findFirst(ID3Length(file_.at(0, 10)))) return err;
  if (Err err = chooseFormat()) return err;
  if (mask_) parseMask();
  if (si_.valid && si_.total > 0) info_.Frames = si_.total;
  chooseNumbering();
  measure();
  pos_ = first_;
  return {};
}

// ---- Metadata ----

Err Decoder::findFirst(int64_t off) {
  const auto marker = file_.at(off, 4);
  if (marker.size() < 4 || std::memcmp(marker.data(), "fLaC", 4) != 0) {
    auto found = search(off, kSearch);
    if (!found) return Err("not a FLAC file");
    first_ = found->off;
    warnf(
        "The file has no FLAC metadata: it starts at a frame, as a stream picked up part way "
        "does.");
    if (first_ > off)
      warnf("{} bytes before the first frame are not FLAC: they are passed over.", first_ - off);
    return {};
  }

  auto pos = metadata(off + 4);
  const bool empty = pos && *pos == file_.size() && si_.valid && si_.md5 == MD5().sum();
  if (pos && !empty && !probe(*pos)) pos = Err("no frame follows it");
  if (!pos) {
    auto found = search(off + 4, kSearch);
    if (!found) return pos.err();
    warnf("The metadata cannot all be read ({}): the audio plays from the first frame after it.",
          pos.err().text());
    pos = found->off;
  }
  first_ = *pos;
  return {};
}

Result<std::span<const uint8_t>> Decoder::read(int64_t off, int64_t n) {
  const auto bytes = file_.at(off, n);
  if (std::ssize(bytes) >= n) return bytes.first(n);
  if (file_.err()) return file_.err();
  return bytes.empty() ? EndOfFile : ErrUnexpectedEOF;
}

// The place behind the blocks that begin at `pos`.
Result<int64_t> Decoder::metadata(int64_t pos) {
  for (bool first = true, last = false; !last; first = false) {
    auto head = read(pos, 4);
    if (!head) return base::wrap("reading the FLAC metadata", head.err());
    const uint32_t word = base::be<uint32_t>(head->data());
    const int type = word >> 24 & 0x7F;
    const int64_t length = word & 0xFFFFFF, body = pos + 4;
    last = word >> 31;
    if (type == 127) return Err("the FLAC file has a metadata block of a forbidden type");
    if (first && type != 0) warnf("STREAMINFO is not the first metadata block.");
    pos = body + length;
    if (pos > file_.size()) return Err("a metadata block goes past the end of the file");
    if (type != 0 && type != 3 && type != 4) continue;
    auto bytes = read(body, length);
    if (!bytes) return bytes.err();
    if (Err err = parseBlock(type, *bytes)) return err;
  }
  if (!si_.valid)
    warnf(
        "The file has no STREAMINFO: the format comes from the first frame, and the MD5 cannot "
        "be checked.");
  return pos;
}

Err Decoder::parseBlock(int type, std::span<const uint8_t> body) {
  base::ByteReader r(body);
  if (type == 4) {
    parseComments(body);
  } else if (type == 3) {
    const int64_t points = std::ssize(body) / 18;
    if (body.size() % 18 || points > kMostPoints) return {};
    for (int64_t i = 0; i < points; i++) {
      const auto sample = int64_t(r.be<uint64_t>()), offset = int64_t(r.be<uint64_t>());
      r.skip(2);
      if (sample != -1) seek_.push_back({sample, offset});  // others keep a place free
    }
  } else {
    if (body.size() != 34) return Err("the FLAC STREAMINFO block is not 34 bytes");
    si_.minBlock = r.be<uint16_t>();
    si_.maxBlock = r.be<uint16_t>();
    const uint64_t sizes = r.be<uint32_t>();
    si_.minFrame = int64_t(sizes >> 8);
    si_.maxFrame = int64_t((sizes & 0xFF) << 16 | r.be<uint16_t>());
    const uint64_t word = r.be<uint64_t>();
    si_.rate = int64_t(word >> 44);
    si_.channels = int64_t(word >> 41 & 7) + 1;
    si_.bps = int64_t(word >> 36 & 31) + 1;
    si_.total = int64_t(word & 0xFFFFFFFFF);
    std::ranges::copy(r.take(16), si_.md5.begin());
    si_.valid = si_.rate != 0;
  }
  return {};
}

// Of all comments only the one with the speakers matters here.
void Decoder::parseComments(std::span<const uint8_t> block) {
  base::ByteReader r(block);
  r.skip(r.le<uint32_t>());  // who wrote the file
  const uint32_t count = r.le<uint32_t>();
  if (r.truncated()) return;
  if (count > r.left() / 4)
    warnf("The Vorbis comment block says it has {} comments, more than it can hold.", count);

  mask_.reset();
  for (uint32_t i = 0; i < count; i++) {
    const auto bytes = r.take(r.le<uint32_t>());
    if (r.truncated()) return;
    const std::string_view text = base::textof(bytes);
    constexpr std::string_view kMask = "WAVEFORMATEXTENSIBLE_CHANNEL_MASK=";
    const bool same = text.size() >= kMask.size() &&
                      std::ranges::equal(text.substr(0, kMask.size()), kMask, {}, [](char c) {
                        return c >= 'a' && c <= 'z' ? char(c - 32) : c;
                      });
    if (same && !mask_) mask_ = text.substr(kMask.size());
  }
}

void Decoder::parseMask() {
  std::string_view text = base::trim(*mask_);
  if (text.starts_with("0x") || text.starts_with("0X")) {
    if (auto mask = base::number<uint32_t>(text.substr(2), 16)) {
      info_.ChannelMask = *mask;
      return;
    }
  }
  warnf("The WAVEFORMATEXTENSIBLE_CHANNEL_MASK comment {} is not a hexadecimal mask.",
        base::quote(*mask_));
}

// ---- What the frames say ----

// The frames decide, should STREAMINFO differ from them.
Err Decoder::chooseFormat() {
  rate_ = si_.rate;
  auto h = headerAt(first_);
  if (first_ == file_.size()) h = {.rate = si_.rate, .channels = si_.channels, .bps = si_.bps};
  if (!h) return errCorrupt;
  if (h->rate == 0 || h->bps == 0)
    return Err(
        "the FLAC file has no STREAMINFO and its frames do not say their sample rate or bit depth");
  const bool agrees = h->rate == si_.rate && h->channels == si_.channels && h->bps == si_.bps;
  if (si_.valid && !agrees)
    warnf(
        "STREAMINFO says {} Hz, {} channels, {} bits; the first frame has {} Hz, {} channels, "
        "{} bits, which play.",
        si_.rate, si_.channels, si_.bps, h->rate, h->channels, h->bps);
  if (si_.valid && agrees && si_.md5 != decltype(si_.md5)()) md5_.emplace();
  info_.SampleRate = rate_ = h->rate;
  info_.Channels = channels_ = h->channels;
  info_.Bits = bps_ = h->bps;
  return {};
}

void Decoder::chooseNumbering() {
  const auto h = headerAt(first_);
  if (!h) return;
  base_ = h->number;
  if (h->variable) return;
  nominal_ = h->blockSize;
  if (probe(first_))
    if (auto second = headerAt(first_ + decoder_.length))
      bySample_ = !second->variable && nominal_ > 1 && second->number == h->number + nominal_;
  if (!bySample_) base_ *= nominal_;
}

void Decoder::measure() {
  const auto end = lastEnd();
  if (!end || *end <= info_.Frames) return;
  if (info_.Frames >= 0)
    warnf("STREAMINFO says {} samples; the frames hold {}, which play.", info_.Frames, *end);
  info_.Frames = *end;
}

// Where the last frame of the file ends, in samples.
std::optional<int64_t> Decoder::lastEnd() {
  if (first_ == file_.size()) return 0;
  const int64_t least = std::max(first_, file_.size() - kEnd);
  for (int64_t off = file_.size() - 1; off >= least && budget_ > 0; off--) {
    const int64_t from = std::max(least, off / kNear * kNear);
    const auto bytes = file_.at(from, off - from + FrameHeader::kLongest);
    const size_t n = std::min<size_t>(off - from + 1, bytes.size());
    const void* found = memrchr(bytes.data(), 0xFF, n);
    off = from;
    if (!found) continue;
    off += static_cast<const uint8_t*>(found) - bytes.data();
    const auto h = headerAt(off);
    if (h && (h->variable || nominal_) && probe(off)) return sampleAt(*h) + h->blockSize;
  }
  return {};
}

int64_t Decoder::sampleAt(const FrameHeader& h) const {
  return (h.variable || bySample_ ? h.number : h.number * nominal_) - base_;
}

// How much more the next frame's number is.
int64_t Decoder::step(const FrameHeader& h) const {
  return h.variable || bySample_ ? h.blockSize : 1;
}

// ---- Frames at any place ----

std::optional<FrameHeader> Decoder::headerAt(int64_t off) {
  auto h = parseHeader(file_.at(off, FrameHeader::kLongest), si_);
  if (h && h->rate == 0) h->rate = rate_;
  return h;
}

// The first header that begins at `off` or later, and before `end`.
std::optional<Decoder::Place> Decoder::findFrame(Window& file, int64_t off, int64_t end) const {
  while (off < end) {
    const auto bytes = file.at(off, 4 * FrameHeader::kLongest);
    if (bytes.empty()) return {};
    // A header behind these may be cut here; the next turn has it whole.
    const int64_t whole = std::max<int64_t>(std::ssize(bytes) - FrameHeader::kLongest, 1);
    const int64_t n = std::min(whole, end - off);
    for (int64_t i = 0; i < n; i++) {
      const void* found = std::memchr(&bytes[i], 0xFF, n - i);
      if (!found) break;
      i = static_cast<const uint8_t*>(found) - bytes.data();
      if (auto h = parseHeader(bytes.subspan(i), si_)) return Place{off + i, *h};
    }
    off += n;
  }
  return {};
}

// Decodes the frame at `off`. The end of the file lies where no header fits any more.
Result<FrameHeader> Decoder::decodeAt(int64_t off) {
  const auto head = file_.at(off, FrameHeader::kLongest);
  if (head.size() < 6) return file_.err() ? file_.err() : EndOfFile;
  const auto h = headerAt(off);
  if (!h) return errCorrupt;
  if (h->bps == 0) return Err("the FLAC frame does not say its bit depth");

  for (int64_t n = longest_;; n *= 2) {
    const auto bytes = file_.at(off, n);
    Err err = decoder_.Decode(*h, bytes);
    if (!err) {
      longest_ = std::max(longest_, decoder_.length);
      return *h;
    }
    budget_ -= decoder_.samples + decoder_.length;
    if (!is(err, ErrUnexpectedEOF)) return err;
    if (std::ssize(bytes) < n) return file_.err() ? file_.err() : err;
    if (n >= kLongestFrame) return errCorrupt;
  }
}

// Whether a frame begins at `off` and all of it is good.
bool Decoder::probe(int64_t off) { return bool(decodeAt(off)); }

std::optional<Decoder::Place> Decoder::search(int64_t off, int64_t limit) {
  const int64_t end = off + limit;
  while (budget_ > 0) {
    auto place = findFrame(file_, off, end);
    if (!place || probe(place->off)) return place;
    off = place->off + 1;
  }
  return {};
}

// ---- Reading ----

ReadResult Decoder::Read(std::span<float> samples) {
  if (Err err = ready()) return {0, err};
  const int64_t n = std::min(std::ssize(samples) / channels_, block_ - outPos_);
  const auto scale = float(std::ldexp(1.0, int(1 - bps_)));
  for (int64_t c = 0; c < channels_; c++) {
    const int32_t* in = decoder_.pcm[c].data() + outPos_;
    float* out = samples.data() + c;
    for (int64_t i = 0; i < n; i++) out[i * channels_] = float(in[i]) * scale;
  }
  outPos_ += n;
  return {n, {}};
}

// Sees to it that there are samples to give out.
Err Decoder::ready() {
  if (err_) return err_;
  if (outPos_ >= block_)
    if (Err err = frame()) return err_ = fail(err);
  if (rate_ == info_.SampleRate && channels_ == info_.Channels && bps_ == info_.Bits) return {};
  if (channels_ != info_.Channels) info_.ChannelMask = 0;
  info_.SampleRate = rate_;
  info_.Channels = channels_;
  info_.Bits = bps_;
  return ErrChanged;
}

Err Decoder::frame() {
  const auto h = decodeAt(pos_);
  if (!h) return h.err();
  pos_ += decoder_.length;
  rate_ = h->rate;
  channels_ = h->channels;
  bps_ = h->bps;
  block_ = h->blockSize;
  outPos_ = 0;
  if (si_.valid && si_.maxBlock > 0 && si_.maxBlock < block_)
    warnf("A frame has {} samples; STREAMINFO says at most {}.", block_, si_.maxBlock);
  if (si_.valid && si_.maxFrame > 0 && si_.maxFrame < decoder_.length)
    warnf("A frame is {} bytes; STREAMINFO says at most {}.", decoder_.length, si_.maxFrame);
  if (md5_) addMD5(*md5_, std::span(decoder_.pcm).first(channels_), bps_, block_, scratch_);
  return {};
}

Err Decoder::fail(Err err) {
  if (is(err, EndOfFile) && md5_ && md5_->sum() != si_.md5) return ErrChecksum;
  return err;
}

// ---- Parts ----

// A stream that is joined to another one counts from 0 again. What looks like the first
// frame of one is believed when the next number follows soon. The look ahead goes over each
// byte once, and remembers where it saw each number last.
struct Decoder::Restarts {
  Window ahead;
  int64_t seen = 0;                                             // up to here
  std::vector<int64_t> last = std::vector<int64_t>(65537, -1);  // no block has more samples
};

std::vector<Info> Decoder::Parts() {
  std::vector<Info> parts;
  std::optional<Restarts> restarts;
  auto restartsAt = [&](const Place& place) {
    if (!restarts) {
      restarts.emplace(Window(source_));
      if (restarts->ahead.Open()) return false;
    }
    Restarts& r = *restarts;
    const int64_t from = place.off + place.header.length, end = from + kSearch;
    r.seen = std::max(r.seen, from);
    while (auto next = findFrame(r.ahead, r.seen, end)) {
      if (next->header.number < std::ssize(r.last)) r.last[next->header.number] = next->off;
      r.seen = next->off + 1;
    }
    r.seen = std::max(r.seen, end);
    return r.last[step(place.header)] >= from;
  };

  int64_t expected = 0;
  for (int64_t off = first_; auto place = findFrame(file_, off, file_.size());) {
    const FrameHeader& h = place->header;
    off = place->off + 1;
    if (!parts.empty() && h.number != expected && (h.number != 0 || !restartsAt(*place))) continue;
    off = place->off + h.length;
    expected = h.number + step(h);
    const int64_t rate = h.rate ? h.rate : parts.empty() ? rate_ : parts.back().SampleRate;
    if (parts.empty() || parts.back().SampleRate != rate || parts.back().Channels != h.channels ||
        parts.back().Bits != h.bps)
      parts.push_back({rate, h.channels, 0, h.bps, "flac"});
    parts.back().Frames += h.blockSize;
  }
  pos_ = first_;
  return parts;
}

// ---- Seeking ----

Err Decoder::SeekFrame(int64_t sample) {
  const Err past("seeking past the end of the audio");
  if (sample < 0 || (info_.Frames > 0 && sample > info_.Frames)) return past;
  md5_.reset();
  err_ = {};
  block_ = outPos_ = 0;
  const SeekPoint from = sample == 0 ? SeekPoint{0, first_} : locate(sample);
  pos_ = from.offset;
  for (int64_t next = from.sample; next < sample;) {
    if (Err err = frame()) {
      if (!is(err, EndOfFile)) return err;
      err_ = err;
      return past;
    }
    outPos_ = std::min(block_, sample - next);
    next += outPos_;
  }
  return {};
}

// A frame that begins at the sample or before it.
Decoder::SeekPoint Decoder::locate(int64_t sample) {
  SeekPoint best{0, first_};
  if (!seek_.empty()) {
    for (const SeekPoint& point : seek_)
      if (point.sample <= sample && point.sample >= best.sample && point.offset >= 0 &&
          point.offset < file_.size() - first_)
        best = {point.sample, first_ + point.offset};
    return best;
  }

  budget_ = kBudget;
  int64_t lo = first_, hi = file_.size();
  for (int steps = 0; steps < 64 && lo < hi; steps++) {
    const int64_t mid = lo + (hi - lo) / 2;
    const auto near = frameNear(mid, hi);
    if (!near) {
      hi = mid;
      continue;
    }
    if (!near->header.variable && nominal_ == 0) break;
    const int64_t at = sampleAt(near->header);
    if (at > sample) {
      hi = mid;
      continue;
    }
    if (sample < at + near->header.blockSize) return {at, near->off};
    lo = near->off + 1;
    if (at > best.sample) best = {at, near->off};
  }
  return best;
}

// The first good frame of the present format from `off` on and before `end`.
std::optional<Decoder::Place> Decoder::frameNear(int64_t off, int64_t end) {
  end = std::min(end, off + kNear);
  while (budget_ > 0) {
    auto place = findFrame(file_, off, end);
    if (!place) return {};
    const FrameHeader& h = place->header;
    if ((h.rate == rate_ || h.rate == 0) && h.channels == channels_ && probe(place->off))
      return place;
    off = place->off + 1;
  }
  return {};
}

}  // namespace zoruduzo::flac
