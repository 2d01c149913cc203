// mv from... to: renames files and folders, or moves them to another folder.

#include "guest/lib/files.h"

// Why nothing gets a name that something has.
static constexpr std::string_view taken = "file already exists";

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
static std::string beside(const std::string& file, std::string_view kind) {
  return text(folderof(file), basename(file).substr(0, 240), '.', getpid(), kind);
}

// A file that has the name already steps aside, and goes when the new one is in its place.
// Others may do the same just now, so what fails is tried again.
static bool replace(const std::string& from, const std::string& to) {
  Undisturbed names;
  const std::string name = basename(to), old = beside(to, ".old");
  std::string why;
  for (int tries = 0; tries < 10; tries++) {
    const bool stepped = rename(to, basename(old));
    if (!stepped) why = errstr(to);
    const bool moved = rename(from, name);
    if (moved && (!stepped || remove(old.c_str()) >= 0)) return true;
    if (stepped) why = errstr(to);
    if (moved) rename(to, basename(from));
    // Where the host ignores capitals, a file may have stepped aside for itself.
    const bool itself = stepped && !moved && !stat(from);
    if (stepped && !rename(old, name) && errstr() == taken) remove(old.c_str());  // by another
    if (itself && stat(from)) return true;
  }
  return told(why);
}

// The same with a file from another folder, which comes whole before the old one goes. Written
// into that, it would change what a link leads to, and what has another name as well. But what
// nobody may write stays. And the host may have two names for one folder, mounted twice or in
// other capitals: what is beside the new file is then beside the old one.
static bool exchange(const std::string& from, const std::string& to) {
  int old = open(to.c_str(), OWRITE);
  if (old < 0) return told(errstr(to));
  close(old);
  static std::string part;
  part = beside(to, ".part");
  notify([](Ureg*, const char*) {
    remove(part.c_str());
    return NDFLT;
  });
  bool well = copy(from, part, true, true);
  if (well && stat(folderof(from) + basename(part)))
    well = told(text(from, " and ", to, " are in the same folder"));
  well = well && replace(part, to);
  if (!well) remove(part.c_str());
  notify(nullptr);
  return well;
}

static bool move(const std::string& from, const std::string& to) {
  if (std::string name = basename(from); name == "." || name == "..")
    return told(from + " cannot be moved");
  if (to.empty()) return told("empty file name: ''");  // a new name that changes nothing
  auto source = stat(from);
  if (!source) return told(errstr(from));
  auto target = stat(to), here = stat(folderof(from) + "."), there = stat(folderof(to) + ".");
  if (target && same(*source, *target)) return told(text(from, " and ", to, " are the same file"));
  if (target && (source->Mode ^ target->Mode) & DMDIR)
    return told(to + (source->Mode & DMDIR ? " is no folder" : " is a folder"));
  if (here && there && same(*here, *there)) {
    if (rename(from, basename(to))) return true;
    std::string why = errstr(from);
    return target || why.starts_with(taken) ? replace(from, to) : told(why);
  }
  // Only an empty folder gives way to another.
  if (target && (target->Mode & DMDIR) && remove(to.c_str()) < 0) return told(errstr(to));
  // Only the host's files have links. A device allows no file beside its own.
  bool exchanged = target && !(target->Mode & DMDIR) && onhost(target->Qid.Path);
  return (exchanged ? exchange(from, to) : copy(from, to, true, true)) && removeall(from);
}

int main(int argc, char** argv) {
  Args args(argc, argv, "", "from... to");
  return toeach(args, move);
}
