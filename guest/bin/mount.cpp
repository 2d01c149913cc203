// mount [-a | -b] [-c] service onto [tree]: shows the files of a server. The options
// are those of bind.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "abc", "[-a | -b] [-c] service onto [tree]");
  if (args.names.size() < 2 || args.names.size() > 3) args.misused();
  // A file of the host would get the first request written over it.
  auto file = stat(args.names[0]);
  if (file && file->Length > 0 && onhost(file->Qid.Path)) fail(args.names[0], " is no service");
  int server = open(args.names[0].c_str(), ORDWR);
  const char* tree = args.names.size() > 2 ? args.names[2].c_str() : "";
  if (server < 0 || mount(server, -1, args.names[1].c_str(), joining(args), tree) < 0)
    fail(errstr());
}
