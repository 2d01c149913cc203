// Functions for what this core does not do: voice and calls. A host asks for the
// capability first, and then does not call them.

#include "api/include/game_api.h"

#define UNSUPPORTED(name, ...) \
  GameStatus name(__VA_ARGS__) { return GAME_STATUS_UNSUPPORTED; }

UNSUPPORTED(game_voice_host_v1, uint64_t, const GameVoiceHostV1*)
UNSUPPORTED(game_calls_host_v1, uint64_t, const GameCallsHostV1*)
