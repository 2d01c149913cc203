// Tables that are made when somebody first needs them.
#pragma once

namespace base {

// The one T of the program. It is never destroyed, since tasks may use it up to the very end.
template <class T>
const T& once() {
  static const T& made = *new T;
  return made;
}

}  // namespace base
