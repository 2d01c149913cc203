// Name spaces and the other things that processes share or copy.
//
// A name space is a table of mount points. Each has a union: the channels whose
// files appear there, in order. Lock order: a name space's Ns, then a head's
// Lock; when copying, the target's Ns, then the source's. Channels are closed
// only after these locks are released, since closing may call a server.
#pragma once

#include <array>
#include <bitset>
#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/kern/chan.h"

namespace kern {

enum MountFlag {
  MREPL = 0,    // in place of what is there
  MBEFORE = 1,  // in front of it
  MAFTER = 2,   // behind it
  MORDER = 3,
  MCREATE = 4,  // new files may go here
  MCACHE = 0x10,
  MMASK = 0x17,
};

// One member of a union.
struct Mount {
  Mhead* Umh = nullptr;
  ChanRef To;
  int Mflag;
  std::string Spec;
};

struct Mhead : Ref {
  ChanRef From;  // the mount point
  // Changed under the name space's Ns and Lock both, so either is enough to read
  // it. Empty once the mount point is gone.
  RWLock Lock;
  std::vector<Mount*> Union;  // in order; owned by the name space's Mntorder
};

struct Pgrp : Ref {
  RWLock Ns;                  // guards the rest
  std::bitset<256> Devmask;   // devices that may not be named, by place in Devtab
  std::list<Mount> Mntorder;  // every mount, in the order they were made
  std::array<std::vector<MheadRef>, 32> Mnthash;  // by the mount point's qid path
};

inline constexpr int DELTAFD = 20;  // tables of descriptors have a multiple of it

struct Fgrp : Ref {
  Lock Lk;  // guards the rest; never held over a device call
  struct Slot {
    ChanRef C;
    uint8_t Flag = 0;  // CCEXEC
  };
  std::vector<Slot> Fd;
  int Maxfd = 0;   // no descriptor above it is open
  int Exceed = 0;  // a warning about their number is due
};

struct Proc;
struct Rgrp : Ref {
  Lock Lk;  // guards the chains and the Rend fields of who waits in them
  std::array<Proc*, 32> Rendhash{};
};

struct Evalue {
  std::string Name;
  std::vector<uint8_t> Value;
  fcall::Qid Qid;
};
struct Egrp : Ref {
  RWLock Lock;  // guards the rest
  std::vector<Evalue> Ent;
  uint32_t Path = 0;  // the last qid path given out
  uint32_t Vers = 0;
};

PgrpRef Newpgrp();
RgrpRef Newrgrp();
EgrpRef Newegrp();
FgrpRef Dupfgrp(Fgrp* f);            // a copy; of none: an empty group
void Pgrpcpy(Pgrp& to, Pgrp& from);  // to is new and empty
void Envcpy(Egrp& to, Egrp& from);

// Forbids the devices named by their characters, or all others.
void Devmask(Pgrp& pgrp, bool invert, std::string_view devices);
bool Devmasked(Pgrp& pgrp, int type);

// Binds or mounts `what` onto `old`, in the caller's name space.
void Cmount(Chan& what, Chan& old, int flag, std::string_view spec);
// Removes `mounted` from the union on mnt; the whole union when it is null.
void Cunmount(Chan& mnt, Chan* mounted);
// If the file is a mount point: its union's first member in c, and its head in m.
bool Findmount(ChanRef& c, MheadRef* m, int type, uint32_t dev, const Qid& qid);

}  // namespace kern
