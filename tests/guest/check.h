// Checks made inside a guest program: the first that fails is its exit message.
#pragma once

#include <charconv>
#include <string_view>

#include "guest/lib/sys.h"

#define CHECK(condition) \
  if (!(condition)) failed(__LINE__, #condition)

[[noreturn]] inline void failed(int line, std::string_view condition) {
  char text[128] = "line ";
  char* end = std::to_chars(text + 5, text + 20, line).ptr;
  *end++ = ':';
  *end++ = ' ';
  end += condition.copy(end, size_t(text + sizeof text - 1 - end));
  *end = 0;
  exits(text);
}

// The process's error text, which is empty from then on.
inline std::string_view error() {
  static char text[128];
  text[0] = 0;
  errstr(text, sizeof text);
  return text;
}

// Waits for a child; its exit message without name, number and quotes.
inline std::string_view waited() {
  static char record[256];
  int n = await(record, sizeof record);
  if (n < 0) return "no child";
  std::string_view all(record, size_t(n));
  size_t colon = all.find(": ");
  if (colon == all.npos) return all.ends_with(" ''") ? "" : all;
  return all.substr(colon + 2, all.size() - colon - 3);
}

// Runs f in a new process; the process ends with it.
template <class F>
int spawn(int flags, F f) {
  int pid = rfork(RFPROC | flags);
  if (pid == 0) {
    f();
    exits(nullptr);
  }
  return pid;
}

inline void print(std::string_view text) { write(1, text.data(), int(text.size())); }
