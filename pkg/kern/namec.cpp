// From names to channels.
//
// A name is split into elements, and Walk hands them to devices in batches: as
// many at once as a 9P walk can carry. The qids that come back show whether the
// batch went through a mount point; if so, only the part up to there counts, and
// the walk goes on in what is mounted. ".." travels alone, since it may have to
// step back out of a mount: the path of a channel remembers where it came in.
//
// Walk never crosses the last element's mount point. Whether that happens, and
// whether the union is kept for reading, depends on what the name is for.

#include <algorithm>
#include <shared_mutex>

#include "base/text.h"
#include "pkg/kern/kern.h"

namespace kern {

constexpr size_t MAXNAME = 65535;   // bytes of a name
constexpr size_t MAXDEVPART = 127;  // bytes of its "#x..." part
constexpr size_t DIRSIZE = 113;     // a packed entry with names of usual length

std::string_view validname0(std::string_view name, bool slashok) {
  name = cstr(name);
  if (name.size() > MAXNAME) Error(Enamelong);
  for (unsigned char c : name)
    if (c < 0x20 || c == 0x7F || (c == '/' && !slashok)) {
      constexpr std::string_view what = "bad character in file name: ";
      Errorf("{}{}", what, quote(name, false, ERRMAX - 1 - what.size()));
    }
  return name;
}

// The end of a long name, from a slash on, when an error text has no room for all.
static std::string shownname(std::string_view name, size_t errorsize) {
  auto large = [&](size_t n) { return n >= ERRMAX / 3 && n + errorsize >= 2 * ERRMAX / 3; };
  if (!large(name.size())) return Kstrcpy(name, ERRMAX);

  size_t from = name.size();
  for (;;) {
    size_t slash = name.rfind('/', from - 1);
    if (slash == name.npos || large(name.size() - slash)) break;
    from = slash;
  }
  if (from == name.size()) {  // the last element alone is too long
    from -= ERRMAX / 4;
    for (int i = 0; i < 4 && (name[from] & 0xC0) == 0x80; i++) from++;
  }
  return Kstrcpy("..." + std::string(name.substr(from)), ERRMAX);
}

void Namelenerror(std::string_view name, size_t n, std::string_view error) {
  size_t room = ERRMAX - 1 - std::min<size_t>(ERRMAX - 1, error.size() + 2);
  Errorf("{}: {}", error, quote(shownname(name.substr(0, n), error.size()), true, room));
}

// A name in parts. Elements are never empty and never ".".
struct Elemlist {
  std::vector<std::string_view> elems;
  bool mustbedir = true;  // it ends in '/' or "."
};

static Elemlist parsename(std::string_view name) {
  Elemlist e;
  e.elems.reserve(8);
  for (size_t at = 0; at < name.size();) {
    size_t end = std::min(name.find('/', at), name.size());
    std::string_view elem = name.substr(at, end - at);
    e.mustbedir = end < name.size() || elem == ".";
    if (!elem.empty() && elem != ".") e.elems.push_back(elem);
    at = end + 1;
  }
  return e;
}

// If c is a mount point: its union's first member in c, its head in m, and the
// mount point in the path's last place, so that ".." finds it.
static bool domount(ChanRef& c, MheadRef& m, PathRef* path) {
  if (!Findmount(c, &m, c->Type, c->Dev, c->Qid)) return false;
  if (path) {
    *path = uniquepath(std::move(*path));
    (*path)->Mtpt.back() = m->From.share();
  }
  return true;
}

// The device's walk, with its error as a value.
static std::optional<Walkqid> ewalk(Chan& c, Names names) {
  try {
    return Device(c).Walk(c, names);
  } catch (const Kfault&) {
    throw;
  } catch (const Kerror& e) {
    up->Errstr = e.Text;
    return {};
  }
}

// Whether a note has ended the walk that has just failed, which says nothing about the
// names: no other file may stand in for theirs.
static bool noted() { return up->Errstr == Eintr; }

// Walks from the members of a union after the first: c becomes the one that has
// the names.
static std::optional<Walkqid> walkothers(ChanRef& c, Mhead& head, Names names) {
  std::vector<ChanRef> members;
  {
    std::shared_lock lock(head.Lock);
    for (size_t i = 1; i < head.Union.size(); i++) members.push_back(head.Union[i]->To.share());
  }
  for (ChanRef& member : members) {
    if (noted()) break;
    if (auto walked = ewalk(*member, names)) {
      c = std::move(member);
      return walked;
    }
  }
  return {};
}

// The names that one device walk can take.
static Names nextbatch(Names names) {
  names = names.first(std::min<size_t>(names.size(), fcall::MAXWELEM));
  size_t dotdot = size_t(std::ranges::find(names, "..") - names.begin());
  return names.first(std::max<size_t>(dotdot, 1));
}

bool Walk(ChanRef& start, Names names, bool nomount, int* nerror) {
  ChanRef c = start.share();
  PathRef path = c->Path.share();
  MheadRef head;         // the union that c is the first member of, if any
  bool crossed = false;  // c was reached through its mount point
  size_t done = 0;
  auto fail = [&](size_t element) {
    if (nerror) *nerror = int(element);
    return false;
  };
  auto failwith = [&](size_t element, std::string_view text) {
    up->Errstr = text;
    return fail(element);
  };

  while (done < names.size()) {
    if (!Isdir(*c)) return failwith(done, Enotdir);
    Names batch = nextbatch(names.subspan(done));
    bool dotdot = batch[0] == "..";

    if (!dotdot && !nomount && !crossed) domount(c, head, &path);
    auto walked = ewalk(*c, batch);
    if (!walked && head) walked = walkothers(c, *head, batch);
    if (!walked) return fail(done + 1);

    // Did it go through a mount point before the batch's last name?
    ChanRef next;
    MheadRef nexthead;
    size_t n = 0;
    crossed = false;
    while (!nomount && !crossed && n < size_t(walked->Nqid) && n + 1 < batch.size())
      crossed = Findmount(next, &nexthead, c->Type, c->Dev, walked->Qid[n++]);

    if (!crossed) {
      n = size_t(walked->Nqid);
      if (!walked->Clone) {  // not all names are there
        bool indir = n == 0 || (walked->Qid[n - 1].Type & QTDIR);
        return indir ? failwith(done + n + 1, Enonexist) : failwith(done + n, Enotdir);
      }
      next = std::move(walked->Clone);
    }
    for (size_t i = 0; i < n; i++)
      path = addelem(std::move(path), batch[i],
                     crossed && i + 1 == n ? nexthead->From.get() : nullptr);
    if (dotdot && path->Mtpt.back()) next = std::move(path->Mtpt.back());  // out of the mount

    c = std::move(next);
    head = std::move(nexthead);
    done += n;
  }

  c = Cunique(std::move(c));
  c->Path = std::move(path);
  start = std::move(c);
  if (nerror) *nerror = int(done);
  return true;
}

// What a name is resolved for.
struct Purpose {
  Access amode;
  int omode;
  uint32_t perm;
  bool nomount;  // the name is a device's own: what is mounted does not count
};

// Crosses the final mount point; for opening, opens what is there.
static ChanRef enter(ChanRef c, const Purpose& to) {
  PathRef path = c->Path.share();
  MheadRef head;
  bool crossed = !to.nomount && domount(c, head, &path);
  c = Cunique(std::move(c));
  c->Path = std::move(path);
  c->Ismtpt = crossed;
  if (to.amode == Aaccess || to.amode == Aremove) return c;

  if (head) {  // a union is read member by member
    std::shared_lock lock(head->Lock);
    if (head->Union.size() > 1) c->Umh = head.share();
  }
  c = Device(*c).Open(std::move(c), to.omode & ~OCEXEC);
  if (to.omode & ORCLOSE) c->Flag |= CRCLOSE;
  return c;
}

// The member of the union in which new files are made.
static ChanRef Createdir(Mhead& head) {
  ChanRef to;
  {
    std::shared_lock lock(head.Lock);
    auto m = std::ranges::find_if(head.Union, [](const Mount* m) { return m->Mflag & MCREATE; });
    if (m != head.Union.end()) to = (*m)->To.share();
  }
  if (!to) Error("mounted directory forbids creation");
  return Cclone(*to);
}

static ChanRef createin(Chan& parent, std::string_view name, const Purpose& to) {
  ChanRef dir;
  MheadRef head;
  if (!to.nomount && Findmount(dir, &head, parent.Type, parent.Dev, parent.Qid))
    dir = Createdir(*head);
  else
    dir = Cclone(parent);
  dir->Path = parent.Path.share();

  ChanRef c = Device(*dir).Create(std::move(dir), name, to.omode & ~(OEXCL | OCEXEC), to.perm);
  if (to.omode & ORCLOSE) c->Flag |= CRCLOSE;
  c->Path = addelem(std::move(c->Path), name);
  return c;
}

// Creates the file, or opens and empties the one that is there.
static ChanRef create(ChanRef parent, Names name, Purpose to) {
  if (!Walk(parent, name, to.nomount)) {
    if (noted()) Nexterror();
    try {
      return createin(*parent, name[0], to);
    } catch (const Kerror& e) {
      // Another process may have created it in the meantime.
      if ((to.omode & OEXCL) || !Walk(parent, name, to.nomount)) Error(e.Text);
    }
  } else if (to.omode & OEXCL) {
    Error(Eexist);
  }
  // A file that stands where a folder is wanted keeps its contents.
  if ((to.perm & DMDIR) && !Isdir(*parent)) Error(Eexist);
  to.omode |= OTRUNC;
  return enter(std::move(parent), to);
}

// The root of the device that "#x..." names, with the rest of the name.
static ChanRef attach(std::string_view& name, Access amode) {
  size_t end = std::min(name.find('/', 2), name.size());
  if (end > MAXDEVPART) Error("file name syntax");
  base::Decoded dc = base::decoderune(name.substr(1));
  int type = Devno(char32_t(dc.rune));
  if (type < 0) Error("unknown device in # filename");

  std::string_view spec = name.substr(0, end).substr(size_t(1 + dc.length));
  bool whole = spec.empty() && end == name.size();
  if (Devmasked(*up->Pgrp, type) && !(amode == Aunmount && whole)) Error("mount/attach disallowed");
  name.remove_prefix(end);
  const Dev& d = *Devtab[size_t(type)];
  return d.Attach ? d.Attach(spec) : Devattach(d.Dc, spec);
}

// The elements are walked: all, or all but the last to create it.
static ChanRef finish(ChanRef c, Names elems, const Purpose& to) {
  switch (to.amode) {
    case Aopen:
      if ((to.omode & 3) == OEXEC && Isdir(*c)) Error("cannot exec directory");
      [[fallthrough]];
    case Aaccess:
    case Aremove:
      return enter(std::move(c), to);

    case Aunmount:
      if (!Isdir(*c)) return enter(std::move(c), to);
      [[fallthrough]];
    case Abind: {  // the whole union is bound
      MheadRef head;
      if (!to.nomount) domount(c, head, nullptr);
      c = Cunique(std::move(c));
      c->Umh = std::move(head);
      return c;
    }

    case Atodir:  // a later bind onto "." must reach the mount point itself
      if (!Isdir(*c)) Error(Enotdir);
      return c;
    case Amount:
      return c;
    case Acreate:
      return create(std::move(c), elems.last(1), to);
  }
  Panic("unknown namec access {}", int(to.amode));
}

// Raises the error with the name up to the element that failed (the first is 1).
[[noreturn]] static void fail(std::string_view name, Names elems, size_t element,
                              std::string_view error) {
  if (element == 0) Error(error);
  std::string_view last = elems[element - 1];
  size_t end = size_t(last.data() + last.size() - name.data());
  if (element == elems.size()) end = name.size();
  Namelenerror(name, end, error);
}

ChanRef Namec(std::string_view aname, Access amode, int omode, uint32_t perm) {
  aname = validname0(aname, true);
  if (aname.empty()) Error("empty file name");

  std::string_view name = aname;
  Purpose to{amode, omode, perm, name[0] == '#'};
  ChanRef c = to.nomount       ? attach(name, amode)
              : name[0] == '/' ? up->Slash.share()
                               : up->Dot.share();

  Elemlist e = parsename(name);
  Names elems = e.elems, walked = elems;
  if (amode == Acreate) {
    if (e.mustbedir && !(perm & DMDIR)) fail(aname, elems, elems.size(), "create without DMDIR");
    if (elems.empty()) Error(Eexist);
    walked = elems.first(elems.size() - 1);
  }

  int failed = 0;
  if (!Walk(c, walked, to.nomount, &failed)) fail(aname, elems, size_t(failed), up->Errstr);
  if (e.mustbedir && !Isdir(*c)) fail(aname, elems, walked.size(), Enotdir);
  try {
    return finish(std::move(c), elems, to);
  } catch (const Kerror& err) {
    fail(aname, elems, elems.size(), err.Text);
  }
}

Dir Dirchanstat(Chan& c) {
  std::vector<uint8_t> buf(DIRSIZE + 2);
  for (int tries = 0; tries < 2; tries++) {
    int64_t n = Device(c).Stat(c, buf);
    if (n < 2) break;
    size_t size = size_t(fcall::GBIT16(buf)) + 2;
    Dir dir;
    if (size <= size_t(n)) {
      if (fcall::ConvM2D(Bytes(buf).first(size_t(n)), dir) == 0) break;
      return dir;
    }
    buf.resize(size);
  }
  Error(Estatsmall);
}

std::string Cleanname(std::string_view name) {
  name = cstr(name);
  std::string clean = name.starts_with('/') ? "/" : "";
  const bool rooted = !clean.empty();
  size_t limit = clean.size();  // what ".." cannot remove
  bool erased = false;          // a first element is gone

  for (size_t at = 0; at < name.size();) {
    size_t end = std::min(name.find('/', at), name.size());
    std::string_view elem = name.substr(at, end - at);
    if (elem == "..") {
      if (clean.size() > limit) {
        size_t slash = clean.rfind('/');
        clean.resize(slash == clean.npos ? limit : std::max(limit, slash));
      } else if (!rooted) {
        clean += clean.empty() ? ".." : "/..";
        limit = clean.size();
      }
      erased |= clean.empty();
    } else if (elem == ".") {
      erased |= at == 0;
    } else if (!elem.empty()) {
      if (clean.size() > size_t(rooted)) clean += '/';
      clean += elem;
    }
    at = end + 1;
  }

  if (clean.empty()) return ".";
  if (erased && clean[0] == '#') clean.insert(0, "./");  // it is no device's name
  return clean;
}

}  // namespace kern
