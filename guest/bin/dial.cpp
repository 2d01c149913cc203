// dial tcp!host!port: joins a connection to the standard input and output, until the
// other side ends it.

#include "guest/lib/io.h"

static void copy(int from, int to) {
  char buf[8192];
  for (std::string_view next; !(next = read(from, buf)).empty();) write(to, next);
}

int main(int argc, char** argv) {
  Args args(argc, argv, "", "tcp!host!port");
  if (args.names.size() != 1) args.misused();

  // The connection server tells which file makes a connection, and what to write there.
  char buf[256];
  int cs = open("/net/cs", ORDWR);
  if (cs < 0 || write(cs, args.names[0].data(), int(args.names[0].size())) < 0) fail(errstr());
  seek(cs, 0, 0);
  int n = read(cs, buf, sizeof buf);
  std::string_view answer(buf, n < 0 ? 0 : size_t(n));
  size_t blank = answer.find(' ');
  if (blank == answer.npos) fail(errstr());
  std::string clone(answer.substr(0, blank)), connect = text("connect ", answer.substr(blank + 1));

  int ctl = open(clone.c_str(), ORDWR);
  if (ctl < 0 || (n = read(ctl, buf, sizeof buf)) < 0 || write(ctl, connect.data(), int(connect.size())) < 0)
    fail(errstr());
  std::string conversation(buf, size_t(n));
  int data = open(text(clone.substr(0, clone.rfind('/') + 1), conversation, "/data").c_str(), ORDWR);
  if (data < 0) fail(errstr());

  int sender = fork();
  if (sender == 0) {
    copy(0, data);
    exits(nullptr);
  }
  copy(data, 1);
  tell(text("/proc/", sender, "/ctl"), "kill");
}
