// cmp one other: succeeds when two files are the same, and tells where they differ.

#include <algorithm>

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "one other");
  if (args.names.size() != 2) args.misused();
  std::string content[2];
  for (int i = 0; i < 2; i++) {
    int fd = open(args.names[i].c_str(), OREAD);
    if (fd < 0) fail(errstr());
    content[i] = readall(fd);
  }
  auto [one, other] = std::ranges::mismatch(content[0], content[1]);
  if (one == content[0].end() && other == content[1].end()) return 0;
  print(args.names[0], " and ", args.names[1], " differ at byte ", one - content[0].begin() + 1, '\n');
  return 1;
}
