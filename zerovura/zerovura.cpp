// Each player's folder has an init() that registers what it plays. A new one is a line here
// and two words in CMakeLists.txt.

#include "zerovura/zerovura.h"

#include "zerovura/audioformat/audioformat.h"

// In the order in which they register: xmf replaces what midi does with "rmi".
// clang-format off
#define PLAYERS(each) \
  each(fc) \
  each(mod) \
  each(okt) \
  each(med) \
  each(tfmx) \
  each(sid) \
  each(hvl) \
  each(it) \
  each(xm) \
  each(s3m) \
  each(oplmidi) \
  each(midi) \
  each(mus) \
  each(xmf)
// clang-format on

#define DECLARE(player)        \
  namespace zerovura::player { \
  void init();                 \
  }
PLAYERS(DECLARE)

void zerovura::init() {
#define INIT(player) player::init();
  PLAYERS(INIT)
  audioformat::init();
}
