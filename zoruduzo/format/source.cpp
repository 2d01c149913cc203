// Files go through stdio: its buffer makes a read of a few bytes as cheap as one from
// memory, and the unlocked calls spare the lock, since one task uses a file at a time.

#include "zoruduzo/format/source.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/text.h"

namespace zoruduzo::format {
namespace {

constexpr size_t kBuffer = 1 << 16;
constexpr int64_t kMost = int64_t{1} << 62;  // positions beyond it are mistakes

// Where a seek leads, for what lies in memory.
Seekable::Position target(int64_t at, int64_t size, int64_t offset, Whence whence) {
  const int64_t from = whence == Whence::start ? 0 : whence == Whence::current ? at : size;
  // Both bounds are compared before anything is added, so from + offset cannot overflow. A refused
  // seek gives back `at`, and callers that store the position therefore stay where they are.
  if (offset < -from || offset > kMost - from)
    return {at, Err("seeking before the start or past any end")};
  return {from + offset, {}};
}

// Reads errno, so it must come right after the call that failed, before another can overwrite it.
Err hosterr() { return Err(base::hosterror(errno)); }

Seekable::Position seekfile(FILE* file, int64_t offset, Whence whence) {
  const int how = whence == Whence::start     ? SEEK_SET
                  : whence == Whence::current ? SEEK_CUR
                                              : SEEK_END;
  Err err;
  // The error is taken before ftello, which may set errno itself. The position is told after a
  // failure too: it is where the file still stands.
  if (fseeko(file, offset, how) != 0) err = hosterr();
  return {ftello(file), err};
}

FILE* open(const std::string& path, const char* mode) {
  FILE* file = fopen(path.c_str(), mode);
  if (file) setvbuf(file, nullptr, _IOFBF, kBuffer);
  return file;
}

}  // namespace

ByteSource::Count MemorySource::Read(std::span<uint8_t> buf) {
  // Negative after a seek beyond the end, which target allows; that reads as the end of the file.
  // An empty buffer gives no error even there.
  const int64_t n = std::min<int64_t>(std::ssize(buf), std::ssize(*bytes_) - at_);
  if (n <= 0) return {0, buf.empty() ? Err() : EndOfFile};
  std::memcpy(buf.data(), bytes_->data() + at_, n);
  at_ += n;
  return {n, {}};
}

Seekable::Position MemorySource::Seek(int64_t offset, Whence whence) {
  Position position = target(at_, std::ssize(*bytes_), offset, whence);
  at_ = position.position;
  return position;
}

Err MemorySink::Write(std::span<const uint8_t> data) {
  // Writing nothing leaves the gap after a far seek unfilled.
  if (data.empty()) return {};
  if (at_ > bytes.size()) bytes.resize(at_);
  // The part that lies over existing bytes replaces them, the rest is appended. With 5 bytes held
  // and at_ 3, a write of 4 replaces 2, appends 2 and ends at 7.
  const size_t over = std::min(data.size(), bytes.size() - at_);
  std::copy_n(data.begin(), over, bytes.begin() + at_);
  bytes.insert(bytes.end(), data.begin() + over, data.end());
  at_ += data.size();
  return {};
}

Seekable::Position MemorySink::Seek(int64_t offset, Whence whence) {
  Position position = target(at_, std::ssize(bytes), offset, whence);
  at_ = position.position;
  return position;
}

Result<std::shared_ptr<ByteSource>> FileSource::Open(const std::string& path) {
  FILE* file = open(path, "rbe");
  if (!file) return hosterr();
  return std::shared_ptr<ByteSource>(new FileSource(file));
}

ByteSource::Count FileSource::Read(std::span<uint8_t> buf) {
  const size_t n = fread_unlocked(buf.data(), 1, buf.size(), file_.get());
  if (n == buf.size()) return {int64_t(n), {}};
  Err err = ferror(file_.get()) ? hosterr() : Err(EndOfFile);
  // stdio remembers an end or an error. Without clearing it, a later short read that only meets
  // the end would be reported as the old failure.
  clearerr(file_.get());
  return {int64_t(n), err};
}

Seekable::Position FileSource::Seek(int64_t offset, Whence whence) {
  return seekfile(file_.get(), offset, whence);
}

Result<std::unique_ptr<FileSink>> FileSink::Create(const std::string& path) {
  FILE* file = open(path, "wbe");
  if (!file) return hosterr();
  return std::unique_ptr<FileSink>(new FileSink(file));
}

Err FileSink::Write(std::span<const uint8_t> data) {
  return fwrite_unlocked(data.data(), 1, data.size(), file_.get()) == data.size() ? Err()
                                                                                  : hosterr();
}

Seekable::Position FileSink::Seek(int64_t offset, Whence whence) {
  return seekfile(file_.get(), offset, whence);
}

// fclose gives up the file even when it fails, so the pointer is released first, or its deleter
// would close it a second time. Nothing may be read, written or sought afterwards, as file_ is
// then null.
Err FileSink::Close() { return fclose(file_.release()) == 0 ? Err() : hosterr(); }

ByteSource::Count ReadFull(ByteSource& source, std::span<uint8_t> buf) {
  int64_t n = 0;
  // Counts reads in a row that give neither bytes nor an error; any byte sets it back to 0.
  for (int idle = 0; n < std::ssize(buf);) {
    auto [got, err] = source.Read(buf.subspan(n));
    n += got;
    // A full buffer counts as success even if an error came with its last bytes. That error is
    // dropped here.
    if (n == std::ssize(buf)) break;
    if (err) return {n, n > 0 && is(err, EndOfFile) ? Err(ErrUnexpectedEOF) : err};
    idle = got ? 0 : idle + 1;
    if (idle == 1000) return {n, Err("the file does not go on")};
  }
  return {n, {}};
}

Result<std::vector<uint8_t>> ReadRest(ByteSource& source, int64_t max, const Err& toobig) {
  std::vector<uint8_t> all;
  // On top of a known length this leaves room to run into the end at once: 100000 bytes get
  // 165536, ReadFull comes up short, and no second round is needed.
  size_t more = kBuffer;
  // Memory that grows is copied again and again, so a known length is taken at once.
  if (const auto size = Size(source); size && *size <= max)
    more += size_t(std::max<int64_t>(*size - source.Seek(0, Whence::current).position, 0));
  // Growing by half keeps the copying in proportion to the length. Only a round that fills its
  // whole room without an error leads to another.
  for (;; more = std::max(kBuffer, all.size() / 2)) {
    const size_t have = all.size();
    all.resize(have + more);
    auto [n, err] = ReadFull(source, std::span(all).subspan(have));
    all.resize(have + n);
    // Comes before the error, so a source that is both too long and at its end is still refused.
    if (std::ssize(all) > max) return toobig;
    if (!err) continue;
    // The end shows as EndOfFile when the last round got nothing and as ErrUnexpectedEOF when it
    // got a part.
    if (is(err, EndOfFile) || is(err, ErrUnexpectedEOF)) return all;
    return err;
  }
}

Result<int64_t> Size(ByteSource& source) {
  auto here = source.Seek(0, Whence::current);
  if (here.err) return here.err;
  auto end = source.Seek(0, Whence::end);
  if (end.err) return end.err;
  // If the way back fails, the length is withheld, since the source no longer stands where the
  // caller left it.
  if (auto back = source.Seek(here.position, Whence::start); back.err) return back.err;
  return end.position;
}

}  // namespace zoruduzo::format
