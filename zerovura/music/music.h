// What the players of music files agree on: the record by which a format makes itself known,
// what an opened file tells about itself, and how its songs are rendered.
//
// A player parses the whole file into an object that never changes afterwards; each stream
// has a player state of its own. song.h has the stream that every song becomes.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "zoruduzo/format/format.h"

namespace zerovura::music {

using base::Err;
using base::Result;
using zoruduzo::format::Stream;
using Duration = std::chrono::nanoseconds;

inline constexpr int64_t MaxFileSize = 64 << 20;
inline constexpr int64_t DefaultSampleRate = 44100;
inline constexpr Duration DefaultLength = std::chrono::seconds(180);  // of songs that tell none

inline constexpr base::ErrorValue ErrNoSong{"the file has no song of that number"};
inline constexpr base::ErrorValue ErrNotExist{"file does not exist"};

// The bytes of a file. What is opened from them may keep them, or views of them.
using Data = std::shared_ptr<const std::vector<uint8_t>>;

// ---- Synthesizers of MIDI messages ----

struct Synth {
  virtual ~Synth() = default;
  virtual void Message(std::span<const uint8_t> message) = 0;  // a whole one, its status first
  virtual void Render(std::span<float> samples) = 0;           // fills stereo frames
};
using SynthFactory = std::function<std::unique_ptr<Synth>(int64_t rate)>;

// What some synthesizers can do besides; ask with dynamic_cast.
struct SysExReader {
  virtual ~SysExReader() = default;
  // A song's System Exclusive messages, before its first message.
  virtual void ReadSysEx(std::span<const std::span<const uint8_t>> messages) = 0;
};

// ---- Opened files ----

struct Song {
  std::string Name;
  Duration Length{-1};  // below 0: the file tells none; 0 is a real length
  bool Loops = false;   // it jumps back and would play for ever
};

struct Info {
  std::string Format;
  std::string Title, Author, Copyright, Released, Comment;
  std::vector<Song> Songs;
  int64_t DefaultSong = 0;
  std::vector<std::string> Instruments;
  int64_t Channels = 0;
  std::vector<std::string> Missing;  // files that should lie beside this one; it plays without
};

struct RenderOptions {
  int64_t SampleRate = 0;  // 0: the usual one
  Duration Length{0};      // above 0: exactly this long
  int64_t Repeats = 0;     // how often more the looping part of a song plays
  SynthFactory Synth;      // for MIDI files

  int64_t Rate() const { return SampleRate > 0 ? SampleRate : DefaultSampleRate; }
  // How many frames a song of this length gets, when each of the Repeats adds `again`.
  int64_t Frames(Duration length, Duration again = {}) const;
};

// An opened file. Any task may use it. Its streams keep it alive with shared_from_this().
struct Music : std::enable_shared_from_this<Music> {
  virtual ~Music() = default;
  virtual Info info() const = 0;
  // Songs count from 0. Each stream is used by one task at a time.
  virtual Result<std::unique_ptr<Stream>> Render(int64_t song,
                                                 const RenderOptions& options) const = 0;
};

// No error, or ErrNoSong.
Err CheckSong(const Info& info, int64_t song);

// ---- Files beside a song ----

struct Folder {
  virtual ~Folder() = default;
  virtual Result<std::vector<std::string>> Names() = 0;
  virtual Result<std::vector<uint8_t>> ReadFile(const std::string& name) = 0;
};

// Whether it names a file in its folder, and leads nowhere else.
bool IsFileName(std::string_view name);

// The file of this name, or else of one that differs in the case of letters only. There may
// be no folder.
Result<std::vector<uint8_t>> ReadNear(Folder* folder, const std::string& name);

// Bank finders recognise files of sounds beside a song and give the synthesizer that plays
// on them, or none. SynthNear asks them in the order of their registration.
using BankFinder = std::function<SynthFactory(Folder&)>;
void RegisterBankFinder(BankFinder finder);
SynthFactory SynthNear(Folder* folder);

// ---- Formats ----

using Opened = Result<std::shared_ptr<const Music>>;

struct Format {
  std::string Name;                     // its key: lower case
  std::string Description;              // for people, and before the errors of its reader
  std::vector<std::string> Extensions;  // ".mod"
  std::vector<std::string> Prefixes;    // "mod.", as the Amiga has them
  std::string MIME;
  std::vector<std::string> Magic;  // how its files begin; ? stands for any byte
  std::function<bool(std::span<const uint8_t>)> Probe;  // for files without such a beginning
  std::function<Opened(const Data&)> Open;
  // Instead of Open, for formats that need the files beside them. There may be no folder,
  // and it is there during the call only.
  std::function<Opened(const Data&, const std::string& name, Folder*)> OpenIn;
};

// Replaces a format of the same name. Any task may call these.
void Register(Format format);
std::vector<Format> All();  // by name

// All that is left in the source, if that can be a music file.
Result<Data> ReadFile(zoruduzo::format::ByteSource& source);

Opened OpenAsIn(const Format& format, const Data& data, const std::string& name, Folder* folder);
Opened OpenAs(const Format& format, const Data& data);

}  // namespace zerovura::music
