// cp [-r] from... to: copies files, -r folders with all they hold.

#include "guest/lib/files.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "r", "[-r] from... to");
  auto files = [](const std::string& from, const std::string& to) { return copy(from, to, false); };
  auto all = [](const std::string& from, const std::string& to) { return copy(from, to, true); };
  return args['r'] ? toeach(args, all) : toeach(args, files);
}
