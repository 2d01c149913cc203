// Kernel errors: texts that unwind to whoever handles them.
//
// Kernel code reports failure by raising a text with Error, never by returning
// codes between its own layers. What a function holds is released by its
// objects; a catch stands only where the text changes or the error ends. At the
// system-call boundary the text becomes the guest's error string.
//
// An expected failure on a hot path (a name that does not exist) travels as a
// value, with its text in up->Errstr, and is raised once, at the outer call.
#pragma once

#include <fmt/core.h>

#include <functional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace kern {

inline constexpr int ERRMAX = 128;  // an error text holds one byte less

// Texts raised in several places.
// clang-format off
inline constexpr std::string_view
    Ebadarg = "bad arg in system call",
    Ebadfd = "fd out of range or not open",
    Ebadusefd = "inappropriate use of fd",
    Edirseek = "seek in directory",
    Eexist = "file already exists",
    Ehungup = "i/o on hungup channel",
    Einuse = "device or object already in use",
    Eintr = "interrupted",
    Eisdir = "file is a directory",
    Enofd = "no free file descriptors",
    Enonexist = "file does not exist",
    Enotdir = "not a directory",
    Eperm = "permission denied",
    Eshort = "i/o count too small",
    Etoobig = "read or write too large",
    Enamelong = "name too long",
    Enegoff = "negative i/o offset",
    Egreg = "olvek has left the building",  // an operation that the file does not have
    Estatsmall = "stat buffer too small";
// clang-format on

// Not a std::exception on purpose: no handler of the library's errors meets it.
struct Kerror {
  std::string Text;
};
// The host has failed, which says nothing about the file that was asked for: no other
// may stand in for it.
struct Kfault : Kerror {};

// Raises a text. When the task has a process, it is cut to ERRMAX and kept in
// up->Errstr.
[[noreturn]] void Error(std::string_view text);
template <class... A>
[[noreturn]] void Errorf(fmt::format_string<A...> format, A&&... args) {
  Error(fmt::format(format, std::forward<A>(args)...));
}
// Raises up->Errstr again.
[[noreturn]] void Nexterror();
// Raises what the host says of errno.
[[noreturn]] void Oserror(int error);

// Runs body and returns the kernel error it raised, if any. Nothing else is caught.
template <class F>
base::Err Waserrorfn(F&& body) {
  try {
    body();
    return {};
  } catch (const Kerror& e) {
    return base::Err(e.Text);
  }
}

// Runs clean-up whose failure changes nothing for the caller: its error ends
// here, and up->Errstr stays as it was. False when it failed.
bool Quietly(const std::function<void()>& cleanup);

// The text up to its first NUL.
inline std::string_view cstr(std::string_view text) { return text.substr(0, text.find('\0')); }
// The same; one that does not fit n - 1 bytes ends in "...", never inside a character.
std::string Kstrcpy(std::string_view text, int n);

// Console output for diagnostics: at most 255 bytes. Needs no process, never fails.
int Printtext(std::string_view text);
template <class... A>
int Print(fmt::format_string<A...> format, A&&... args) {
  return Printtext(fmt::format(format, std::forward<A>(args)...));
}
// A message on the calling process's descriptor 2, after its name and number.
int Pprinttext(std::string_view text);
template <class... A>
int Pprint(fmt::format_string<A...> format, A&&... args) {
  return Pprinttext(fmt::format(format, std::forward<A>(args)...));
}

// A broken invariant: prints "panic: " and the text, then unwinds the task as a
// base::Panicked, which no handler of errors meets.
[[noreturn]] void Panictext(std::string_view text);
template <class... A>
[[noreturn]] void Panic(fmt::format_string<A...> format, A&&... args) {
  Panictext(fmt::format(format, std::forward<A>(args)...));
}

}  // namespace kern
