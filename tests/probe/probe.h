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
#pragma once

#include <memory>

#include "api/runtime/runtime.h"

namespace probe {

inline constexpr uint64_t kCapabilities =
    runtime::CapabilityAudioService | runtime::CapabilityFramebuffer | runtime::CapabilityRawInput |
    runtime::CapabilityClipboard | runtime::CapabilityCursor | runtime::CapabilityWindowControl |
    runtime::CapabilityHostArguments | runtime::CapabilityAutomation |
    runtime::CapabilityTextEditing | runtime::CapabilityPinch;

// With these the host draws and sounds as well. Chosen by cbridge::Register({probe::New,
// kGameCapabilities}), or by the variable PROBE_CAPABILITIES, a number, before the start.
inline constexpr uint64_t kGameCapabilities =
    (kCapabilities & ~runtime::CapabilityAudioService) | runtime::CapabilityFileDialogs |
    runtime::CapabilityGameTextures | runtime::CapabilityGeometry | runtime::CapabilityPause |
    runtime::CapabilityVoice | runtime::CapabilityCalls | runtime::CapabilityDepthGeometry |
    runtime::CapabilityDepthMesh | runtime::CapabilityDepthMeshIndexed |
    runtime::CapabilityBodyMesh | runtime::CapabilitySkinnedMesh | runtime::CapabilityTileColours;
static_assert(kGameCapabilities == 0xFD803830FF0);

std::shared_ptr<runtime::Game> New();

}  // namespace probe
