// bind [-a | -b] [-c] what onto: shows a file or folder at another place of the name
// space. -a and -b join it with what is there, after or before; -c lets new files go
// to it.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "abc", "[-a | -b] [-c] what onto");
  if (args.names.size() != 2) args.misused();
  if (bind(args.names[0].c_str(), args.names[1].c_str(), joining(args)) < 0) fail(errstr());
}
