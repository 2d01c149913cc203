// What the audio library agrees on: decoders make Streams, encoders and players take
// them, and the registry knows the file formats.
//
// Sound travels as interleaved frames of 32-bit floats with 1.0 as full scale.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zoruduzo::format {

using base::Err;
using base::Result;

// The ordinary end of a stream or of a source of bytes.
inline constexpr base::ErrorValue EndOfFile{"EOF"};
inline constexpr base::ErrorValue ErrUnexpectedEOF{"unexpected EOF"};  // in the middle of something
inline constexpr base::ErrorValue ErrNotSeekable{"this audio stream can't seek"};
inline constexpr base::ErrorValue ErrChanged{
    "the audio stream changes its sample rate, channels or bit depth here"};
inline constexpr base::ErrorValue ErrStuck{"the audio stream gave no frames and no end"};

// ---- Streams ----

struct Info {
  int64_t SampleRate = 0;  // frames a second
  int64_t Channels = 0;
  int64_t Frames = -1;  // in all; -1: nobody knows
  int64_t Bits = 0;     // depth of the source's samples, where it has one
  std::string Codec;
  uint32_t ChannelMask = 0;  // speakers, as in WAVE files; 0: the usual ones for the count
};

// The speakers that so many channels usually have; 0 for more than 8.
uint32_t UsualMask(int64_t channels);

struct ReadResult {
  int64_t frames = 0;  // valid with an error too
  Err err;
};

// Used by one task at a time.
struct Stream {
  virtual ~Stream() = default;
  virtual Info info() = 0;
  // Fills the front of `samples` with whole frames. At the end it gives EndOfFile, with
  // the last frames or after them. Where the format changes it gives no frames and
  // ErrChanged, once; info() then tells the new format, and reading goes on.
  virtual ReadResult Read(std::span<float> samples) = 0;
  // The next Read begins at this frame, or the stream gives ErrNotSeekable.
  virtual Err SeekFrame(int64_t frame) = 0;
};

// Reads until there are frames or an error: a decoder may need several steps to its next
// frame. One that gives nothing for long has failed with ErrStuck.
ReadResult ReadSome(Stream& stream, std::span<float> samples);
// Until `samples` are full. There are fewer frames only with an error.
ReadResult ReadBlock(Stream& stream, std::span<float> samples);

// For SeekFrame in a stream of so many frames: an error when this is none of them, nor its end.
// `name` says what the stream is: "a WMA file".
Err CheckSeek(int64_t frame, int64_t frames, std::string_view name);

// What some streams can do besides; ask with dynamic_cast.
struct Parted {  // knows beforehand where its format changes
  virtual ~Parted() = default;
  virtual std::vector<Info> Parts() = 0;
};
struct Closer {  // holds something that it can give back early
  virtual ~Closer() = default;
  virtual Err Close() = 0;
};

// All samples of a stream of at most `max` frames. After an error of the stream,
// ErrChanged too, `samples` is what came before it.
struct Samples {
  std::vector<float> samples;
  Info info;
  Err err;
};
Samples ReadAll(Stream& stream, int64_t max);

// ---- Bytes: source.h has those of files and of memory ----

enum class Whence { start, current, end };

struct Seekable {
  struct Position {
    int64_t position = 0;  // from the start
    Err err;
  };
  virtual ~Seekable() = default;
  virtual Position Seek(int64_t offset, Whence whence) = 0;
};
// Cheap to call, for a few bytes too.
struct ByteSource : Seekable {
  struct Count {
    int64_t n = 0;  // valid with an error too
    Err err;        // EndOfFile at the end, with the last bytes or after them
  };
  virtual Count Read(std::span<uint8_t> buf) = 0;
};
// One that is Seekable as well derives from both.
struct ByteSink {
  virtual ~ByteSink() = default;
  virtual Err Write(std::span<const uint8_t> bytes) = 0;
};

// ---- File formats ----

// What an encoder is asked for; 0 leaves the choice to it.
struct Options {
  int64_t Bits = 0;
  bool Float = false;
  int64_t Quality = 0;
  int64_t Bitrate = 0;  // bits a second
  bool Speech = false;
  std::map<std::string, std::vector<std::string>> Tags;
};

struct Format {
  std::string Name;                     // its key: lower case
  std::string Description;              // for people
  std::vector<std::string> Extensions;  // ".wav": lower case
  std::string MIME;
  std::vector<std::string> Magic;  // how its files begin; ? stands for any byte
  std::function<Result<std::unique_ptr<Stream>>(std::shared_ptr<ByteSource>)> Decode;
  std::function<Err(ByteSink&, Stream&, const Options&)> Encode;
  std::string Needs;    // the outside program that Decode runs
  bool Search = false;  // Magic may stand behind other data

  bool CanRead() const { return bool(Decode); }
  bool CanWrite() const { return bool(Encode); }
  bool Matches(std::string_view head) const;
};

// Replaces a format of the same name. Any task may call these.
void Register(Format format);
// By its name, or else by a file extension, with or without the dot.
std::optional<Format> Lookup(std::string_view nameorext);

}  // namespace zoruduzo::format
