// A file may begin with a tag, or with any frame: its first bytes tell the version, the layer and
// whether a checksum follows.

#include "zoruduzo/mp3/mp3.h"

#include "zoruduzo/mp3/encoder.h"
#include "zoruduzo/mp3/reader.h"

namespace zoruduzo::mp3 {

void init() {
  format::Register({.Name = "mp3",
                    .Description = "MPEG audio (Layers I, II and III)",
                    .Extensions = {".mp3", ".mp2", ".mp1", ".mpa"},
                    .MIME = "audio/mpeg",
                    .Magic = {"ID3", "\xFF\xFB", "\xFF\xFA", "\xFF\xF3", "\xFF\xF2", "\xFF\xE3",
                              "\xFF\xE2", "\xFF\xFD", "\xFF\xFC", "\xFF\xF5", "\xFF\xF4"},
                    .Decode = Decode,
                    .Encode = Encode});
}

}  // namespace zoruduzo::mp3
