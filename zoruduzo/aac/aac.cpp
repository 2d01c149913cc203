#include "zoruduzo/aac/aac.h"

#include "zoruduzo/aac/stream.h"

namespace zoruduzo::aac {

void init() {
  format::Register({.Name = "aac",
                    .Description = "AAC (ADTS)",
                    .Extensions = {".aac"},
                    .MIME = "audio/aac",
                    .Magic = {"\xFF\xF1", "\xFF\xF9"},
                    .Decode = DecodeADTS});
  format::Register({.Name = "m4a",
                    .Description = "MP4 audio (AAC)",
                    .Extensions = {".m4a", ".mp4", ".m4b", ".m4p", ".mov", ".qt"},
                    .MIME = "audio/mp4",
                    .Magic = {"????ftyp", "????moov", "????wide", "????mdat"},
                    .Decode = DecodeMP4});
}

}  // namespace zoruduzo::aac
