// The audio library: its formats, codecs, players and renderers each have a folder.
//
//   zoruduzo::init();
//   auto file = format::FileSource::Open("a.opus");        // format/source.h
//   auto stream = format::Lookup("opus")->Decode(*file);   // (*stream)->Read(...), or:
//
//   SDL_Init(SDL_INIT_AUDIO);
//   player::Player player(std::make_shared<player::sdl3::Output>());  // player/sdl3/sdl3.h
//   player.Load(std::move(*stream));
//   player.Play();
//   player.Wait(1h);
//   player.Close();  // before SDL_Quit()
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo {

using format::ErrNotSeekable;

// Registers every file format of the library. Call it once, before the first Lookup.
void init();

}  // namespace zoruduzo
