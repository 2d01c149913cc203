#include "zoruduzo/wavpack/stream.h"

#include <gtest/gtest.h>

#include "base/bits.h"
#include "zoruduzo/testdata/readers_test.h"
#include "zoruduzo/wavpack/block.h"
#include "zoruduzo/wavpack/wavpack.h"

namespace zoruduzo::wavpack {
namespace {

using namespace testdata;

struct WavPack : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(WavPack, ReadsWhatOthersWrite) {
  for (auto name : {"s16.wv", "s32.wv", "surround.wv"}) CheckFile("wv", name);
}

constexpr int64_t kGroup = 4000;  // frames, in what ours writes of the sound below
std::vector<float> sound(int64_t channels = 1) {
  std::vector<float> samples(3 * kGroup * channels);
  for (size_t i = 0; i < samples.size(); i++) samples[i] = float(i * i % 3001) / 4096;
  return samples;
}

struct File {
  Bytes bytes;
  std::vector<size_t> blocks;  // where each begins

  explicit File(int64_t channels = 1) {
    SampleStream source(8000, channels, sound(channels));
    bytes = *Encoded("wv", source);
    for (size_t at = 0; at < bytes.size(); at += base::leat<uint32_t>(bytes, at + 4) + 8)
      blocks.push_back(at);
  }
  File& put(int64_t block, size_t at, uint32_t v) {
    base::putle(&bytes[blocks[block] + at], v);
    return *this;
  }
  File& flag(uint32_t flag) { return put(0, 24, base::leat<uint32_t>(bytes, 24) | flag); }
};

// What a file reads as: its samples, and the error after them.
struct Heard {
  std::vector<float> samples;
  std::string error;
};
Heard hear(const Bytes& bytes) {
  auto stream = Open("wv", bytes);
  if (!stream) return {{}, stream.err().text()};
  std::vector<float> block(1000);
  for (Heard heard;;) {
    auto [n, err] = ReadSome(**stream, block);
    const int64_t channels = (*stream)->info().Channels;
    heard.samples.insert(heard.samples.end(), block.begin(), block.begin() + n * channels);
    if (!err) continue;
    if (!is(err, EndOfFile)) heard.error = err.text();
    EXPECT_TRUE(err && (!heard.error.empty() ||
                        std::ssize(heard.samples) == (*stream)->info().Frames * channels));
    return heard;
  }
}

TEST_F(WavPack, PlaysWhatIsThere) {
  const std::vector<float> all = sound();
  auto part = [&](int64_t from, int64_t to) {
    return std::vector(all.begin() + from * kGroup, all.begin() + to * kGroup);
  };
  auto without = [](int64_t from, int64_t to) {  // some blocks
    File file;
    file.blocks.push_back(file.bytes.size());
    file.bytes.erase(file.bytes.begin() + file.blocks[from], file.bytes.begin() + file.blocks[to]);
    return file.bytes;
  };
  const Bytes good = File().bytes, late = Bytes(100, 'w') + good;
  std::vector<float> gap = all;
  std::fill_n(gap.begin() + kGroup, kGroup, 0.f);

  EXPECT_EQ(hear(late).samples, all);
  EXPECT_EQ(hear(Bytes(good.begin(), good.end() - 1)).samples, part(0, 2));
  EXPECT_EQ(hear(without(1, 2)).samples, gap);
  EXPECT_EQ(hear(without(0, 1)).samples, part(1, 3));  // cut from a longer file
  for (uint32_t far : {1 << 20, 1 << 30}) {            // says that it belongs there
    EXPECT_EQ(hear(File().put(1, 16, far).bytes).samples, gap);
    EXPECT_EQ(hear(File().put(0, 16, far).bytes).samples, part(1, 3));
  }
  EXPECT_EQ(hear(File().put(1, 0, 0).bytes).samples, gap);
  // The last block can belong nowhere but at the end that the file tells.
  EXPECT_EQ(hear(File().put(2, 16, 1 << 20).bytes).samples, all);

  // With three channels a group has two blocks. Damage to one costs no other group, and adds none.
  const std::vector<float> three = sound(3);
  EXPECT_EQ(hear(File(3).put(11, 16, 1 << 20).bytes).samples.size(), three.size());
  const int64_t rest = 2 * kGroup * 3;
  for (uint32_t wrong : {1, 1 << 20}) {
    const std::vector<float> heard = hear(File(3).put(0, 16, wrong).bytes).samples;
    ASSERT_GE(std::ssize(heard), rest);
    EXPECT_TRUE(std::equal(heard.end() - rest, heard.end(), three.end() - rest)) << wrong;
  }
}

TEST_F(WavPack, SaysWhatIsWrong) {
  const std::pair<Bytes, std::string> cases[] = {
      {{}, "no WavPack blocks found in the file: is it a WavPack file?"},
      {Bytes(1000), "no WavPack blocks found in the file: is it a WavPack file?"},
      {File().flag(flagHybrid).bytes, std::string(errHybrid.text)},
      {File().flag(flagFloat).bytes,
       "this WavPack file holds floating-point samples, which this reader does not read yet"},
      {File().flag(flagDSD).bytes, "this WavPack block is DSD, which this reader does not read"},
      {File().flag(flagFalseStereo).bytes, "this WavPack block has bad flags"},
      {File().put(0, 28, 0).bytes, "a WavPack block fails its checksum (the file is damaged)"},
      {File().put(0, 20, 5000).bytes,
       "the WavPack block ends before its samples do (the file is damaged)"},
      {File().put(0, 20, UINT32_MAX).bytes, "the WavPack block says it has too many samples"},
      {File().put(0, 20, 1 << 25).bytes, "the WavPack block says it has too many samples"},
  };
  for (auto& [file, text] : cases) EXPECT_EQ(hear(file).error, text);

  // A flipped bit in the third group costs nothing before it.
  File file;
  file.bytes[file.blocks[2] + 500] ^= 1;
  const Heard heard = hear(file.bytes);
  EXPECT_EQ(heard.samples.size(), 2 * kGroup);
  EXPECT_NE(heard.error.find("(the file is damaged)"), std::string::npos) << heard.error;

  // Three channels lie in two blocks. The first one has a sub-block with their number.
  File three(3);
  const Bytes info = {idChannels, 2, 3};
  const auto at = std::search(three.bytes.begin(), three.bytes.end(), info.begin(), info.end());
  ASSERT_NE(at, three.bytes.end());
  EXPECT_EQ(hear(three.bytes).samples, sound(3));
  at[2] = 2;
  EXPECT_EQ(hear(three.bytes).error, "the WavPack blocks hold more channels than the file says");
}

// A few bytes that stand for 64 million samples.
TEST_F(WavPack, HoldsOnlyPartOfAHugeBlock) {
  base::LowBitWriter bits;
  const uint32_t samples = 1 << 24;
  bits.ones(25);
  bits.put(samples, 24 + 8);  // an even number of bytes
  Bytes body;
  appendMeta(body, idEntropy, Bytes(6));
  appendMeta(body, idBitstream, Bytes(bits.bytes().begin(), bits.bytes().end()));
  uint32_t crc = UINT32_MAX;
  for (uint32_t i = 0; i < samples; i++) crc = checksum(crc, 0);
  Bytes file;
  for (uint32_t c = 0; c < 4; c++) {
    const Header h{.size = uint32_t(body.size() + 24),
                   .version = 0x410,
                   .samples = samples,
                   .flags = flagMono | 1 | (c ? 0u : flagInitial),
                   .crc = crc};
    const Bytes head = h.write();
    file.insert(file.end(), head.begin(), head.end());
    file.insert(file.end(), body.begin(), body.end());
  }
  Memory::peak = Memory::held.load();
  const int64_t before = Memory::held;
  auto stream = Open("wv", file);
  ASSERT_TRUE(stream);
  EXPECT_EQ((*stream)->info().Channels, 4);
  std::vector<float> block(4 * 65536);
  int64_t frames = 0;
  for (Err err; !err;) {
    auto read = ReadSome(**stream, block);
    frames += read.frames;
    err = read.err;
    ASSERT_TRUE(!err || is(err, EndOfFile)) << err.text();
  }
  EXPECT_EQ(frames, samples);
  EXPECT_LT(Memory::peak - before, 100 << 20);
}

}  // namespace
}  // namespace zoruduzo::wavpack
