// The orders that have something seen or heard, as the runtime wants it.
#pragma once

#include <functional>
#include <nlohmann/json.hpp>

#include "api/runtime/runtime.h"

namespace probe {

runtime::GameTexture totexture(const nlohmann::json& texture);
runtime::SkinnedMesh toskinnedmesh(const nlohmann::json& skin);
runtime::AudioEvent tosound(const nlohmann::json& sound);

using Drawing = std::function<runtime::Err(runtime::RenderWriter&)>;
Drawing todrawing(const nlohmann::json& order);  // none when the order draws nothing

}  // namespace probe
