// Raising kernel errors, and the bounded copy that every kernel text goes through.

#include "pkg/kern/error.h"

#include <cstddef>

#include "base/text.h"
#include "pkg/kern/proc.h"

namespace kern {

void Error(std::string_view text) {
  if (!up) throw Kerror{std::string(text)};
  up->Errstr = Kstrcpy(text, ERRMAX);
  throw Kerror{up->Errstr};
}

void Nexterror() { throw Kerror{up ? up->Errstr : std::string()}; }

void Oserror(int error) { Error(base::hosterror(error)); }

bool Quietly(const std::function<void()>& cleanup) {
  std::string errstr;
  if (up) errstr.swap(up->Errstr);
  bool done = true;
  try {
    cleanup();
  } catch (const Kerror&) {
    done = false;
  } catch (const std::exception&) {
    done = false;
  }
  if (up) errstr.swap(up->Errstr);
  return done;
}

std::string Kstrcpy(std::string_view text, int n) {
  text = cstr(text);
  if (std::ptrdiff_t(text.size()) < n) return std::string(text);
  if (n < 4) return std::string(text.substr(0, n > 0 ? n - 1 : 0));
  // Room for the dots costs a whole character, however long it is.
  size_t end = n - 4;
  while (end > 0 && (uint8_t(text[end - 1]) & 0xC0) == 0x80) end--;
  if (end > 0) end--;
  return std::string(text.substr(0, end)) + "...";
}

}  // namespace kern
