// Devices: what a kernel device is, and what most of them have in common.
//
// A device is a constant record of functions; a slot left out has the common
// behaviour. Most devices describe their files by a table or by a generator and
// leave walking, listing, stat and permission checks to the functions here.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>

#include "pkg/kern/chan.h"
#include "pkg/kern/error.h"
#include "pkg/kern/qio.h"

namespace kern {

using Names = std::span<const std::string_view>;

// How far a walk came. Without a failure it has one qid a name and a clone; a
// walk that came part of the way has fewer qids and no clone.
struct Walkqid {
  ChanRef Clone;
  int Nqid = 0;
  std::array<fcall::Qid, fcall::MAXWELEM> Qid;
};

// A row of a fixed directory. Row 0 of a table is the directory itself.
struct Dirtab {
  std::string_view Name;
  fcall::Qid Qid;
  int64_t Length;
  uint32_t Perm;
};
using Table = std::span<const Dirtab>;

// Describes entry i of the directory c in dp: 1 when there is one, 0 when there
// is none here but may be later, -1 at the end. DEVDOTDOT asks for the parent.
// With a name, only the entry of that name is wanted, and i may be ignored.
using DevgenFn = int (*)(Chan& c, std::string_view name, Table tab, int i, Dir& dp);
inline constexpr int DEVDOTDOT = -1;
int Devgen(Chan& c, std::string_view name, Table tab, int i, Dir& dp);  // the rows of tab

std::optional<Walkqid> Devwalk(Chan& c, Names names);  // by the device's Tab and Gen
int64_t Devstat(Chan& c, Buffer buf);                  // the same
ChanRef Devcreate(ChanRef c, std::string_view name, int omode, uint32_t perm);  // refuses
void Devclose(Chan& c);                                                         // does nothing
BlockRef Devbread(Chan& c, int64_t n, int64_t offset);  // through the device's Read
int64_t Devwrite(Chan& c, Bytes data, int64_t offset);  // refuses
void Devremove(Chan& c);                                // refuses
int64_t Devwstat(Chan& c, Bytes entry);                 // refuses
inline void Devnothing() {}

struct Dev {
  char32_t Dc;            // the x of #x
  std::string_view Name;  // for diagnostics

  void (*Reset)() = Devnothing;  // at kernel start: first every device's Reset,
  void (*Init)() = Devnothing;   // then every device's Init

  // Its files, for the common Walk and Stat.
  Table Tab = {};
  DevgenFn Gen = Devgen;

  // The root of an instance; spec: what follows #x. Without it, Devattach makes one.
  ChanRef (*Attach)(std::string_view spec) = nullptr;
  // Walks from c, leaving c as it is; no names: a clone. No more than MAXWELEM
  // names come. A walk that fails at its first name gives nothing, and the
  // reason in up->Errstr (or it raises).
  std::optional<Walkqid> (*Walk)(Chan& c, Names names) = Devwalk;
  int64_t (*Stat)(Chan& c, Buffer buf) = Devstat;  // packs the file's Dir; the bytes used
  ChanRef (*Open)(ChanRef c, int omode);           // c itself, or another channel in its place
  // Creates a file in the directory c, which becomes that file, open.
  ChanRef (*Create)(ChanRef c, std::string_view name, int omode, uint32_t perm) = Devcreate;
  void (*Close)(Chan& c) = Devclose;  // the last reference is gone; errors are dropped
  int64_t (*Read)(Chan& c, Buffer buf, int64_t offset);
  BlockRef (*Bread)(Chan& c, int64_t n, int64_t offset) = Devbread;
  int64_t (*Write)(Chan& c, Bytes data, int64_t offset) = Devwrite;
  // Of a stream that carries the messages of mounts: takes off b what there is room for,
  // and never waits. Without it each of them is a Write, by a process of the mount's own.
  void (*Bwrite)(Chan& c, BlockRef& b) = nullptr;
  void (*Remove)(Chan& c) = Devremove;
  int64_t (*Wstat)(Chan& c, Bytes entry) = Devwstat;
};

// All devices; a channel's Type is its device's place here. Filled by
// coresetup() and unchanged once the kernel has started.
extern std::vector<const Dev*> Devtab;
inline const Dev& Device(const Chan& c) { return *Devtab[c.Type]; }
int Devno(char32_t dc);  // the place of #dc, or -1

void Devdir(const Chan& c, Qid qid, std::string_view name, int64_t length, std::string_view user,
            uint32_t perm, Dir& dp);
ChanRef Devattach(char32_t dc, std::string_view spec);
ChanRef Devclone(Chan& c);
std::optional<Walkqid> Devwalk(Chan& c, Names names, Table tab, DevgenFn gen);
int64_t Devstat(Chan& c, Buffer buf, Table tab, DevgenFn gen);
int64_t Devdirread(Chan& c, Buffer buf, Table tab, DevgenFn gen);
ChanRef Devopen(ChanRef c, int omode, Table tab, DevgenFn gen);
// Raises unless Devopen would open c: for devices that must first claim something.
void Devopencheck(Chan& c, int omode, Table tab, DevgenFn gen);
// Raises "permission denied" unless up->User may open a file of this owner so.
void Devpermcheck(std::string_view owner, uint32_t perm, int omode);
// A Wstat that changes owner and permissions, which only the owner may.
int64_t Devgive(Bytes entry, std::string& owner, uint32_t& perm);
int Openmode(int omode);               // the access mode without the flags; OEXEC reads
ChanRef Opened(ChanRef c, int omode);  // c, now open in this mode, at its start

// The part of a text that a read at this offset gets, copied into buf.
int64_t Readstr(int64_t offset, Buffer buf, std::string_view text);

// The root device's files are added before the kernel starts. The contents must
// live for ever.
void addbootfile(std::string_view name, std::string_view contents, uint32_t perm);

}  // namespace kern
