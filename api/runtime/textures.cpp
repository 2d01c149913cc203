#include "api/runtime/textures.h"

namespace runtime {

Err ValidateTexture(const GameTexture& t) {
  auto invalid = [](const std::string& why) {
    return Err(fmt::format("{}: {}", ErrInvalidTexture.text, why), ErrInvalidTexture);
  };
  if (t.ID == 0) return invalid("zero ID");
  if (t.Release) return {};
  for (uint32_t side : {t.Width, t.Height})
    if (side == 0 || side > MaxGameTextureSide)
      return invalid(fmt::format("{} is {}x{}", t.ID, t.Width, t.Height));
  if (t.Pixels.size() != size_t(t.Width) * t.Height * 4)
    return invalid(
        fmt::format("{} has {} bytes for {}x{}", t.ID, t.Pixels.size(), t.Width, t.Height));
  return {};
}

}  // namespace runtime
