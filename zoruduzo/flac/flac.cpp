#include "zoruduzo/flac/flac.h"

#include "zoruduzo/flac/decoder.h"
#include "zoruduzo/flac/encoder.h"

namespace zoruduzo::flac {

void init() {
  format::Register({.Name = "flac",
                    .Description = "FLAC",
                    .Extensions = {".flac", ".fla"},
                    .MIME = "audio/flac",
                    .Magic = {"fLaC", "ID3", "\xFF\xF8", "\xFF\xF9"},
                    .Decode = Decode,
                    .Encode = Encode,
                    .Search = true});
}

}  // namespace zoruduzo::flac
