// For the tests that let ffmpeg read what ours has written.
#pragma once

#include "base/process.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::testdata {

inline bool HasFFmpeg() { return !base::findprogram("ffmpeg").empty(); }

inline void RunFFmpeg(std::vector<std::string> arguments) {
  const std::string_view quietly[] = {"ffmpeg", "-nostdin", "-v", "error", "-y"};
  arguments.insert(arguments.begin(), std::begin(quietly), std::end(quietly));
  auto program = base::Process::start(arguments, ".", 2);
  EXPECT_TRUE(program && *(*program)->wait() == 0);
}

// The bytes of a file that is no longer needed.
inline Bytes Take(const std::string& path) {
  Bytes bytes = FileAt(path);
  unlink(path.c_str());
  return bytes;
}

// The samples that ffmpeg reads from a file with this extension; `arguments` choose its decoder.
inline std::vector<float> FFmpegReads(const std::string& extension, const Bytes& file,
                                      const std::vector<std::string>& arguments = {}) {
  const std::string path = testing::TempDir() + fmt::format("morvane{}", getpid());
  const std::string in = path + extension, out = path + ".f32";
  auto sink = FileSink::Create(in);
  EXPECT_TRUE(sink && !(*sink)->Write(file) && !(*sink)->Close());
  std::vector<std::string> command = arguments;
  command.insert(command.end(), {"-i", in, "-f", "f32le", out});
  RunFFmpeg(command);
  unlink(in.c_str());
  return Floats(Take(out));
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
