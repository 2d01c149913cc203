// A small application that stands in for the kernel when the native host is tested. It
// registers itself, writes down everything that the host does, and does what it is told.
//
// Its orders are the command line: the program, the log's path, and one JSON object for
// each thing to do, with the step (the first update is 1) at which to do it:
//
//   {"step": 1, "post": {"kind": 1, "payload": "a title"}}    a host request; the fields
//                                                             of GameHostRequestV1
//   {"step": 2, "fill": {"id": 1, "width": 64, "height": 48,  a framebuffer in one colour,
//                        "x": 8, "y": 8, "w": 4, "h": 4,      or a part of it
//                        "pixel": 16711680}}
//   {"step": 3, "draw": [0, 10, 10, 50, 50, 1, 0, 0, 1]}      a rectangle, in every frame:
//                                                             layer, place, colour
//   {"step": 3, "sprite": [0, 1, 0, 0, 32, 16, 70, 10, 64,    layer, texture, its part, place,
//                          32, 1, 0, 0, 0]}                   opacity, rotation, pivot
//   {"step": 3, "tile": [0, 1, 0, 0, 32, 16, 10, 70, 300,     layer, texture, its part, place,
//                        100, 1, 0, 0]}                       opacity, offset
//   {"step": 3, "texture": {"id": 9, "width": 2, "height": 2, a texture of the game's own, its
//                           "pixels": [4278190335]}}          pixels 0xAABBGGRR, again and again
//   {"step": 9, "texture": {"id": 9, "release": true}}
//   {"step": 3, "sound": {"kind": 1, "sound_id": 1}}          the fields of GameAudioEventV1
//   {"step": 1, "phone": "answers"}                           takes calls, and sings while their
//                                                             sound is on; "ignores" only
//                                                             writes down what comes
//   {"step": 9, "dial": "+1 555"}, {"step": 99, "hangup": 1}  a call of its own
//   {"step": 4, "fail": "Render", "text": "out of paint"}     the next such call fails,
//   {"step": 4, "throw": "Render", "text": "out of paint"}    or throws
//
// Geometry of every kind is a "mesh", drawn in every frame. It has the command's "kind",
// "layer", "texture", "colour" and "cull", and the tables that its kind uses:
//
//   "vertices": [[x, y, depth, r, g, b, a, u, v], ...]        of kinds 4 to 7
//   "indices": [0, 1, 2, ...]                                 of kinds 7 to 9
//   "body": [[x, y, z, nx, ny, nz, u, v, tile], ...]          of kind 8
//   "placement": [19 floats], "tiles": [[r, g, b], ...]       of kinds 8 and 9, in the order
//   "view": [18 floats]                                       of GameBodyParamsV1, GameViewV1
//   "skin": 3, "joints": [[12 floats], ...]                   of kind 9; the mesh comes from
//     {"step": 1, "skin": {"id": 3, "vertices": [[x, y, z, nx, ny, nz, u, v, joint, tile]]}}
//
// The log has a JSON object a line: {"call": "HandleRawInput", "events": [...]}, with the
// fields that are not zero under their names in game_api.h. A post with a request_id gets
// its answer there too.
//
// The variable PROBE_CAPABILITIES chooses what it asks of the host: "game" for a host that
// draws and sounds as well, or a number.

#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>
#include <stdexcept>

#include "api/runtime/runtime.h"
#include "cbridge/cbridge.h"
#include "tests/probe/drawings.h"
#include "tests/probe/phone.h"

namespace probe {
namespace {

using nlohmann::json;
using runtime::Err;
using namespace std::string_view_literals;

constexpr uint64_t kCapabilities =
    runtime::CapabilityAudioService | runtime::CapabilityFramebuffer | runtime::CapabilityRawInput |
    runtime::CapabilityClipboard | runtime::CapabilityCursor | runtime::CapabilityWindowControl |
    runtime::CapabilityHostArguments | runtime::CapabilityAutomation |
    runtime::CapabilityTextEditing | runtime::CapabilityPinch;

constexpr uint64_t kGameCapabilities =
    (kCapabilities & ~runtime::CapabilityAudioService) | runtime::CapabilityFileDialogs |
    runtime::CapabilityGameTextures | runtime::CapabilityGeometry | runtime::CapabilityPause |
    runtime::CapabilityVoice | runtime::CapabilityCalls | runtime::CapabilityDepthGeometry |
    runtime::CapabilityDepthMesh | runtime::CapabilityDepthMeshIndexed |
    runtime::CapabilityBodyMesh | runtime::CapabilitySkinnedMesh | runtime::CapabilityTileColours;
static_assert(kGameCapabilities == 0xFD803830FF0);

// An object of the fields that are not zero.
json fields(std::initializer_list<std::pair<const char*, json>> all) {
  json object = json::object();
  for (const auto& [name, value] : all)
    if (value != 0 && value != "") object[name] = value;
  return object;
}

json tojson(const runtime::InputEvent& e) {
  return fields({{"kind", e.Kind},
                 {"code", e.Code},
                 {"flags", e.Flags},
                 {"x", e.X},
                 {"y", e.Y},
                 {"value", e.Value}});
}

json tojson(const runtime::RawInput& e) {
  return fields({{"kind", e.Kind},
                 {"flags", e.Flags},
                 {"keycode", e.Keycode},
                 {"scancode", e.Scancode},
                 {"shifted_keycode", e.ShiftedKeycode},
                 {"modifiers", e.Modifiers},
                 {"button", e.Button},
                 {"button_state", e.ButtonState},
                 {"request_id", e.RequestID},
                 {"x", e.X},
                 {"y", e.Y},
                 {"wheel_x", e.WheelX},
                 {"wheel_y", e.WheelY},
                 {"wheel_integer_x", e.WheelIntegerX},
                 {"wheel_integer_y", e.WheelIntegerY},
                 {"width", e.Width},
                 {"height", e.Height},
                 {"pixel_density", e.PixelDensity},
                 {"display_scale", e.DisplayScale},
                 {"payload_bytes", e.Payload.size()},
                 {"payload", e.Payload.substr(0, 4096)}});
}

template <class Event>
json tojson(std::span<const Event> events) {
  json list = json::array();
  for (const Event& e : events) list.push_back(tojson(e));
  return list;
}

class Probe : public runtime::Game,
              public runtime::HostConfigurable,
              public runtime::RawInputHandler,
              public runtime::HostRequestSource,
              public runtime::FramebufferSource,
              public runtime::SkinnedMeshSource,
              public runtime::TextureSource,
              public runtime::AudioEventSource,
              public runtime::AudioServiceGame {
 public:
  Err ConfigureHost(const runtime::HostConfig& config) override {
    host_ = std::make_unique<runtime::Host>(config.Capabilities);
    if (config.Args.size() > 1) log_.open(config.Args[1]);
    for (size_t i = 2; i < config.Args.size(); ++i) {
      json order = json::parse(config.Args[i]);
      orders_.emplace(order.at("step"), order);
    }
    return log("ConfigureHost", {{"capabilities", config.Capabilities},
                                 {"window", {config.WindowWidth, config.WindowHeight}},
                                 {"pixels", {config.PixelWidth, config.PixelHeight}},
                                 {"pixel_density", config.PixelDensity},
                                 {"display_scale", config.DisplayScale},
                                 {"arguments", config.Args}});
  }
  Err Init(uint64_t seed, uint32_t width, uint32_t height) override {
    return log("Init", {{"seed", seed}, {"width", width}, {"height", height}});
  }
  Err HandleInput(std::span<const runtime::InputEvent> events) override {
    return events.empty() ? Err() : log("HandleInput", {{"events", tojson(events)}});
  }
  Err HandleRawInput(std::span<const runtime::RawInput> events) override {
    return log("HandleRawInput", {{"events", tojson(events)}});
  }
  Err HandleLifecycle(const runtime::LifecycleEvent& e) override {
    return log("HandleLifecycle",
               fields({{"kind", e.Kind}, {"width", e.Width}, {"height", e.Height}}));
  }
  Err Update() override {
    auto [first, last] = orders_.equal_range(++step_);
    for (; first != last; ++first) obey(first->second);
    return end("Update");
  }
  Err Render(runtime::RenderWriter& frame) override {
    for (const auto& draw : drawings_)
      if (Err err = draw(frame)) log("Draw", {{"error", err.text()}});
    return end("Render");
  }
  Err Close() override {
    phone_.reset();
    return log("Close", {{"steps", step_}});
  }

  runtime::Host* HostRequests() override { return host_.get(); }
  std::span<runtime::Framebuffer* const> Framebuffers() override { return shown_; }
  std::vector<runtime::SkinnedMesh> DrainSkinnedMeshes() override {
    return std::exchange(skinnedmeshes_, {});
  }
  std::vector<runtime::GameTexture> DrainTextures() override {
    return std::exchange(textures_, {});
  }
  std::vector<runtime::AudioEvent> DrainAudio() override { return std::exchange(sounds_, {}); }

  Err InitializeAudioService(std::string_view path) override {
    return log("InitializeAudioService", {{"path", path}});
  }
  Err ReopenAudioService() override { return log("ReopenAudioService", {}); }
  Err SuspendAudioService(bool suspend) override {
    return log("SuspendAudioService", {{"suspend", suspend}});
  }

 private:
  // From any task.
  void write(const char* call, json line) {
    line["call"] = call;
    std::lock_guard lock(logmutex_);
    if (log_.is_open())
      log_ << line.dump(-1, ' ', false, json::error_handler_t::replace) << std::endl;
  }
  Err log(const char* call, json line) {
    write(call, std::move(line));
    return end(call);
  }

  // What the orders say of how this call ends.
  Err end(const std::string& call) {
    json order = std::exchange(faults_[call], {});
    if (order.contains("throw")) throw std::runtime_error(order.value("text", "ordered"));
    return order.contains("fail") ? Err(order.value("text", "ordered")) : Err();
  }

  void obey(const json& order) {
    if (order.contains("post")) post(order["post"]);
    if (order.contains("fill")) fill(order["fill"]);
    if (order.contains("texture")) textures_.push_back(totexture(order["texture"]));
    if (order.contains("skin")) skinnedmeshes_.push_back(toskinnedmesh(order["skin"]));
    if (order.contains("sound")) sounds_.push_back(tosound(order["sound"]));
    if (Drawing drawing = todrawing(order)) drawings_.push_back(std::move(drawing));
    if (order.contains("phone"))
      phone_.emplace(order["phone"] == "answers",
                     [this](const char* call, json line) { write(call, std::move(line)); });
    if (order.contains("dial")) phone_->Dial(order["dial"]);
    if (order.contains("hangup")) phone_->HangUp();
    for (const char* fault : {"fail", "throw"})
      if (order.contains(fault)) faults_[order[fault]] = order;
  }

  void post(const json& r) {
    Err err = host_->Post({.Kind = runtime::HostRequestKind(r.value("kind", 0)),
                           .RequestID = r.value("request_id", 0u),
                           .Flags = r.value("flags", 0u),
                           .X = r.value("x", 0),
                           .Y = r.value("y", 0),
                           .Width = r.value("width", 0u),
                           .Height = r.value("height", 0u),
                           .Value = r.value("value", 0),
                           .Format = r.value("format", 0u),
                           .Payload = r.value("payload", "")});
    if (err) log("Post", {{"error", err.text()}});
  }

  void fill(const json& f) {
    uint32_t id = f.at("id");
    auto& framebuffer = framebuffers_[id];
    if (!framebuffer) {
      framebuffer = std::make_unique<runtime::Framebuffer>(id, runtime::PixelXRGB8888);
      shown_.push_back(framebuffer.get());
    }
    int64_t width = f.at("width"), height = f.at("height");
    framebuffer->Resize(width, height);
    runtime::Rect part{f.value("x", int64_t(0)), f.value("y", int64_t(0)), f.value("w", width),
                       f.value("h", height)};
    std::vector<uint32_t> pixels(part.W * part.H, f.at("pixel"));
    framebuffer->Write(part, {reinterpret_cast<uint8_t*>(pixels.data()), pixels.size() * 4},
                       part.W * 4);
  }

  std::mutex logmutex_;
  std::ofstream log_;
  std::multimap<uint64_t, json> orders_;  // by step
  uint64_t step_ = 0;
  std::map<std::string, json> faults_;  // by call
  std::unique_ptr<runtime::Host> host_;
  std::map<uint32_t, std::unique_ptr<runtime::Framebuffer>> framebuffers_;
  std::vector<runtime::Framebuffer*> shown_;
  std::vector<Drawing> drawings_;  // in every frame
  std::vector<runtime::SkinnedMesh> skinnedmeshes_;
  std::vector<runtime::GameTexture> textures_;
  std::vector<runtime::AudioEvent> sounds_;
  std::optional<Phone> phone_;
};

uint64_t capabilities() {
  const char* chosen = std::getenv("PROBE_CAPABILITIES");
  if (!chosen) return kCapabilities;
  return chosen == "game"sv ? kGameCapabilities : std::strtoull(chosen, nullptr, 0);
}

std::shared_ptr<runtime::Game> make() { return std::make_shared<Probe>(); }
const bool registered = (cbridge::Register({make, capabilities()}), true);

}  // namespace
}  // namespace probe
