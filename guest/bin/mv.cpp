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

// Another name for a while, in the same folder, which no numbered copy has. The host's are no
// longer than 255 bytes.
static std::string beside(const std::string& name, std::string_view kind) {
  return text(name.substr(0, 240), '.', getpid(), kind);
}

// A file that has the name already steps aside, and goes when the new one is in its place.
// Others may do the same just now, so what fails is tried again.
static bool replace(const std::string& from, const std::string& to) {
  Undisturbed names;
  const std::string name = basename(to), aside = beside(name, ".old");
  const std::string old = to.substr(0, to.size() - name.size()) + aside;
  std::string why;
  for (int tries = 0; tries < 10; tries++) {
    const bool stepped = rename(to, aside);
    if (!stepped) why = errstr(to);
    const bool moved = rename(from, name);
    if (moved && (!stepped || remove(old.c_str()) >= 0)) return true;
    if (stepped) why = errstr(to);
    if (moved) rename(to, basename(from));
    if (stepped && !rename(old, name) && stat(to)) remove(old.c_str());  // another's is there
  }
  return told(why);
}

// The same with a file from another folder, which comes whole before the old one goes. Written
// into that, it would change what a link leads to, and what has another name as well. But what
// nobody may write stays.
static bool exchange(const std::string& from, const std::string& to) {
  int old = open(to.c_str(), OWRITE);
  if (old < 0) return told(errstr(to));
  close(old);
  static std::string part;
  part = to.substr(0, to.rfind('/') + 1) + beside(basename(to), ".part");
  notify([](Ureg*, const char*) {
    remove(part.c_str());
    return NDFLT;
  });
  bool well = copy(from, part, true, true) && replace(part, to);
  if (!well) remove(part.c_str());
  notify(nullptr);
  return well;
}

static bool move(const std::string& from, const std::string& to) {
  if (std::string name = basename(from); name == "." || name == "..")
    return told(from + " cannot be moved");
  if (to.empty()) return told("empty file name: ''");  // a new name that changes nothing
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
    std::string why = errstr(from);
    return target || stat(to) ? replace(from, to) : told(why);
  }
  // Only an empty folder gives way to another.
  if (target && (target->Mode & DMDIR) && remove(to.c_str()) < 0) return told(errstr(to));
  // Only the host's files have links, and large numbers. A device allows no file beside its own.
  bool exchanged = target && !(target->Mode & DMDIR) && target->Qid.Path >> 32;
  return (exchanged ? exchange(from, to) : copy(from, to, true, true)) && removeall(from);
}

int main(int argc, char** argv) {
  Args args(argc, argv, "", "from... to");
  return toeach(args, move);
}
