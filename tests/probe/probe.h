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
//   {"step": 4, "fail": "Render", "text": "out of paint"}     the next such call fails,
//   {"step": 4, "throw": "Render", "text": "out of paint"}    or throws
//
// The log has a JSON object a line: {"call": "HandleRawInput", "events": [...]}, with the
// fields that are not zero under their names in game_api.h. A post with a request_id gets
// its answer there too.
#pragma once

#include <memory>

#include "api/runtime/runtime.h"

namespace probe {

inline constexpr uint64_t kCapabilities =
    runtime::CapabilityAudioService | runtime::CapabilityFramebuffer | runtime::CapabilityRawInput |
    runtime::CapabilityClipboard | runtime::CapabilityCursor | runtime::CapabilityWindowControl |
    runtime::CapabilityHostArguments | runtime::CapabilityAutomation |
    runtime::CapabilityTextEditing | runtime::CapabilityPinch;

// For a test that wants other capabilities: cbridge::Register({probe::New, capabilities}).
std::shared_ptr<runtime::Game> New();

}  // namespace probe
