// For the tests that let ffmpeg read what ours has written.
#pragma once

#include "base/process.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::testdata {

inline bool HasFFmpeg() { return !base::findprogram("ffmpeg").empty(); }

// The samples that ffmpeg reads from a file with this extension; `arguments` choose its decoder.
inline std::vector<float> FFmpegReads(const std::string& extension, const Bytes& file,
                                      const std::vector<std::string>& arguments = {}) {
  const std::string path = testing::TempDir() + fmt::format("morvane{}", getpid());
  const std::string in = path + extension, out = path + ".f32";
  auto sink = FileSink::Create(in);
  EXPECT_TRUE(sink && !(*sink)->Write(file) && !(*sink)->Close());
  std::vector<std::string> command = {"ffmpeg", "-nostdin", "-v", "error", "-y"};
  command.insert(command.end(), arguments.begin(), arguments.end());
  command.insert(command.end(), {"-i", in, "-f", "f32le", out});
  auto program = base::Process::start(command, ".", 2);
  EXPECT_TRUE(program && *(*program)->wait() == 0);
  std::vector<float> samples;
  if (auto source = FileSource::Open(out)) {
    const Bytes bytes = *ReadRest(**source, 1 << 30, Err("too big"));
    samples.resize(bytes.size() / sizeof(float));
    if (!samples.empty()) std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
  }
  unlink(in.c_str());
  unlink(out.c_str());
  return samples;
}

// ffmpeg reads from a file of ours the samples that were written.
inline void CheckWriting(const std::string& format, const std::vector<float>& samples,
                         int64_t channels, const Options& options) {
  SampleStream source(44100, channels, samples);
  auto file = Encoded(format, source, options);
  ASSERT_TRUE(file) << file.err().text();
  EXPECT_EQ(FFmpegReads("." + format, *file), samples)
      << options.Bits << " bits, quality " << options.Quality;
}

}  // namespace zoruduzo::testdata
