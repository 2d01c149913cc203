// The host against cores that do not fit. This program brings a core of its own, which has
// only the functions that every core must have; for the rest the host's fallbacks answer.

#include "native/abi_check.h"

#include <gtest/gtest.h>

#include <map>

#include "native/capabilities.h"
#include "native/host.h"

namespace {
uint32_t version;
uint64_t capabilities;
std::map<uint32_t, uint32_t> sizes;  // only those that are wrong
}  // namespace

uint32_t game_abi_version() { return version; }
uint64_t game_abi_capabilities() { return capabilities; }
uint32_t game_abi_struct_size(uint32_t id) {
  constexpr uint32_t right[] = {0, 40, 40, 24, 48, 88, 24, 24, 80, 112, 56, 64, 16};
  return sizes.contains(id) ? sizes[id] : right[id];
}
#define UNUSED(name, ...) \
  GameStatus name(__VA_ARGS__) { return GAME_STATUS_INTERNAL_ERROR; }
UNUSED(game_create, const GameConfigV1*, uint64_t*)
UNUSED(game_destroy, uint64_t)
UNUSED(game_last_error, uint64_t, char*, uint32_t, uint32_t*)
UNUSED(game_submit_input, uint64_t, const GameInputV1*, uint32_t)
UNUSED(game_lifecycle, uint64_t, const GameLifecycleV1*)
UNUSED(game_update, uint64_t)
UNUSED(game_render_commands_v2, uint64_t, GameRenderCommandV2*, uint32_t, uint32_t*)
UNUSED(game_audio_events_v1, uint64_t, GameAudioEventV1*, uint32_t, uint32_t*)
UNUSED(game_audio_service_initialize_v1, uint64_t, const char*, uint32_t)
UNUSED(game_audio_service_suspend_v1, uint64_t, uint32_t)
UNUSED(game_audio_service_reopen_v1, uint64_t)
UNUSED(game_asset_open_v1, uint64_t, uint32_t, GameAssetInfoV1*, uint64_t*)
UNUSED(game_asset_read_v1, uint64_t, uint64_t, uint8_t*, uint32_t, uint32_t*)
UNUSED(game_asset_close_v1, uint64_t, uint64_t)

namespace game_runtime {
namespace {

constexpr uint64_t kPlain = 3;        // pictures and sounds
constexpr uint64_t kRaw = 0x220 | 3;  // with raw input and host arguments

TEST(CheckAbi, SaysWhatDoesNotFit) {
  struct Case {
    uint32_t version;
    uint64_t capabilities;
    std::map<uint32_t, uint32_t> sizes;
    std::string want;  // a part of it; empty: the core fits
  };
  for (const Case& c : {
           Case{0x10024, kPlain, {}, ""},
           Case{0x10000, kPlain, {}, ""},
           Case{0x20000,
                kPlain,
                {},
                "Tavric bridge ABI mismatch: host 0x00010024, bridge 0x00020000"},
           Case{0x10024, kPlain, {{5, 84}}, "ABI struct 5 size mismatch: host 88, bridge 84"},
           Case{0x10024, 1, {}, "lacks required render/audio capabilities"},
           Case{0x10024, kPlain, {{7, 0}}, ""},
           Case{0x10024, kPlain | 8, {{7, 0}}, "asset metadata layout mismatch"},
           Case{0x10004, kPlain | 0x10, {}, "advertises ABI 1.5 capabilities at ABI 0x00010004"},
           Case{0x10024, kPlain | 0x10, {{9, 0}}, "ABI 1.5 struct 9 size mismatch"},
           Case{0x10014,
                kRaw | GAME_CAPABILITY_FIT_WINDOW,
                {},
                "advertises ABI 1.22 capabilities (GAME_CAPABILITY_FIT_WINDOW) at an older"},
           Case{0x10024,
                kPlain | GAME_CAPABILITY_WINDOW_CONTROL,
                {},
                "GAME_CAPABILITY_WINDOW_CONTROL without GAME_CAPABILITY_HOST_ARGUMENTS"},
           Case{0x10024,
                kPlain | GAME_CAPABILITY_SOFT_KEYBOARD,
                {},
                "GAME_CAPABILITY_SAFE_AREA or GAME_CAPABILITY_SOFT_KEYBOARD without "
                "GAME_CAPABILITY_RAW_INPUT and GAME_CAPABILITY_HOST_ARGUMENTS; window insets are "
                "raw input to a game_create_v2 instance\n"},
       }) {
    version = c.version;
    capabilities = c.capabilities;
    sizes = c.sizes;
    testing::internal::CaptureStderr();
    bool fits = CheckAbi();
    std::string said = testing::internal::GetCapturedStderr();
    EXPECT_EQ(fits, c.want.empty()) << c.want;
    if (fits) {
      EXPECT_EQ(said, "");
    }
    EXPECT_NE(said.find(c.want), said.npos) << said;
  }
}

TEST(CheckAbi, EndsTheProgramBeforeAnythingStarts) {
  version = 0x20000;
  testing::internal::CaptureStderr();
  EXPECT_EQ(RunHost(0, nullptr), 1);
  std::string said = testing::internal::GetCapturedStderr();
  EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 1) << said;
}

TEST(Negotiate, OffersOnlyWhatTheCoresVersionKnows) {
  capabilities = kRaw;
  version = 0x10024;
  EXPECT_EQ(Negotiate().host, kHostCapabilities);
  version = 0x10014;
  EXPECT_EQ(Negotiate().host, kHostCapabilities & ((1ull << 27) - 1));
  EXPECT_EQ(Negotiate().version, version);

  for (const char* value : {"true", "1 ", "1"}) {
    setenv("GAME_HOST_AUTOMATION", value, true);
    bool on = std::string(value) == "1";
    EXPECT_EQ(bool(Negotiate().host & GAME_CAPABILITY_AUTOMATION), on) << value;
  }
  setenv("GAME_HOST_REMOTE", "1", true);
  EXPECT_TRUE(Negotiate().host & GAME_CAPABILITY_REMOTE);
  unsetenv("GAME_HOST_AUTOMATION");
  EXPECT_FALSE(Negotiate().host & GAME_CAPABILITY_REMOTE);
}

TEST(Capabilities, RawInputNeedsTheCoreToTakeIt) {
  EXPECT_FALSE(SendsTouchInput(GAME_CAPABILITY_TOUCH_INPUT, ~0ull));
  EXPECT_TRUE(SendsTouchInput(GAME_CAPABILITY_TOUCH_INPUT | GAME_CAPABILITY_RAW_INPUT, ~0ull));
  EXPECT_FALSE(SendsRawCapability(0x6000, 0x2020, 0x6000));
  EXPECT_TRUE(SendsRawCapability(0x6000, 0x6020, 0x2000));
  EXPECT_FALSE(BridgeDecidesClose(GAME_CAPABILITY_WINDOW_CONTROL));
}

TEST(CoreFallbacks, AnswerForFunctionsThatAreNotThere) {
  uint32_t count = 5, generation = 6;
  EXPECT_EQ(game_framebuffer_dirty_v1(1, 1, nullptr, 0, &count, &generation),
            GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(generation, 6);
  EXPECT_EQ(game_host_requests_v1(1, nullptr, 0, nullptr, nullptr, 0, &generation),
            GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(generation, 0);
}

}  // namespace
}  // namespace game_runtime
