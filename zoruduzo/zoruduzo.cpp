// Each format's folder has an init() that registers it. A new format is a line here and
// a word in CMakeLists.txt.

#include "zoruduzo/zoruduzo.h"

// In the order in which they register. `external` stays last: it takes only names that are
// still free.
// clang-format off
#define FORMATS(each) \
  each(wav)           \
  each(aiff)          \
  each(au)            \
  each(caf)           \
  each(voc)           \
  each(flac)          \
  each(wavpack)       \
  each(mp3)           \
  each(aac)           \
  each(vorbis)        \
  each(opus)          \
  each(wma)           \
  each(matroska)      \
  each(external)
// clang-format on

#define DECLARE(folder)        \
  namespace zoruduzo::folder { \
  void init();                 \
  }
FORMATS(DECLARE)

void zoruduzo::init() {
#define INIT(folder) folder::init();
  FORMATS(INIT)
}
