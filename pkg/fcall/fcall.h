// 9P2000 messages, directory entries and file identities, and their bytes.
//
// This is the only place that knows the byte layout of 9P2000. The functions
// keep no state, may be called from any task, and never throw: what is malformed
// or does not fit gives 0 (Statcheck: -1).
//
// Data and Stat of a message are views. After ConvM2S they lie in the message
// buffer, which must outlive their use; strings and lists are the record's own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/bytes.h"

namespace fcall {

using Bytes = std::span<const uint8_t>;
using Buffer = std::span<uint8_t>;

// What a reply answers is one less than its own type. 106 is no message.
// clang-format off
enum MessageType : uint8_t {
  Tversion = 100, Rversion,
  Tauth = 102, Rauth,
  Tattach = 104, Rattach,
  Rerror = 107,
  Tflush = 108, Rflush,
  Twalk = 110, Rwalk,
  Topen = 112, Ropen,
  Tcreate = 114, Rcreate,
  Tread = 116, Rread,
  Twrite = 118, Rwrite,
  Tclunk = 120, Rclunk,
  Tremove = 122, Rremove,
  Tstat = 124, Rstat,
  Twstat = 126, Rwstat,
};
// clang-format on

inline constexpr uint16_t NOTAG = 0xFFFF;      // the tag of Tversion
inline constexpr uint32_t NOFID = 0xFFFFFFFF;  // the afid of an attach without authentication
inline constexpr int MAXWELEM = 16;            // names in a Twalk, qids in an Rwalk
inline constexpr uint32_t HEADERSZ = 7;        // size[4] type[1] tag[2], which begin every message
inline constexpr uint32_t IOHDRSZ = 24;     // what a message may hold besides the data it carries
inline constexpr uint32_t STATFIXLEN = 49;  // a packed entry with empty strings

// Bits of Qid.Type.
inline constexpr uint8_t QTDIR = 0x80;     // directory
inline constexpr uint8_t QTAPPEND = 0x40;  // append only
inline constexpr uint8_t QTEXCL = 0x20;    // one user at a time
inline constexpr uint8_t QTMOUNT = 0x10;   // mounted channel
inline constexpr uint8_t QTAUTH = 0x08;    // authentication file
inline constexpr uint8_t QTFILE = 0x00;

// Bits of Dir.Mode above the permissions.
inline constexpr uint32_t DMDIR = 0x80000000;
inline constexpr uint32_t DMAPPEND = 0x40000000;
inline constexpr uint32_t DMEXCL = 0x20000000;
inline constexpr uint32_t DMMOUNT = 0x10000000;
inline constexpr uint32_t DMAUTH = 0x08000000;

// Modes of Topen and Tcreate: one of the first four, and bits.
inline constexpr int OREAD = 0;
inline constexpr int OWRITE = 1;
inline constexpr int ORDWR = 2;
inline constexpr int OEXEC = 3;
inline constexpr int OTRUNC = 0x10;
inline constexpr int OCEXEC = 0x20;   // close on exec
inline constexpr int ORCLOSE = 0x40;  // remove on close
inline constexpr int OEXCL = 0x1000;  // create only what does not exist; never on the wire

// The identity of a file on its server.
struct Qid {
  uint64_t Path = 0;
  uint32_t Vers = 0;  // changes when the file does
  uint8_t Type = 0;

  bool operator==(const Qid&) const = default;
  std::string String() const;
};

struct Dir {
  uint16_t Type = 0;  // the kernel's device character
  uint32_t Dev = 0;
  fcall::Qid Qid;
  uint32_t Mode = 0;
  uint32_t Atime = 0;  // seconds since 1970
  uint32_t Mtime = 0;
  int64_t Length = 0;
  std::string Name;  // the last element of the path
  std::string Uid;
  std::string Gid;
  std::string Muid;  // who changed it last

  bool operator==(const Dir&) const = default;
  std::string String() const;  // at most 159 bytes, for people
};

// A message. Packing reads the fields of its type only, unpacking sets those.
struct Fcall {
  uint8_t Type = 0;
  uint16_t Tag = 0;
  uint32_t Fid = 0;
  uint32_t Msize = 0;   // Tversion, Rversion
  std::string Version;  // Tversion, Rversion
  uint16_t Oldtag = 0;  // Tflush
  std::string Ename;    // Rerror
  fcall::Qid Qid;       // Rattach, Ropen, Rcreate
  uint32_t Iounit = 0;  // Ropen, Rcreate
  fcall::Qid Aqid;      // Rauth
  uint32_t Afid = 0;    // Tauth, Tattach
  std::string Uname;    // Tauth, Tattach
  std::string Aname;    // Tauth, Tattach
  uint32_t Perm = 0;    // Tcreate
  std::string Name;     // Tcreate
  uint8_t Mode = 0;     // Topen, Tcreate
  uint32_t Newfid = 0;  // Twalk
  uint16_t Nwname = 0;  // Twalk; names missing in the list count as empty
  std::vector<std::string> Wname;
  uint16_t Nwqid = 0;  // Rwalk; qids missing in the list count as zero
  std::vector<fcall::Qid> Wqid;
  int64_t Offset = 0;  // Tread, Twrite
  uint32_t Count = 0;  // Tread, Rread, Twrite, Rwrite
  Bytes Data;          // Rread, Twrite; shorter than Count, it is filled up with zeros
  uint16_t Nstat = 0;  // Rstat, Twstat
  Bytes Stat;          // Rstat, Twstat: one packed Dir; filled up like Data

  std::string String() const;  // at most 511 bytes, for people
};

// The packed size of a message; 0 for a type that is none.
uint32_t SizeS2M(const Fcall& f);
// Packs a message: the bytes written, or 0 when it is refused or does not fit.
uint32_t ConvS2M(const Fcall& f, Buffer buf);
// Unpacks the first message in buf: its size, or 0 when it is malformed or cut.
// Type and Tag are set even then, if the buffer holds a header.
uint32_t ConvM2S(Bytes buf, Fcall& f);

// Packs an entry: the bytes written. A buffer too short for it gets the size
// field only, 2 bytes, so that a caller learns the size needed: the field plus 2.
uint32_t ConvD2M(const Dir& d, Buffer buf);
std::vector<uint8_t> packed(const Dir& d);  // the whole of it
// Unpacks an entry: the bytes used, or 0. The size field is not looked at.
uint32_t ConvM2D(Bytes buf, Dir& d);
// 0 when buf is exactly one well-formed entry, else -1.
int Statcheck(Bytes buf);

// Numbers at the start of a view that is at least as long as they are.
inline uint8_t GBIT8(Bytes p) { return p[0]; }
inline uint16_t GBIT16(Bytes p) { return base::le<uint16_t>(p.data()); }
inline uint32_t GBIT32(Bytes p) { return base::le<uint32_t>(p.data()); }
inline uint64_t GBIT64(Bytes p) { return base::le<uint64_t>(p.data()); }
inline void PBIT16(Buffer p, uint16_t v) { base::putle(p.data(), v); }
inline void PBIT32(Buffer p, uint32_t v) { base::putle(p.data(), v); }
// The name in a packed entry.
inline std::string_view entryname(Bytes p) {
  return base::textof(p.subspan(43, GBIT16(p.subspan(41))));
}

}  // namespace fcall
