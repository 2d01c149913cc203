/*
 * Turns short tones into Ogg Vorbis, alters the files and checks which samples the reader still
 * gives. Several tests share one path: `encoded` writes a mono file, `Packed` takes it apart into
 * packets and puts it back after a change, and `heard` reads the result whole. The untouched file,
 * read the same way, is the measure, so the loss of the codec plays no part.
 */
#include "zoruduzo/vorbis/stream.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "zoruduzo/ogg/memory_test.h"
#include "zoruduzo/ogg/ogg_test.h"
#include "zoruduzo/testdata/readers_test.h"
#include "zoruduzo/vorbis/vorbis.h"

namespace zoruduzo::vorbis {
namespace {

using namespace testdata;

constexpr int64_t kBlock = 1024;  // frames that a packet of ours completes

struct Vorbis : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(Vorbis, ReadsWhatOthersWrite) {
  for (auto name : {"stereo.ogg", "surround.ogg"}) CheckFile("ogg", name, 1e-5);
}

Bytes encoded(int64_t frames, int64_t rate = 8000, float pitch = 1) {
  std::vector<float> samples(frames);
  for (int64_t i = 0; i < frames; i++) samples[i] = 0.5f * std::sin(pitch * float(i) * 0.1f);
  SampleStream source(rate, 1, samples);
  return *Encoded("ogg", source);
}

// The frame count is held against the number of samples, which are the same only for one channel.
// A file that does not open gives nothing, but the test has failed by then.
std::vector<float> heard(const Bytes& file) {
  auto stream = Open("ogg", file);
  EXPECT_TRUE(stream) << stream.err().text();
  if (!stream) return {};
  const Samples all = ReadAll(**stream, 1 << 20);
  EXPECT_EQ((*stream)->info().Frames, std::ssize(all.samples));
  return all.samples;
}
std::vector<float> part(const std::vector<float>& all, int64_t from, int64_t to) {
  return {all.begin() + from, all.begin() + to};
}

// The packets of a file, which go back into pages of their own.
struct Packed {
  struct Packet {
    Bytes Data;
    int64_t Granule;
  };
  std::vector<Packet> packets;
  explicit Packed(const Bytes& file) {
    const auto [streams, err] = ogg::Streams(file);
    for (size_t i = 0; i < streams[0].size(); i++) {
      const ogg::Packet packet = streams[0][i];
      // Packets in the middle get the position where their sound ends: 0 for the first after the
      // three headers, 1024 for the next. The last keeps what the encoder wrote, since that cuts
      // the sound within a block.
      const bool told = i < 3 || i + 1 == streams[0].size();
      packets.push_back({BytesOf(packet), told ? packet.Granule : int64_t(i - 3) * kBlock});
    }
  }
  Bytes bytes() const {
    ogg::PageWriter pages(7);
    // The last packet is known by its address, so the loop must hold references: a copy would
    // never match.
    for (auto& p : packets) pages.Add(p.Data, p.Granule, true, &p == &packets.back());
    return pages.Bytes();
  }
};

TEST_F(Vorbis, PositionsDecideWhatIsPlayed) {
  const Bytes file = encoded(9000);
  const std::vector<float> all = heard(file);
  ASSERT_EQ(all.size(), 9000);

  auto changed = [&](auto change) {
    Packed packed(file);
    change(packed.packets);
    return heard(packed.bytes());
  };
  auto shift = [&](int64_t by) {
    return changed([&](auto& packets) {
      for (size_t i = 3; i < packets.size(); i++) packets[i].Granule += by;
    });
  };
  EXPECT_EQ(shift(0), all);
  // Positions ahead of the sound drop nothing at the start, and at the end the shift cancels out.
  EXPECT_EQ(shift(1 << 30), all);
  // Positions that lag by 300 say that 300 frames less have gone by, so these are dropped at the
  // front. All lag alike, so the end stays.
  EXPECT_EQ(shift(-300), part(all, 300, 9000));
  EXPECT_EQ(shift(-kBlock - 5), part(all, kBlock + 5, 9000));
  // Cut from a longer file: what the first packet would complete is gone.
  EXPECT_EQ(changed([](auto& p) { p.erase(p.begin() + 3, p.begin() + 7); }),
            part(all, 4 * kBlock, 9000));
  // Only the last one tells.
  EXPECT_EQ(changed([](auto& p) {
              for (size_t i = 3; i + 1 < p.size(); i++) p[i].Granule = -1;
            }),
            all);
  EXPECT_EQ(changed([](auto& p) { p.back().Granule = 8800; }), part(all, 0, 8800));
  // The reader clamps this to -2^60 before it subtracts, so nothing overflows. The surplus is then
  // larger than the sound, and the length stops at 0.
  EXPECT_EQ(changed([](auto& p) { p.back().Granule = INT64_MIN; }), std::vector<float>());
  for (int64_t frames : {0, 1, 1000, 1024, 1025}) EXPECT_EQ(heard(encoded(frames)).size(), frames);
}

TEST_F(Vorbis, JoinedFilesPlayOneAfterTheOther) {
  const Bytes one = encoded(5000), two = encoded(3000, 8000, 1.5);
  const std::vector<float> both = heard(one) + heard(two);
  const Bytes file = one + two;
  EXPECT_EQ(heard(file), both);
  EXPECT_EQ(heard(one + encoded(3000, 11025)), heard(one));
  EXPECT_EQ(heard(one + Bytes(two.begin(), two.begin() + 1000)), heard(one));

  auto stream = Open("ogg", file);
  // 5000 is the first frame of the second file and 4999 the last of the first, so the seeks go
  // back over the join. 8000 is the end: a seek there works and reads nothing.
  for (int64_t frame : {7999, 5000, 4999, 6500, 100, 0, 8000}) {
    EXPECT_FALSE((*stream)->SeekFrame(frame));
    EXPECT_EQ(ReadAll(**stream, 1 << 20).samples, part(both, frame, 8000)) << frame;
  }
  EXPECT_EQ(
      (*stream)->SeekFrame(8001).text(),
      "seeking to frame 8001 in a Vorbis stream of 8000 frames: choose a frame inside the file");
}

// A packet that is cut in its floor, or later, and one that is no sound.
TEST_F(Vorbis, DamagedPacketsCostTheirOwnSound) {
  const Bytes file = encoded(9000);
  const std::vector<float> all = heard(file);
  for (size_t length : {2, 20}) {
    Packed packed(file);
    // Packet 5 of the audio completes frames 4096 to 5119, and its second half goes into the next
    // block, up to 6143. Only those two blocks may differ.
    Bytes& data = packed.packets[3 + 5].Data;
    ASSERT_GT(data.size(), length);
    data.resize(length);
    const std::vector<float> got = heard(packed.bytes());
    ASSERT_EQ(got.size(), all.size());
    EXPECT_EQ(part(got, 0, 4 * kBlock), part(all, 0, 4 * kBlock));
    EXPECT_NE(got, all);
    EXPECT_EQ(part(got, 6 * kBlock, 9000), part(all, 6 * kBlock, 9000));
  }
}

// Pages have checksums, so damage from outside mostly ends there. This gets behind them.
TEST_F(Vorbis, DamagedPacketsInGoodPages) {
  const std::vector<Packed> files = {Packed(File("stereo.ogg")), Packed(File("surround.ogg")),
                                     Packed(encoded(9000))};
  const char* seconds = getenv("DAMAGE_SECONDS");
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? atoi(seconds) : 0);
  // Without DAMAGE_SECONDS the rounds are 0 to 599 in each run. With it they begin at a random
  // multiple of 2^20 and go on until the time is up, but for at least 600. The round is the seed,
  // so a failure can be repeated from its message.
  uint64_t round = seconds ? uint64_t(std::random_device()()) << 20 : 0;
  for (int n = 0; n < 600 || std::chrono::steady_clock::now() < end; n++, round++) {
    std::mt19937_64 random(round);
    Packed packed = files[random() % files.size()];
    for (uint64_t times = 1 + random() % 3; times > 0; times--) {
      // The setup has most of what can go wrong.
      Packed::Packet& packet = packed.packets[random() % 2 ? 2 : random() % packed.packets.size()];
      packet.Data = Damaged(std::move(packet.Data), random);
      if (random() % 8 == 0) packet.Granule = int64_t(random() >> random() % 64);
    }
    ReadDamaged("ogg", packed.bytes(), random);
    ASSERT_FALSE(HasFailure()) << "round " << round;
  }
}

TEST_F(Vorbis, AnyFileOpensInLittleMemory) {
  auto packets = ogg::PacketsOf(ogg::Streams(encoded(0)).streams[0]);
  packets.resize(3);
  ogg::CheckMemory("ogg", packets, {0});
}

TEST_F(Vorbis, SaysWhatItCannotPlay) {
  const Bytes file = encoded(3000);
  auto without = [&](size_t from) {
    Packed packed(file);
    packed.packets.resize(from);
    return packed.bytes();
  };
  auto holding = [](std::string_view text) {
    ogg::PageWriter pages(1);
    pages.Add(base::bytesof(text), 0, true, true);
    return pages.Bytes();
  };
  auto notVorbis = [](std::string_view start) {
    return fmt::format(
        "the Ogg stream is not Vorbis (it starts with {}): zoruduzo plays Ogg Vorbis, so install "
        "ffmpeg to play other audio in Ogg",
        start);
  };
  const std::pair<Bytes, std::string> cases[] = {
      {{}, std::string(ogg::ErrNotOgg.text)},
      {Bytes(100), std::string(ogg::ErrNotOgg.text)},
      {holding("\x7f"
               "FLAC more"),
       notVorbis(R"("\x7fFLAC mo")")},
      {holding("x"), notVorbis(R"("x")")},
      {holding("\1vorbis"),
       "the Vorbis stream has fewer than three header packets: the file is cut or damaged"},
      {without(3), "the Vorbis stream has no audio: the file is cut or damaged"},
  };
  for (auto& [bytes, text] : cases) EXPECT_EQ(Open("ogg", bytes).err().text(), text);
  // A stream of another kind in front is passed over: its refusal counts only when no Vorbis link
  // is found.
  EXPECT_EQ(heard(holding("x") + file), heard(file));

  // Opus has a format of its own.
  EXPECT_EQ(Open("ogg", holding("OpusHead")).err().text(), notVorbis(R"("OpusHead")"));
  // This comes last, since from here on a file whose first stream is Opus goes to that format,
  // whatever follows it.
  Register({.Name = "opus", .Decode = [](auto) { return Err("opus was asked"); }});
  EXPECT_EQ(Open("ogg", holding("OpusHead") + file).err().text(), "opus was asked");
}

}  // namespace
}  // namespace zoruduzo::vorbis
