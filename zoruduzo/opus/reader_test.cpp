#include "zoruduzo/opus/reader.h"

#include "base/bytes.h"
#include "zoruduzo/ogg/memory_test.h"
#include "zoruduzo/ogg/ogg_test.h"
#include "zoruduzo/opus/opus.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::opus {
namespace {

using namespace testdata;

const char* const kFiles[] = {"celt.opus", "silk.opus", "hybrid.opus"};

TEST(OpusReader, ReadsFiles) {
  init();
  for (const char* name : kFiles) CheckFile("opus", name, 1e-4);
}

// ---- Files with several streams ----

Link only(const std::string& name) {
  auto links = Open(File(name));
  EXPECT_TRUE(links && links->size() == 1);
  return std::move((*links)[0]);
}

std::unique_ptr<Stream> opened(const Bytes& file) {
  auto stream = testdata::Open("opus", file);
  EXPECT_TRUE(stream) << stream.err().text();
  return std::move(*stream);
}

std::vector<float> samples(std::unique_ptr<Stream> stream) {
  Samples all = ReadAll(*stream, 1 << 24);
  EXPECT_FALSE(all.err) << all.err.text();
  EXPECT_EQ(all.info.Frames * all.info.Channels, std::ssize(all.samples));
  return std::move(all.samples);
}

TEST(OpusReader, JoinedFilesPlayOneAfterTheOther) {
  init();
  const Bytes silk = File("silk.opus"), hybrid = File("hybrid.opus"), celt = File("celt.opus");
  const auto first = samples(opened(silk));
  const auto want = first + first + samples(opened(hybrid));
  // The first two have the same number.
  EXPECT_EQ(samples(opened(silk + silk + hybrid)), want);
  // Stereo can't follow mono.
  EXPECT_EQ(samples(opened(silk + celt + silk)), first);

  auto stream = opened(silk + silk + hybrid);
  std::vector<float> block(100);
  for (int64_t frame : {int64_t(first.size()) + 5, int64_t(7), int64_t(2 * first.size())}) {
    ASSERT_FALSE(stream->SeekFrame(frame));
    ASSERT_EQ(stream->Read(block).frames, 100);
    EXPECT_TRUE(std::equal(block.begin(), block.end(), want.begin() + frame));
  }
  EXPECT_EQ(stream->SeekFrame(int64_t(want.size()) + 1).text(),
            "seeking past the end of the audio");
}

// ---- Headers ----

Bytes header(int channels, int preSkip, int gain) {
  base::ByteWriter w;
  w.text("OpusHead").le<uint8_t>(1).le<uint8_t>(uint8_t(channels)).le<uint16_t>(uint16_t(preSkip));
  return w.le<uint32_t>(44100).le<uint16_t>(uint16_t(gain)).le<uint8_t>(0).bytes;
}

Bytes changed(Bytes head, size_t at, int value) {
  head[at] = uint8_t(value);
  return head;
}

TEST(OpusReader, HeadersAreChecked) {
  const Bytes mono = header(1, 312, 0xFF00);
  const auto good = ReadHead(mono);
  ASSERT_TRUE(good);
  EXPECT_EQ(good->PreSkip, 312);
  EXPECT_EQ(good->GainQ8, -256);
  EXPECT_EQ(good->ChannelMap, Bytes{0});
  EXPECT_TRUE(ReadHead(changed(mono, 8, 15)));

  const Bytes six = changed(changed(mono, 9, 6), 18, 1) + Bytes{4, 2, 0, 4, 1, 2, 3, 5};
  ASSERT_TRUE(ReadHead(six)) << ReadHead(six).err().text();
  EXPECT_EQ(ReadHead(six)->Coupled, 2);

  const std::pair<Bytes, std::string> bad[] = {
      {Bytes(mono.begin(), mono.end() - 1), "no OpusHead packet"},
      {changed(mono, 0, 'X'), "no OpusHead packet"},
      {changed(mono, 8, 16), "of version 16"},
      {changed(mono, 9, 0), "says 0 channels"},
      {changed(mono, 9, 3), "family 0 and 3 channels"},
      {changed(mono, 18, 1), "cut short"},
      {changed(six, 19, 0), "bad stream count"},
      {changed(six, 20, 5), "bad stream count"},
      {changed(six, 26, 6), "that is not there"},
      {changed(six, 18, 2), "family 2, which"},
  };
  for (const auto& [head, text] : bad) {
    const auto h = ReadHead(head);
    ASSERT_FALSE(h) << text;
    EXPECT_NE(h.err().text().find(text), std::string::npos) << h.err().text();
  }
}

TEST(OpusReader, TagsAreReadAsFarAsTheyGo) {
  base::ByteWriter w;
  w.text("OpusTags").le<uint32_t>(2).text("us").le<uint32_t>(6);
  for (std::string_view comment : {"title=A", "TITLE=B=C", "Artist", "=x", "genre="})
    w.le<uint32_t>(uint32_t(comment.size())).text(comment);
  w.le<uint32_t>(0xFFFFFFFF).text("cut=");
  int room = 5;
  const auto all = ReadTags(w.bytes, room), some = ReadTags(w.bytes, room);
  ASSERT_TRUE(all && some);
  EXPECT_EQ(all->Vendor, "us");
  EXPECT_EQ(all->Values, (TagMap{{"TITLE", {"A", "B=C"}}, {"GENRE", {""}}}));
  EXPECT_EQ(some->Values, (TagMap{{"TITLE", {"A", "B=C"}}}));
  const Bytes cut = base::ByteWriter().text("OpusTags").le<uint32_t>(2).text("u").bytes;
  EXPECT_FALSE(ReadTags(cut, room));
}

// ---- Where the sound begins and ends ----

// The packets of a file, many times over: a long stream.
Link longer(const std::string& name, int times, int64_t granule = -1) {
  const Link link = only(name);
  ogg::PageWriter pages(1);
  pages.Add(header(link.Head.Channels, link.Head.PreSkip, 0), 0, true, false);
  pages.Add(base::ByteWriter().text("OpusTags").le<uint64_t>(0).bytes, 0, true, false);
  const auto packets = ogg::PacketsOf(link.Packets);
  for (size_t i = packets.size() * size_t(times); i-- > 0;)
    pages.Add(packets[packets.size() - 1 - i % packets.size()], granule, false, i == 0);
  return std::move((*Open(pages.Bytes()))[0]);
}

std::unique_ptr<Stream> stream(Link link) {
  Links links;
  links.push_back(std::move(link));
  auto s = Reader::New(std::move(links));
  EXPECT_TRUE(s);
  return std::move(*s);
}

TEST(OpusReader, HeadersSayWhatIsHeard) {
  auto link = [](int64_t granule) { return longer("hybrid.opus", 3, granule); };
  const int64_t all = 18 * 480;  // packets of 10 ms
  const struct {
    int preSkip;
    int64_t granule, want;
  } cases[] = {{312, -1, all - 312},
               {312, all - 100, all - 412},
               {312, all + 100, all - 312},
               {312, 100, 0},
               {60000, -1, 0},
               {0, all, all}};
  for (const auto& c : cases) {
    Link l = link(c.granule);
    l.Head.PreSkip = c.preSkip;
    const auto s = stream(std::move(l));
    EXPECT_EQ(s->info().Frames, c.want)
        << "a pre-skip of " << c.preSkip << ", the last page at " << c.granule;
    EXPECT_EQ(ReadAll(*s, 1 << 20).samples.size(), size_t(c.want));
  }

  Link loud = link(-1);
  loud.Head.GainQ8 = 5120;
  const auto plain = samples(stream(link(-1))), ten = samples(stream(std::move(loud)));
  for (size_t i = 0; i < plain.size(); i++) ASSERT_FLOAT_EQ(ten[i], 10 * plain[i]);
}

TEST(OpusReader, AnyFileOpensInLittleMemory) {
  init();
  const Bytes tags = base::ByteWriter().text("OpusTags").le<uint64_t>(0).bytes;
  ogg::CheckMemory("opus", {header(1, 0, 0), tags}, {0});
}

TEST(OpusReader, FindsItsWayAfterASeek) {
  for (const char* name : kFiles) {
    const auto s = stream(longer(name, 40));
    const int64_t channels = s->info().Channels, frames = s->info().Frames;
    const auto all = ReadAll(*s, 1 << 24).samples;
    std::vector<float> block(size_t(channels) * 2000);
    for (int64_t frame : {frames / 2, frames / 5, frames - 2000}) {
      ASSERT_FALSE(s->SeekFrame(frame));
      for (int64_t done = 0; done < 2000;) {
        const auto [n, err] = s->Read(std::span(block).subspan(size_t(done * channels)));
        ASSERT_FALSE(err);
        done += n;
      }
      double wrong = 0, power = 0;
      for (size_t i = 0; i < block.size(); i++) {
        const float want = all[size_t(frame * channels) + i];
        wrong += (block[i] - want) * (block[i] - want), power += want * want;
      }
      EXPECT_LT(wrong, power / 1000) << name << " at " << frame;
    }
  }
}

TEST(OpusReader, TracksOfOtherContainersPlay) {
  const Link link = only("celt.opus");
  const Bytes head = header(2, link.Head.PreSkip, 0);
  const auto packets = ogg::PacketsOf(link.Packets);
  const int64_t all = int64_t(packets.size()) * 240 - link.Head.PreSkip;
  auto play = [](const Bytes& head, const std::vector<Bytes>& packets, int64_t discard) {
    return FromPackets(
        head, packets.size(), [&](size_t i) { return packets[i]; }, discard);
  };
  for (int64_t discard : {0, 100, 100000}) {
    auto s = play(head, packets, discard);
    ASSERT_TRUE(s);
    EXPECT_EQ((*s)->info().Frames, discard == 100 ? all - 100 : all);
  }
  EXPECT_EQ(play(head, {}, 0).err().text(), "the Opus track has no packets");
  EXPECT_EQ(play({}, packets, 0).err().text(),
            "the Opus track has no OpusHead in its codec private data: the file is damaged");
  EXPECT_EQ(play(head, {packets[0], {}}, 0).err().text(),
            "packet 1 of the Opus track: the Opus packet is damaged: it has no bytes");
}

}  // namespace
}  // namespace zoruduzo::opus
