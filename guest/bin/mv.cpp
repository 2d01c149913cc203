// mv from... to: renames files and folders, or moves them to another folder.

#include "guest/lib/files.h"

static bool rename(const std::string& file, const std::string& name) {
  fcall::Dir change = nochange();
  change.Name = name;
  return wstat(file, change);
}

// While this lives, Del waits.
struct Undisturbed {
  Undisturbed() {
    notify([](Ureg*, const char* note) {
      if (std::string_view(note) != "interrupt") return NDFLT;
      interrupted = true;
      return NCONT;
    });
  }
  ~Undisturbed() {
    notify(nullptr);
    if (interrupted) exits("interrupt");
  }
  static inline volatile bool interrupted;
};

// A file that has the name already steps aside, and goes when the new one is in its place.
static bool replace(const std::string& from, const std::string& to) {
  Undisturbed names;
  std::string name = basename(to), aside = text(name, '.', getpid());
  std::string folder = to.substr(0, to.size() - name.size());
  if (!rename(to, aside)) return told(errstr(to));
  bool moved = rename(from, name);
  if (moved && remove((folder + aside).c_str()) >= 0) return true;
  std::string why = errstr(to);
  if (moved) rename(to, basename(from));
  rename(folder + aside, name);
  return told(why);
}

static bool move(const std::string& from, const std::string& to) {
  if (std::string name = basename(from); name == "." || name == "..")
    return told(from + " cannot be moved");
  auto folder = [](const std::string& name) {
    return stat(name.substr(0, name.rfind('/') + 1) + ".");
  };
  auto source = stat(from);
  if (!source) return told(errstr(from));
  auto target = stat(to), here = folder(from), there = folder(to);
  if (target && same(*source, *target)) return told(text(from, " and ", to, " are the same file"));
  if (target && (source->Mode & DMDIR) && !(target->Mode & DMDIR)) return told(to + " is no folder");
  if (here && there && same(*here, *there)) {
    if (rename(from, basename(to))) return true;
    return target ? replace(from, to) : told(errstr(from));
  }
  // Only an empty folder gives way to another.
  if (target && (target->Mode & DMDIR) && remove(to.c_str()) < 0) return told(errstr(to));
  return copy(from, to, true) && removeall(from);
}

int main(int argc, char** argv) {
  Args args(argc, argv, "", "from... to");
  return toeach(args, move);
}
