// echo [-n] [word...]: writes its arguments, and a newline unless told not to.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  bool newline = argc < 2 || std::string_view(argv[1]) != "-n";
  std::string line;
  for (int i = newline ? 1 : 2; i < argc; i++) {
    if (!line.empty()) line += ' ';
    line += argv[i];
  }
  if (newline) line += '\n';
  if (!line.empty()) write(1, line);
}
