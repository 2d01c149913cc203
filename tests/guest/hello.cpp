#include "guest/lib/sys.h"

int main(int argc, char** argv) {
  write(1, argv[0], 5);
  return argc - 1;
}
