// FastTracker 2's tables.
#pragma once

#include <array>
#include <cstdint>

namespace zerovura::xm {

// Periods, 16 to a semitone from a note below C-0 on.
constexpr int kPeriods = 1936;
extern const uint16_t amigaPeriods[kPeriods];
extern const std::array<uint16_t, kPeriods> linearPeriods;

extern const std::array<int8_t, 256> vibSineTab;  // a sine, upside down

// Which of an arpeggio's three notes plays, by the ticks that are left.
int arpTab(int timer);

// Steps of an octave, and how loud a side is at each of 256 places.
extern const std::array<int32_t, 768> logTab;
extern const std::array<uint32_t, 257> panningTab;

}  // namespace zerovura::xm
