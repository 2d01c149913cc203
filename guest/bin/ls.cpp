// ls [-l] [name...]: lists what is in directories; -l adds mode, owner, size and time.

#include "guest/lib/io.h"

static std::string mode(uint32_t bits) {
  std::string s(bits & DMDIR ? "d" : "-");
  for (int i = 8; i >= 0; i--) s += bits >> i & 1 ? "xwr"[i % 3] : '-';
  return s;
}

int main(int argc, char** argv) {
  Args args(argc, argv, "l", "[-l] [name...]");
  if (args.names.empty()) args.names = {""};
  int failed = 0;
  std::string lines;
  auto add = [&](const fcall::Dir& entry, const std::string& name) {
    if (args['l'])
      lines += text(mode(entry.Mode), ' ', padded(entry.Uid, 8), ' ', padded(text(entry.Length), 9),
                    ' ', date(entry.Mtime), ' ');
    lines += name + '\n';
  };
  for (const std::string& name : args.names) {
    std::string at = name.empty() ? "." : name;
    auto self = stat(at);
    if (self && !(self->Mode & DMDIR)) {
      add(*self, name);
    } else if (auto entries = list(at)) {
      for (const fcall::Dir& entry : *entries)
        add(entry, name.empty() ? entry.Name : within(name, entry.Name));
    } else {
      warn(errstr());
      failed = 1;
    }
  }
  write(1, lines);
  return failed;
}
