// Host and core are built apart, so before anything starts they compare versions, the sizes
// of the records they exchange, and what each can do.
//
// Every capability came with a minor version. A core that declares what its version did not
// have yet is refused, and the host's own offer is cut down to what the agreed version knows.

#include "native/abi_check.h"

#include <fmt/format.h>

#include <utility>

#include "native/environment.h"
#include "native/headless.h"
#include "native/input/remote.h"
#include "native/platform.h"

namespace game_runtime {
namespace {

// The names of capabilities that came together. Only the first has its prefix, but for 1.9.
std::string Names(uint32_t minor, std::string text) {
  constexpr std::string_view kBetween = " | GAME_CAPABILITY_";
  for (size_t at; (at = text.find(kBetween)) != text.npos;)
    text.replace(at, kBetween.size(), minor == 9 ? ", GAME_CAPABILITY_" : ", ");
  return text;
}

// Capabilities whose news come as raw input.
struct RawCapability {
  uint64_t capabilities;
  const char *names, *reason;
};

constexpr RawCapability kRawCapabilities[] = {
    {GAME_CAPABILITY_FILE_DIALOGS, "GAME_CAPABILITY_FILE_DIALOGS",
     "file dialogs are answered by raw input"},
    {GAME_CAPABILITY_SYSTEM_THEME, "GAME_CAPABILITY_SYSTEM_THEME", "the system theme is raw input"},
    {GAME_CAPABILITY_TOUCH_INPUT, "GAME_CAPABILITY_TOUCH_INPUT", "touches are raw input"},
    {GAME_CAPABILITY_SAFE_AREA | GAME_CAPABILITY_SOFT_KEYBOARD,
     "GAME_CAPABILITY_SAFE_AREA or GAME_CAPABILITY_SOFT_KEYBOARD", "window insets are raw input"},
    {GAME_CAPABILITY_TEXT_EDITING, "GAME_CAPABILITY_TEXT_EDITING", "the pre-edit is raw input"},
    {GAME_CAPABILITY_PINCH, "GAME_CAPABILITY_PINCH", "pinch gestures are raw input"},
    {GAME_CAPABILITY_FOLD, "GAME_CAPABILITY_FOLD", "the fold is raw input"},
    {GAME_CAPABILITY_EXTERNAL_DISPLAY, "GAME_CAPABILITY_EXTERNAL_DISPLAY",
     "external displays are raw input"},
    {GAME_CAPABILITY_REMOTE, "GAME_CAPABILITY_REMOTE", "the remote is raw input"},
};

// The records of the first version, and those that came with 1.5.
constexpr std::pair<uint32_t, uint32_t> kFirstRecords[] = {
    {GAME_STRUCT_CONFIG_V1, sizeof(GameConfigV1)},
    {GAME_STRUCT_INPUT_V1, sizeof(GameInputV1)},
    {GAME_STRUCT_LIFECYCLE_V1, sizeof(GameLifecycleV1)},
    {GAME_STRUCT_RENDER_COMMAND_V1, sizeof(GameRenderCommandV1)},
    {GAME_STRUCT_RENDER_COMMAND_V2, sizeof(GameRenderCommandV2)},
    {GAME_STRUCT_AUDIO_EVENT_V1, sizeof(GameAudioEventV1)},
};
constexpr std::pair<uint32_t, uint32_t> kAbi15Records[] = {
    {GAME_STRUCT_CONFIG_V2, sizeof(GameConfigV2)},
    {GAME_STRUCT_RAW_INPUT_V1, sizeof(GameRawInputV1)},
    {GAME_STRUCT_HOST_REQUEST_V1, sizeof(GameHostRequestV1)},
    {GAME_STRUCT_FRAMEBUFFER_INFO_V1, sizeof(GameFramebufferInfoV1)},
    {GAME_STRUCT_RECT_V1, sizeof(GameRectV1)},
};
constexpr uint64_t kAbi15Capabilities = 0x3ff0;  // need those records

// What is wrong with the core; empty when nothing is.
std::string Objection(uint32_t version, uint64_t core) {
  if (GAME_ABI_MAJOR(version) != GAME_ABI_MAJOR(kHostAbiVersion))
    return fmt::format("Tavric bridge ABI mismatch: host 0x{:08x}, bridge 0x{:08x}",
                       kHostAbiVersion, version);
  for (auto [id, size] : kFirstRecords)
    if (uint32_t theirs = game_abi_struct_size(id); theirs != size)
      return fmt::format("Tavric bridge ABI struct {} size mismatch: host {}, bridge {}", id, size,
                         theirs);
  constexpr uint64_t kNeeded = GAME_CAPABILITY_RENDER | GAME_CAPABILITY_AUDIO;
  if ((core & kNeeded) != kNeeded) return "Tavric bridge lacks required render/audio capabilities";
  if (core & GAME_CAPABILITY_ASSETS &&
      game_abi_struct_size(GAME_STRUCT_ASSET_INFO_V1) != sizeof(GameAssetInfoV1))
    return "Tavric bridge asset metadata layout mismatch";

  if (core & kAbi15Capabilities) {
    if (GAME_ABI_MINOR(version) < 5)
      return fmt::format("Tavric bridge advertises ABI 1.5 capabilities at ABI 0x{:08x}", version);
    for (auto [id, size] : kAbi15Records)
      if (game_abi_struct_size(id) != size)
        return fmt::format("Tavric bridge ABI 1.5 struct {} size mismatch", id);
  }

  std::string unmet = UnmetAbiRequirement(version, core);
  return unmet.empty() ? UnmetCapabilityRequirement(core) : unmet;
}

}  // namespace

bool CheckAbi() {
  std::string objection = Objection(game_abi_version(), game_abi_capabilities());
  if (!objection.empty()) fmt::print(stderr, "{}\n", objection);
  return objection.empty();
}

std::string CoreError(uint64_t handle) {
  std::string text(GAME_DIAGNOSTIC_BYTES, '\0');
  uint32_t required = 0;
  auto ask = [&] { return game_last_error(handle, text.data(), uint32_t(text.size()), &required); };
  if (handle && ask() == GAME_STATUS_BUFFER_TOO_SMALL) {
    text.resize(required);
    ask();
  }
  return text.c_str();
}

bool CheckStatus(uint64_t handle, GameStatus status, const char* what) {
  if (status == GAME_STATUS_OK) return true;
  const std::string why = CoreError(handle);
  fmt::print(stderr, "{} failed (ABI status {}){}{}\n", what, status, why.empty() ? "" : ": ", why);
  return false;
}

uint32_t CreateAbiVersion(uint32_t host, uint32_t bridge) {
  bool fits = GAME_ABI_MAJOR(host) == GAME_ABI_MAJOR(bridge);
  return fits && GAME_ABI_MINOR(bridge) < GAME_ABI_MINOR(host) ? bridge : host;
}

uint64_t HostCapabilitiesFor(uint64_t mask, uint32_t version) {
  return game_capabilities_until(version, mask);
}

std::string UnmetAbiRequirement(uint32_t version, uint64_t mask) {
#define UNMET(minor, capabilities)                                                          \
  if (mask & (capabilities) && GAME_ABI_MINOR(version) < (minor))                           \
    return fmt::format(                                                                     \
        "Tavric bridge advertises ABI 1.{} capabilities ({}) at an older ABI minor", minor, \
        Names(minor, #capabilities));
  GAME_CAPABILITIES_BY_MINOR(UNMET)
#undef UNMET
  return {};
}

std::string UnmetCapabilityRequirement(uint64_t mask) {
  if (mask & GAME_CAPABILITY_WINDOW_CONTROL && !(mask & GAME_CAPABILITY_HOST_ARGUMENTS))
    return "Tavric bridge advertises GAME_CAPABILITY_WINDOW_CONTROL without "
           "GAME_CAPABILITY_HOST_ARGUMENTS; window control needs game_create_v2 (add "
           "HOST_ARGUMENTS to the bridge's capabilities)";
  if (mask & GAME_CAPABILITY_RAW_INPUT && mask & GAME_CAPABILITY_HOST_ARGUMENTS) return {};
  for (const RawCapability& raw : kRawCapabilities)
    if (mask & raw.capabilities)
      return fmt::format(
          "Tavric bridge advertises {} without GAME_CAPABILITY_RAW_INPUT and "
          "GAME_CAPABILITY_HOST_ARGUMENTS; {} to a game_create_v2 instance",
          raw.names, raw.reason);
  return {};
}

Agreement Negotiate() {
  Agreement agreed;
  agreed.version = CreateAbiVersion(kHostAbiVersion, game_abi_version());
  agreed.core = game_abi_capabilities();
  agreed.automation = Environment("GAME_HOST_AUTOMATION") == "1";

  uint64_t offer = kHostCapabilities;
  if (agreed.automation) offer |= GAME_CAPABILITY_AUTOMATION;
  if (PretendRemote(agreed.automation)) offer |= GAME_CAPABILITY_REMOTE;
  agreed.host = HostCapabilitiesFor(offer, agreed.version);

  agreed.simulated = agreed.automation && Environment("GAME_HOST_BACKGROUND_LAUNCH") == "1";
  agreed.events_only = agreed.simulated || HeadlessLaunch::Shared().Headless();
  agreed.background_launch = agreed.events_only || LaunchedInBackground();
  return agreed;
}

}  // namespace game_runtime
