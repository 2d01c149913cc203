// mv from... to: renames files and folders, or moves them to another folder.

#include "guest/lib/files.h"

static bool move(const std::string& from, const std::string& to) {
  size_t name = to.rfind('/') + 1;
  auto source = stat(from), top = stat("/");
  if (!source) {
    warn(errstr());
    return false;
  }
  for (std::string up = to.substr(0, name) + "."; auto folder = stat(up); up += "/..") {
    if (same(*folder, *source)) {
      warn(from, " cannot go into itself");
      return false;
    }
    if (same(*folder, *top)) break;
  }
  if (from.substr(0, from.rfind('/') + 1) != to.substr(0, name))
    return copy(from, to, true) && removeall(from);
  fcall::Dir change = nochange();
  change.Name = to.substr(name);
  if (wstat(from, change) || (remove(to.c_str()) >= 0 && wstat(from, change))) return true;
  warn(errstr());
  return false;
}

int main(int argc, char** argv) {
  Args args(argc, argv, "", "from... to");
  return toeach(args, move);
}
