// The bridge: the functions of game_api.h on the core's side. The application makes
// itself known here, and the host does the rest.
#pragma once

#include <cstdint>
#include <memory>

#include "api/runtime/runtime.h"

namespace cbridge {

using Assets = base::Result<std::unique_ptr<runtime::AssetService>>;

// The files of the folder that GAME_ASSET_ROOT names; null when it names none.
Assets EnvAssets();
inline Assets NoAssets() { return Assets(nullptr); }

struct Config {
  runtime::Factory Factory = nullptr;
  uint64_t Capabilities = 0;                // what the application does beyond drawing and sounds
  cbridge::Assets (*Assets)() = EnvAssets;  // makes the asset service of one game, maybe null
};

// Registers the application; a second call replaces the first. The host asks for the
// capabilities before anything runs, so this is called from a static object. Ends the
// process when there is no factory, or when a capability is not the application's to
// declare.
//
//   static const bool registered = (cbridge::Register({makeapp, kCapabilities}), true);
void Register(const Config& config);

}  // namespace cbridge
