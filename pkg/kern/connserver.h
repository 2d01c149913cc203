// The connection server: how to reach a service of a host.
#pragma once

#include <string>
#include <string_view>

namespace kern {

// Answers proto!host!service with a line for each way to dial it: the clone file to
// open, and the address to write. Raises an error when there is none. A note ends the
// wait for the host's resolver.
std::string translate(std::string_view request);

}  // namespace kern
