// Three words describe a file's nature: the tree's own mode, Windows' attributes, and the mode
// that programs of any system understand. The last one is made from the other two.

#include "libvfs/interfaces/interfaces.h"

#include <fmt/ranges.h>

#include <utility>

namespace interfaces {

// Starts from a text with every permission granted and strikes out what is missing, then lets the
// special bits replace the execute letters.
std::string FileMode::String() const {
  // A place of the text, the letter for the bit alone, and the one with execute.
  struct Special {
    uint32_t bit;
    int place;
    char alone, executable;
  };
  static constexpr std::pair<uint32_t, char> kTypes[] = {
      {ModeDir, 'd'},        {ModeSymlink, 'l'}, {ModeBlockDevice, 'b'},
      {ModeCharDevice, 'c'}, {ModeSocket, 's'},  {ModeNamedPipe, 'p'}};
  static constexpr Special kSpecials[] = {
      {ModeSetuid, 3, 'S', 's'}, {ModeSetgid, 6, 'S', 's'}, {ModeSticky, 9, 'T', 't'}};

  std::string text = "-rwxrwxrwx";
  // The first match wins, so the order of the table decides when several type bits are set: a
  // symlink that is also a socket shows 'l'.
  for (auto [bit, letter] : kTypes) {
    if (!(bits & bit)) continue;
    text[0] = letter;
    break;
  }
  // Place 1 tests 0400, the owner's read bit, and place 9 tests 0001, execute for others.
  for (int place = 1; place <= 9; place++)
    if (!(bits & 0400 >> (place - 1))) text[place] = '-';
  // Must follow the permissions, because the letter depends on whether an 'x' is still there:
  // setuid with 0644 gives "-rwSr--r--", with 0755 "-rwsr-xr-x".
  for (const Special& s : kSpecials)
    if (bits & s.bit) text[s.place] = text[s.place] == 'x' ? s.executable : s.alone;
  return text;
}

std::vector<std::string_view> WinFileAttributes::Names() const {
  static constexpr std::pair<uint32_t, std::string_view> kNames[] = {
      {0x1, "READONLY"},
      {0x2, "HIDDEN"},
      {0x4, "SYSTEM"},
      {WinDirectory, "DIRECTORY"},
      {0x20, "ARCHIVE"},
      {0x80, "NORMAL"},
      {WinTemporary, "TEMPORARY"},
      {0x200, "SPARSE"},
      {WinReparse, "REPARSE"},
      {0x800, "COMPRESSED"},
      {0x1000, "OFFLINE"},
      {0x4000, "ENCRYPTED"},
      {0x40000, "RECALL_ON_OPEN"},
      {0x400000, "RECALL_ON_DATA_ACCESS"}};
  // Names come in the order of the table. A bit without a name is left out here, and shows only in
  // the number that String puts in front.
  std::vector<std::string_view> names;
  for (auto [bit, name] : kNames)
    if (bits & bit) names.push_back(name);
  return names;
}

std::string WinFileAttributes::String() const {
  std::string text = fmt::format("0x{:08X}", bits);
  if (auto names = Names(); !names.empty()) text += fmt::format(" [{}]", fmt::join(names, ", "));
  return text;
}

uint32_t Stat::SysMode() const {
  static constexpr std::pair<uint32_t, uint32_t> kBits[] = {
      {ModeAppend, SysAppend},
      {ModeExclusive, SysExclusive},
      {ModeTemporary, SysTemporary},
      {ModeSymlink, SysSymlink},
      {ModeCharDevice, SysDevice | SysCharDevice},
      {ModeBlockDevice, SysDevice},
      {ModeNamedPipe, SysNamedPipe},
      {ModeSocket, SysSocket},
      {ModeSetuid, SysSetuid},
      {ModeSetgid, SysSetgid},
      {ModeSticky, SysSticky}};
  // Only the permissions can be copied as they are. Above them the same bit means different
  // things: 1 << 25 is ModeSymlink here but SysNamedPipe in the result.
  uint32_t mode = Mode.bits & 0777;
  for (auto [own, portable] : kBits)
    if (Mode.bits & own) mode |= portable;
  // ModeDir is not in the table because IsDir covers it together with the Windows attribute.
  if (IsDir()) mode |= SysDir;
  // Any one sign of a link is enough: the mode bit above, a reparse point, or a known target.
  if (WinAttrs.bits & WinReparse || !LinkTarget.empty()) mode |= SysSymlink;
  if (WinAttrs.bits & WinTemporary) mode |= SysTemporary;
  return mode;
}

}  // namespace interfaces
