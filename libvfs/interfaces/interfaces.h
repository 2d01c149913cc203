// The vocabulary of virtual file trees: what a file is, how it is opened, and what can be
// done with an open one.
#pragma once

#include <chrono>
#include <cstdint>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace interfaces {

using base::Err;
using base::Result;
using Buffer = std::span<uint8_t>;
using Bytes = std::span<const uint8_t>;
using Context = std::stop_token;  // tells a long operation that nobody wants its result any more
using Time = std::chrono::system_clock::time_point;

inline constexpr base::ErrorValue ErrNotFound{"file does not exist"};
inline constexpr base::ErrorValue ErrPermission{"permission denied"};
inline constexpr base::ErrorValue ErrExist{"file already exists"};
inline constexpr base::ErrorValue ErrClosed{"file already closed"};
inline constexpr base::ErrorValue ErrInvalid{"invalid argument"};
inline constexpr base::ErrorValue ErrIsDir{"is a directory"};
inline constexpr base::ErrorValue ErrNotDir{"not a directory"};
inline constexpr base::ErrorValue ErrInvalidOffset{"invalid offset"};

// The low nine bits are the permissions: read, write and execute for owner, group, others.
enum FileModeBit : uint32_t {
  ModeDir = 1u << 31,
  ModeAppend = 1 << 30,
  ModeExclusive = 1 << 29,
  ModeTemporary = 1 << 26,
  ModeSymlink = 1 << 25,
  ModeCharDevice = 1 << 23,
  ModeBlockDevice = 1 << 22,
  ModeNamedPipe = 1 << 21,
  ModeSocket = 1 << 20,
  ModeSetuid = 1 << 19,
  ModeSetgid = 1 << 18,
  ModeSticky = 1 << 17,
};
struct FileMode {
  uint32_t bits = 0;
  std::string String() const;  // "drwxr-xr-x"
};

// Windows' own attributes of a file.
enum WinFileAttribute : uint32_t { WinDirectory = 0x10, WinTemporary = 0x100, WinReparse = 0x400 };
struct WinFileAttributes {
  uint32_t bits = 0;
  std::vector<std::string_view> Names() const;
  std::string String() const;  // "0x00000021 [READONLY, ARCHIVE]"
};

// The bits of Stat::SysMode above the permissions.
enum SysModeBit : uint32_t {
  SysDir = 1u << 31,
  SysAppend = 1 << 30,
  SysExclusive = 1 << 29,
  SysTemporary = 1 << 28,
  SysSymlink = 1 << 27,
  SysDevice = 1 << 26,
  SysNamedPipe = 1 << 25,
  SysSocket = 1 << 24,
  SysSetuid = 1 << 23,
  SysSetgid = 1 << 22,
  SysCharDevice = 1 << 21,
  SysSticky = 1 << 20,
};

struct Stat {
  std::string Name;
  uint64_t Size = 0, AllocSize = 0;
  uint64_t FileID = 0;
  uint32_t VolumeDev = 0;
  uint64_t Rdev = 0;
  FileMode Mode;
  WinFileAttributes WinAttrs;
  Time Btime, Mtime, Atime, Ctime;
  uint32_t Uid = 0, Gid = 0;
  std::string Owner, Group;
  std::string LinkTarget;
  uint32_t ReparseTag = 0;
  bool SizeUnknown = false;  // until the file is read

  bool IsDir() const { return Mode.bits & ModeDir || WinAttrs.bits & WinDirectory; }
  Time ModTime() const { return Mtime; }
  uint32_t SysMode() const;  // the same for files of either kind of system
};

enum OpenMode : uint8_t {
  OpenRead,
  OpenWrite,
  OpenReadWrite,
  OpenExecute,
  OpenAccess = 3,  // the mask of these
  OpenTruncate = 0x10,
  OpenRemove = 0x40,  // the file goes with its close
};

struct Transfer {
  int64_t Count = 0;
  bool End = false;  // of the file; may come with its last bytes
  Err Error;
};

class File {
 public:
  virtual ~File() = default;
  virtual Err Close() = 0;

  // At the file's position, which they move on.
  virtual Transfer Read(Buffer buf) = 0;
  virtual Transfer Write(Bytes data) = 0;
  virtual Result<int64_t> Seek(int64_t offset, int whence) = 0;  // 0: start, 1: position, 2: end

  virtual Transfer ReadAtContext(const Context& context, Buffer buf, int64_t offset) = 0;
  virtual Transfer WriteAtContext(const Context& context, Bytes data, int64_t offset) = 0;
  Transfer ReadAt(Buffer buf, int64_t offset) { return ReadAtContext({}, buf, offset); }
  Transfer WriteAt(Bytes data, int64_t offset) { return WriteAtContext({}, data, offset); }

  virtual Result<interfaces::Stat> Stat(const Context& context) = 0;
  virtual Err Sync(const Context&) { return {}; }
  virtual Err Truncate(const Context&, int64_t) { return ErrPermission; }
};

}  // namespace interfaces
