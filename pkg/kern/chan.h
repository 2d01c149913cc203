// Channels: the kernel's handles on files of its devices.
//
// A walk makes a channel, an open turns it into something to read and write, a
// mount table points at it, a descriptor holds it. Its path is the name it was
// reached by, with the mount points crossed, so that ".." can step back.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/fcall/fcall.h"
#include "pkg/kern/lock.h"
#include "pkg/kern/ref.h"

namespace kern {

using fcall::Dir;
using fcall::Qid;
using namespace std::string_view_literals;

// Open modes and type bits, as in 9P.
using fcall::DMDIR, fcall::DMAPPEND, fcall::DMEXCL, fcall::DMMOUNT, fcall::DMAUTH;
using fcall::OREAD, fcall::OWRITE, fcall::ORDWR, fcall::OEXEC, fcall::OTRUNC, fcall::OCEXEC,
    fcall::ORCLOSE, fcall::OEXCL;
using fcall::QTDIR, fcall::QTAPPEND, fcall::QTEXCL, fcall::QTMOUNT, fcall::QTAUTH, fcall::QTFILE;

enum ChanFlag {
  COPEN = 0x01,    // open for I/O
  CMSG = 0x02,     // carries the 9P messages of a mount
  CCEXEC = 0x08,   // close on exec; kept with each descriptor
  CRCLOSE = 0x20,  // remove the file when the channel is closed
  CCACHE = 0x80,   // the mount asked for caching
};

struct Mnt;  // a connection to a 9P server

// Immutable while shared: addelem copies a shared path first.
struct Path : Ref {
  std::string S;
  // One entry for the start and one for each element since: the mount point
  // crossed when the element was entered, if any.
  std::vector<ChanRef> Mtpt;
};

struct Chan : Ref {
  std::atomic<int64_t> Offset = 0;  // as callers see it

  int Type = 0;      // index in Devtab
  uint32_t Dev = 0;  // tells a device's instances apart
  int Mode = 0;      // OREAD, OWRITE or ORDWR, once open
  std::atomic<int> Flag = 0;
  fcall::Qid Qid;
  int Fid = 0;          // unique among live channels
  uint32_t Iounit = 0;  // most bytes in one read or write; 0: no limit known

  MheadRef Umh;  // of a union directory: its mount point; set when the channel is opened

  // Reading a directory, under Dirqlock.
  QLock Dirqlock;
  ChanRef Umc;                   // the union's member being read
  int Uri = 0;                   // its index
  int Dri = 0;                   // the next entry of a generated directory
  int64_t Devoffset = 0;         // the device's own offset: callers see longer or shorter entries
  std::vector<uint8_t> Dirrock;  // packed entries held back for the next read

  bool Ismtpt = false;              // reached by crossing a mount point
  std::atomic<Mnt*> Mux = nullptr;  // the connection whose messages it carries
  QLock Umqlock;                    // held while such a connection is made
  std::shared_ptr<void> Aux;        // what the device keeps; clones share it
  ChanRef Mchan;                    // of a mounted file: the channel to its server
  fcall::Qid Mqid;                  // and that channel's qid
  PathRef Path;

  template <class T>
  T& aux() const {
    return *static_cast<T*>(Aux.get());
  }
};

// Channels alive now; equal before and after whatever leaks none.
extern std::atomic<int64_t> livechans;

ChanRef Newchan();                          // with a fresh fid and nothing else
ChanRef Cclone(Chan& c);                    // another, unopened, on the same file
ChanRef Cunique(ChanRef c);                 // the same file in a channel that nobody else holds
bool Eqchan(const Chan& a, const Chan& b);  // the same file, whatever its version
bool Eqchantdqid(const Chan& c, int type, uint32_t dev, const Qid& qid);
inline bool Isdir(const Chan& c) { return c.Qid.Type & QTDIR; }

PathRef Newpath(std::string_view name);
PathRef uniquepath(PathRef p);  // p, or a copy when it is shared
// The path with one more element, which was entered by crossing `from`, if given.
PathRef addelem(PathRef p, std::string_view element, Chan* from = nullptr);
// Lexical cleaning: a//b/./c/.. is a/b.
std::string Cleanname(std::string_view name);

}  // namespace kern
