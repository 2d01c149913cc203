// Future Composer: music of the Amiga for four voices, with synthetic sounds and samples.
#pragma once

#include "zerovura/music/music.h"

namespace zerovura::fc {

// The file as it is: the player finds its way through it by the offsets in its header.
class Module : public music::Music {
 public:
  static music::Opened Parse(const music::Data& data);

  music::Info info() const override;
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

 private:
  explicit Module(music::Data data) : data_(std::move(data)) {}

  music::Data data_;
  music::Song song_;
};

void init();

}  // namespace zerovura::fc
