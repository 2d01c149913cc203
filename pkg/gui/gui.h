// Joins the kernel to its screen and its sound: the kernel's hooks call the screen and
// the audio library, and the host's input calls the kernel.
#pragma once

#include <functional>
#include <memory>

#include "base/error.h"
#include "pkg/screen/screen.h"

namespace zoruduzo::player {
struct Output;
}

namespace gui {

// The kernel's screen is the current Display from now on. Called before the first guest
// program runs; again to change the options.
void Install(screen::Options options);

// ---- Sound: the kernel's audio device. Any task may call these. ----

// Guests play on this output. None ends the sound at once, which the host must do before
// its audio ends; recording ends apart from it.
void Installaudioout(std::shared_ptr<zoruduzo::player::Output> out);
base::Err Audiosuspend(bool suspend);
base::Err Audioreopen();
// Looks for another sound server when a sound waits for one. Main thread only, at any moment.
void Findaudio();
// Whether guests may record. `use` is told when they begin and when they end; it must not
// call back.
void Setrecording(bool allowed, std::function<void(bool on)> use);

}  // namespace gui
