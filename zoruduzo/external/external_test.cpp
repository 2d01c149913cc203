#include "zoruduzo/external/external.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "base/bytes.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::external {
namespace {

using namespace testdata;

// Scripts take the place of the tools: the search path leads to them only.
struct External : testing::Test {
  void SetUp() override {
    folder = testing::TempDir() + fmt::format("tools{}", getpid());
    std::filesystem::create_directory(folder);
    setenv("PATH", folder.c_str(), 1);
    init();
  }
  void TearDown() override { std::filesystem::remove_all(folder); }

  void tool(const std::string& name, const std::string& script) {
    const std::string path = folder + "/" + name;
    std::ofstream(path) << "#!/bin/sh\n" << script << "\n";
    chmod(path.c_str(), 0755);
  }
  // ffprobe that reads all and then says this of it.
  void probe(const std::string& json) {
    tool("ffprobe", "/bin/cat >/dev/null; echo '" + json + "'");
  }
  void sound(const std::string& more = "") {
    probe(R"({"streams":[{"codec_type":"audio","sample_rate":"8000","channels":2)" + more + "}]}");
  }
  static Bytes frames(int count) {
    std::vector<float> samples;
    for (int i = 0; i < count * 2; i++) samples.push_back(float(i));
    Bytes bytes(samples.size() * 4);
    std::memcpy(bytes.data(), samples.data(), bytes.size());
    return bytes;
  }
  static std::string failure(const Bytes& file) {
    auto stream = Open("ape", file);
    if (!stream) return stream.err().text();
    const Err err = ReadAll(**stream, 1 << 24).err;
    return err.text();
  }

  std::string folder;
  const Bytes file = frames(100'000);
};

TEST_F(External, ReadsWhatFFmpegMakesOfAFile) {
  // They write a lot before they read, and complain all the time.
  const std::string busy = "/usr/bin/head -c 300000 /dev/zero >&2\n";
  tool("ffprobe",
       busy +
           "/usr/bin/head -c 300000 /dev/zero | /usr/bin/tr '\\0' ' '\n/bin/cat >/dev/null\n"
           R"(echo '{"streams":[{"codec_type":"audio","sample_rate":"8000","channels":2}]}')");
  tool("ffmpeg", busy + "exec /bin/cat");
  auto stream = Open("ape", file);
  ASSERT_TRUE(stream) << stream.err().text();
  const Samples all = ReadAll(**stream, 1 << 24);
  EXPECT_EQ(all.err.text(), "");
  EXPECT_EQ(all.info.SampleRate, 8000);
  EXPECT_EQ(all.info.Codec, "ffmpeg");
  ASSERT_EQ(all.samples.size(), 200'000u);
  for (int i = 0; i < 200'000; i++) ASSERT_EQ(all.samples[i], float(i));

  float frame[3];
  for (int64_t to : {0, 5, 99'999, 7}) {
    EXPECT_EQ((*stream)->SeekFrame(to).text(), "");
    ASSERT_EQ((*stream)->Read(frame).frames, 1);
    EXPECT_EQ(frame[1], float(2 * to + 1));
  }
  EXPECT_EQ((*stream)->SeekFrame(100'000).text(), "");
  EXPECT_TRUE(is((*stream)->Read(frame).err, EndOfFile));
  EXPECT_EQ((*stream)->SeekFrame(100'001).text(), "seeking past the end of the audio");
  EXPECT_EQ((*stream)->SeekFrame(-1).text(), "seeking before the start of the audio");
  EXPECT_EQ((*stream)->SeekFrame(1).text(), "");
  EXPECT_EQ((*stream)->Read(std::span(frame).first(1)).err.text(),
            "the sample buffer is smaller than a frame");
  std::filesystem::remove(folder + "/ffmpeg");  // so it cannot start again
  const Err gone = (*stream)->SeekFrame(0);
  EXPECT_TRUE(gone.text().starts_with("starting ffmpeg: ")) << gone.text();
  EXPECT_EQ((*stream)->Read(frame).err.text(), gone.text());
  dynamic_cast<Closer&>(**stream).Close();
  EXPECT_TRUE(is((*stream)->Read(frame).err, EndOfFile));
}

TEST_F(External, TellsAFailureFromTheEnd) {
  sound();
  const std::pair<std::string, std::string> cases[] = {
      {"/usr/bin/head -c 800; exit 0", ""},
      {"/usr/bin/head -c 801; kill -9 $$", "ffmpeg: exit status 137"},
      {"/usr/bin/head -c 800; exit 3", "ffmpeg: exit status 3"},
      {"/usr/bin/head -c 800; echo ' no memory' >&2; exit 1", "ffmpeg: no memory"},
      {"echo beware >&2; /usr/bin/head -c 800", ""},
  };
  for (const auto& [script, want] : cases) {
    tool("ffmpeg", script);
    auto stream = Open("ape", file);
    ASSERT_TRUE(stream) << stream.err().text();
    const Samples all = ReadAll(**stream, 1 << 24);
    EXPECT_EQ(all.samples.size(), 200u) << script;
    EXPECT_EQ(all.err.text(), want) << script;
  }

  // The file itself cannot be read to its end.
  struct Broken : MemorySource {
    using MemorySource::MemorySource;
    Count Read(std::span<uint8_t> buf) override {
      auto count = MemorySource::Read(buf);
      return count.err ? Count{count.n, Err("the disk is gone")} : count;
    }
  };
  tool("ffmpeg", "exec /bin/cat");
  auto stream = Lookup("ape")->Decode(std::make_shared<Broken>(file));
  ASSERT_TRUE(stream);
  EXPECT_EQ(ReadAll(**stream, 1 << 24).err.text(), "the disk is gone");
}

TEST_F(External, AsksWhatTheSoundIs) {
  tool("ffmpeg", "exec /bin/cat");
  auto frames = [&]() -> std::string {
    auto stream = Open("ape", {'M', 'A', 'C', ' '});
    return stream ? std::to_string((*stream)->info().Frames) : stream.err().text();
  };
  const std::pair<std::string, std::string> cases[] = {
      {R"({"streams":[{"codec_type":"audio","sample_rate":"44100","channels":1,"duration":"N/A"}],
           "format":{"duration":"12.5"}})",
       "551250"},
      {R"({"streams":[{"codec_type":"video"},
                      {"codec_type":"audio","sample_rate":"8000","channels":1,"duration":"2"}]})",
       "16000"},
      {R"({"streams":[{"codec_type":"audio","sample_rate":"8000","channels":1,"duration":"1e9"}]})",
       "-1"},
      {R"({"streams":[{"codec_type":"audio","sample_rate":"0","channels":1},
                      {"codec_type":"audio","sample_rate":"8000","channels":65}, 7]})",
       "Monkey's Audio has no audio stream"},
      {"{}", "reading Monkey's Audio through ffmpeg: ffprobe found no audio: "},
      {"[]", "reading Monkey's Audio through ffmpeg: ffprobe found no audio: "},
  };
  for (const auto& [json, want] : cases) {
    probe(json);
    EXPECT_EQ(frames(), want) << json;
  }
  tool("sox", "exec /bin/cat");  // which does not read such files, so ffmpeg has the last word
  tool("ffprobe", "echo ' bad file ' >&2; exit 1");
  EXPECT_EQ(frames(), "reading Monkey's Audio through ffmpeg: exit status 1: bad file");
  tool("ffprobe", "echo; echo; kill -9 $$");
  EXPECT_EQ(frames(), "reading Monkey's Audio through ffmpeg: exit status 137: ");
}

TEST_F(External, ReadsWhatSoxWrites) {
  using base::ByteWriter;
  auto fmt = [](uint32_t size, uint16_t channels, uint32_t rate, uint16_t bits) {
    ByteWriter w;
    w.text("fmt ").le<uint32_t>(size).le<uint16_t>(3).le<uint16_t>(channels).le<uint32_t>(rate);
    w.le<uint32_t>(0).le<uint16_t>(0).le<uint16_t>(bits);
    w.bytes.resize(8 + size + size % 2);
    return w.bytes;
  };
  const Bytes list = ByteWriter().text("LIST").le<uint32_t>(3).text({"abc\0", 4}).bytes;
  const Bytes data = ByteWriter().text("data").le<uint32_t>(~0u).add(frames(3)).bytes;
  auto wave = [](std::initializer_list<Bytes> chunks) {
    ByteWriter w;
    w.text("RIFF").le<uint32_t>(~0u).text("WAVE");
    for (const Bytes& chunk : chunks) w.add(chunk);
    return w.bytes;
  };
  const std::string wrote = "reading what sox wrote: ";
  const std::pair<Bytes, std::string> cases[] = {
      {wave({fmt(18, 2, 8000, 32), list, data}), ""},
      {wave({fmt(16, 0, 8000, 32), data}), wrote + "a bad format"},
      {wave({data}), wrote + "a bad format"},
      {wave({fmt(15, 2, 8000, 32), data}), wrote + "a bad fmt chunk"},
      {wave({fmt(16, 2, 8000, 16), data}), wrote + "sox did not write 32-bit samples"},
      {wave({ByteWriter().text("LIST").le<uint32_t>(1 << 25).bytes}), wrote + "a big chunk"},
      {wave({}), wrote + "unexpected EOF"},
      {Bytes(20), wrote + "not a WAVE header"},
  };
  for (const auto& [written, want] : cases) {
    std::ofstream(folder + "/out", std::ios::binary)
        .write(reinterpret_cast<const char*>(written.data()), std::ssize(written));
    tool("sox", "/bin/cat >/dev/null; exec /bin/cat " + folder + "/out");
    EXPECT_EQ(failure({'#', '!', 'A', 'M', 'R'}), want);
  }
  EXPECT_EQ(failure({'M', 'A', 'C', ' '}),
            "zoruduzo has no codec for Monkey's Audio: install ffmpeg (or sox) to play it");
}

TEST_F(External, TakesFreeNamesOnly) {
  EXPECT_EQ(failure({}),
            "zoruduzo has no codec for this audio format: install ffmpeg (or sox) to play it");
  Register({.Name = "ac3", .Description = "ours"});
  init();
  EXPECT_EQ(Lookup("ac3")->Description, "ours");
  EXPECT_EQ(Lookup(".ape")->Needs, "ffmpeg");
}

TEST(Name, KnowsFilesByTheirBeginning) {
  const std::pair<std::string, std::string_view> cases[] = {
      {"", ""},
      {"\xFF", ""},
      {"ID3", "MP3"},
      {"\xFF\xFB", "MP3"},
      {"\xFF\xF1", "AAC (ADTS)"},
      {"OggS" + std::string(30, '.') + "OpusHead", "Ogg Opus"},
      {"OggS" + std::string(250, '.') + "OpusHead", "Ogg"},
      {"OggS\1vorbis", "Ogg Vorbis"},
      {"OggSSpeex   ", "Ogg Speex"},
      {"....ftyp", "MP4 audio (M4A, AAC)"},
      {"FORM....AIFC", "AIFF"},
      {"FORM....ILBM", ""},
      {"RIFF....WAVE", "WAVE"},
      {"#!AMR\n", "AMR"},
      {"MAC ", "Monkey's Audio"},
      {"\x0B\x77", "AC-3"},
      {"\x30\x26\xB2\x75\x8E\x66\xCF\x11", "WMA (ASF)"},
  };
  for (const auto& [head, want] : cases) EXPECT_EQ(Name(head), want) << head;
}

}  // namespace
}  // namespace zoruduzo::external
