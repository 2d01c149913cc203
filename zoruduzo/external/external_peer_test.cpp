// The formats that have no decoder here, through the tools themselves.

#include "zoruduzo/external/external.h"

#include "base/bytes.h"
#include "zoruduzo/testdata/ffmpeg_test.h"

namespace zoruduzo::external {
namespace {

using namespace testdata;

// A file that a command line writes to $0.
Bytes made(const std::string& name, const std::string& command) {
  const std::string path = testing::TempDir() + fmt::format("{}{}", getpid(), name);
  auto program = base::Process::start({"sh", "-c", command, path}, ".", 2);
  EXPECT_TRUE(program && *(*program)->wait() == 0);
  return Take(path);
}

// An hour would be as long: its only block says that it is silent.
Bytes monkeys() {
  base::ByteWriter w;
  w.text("MAC ").le<uint16_t>(3990).le<uint16_t>(0).le<uint32_t>(52).le<uint32_t>(24);
  w.le<uint32_t>(4).le<uint32_t>(0).le<uint32_t>(8).le<uint32_t>(0).le<uint32_t>(0);
  w.add(Bytes(16)).le<uint16_t>(2000).le<uint16_t>(32).le<uint32_t>(73728 * 4);
  w.le<uint32_t>(5000).le<uint32_t>(1).le<uint16_t>(16).le<uint16_t>(2).le<uint32_t>(44100);
  w.le<uint32_t>(80).le<uint32_t>(1u << 31).le<uint32_t>(3).add(Bytes(64));
  return w.bytes;
}

TEST(Tools, PlayWhatNothingElseDoes) {
  if (!HasFFmpeg() || base::findprogram("sox").empty()) GTEST_SKIP() << "no ffmpeg or no sox";
  init();
  const std::pair<std::string, Bytes> cases[] = {
      {"amr", made("a.amr", "sox -R -n -r 8000 -c 1 -t amr-nb $0 synth 1 sine 300-3000 gain -6")},
      {"ac3", made("a.ac3", "ffmpeg -v error -f lavfi -i sine=d=3 -ac 2 -c:a ac3 $0")},
      {"ape", monkeys()},
  };
  for (const auto& [name, file] : cases) {
    SCOPED_TRACE(name);
    auto stream = Open(name, file);
    ASSERT_TRUE(stream) << stream.err().text();
    const Samples all = ReadAll(**stream, 1 << 24);
    EXPECT_EQ(all.err.text(), "");
    EXPECT_GT(all.samples.size(), 5000u);
    EXPECT_EQ(all.samples, FFmpegReads("." + name, file));
    ASSERT_EQ((*stream)->SeekFrame(0).text(), "");
    EXPECT_EQ(ReadAll(**stream, 1 << 24).samples, all.samples);
  }
}

}  // namespace
}  // namespace zoruduzo::external
