/*
 * One sequence of seeks and reads runs over a source in memory and over a file with the same
 * bytes, so both must behave alike. Its steps build on each other, as each begins where the one
 * before left the source. The sinks are tested for overwriting, for gaps and for a disk that is
 * full.
 */
#include "zoruduzo/format/source.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

namespace zoruduzo::format {
namespace {

std::vector<uint8_t> counting(int64_t n) {
  std::vector<uint8_t> bytes(n);
  // i * 7 alone would repeat every 256 bytes. The added i / 256 makes byte 256 a 1 where byte 0 is
  // 0, so data shifted by a block does not pass.
  for (int64_t i = 0; i < n; i++) bytes[i] = uint8_t(i * 7 + i / 256);
  return bytes;
}

// What each source must do, over the bytes counting(100000).
void check(ByteSource& source) {
  const std::vector<uint8_t> want = counting(100000);
  EXPECT_EQ(*Size(source), 100000);
  EXPECT_EQ(*ReadRest(source, 100000, Err("too big")), want);
  std::vector<uint8_t> buf(10);
  EXPECT_TRUE(is(source.Read(buf).err, EndOfFile));
  // From place 1 there are 99999 bytes left, one more than the next line allows.
  EXPECT_EQ(source.Seek(-99999, Whence::end).position, 1);
  EXPECT_EQ(ReadRest(source, 99998, Err("too big")).err().text(), "too big");

  EXPECT_EQ(source.Seek(99995, Whence::start).position, 99995);
  auto [n, err] = ReadFull(source, buf);
  EXPECT_EQ(n, 5);
  EXPECT_TRUE(is(err, ErrUnexpectedEOF));
  EXPECT_TRUE(is(ReadFull(source, buf).err, EndOfFile));
  EXPECT_EQ(source.Seek(-10, Whence::current).position, 99990);
  EXPECT_FALSE(ReadFull(source, buf).err);
  EXPECT_TRUE(std::ranges::equal(buf, std::span(want).last(10)));

  EXPECT_TRUE(source.Seek(-1, Whence::start).err);
  EXPECT_EQ(source.Seek(0, Whence::current).position, 100000) << "a failed seek moves nothing";
  // Too large for 32 bits, and far behind the end: the seek succeeds, and only the read finds the
  // end.
  EXPECT_EQ(source.Seek(5000000000, Whence::start).position, 5000000000);
  EXPECT_TRUE(is(ReadFull(source, buf).err, EndOfFile));
}

TEST(Source, ReadsMemoryAndFiles) {
  MemorySource memory(counting(100000));
  check(memory);

  char path[] = "/tmp/source.XXXXXX";
  close(mkstemp(path));
  {
    auto sink = FileSink::Create(path);
    const std::vector<uint8_t> bytes = counting(100000);
    EXPECT_FALSE((*sink)->Write(std::span(bytes).first(60000)));
    // These are the wrong bytes for the second part. The file comes out right only if the seek
    // goes back to 60000 and the next write replaces them.
    EXPECT_FALSE((*sink)->Write(std::span(bytes).first(40000)));
    EXPECT_EQ((*sink)->Seek(60000, Whence::start).position, 60000);
    EXPECT_FALSE((*sink)->Write(std::span(bytes).subspan(60000)));
    EXPECT_FALSE((*sink)->Close());
  }
  check(**FileSource::Open(path));
  unlink(path);
  EXPECT_EQ(FileSource::Open(path).err().text(), "no such file or directory");
}

TEST(Sink, TellsOfAFullDisk) {
  auto full = FileSink::Create("/dev/full");
  // Ten bytes stay in the buffer, so the write succeeds and the failure appears when Close flushes
  // them.
  EXPECT_FALSE((*full)->Write(counting(10)));
  EXPECT_EQ((*full)->Close().text(), "no space left on device");
}

TEST(MemorySink, WritesWhereItStands) {
  MemorySink sink;
  const uint8_t abc[] = {1, 2, 3};
  sink.Write(abc);
  sink.Seek(1, Whence::start);
  sink.Write(std::span(abc).first(1));
  // One behind the end of {1, 1, 3} is place 4, so the next write first puts a zero at place 3.
  sink.Seek(1, Whence::end);
  sink.Write(abc);
  EXPECT_EQ(sink.bytes, (std::vector<uint8_t>{1, 1, 3, 0, 1, 2, 3}));
}

// A source that never goes on.
struct Stuck : ByteSource {
  Count Read(std::span<uint8_t>) override { return {}; }
  Position Seek(int64_t, Whence) override { return {}; }
};

TEST(ReadFull, GivesUpOnASourceThatStands) {
  Stuck stuck;
  std::vector<uint8_t> buf(1);
  EXPECT_EQ(ReadFull(stuck, buf).err.text(), "the file does not go on");
}

}  // namespace
}  // namespace zoruduzo::format
