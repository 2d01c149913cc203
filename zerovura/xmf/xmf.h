// Extensible Music Format: a tree of files in one file, with a MIDI song and mostly the bank
// of sounds that it plays on. RIFF MIDI files with a bank play in the same way.
#pragma once

#include "zerovura/music/music.h"

namespace zerovura::xmf {

struct Resource {
  music::Data owner;  // of the bytes, or none
  std::span<const uint8_t> bytes;
};

struct File {
  std::string Version;  // "1.00"
  Resource SMF, DLS;    // the first of their kind
};
music::Result<File> Parse(const music::Data& data);

void init();  // after midi, whose player of RIFF MIDI files it replaces

}  // namespace zerovura::xmf
