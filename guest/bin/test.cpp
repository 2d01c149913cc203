// test -e file, and so on: succeeds when it is so.
//
//   -e  exists          -f  a file, no folder      -d  a folder
//   -r  can be read     -w  can be written         -x  can be run
//   a = b, a != b       for texts

#include "guest/lib/io.h"

// A folder can be written when files can be made in it.
static bool writable(const std::string& name, bool folder) {
  int fd = folder ? create(within(name, text("test.", getpid())).c_str(), OWRITE | ORCLOSE, 0600)
                  : open(name.c_str(), OWRITE);
  return fd >= 0;
}

static bool file(std::string_view option, const std::string& name) {
  auto entry = stat(name);
  bool folder = entry && entry->Mode & DMDIR;
  if (option == "-e") return entry.has_value();
  if (option == "-f") return entry && !folder;
  if (option == "-d") return folder;
  if (option == "-r") return open(name.c_str(), OREAD) >= 0;
  if (option == "-w") return writable(name, folder);
  if (option == "-x") return entry && entry->Mode & 0111;
  fail("no such test: ", option);
}

int main(int argc, char** argv) {
  if (argc == 3) return !file(argv[1], argv[2]);
  if (argc != 4) {
    write(2, "usage: test -efdrwx file, or test a = b\n");
    exits("usage");
  }
  std::string_view a = argv[1], how = argv[2], b = argv[3];
  if (how == "=") return a != b;
  if (how == "!=") return a == b;
  fail("no such test: ", how);
}
