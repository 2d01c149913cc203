// The oldest MED files only name their instruments, which lie in files beside them: samples in
// the Amiga's usual format or without any, and synthetic instruments in one of MED's own.

#include <algorithm>

#include "base/words.h"
#include "zerovura/med/reader.h"

namespace zerovura::med {
namespace {

// samples points into the bytes of the file, which must outlive it. A length of 0 means no loop.
struct Sound {
  Bytes samples;
  uint32_t start = 0, length = 0;  // of the loop
};

// The sound of an IFF file with a sample of 8 bits.
std::optional<Sound> read8SVX(Bytes file) {
  base::ByteReader r(file);
  const Bytes head = r.take(12);
  if (!base::textof(head).starts_with("FORM") || !base::textof(head).ends_with("8SVX")) return {};
  uint64_t once = 0, repeated = 0;
  while (r.left() >= 8) {
    const std::string_view type = base::textof(r.take(4));
    const size_t size = r.be<uint32_t>();
    const Bytes body = r.take(std::min(size, r.left()));
    if (type == "VHDR" && size >= 8) {
      once = base::beat<uint32_t>(body, 0);
      repeated = base::beat<uint32_t>(body, 4);
    } else if (type == "BODY") {
      // The first BODY ends the search, so only a VHDR before it counts. Bytes beyond the two
      // lengths, such as further octaves, are left out; a BODY shorter than their sum is kept
      // whole.
      Sound sound{body};
      if (once + repeated > 0 && body.size() >= once + repeated)
        sound.samples = body.first(once + repeated);
      if (repeated > 2) {
        sound.start = uint32_t(once);
        sound.length = uint32_t(repeated);
      }
      return sound;
    }
    // IFF pads a chunk of odd size with a byte that the size leaves out.
    if (size & 1) r.skip(1);
  }
  return {};
}

}  // namespace

bool loadExternal(int64_t old, Instrument& in, const std::string& name, music::Folder* folder,
                  Limits& limits) {
  // The name may begin with that of a disk.
  const std::string_view path = name;
  // Without a colon rfind gives npos, and npos + 1 is 0, so the whole name stays; "ST-01:kick"
  // becomes "kick".
  auto file = music::ReadNear(folder, std::string(base::trim(path.substr(path.rfind(':') + 1))));
  if (!file || file->empty() || !limits.samples(std::ssize(*file))) return false;
  const Bytes data = *file;

  const int type = int16_t(base::beat<uint16_t>(data, 4));
  if (old == 4 && data.size() >= 6 && marked(data, "MSH", 0, 0) && (type == -1 || type == -2)) {
    readMSH(in, data, type, limits);
  } else if (auto sound = read8SVX(data)) {
    in.Octaves = {samplesOf(sound->samples)};
    if (sound->length > 2 && !in.LoopLen) {
      in.LoopStart = sound->start;
      in.LoopLen = sound->length;
    }
  } else {
    in.Octaves = {samplesOf(data)};
  }
  return true;
}

// Reads the two programs, then the offsets, then each waveform at its own place in the file.
// in.Waves must be empty on entry, as that is how the first wave is known.
void readMSH(Instrument& in, Bytes data, int type, Limits& limits) {
  base::ByteReader r(data);
  r.skip(14);
  const size_t volumes = r.be<uint16_t>(), waves = r.be<uint16_t>();
  in.VolSpeed = r.u8();
  in.WaveSpeed = r.u8();
  const size_t count = r.be<uint16_t>();
  in.Type = type;
  if (count == 0xFFFF) return;

  auto damaged = [&] {
    in.Type = -1;
    in.VolTable.clear();
    in.WaveTable.clear();
    in.Waves.clear();
  };
  if (volumes > kMostProgram || waves > kMostProgram || count > kMostWaves) return damaged();
  const Bytes volume = r.take(volumes), wave = r.take(waves);
  std::vector<size_t> offsets;
  for (size_t i = 0; i < count; i++) offsets.push_back(r.be<uint32_t>() & 0x7FFFFFFF);
  if (r.truncated()) return damaged();
  in.VolTable.assign(volume.begin(), volume.end());
  in.WaveTable.assign(wave.begin(), wave.end());

  for (size_t at : offsets) {
    // Waveforms count in words: 64 stands for 128 bytes. The first one of type -2 is a sample with
    // a header of 6 bytes, and its length is capped to the file's size, so a wrong one cannot ask
    // for gigabytes.
    size_t size = 2 * base::beat<uint16_t>(data, at);
    const bool sample = type == -2 && in.Waves.empty();
    if (sample) {
      if (base::beat<uint16_t>(data, at + 4)) return damaged();
      size = std::min<size_t>(base::beat<uint32_t>(data, at) & 0x7FFFFFFF, data.size());
    }
    at += sample ? 6 : 2;
    const Bytes there =
        at < data.size() ? data.subspan(at, std::min(size, data.size() - at)) : Bytes();
    Samples samples;
    // What the file lacks is filled with zeros. Over the limit the waveform stays empty but is
    // still added, so the numbers of later ones hold.
    if (limits.samples(int64_t(size))) {
      samples = samplesOf(there);
      samples.resize(size);
    }
    in.Waves.push_back(std::make_shared<const Samples>(std::move(samples)));
  }
}

}  // namespace zerovura::med
