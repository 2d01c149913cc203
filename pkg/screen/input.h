// Keys, text and the mouse of the host as the kernel knows them: runes that go down and
// up, and positions with a mask of buttons.
#pragma once

#include "pkg/screen/event.h"
#include "pkg/screen/screen.h"

namespace screen {

// The settings, as given or else from the environment.
Macoption getmacoption(std::optional<Macoption> given);
Commandkey getcommand(std::optional<Commandkey> given);

// With $PELLAGO_DEBUG_KBD, a Kernel that prints every key call and passes all on to k;
// else k itself. It is never given up.
Kernel& traced(Kernel& k);

// Used under the screen's inmu.
class input {
 public:
  input(Kernel& kernel, Mousemode mode, Macoption macoption, Commandkey command)
      : macoption(macoption), command(command), k_(kernel), mode_(mode) {}

  void key(const Event& event);
  void text(const Event& event);
  void editing(const Event& event);
  // `scale` is kernel pixels in a window pixel.
  void mouse(const Event& event, float scale);
  void wheel(const Event& event, float scale);
  void focuslost();  // releases all that is held

  Macoption macoption;
  Commandkey command;

 private:
  Kernel& k_;
  const Mousemode mode_;
};

}  // namespace screen
