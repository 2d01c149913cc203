// cmp one other: succeeds when two files are the same, and tells where they differ.

#include <algorithm>

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "one other");
  if (args.names.size() != 2) args.misused();
  int fd[2];
  for (int i = 0; i < 2; i++)
    if ((fd[i] = open(args.names[i].c_str(), OREAD)) < 0) fail(errstr());

  char buf[2][8192];
  int64_t same = 0;
  std::string_view one, other;
  do {
    one = readfull(fd[0], buf[0]);
    other = readfull(fd[1], buf[1]);
    auto differ = std::ranges::mismatch(one, other);
    same += differ.in1 - one.begin();
    if (differ.in1 == one.end() && differ.in2 == other.end()) continue;
    print(args.names[0], " and ", args.names[1], " differ at byte ", same + 1, '\n');
    return 1;
  } while (one.size() == sizeof buf[0]);
}
