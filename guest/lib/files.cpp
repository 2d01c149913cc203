// The kernel says what a name stands for, not whether a link led there. But two names
// of one file have the same qid, and that is enough: a folder that is met again below
// itself, or below its own copy, is not entered. Removing needs less still. The host
// removes a link as it is, and only a folder itself can be "not empty".

#include "guest/lib/files.h"

#include <algorithm>

// Of "note" and "Note" a host that ignores capitals would keep only one.
static constexpr char capitals[] = " is there already, perhaps in other capitals";

bool told(std::string_view why) {
  warn(why);
  return false;
}

// Servers count their files each for itself, so their numbers mean little. Files of the host
// have the same by whichever folder they are reached. Only a shared folder itself has 0, like
// the root of a server that may have its device number, too.
bool same(const fcall::Dir& one, const fcall::Dir& other) {
  if (one.Qid.Path != other.Qid.Path || one.Qid.Type != other.Qid.Type) return false;
  bool folder = one.Mode & DMDIR, top = folder && one.Qid.Path == 0;
  if (one.Type == other.Type && one.Dev == other.Dev && (!top || one.Mtime == other.Mtime))
    return true;
  return onhost(one.Qid.Path) &&
         (folder || (one.Qid.Vers == other.Qid.Vers && one.Length == other.Length));
}

// The same time and length: a file that has not changed, or two links to one.
static bool alike(const fcall::Dir& one, const fcall::Dir& other) {
  return one.Mtime == other.Mtime && one.Length == other.Length;
}

// Calls f for the name of all that is in a folder.
template <class F>
static bool each(const std::string& folder, F f) {
  auto entries = list(folder);
  if (!entries) return told(errstr(folder));
  bool well = true;
  for (const fcall::Dir& entry : *entries) well &= f(entry.Name);
  return well;
}

bool removeall(const std::string& name) {
  if (remove(name.c_str()) >= 0) return true;
  std::string why = errstr(name);  // ends with the name, which may say anything
  if (why.substr(0, why.find('\'')).find("not empty") == why.npos) return told(why);
  return each(name, [&](const std::string& entry) { return removeall(within(name, entry)); }) &&
         (remove(name.c_str()) >= 0 || told(errstr(name)));
}

// The host's files all show as programs, 0777 or 0555. Their copies are none there, and run
// here all the same.
static uint32_t permissions(const fcall::Dir& source) {
  const uint32_t mode = source.Mode & 0777;
  return mode == 0777 || mode == 0555 ? mode & 0666 : mode;
}

// A named pipe of the host looks like an empty file, and perhaps nobody ever writes to it.
static int readsoon(int fd, std::span<char> room) {
  notify([](Ureg*, const char* note) { return std::string_view(note) == "alarm" ? NCONT : NDFLT; });
  alarm(2000);
  int n = read(fd, room.data(), int(room.size()));
  alarm(0);
  return n;
}

static bool copyfile(const std::string& from, const std::string& to, const fcall::Dir& source,
                     const std::optional<fcall::Dir>& target, bool waits) {
  int in = open(from.c_str(), OREAD);
  if (in < 0) return told(errstr(from));
  char buf[32768];
  auto next = [&] {
    return waits || source.Length ? read(in, buf, sizeof buf) : readsoon(in, buf);
  };
  // A hard link has a qid of its own. What looks like one is not emptied first: at worst the file
  // gets its own bytes again.
  bool twin = target && alike(*target, source);
  int n = next(), out = -1;  // what cannot be read gets no copy
  std::string why;
  if (n >= 0) {
    out = twin ? open(to.c_str(), OWRITE) : create(to.c_str(), OWRITE, permissions(source));
    if (out < 0) why = errstr(to);
  }
  for (; n > 0 && why.empty(); n = next())
    // A disk that fills up takes a part first, and tells the reason at the next write.
    for (int done = 0, more; why.empty() && done < n; done += more)
      if ((more = write(out, buf + done, n - done)) <= 0) why = errstr(to);
  if (n < 0 && why.empty()) {
    why = errstr(from);
    if (why.starts_with("interrupted")) why = "nothing comes out of " + from;
  }
  if (why.empty() && !kept(out)) why = errstr(to);
  close(in);
  close(out);
  return why.empty() || told(why);
}

namespace {

struct Copy {
  const bool moves;
  std::vector<fcall::Dir> above = {};  // folders round the place where the copy is, on both sides

  // Adds the folders that lie above this one.
  void climb(std::string folder) {
    auto top = stat("/");
    for (auto at = stat(folder); at && top; at = stat(folder += "/..")) {
      bool over = same(*at, *top) || (!above.empty() && at->Qid == above.back().Qid &&
                                      at->Mtime == above.back().Mtime);
      above.push_back(*at);
      if (over) return;  // at the top, or at that of a device
    }
  }

  bool folder(const std::string& from, const std::string& to, const fcall::Dir& source,
              bool exists) {
    if (above.empty()) {
      climb(from + "/..");
      climb(folderof(to) + ".");
    }
    for (const fcall::Dir& at : above)
      if (same(at, source)) return told(from + " cannot go into itself");
    size_t depth = above.size();
    if (!exists) {
      const std::string inside = within(from, basename(to));
      const bool another = bool(stat(inside));
      int fd = create(to.c_str(), OREAD, DMDIR | 0700 | (source.Mode & 0777));
      if (fd < 0) return told(errstr(to));
      close(fd);
      // The host may have two names for one folder, mounted twice or in other capitals.
      if (!another && stat(inside)) {
        remove(to.c_str());
        return told(from + " cannot go into itself");
      }
    }
    above.push_back(source);
    if (auto made = stat(to)) above.push_back(*made);
    bool well = each(from, [&](const std::string& entry) {
      return any(within(from, entry), within(to, entry), true, !exists);
    });
    above.resize(depth);
    return well;
  }

  bool any(const std::string& from, const std::string& to, bool folders, bool fresh = false) {
    auto source = stat(from);
    if (!source) return told(errstr(from));
    auto target = stat(to);
    if (target && same(*target, *source))
      return told(text(from, " and ", to, " are the same file"));
    if (target && fresh) return told(to + capitals);
    bool folder = source->Mode & DMDIR;
    if (folder && !folders) return told(from + " is a folder");
    if (target && folder != bool(target->Mode & DMDIR))
      return told(to + (folder ? " is no folder" : " is a folder"));
    bool well = folder ? this->folder(from, to, *source, bool(target))
                       : copyfile(from, to, *source, target, !folders);
    if (well && moves) {
      auto now = stat(from);
      if (!now || !alike(*now, *source))
        return told(from + " changed while it was copied, and stays");
      fcall::Dir change = nochange();
      change.Mtime = source->Mtime;
      wstat(to, change);
    }
    return well;
  }
};

}  // namespace

bool copy(const std::string& from, const std::string& to, bool folders, bool moves) {
  return Copy{moves}.any(from, to, folders);
}

int toeach(const Args& args,
           const std::function<bool(const std::string& from, const std::string& to)>& f) {
  if (args.names.size() < 2) args.misused();
  auto clean = [](std::string name) {
    while (name.size() > 1 && name.ends_with('/')) name.pop_back();
    return name;
  };
  std::string to = clean(args.names.back());
  auto target = stat(to);
  bool folder = target && (target->Mode & DMDIR);
  auto first = stat(args.names[0]);
  bool becomes = first && (first->Mode & DMDIR) && !target;  // a folder may get a name with a slash
  if (!folder && (args.names.size() > 2 || (to != args.names.back() && !becomes)))
    fail(to, " is no folder");

  struct Way {
    std::string from, to;
    std::optional<fcall::Dir> before = {};  // what is there when nothing has gone yet
  };
  std::vector<Way> ways;
  for (size_t i = 0; i + 1 < args.names.size(); i++) {
    std::string from = clean(args.names[i]), name = basename(from);
    if (!folder || name == "." || name == ".." || name == "/")  // what is in it goes there
      ways.push_back({from, to});
    else
      ways.push_back({from, within(to, name), stat(within(to, name))});
  }
  bool well = true;
  for (const Way& way : ways) {
    const auto now = stat(way.to);
    std::string why;
    if (now && way.to != to && &way != &ways[0]) {
      // Of files with one name, from several folders, only the last would be left.
      auto other = std::ranges::find(ways, way.to, &Way::to);
      if (&*other != &way)
        why = text(other->from, " and ", way.from, " would both be ", way.to);
      else if (!way.before || !alike(*now, *way.before))
        why = way.to + capitals;
    }
    well &= why.empty() ? f(way.from, way.to) : told(why);
  }
  return !well;
}
