// unmount [what] from: takes away what was bound or mounted there, or one part of it.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "[what] from");
  if (args.names.empty() || args.names.size() > 2) args.misused();
  const char* what = args.names.size() > 1 ? args.names[0].c_str() : nullptr;
  if (unmount(what, args.names.back().c_str()) < 0) fail(errstr());
}
