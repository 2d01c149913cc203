// echo [-n] [word...]: writes its arguments, and a newline unless told not to.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  bool newline = argc < 2 || std::string_view(argv[1]) != "-n";
  const int first = newline ? 1 : 2;
  std::string line;
  for (int i = first; i < argc; i++) {
    if (i > first) line += ' ';
    line += argv[i];
  }
  if (newline) line += '\n';
  if (!line.empty()) write(1, line);
}
