// The coarse input of a frame: what a simple game wants to know of keys, mouse, fingers and
// gamepads. Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "api/include/game_api.h"
#include "native/input/game_events.h"
#include "native/input/steering.h"

namespace game_runtime {

class GameInput {
 public:
  // The capabilities of both sides decide what is sent.
  GameInput(uint64_t core, uint64_t host);
  GameInput(const GameInput&) = delete;
  ~GameInput();

  void Translate(const SDL_Event& event, SDL_Window* window, SDL_Renderer* renderer);
  void Steer(SDL_Window* window);  // once a frame, after the events
  void Release();                  // all that is held; nobody will see it let go

  std::span<const GameInputV1> records() const { return records_; }
  void Clear() { records_.clear(); }

 private:
  void Push(const Input& input);
  void Key(const SDL_Event& event);
  void Move(const SDL_Event& event, std::optional<SDL_FPoint> place);
  void Mouse(const SDL_Event& event, SDL_Renderer* renderer);
  void Finger(const SDL_Event& event, SDL_Window* window, SDL_Renderer* renderer);
  void Gamepad(const SDL_Event& event);

  const bool pointer_motion_, steers_;
  uint64_t sequence_ = 1;  // of the next record of the run
  std::vector<GameInputV1> records_;
  DesktopInputState desktop_;
  SteeringState steering_;
  std::vector<SDL_Gamepad*> pads_;
};

}  // namespace game_runtime
