// Sounds from files, in the form in which they are mixed.
#pragma once

#include <SDL3/SDL.h>

#include <string>
#include <vector>

#include "base/error.h"

namespace game_runtime {

using base::Err;
using base::Result;

// Every sound is stereo: left and right in turn.
inline constexpr SDL_AudioSpec kMixSpec{SDL_AUDIO_F32, 2, 48000};

// Whether the name ends in ".ogg"; every other file is taken for WAV.
bool IsOggPath(const std::string& name);

// The sound as in kMixSpec; at least one frame.
Result<std::vector<float>> LoadSound(const std::string& path);

}  // namespace game_runtime
