#include "zoruduzo/wma/wma.h"

#include "base/bytes.h"
#include "zoruduzo/wma/asf.h"
#include "zoruduzo/wma/stream.h"

namespace zoruduzo::wma {

void init() {
  format::Register({.Name = "wma",
                    .Description = "Windows Media Audio",
                    .Extensions = {".wma"},
                    .MIME = "audio/x-ms-wma",
                    .Magic = {std::string(base::textof(guidHeader))},
                    .Decode = Decode});
}

}  // namespace zoruduzo::wma
