// A frame takes what has happened, lets the core make as many steps as time has passed, and
// draws when something has changed. Then it sleeps until the next step is due, so a quiet
// program costs next to nothing. Events do not end that sleep: the core gets them with its
// next step in any case, and a fast mouse would keep the program awake.
//
// Only the first step of a frame gets its input; the others make up for lost time.
//
// In the background nothing is drawn and no step is made, but the core's tasks run on, and
// their requests are still served as far as that can be done unseen.

#include "native/loop.h"

#include <fmt/format.h>

#include <new>
#include <optional>

#include "native/capabilities.h"
#include "native/closing.h"
#include "native/platform.h"
#include "native/render/framebuffer_store.h"
#include "native/render/pixels.h"
#include "native/render/render_commands.h"
#include "native/render/texture_store.h"
#include "native/requests/applier.h"
#include "native/sdl_failure.h"

namespace game_runtime {

// Moves data between SDL, the host and the core, one Frame() after another. Answers and SDL events
// gather as records in input_ and host_.batch, Steps() hands them to the core, and each step then
// fetches the sounds and requests that the core has made. Changed() weighs the result, and either
// Show() draws and sleeps or Rest() waits in the background. Two flags tie the stages together:
// running_, which Stop() and Need() can only clear, and redraw_, which collects reasons for a new
// picture until Show() resets it.
constexpr int kBackgroundWaitMs = 100;

Loop::Loop(Host& host)
    : host_(host),
      source_(host.game),
      input_(host.agreed.core, host.agreed.host),
      clock_(StepClock::Clock::now()),
      reporters_(host),
      awaits_foreground_(host.agreed.background_launch) {
  // The callback holds this Loop, so it must not outlive it; the destructor clears it.
  gAppEvents = [this](const SDL_Event& event) { AppEvent(event); };
  if (!host_.applier) return;
  // Draws the frame afresh without presenting it, because SDL does not keep the contents of the
  // back buffer after a present.
  host_.applier->SetReadback([this](const SDL_Rect& rect, std::vector<uint8_t>& pixels) {
    return Draw(false) && ReadWindowPixels(host_.renderer, rect, pixels);
  });
  host_.applier->SetInsetsInjector(
      [this](const GameRawInputV1& record) { reporters_.Inject(record); });
  // ShowExternally() uses host_.framebuffers without a test. It is reached only through the
  // callback set here or once an external display is shown, which needs that callback first.
  if (host_.framebuffers && host_.Both(SendsExternalDisplays)) {
    host_.framebuffers->SetCopyObserver(
        [this](const auto&... copied) { external_.Copy(source_, copied...); });
    host_.applier->SetSurfaceDisplay(
        [this](uint32_t surface, uint32_t display) { ShowExternally(surface, display); });
    host_.applier->SetExternalReadback([this](const SDL_Rect& rect, std::vector<uint8_t>& pixels) {
      return external_.Readback(rect, pixels);
    });
  }
  ReplayRequests("while headless");
}

Loop::~Loop() {
  gAppEvents = nullptr;
  if (host_.framebuffers) host_.framebuffers->SetCopyObserver(nullptr);
}

// The try block spans the whole function, so a std::bad_alloc from any frame ends the run through
// host_.Fail(). Other exceptions pass through.
void Loop::Run() try {
  if (host_.agreed.background_launch) {
    if (!host_.agreed.events_only)
      fmt::print(stderr,
                 "Launched in the background: nothing is drawn until the app comes to the "
                 "foreground\n");
    // The made-up event takes the same path as a real one. Rest() sends its counterpart when the
    // app comes to the foreground.
    AppEvent({.type = SDL_EVENT_DID_ENTER_BACKGROUND});
  }
  while (running_) Frame();
} catch (const std::bad_alloc&) {
  fmt::print(stderr, "Could not allocate what a frame needs\n");
  host_.Fail();
}

void Loop::Frame() {
  // Comes before the steps, so that answers already there travel in the same batch as this frame's
  // events.
  if (host_.applier) host_.applier->CollectAnswers(host_.batch);
  TakeEvents();
  if (running_) ReplayRequests("for the foreground");
  if (running_) input_.Steer(host_.window);
  host_.remote.Drain(host_.batch);
  // Ahead of Steps(), so that the core makes its steps with the size that the picture will have.
  if (running_) FitViewport();
  if (running_) Need(reporters_.Poll());
  // Poll() has just run, so a display that has been unplugged is missed here, and its surface
  // returns to the window before the next picture.
  if (external_.Shown() && !reporters_.FindDisplay(external_.Display())) ShowExternally(0, 0);
  Steps();
  if (!running_) return;

  // Asked in the background as well, since it also syncs the framebuffers and takes the applier's
  // wish for a redraw. The answer is dropped there, and Rest() sets redraw_ instead.
  bool draw = Changed();
  if (!InBackground())
    Show(draw);
  else
    Rest();
}

bool Loop::InBackground() const {
  return SDL_GetAtomicInt(&gBackground) || host_.pause.Background();
}

// ---- events ----

void Loop::TakeEvents() {
  SDL_Event event;
  while (SDL_PollEvent(&event)) {
    // An event that the system keeps is neither translated nor dispatched, and cannot close the
    // program.
    if (host_.Both(SendsRemote) && RemoteFiltersEvent(event)) continue;
    if (host_.Core(GAME_CAPABILITY_RAW_INPUT)) TranslateRaw(event);
    // Stop() does not leave the loop: this event is still dispatched and the queue is emptied.
    // Frame() looks at running_ afterwards.
    if (CloseActionFor(event, BridgeDecidesClose(host_.agreed.core)) == CloseAction::kQuit) Stop();
    Dispatch(event);
  }
}

void Loop::TranslateRaw(const SDL_Event& event) {
  bool touch = host_.Both(SendsTouchInput);
  // TranslateRawEvent() has to stand first in the condition. With touch in front, a core without
  // touch input would lose its raw records. The marking follows at once, before the other
  // translators add to the batch.
  if (TranslateRawEvent(event, host_.window, host_.batch) && touch)
    MarkTouchMouse(event, host_.batch);
  if (touch) TranslateTouchEvent(event, host_.window, touches_, host_.batch);
  if (host_.Both(SendsTextEditing)) TranslateTextEditing(event, host_.window, host_.batch);
  if (host_.Both(SendsPinch)) TranslatePinch(event, host_.window, host_.batch);
  reporters_.Translate(event);
}

void Loop::Dispatch(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_TERMINATING:
      Stop();
      break;
    case SDL_EVENT_LOW_MEMORY:
    case SDL_EVENT_WILL_ENTER_BACKGROUND:
    case SDL_EVENT_DID_ENTER_BACKGROUND:
    case SDL_EVENT_WILL_ENTER_FOREGROUND:
    case SDL_EVENT_DID_ENTER_FOREGROUND:
    case SDL_EVENT_WINDOW_FOCUS_GAINED:
    case SDL_EVENT_WINDOW_FOCUS_LOST:
      AppEvent(event);
      break;
    case SDL_EVENT_WINDOW_SHOWN:
    case SDL_EVENT_WINDOW_EXPOSED:
    case SDL_EVENT_WINDOW_RESIZED:
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      redraw_ = true;
      break;
    case SDL_EVENT_AUDIO_DEVICE_ADDED:
    case SDL_EVENT_AUDIO_DEVICE_REMOVED:
      host_.sound.DeviceChanged(event.adevice);
      break;
    // SDL keeps the textures here but the contents of render targets are lost, so refilling them
    // is enough.
    case SDL_EVENT_RENDER_TARGETS_RESET:
      if (host_.framebuffers) host_.framebuffers->ReloadAll();
      redraw_ = true;
      break;
    // All textures are lost with the device, so each owner makes its own again. A failure with the
    // game's textures is only printed, and the run goes on.
    case SDL_EVENT_RENDER_DEVICE_RESET:
      if (host_.framebuffers) host_.framebuffers->Recreate();
      host_.commands->Recreate();
      if (Err err = host_.textures->RecreateGameTextures()) fmt::print(stderr, "{}\n", err.text());
      redraw_ = true;
      break;
    default:
      input_.Translate(event, host_.window, host_.renderer);
  }
}

void Loop::AppEvent(const SDL_Event& event) {
  // Low memory changes nothing about the pause, so it goes straight to the core and skips the
  // rest.
  if (event.type == SDL_EVENT_LOW_MEMORY)
    return Need(host_.SendLifecycle(GAME_LIFECYCLE_LOW_MEMORY, "game_lifecycle(low memory)"));

  // WatchBackground() takes a pointer to an event that is not const, hence the copy. It is called
  // by hand because the events made up in Run() and Rest() never pass through SDL.
  SDL_Event copy = event;
  WatchBackground(nullptr, &copy);
  PauseState::Action action = host_.pause.Event(event);
  if (action.paused) {
    host_.sound.Suspend(true);
    Need(host_.SendLifecycle(GAME_LIFECYCLE_PAUSE, "game_lifecycle(pause)"));
  }
  if (action.resumed) {
    host_.sound.Suspend(false);
    Need(host_.SendLifecycle(GAME_LIFECYCLE_RESUME, "game_lifecycle(resume)"));
    clock_.Restart(StepClock::Clock::now());  // the pause is not made up for
    redraw_ = true;
  }
  if (action.release_input) input_.Release();
}

// Tells the applier where we are, and lets it do what had to wait.
void Loop::ReplayRequests(const char* since) {
  if (!host_.applier) return;
  bool background = InBackground();
  // The applier still has the state of the last call, so this is true only on the way from
  // background to foreground. It must be read before SetBackground() overwrites it.
  if (host_.applier->Background() && !background && (handled_ || kept_)) {
    fmt::print(stderr,
               "In the background: {} host request(s) handled at once, {} kept for the "
               "foreground\n",
               handled_, kept_);
    handled_ = kept_ = 0;
  }
  // Must come before ApplyKept(), which would otherwise judge the kept requests by the old state.
  host_.applier->SetBackground(background);
  if (size_t applied = host_.applier->ApplyKept(host_.batch))
    fmt::print(stderr, "Applied {} host request(s) kept {}\n", applied, since);
}

void Loop::FitViewport() {
  VirtualSize wanted = WantedViewport(host_);
  if (wanted == host_.viewport) return;
  // The core hears of the new size only after SetViewport() has succeeded. If either fails, the
  // run ends.
  Need(SetViewport(host_, wanted) &&
       host_.SendLifecycle(GAME_LIFECYCLE_VIEWPORT_CHANGED, "game_lifecycle(viewport)", wanted));
  redraw_ = true;
}

// Without such a display the surface is in the window again.
void Loop::ShowExternally(uint32_t surface, uint32_t display) {
  // Everything is first put back into the window. The surface leaves it only after Show() has
  // succeeded, so a failure does not leave it nowhere.
  external_.Hide();
  host_.framebuffers->ShowElsewhere(0);
  redraw_ = true;
  const ExternalDisplayInfo* found = reporters_.FindDisplay(display);
  if (!found || !external_.Show(surface, *found)) return;
  host_.framebuffers->ShowElsewhere(surface);
  // The observer reports only copies still to come. A surface that no longer changes would stay
  // empty there, so the whole of it, from 0, 0 to its width and height, is copied now.
  if (const GameFramebufferInfoV1* info = host_.framebuffers->Info(surface))
    external_.Copy(source_, *info, info->generation,
                   {0, 0, int32_t(info->width), int32_t(info->height)});
}

// ---- steps ----

void Loop::Steps() {
  clock_.Advance(StepClock::Clock::now());
  // In a pause the time just added is thrown away, so the loop below finds no step due.
  if (host_.pause.Paused()) clock_.Restart(StepClock::Clock::now());
  while (running_ && clock_.Step()) Need(Step());
}

bool Loop::Step() {
  auto records = input_.records();
  if (!host_.Check(game_submit_input(host_.game, records.data(), uint32_t(records.size())),
                   "game_submit_input"))
    return false;
  // Only after the core has accepted the records; if it has not, Step() is false and Need() ends
  // the run.
  input_.Clear();

  if (host_.Core(GAME_CAPABILITY_RAW_INPUT)) {
    GameStatus status = SubmitRawInputBatch(host_.batch, [this](auto... batch) {
      return game_submit_raw_input_v1(host_.game, batch...);
    });
    if (!host_.Check(status, "game_submit_raw_input_v1")) return false;
    host_.batch.Clear();
  }

  // Sounds and requests are what the update has produced, so they follow it, and a failure skips
  // the rest. Without an applier there are no requests to drain, which counts as success.
  return host_.Check(game_update(host_.game), "game_update") && TakeSounds() &&
         (!host_.applier || host_.DrainRequests());
}

// The core may keep only so many sounds, so they are taken even when it plays them itself.
bool Loop::TakeSounds() {
  // Asks twice: with three sounds waiting, the call without a buffer sets count to 3 and says
  // BUFFER_TOO_SMALL, and the second call fills three records. A plain OK at first means that
  // there are none.
  uint32_t count = 0;
  GameStatus status = game_audio_events_v1(host_.game, nullptr, 0, &count);
  if (status != GAME_STATUS_BUFFER_TOO_SMALL)
    return host_.Check(status, "game_audio_events_v1(query)");
  std::vector<GameAudioEventV1> sounds(count);
  if (!host_.Check(game_audio_events_v1(host_.game, sounds.data(), count, &count),
                   "game_audio_events_v1(copy)"))
    return false;
  host_.sound.Play(sounds);
  return true;
}

// ---- pictures ----

// Whether there is anything new to be seen.
bool Loop::Changed() {
  // Without framebuffers each frame is drawn. With them, a step is a reason in itself only if the
  // last drawn frame had render commands.
  bool changed = redraw_ || !host_.framebuffers || (clock_.Steps() && command_count_);
  if (host_.framebuffers && clock_.Steps()) {
    bool ok;
    // The |= does not short-circuit, so Sync() runs even when a redraw is already certain.
    changed |= host_.framebuffers->Sync(source_, ok);
    if (!ok) Need(host_.Check(GAME_STATUS_INTERNAL_ERROR, "framebuffer sync"));
  }
  if (external_.Shown() && external_.Dirty()) external_.Render(true);
  // TakeRedraw() stands on the left so that the wish is taken even when changed is already true;
  // otherwise it would cause a needless picture later.
  return (host_.applier && host_.applier->TakeRedraw()) || changed;
}

void Loop::Show(bool draw) {
  if (draw) Need(Draw(true) || host_.Fail());
  redraw_ = false;
  if (!running_) return;
  // With framebuffers the sleep lasts until the next step. Without them it is a millisecond, as
  // the next frame draws anyway.
  SDL_Delay(host_.framebuffers ? clock_.Wait() : 1);
}

bool Loop::Draw(bool present) {
  if (host_.framebuffers)
    SDL_SetRenderDrawColor(host_.renderer, 0, 0, 0, 255);
  else
    SDL_SetRenderDrawColor(host_.renderer, 18, 22, 32, 255);
  if (!SDL_RenderClear(host_.renderer)) return SdlFailed("SDL frame clear");
  // The order is that of the layers: framebuffers lie below the commands, and the game's textures
  // must be there before commands use them.
  if (host_.framebuffers && !host_.framebuffers->Draw()) return false;
  if (host_.Both(UsesGameTextures) && !TakeGameTextures(host_.game, *host_.textures)) return false;
  if (!host_.commands->DrawCommands(&command_count_)) return false;
  if (!present) return true;
  // SDL blackens what lies outside the viewport, but framebuffers have the whole window.
  std::optional<PixelCoordinates> whole;
  // Declared outside the condition because it has to live until after the present.
  if (host_.framebuffers) whole.emplace(host_.renderer);
  SDL_RenderPresent(host_.renderer);
  return true;
}

// A frame in the background.
void Loop::Rest() {
  // After a background launch the foreground is found by asking the platform. Returning without
  // the wait lets the next frame draw at once.
  if (awaits_foreground_ && !AppInBackground()) {
    awaits_foreground_ = false;
    AppEvent({.type = SDL_EVENT_DID_ENTER_FOREGROUND});
    fmt::print(stderr, "In the foreground after a background launch\n");
    return;
  }
  redraw_ = true;
  // A paused clock makes no steps, so Step() does not drain the requests and it is done here.
  if (host_.pause.Paused() && host_.applier) {
    size_t before = host_.applier->Kept().Size();
    bool goes_on = host_.DrainRequests();
    // With 2 kept before, 4 after and 5 drained, newly is 2 and handled_ grows by 3. Both
    // comparisons keep the unsigned differences from wrapping below zero.
    size_t after = host_.applier->Kept().Size(), newly = after > before ? after - before : 0;
    kept_ += newly;
    if (host_.applier->Drained() > newly) handled_ += host_.applier->Drained() - newly;
    if (!goes_on && !host_.failed)
      fmt::print(stderr, "The bridge quit (status {}) in the background\n", host_.status);
    Need(goes_on);
    if (!running_) return;
  }
  // With a null pointer SDL leaves the event in the queue for TakeEvents(). Unlike the delay in
  // Show(), this wait ends as soon as one arrives.
  SDL_WaitEventTimeout(nullptr, kBackgroundWaitMs);
}

}  // namespace game_runtime
