// A game that does what each test wants, and keeps what it gets.
#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "api/runtime/runtime.h"

namespace runtime {

// Offers every optional interface, so an Instance finds all of them. Input is recorded by
// replacing the last batch, and what the game hands over is emptied by draining it.
struct Player : Game,
                HostConfigurable,
                RawInputHandler,
                HostRequestSource,
                FramebufferSource,
                SkinnedMeshSource,
                TextureSource,
                AudioEventSource,
                AudioServiceGame {
  HostConfig config;
  Host host{~0ull};
  Framebuffer screen{5, PixelXRGB8888};
  // The first entry is null, so that readers of the list meet a gap.
  Framebuffer* screens[2] = {nullptr, &screen};
  std::vector<InputEvent> input;
  std::vector<RawInput> raw;
  LifecycleEvent lifecycle;
  std::vector<SkinnedMesh> skinnedmeshes;
  std::vector<GameTexture> textures;
  std::vector<AudioEvent> sounds;
  std::function<Err(RenderWriter&)> draw = [](auto&) { return Err(); };
  // Not of ConfigureHost, Init, Render or Close: Render returns what draw returns, and the others
  // have results of their own.
  Err answer;  // of every operation
  int closed = 0;

  Err ConfigureHost(const HostConfig& c) override {
    config = c;
    return {};
  }
  Err Init(uint64_t seed, uint32_t, uint32_t) override {
    return seed == 13 ? base::errorf("bad luck") : Err();
  }
  Err HandleInput(std::span<const InputEvent> events) override {
    // Copies the events, as the span need not outlive the call. An empty batch clears the list,
    // which lets a test see that it arrived.
    input.assign(events.begin(), events.end());
    return answer;
  }
  Err HandleRawInput(std::span<const RawInput> events) override {
    raw.assign(events.begin(), events.end());
    return answer;
  }
  Err HandleLifecycle(const LifecycleEvent& e) override {
    lifecycle = e;
    return answer;
  }
  Err Update() override { return answer; }
  Err Render(RenderWriter& frame) override { return draw(frame); }
  Err Close() override {
    ++closed;
    return {};
  }
  Host* HostRequests() override { return &host; }
  std::span<Framebuffer* const> Framebuffers() override { return screens; }
  std::vector<SkinnedMesh> DrainSkinnedMeshes() override {
    // Leaves an empty list behind, so a mesh is handed over once and not again at the next Update.
    return std::exchange(skinnedmeshes, {});
  }
  std::vector<GameTexture> DrainTextures() override { return std::exchange(textures, {}); }
  std::vector<AudioEvent> DrainAudio() override { return std::exchange(sounds, {}); }
  Err InitializeAudioService(std::string_view) override { return answer; }
  Err ReopenAudioService() override { return answer; }
  Err SuspendAudioService(bool) override { return answer; }
};

// Shares ownership with the Instance, so tests can still read the game after it is closed. The
// next newplayer lets go of it.
inline std::shared_ptr<Player> player;  // the last one made
inline std::shared_ptr<Game> newplayer() { return player = std::make_shared<Player>(); }

}  // namespace runtime
