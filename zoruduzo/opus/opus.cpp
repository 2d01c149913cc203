#include "zoruduzo/opus/opus.h"

#include "zoruduzo/opus/reader.h"
#include "zoruduzo/opus/writer.h"

namespace zoruduzo::opus {

void init() {
  format::Register({.Name = "opus",
                    .Description = "Opus (in Ogg)",
                    .Extensions = {".opus"},
                    .MIME = "audio/opus",
                    .Decode = Decode,
                    .Encode = Encode});
}

}  // namespace zoruduzo::opus
