// The kernel's printed output, for the console device and the text window.
//
// Output goes to the message buffer, and then to exactly one place: the reader
// of the kprint file, else the screen, else the host's standard output.
#pragma once

#include <atomic>
#include <string>
#include <string_view>

#include "pkg/kern/error.h"
#include "pkg/kern/qio.h"

namespace kern {

void Consputs(std::string_view text);

// To the screen, or without one to the host's standard output.
void Showtext(std::string_view text);

// The last 16384 bytes of output, oldest first.
std::string kmesg();

// Where output goes while a process has kprint open: until the queue is closed.
// Null before the first open; once set, it lives for ever.
extern std::atomic<Queue*> Kprintoq;

// To the host's standard error, and to the screen when there is one: for what
// must not wait in a queue. At most 255 bytes.
int Iprinttext(std::string_view text);
template <class... A>
int Iprint(fmt::format_string<A...> format, A&&... args) {
  return Iprinttext(fmt::format(format, std::forward<A>(args)...));
}

}  // namespace kern
