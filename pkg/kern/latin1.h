// Characters that keyboards lack, typed as a few keys: " and a give ä, X and four
// hexadecimal digits any character by its code.
//
// Needs nothing but the language, so guest programs use it too.
#pragma once

#include <cstdint>
#include <span>

namespace kern {

inline constexpr int kMostkeys = 5;  // of one sequence

// The character that these keys give, one to kMostkeys of them. -1: none; below
// that: none yet, it takes as many keys as the number says.
int32_t Latin1(std::span<const int32_t> keys);

}  // namespace kern
