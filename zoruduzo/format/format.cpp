// The registry is filled once, when the program starts, and then only read. It hands out
// copies, so nobody needs its lock for longer than a look.

#include "zoruduzo/format/format.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <shared_mutex>

#include "base/once.h"
#include "base/words.h"

namespace zoruduzo::format {
namespace {

struct Registry {
  std::shared_mutex mu;
  std::map<std::string, Format, std::less<>> formats;
};
Registry& registry() { return base::sole<Registry>(); }

// Without white space around it, in lower case.
std::string cleaned(std::string_view text) {
  std::string s(base::trim(text));
  for (char& c : s)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return s;
}

}  // namespace

uint32_t UsualMask(int64_t channels) {
  constexpr uint32_t channelMasks[] = {0, 0x4, 0x3, 0x7, 0x33, 0x37, 0x3F, 0x70F, 0x63F};
  return channels >= 0 && channels < std::ssize(channelMasks) ? channelMasks[channels] : 0;
}

void Register(Format format) {
  if (format.Name.empty()) {
    fputs("format: a format with no name\n", stderr);
    std::abort();
  }
  Registry& r = registry();
  std::unique_lock lock(r.mu);
  std::string name = format.Name;
  r.formats.insert_or_assign(std::move(name), std::move(format));
}

std::optional<Format> Lookup(std::string_view nameorext) {
  std::string key = cleaned(nameorext);
  Registry& r = registry();
  std::shared_lock lock(r.mu);
  if (auto named = r.formats.find(key); named != r.formats.end()) return named->second;

  if (!key.starts_with('.')) key.insert(0, 1, '.');
  for (const auto& [name, format] : r.formats)
    if (std::ranges::count(format.Extensions, key)) return format;
  return {};
}

bool Format::Matches(std::string_view head) const {
  auto same = [](char byte, char want) { return want == '?' || byte == want; };
  return std::ranges::any_of(Magic, [&](const std::string& magic) {
    const std::string_view place = Search ? head : head.substr(0, magic.size());
    return std::search(place.begin(), place.end(), magic.begin(), magic.end(), same) != place.end();
  });
}

ReadResult ReadSome(Stream& stream, std::span<float> samples) {
  for (int tries = 0; tries < 1000; tries++)
    if (ReadResult read = stream.Read(samples); read.frames || read.err) return read;
  return {0, ErrStuck};
}

ReadResult ReadBlock(Stream& stream, std::span<float> samples) {
  const int64_t channels = stream.info().Channels, wanted = std::ssize(samples) / channels;
  ReadResult all;
  while (all.frames < wanted && !all.err) {
    auto [n, err] = ReadSome(stream, samples.subspan(all.frames * channels));
    all.frames += n;
    all.err = err;
  }
  return all;
}

Err CheckSeek(int64_t frame, int64_t frames, std::string_view name) {
  if (frame >= 0 && frame <= frames) return {};
  return base::errorf("seeking to frame {} in {} of {} frames: choose a frame inside the file",
                      frame, name, frames);
}

Samples ReadAll(Stream& stream, int64_t max) {
  Samples all{.info = stream.info()};
  const int64_t channels = all.info.Channels;
  const Err toolong("the audio is too long to read at once");
  if (channels <= 0) return {{}, all.info, Err("the audio has no channels")};
  if (all.info.Frames > max) return {{}, all.info, toolong};

  std::vector<float> buf(4096 * channels);
  for (int64_t frames = 0;;) {
    auto [n, err] = ReadSome(stream, buf);
    frames += n;
    if (frames > max) return {{}, all.info, toolong};
    all.samples.insert(all.samples.end(), buf.begin(), buf.begin() + n * channels);
    if (!err) continue;
    if (!is(err, EndOfFile)) all.err = err;
    return all;
  }
}

}  // namespace zoruduzo::format
