// Settings that the host reads from its environment.
#pragma once

#include <cstdlib>
#include <string>

namespace game_runtime {

// The value of a variable, empty when it is not set.
inline std::string Environment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

}  // namespace game_runtime
