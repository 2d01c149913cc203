// sleep seconds

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "seconds");
  if (args.names.size() != 1) args.misused();
  return sleep(number(args.names[0]) * 1000) < 0;
}
