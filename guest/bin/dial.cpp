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

// Waits for the end of one child, and gives the report of it.
static std::string endof(int child) {
  char buf[256];
  for (int n; (n = await(buf, sizeof buf)) > 0;)
    if (const std::string_view report(buf, size_t(n)); number(report) == child)
      return std::string(report);
  return "";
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
  const std::string ended = receiver > 0 ? endof(receiver) : "";
  // However the receiver ends, the sender must not take what is typed next. It has let go of that
  // when its end is reported, and when nobody can tell it any more.
  if (tell(text("/proc/", sender, "/ctl"), "kill")) endof(sender);
  if (receiver < 0) fail(errstr());
  if (!ended.ends_with("''")) exits("error");
}
