// A sound file is read once, at the start, and converted to what the mixer works in, so that
// playing it is no more than adding samples.
//
// SDL reads WAV files; Ogg Vorbis needs a decoder. A small Vorbis file can hold hours of
// silence, so the decoded sound has a limit.

#include "native/sound/sound_file.h"

#define STB_VORBIS_HEADER_ONLY
#include <stb/stb_vorbis.h>

#include <climits>
#include <memory>
#include <span>

#include "native/sdl_ptr.h"

namespace game_runtime {
namespace {

constexpr size_t kMaxDecoded = 0x2000000;  // floats
constexpr int kChunkFrames = 4096;

struct Decoded {
  SDL_AudioSpec spec;
  Allocated<uint8_t> wav;  // the one or the other
  std::vector<float> ogg;
  std::span<const uint8_t> bytes;
};

Result<Decoded> DecodeWav(const std::string& path) {
  Decoded sound;
  uint8_t* data = nullptr;
  uint32_t length = 0;
  if (!SDL_LoadWAV(path.c_str(), &sound.spec, &data, &length)) return Err(SDL_GetError());
  sound.wav.reset(data);
  sound.bytes = {data, length};
  return sound;
}

Err DecodeFrames(stb_vorbis* decoder, int channels, std::vector<float>& samples) {
  // How long the file says it is; its last packet may hold more.
  const size_t total = size_t(stb_vorbis_stream_length_in_samples(decoder)) * size_t(channels);
  if (total <= kMaxDecoded) samples.reserve(total);

  std::vector<float> chunk(size_t(channels) * kChunkFrames);
  int frames;
  while ((frames = stb_vorbis_get_samples_float_interleaved(decoder, channels, chunk.data(),
                                                            int(chunk.size()))) > 0) {
    size_t count = size_t(frames) * size_t(channels);
    if (samples.size() + count > kMaxDecoded) return Err("decoded sound too long");
    samples.insert(samples.end(), chunk.begin(), chunk.begin() + ptrdiff_t(count));
  }
  if (total && total < samples.size()) samples.resize(total);
  return samples.empty() ? Err("no samples") : Err();
}

Result<Decoded> DecodeOggVorbis(const std::string& path) {
  size_t size = 0;
  Allocated<void> file(SDL_LoadFile(path.c_str(), &size));
  if (!file) return Err(SDL_GetError());
  if (size > INT_MAX) return Err("file too large");

  int code = 0;
  std::unique_ptr<stb_vorbis, SdlFree<stb_vorbis_close>> decoder(stb_vorbis_open_memory(
      static_cast<const unsigned char*>(file.get()), int(size), &code, nullptr));
  if (!decoder) return base::errorf("not Ogg Vorbis (stb_vorbis error {})", code);
  const stb_vorbis_info info = stb_vorbis_get_info(decoder.get());
  if (info.channels < 1 || info.channels > 2 || !info.sample_rate)
    return base::errorf("Ogg Vorbis with {} channels: mono or stereo only", info.channels);

  Decoded sound{.spec = {SDL_AUDIO_F32, info.channels, int(info.sample_rate)}};
  if (Err err = DecodeFrames(decoder.get(), info.channels, sound.ogg)) return err;
  sound.bytes = {reinterpret_cast<const uint8_t*>(sound.ogg.data()),
                 sound.ogg.size() * sizeof(float)};
  return sound;
}

}  // namespace

bool IsOggPath(const std::string& name) {
  return name.size() >= 4 && !SDL_strcasecmp(name.c_str() + name.size() - 4, ".ogg");
}

Result<std::vector<float>> LoadSound(const std::string& path) {
  const bool ogg = IsOggPath(path);
  auto sound = ogg ? DecodeOggVorbis(path) : DecodeWav(path);
  if (!sound) return base::errorf("cannot decode {}: {}", path, sound.err().text());
  if (sound->bytes.size() > INT_MAX) return base::errorf("sound too long: {}", path);

  uint8_t* data = nullptr;
  int length = 0;
  const bool converted = SDL_ConvertAudioSamples(
      &sound->spec, sound->bytes.data(), int(sound->bytes.size()), &kMixSpec, &data, &length);
  Allocated<uint8_t> owner(data);
  if (!converted || length < 1 || length % int(2 * sizeof(float)))
    return base::errorf("unsupported {} data: {}", ogg ? "Ogg Vorbis" : "WAV", path);
  const auto* samples = reinterpret_cast<const float*>(data);
  return std::vector<float>(samples, samples + size_t(length) / sizeof(float));
}

}  // namespace game_runtime
