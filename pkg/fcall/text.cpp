// Messages, entries and qids as one line of text, for people who look for a
// fault. Nothing parses these lines: long ones are cut, and bytes that are no
// UTF-8 show as U+FFFD.

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "pkg/fcall/fcall.h"

namespace fcall {
namespace {

constexpr size_t kMessageText = 511;
constexpr size_t kEntryText = 159;

// At most max bytes of the text, without a part of a character.
std::string cut(std::string text, size_t max) {
  // end moves by whole characters and so stays on a boundary. With 19 bytes of ASCII before
  // two-byte characters and a max of 511, 246 of them fit exactly; with 20 bytes before them, 245
  // fit and the text ends at 510.
  size_t end = 0;
  while (end < text.size()) {
    size_t next = end + base::decoderune(std::string_view(text).substr(end)).length;
    if (next > max) break;
    end = next;
  }
  text.resize(end);
  return text;
}

// A string from a record: up to its first NUL, each bad byte replaced. What
// looks like a character cut off at the end is dropped.
std::string clean(std::string_view text) {
  // Without a NUL, find gives npos and substr keeps the whole text.
  text = text.substr(0, text.find('\0'));
  std::string out;
  while (!text.empty()) {
    base::Decoded d = base::decoderune(text);
    uint8_t lead = uint8_t(text[0]);
    size_t announced = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    // Too few bytes left for what the lead byte announces ends the text: F0 9F 98 at the end
    // announces 4 and has 3, so it is dropped. In "a\x80z" the 0x80 counts as 2 and two bytes are
    // left, so it becomes U+FFFD and the loop goes on.
    if (!d.valid && text.size() < announced) break;
    base::appendrune(out, d.rune);
    text.remove_prefix(d.length);
  }
  return out;
}

std::string octal(uint32_t mode) { return mode ? fmt::format("0{:o}", mode) : "0"; }

// The first bytes of the data, as text when all of them are.
std::string dump(Bytes data, uint32_t count) {
  constexpr int32_t most = 64;
  // A view without a pointer differs from an empty one that has a pointer, which shows as ''.
  if (!data.data()) return "<no data>";
  // A count of 2^31 or more turns negative as int32_t and clamps to 0, so nothing of the data is
  // shown. The size of the view is a second bound, because Data may be shorter than Count.
  data = data.first(std::min<size_t>(data.size(), std::clamp(int32_t(count), 0, most)));
  auto printable = [](uint8_t b) { return (b >= 0x20 && b < 0x80) || b == '\t' || b == '\n'; };
  if (std::ranges::all_of(data, printable))
    return "'" + std::string(data.begin(), data.end()) + "'";
  std::string out = "'";
  for (size_t i = 0; i < data.size(); i++)
    out += fmt::format("{}{:02x}", i > 0 && i % 4 == 0 ? " " : "", data[i]);
  return out + "'";
}

std::string stat(Bytes packed, uint16_t size) {
  Dir d;
  // The size comes from the message and may exceed the view, hence the min before first(). Entries
  // over 200 bytes, and those ConvM2D refuses, show their size only.
  if (size <= 200 && ConvM2D(packed.first(std::min<size_t>(size, packed.size())), d))
    return " stat " + d.String();
  return fmt::format(" stat({} bytes)", size);
}

template <class T, class Text>
std::string list(uint16_t n, const std::vector<T>& items, Text text) {
  std::string out;
  // A record that ConvM2S refused can still hold a count up to 65535; this keeps the loop from
  // printing that many default items.
  if (n > MAXWELEM) return out;
  for (size_t i = 0; i < n; i++)
    out += fmt::format("{}:{} ", i, text(i < items.size() ? items[i] : T()));
  return out;
}

const char* name(uint8_t type) {
  // Indexed by type less Tversion, so the order must match MessageType. The nullptr stands at 106;
  // without it every name from Rerror on would move down by one.
  static constexpr const char* names[] = {
      "Tversion", "Rversion", "Tauth",   "Rauth", "Tattach", "Rattach", nullptr,
      "Rerror",   "Tflush",   "Rflush",  "Twalk", "Rwalk",   "Topen",   "Ropen",
      "Tcreate",  "Rcreate",  "Tread",   "Rread", "Twrite",  "Rwrite",  "Tclunk",
      "Rclunk",   "Tremove",  "Rremove", "Tstat", "Rstat",   "Twstat",  "Rwstat"};
  return type >= Tversion && type <= Rwstat ? names[type - Tversion] : nullptr;
}

// What follows the name and the tag.
std::string fields(const Fcall& f) {
  // Signed, so that NOFID shows as -1. The cases that print f.Fid itself show 4294967295 instead,
  // and text_test.cpp expects both forms.
  int32_t fid = int32_t(f.Fid), afid = int32_t(f.Afid);
  switch (f.Type) {
    case Tversion:
    case Rversion:
      return fmt::format(" msize {} version '{}'", f.Msize, clean(f.Version));
    case Tauth:
      return fmt::format(" afid {} uname {} aname {}", afid, clean(f.Uname), clean(f.Aname));
    case Rauth:
      return " qid " + f.Aqid.String();
    case Tattach:
      return fmt::format(" fid {} afid {} uname {} aname {}", fid, afid, clean(f.Uname),
                         clean(f.Aname));
    case Rattach:
      return " qid " + f.Qid.String();
    case Rerror:
      return " ename " + clean(f.Ename);
    case Tflush:
      return fmt::format(" oldtag {}", f.Oldtag);
    case Twalk:
      return fmt::format(" fid {} newfid {} nwname {} ", fid, int32_t(f.Newfid), f.Nwname) +
             list(f.Nwname, f.Wname, clean);
    case Rwalk:
      return fmt::format(" nwqid {} ", f.Nwqid) +
             list(f.Nwqid, f.Wqid, [](const Qid& q) { return q.String(); });
    case Topen:
      return fmt::format(" fid {} mode {}", f.Fid, f.Mode);
    case Ropen:
    case Rcreate:
      return fmt::format(" qid {} iounit {} ", f.Qid.String(), f.Iounit);
    case Tcreate:
      return fmt::format(" fid {} name {} perm 0{:o} mode {}", f.Fid, clean(f.Name), f.Perm,
                         f.Mode);
    case Tread:
      return fmt::format(" fid {} offset {} count {}", fid, f.Offset, f.Count);
    case Rread:
      return fmt::format(" count {} ", f.Count) + dump(f.Data, f.Count);
    case Twrite:
      return fmt::format(" fid {} offset {} count {} ", fid, f.Offset, f.Count) +
             dump(f.Data, f.Count);
    case Rwrite:
      return fmt::format(" count {}", f.Count);
    case Tclunk:
    case Tremove:
    case Tstat:
      return fmt::format(" fid {}", f.Fid);
    case Rstat:
      return " " + stat(f.Stat, f.Nstat);
    case Twstat:
      return fmt::format(" fid {}", f.Fid) + stat(f.Stat, f.Nstat);
    default:
      return "";
  }
}

}  // namespace

std::string Qid::String() const {
  std::string letters;
  if (Type & QTDIR) letters += 'd';
  if (Type & QTAPPEND) letters += 'a';
  if (Type & QTEXCL) letters += 'l';
  if (Type & QTAUTH) letters += 'A';
  return fmt::format("({:016x} {} {})", Path, Vers, letters);
}

std::string Dir::String() const {
  // The cut comes after formatting, so a long name pushes the later fields out of the line. Times
  // and Dev print signed: 0xFFFFFFFE shows as -2.
  return cut(fmt::format("'{}' '{}' '{}' '{}' q {} m {} at {} mt {} l {} t {} d {}", clean(Name),
                         clean(Uid), clean(Gid), clean(Muid), Qid.String(), octal(Mode),
                         int32_t(Atime), int32_t(Mtime), Length, Type, int32_t(Dev)),
             kEntryText);
}

std::string Fcall::String() const {
  // This check must come first, since name() gives a null pointer for such a type and the format
  // below needs a string.
  if (!name(Type)) return fmt::format("unknown type {}", Type);
  return cut(fmt::format("{} tag {}", name(Type), Tag) + fields(*this), kMessageText);
}

}  // namespace fcall
