// The runes of keys that have no character, as the host's input task sends them
// and as programs read them.
#pragma once

#include <cstdint>

namespace kern {

enum Key : int32_t {
  Ksoh = 0x01,
  Kstx = 0x02,
  Ketx = 0x03,
  Keof = 0x04,
  Kenq = 0x05,
  Kack = 0x06,
  Kbs = 0x08,
  Knack = 0x15,
  Ketb = 0x17,
  Kesc = 0x1B,
  Kdel = 0x7F,

  KF = 0xF000,  // function key n is KF + n
  Khome = 0xF00D,
  Kup = 0xF00E,
  Kpgup = 0xF00F,
  Kprint = 0xF010,
  Kleft = 0xF011,
  Kright = 0xF012,
  Kpgdown = 0xF013,
  Kins = 0xF014,
  Kalt = 0xF015,
  Kshift = 0xF016,
  Kctl = 0xF017,
  Kend = 0xF018,
  Kscroll = 0xF019,
  Kscrolloneup = 0xF020,
  Kscrollonedown = 0xF021,
  Ksbwd = 0xF022,
  Ksfwd = 0xF023,
  Kpause = 0xF024,
  Kvoldn = 0xF025,
  Kvolup = 0xF026,
  Kmute = 0xF027,
  Kbrtdn = 0xF028,
  Kbrtup = 0xF029,

  Spec = 0xF800,
  Kview = Spec,
  Kdown = Kview,
  PF = 0xF820,  // function keys of the number pad
  Kbreak = 0xF861,
  Kcaps = 0xF864,
  Knum = 0xF865,
  Kmiddle = 0xF866,
  Kaltgr = 0xF867,
  Kmod4 = 0xF868,
  Kmouse = 0xF900,
};

}  // namespace kern
