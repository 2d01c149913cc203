#include "zoruduzo/matroska/matroska.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "zoruduzo/flac/flac.h"
#include "zoruduzo/matroska/file.h"
#include "zoruduzo/mp3/mp3.h"
#include "zoruduzo/opus/opus.h"
#include "zoruduzo/testdata/readers_test.h"
#include "zoruduzo/vorbis/vorbis.h"

namespace zoruduzo::matroska {
namespace {

using namespace testdata;
using testdata::Bytes;
using testdata::File;
using testdata::Open;

struct Matroska : testing::Test {
  void SetUp() override {
    flac::init();
    mp3::init();
    vorbis::init();
    init();
  }
};

TEST_F(Matroska, ReadsWhatOthersWrite) {
  for (auto name : {"u8.mka", "s24be.mka", "f64.mka", "live.mka", "flac.mka"})
    CheckFile("mka", name, 0, 100);
  for (auto name : {"vorbis.webm", "opus.webm"}) CheckFile("mka", name, 2e-4, 100);
}

// ---- Files made here: each element is an ID, its size in 8 bytes and its content ----

constexpr uint64_t kUnknown = (uint64_t{1} << 56) - 1;

std::string el(uint32_t id, const std::string& content, std::optional<uint64_t> size = {}) {
  std::string out;
  for (int shift = 24; shift >= 0; shift -= 8)
    if (id >> shift) out += char(id >> shift);
  out += '\x01';
  for (int shift = 48; shift >= 0; shift -= 8) out += char(size.value_or(content.size()) >> shift);
  return out + content;
}
std::string number(uint32_t id, uint8_t value) { return el(id, std::string(1, char(value))); }
std::string rate(double hertz) {
  const auto bytes = base::ByteWriter().be<uint64_t>(std::bit_cast<uint64_t>(hertz)).bytes;
  return el(0xB5, std::string(bytes.begin(), bytes.end()));
}

const std::string kHead = el(0x1A45DFA3, "");
std::string segment(const std::string& content) { return kHead + el(0x18538067, content); }
std::string tracks(const std::string& entries) { return el(0x1654AE6B, entries); }
std::string cluster(const std::string& blocks) { return el(0x1F43B675, blocks); }
// Of track 1, without lacing unless the flags say so.
std::string block(const std::string& data, int flags = 0x80) {
  return el(0xA3, std::string("\x81\0\0", 3) + char(flags) + data);
}
std::string track(const std::string& codec, const std::string& more = "", uint8_t no = 1) {
  return el(0xAE, number(0xD7, no) + number(0x83, 2) + el(0x86, codec) + more);
}
// One channel of 8 bits, so that each byte is a sample.
std::string pcm(const std::string& more = "", uint8_t no = 1) {
  return track("A_PCM/INT/LIT", el(0xE1, rate(8000.4) + number(0x6264, 8)) + more, no);
}

// The bytes of a track of pcm(), or the error.
std::string read(const std::string& file) {
  auto stream = Open("mka", Bytes(file.begin(), file.end()));
  if (!stream) return stream.err().text();
  std::string bytes;
  for (float sample : ReadAll(**stream, 1 << 24).samples) bytes += char(sample * 128 + 128);
  return bytes;
}

const std::string kDamaged = ": the file is damaged";

TEST_F(Matroska, FindsThePacketsOfATrack) {
  const std::string one = cluster(block("abc")), two = cluster(block("def"));
  const std::string video = el(0xAE, number(0xD7, 9) + number(0x83, 1));
  const std::string live = el(0x1F43B675, block("abc"), kUnknown);
  const std::string whole = segment(tracks(pcm()) + cluster(block("abc") + block("defgh")));
  const struct {
    const char* what;
    std::string file, want;
  } cases[] = {
      {"behind a video track", segment(tracks(video + pcm()) + one + two), "abcdef"},
      {"with the tracks at the end", segment(one + two + tracks(pcm())), "abcdef"},
      {"of the track that is not turned off",
       segment(tracks(pcm(number(0xB9, 0)) + pcm("", 2)) + one +
               cluster(el(0xA3, std::string("\x82\0\0\0zz", 6)))),
       "zz"},
      {"behind garbage",
       segment(tracks(pcm()) + one + std::string(9, '\0') + "garbage\x1F\x43" + two), "abcdef"},
      {"only garbage", segment(std::string(9, '\0') + "garbage"),
       "the Matroska file has an element ID of more than 4 bytes at its start byte 0x0: it is "
       "damaged"},
      {"of unknown lengths",
       kHead + el(0x18538067, tracks(pcm()) + live + live + el(0x1C53BB6B, "") + one, kUnknown),
       "abcabcabc"},
      {"in a block group",
       segment(tracks(pcm()) + cluster(el(0xA0, el(0xA1, std::string("\x81\0\0\0xy", 6))))), "xy"},
      {"cut", whole.substr(0, whole.size() - 3), "abcde"},
      {"no header", el(0xEC, "") + segment(""),
       "this is not a Matroska or WebM file: it does not start with an EBML header"},
      {"nothing", "", "this is not a Matroska or WebM file: it does not start with an EBML header"},
      {"no segment", kHead + el(0xEC, ""),
       "the Matroska file has no Segment: it is cut or damaged"},
      {"a cut segment", kHead + "\x18",
       "the Matroska file ends in the middle of an element (it is cut or damaged)"},
      {"a long size", kHead + std::string("\x18\x53\x80\x67\0", 5),
       "the Matroska file has a size of more than 8 bytes: it is damaged"},
      {"only video", segment(tracks(video) + one),
       "the Matroska file has no audio track (it may be video only): zoruduzo plays the audio "
       "track of a file"},
      {"no blocks", segment(tracks(pcm())),
       "the audio track of the Matroska file has no packets: the file is cut or damaged"},
  };
  for (const auto& c : cases) EXPECT_EQ(read(c.file), c.want) << c.what;
}

TEST_F(Matroska, TakesLacedBlocksApart) {
  // Each packet begins with a dot that the file leaves out.
  const std::string stripped =
      el(0x6D80, el(0x6240, el(0x5034, number(0x4254, 3) + el(0x4255, "."))));
  const std::string big = "\x01\x7F\xFF\xFF\xFF\xFF\xFF\xFF";  // 2^55 - 1, and a great difference
  std::string sum = "\xFF" + big;
  for (int i = 0; i < 254; i++) sum += "\x01\xFF\xFF\xFF\xFF\xFF\xFF\xFE";
  const struct {
    const char* what;
    int lacing;
    std::string data, want;
  } cases[] = {
      {"Xiph", 2, std::string("\x02\x01\x03") + "abbbcc", ".a.bbb.cc"},
      {"Xiph, with a long frame", 2, std::string("\x01\xFF\x01") + std::string(256, 'a') + "b",
       "." + std::string(256, 'a') + ".b"},
      {"Xiph, with one frame", 2, std::string("\0abc", 4), ".abc"},
      {"fixed", 4,
       "\x02"
       "abcdef",
       ".ab.cd.ef"},
      {"EBML", 6, std::string("\x02\x81\xC1") + "abbbcc", ".a.bbb.cc"},
      {"EBML, with a long difference", 6, std::string("\x03\x83\xBD\x5F\xFF") + "aaabc",
       ".aaa.b.c."},
      {"no count", 2, "", "a Matroska block has lacing and no frame count" + kDamaged},
      {"Xiph, cut", 2, "\x02\x01",
       "a Matroska block has Xiph lacing that runs past its end" + kDamaged},
      {"Xiph, cut in a size", 2, "\x01\xFF",
       "a Matroska block has Xiph lacing that runs past its end" + kDamaged},
      {"fixed, and a rest", 4,
       "\x02"
       "0123456789",
       "a Matroska block has fixed lacing and its data does not divide into frames" + kDamaged},
      {"EBML, cut", 6, "\x02\x81",
       "a Matroska block has EBML lacing that runs past its end" + kDamaged},
      {"EBML, of a negative size", 6, "\x02\x81\x81",
       "a Matroska block has a laced frame of negative size" + kDamaged},
      {"EBML, of a large size", 6,
       "\x01\x84"
       "abc",
       "a Matroska block has laced frames longer than the block" + kDamaged},
      {"Xiph, of a large size", 2,
       "\x01\x04"
       "abc",
       "a Matroska block has laced frames longer than the block" + kDamaged},
      {"EBML, of sizes that overflow", 6, sum,
       "a Matroska block has laced frames longer than the block" + kDamaged},
  };
  for (const auto& c : cases)
    EXPECT_EQ(read(segment(tracks(pcm(stripped)) + cluster(block(c.data, c.lacing)))), c.want)
        << c.what;
}

// A few bytes for each of many packets that begin with the same 50 KB.
TEST_F(Matroska, KeepsSmallFilesSmall) {
  const std::string stripped =
      el(0x6D80, el(0x6240, el(0x5034, number(0x4254, 3) + el(0x4255, std::string(50'000, 'x')))));
  std::string blocks;
  for (int i = 0; i < 10'000; i++) blocks += block("a");
  EXPECT_EQ(read(segment(tracks(pcm(stripped)) + cluster(blocks))),
            "the audio track of the Matroska file has no packets: the file is cut or damaged");
  EXPECT_EQ(read(segment(tracks(pcm(stripped)) + cluster(block("a")))).size(), 50'001u);
}

TEST_F(Matroska, SaysWhatItCannotPlay) {
  auto audio = [](const std::string& settings) { return el(0xE1, settings); };
  auto encoding = [](const std::string& content) { return el(0x6D80, el(0x6240, content)); };
  const std::string install =
      ", which zoruduzo does not decode: install ffmpeg to play it, or "
      "convert the audio";
  const struct {
    const char* what;
    std::string track, want;
  } cases[] = {
      {"AC-3", track("A_AC3"), "the audio track of the Matroska file is AC-3 (A_AC3)" + install},
      {"a name with zeros", track(std::string("A_X\0\0", 5)),
       "the audio track of the Matroska file is A_X (A_X)" + install},
      {"AAC", track("A_AAC", el(0x63A2, "\x11\x90")),
       "the audio track of the Matroska file is A_AAC (A_AAC)" + install},
      {"compressed", pcm(encoding(el(0x5034, ""))),
       "the audio track of the Matroska file is compressed with method 0 (zlib, bzlib or lzo), "
       "which zoruduzo cannot read: only header stripping is supported"},
      {"encrypted", pcm(encoding(number(0x5033, 1) + el(0x5034, number(0x4254, 3)))),
       "the audio track of the Matroska file is encrypted, which zoruduzo cannot read"},
      {"FLAC", track("A_FLAC", el(0x63A2, "fLa")),
       "the FLAC track of the Matroska file has no stream header in its codec private data" +
           kDamaged},
      {"Vorbis", track("A_VORBIS", el(0x63A2, "\x02\xFF\xFF")),
       "the Vorbis track of the Matroska file has damaged private data (its three headers)" +
           kDamaged},
      {"AAC without settings", track("A_AAC", el(0x63A2, "\x11")),
       "the AAC track of the Matroska file has no AudioSpecificConfig" + kDamaged},
      {"AAC of an unknown kind", track("A_AAC", el(0x63A2, "\x2B\x11")),
       "the AAC track of the Matroska file has object type -1 and rate index 6, which zoruduzo "
       "does not decode"},
      {"12 bits", track("A_PCM/INT/BIG", audio(number(0x6264, 12))),
       "the PCM track of the Matroska file has 12 bits, which zoruduzo cannot read: it reads 8, "
       "16, 24 and 32 bits of integers, and 32 and 64 of floats"},
      {"no channels", track("A_PCM/INT/LIT", audio(number(0x6264, 16) + number(0x9F, 0))),
       "the PCM track of the Matroska file has 0 channels" + kDamaged},
      {"no rate", track("A_PCM/INT/LIT", audio(number(0x6264, 16) + rate(0))),
       "the PCM track of the Matroska file has no sample rate" + kDamaged},
      {"an endless rate", track("A_PCM/INT/LIT", audio(number(0x6264, 16) + rate(INFINITY))),
       "the PCM track of the Matroska file has no sample rate" + kDamaged},
  };
  for (const auto& c : cases)
    EXPECT_EQ(read(segment(tracks(c.track) + cluster(block("abcd")))), c.want) << c.what;

  const std::string file = segment(tracks(pcm()) + cluster(block("abc")));
  auto stream = Open("mka", Bytes(file.begin(), file.end()));
  ASSERT_TRUE(stream);
  EXPECT_EQ((*stream)->info().SampleRate, 8000);
  EXPECT_EQ((*stream)->info().Codec, "pcm");
  EXPECT_EQ((*stream)->SeekFrame(4).text(),
            "seeking to frame 4 in a track of 3 frames: choose a frame inside the file");
}

// The codec gets each packet behind a header.
TEST_F(Matroska, MakesAFileForAAC) {
  static std::string got;
  Register({.Name = "aac", .Decode = [](std::shared_ptr<ByteSource> source) {
              const auto bytes = *ReadRest(*source, 1 << 20, Err("too big"));
              got.assign(bytes.begin(), bytes.end());
              return Result<std::unique_ptr<Stream>>(Err("heard"));
            }});
  auto play = [](const std::string& config, const std::string& blocks) {
    return read(segment(tracks(track("A_AAC/MPEG4/LC", el(0x63A2, config))) + cluster(blocks)));
  };
  // High frequencies are added to a core of type 2, at 24000 Hz, with 2 channels.
  EXPECT_EQ(play("\x2B\x11\x88", block("abc") + block("d")), "heard");
  EXPECT_EQ(got, std::string("\xFF\xF1\x58\x80\x01\x5F\xFC"
                             "abc\xFF\xF1\x58\x80\x01\x1F\xFC"
                             "d"));
  EXPECT_EQ(play("\x11\x90", block(std::string(8184, 'a'))), "heard");
  EXPECT_EQ(play("\x11\x90", block(std::string(8185, 'a'))),
            "an AAC frame of the Matroska file is longer than ADTS can hold: the file is damaged");
}

TEST_F(Matroska, PlaysMPEGAudio) {
  const Bytes mp3 = File("mono.mp3");
  const std::string frames(mp3.begin(), mp3.end());
  const std::string file =
      segment(tracks(track("A_MPEG/L3")) +
              cluster(block(frames.substr(0, 500)) + block(frames.substr(500))));
  auto want = Open("mp3", mp3), got = Open("mka", Bytes(file.begin(), file.end()));
  ASSERT_TRUE(want && got);
  EXPECT_EQ(ReadAll(**got, 1 << 20).samples, ReadAll(**want, 1 << 20).samples);
}

TEST_F(Matroska, PlaysVorbisToTheLastPacketWithSound) {
  const Bytes recorded = File("vorbis.webm");
  const auto file = matroska::Open(recorded);
  ASSERT_TRUE(file);
  auto text = [](std::span<const uint8_t> bytes) {
    return std::string(bytes.begin(), bytes.end());
  };
  std::string blocks;
  for (const auto packet : file->Packets) blocks += block(text(packet));
  const std::string again =
      segment(tracks(track("A_VORBIS", el(0x63A2, text(file->track.Private)))) +
              cluster(blocks + block("\x01no sound") + block("")));
  auto want = Open("mka", recorded), got = Open("mka", Bytes(again.begin(), again.end()));
  ASSERT_TRUE(want && got);
  EXPECT_EQ(ReadAll(**got, 1 << 20).samples, ReadAll(**want, 1 << 20).samples);
}

// Also when all packets are as small as can be.
TEST_F(Matroska, OpensTinyPacketsInLittleMemory) {
  opus::init();
  const std::string head =
      std::string("OpusHead\1\1\0\0", 12) + std::string("\x80\xBB\0\0\0\0\0", 7);
  std::string blocks;
  while (blocks.size() < 8 << 20) blocks += block("\x63" + std::string(100, '\0'), 0x84);
  const std::string file = segment(tracks(track("A_OPUS", el(0x63A2, head))) + cluster(blocks));
  const auto source = std::make_shared<MemorySource>(Bytes(file.begin(), file.end()));
  const int64_t before = Memory::peak = Memory::held.load();
  const auto stream = Lookup("mka")->Decode(source);
  EXPECT_TRUE(stream) << stream.err().text();
  EXPECT_LT(Memory::peak - before, Memory::kMost);
}

}  // namespace
}  // namespace zoruduzo::matroska
