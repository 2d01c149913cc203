// What the kernel does where no host has installed itself: nothing is shown, the
// clipboard is empty, and sound reports that there is none.
//
// All values are constants, so a host may install itself before the kernel starts.

#include "pkg/kern/hooks.h"

#include "pkg/kern/error.h"

namespace kern {

void (*Screeninit)() = [] {};
void (*Screenbuffer)(Rectangle, uint32_t, const Pixels&) = [](Rectangle, uint32_t, const Pixels&) {
};
void (*Flushmemscreen)(Rectangle) = [](Rectangle) {};
void (*Setcursor)() = [] {};
void (*Mouseset)(Point) = [](Point) {};
Colour (*Getcolor)(uint32_t) = [](uint32_t) { return Colour{}; };
void (*Setcolor)(uint32_t, Colour) = [](uint32_t, Colour) {};
std::string (*Clipread)() = [] { return std::string(); };
int (*Clipwrite)(std::string_view) = [](std::string_view text) { return int(text.size()); };
std::string (*Termctlread)() = [] { return std::string(); };
base::Err (*Termctlwrite)(std::string_view) = [](std::string_view) {
  return base::Err("no screen");
};

static constexpr std::string_view kNoaudio = "no audio support";

void (*Audiodevopen)() = [] { Error(kNoaudio); };
void (*Audiodevclose)() = [] { Error(kNoaudio); };
int64_t (*Audiodevread)(Buffer) = [](Buffer) -> int64_t { Error(kNoaudio); };
int64_t (*Audiodevwrite)(Bytes) = [](Bytes) -> int64_t { Error(kNoaudio); };
void (*Audiodevsetvol)(int, int, int) = [](int, int, int) { Error(kNoaudio); };
Volume (*Audiodevgetvol)(int) = [](int) -> Volume { Error(kNoaudio); };
std::string (*Audiodevlist)() = [] { return std::string(); };
std::string (*Audiodevchosen)() = [] { return std::string(); };
void (*Audiodevchoose)(bool, uint32_t) = [](bool, uint32_t) { Error(kNoaudio); };

uint32_t (*Parentpid)(Proc&) = [](Proc&) { return 0u; };

}  // namespace kern
