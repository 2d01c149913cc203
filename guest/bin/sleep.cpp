// sleep seconds: waits so long; 0.5 is half a second.

#include <algorithm>

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "seconds");
  int64_t ms = args.names.size() == 1 ? thousandths(args.names[0]) : -1;
  if (ms < 0) args.misused();
  for (int64_t part; ms > 0; ms -= part) {
    part = std::min<int64_t>(ms, INT32_MAX);
    if (sleep(int(part)) < 0) fail(errstr());
  }
}
