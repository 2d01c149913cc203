// dial tcp!host!port: joins a connection to the standard input and output, until the
// other side ends it.

#include "guest/lib/io.h"

static void copy(int from, int to) {
  char buf[8192];
  for (std::string_view next; !(next = read(from, buf)).empty();) write(to, next);
}

// Makes a connection by a line of the connection server: the file that makes one, and what
// to write there. Gives its data, or -1.
static int connect(const std::string& line) {
  const size_t blank = std::min(line.find(' '), line.size());
  const std::string clone = line.substr(0, blank), message = text("connect", line.substr(blank));
  int ctl = open(clone.c_str(), ORDWR);
  if (ctl < 0) return -1;
  char buf[16];
  int n = read(ctl, buf, sizeof buf), data = -1;
  if (n >= 0 && write(ctl, message.data(), int(message.size())) >= 0) {
    const std::string_view conversation(buf, size_t(n));
    data = open(text(folderof(clone), conversation, "/data").c_str(), ORDWR);
  }
  close(ctl);
  return data;
}

int main(int argc, char** argv) {
  Args args(argc, argv, "", "tcp!host!port");
  if (args.names.size() != 1) args.misused();

  char buf[256];
  int cs = open("/net/cs", ORDWR), data = -1;
  if (cs < 0 || write(cs, args.names[0].data(), int(args.names[0].size())) < 0) fail(errstr());
  seek(cs, 0, 0);
  std::vector<std::string> lines;  // one for each address of the host
  for (std::string_view line; !(line = read(cs, buf)).empty();) lines.emplace_back(line);

  // Some may not answer, and none keeps us for minutes from the next. The best comes first, so
  // that one's failure tells most.
  notify([](Ureg*, const char* note) { return std::string_view(note) == "alarm" ? NCONT : NDFLT; });
  std::string why;
  for (size_t i = 0; i < lines.size() && data < 0; i++) {
    alarm(i + 1 < lines.size() ? 10'000 : 0);
    data = connect(lines[i]);
    if (data < 0 && (why.empty() || why == "interrupted")) why = errstr();
  }
  alarm(0);
  if (data < 0) fail(why);

  int sender = fork();
  if (sender == 0) {
    copy(0, data);
    exits(nullptr);
  }
  int receiver = fork();
  if (receiver == 0) {
    copy(data, 1);
    exits(nullptr);
  }
  // However the receiver ends, the sender must not take what is typed next.
  std::string ended;
  for (int n; receiver > 0 && number(ended) != receiver && (n = await(buf, sizeof buf)) > 0;)
    ended.assign(buf, size_t(n));
  tell(text("/proc/", sender, "/ctl"), "kill");
  if (receiver < 0) fail(errstr());
  while (await(buf, sizeof buf) > 0) continue;  // until it has let go of the next line
  if (!ended.ends_with("''")) exits("error");
}
