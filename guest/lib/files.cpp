#include "guest/lib/files.h"

static bool told(const std::string& why) {
  warn(why);
  return false;
}

static bool copyfile(const std::string& from, const std::string& to, uint32_t mode) {
  int in = open(from.c_str(), OREAD);
  if (in < 0) return told(errstr());
  int out = create(to.c_str(), OWRITE, mode & 0777);
  if (out < 0) {
    close(in);
    return told(errstr());
  }
  char buf[8192];
  int n;
  while ((n = read(in, buf, sizeof buf)) > 0 && write(out, buf, n) == n) {}
  std::string why = n == 0 ? "" : errstr();
  close(in);
  close(out);
  return n == 0 || told(why);
}

bool same(const fcall::Dir& one, const fcall::Dir& other) {
  return one.Qid == other.Qid && one.Type == other.Type && one.Dev == other.Dev;
}

bool copy(const std::string& from, const std::string& to, bool folders) {
  auto source = stat(from), target = stat(to);
  if (!source) return told((stat(from), errstr()));
  if (target && same(*target, *source))
    return told(text(from, " and ", to, " are the same file"));
  if (!(source->Mode & DMDIR)) return copyfile(from, to, source->Mode);
  if (!folders) return told(from + " is a folder");

  auto entries = list(from);  // before the copy, which may lie in it
  if (!entries) return told(errstr());
  if (!target) {
    int fd = create(to.c_str(), OREAD, DMDIR | 0700 | (source->Mode & 0777));
    if (fd < 0) return told(errstr());
    close(fd);
  }
  bool well = true;
  for (const fcall::Dir& entry : *entries)
    well &= copy(within(from, entry.Name), within(to, entry.Name), true);
  return well;
}

bool removeall(const std::string& name) {
  if (remove(name.c_str()) >= 0) return true;  // also a link of the host, whose target stays
  auto self = stat(name);
  if (self && (self->Mode & DMDIR))
    if (auto entries = list(name))
      for (const fcall::Dir& entry : *entries) removeall(within(name, entry.Name));
  return remove(name.c_str()) >= 0 || told(errstr());
}

int toeach(const Args& args, bool (*f)(const std::string& from, const std::string& to)) {
  if (args.names.size() < 2) args.misused();
  const std::string& to = args.names.back();
  auto target = stat(to);
  bool folder = target && (target->Mode & DMDIR);
  if (args.names.size() > 2 && !folder) fail(to, " is no folder");
  bool well = true;
  for (size_t i = 0; i + 1 < args.names.size(); i++)
    well &= f(args.names[i], folder ? within(to, basename(args.names[i])) : to);
  return !well;
}
