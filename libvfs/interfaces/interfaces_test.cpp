/*
 * Pins down the texts and the portable mode that file descriptions give, with combinations of bits
 * where order or source matters.
 */
#include "libvfs/interfaces/interfaces.h"

#include <gtest/gtest.h>

namespace interfaces {

TEST(FileMode, IsWrittenAsListingsShowIt) {
  for (auto [bits, text] : std::initializer_list<std::pair<uint32_t, const char*>>{
           {ModeDir | 0755, "drwxr-xr-x"},
           {ModeSetuid | 0644, "-rwSr--r--"},
           {ModeSticky | 0777, "-rwxrwxrwt"},
           {ModeSetgid | ModeSticky | 0010, "------s--T"},
           {ModeSymlink | ModeSocket, "l---------"}})
    EXPECT_EQ(FileMode{bits}.String(), text);
}

TEST(WinFileAttributes, AreNamed) {
  EXPECT_EQ(WinFileAttributes{0x21}.String(), "0x00000021 [READONLY, ARCHIVE]");
  // A bit without a name leaves the number alone, with no empty brackets.
  EXPECT_EQ(WinFileAttributes{0x8}.String(), "0x00000008");
}

TEST(Stat, JoinsBothKindsOfSystems) {
  // The mode has no ModeDir, so the directory must come from the Windows attributes.
  Stat windows{.Mode = {0755}, .WinAttrs = {WinDirectory | WinTemporary}};
  EXPECT_TRUE(windows.IsDir());
  EXPECT_EQ(windows.SysMode(), SysDir | SysTemporary | 0755);
  EXPECT_EQ((Stat{.Mode = {ModeCharDevice | 0600}}).SysMode(), SysDevice | SysCharDevice | 0600);
  EXPECT_EQ((Stat{.LinkTarget = "there"}).SysMode(), SysSymlink);
}

}  // namespace interfaces
