/*
 * Registers the reader and writer of Ogg Vorbis as the format "ogg", which is known by its
 * extensions or by "OggS" at the start.
 */
#include "zoruduzo/vorbis/vorbis.h"

#include "zoruduzo/vorbis/encoder.h"
#include "zoruduzo/vorbis/stream.h"

namespace zoruduzo::vorbis {

void init() {
  format::Register({.Name = "ogg",
                    .Description = "Ogg Vorbis",
                    .Extensions = {".ogg", ".oga"},
                    .MIME = "audio/ogg",
                    .Magic = {"OggS"},
                    .Decode = Decode,
                    .Encode = Encode});
}

}  // namespace zoruduzo::vorbis
