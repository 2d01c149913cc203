// For a few formats there is no decoder here. If the host has ffmpeg or sox, that reads the file
// and writes plain samples, which become a stream. To go back, it starts again.
//
// ffmpeg writes samples and nothing else, so ffprobe tells first what they are. sox writes a WAVE
// file, whose header does. A program that fails has not come to the end of the sound, whether it
// says why or not.

#include "zoruduzo/external/external.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "base/bytes.h"
#include "base/words.h"
#include "zoruduzo/external/tool.h"
#include "zoruduzo/format/source.h"

namespace zoruduzo::external {
namespace {

using namespace format;
using base::errorf;
using Opened = Result<std::unique_ptr<Stream>>;
using Json = nlohmann::json;

constexpr int64_t kMostProbed = 1 << 30;  // bytes that ffprobe gets
constexpr size_t maxProbe = 1 << 20;      // and those of its answer that count
constexpr int64_t kMostChannels = 64;

// The next bytes of what a tool writes.
template <size_t n>
std::optional<std::array<uint8_t, n>> take(Tool& tool) {
  std::array<uint8_t, n> bytes;
  if (tool.read(bytes) < n) return {};
  return bytes;
}

Err skip(Tool& tool, uint64_t n) {
  std::vector<uint8_t> bytes(n);
  return tool.read(bytes) < n ? Err(ErrUnexpectedEOF) : Err();
}

// What sox writes before the samples.
Result<Info> readWavHeader(Tool& tool) {
  const auto riff = take<12>(tool);
  if (!riff) return ErrUnexpectedEOF;
  const std::string_view head = base::textof(*riff);
  if (!head.starts_with("RIFF") || head.substr(8) != "WAVE") return Err("not a WAVE header");

  Info info{.Codec = "sox"};
  for (;;) {
    const auto chunk = take<8>(tool);
    if (!chunk) return ErrUnexpectedEOF;
    const std::string_view id = base::textof(*chunk).substr(0, 4);
    const auto size = base::leat<uint32_t>(*chunk, 4);
    if (id == "data") {
      if (info.SampleRate < 1 || info.Channels < 1 || info.Channels > kMostChannels)
        return Err("a bad format");
      return info;
    }
    if (id != "fmt ") {
      if (size > 1 << 24) return Err("a big chunk");
      if (Err err = skip(tool, size + size % 2)) return err;
      continue;
    }
    if (size < 16 || size > 1 << 16) return Err("a bad fmt chunk");
    const auto format = take<16>(tool);
    if (!format) return ErrUnexpectedEOF;
    if (Err err = skip(tool, size + size % 2 - 16)) return err;
    if (base::leat<uint16_t>(*format, 14) != 32) return Err("sox did not write 32-bit samples");
    info.Channels = base::leat<uint16_t>(*format, 2);
    info.SampleRate = base::leat<uint32_t>(*format, 4);
  }
}

class ToolStream : public Stream, public Closer {
 public:
  // The tool writes samples of this format, or else tells theirs in a WAVE header.
  static Opened open(std::shared_ptr<ByteSource> source, std::vector<std::string> args,
                     std::optional<Info> info) {
    auto stream = std::make_unique<ToolStream>(std::move(source), std::move(args), info);
    if (Err err = stream->start()) return err;
    return std::unique_ptr<Stream>(std::move(stream));
  }
  ToolStream(std::shared_ptr<ByteSource> source, std::vector<std::string> args,
             std::optional<Info> info)
      : source_(std::move(source)),
        args_(std::move(args)),
        header_(!info),
        info_(info.value_or(Info())) {}

  Info info() override { return info_; }

  ReadResult Read(std::span<float> samples) override {
    if (err_) return {0, err_};
    const size_t want = samples.size() / info_.Channels * info_.Channels;
    if (!want) return {0, Err("the sample buffer is smaller than a frame")};
    const size_t got = tool_->read({reinterpret_cast<uint8_t*>(samples.data()), want * 4});
    const auto frames = int64_t(got / 4 / info_.Channels);
    at_ += frames;
    if (frames) return {frames};

    const auto [failure, messages, source] = tool_->end();
    tool_ = nullptr;
    err_ = EndOfFile;
    if (!failure.empty()) err_ = errorf("{}: {}", args_[0], messages.empty() ? failure : messages);
    if (source) err_ = source;
    return {0, err_};
  }

  Err SeekFrame(int64_t frame) override {
    if (frame < 0) return Err("seeking before the start of the audio");
    if (frame < at_ || !tool_)
      if (Err err = start()) return err_ = err;
    std::vector<float> skipped(4096 * info_.Channels);
    while (at_ < frame) {
      const int64_t n = std::min<int64_t>(frame - at_, 4096);
      const Err err = Read(std::span(skipped).first(n * info_.Channels)).err;
      if (is(err, EndOfFile)) return Err("seeking past the end of the audio");
      if (err) return err;
    }
    return {};
  }

  Err Close() override {
    tool_ = nullptr;
    err_ = EndOfFile;
    return {};
  }

 private:
  Err start() {
    tool_ = nullptr;  // before another gets the source
    auto tool = Tool::start(args_, source_);
    if (!tool) return tool.err();
    if (header_) {
      const auto info = readWavHeader(**tool);
      if (!info) return base::wrap("reading what sox wrote", info.err());
      info_ = *info;
    }
    tool_ = std::move(*tool);
    err_ = {};
    at_ = 0;
    return {};
  }

  const std::shared_ptr<ByteSource> source_;
  const std::vector<std::string> args_;
  const bool header_;
  Info info_;
  std::unique_ptr<Tool> tool_;
  int64_t at_ = 0;  // frames since it has started
  Err err_;         // until a seek
};

// ---- ffmpeg ----

std::string text(const Json& object, const char* key) {
  const auto found = object.find(key);
  return found != object.end() && found->is_string() ? found->get<std::string>() : "";
}

// What ffprobe says of a stream, if ffmpeg can make sound of it.
std::optional<Info> soundOf(const Json& stream, const Json& probe) {
  const auto rate = base::number<int64_t>(text(stream, "sample_rate"));
  const auto found = stream.find("channels");
  const int64_t channels =
      found != stream.end() && found->is_number_integer() ? found->get<int64_t>() : 0;
  if (text(stream, "codec_type") != "audio" || !rate || *rate < 1 || *rate > 1 << 20 ||
      channels < 1 || channels > kMostChannels)
    return {};
  Info info{.SampleRate = *rate, .Channels = channels, .Codec = "ffmpeg"};
  std::string duration = text(stream, "duration");
  if (duration.empty() || duration == "N/A")
    duration = text(probe.value("format", Json::object()), "duration");
  const auto seconds = base::number<double>(duration);
  if (seconds && *seconds >= 0 && *seconds < 1e7)
    info.Frames = std::llround(*seconds * double(*rate));
  return info;
}

Opened openFFmpeg(std::shared_ptr<ByteSource> source, std::string_view name) {
  auto probe = Tool::start(
      {"ffprobe", "-v", "error", "-of", "json", "-show_streams", "-show_format", "-i", "pipe:0"},
      source, kMostProbed);
  if (!probe) return probe.err();
  std::vector<uint8_t> answer(maxProbe), rest(1 << 16);
  answer.resize((*probe)->read(answer));
  while ((*probe)->read(rest)) {
  }
  const auto [failure, messages, unread] = (*probe)->end();
  probe->reset();

  const Json json = Json::parse(answer, nullptr, false);
  const Json streams = json.is_object() ? json.value("streams", Json()) : Json();
  const std::string_view label = name.empty() ? "this file" : name;
  if (!streams.is_array() || streams.empty())
    return errorf("reading {} through ffmpeg: {}: {}", label,
                  failure.empty() ? "ffprobe found no audio" : failure, messages);
  for (const Json& stream : streams)
    if (const auto info = stream.is_object() ? soundOf(stream, json) : std::nullopt)
      return ToolStream::open(
          std::move(source),
          {"ffmpeg", "-v", "error", "-nostdin", "-i", "pipe:0", "-map", "0:a:0", "-vn", "-f",
           "f32le", "-acodec", "pcm_f32le", "-ac", std::to_string(info->Channels), "-ar",
           std::to_string(info->SampleRate), "pipe:1"},
          info);
  return errorf("{} has no audio stream", label);
}

// ---- sox ----

// The name that sox has for a kind of file; empty when it does not read them.
std::string_view soxType(std::string_view name) {
  constexpr std::pair<std::string_view, std::string_view> soxTypes[] = {
      {"Ogg Vorbis", "ogg"}, {"Ogg", "ogg"},    {"FLAC", "flac"},  {"MP3", "mp3"}, {"AIFF", "aiff"},
      {"AU", "au"},          {"WavPack", "wv"}, {"AMR", "amr-nb"}, {"WAVE", "wav"}};
  for (const auto& [known, type] : soxTypes)
    if (known == name) return type;
  return "";
}

Opened openSox(std::shared_ptr<ByteSource> source, std::string_view type) {
  return ToolStream::open(
      std::move(source),
      {"sox", "-t", std::string(type), "-", "-t", "wav", "-e", "floating-point", "-b", "32", "-"},
      {});
}

bool there(const char* program) { return !base::findprogram(program).empty(); }

}  // namespace

bool Available() { return there("ffmpeg") && there("ffprobe"); }

Opened Decode(std::shared_ptr<ByteSource> source) {
  std::array<uint8_t, 512> buf;
  const std::string_view head = base::textof(std::span(buf).first(ReadFull(*source, buf).n));
  const std::string_view name = Name(head);

  Opened opened = ErrNoTool(name);
  if (Available()) opened = openFFmpeg(source, name);
  const std::string_view type = soxType(name);
  if (!opened && !type.empty() && there("sox")) opened = openSox(source, type);
  return opened;
}

Err ErrNoTool(std::string_view format) {
  return errorf("zoruduzo has no codec for {}: install ffmpeg (or sox) to play it",
                format.empty() ? "this audio format" : format);
}

std::string_view Name(std::string_view head) {
  auto begins = [&](std::string_view with) { return head.starts_with(with); };
  auto has = [&](size_t at, std::string_view what) {
    return head.size() >= at && head.substr(at).starts_with(what);
  };
  if (begins("OggS")) {
    auto holds = [&](std::string_view what) { return head.substr(0, 256).find(what) != head.npos; };
    return holds("OpusHead") ? "Ogg Opus"
           : holds("vorbis") ? "Ogg Vorbis"
           : holds("Speex")  ? "Ogg Speex"
                             : "Ogg";
  }
  if (has(4, "ftyp")) return "MP4 audio (M4A, AAC)";
  if (begins("ID3")) return "MP3";
  if (head.size() >= 2 && begins("\xFF")) {
    const auto second = uint8_t(head[1]);
    if (second >> 5 == 7 && second & 6) return "MP3";
    if ((second & 0xF6) == 0xF0) return "AAC (ADTS)";
  }
  if (begins("FORM") && (has(8, "AIFF") || has(8, "AIFC"))) return "AIFF";
  if (begins("RIFF") && has(8, "WAVE")) return "WAVE";
  constexpr std::pair<std::string_view, std::string_view> known[] = {
      {".snd", "AU"},
      {"caff", "CAF"},
      {"wvpk", "WavPack"},
      {"MAC ", "Monkey's Audio"},
      {"#!AMR", "AMR"},
      {"\x30\x26\xB2\x75\x8E\x66\xCF\x11", "WMA (ASF)"},
      {"\x1A\x45\xDF\xA3", "Matroska audio"},
      {"\x0B\x77", "AC-3"},
      {"MThd", "MIDI"},
      {"fLaC", "FLAC"},
  };
  for (const auto& [magic, name] : known)
    if (begins(magic)) return name;
  return "";
}

void init() {
  const Format formats[] = {
      {"ogg",
       "Ogg (Vorbis, Opus, Speex)",
       {".ogg", ".oga", ".opus", ".spx"},
       "audio/ogg",
       {"OggS"}},
      {"m4a", "MP4 audio (AAC, ALAC)", {".m4a", ".mp4", ".m4b", ".aac"}, "audio/mp4", {"????ftyp"}},
      {"aac", "AAC (ADTS)", {".aac"}, "audio/aac", {"\xFF\xF1", "\xFF\xF9"}},
      {"mp3",
       "MP3",
       {".mp3", ".mp2"},
       "audio/mpeg",
       {"ID3", "\xFF\xFB", "\xFF\xF3", "\xFF\xF2", "\xFF\xE3"}},
      {"wma",
       "Windows Media Audio",
       {".wma", ".asf"},
       "audio/x-ms-wma",
       {"\x30\x26\xB2\x75\x8E\x66\xCF\x11"}},
      {"aiff",
       "AIFF",
       {".aiff", ".aif", ".aifc"},
       "audio/x-aiff",
       {"FORM????AIFF", "FORM????AIFC"}},
      {"au", "Sun AU", {".au", ".snd"}, "audio/basic", {".snd"}},
      {"caf", "Core Audio Format", {".caf"}, "audio/x-caf", {"caff"}},
      {"amr", "AMR", {".amr"}, "audio/amr", {"#!AMR"}},
      {"ac3", "Dolby Digital (AC-3)", {".ac3"}, "audio/ac3", {"\x0B\x77"}},
      {"wv", "WavPack", {".wv"}, "audio/x-wavpack", {"wvpk"}},
      {"ape", "Monkey's Audio", {".ape"}, "audio/x-ape", {"MAC "}},
      {"mka", "Matroska audio", {".mka", ".webm"}, "audio/x-matroska", {"\x1A\x45\xDF\xA3"}},
  };
  for (Format format : formats) {
    const auto found = Lookup(format.Name);
    if (found && found->Needs.empty()) continue;
    format.Decode = Decode;
    format.Needs = "ffmpeg";
    Register(std::move(format));
  }
}

}  // namespace zoruduzo::external
