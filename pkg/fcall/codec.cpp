// The byte layout of 9P2000, written down once.
//
// body() and entry() name the fields of every message and of a directory entry
// in the order of the wire. Three kinds of wire walk along them: one adds up the
// sizes, one writes, one reads. So packing and unpacking cannot disagree.
//
// A message begins with size[4] type[1] tag[2]; a string is length[2] and its
// bytes, a qid type[1] vers[4] path[8]. Numbers come least significant byte first.

#include <algorithm>
#include <concepts>

#include "pkg/fcall/fcall.h"

namespace fcall {
namespace {

// The fields of each message after the header.
// clang-format off
template <class Wire, class Message>
void body(Wire& wire, Message& m) {
  switch (m.Type) {
    case Tversion:
    case Rversion: return wire(m.Msize, m.Version);
    case Tauth: return wire(m.Afid, m.Uname, m.Aname);
    case Rauth: return wire(m.Aqid);
    case Tattach: return wire(m.Fid, m.Afid, m.Uname, m.Aname);
    case Rattach: return wire(m.Qid);
    case Rerror: return wire(m.Ename);
    case Tflush: return wire(m.Oldtag);
    case Twalk: wire(m.Fid, m.Newfid); return wire.list(m.Nwname, m.Wname);
    case Rwalk: return wire.list(m.Nwqid, m.Wqid);
    case Topen: return wire(m.Fid, m.Mode);
    case Ropen:
    case Rcreate: return wire(m.Qid, m.Iounit);
    case Tcreate: return wire(m.Fid, m.Name, m.Perm, m.Mode);
    case Tread: return wire(m.Fid, m.Offset, m.Count);
    case Rread: return wire.payload(m.Count, m.Data);
    case Twrite: wire(m.Fid, m.Offset); return wire.payload(m.Count, m.Data);
    case Rwrite: return wire(m.Count);
    case Tclunk:
    case Tremove:
    case Tstat: return wire(m.Fid);
    case Rstat: return wire.payload(m.Nstat, m.Stat);
    case Twstat: wire(m.Fid); return wire.payload(m.Nstat, m.Stat);
    default: return;  // Rflush, Rclunk, Rremove and Rwstat are a header only
  }
}
// clang-format on

// The fields of a packed entry after its size.
template <class Wire, class Entry>
void entry(Wire& wire, Entry& d) {
  wire(d.Type, d.Dev, d.Qid, d.Mode, d.Atime, d.Mtime, d.Length, d.Name, d.Uid, d.Gid, d.Muid);
}

bool ismessage(uint8_t type) { return type >= Tversion && type <= Rwstat && type != Rerror - 1; }

// Adds up sizes, in 64 bits: a Count near 2^32 must not look small.
struct Sizer {
  size_t size = 0;

  template <class... T>
  void operator()(const T&... fields) {
    (add(fields), ...);
  }
  template <class T>
  void list(uint16_t n, const std::vector<T>& items) {
    add(n);
    for (size_t i = 0; i < n; i++) add(i < items.size() ? items[i] : T());
  }
  template <class N>
  void payload(N count, Bytes) {
    size += sizeof count + count;
  }

 private:
  void add(std::integral auto v) { size += sizeof v; }
  void add(const std::string& s) { size += 2 + s.size(); }
  void add(const Qid&) { size += 13; }
};

// Writes fields one after the other; the caller has made sure of the room.
struct Writer {
  uint8_t* at;

  template <class... T>
  void operator()(const T&... fields) {
    (put(fields), ...);
  }
  template <class T>
  void list(uint16_t n, const std::vector<T>& items) {
    put(n);
    if (n > MAXWELEM) return;  // too short a message, so ConvS2M refuses it
    for (size_t i = 0; i < n; i++) put(i < items.size() ? items[i] : T());
  }
  template <class N>
  void payload(N count, Bytes data) {
    put(count);
    at = std::copy_n(data.data(), std::min<size_t>(data.size(), count), at);
    at = std::fill_n(at, count - std::min<size_t>(data.size(), count), 0);
  }

 private:
  void put(std::integral auto v) {
    base::putle(at, std::make_unsigned_t<decltype(v)>(v));
    at += sizeof v;
  }
  void put(const std::string& s) {
    put(uint16_t(s.size()));
    at = std::copy(s.begin(), s.end(), at);
  }
  void put(const Qid& q) { (*this)(q.Type, q.Vers, q.Path); }
};

struct Reader {
  base::ByteReader in;

  template <class... T>
  void operator()(T&... fields) {
    (get(fields), ...);
  }
  template <class T>
  void list(uint16_t& n, std::vector<T>& items) {
    get(n);
    if (n > MAXWELEM) return in.skip(SIZE_MAX);
    items.assign(n, T());
    for (T& item : items) get(item);
  }
  template <class N>
  void payload(N& count, Bytes& data) {
    get(count);
    data = in.take(count);
  }

 private:
  template <std::integral T>
  void get(T& v) {
    v = T(in.le<std::make_unsigned_t<T>>());
  }
  void get(std::string& s) {
    Bytes bytes = in.take(in.le<uint16_t>());
    s.assign(bytes.begin(), bytes.end());
  }
  void get(Qid& q) { (*this)(q.Type, q.Vers, q.Path); }
};

size_t packedsize(const Fcall& f) {
  if (!ismessage(f.Type)) return 0;
  Sizer sizer{HEADERSZ};
  body(sizer, f);
  return sizer.size;
}

}  // namespace

uint32_t SizeS2M(const Fcall& f) { return uint32_t(packedsize(f)); }

uint32_t ConvS2M(const Fcall& f, Buffer buf) {
  size_t size = packedsize(f);
  if (size == 0 || buf.size() < size) return 0;
  Writer writer{buf.data()};
  writer(uint32_t(size), f.Type, f.Tag);
  body(writer, f);
  return writer.at == buf.data() + size ? uint32_t(size) : 0;
}

uint32_t ConvM2S(Bytes buf, Fcall& f) {
  if (buf.size() < HEADERSZ || GBIT32(buf) < HEADERSZ) return 0;
  Reader reader{base::ByteReader(buf)};
  uint32_t size;
  reader(size, f.Type, f.Tag);
  if (!ismessage(f.Type)) return 0;
  body(reader, f);
  return !reader.in.truncated() && reader.in.position() == size ? size : 0;
}

uint32_t ConvD2M(const Dir& d, Buffer buf) {
  if (buf.size() < 2) return 0;
  Sizer sizer{2};
  entry(sizer, d);
  PBIT16(buf, uint16_t(sizer.size - 2));
  if (buf.size() < sizer.size) return 2;
  Writer writer{buf.data() + 2};
  entry(writer, d);
  return uint32_t(sizer.size);
}

std::vector<uint8_t> packed(const Dir& d) {
  Sizer sizer{2};
  entry(sizer, d);
  std::vector<uint8_t> buf(sizer.size);
  ConvD2M(d, buf);
  return buf;
}

uint32_t ConvM2D(Bytes buf, Dir& d) {
  if (buf.size() < STATFIXLEN) return 0;
  Reader reader{base::ByteReader(buf)};
  reader.in.skip(2);
  entry(reader, d);
  return reader.in.truncated() ? 0 : uint32_t(reader.in.position());
}

int Statcheck(Bytes buf) {
  if (buf.size() < STATFIXLEN || buf.size() != GBIT16(buf) + size_t(2)) return -1;
  base::ByteReader in(buf);
  in.skip(STATFIXLEN - 4 * 2);
  for (int strings = 0; strings < 4; strings++) in.skip(in.le<uint16_t>());
  return in.truncated() || in.left() > 0 ? -1 : 0;
}

}  // namespace fcall
