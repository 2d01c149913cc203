// The console's input: edited lines or, for programs that ask for it, every byte
// as it is typed.
//
// With a screen the bytes come from the keyboard; without one they come from the
// host's standard input.
#pragma once

#include <atomic>

#include "pkg/kern/qio.h"

namespace kern {

extern Queue* Kbdq;                   // typed bytes that nobody has read yet
extern std::atomic<bool> Rawconsole;  // no editing and no echo

// What a queue of keys takes before more are lost: some 3000, since each is a block of
// its own. An input method gives a whole text at once.
inline constexpr int64_t kTypedahead = 1 << 18;

void Printinit();  // makes the queues

int64_t Readconsole(Buffer buf);  // waits; an empty result is the end of the file

// The control file: "rawon" and "rawoff". The console is raw at most while
// somebody has the file open.
void Openconsctl();
void Closeconsctl();
void Writeconsctl(std::string_view message);

}  // namespace kern
