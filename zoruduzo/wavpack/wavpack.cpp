#include "zoruduzo/wavpack/wavpack.h"

#include "zoruduzo/wavpack/encoder.h"
#include "zoruduzo/wavpack/stream.h"

namespace zoruduzo::wavpack {

void init() {
  format::Register({.Name = "wv",
                    .Description = "WavPack",
                    .Extensions = {".wv"},
                    .MIME = "audio/x-wavpack",
                    .Magic = {"wvpk"},
                    .Decode = Decode,
                    .Encode = Encode});
}

}  // namespace zoruduzo::wavpack
