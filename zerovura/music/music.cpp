// The registry is filled once, when the program starts, and then only read. It hands out
// copies, so no lock is held while a reader or a bank finder runs.

#include "zerovura/music/music.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <shared_mutex>

#include "base/numbers.h"
#include "base/once.h"
#include "zerovura/music/fold.h"
#include "zoruduzo/format/source.h"

namespace zerovura::music {
namespace {

constexpr base::ErrorValue kTooBig{"the file is over 64 MiB: too big for a music file"};
static_assert(MaxFileSize == 64 << 20);

struct Registry {
  std::shared_mutex mu;
  std::map<std::string, Format> formats;
  std::vector<BankFinder> finders;
};
Registry& registry() { return base::sole<Registry>(); }

}  // namespace

int64_t RenderOptions::Frames(Duration length, Duration again) const {
  if (Length > Duration()) {
    length = Length;
  } else if (length < Duration()) {
    length = DefaultLength;
  } else if (again > Duration() && Repeats > 0) {
    length += again * std::min<int64_t>(Repeats, (Duration::max() - length) / again);
  }
  constexpr int64_t kSecond = std::nano::den;
  const double seconds =
      double(length.count() / kSecond) + double(length.count() % kSecond) / double(kSecond);
  return base::saturate<int64_t>(seconds * double(Rate()));
}

Err CheckSong(const Info& info, int64_t song) {
  if (song >= 0 && song < std::ssize(info.Songs)) return {};
  return Err(fmt::format("{}: it has {}", ErrNoSong.text, info.Songs.size()), ErrNoSong);
}

bool IsFileName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && std::ranges::none_of(name, [](uint8_t c) {
    return c < ' ' || c == 0x7F || c == '/' || c == '\\' || c == ':';
  });
}

Result<std::vector<uint8_t>> ReadNear(Folder* folder, const std::string& name) {
  if (!folder || !IsFileName(name)) return ErrNotExist;
  if (auto bytes = folder->ReadFile(name)) return bytes;
  auto names = folder->Names();
  if (!names) return ErrNotExist;
  const std::string wanted = fold(name);
  for (const std::string& other : *names)
    if (other != name && fold(other) == wanted && IsFileName(other)) return folder->ReadFile(other);
  return ErrNotExist;
}

void RegisterBankFinder(BankFinder finder) {
  Registry& r = registry();
  std::unique_lock lock(r.mu);
  r.finders.push_back(std::move(finder));
}

SynthFactory SynthNear(Folder* folder) {
  if (!folder) return {};
  Registry& r = registry();
  std::vector<BankFinder> finders;
  {
    std::shared_lock lock(r.mu);
    finders = r.finders;
  }
  for (const BankFinder& finder : finders)
    if (SynthFactory factory = finder(*folder)) return factory;
  return {};
}

void Register(Format format) {
  if (format.Name.empty() || (!format.Open && !format.OpenIn)) {
    fputs("music: a format with no name or no Open\n", stderr);
    std::abort();
  }
  Registry& r = registry();
  std::unique_lock lock(r.mu);
  std::string name = format.Name;
  r.formats.insert_or_assign(std::move(name), std::move(format));
}

std::vector<Format> All() {
  Registry& r = registry();
  std::shared_lock lock(r.mu);
  std::vector<Format> all;
  for (const auto& [name, format] : r.formats) all.push_back(format);
  return all;
}

Result<Data> ReadFile(zoruduzo::format::ByteSource& source) {
  auto bytes = zoruduzo::format::ReadRest(source, MaxFileSize, kTooBig);
  if (bytes) return Data(std::make_shared<const std::vector<uint8_t>>(std::move(*bytes)));
  if (is(bytes.err(), kTooBig)) return bytes.err();
  return wrap("reading the music file", bytes.err());
}

Opened OpenAsIn(const Format& format, const Data& data, const std::string& name, Folder* folder) {
  try {
    Opened music = format.OpenIn ? format.OpenIn(data, name, folder) : format.Open(data);
    if (!music) return wrap(format.Description, music.err());
    return music;
  } catch (const std::exception& fault) {
    return base::errorf(
        "zerovura failed on this {} file (a bug in its reader; please report it): {}", format.Name,
        fault.what());
  }
}

Opened OpenAs(const Format& format, const Data& data) {
  return OpenAsIn(format, data, "", nullptr);
}

}  // namespace zerovura::music
