// Sources and sinks of bytes: files and memory, and what readers do with a source.
//
// Each is used by one task at a time.
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "zoruduzo/format/format.h"

namespace zoruduzo::format {

// Bytes in memory, which several sources may share.
class MemorySource : public ByteSource {
 public:
  explicit MemorySource(std::vector<uint8_t> bytes)
      : MemorySource(std::make_shared<const std::vector<uint8_t>>(std::move(bytes))) {}
  explicit MemorySource(std::shared_ptr<const std::vector<uint8_t>> bytes)
      : bytes_(std::move(bytes)) {}

  Count Read(std::span<uint8_t> buf) override;
  Position Seek(int64_t offset, Whence whence) override;

 private:
  std::shared_ptr<const std::vector<uint8_t>> bytes_;
  int64_t at_ = 0;
};

// What is written gathers in `bytes`. A write behind the end fills the gap with zeros.
class MemorySink : public ByteSink, public Seekable {
 public:
  Err Write(std::span<const uint8_t> bytes) override;
  Position Seek(int64_t offset, Whence whence) override;

  std::vector<uint8_t> bytes;

 private:
  size_t at_ = 0;
};

// A file of the host, read and written through a buffer.
class FileSource : public ByteSource {
 public:
  static Result<std::shared_ptr<ByteSource>> Open(const std::string& path);
  Count Read(std::span<uint8_t> buf) override;
  Position Seek(int64_t offset, Whence whence) override;

 private:
  explicit FileSource(FILE* file) : file_(file, fclose) {}
  std::unique_ptr<FILE, int (*)(FILE*)> file_;
};

class FileSink : public ByteSink, public Seekable {
 public:
  static Result<std::unique_ptr<FileSink>> Create(const std::string& path);
  Err Write(std::span<const uint8_t> bytes) override;
  Position Seek(int64_t offset, Whence whence) override;
  // What is still buffered may find the disk full, so only this says that all is written.
  Err Close();

 private:
  explicit FileSink(FILE* file) : file_(file, fclose) {}
  std::unique_ptr<FILE, int (*)(FILE*)> file_;
};

// Fills the whole buffer. EndOfFile when there is nothing more, ErrUnexpectedEOF when the
// data ends within it; `n` counts what was read.
ByteSource::Count ReadFull(ByteSource& source, std::span<uint8_t> buf);

// All that is left in the source. More than `max` bytes are refused, with `toobig`.
Result<std::vector<uint8_t>> ReadRest(ByteSource& source, int64_t max, const Err& toobig);

// How long the source is; it stays where it is.
Result<int64_t> Size(ByteSource& source);

}  // namespace zoruduzo::format
