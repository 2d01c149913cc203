// What the host fetches from a running game: requests, framebuffers, sounds, assets.
//
// A call that finds too little room says how much is needed and takes nothing.

#include <algorithm>
#include <functional>
#include <iterator>

#include "cbridge/frame.h"

namespace cbridge {
namespace {

using runtime::Framebuffer;

// `offset` counts from the start of the host's payload buffer, and the caller moves it on from
// request to request. The size fits 32 bits because the requests were taken against a 32-bit
// payload capacity.
GameHostRequestV1 torecord(const runtime::HostRequest& r, uint32_t offset) {
  return {.struct_size = sizeof(GameHostRequestV1),
          .kind = r.Kind,
          .request_id = r.RequestID,
          .flags = r.Flags,
          .x = r.X,
          .y = r.Y,
          .width = r.Width,
          .height = r.Height,
          .value = r.Value,
          .format = r.Format,
          .payload_offset = offset,
          .payload_bytes = uint32_t(r.Payload.size()),
          .reserved = {}};
}

// Carries only the number of dirty rectangles. The rectangles themselves are fetched with
// game_framebuffer_dirty_v1.
GameFramebufferInfoV1 torecord(const runtime::FramebufferInfo& f) {
  return {.struct_size = sizeof(GameFramebufferInfoV1),
          .surface_id = f.ID,
          .generation = f.Generation,
          .format = f.Format,
          .width = uint32_t(f.Width),
          .height = uint32_t(f.Height),
          .flags = f.Flags,
          .layer = f.Layer,
          .dest_x = f.DestX,
          .dest_y = f.DestY,
          .dest_width = f.DestW,
          .dest_height = f.DestH,
          .dirty_count = uint32_t(f.DirtyCount),
          .reserved = {}};
}

// Calls fn with the game's framebuffers.
template <class F>
Outcome withframebuffers(Entry& entry, F&& fn) {
  // The capability is tested before the game is asked, and `fn` runs only when the game has given
  // its list. An error from the game becomes the outcome instead.
  if (!(entry.caps & GAME_CAPABILITY_FRAMEBUFFERS))
    return {GAME_STATUS_UNSUPPORTED, "bridge has no framebuffers"};
  auto all = entry.instance->Framebuffers();
  return all ? fn(*all) : outcome(all.err());
}

// Calls fn with one of them.
template <class F>
Outcome withframebuffer(Entry& entry, uint32_t id, F&& fn) {
  // The list may contain null entries, which are passed over. Should two framebuffers share an id,
  // the first one is used.
  return withframebuffers(entry, [&](std::span<Framebuffer* const> all) -> Outcome {
    for (Framebuffer* one : all)
      if (one && one->ID() == id) return fn(*one);
    return {GAME_STATUS_NOT_FOUND, fmt::format("no framebuffer {}", id)};
  });
}

// Calls fn with the game's own sound service.
template <class F>
Outcome withaudioservice(Entry& entry, F&& fn) {
  // Both the declared capability and an actual service are needed. If either is missing, the host
  // gets the same answer and `fn` is not called.
  runtime::AudioServiceGame* service = entry.instance->AudioService();
  if (!(entry.caps & GAME_CAPABILITY_AUDIO_SERVICE) || !service) return {GAME_STATUS_UNSUPPORTED};
  return fn(*service);
}

// Keeps a missing asset apart from other failures, so the host can tell a wrong id from a read
// that went wrong.
Outcome assetoutcome(const Err& err) {
  return outcome(
      err, is(err, runtime::ErrAssetNotFound) ? GAME_STATUS_NOT_FOUND : GAME_STATUS_GAME_ERROR);
}

}  // namespace
}  // namespace cbridge

using namespace cbridge;

GameStatus game_host_requests_v1(uint64_t game, GameHostRequestV1* out, uint32_t capacity,
                                 uint32_t* required, uint8_t* payload, uint32_t payload_capacity,
                                 uint32_t* required_payload) {
  // Tested before the game is looked up, because both are written even when the call ends with too
  // little room.
  if (!required || !required_payload) return GAME_STATUS_INVALID_ARGUMENT;
  return ongame(game, [&](Entry& entry) -> Outcome {
    // The constant is a set of capabilities, and having one of them is enough.
    if (!(entry.caps & GAME_CAPABILITIES_WITH_REQUESTS))
      return {GAME_STATUS_UNSUPPORTED, "bridge makes no host requests"};
    if ((capacity > 0 && !out) || (payload_capacity > 0 && !payload))
      return {GAME_STATUS_INVALID_ARGUMENT, "null host request buffer with nonzero capacity"};
    // Both capacities are judged together, before anything is copied. The counts are stored ahead
    // of the test of `ok`, so after a refusal the host knows how large both buffers must be. Null
    // buffers with zero capacities are therefore a way to ask for the sizes.
    auto taken = entry.instance->TakeHostRequests(capacity, payload_capacity);
    if (!taken) return outcome(taken.err());
    *required = uint32_t(taken->count);
    *required_payload = uint32_t(taken->bytes);
    if (!taken->ok) return {GAME_STATUS_BUFFER_TOO_SMALL, "host request buffer too small"};
    uint32_t offset = 0;
    // The payloads are packed end to end without separators. Lengths of 5, 0 and 3 get the offsets
    // 0, 5 and 5, and 8 bytes are written; an empty payload shares its offset with the next one.
    for (const runtime::HostRequest& request : taken->requests) {
      *out++ = torecord(request, offset);
      offset +=
          request.Payload.copy(reinterpret_cast<char*>(payload) + offset, request.Payload.size());
    }
    return {};
  });
}

GameStatus game_framebuffers_v1(uint64_t game, GameFramebufferInfoV1* out, uint32_t capacity,
                                uint32_t* required) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  return ongame(game, [&](Entry& entry) {
    return withframebuffers(entry, [&](std::span<Framebuffer* const> all) {
      // Null entries are dropped before the list is counted, so they take no room in the host's
      // buffer, and Info() below is not called on a null pointer.
      std::vector<Framebuffer*> present;
      std::copy_if(all.begin(), all.end(), std::back_inserter(present), std::identity());
      return give(present, out, capacity, required, "framebuffer info buffer too small",
                  "null framebuffer info buffer",
                  [](const Framebuffer* one) { return torecord(one->Info()); });
    });
  });
}

GameStatus game_framebuffer_dirty_v1(uint64_t game, uint32_t id, GameRectV1* out, uint32_t capacity,
                                     uint32_t* required, uint32_t* generation) {
  if (!required || !generation) return GAME_STATUS_INVALID_ARGUMENT;
  return ongame(game, [&](Entry& entry) -> Outcome {
    // This has to come before TakeDirty: once the rectangles are taken, a refusal for a null
    // buffer would lose them.
    if (capacity > 0 && !out)
      return {GAME_STATUS_INVALID_ARGUMENT, "null rectangle buffer with nonzero capacity"};
    return withframebuffer(entry, id, [&](Framebuffer& framebuffer) -> Outcome {
      // The count and the generation are stored even if the room is too small. The host passes a
      // generation back when it copies pixels, which is how an outdated copy is noticed.
      runtime::Dirty dirty = framebuffer.TakeDirty(capacity);
      *required = uint32_t(dirty.count);
      *generation = dirty.generation;
      if (!dirty.ok) return {GAME_STATUS_BUFFER_TOO_SMALL, "dirty rectangle buffer too small"};
      for (const runtime::Rect& r : dirty.rects)
        *out++ = {int32_t(r.X), int32_t(r.Y), int32_t(r.W), int32_t(r.H)};
      return {};
    });
  });
}

GameStatus game_framebuffer_copy_v1(uint64_t game, uint32_t id, uint32_t generation,
                                    const GameRectV1* rect, uint8_t* pixels, uint32_t pitch,
                                    uint64_t capacity) {
  // Zero capacity is an error here, unlike in the calls that return lists, where it can serve to
  // ask for the size.
  if (!rect || !pixels || capacity == 0 || capacity > GAME_PIXELS_MAX_BYTES)
    return GAME_STATUS_INVALID_ARGUMENT;
  return ongame(game, [&](Entry& entry) {
    return withframebuffer(entry, id, [&](Framebuffer& framebuffer) {
      runtime::Rect r{rect->x, rect->y, rect->width, rect->height};
      Err err = framebuffer.CopyRect(generation, r, {pixels, capacity}, pitch);
      // An outdated generation gets the same status as an unknown id, so the host must look at the
      // framebuffers again. Other errors are put down to the arguments, such as the rectangle, the
      // pitch or the buffer.
      bool stale = is(err, runtime::ErrStaleFramebuffer);
      return outcome(err, stale ? GAME_STATUS_NOT_FOUND : GAME_STATUS_INVALID_ARGUMENT);
    });
  });
}

GameStatus game_audio_events_v1(uint64_t game, GameAudioEventV1* out, uint32_t capacity,
                                uint32_t* required) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  return ongame(game, [&](Entry& entry) -> Outcome {
    // Counting and draining are separate steps, so that a small buffer costs no events: with 3
    // waiting and room for 2, `required` becomes 3 and nothing is drained. A null buffer is
    // accepted as long as no event is waiting.
    auto count = entry.instance->AudioEventCount();
    if (!count) return outcome(count.err());
    *required = uint32_t(*count);
    if (capacity < *count) return {GAME_STATUS_BUFFER_TOO_SMALL, "audio event buffer too small"};
    if (*count > 0 && !out)
      return {GAME_STATUS_INVALID_ARGUMENT, "null audio buffer with nonzero event count"};
    // The drain is given the host's capacity because the loop below writes a record for each event
    // without testing the room again.
    auto events = entry.instance->DrainAudio(capacity);
    if (!events) return outcome(events.err());
    // The whole list is checked before the first record is written, so a bad event leaves the
    // host's buffer untouched.
    if (Err err = runtime::CheckAudioEvents(*events, entry.caps)) return outcome(err);
    for (const runtime::AudioEvent& e : *events)
      *out++ = {sizeof *out, e.Kind, e.SoundID, e.LoopID, e.Volume, 0};
    return {};
  });
}

GameStatus game_audio_service_initialize_v1(uint64_t game, const char* path, uint32_t path_bytes) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    // The path is passed on by its length and needs no NUL at its end.
    if (!path || path_bytes == 0 || path_bytes > GAME_AUDIO_PATH_MAX_BYTES)
      return {GAME_STATUS_INVALID_ARGUMENT};
    // After a failure the host plays the sounds itself, as it does without the service.
    return withaudioservice(entry, [&](runtime::AudioServiceGame& service) {
      return outcome(service.InitializeAudioService({path, path_bytes}), GAME_STATUS_UNSUPPORTED);
    });
  });
}

GameStatus game_audio_service_suspend_v1(uint64_t game, uint32_t suspend) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    // Only 0 and 1 are accepted; another number is refused rather than read as true.
    if (suspend > 1) return {GAME_STATUS_INVALID_ARGUMENT};
    return withaudioservice(entry, [&](runtime::AudioServiceGame& service) {
      return outcome(service.SuspendAudioService(suspend == 1));
    });
  });
}

GameStatus game_audio_service_reopen_v1(uint64_t game) {
  return ongame(game, [](Entry& entry) {
    return withaudioservice(entry, [](runtime::AudioServiceGame& service) {
      return outcome(service.ReopenAudioService());
    });
  });
}

GameStatus game_asset_open_v1(uint64_t game, uint32_t id, GameAssetInfoV1* info, uint64_t* asset) {
  // The host must fill in struct_size before the call, although the rest of `info` is output. A
  // wrong size counts as an invalid argument here, not as the ABI mismatch that the input calls
  // report.
  if (!info || !asset || info->struct_size != sizeof *info) return GAME_STATUS_INVALID_ARGUMENT;
  return ongame(game, [&](Entry& entry) -> Outcome {
    if (!entry.assets) return {GAME_STATUS_UNSUPPORTED, "asset filesystem is not configured"};
    // `info` and `asset` are written only after a successful open.
    auto open = entry.assets->Open(id);
    if (!open) return assetoutcome(open.err());
    *info = {sizeof *info, open->id, open->size, 0, 0};
    *asset = open->handle;
    return {};
  });
}

GameStatus game_asset_read_v1(uint64_t game, uint64_t asset, uint8_t* buffer, uint32_t capacity,
                              uint32_t* bytes_read) {
  // Reading zero bytes is allowed, even with a null buffer. A refusal at this point leaves
  // `*bytes_read` as it was.
  if (!bytes_read || capacity > GAME_ASSET_MAX_READ_BYTES || (capacity > 0 && !buffer))
    return GAME_STATUS_INVALID_ARGUMENT;
  *bytes_read = 0;
  // The count is already 0 by now, so it stays 0 on every failure from here on, including a bad
  // game handle.
  return ongame(game, [&](Entry& entry) -> Outcome {
    if (!entry.assets) return {GAME_STATUS_UNSUPPORTED};
    runtime::AssetRead read = entry.assets->Read(asset, {buffer, capacity});
    if (read.err) return assetoutcome(read.err);
    *bytes_read = uint32_t(read.count);
    return {};
  });
}

GameStatus game_asset_close_v1(uint64_t game, uint64_t asset) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    if (!entry.assets) return {GAME_STATUS_UNSUPPORTED};
    // A failed close is answered with GAME_STATUS_NOT_FOUND whatever the error, while open and
    // read sort theirs through assetoutcome.
    return outcome(entry.assets->CloseFile(asset), GAME_STATUS_NOT_FOUND);
  });
}
