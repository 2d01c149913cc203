// One running game, as the bridge drives it: checks what comes from the host, puts
// events in order, hands answers to the tasks that wait, and keeps what the game gives
// until the host fetches it.
//
// Not thread-safe: the host's thread calls it, one operation at a time. After Close
// every operation fails with ErrClosed. Errors of the game are passed on unchanged, and
// leave the instance usable.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "api/runtime/frame.h"
#include "api/runtime/runtime.h"

namespace runtime {

inline constexpr base::ErrorValue ErrClosed{"runtime instance is closed"};
inline constexpr base::ErrorValue ErrInvalidInput{"invalid input event"};
inline constexpr base::ErrorValue ErrInvalidSafeArea{
    "invalid lifecycle event: the safe area must be a non-empty rectangle inside the virtual "
    "screen"};

inline constexpr size_t kMaxAudioEvents = 64;  // waiting for the host; the surplus is dropped

class Instance {
 public:
  // Makes the game and starts it. A host of the first generation gives no config. When
  // the game refuses, it is closed and its error returned.
  static Result<std::unique_ptr<Instance>> New(Factory factory, uint64_t seed, uint32_t width,
                                               uint32_t height, const HostConfig* config);

  Err Input(std::vector<InputEvent> events);
  Err RawInput(std::vector<runtime::RawInput> events);
  Err Lifecycle(const LifecycleEvent& event);
  Err Update();  // one fixed step

  // Makes the game draw a frame, and gives its commands. They and the tables that they
  // point into stay readable until the next frame is drawn to its end.
  Result<std::span<const RenderCommand>> Render();
  const RenderTables& Tables() const { return frames_[shown_].Tables(); }  // of the last good frame

  Result<size_t> AudioEventCount() const;
  Result<std::vector<AudioEvent>> DrainAudio(size_t capacity);  // all, or none and an error
  Result<Taken> TakeHostRequests(size_t maxCount, size_t maxBytes);
  Result<std::span<Framebuffer* const>> Framebuffers();

  // What the game handed over and the host has not taken yet, in the order of arrival; one
  // entry an ID. The list is good until the next call. Taking what is not there does nothing.
  Result<std::span<const SkinnedMesh>> PendingSkinnedMeshes() const;
  Err TakeSkinnedMesh(uint32_t id);
  Result<std::span<const GameTexture>> PendingTextures() const;
  Err TakeTexture(uint32_t id);

  AudioServiceGame* AudioService() const { return audioservice_; }  // null when the game has none

  Err Close();

 private:
  Instance(std::shared_ptr<Game> game, uint32_t width, uint32_t height);
  Err collectSkinnedMeshes();
  Err collectTextures();
  Host* host() const { return requests_ ? requests_->HostRequests() : nullptr; }

  std::shared_ptr<Game> game_;
  // The same object, where it offers more than a Game; else null.
  RawInputHandler* const rawinput_;
  HostRequestSource* const requests_;
  FramebufferSource* const framebuffers_;
  SkinnedMeshSource* const skinnedmeshes_;
  TextureSource* const textures_;
  AudioEventSource* const audioevents_;
  AudioServiceGame* const audioservice_;

  uint32_t width_, height_;  // the viewport that the game last accepted
  // Waiting for the host.
  std::vector<SkinnedMesh> pendingskinnedmeshes_;
  std::vector<GameTexture> pendingtextures_;
  std::vector<AudioEvent> audio_;
  MeshShapes shapes_;  // of all meshes that the game has handed over and not released
  std::array<Frame, 2> frames_{Frame(shapes_),
                               Frame(shapes_)};  // one is shown while the game draws the other
  size_t shown_ = 0;
  bool closed_ = false;
};

// Whether a host with these capabilities can play them all.
Err CheckAudioEvents(std::span<const AudioEvent> events, uint64_t capabilities);

}  // namespace runtime
