// The interface is plain C: this file only has to compile.
#include "api/include/game_api.h"

uint32_t version(void) { return GAME_ABI_VERSION; }
