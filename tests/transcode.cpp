// Reads a sound file in any format that the libraries know, and writes it in any other, or
// as raw samples: for developers, tests and benchmarks.

#include <getopt.h>

#include <algorithm>
#include <cstdio>

#include "base/words.h"
#include "zerovura/zerovura.h"
#include "zoruduzo/format/source.h"
#include "zoruduzo/zoruduzo.h"

using namespace zoruduzo::format;

static constexpr char kUsage[] =
    R"(usage: transcode [options] INPUT [OUTPUT]

OUTPUT is written in the format of its extension; - is the standard output. Without it,
everything is read and nothing written.

  -i NAME       the format of INPUT, in place of that of its extension
  -f NAME       the format of OUTPUT; raw: interleaved 32-bit floats
  -s FRAME      begin at this frame
  -n FRAMES     end after so many
  -b BITS       bits a sample; f32 and f64 for floats
  -q QUALITY    the encoder's quality
  -r BITRATE    bits a second
  -v            speech
  -t KEY=VALUE  a tag; any number of them
)";

struct Arguments {
  std::string input, output;
  std::optional<Format> from, to;  // no `to`: raw samples
  int64_t start = 0, frames = INT64_MAX;
  Options options;
};

static bool number(std::string_view text, int64_t& to, int64_t least = 0) {
  const auto n = base::number<int64_t>(text);
  if (n) to = *n;
  return n && to >= least;
}

static std::string extension(const std::string& path) {
  const size_t dot = path.rfind('.'), slash = path.rfind('/');
  return dot == path.npos || (slash != path.npos && dot < slash) ? "" : path.substr(dot);
}

static std::optional<Arguments> parse(int argc, char** argv) {
  Arguments a;
  std::string from, to;
  for (int c; (c = getopt(argc, argv, "+i:f:s:n:b:q:r:vt:")) != -1;) {
    std::string_view value = optarg ? optarg : "";
    bool good = true;
    switch (c) {
      case 'i':
        from = value;
        break;
      case 'f':
        to = value;
        break;
      case 's':
        good = number(value, a.start);
        break;
      case 'n':
        good = number(value, a.frames);
        break;
      case 'b':
        if ((a.options.Float = value.starts_with('f'))) value.remove_prefix(1);
        good = number(value, a.options.Bits);
        break;
      case 'q':
        good = number(value, a.options.Quality, -1);  // 0 leaves it to the encoder
        break;
      case 'r':
        good = number(value, a.options.Bitrate);
        break;
      case 'v':
        a.options.Speech = true;
        break;
      case 't': {
        const size_t equals = value.find('=');
        good = equals != value.npos;
        if (good)
          a.options.Tags[std::string(value.substr(0, equals))].emplace_back(
              value.substr(equals + 1));
        break;
      }
      default:
        good = false;
    }
    if (!good) return {};
  }
  if (argc - optind < 1 || argc - optind > 2) return {};
  a.input = argv[optind];
  if (argc - optind == 2) a.output = argv[optind + 1];

  a.from = Lookup(from.empty() ? extension(a.input) : from);
  if (!a.from || !a.from->CanRead()) return {};
  if (a.output.empty() || to == "raw") return a;
  a.to = Lookup(to.empty() ? extension(a.output) : to);
  if (!a.to || !a.to->CanWrite()) return {};
  return a;
}

// The part of a stream that is asked for. It tells of each format and counts the frames.
class Told : public Stream, public Parted {
 public:
  Told(Stream& stream, const Arguments& a, FILE* log)
      : stream_(stream), start_(a.start), most_(a.frames), log_(log) {
    tell();
  }

  Info info() override { return cut(stream_.info(), read_, start_); }

  ReadResult Read(std::span<float> samples) override {
    if (read_ == most_) return {0, EndOfFile};
    const int64_t channels = std::max<int64_t>(stream_.info().Channels, 1);
    if (most_ - read_ < std::ssize(samples) / channels)
      samples = samples.first((most_ - read_) * channels);
    ReadResult read = stream_.Read(samples);
    read_ += read.frames;
    if (is(read.err, ErrChanged)) tell();
    return read;
  }

  Err SeekFrame(int64_t) override { return ErrNotSeekable; }

  std::vector<Info> Parts() override {
    auto* parted = dynamic_cast<Parted*>(&stream_);
    if (!parted) return {};
    std::vector<Info> parts;
    int64_t before = 0, skip = start_;
    for (const Info& part : parted->Parts()) {
      if (before >= most_) break;
      const bool gone = part.Frames >= 0 && part.Frames <= skip;
      if (!gone) parts.push_back(cut(part, before, skip));
      if (!gone && part.Frames >= 0) before += part.Frames - skip;
      skip = gone ? skip - part.Frames : 0;
    }
    return parts;
  }

  int64_t read() const { return read_; }

 private:
  // What is asked for of a part that begins after `before` frames and lacks its first `skip`.
  Info cut(Info info, int64_t before, int64_t skip) const {
    if (info.Frames >= 0) info.Frames = std::clamp<int64_t>(info.Frames - skip, 0, most_ - before);
    return info;
  }

  void tell() {
    const Info info = stream_.info();
    fmt::print(log_, "codec={} rate={} channels={} bits={} mask={:#x} frames={}\n", info.Codec,
               info.SampleRate, info.Channels, info.Bits, info.ChannelMask, info.Frames);
    fflush(log_);
  }

  Stream& stream_;
  int64_t start_, most_, read_ = 0;
  FILE* log_;
};

// The standard output, which cannot seek.
struct Output : ByteSink {
  Err Write(std::span<const uint8_t> bytes) override {
    const bool good = fwrite(bytes.data(), 1, bytes.size(), stdout) == bytes.size();
    return good ? Err() : Err("the standard output takes no more");
  }
};

// All frames, to `sink` if there is one.
static Err readall(Stream& stream, ByteSink* sink) {
  std::vector<float> buf;
  for (;;) {
    buf.resize(16384 * std::max<int64_t>(stream.info().Channels, 1));
    auto [frames, err] = ReadSome(stream, buf);
    const std::span samples(reinterpret_cast<uint8_t*>(buf.data()),
                            frames * stream.info().Channels * sizeof(float));
    if (sink && frames)
      if (Err failed = sink->Write(samples)) return failed;
    if (err && !is(err, ErrChanged)) return is(err, EndOfFile) ? Err() : err;
  }
}

static Err transcode(const Arguments& a) {
  auto source = FileSource::Open(a.input);
  if (!source) return source.err();
  auto stream = a.from->Decode(*source);
  if (!stream) return stream.err();
  FILE* log = a.output == "-" ? stderr : stdout;
  Told told(**stream, a, log);
  if (a.start)
    if (Err err = (*stream)->SeekFrame(a.start)) return err;

  Err err;
  Output standard;
  std::unique_ptr<FileSink> file;
  if (!a.output.empty() && a.output != "-") {
    auto created = FileSink::Create(a.output);
    if (!created) return created.err();
    file = std::move(*created);
  }
  ByteSink* sink = file               ? static_cast<ByteSink*>(file.get())
                   : a.output.empty() ? nullptr
                                      : &standard;
  err = a.to ? a.to->Encode(*sink, told, a.options) : readall(told, sink);

  const Err closed = file             ? file->Close()
                     : fflush(stdout) ? Err("the standard output takes no more")
                                      : Err();
  fmt::print(log, "read={}\n", told.read());
  return err ? err : closed;
}

int main(int argc, char** argv) {
  zoruduzo::init();
  zerovura::init();
  const auto arguments = parse(argc, argv);
  if (!arguments) {
    fputs(kUsage, stderr);
    return 2;
  }
  if (Err err = transcode(*arguments)) {
    fmt::print(stderr, "transcode: {}\n", err.text());
    return 1;
  }
  return 0;
}
