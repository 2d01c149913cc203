// cp [-r] from... to: copies files, -r folders with all they hold.

#include "guest/lib/files.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "r", "[-r] from... to");
  const bool folders = args['r'];
  return toeach(args, [=](const std::string& from, const std::string& to) {
    return copy(from, to, folders);
  });
}
