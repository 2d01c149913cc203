// What there is once in the program, made when somebody first needs it.
#pragma once

namespace base {

// The only T, so a type of the caller's own. It is never destroyed, since tasks may use it up to
// the very end.
template <class T>
T& sole() {
  static T& made = *new T;
  return made;
}
// The same for tables, which nobody changes.
template <class T>
const T& once() {
  return sole<T>();
}

}  // namespace base
