// rm [-fr] file...: removes files, -r folders with all they hold. -f says nothing
// of what is not there.

#include "guest/lib/files.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "fr", "[-fr] file...");
  bool well = true;
  for (const std::string& name : args.names) {
    if (args['f'] && !stat(name)) continue;
    if (std::string last = basename(name); last == "." || last == "..") {
      warn(name, " cannot be removed");
      well = false;
    } else if (args['r']) {
      well &= removeall(name);
    } else if (remove(name.c_str()) < 0) {
      warn(errstr(name));
      well = false;
    }
  }
  return !well;
}
