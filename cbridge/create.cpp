// Making a game, driving it step by step, and ending it.
//
// The order of the checks is part of the interface: the first that fails decides the
// status. A batch of input is converted and checked to its end before any of it is
// delivered. While a game is being made there is no handle that could be asked for the
// reason of a failure, so those reasons go to standard error.

#include <cmath>
#include <cstdlib>
#include <optional>

#include "api/runtime/assets/service.h"
#include "base/text.h"
#include "cbridge/frame.h"

namespace cbridge {
namespace {

using runtime::InputEvent;
using runtime::RawInput;

// The major number has to match exactly. The minor may lie anywhere from `oldest` up to our own,
// both ends included: with `oldest` 5, a host of minor 4 is refused, and so is one with a minor
// above ours.
bool versionfits(uint32_t version, uint32_t oldest) {
  return GAME_ABI_MAJOR(version) == GAME_ABI_MAJOR(GAME_ABI_VERSION) &&
         GAME_ABI_MINOR(version) >= oldest &&
         GAME_ABI_MINOR(version) <= GAME_ABI_MINOR(GAME_ABI_VERSION);
}

// One nonzero word is enough to refuse the record. A host that sets a word without a meaning here
// thus gets an error instead of being silently ignored.
template <class Record>
bool reservedfree(const Record& record) {
  for (uint32_t word : record.reserved)
    if (word) return false;
  return true;
}

// The texts of a block in which each ends with a NUL. Reports why there is none.
std::optional<std::vector<std::string>> splitarguments(std::string_view block) {
  std::vector<std::string> arguments;
  // Each round takes one text together with its NUL, so "a\0\0b\0" gives "a", "" and "b". An empty
  // block gives an empty list, which is a success and not the same as the empty optional.
  while (!block.empty()) {
    size_t end = block.find('\0');
    std::string_view argument = block.substr(0, end);
    // The missing end is tested first. In that case `argument` holds the whole rest of the block,
    // which is what the report quotes.
    const char* wrong = end == block.npos           ? "has no end"
                        : base::validutf8(argument) ? nullptr
                                                    : "is not UTF-8";
    if (wrong) {
      report("game_create_v2", fmt::format("argument {} {}", base::quote(argument), wrong));
      return {};
    }
    arguments.emplace_back(argument);
    // `end` is a real position here, because a text without an end has already returned. With
    // npos, end + 1 would wrap to 0, nothing would be removed and the loop would not finish.
    block.remove_prefix(end + 1);
  }
  return arguments;
}

// `where` is the entry point; config is null for a host of the first generation.
GameStatus create(std::string_view where, uint64_t seed, uint32_t width, uint32_t height,
                  const runtime::HostConfig* config, uint64_t* game) try {
  // A local copy, so that the factory, the capabilities and the asset maker used below all come
  // from the same registration.
  Config application = current();
  if (!application.Factory) return GAME_STATUS_UNSUPPORTED;

  auto instance = runtime::Instance::New(application.Factory, seed, width, height, config);
  if (!instance) {
    report(where, instance.err().text());
    return GAME_STATUS_GAME_ERROR;
  }
  // The handle is written only after everything has been made, so a failed creation leaves the
  // caller's `*game` as it was.
  auto entry = std::make_shared<Entry>();
  entry->instance = std::move(*instance);
  entry->caps = capabilities(application);
  // A null service is a success, not an error. The game then runs without assets, and the asset
  // calls answer GAME_STATUS_UNSUPPORTED.
  Assets assets = application.Assets();
  if (!assets) {
    // The instance exists but has no handle yet, so game_destroy could not reach it. It has to be
    // closed here.
    entry->instance->Close();
    report(fmt::format("{}: assets", where), assets.err().text());
    return GAME_STATUS_GAME_ERROR;
  }
  entry->assets = std::move(*assets);
  *game = addgame(std::move(entry));
  return GAME_STATUS_OK;
} catch (...) {
  // The caller is on the other side of a C interface, so an exception must end here as a status.
  // Null, because there is no game yet that could keep the reason.
  return fault(nullptr);
}

// Gives nothing for a record that breaks a rule. The caller has to check struct_size first, since
// the fields are only where they are expected when the layouts agree.
std::optional<InputEvent> toinput(const GameInputV1& in) {
  constexpr uint32_t pointerflags = GAME_INPUT_FLAG_MOTION | GAME_INPUT_FLAG_TOUCH;
  bool kind = in.kind >= GAME_INPUT_ACTION && in.kind <= GAME_INPUT_POINTER;
  // The mask holds the flags this kind may carry, and any bit outside it refuses the event.
  // GAME_INPUT_FLAG_TOUCH passes on a pointer event, but the same bit on an action does not.
  bool flags = !(in.flags & ~(in.kind == GAME_INPUT_POINTER ? pointerflags : 0));
  // All three numbers must be finite whatever the kind, so no NaN or infinity reaches the game.
  bool finite = std::isfinite(in.x) && std::isfinite(in.y) && std::isfinite(in.value);
  if (!kind || !flags || !finite || in.reserved) return {};
  return InputEvent{
      runtime::InputKind(in.kind), in.code, in.flags, in.sequence, in.x, in.y, in.value};
}

// Copies the fields without judging them, even the kind, so the result must go through
// ValidateRawInput before it is delivered. The payload becomes a string of its own and no longer
// depends on the host's buffer.
RawInput torawinput(const GameRawInputV1& in, std::string_view payload) {
  return {.Kind = runtime::RawInputKind(in.kind),
          .Sequence = in.sequence,
          .TimestampNS = in.timestamp_ns,
          .Flags = in.flags,
          .Keycode = in.keycode,
          .Scancode = in.scancode,
          .ShiftedKeycode = in.shifted_keycode,
          .Modifiers = in.modifiers,
          .Button = in.button,
          .ButtonState = in.button_state,
          .RequestID = in.request_id,
          .X = in.x,
          .Y = in.y,
          .WheelX = in.wheel_x,
          .WheelY = in.wheel_y,
          .WheelIntegerX = in.wheel_integer_x,
          .WheelIntegerY = in.wheel_integer_y,
          .Width = in.width,
          .Height = in.height,
          .PixelDensity = in.pixel_density,
          .DisplayScale = in.display_scale,
          .Payload = std::string(payload)};
}

// The status of a batch: refused by a rule of ours, or by the game.
Outcome delivered(const Err& err, const base::ErrorValue& rule) {
  // `rule` is the error that stands for malformed input. The host therefore gets the same status
  // whether a record fails in the conversion here or is refused by that rule inside the instance.
  return outcome(err, is(err, rule) ? GAME_STATUS_INVALID_ARGUMENT : GAME_STATUS_GAME_ERROR);
}

}  // namespace

Assets EnvAssets() {
  const char* folder = std::getenv("GAME_ASSET_ROOT");
  // A variable that is set but empty counts as unset.
  return folder && *folder ? assets::Service::New(folder) : NoAssets();
}

}  // namespace cbridge

using namespace cbridge;

GameStatus game_create(const GameConfigV1* config, uint64_t* game) {
  if (!config || !game) return GAME_STATUS_INVALID_ARGUMENT;
  // The size comes first: the version and the other fields can only be relied on once the layouts
  // agree. A wrong size is therefore reported as a mismatch even if the viewport is zero as well.
  if (config->struct_size != sizeof *config || !versionfits(config->abi_version, 0))
    return GAME_STATUS_ABI_MISMATCH;
  if (config->viewport_width == 0 || config->viewport_height == 0)
    return GAME_STATUS_INVALID_ARGUMENT;
  if (!reservedfree(*config)) return GAME_STATUS_INVALID_ARGUMENT;
  return create("game_create", config->seed, config->viewport_width, config->viewport_height,
                nullptr, game);
}

GameStatus game_create_v2(const GameConfigV2* config, const char* arguments,
                          uint32_t argument_bytes, uint64_t* game) try {
  if (!config || !game) return GAME_STATUS_INVALID_ARGUMENT;
  // A null pointer is fine with zero bytes and means no arguments.
  if (argument_bytes > 0 && !arguments) return GAME_STATUS_INVALID_ARGUMENT;
  if (argument_bytes > GAME_ARGUMENTS_MAX_BYTES) {
    report("game_create_v2", "the arguments are too long");
    return GAME_STATUS_INVALID_ARGUMENT;
  }
  if (config->struct_size != sizeof *config || !versionfits(config->abi_version, 5))
    return GAME_STATUS_ABI_MISMATCH;
  if (config->viewport_width == 0 || config->viewport_height == 0)
    return GAME_STATUS_INVALID_ARGUMENT;
  // The test for finite numbers is needed beside the comparison, because NaN <= 0 is false and
  // would let a NaN through.
  for (float scale : {config->pixel_density, config->display_scale})
    if (!std::isfinite(scale) || scale <= 0) return GAME_STATUS_INVALID_ARGUMENT;
  if (!reservedfree(*config)) return GAME_STATUS_INVALID_ARGUMENT;
  auto split = splitarguments({arguments, argument_bytes});
  if (!split) return GAME_STATUS_INVALID_ARGUMENT;

  runtime::HostConfig host{
      .Capabilities = game_capabilities_until(config->abi_version, config->host_capabilities),
      .WindowWidth = config->window_width,
      .WindowHeight = config->window_height,
      .PixelWidth = config->pixel_width,
      .PixelHeight = config->pixel_height,
      .PixelDensity = config->pixel_density,
      .DisplayScale = config->display_scale,
      .DisplayWidth = config->display_width,
      .DisplayHeight = config->display_height,
      .Args = std::move(*split)};
  return create("game_create_v2", config->seed, config->viewport_width, config->viewport_height,
                &host, game);
} catch (...) {
  return fault(nullptr);
}

GameStatus game_destroy(uint64_t game) {
  // The pointer held here keeps the entry alive until all its parts are closed.
  std::shared_ptr<Entry> entry = removegame(game);
  if (!entry) return GAME_STATUS_INVALID_HANDLE;
  // The instance is closed whatever the others say: its tasks may wait for an answer that now
  // nobody can send.
  GameStatus status = GAME_STATUS_OK;
  // Ends one part under its own try, so that an exception in it does not keep the next part from
  // being closed. Each error is reported, but the first failure decides the status: if both the
  // assets and the instance fail, the caller gets the status of the assets.
  auto close = [&](auto&& part) {
    GameStatus end;
    try {
      Err err = part();
      if (err) report("game_destroy", err.text());
      end = err ? GAME_STATUS_GAME_ERROR : GAME_STATUS_OK;
    } catch (...) {
      end = fault(nullptr);
    }
    if (status == GAME_STATUS_OK) status = end;
  };
  // The comma supplies an empty error, so this part can fail only by throwing.
  close([&] { return withdrawtables(*entry), Err(); });
  if (entry->assets) close([&] { return entry->assets->Close(); });
  close([&] { return entry->instance->Close(); });
  return status;
}

GameStatus game_submit_input(uint64_t game, const GameInputV1* events, uint32_t count) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    if (count > GAME_INPUT_MAX_EVENTS)
      return {GAME_STATUS_INVALID_ARGUMENT, "input event count exceeds bridge limit"};
    if (count > 0 && !events)
      return {GAME_STATUS_INVALID_ARGUMENT, "null events with nonzero count"};
    // The events gather in a local list. If the third of three is bad, the return drops the first
    // two with it and the game sees none.
    std::vector<InputEvent> batch;
    batch.reserve(count);
    for (const GameInputV1& in : std::span(events, count)) {
      if (in.struct_size != sizeof in)
        return {GAME_STATUS_ABI_MISMATCH, "input struct size mismatch"};
      std::optional<InputEvent> event = toinput(in);
      if (!event) return outcome(runtime::ErrInvalidInput, GAME_STATUS_INVALID_ARGUMENT);
      batch.push_back(*event);
    }
    return delivered(entry.instance->Input(std::move(batch)), runtime::ErrInvalidInput);
  });
}

GameStatus game_submit_raw_input_v1(uint64_t game, const GameRawInputV1* events, uint32_t count,
                                    const uint8_t* payload, uint32_t payload_bytes) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    // Asked before the buffers are looked at, so a game without raw input answers
    // GAME_STATUS_UNSUPPORTED even to bad arguments.
    if (!(entry.caps & GAME_CAPABILITY_RAW_INPUT))
      return {GAME_STATUS_UNSUPPORTED, "bridge has no raw input capability"};
    if (count > GAME_RAW_INPUT_MAX_EVENTS || payload_bytes > GAME_TRANSFER_MAX_PAYLOAD_BYTES ||
        (count > 0 && !events) || (payload_bytes > 0 && !payload))
      return {GAME_STATUS_INVALID_ARGUMENT, "bad raw input buffers"};

    std::string_view payloads(reinterpret_cast<const char*>(payload), payload_bytes);
    std::vector<RawInput> batch;
    batch.reserve(count);
    for (const GameRawInputV1& in : std::span(events, count)) {
      if (in.struct_size != sizeof in)
        return {GAME_STATUS_ABI_MISMATCH, "raw input struct size mismatch"};
      // Added in 64 bits: in 32, an offset of 4294967295 with 2 bytes would wrap to 1 and seem to
      // fit. The test also keeps the offset within the payload, beyond which substr would throw.
      bool inside = uint64_t(in.payload_offset) + in.payload_bytes <= payload_bytes;
      if (!inside || !reservedfree(in))
        return outcome(runtime::ErrInvalidRawInput, GAME_STATUS_INVALID_ARGUMENT);
      batch.push_back(torawinput(in, payloads.substr(in.payload_offset, in.payload_bytes)));
      // Validated right after its conversion, so the first bad record in the batch decides the
      // error.
      if (Err err = ValidateRawInput(batch.back()))
        return outcome(err, GAME_STATUS_INVALID_ARGUMENT);
    }
    return delivered(entry.instance->RawInput(std::move(batch)), runtime::ErrInvalidRawInput);
  });
}

GameStatus game_lifecycle(uint64_t game, const GameLifecycleV1* event) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    if (!event) return {GAME_STATUS_INVALID_ARGUMENT, "null lifecycle event"};
    if (event->struct_size != sizeof *event)
      return {GAME_STATUS_ABI_MISMATCH, "lifecycle struct size mismatch"};
    // A safe area event carries two values in the first two reserved words, which is why the test
    // for free words below applies to the other kinds only.
    bool safearea = event->kind == GAME_LIFECYCLE_SAFE_AREA;
    if (safearea && !(entry.caps & GAME_CAPABILITY_VIRTUAL_SAFE_AREA))
      return {GAME_STATUS_INVALID_ARGUMENT,
              "lifecycle safe area for a bridge without the virtual safe area capability"};
    if (!safearea && !reservedfree(*event))
      return {GAME_STATUS_INVALID_ARGUMENT, "invalid lifecycle event"};
    // The kind is cast unchecked, and errors from Lifecycle are answered as an invalid argument.
    // For kinds other than the safe area the last two values are zero, as tested above.
    runtime::LifecycleEvent e{runtime::LifecycleKind(event->kind), event->viewport_width,
                              event->viewport_height, event->reserved[0], event->reserved[1]};
    return outcome(entry.instance->Lifecycle(e), GAME_STATUS_INVALID_ARGUMENT);
  });
}

GameStatus game_update(uint64_t game) {
  return ongame(game, [](Entry& entry) { return outcome(entry.instance->Update()); });
}
