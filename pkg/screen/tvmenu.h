// The menu of a television, on a card over the darkened screen. It and the keyboard look
// alike, so their drawing is here.
#pragma once

#include <string>
#include <vector>

#include "api/runtime/raw_input.h"
#include "pkg/screen/painter.h"

namespace screen {

enum tvaction : uint8_t { tvNone, tvClose, tvDisconnect, tvKeyboard };

struct tvitem {
  std::string label;
  tvaction action;
  std::string question = {};  // asked first, if there is one
  std::string yes = {};       // the entry that confirms it
};

struct tvmenu {
  std::vector<tvitem> items;
  int confirm = -1;  // the item whose question is shown
  int sel = 0;       // the entry that is highlighted

  std::string title() const;
  std::vector<std::string> entries() const;
  tvaction press(runtime::RemoteButton button);
};

RGBA rendermenu(const tvmenu& menu, int64_t pw, int64_t ph, float density);

inline constexpr colour menuEdge{0x36, 0x3C, 0x3A, 255}, menuCard{0x1F, 0x23, 0x22, 255},
    menuButton{0x2A, 0x2F, 0x2E, 255}, menuText{0xF1, 0xF3, 0xF2, 255},
    menuAccent{0x5F, 0xB8, 0xAB, 255}, menuOnAcc{0x10, 0x1A, 0x18, 255}, menuShade{0, 0, 0, 153};

void drawcard(painter& p, const Rectangle& r, float density);
void drawentry(painter& p, const Rectangle& r, std::string_view label, int size, bool highlighted,
               float density, colour face = menuButton);

}  // namespace screen
