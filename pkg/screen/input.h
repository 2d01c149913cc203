// Keys, text and the mouse of the host as the kernel knows them: runes that go down and
// up, and positions with a mask of buttons.
#pragma once

#include <map>
#include <optional>
#include <set>

#include "pkg/screen/event.h"
#include "pkg/screen/screen.h"

namespace screen {

// The settings, as given or else from the environment.
Macoption getmacoption(std::optional<Macoption> given);
Commandkey getcommand(std::optional<Commandkey> given);

// With kbdtrace(), a Kernel that prints every key call and passes all on to k;
// else k itself. It is never given up.
Kernel& traced(Kernel& k);

// The rune of a key that has no character, 0 for a key that does nothing here, and none
// for a key whose text says what it types.
std::optional<int32_t> Keyrune(uint32_t key, uint16_t mod, Mousemode mode);

// Used under the screen's inmu.
//
// A character key is pressed when its text comes: only that says which character it is.
// Whatever a key has sent is remembered with it, and its release releases just that,
// whichever modifiers are held by then.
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
  bool named(uint16_t mod) const;  // a character is what its key says, and not the text
  void press(uint32_t key, int32_t rune);
  void release(uint32_t key);
  void stroke(int32_t rune, size_t times = 1);
  void endcompose();
  bool chordkey(const Event& event);
  void clearmark();
  void move(const Event& event, float scale);
  int chord(uint16_t mod);
  void track(int buttons, const Event& event);

  Kernel& k_;
  const Mousemode mode_;

  std::map<uint32_t, int32_t> held_;  // the rune that each key has pressed
  uint32_t pendkey_ = 0;              // was pressed and waits for its text
  bool altlast_ = false;              // Alt was the last key: it begins a compose
  bool breakcompose_ = false;         // Alt was for the mouse, so its compose must end

  std::set<uint32_t> chords_;  // modifiers pressed as mouse buttons
  int buttons_ = 0;
  int x_ = 0, y_ = 0;

  // Text that is being composed, shown as if it had been typed.
  size_t mark_ = 0;      // its length in runes; 0 without any
  size_t markback_ = 0;  // from the cursor to its end
  bool markselected_ = false;
};

}  // namespace screen
