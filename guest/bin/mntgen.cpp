// mntgen -s service dir: lets every name below dir be a mount point.
//
// Whoever walks to a name finds an empty folder. It lasts while somebody holds it, as
// a mount does, so a listing shows the names in use.

#include <algorithm>

#include "guest/lib/io.h"
#include "guest/lib/server.h"

class Mountpoints : public Server {
  size_t find(std::string_view name) override {
    if (size_t known = Server::find(name)) return known;
    auto unused = std::ranges::find(files_, 0, &File::users);
    if (unused == files_.end()) unused = files_.insert(unused, File());
    *unused = {std::string(name), DMDIR | 0555};
    return size_t(unused - files_.begin());
  }
};

int main(int argc, char** argv) {
  Args args(argc, argv, "s:", "-s service dir");
  if (!args['s'] || args.names.size() != 1) args.misused();
  Server::start(args['s'], args.names[0].c_str(), MAFTER, [](int fd) { Mountpoints().serve(fd); });
}
