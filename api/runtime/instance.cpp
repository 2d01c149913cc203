// Nothing that the host sends reaches the game unchecked, and a batch is taken whole or
// not at all: every record is checked before the first one is recorded or delivered.
//
// A frame is drawn beside the one that is shown, and takes its place when it is complete.
// Both keep their storage, so a steady game allocates nothing.

#include "api/runtime/instance.h"

#include <algorithm>
#include <cmath>

namespace runtime {
namespace {

constexpr base::ErrorValue ErrLifecycle{"invalid lifecycle event"};

template <class Event>
void inorder(std::vector<Event>& events) {
  // A stable sort keeps records with equal sequence numbers in the order in which they arrived.
  std::stable_sort(events.begin(), events.end(),
                   [](const Event& a, const Event& b) { return a.Sequence < b.Sequence; });
}

Err checklifecycle(const LifecycleEvent& e, uint32_t width, uint32_t height) {
  if (e.Kind < LifecyclePause || e.Kind > LifecycleSafeArea) return ErrLifecycle;
  if (e.Kind == LifecycleSafeArea) {
    // The sums are made in 64 bits: X 2147483647 with Width 2147483649 gives 4294967296 and is
    // refused, while a 32-bit sum would wrap to 0 and pass.
    bool inside = uint64_t(e.X) + e.Width <= width && uint64_t(e.Y) + e.Height <= height;
    return e.Width > 0 && e.Height > 0 && inside ? Err() : Err(ErrInvalidSafeArea);
  }
  // Outside the safe area event the position must be zero, and only a viewport change must bring a
  // size.
  bool sized = e.Kind != LifecycleViewportChanged || (e.Width > 0 && e.Height > 0);
  return e.X == 0 && e.Y == 0 && sized ? Err() : Err(ErrLifecycle);
}

template <class Item>
void take(std::vector<Item>& pending, uint32_t id) {
  std::erase_if(pending, [id](const Item& item) { return item.ID == id; });
}

template <class Item>
void replace(std::vector<Item>& pending, Item item) {
  // At most one item per id is pending, the latest, and it goes to the end. The id is read before
  // the item is moved away.
  take(pending, item.ID);
  pending.push_back(std::move(item));
}

}  // namespace

Result<std::unique_ptr<Instance>> Instance::New(Factory factory, uint64_t seed, uint32_t width,
                                                uint32_t height, const HostConfig* config) {
  if (!factory || width == 0 || height == 0) return base::errorf("invalid runtime configuration");
  std::shared_ptr<Game> game = factory();
  if (!game) return base::errorf("factory returned nil game");

  Err err;
  // Configuration comes before Init, and a failure there skips Init. A game without
  // HostConfigurable just does not receive the config.
  auto* configurable = config ? dynamic_cast<HostConfigurable*>(game.get()) : nullptr;
  if (configurable) err = configurable->ConfigureHost(*config);
  if (!err) err = game->Init(seed, width, height);
  if (err) {
    // No Instance exists yet that could close the game later, so a failed start closes it here.
    game->Close();
    return err;
  }
  return std::unique_ptr<Instance>(new Instance(std::move(game), width, height));
}

Instance::Instance(std::shared_ptr<Game> game, uint32_t width, uint32_t height)
    : game_(std::move(game)),
      rawinput_(dynamic_cast<RawInputHandler*>(game_.get())),
      requests_(dynamic_cast<HostRequestSource*>(game_.get())),
      framebuffers_(dynamic_cast<FramebufferSource*>(game_.get())),
      skinnedmeshes_(dynamic_cast<SkinnedMeshSource*>(game_.get())),
      textures_(dynamic_cast<TextureSource*>(game_.get())),
      audioevents_(dynamic_cast<AudioEventSource*>(game_.get())),
      audioservice_(dynamic_cast<AudioServiceGame*>(game_.get())),
      width_(width),
      height_(height) {}

Err Instance::Input(std::vector<InputEvent> events) {
  if (closed_) return ErrClosed;
  for (const InputEvent& e : events) {
    bool known = e.Kind >= InputAction && e.Kind <= InputPointer;
    // NaN and infinity are refused along with unknown kinds; one such event rejects the batch
    // before the game sees any of it.
    if (!known || !std::isfinite(e.X) || !std::isfinite(e.Y) || !std::isfinite(e.Value))
      return ErrInvalidInput;
  }
  inorder(events);
  return game_->HandleInput(events);
}

Err Instance::RawInput(std::vector<runtime::RawInput> events) {
  if (closed_) return ErrClosed;
  for (const auto& e : events)
    if (Err err = ValidateRawInput(e)) return err;
  inorder(events);

  if (Host* host = this->host()) {
    // Runs after the sort, so the newest report of a theme or inset is the one that stays. Such
    // records still go on to the game. An answer is removed only if a task took it; one that
    // nobody waits for reaches the game intact.
    auto answered = [&](runtime::RawInput& e) {
      if (e.Kind == RawSystemTheme) host->SetSystemTheme(e.SystemTheme());
      host->RecordInsets(e);
      return e.IsAnswer() && host->Answer(std::move(e));
    };
    std::erase_if(events, answered);
  }
  // A batch made up entirely of claimed answers does not call the handler.
  return rawinput_ && !events.empty() ? rawinput_->HandleRawInput(events) : Err();
}

Err Instance::Lifecycle(const LifecycleEvent& event) {
  if (closed_) return ErrClosed;
  if (Err err = checklifecycle(event, width_, height_)) return err;
  // The new size is stored only after the game accepts the event, so a refused change leaves later
  // safe areas checked against the old size.
  if (Err err = game_->HandleLifecycle(event)) return err;
  if (event.Kind == LifecycleViewportChanged) {
    width_ = event.Width;
    height_ = event.Height;
  }
  return {};
}

Err Instance::Update() {
  if (closed_) return ErrClosed;
  if (Err err = game_->Update()) return err;
  if (Err err = collectSkinnedMeshes()) return err;
  if (Err err = collectTextures()) return err;
  if (!audioevents_) return {};
  std::vector<AudioEvent> events = audioevents_->DrainAudio();
  // audio_ never grows past kMaxAudioEvents, so the subtraction cannot wrap. With three places
  // left and five new events, the first three are kept and the last two dropped.
  size_t room = std::min(events.size(), kMaxAudioEvents - audio_.size());
  audio_.insert(audio_.end(), events.begin(), events.begin() + room);
  return {};
}

Err Instance::collectSkinnedMeshes() {
  if (!skinnedmeshes_) return {};
  for (SkinnedMesh& mesh : skinnedmeshes_->DrainSkinnedMeshes()) {
    if (Err err = ValidateSkinnedMesh(mesh)) return err;
    // shapes_ is updated while the mesh is still whole, since the move below empties it. A release
    // is queued like any other mesh, and replaces a pending upload with the same id.
    if (mesh.Release)
      shapes_.erase(mesh.ID);
    else
      shapes_[mesh.ID] = ShapeOf(mesh);
    replace(pendingskinnedmeshes_, std::move(mesh));
  }
  return {};
}

Err Instance::collectTextures() {
  if (!textures_) return {};
  for (GameTexture& texture : textures_->DrainTextures()) {
    if (Err err = ValidateTexture(texture)) return err;
    replace(pendingtextures_, std::move(texture));
  }
  return {};
}

Result<std::span<const SkinnedMesh>> Instance::PendingSkinnedMeshes() const {
  if (closed_) return ErrClosed;
  // The span looks into the pending list itself, so it is good only until the next Update or
  // TakeSkinnedMesh changes that list.
  return std::span(pendingskinnedmeshes_);
}

Err Instance::TakeSkinnedMesh(uint32_t id) {
  if (closed_) return ErrClosed;
  take(pendingskinnedmeshes_, id);
  return {};
}

Result<std::span<const GameTexture>> Instance::PendingTextures() const {
  if (closed_) return ErrClosed;
  return std::span(pendingtextures_);
}

Err Instance::TakeTexture(uint32_t id) {
  if (closed_) return ErrClosed;
  // An id that is not pending is no error, so taking a texture twice does no harm.
  take(pendingtextures_, id);
  return {};
}

Result<std::span<const RenderCommand>> Instance::Render() {
  if (closed_) return ErrClosed;
  // shown_ is 0 or 1, so this picks the other frame. If the game fails, shown_ stays as it is and
  // the last complete frame is kept. The returned span outlives the next Render, which draws into
  // the other frame, but not two successful ones.
  Frame& frame = frames_[1 - shown_];
  frame.Clear();
  if (Err err = game_->Render(frame)) return err;
  shown_ = 1 - shown_;
  return std::span(frame.Commands());
}

Result<size_t> Instance::AudioEventCount() const {
  if (closed_) return ErrClosed;
  return audio_.size();
}

Result<std::vector<AudioEvent>> Instance::DrainAudio(size_t capacity) {
  if (closed_) return ErrClosed;
  // Refusing keeps all the events queued, so the caller can ask AudioEventCount and come back with
  // more room.
  if (capacity < audio_.size()) return base::errorf("audio event buffer too small");
  return std::exchange(audio_, {});
}

Result<Taken> Instance::TakeHostRequests(size_t maxCount, size_t maxBytes) {
  if (closed_) return ErrClosed;
  Host* host = this->host();
  // Without a host the result is an empty Taken whose ok is true, so the caller sees an empty
  // queue and no error.
  return host ? host->Take(maxCount, maxBytes) : Taken();
}

Result<std::span<Framebuffer* const>> Instance::Framebuffers() {
  if (closed_) return ErrClosed;
  return framebuffers_ ? framebuffers_->Framebuffers() : std::span<Framebuffer* const>();
}

Err Instance::Close() {
  if (closed_) return ErrClosed;
  closed_ = true;
  // The host closes before the game, which wakes tasks blocked in Ask. A game whose Close waits
  // for such a task would hang in the other order.
  if (Host* host = this->host()) host->Close();
  audio_.clear();
  return game_->Close();
}

Err CheckAudioEvents(std::span<const AudioEvent> events, uint64_t capabilities) {
  for (const AudioEvent& e : events) {
    if (e.Kind < AudioPlay || e.Kind > AudioResumeLoop)
      return base::errorf("unknown audio event kind {}", uint32_t(e.Kind));
    // The comparison relies on the enum's order: the kinds from AudioPauseLoop to AudioResumeLoop
    // are those that need the capability.
    if (e.Kind >= AudioPauseLoop && !(capabilities & CapabilityPause))
      return base::errorf("audio event kind {} needs CapabilityPause", uint32_t(e.Kind));
  }
  return {};
}

}  // namespace runtime
