// The numbers that the standards print, for the reader and the writer.
#pragma once

#include <array>
#include <cstdint>

namespace zoruduzo::mp3 {

// The codes of pairs of values x and y, [x * dim + y]. Signs follow the code, and for the
// value 15 `link` more bits, where there are any.
struct EncTable {
  int dim = 0;  // x and y lie below it; 0: no codes, the values are zeros
  int link = 0;
  const uint16_t* code = nullptr;
  const uint8_t* len = nullptr;
};
extern const EncTable encTables[32];

// The codes of four values v, w, x and y that are 0 or 1, [8v + 4w + 2x + y].
struct Count1Table {
  uint8_t code[16], len[16];
};
extern const Count1Table encCount1[2];

extern const std::array<int32_t, 512> analysisD;  // the synthesis window x 65536

extern const uint16_t bitrates[5][15];  // kbit/s: MPEG-1 Layers I, II, III; MPEG-2 I, II and III

// The widths of scalefactor bands in lines, by the sample rate: 11025 and 12000, 8000, 22050,
// 24000, 16000, 44100, 48000, 32000 Hz.
extern const uint8_t scfLong[8][22];
extern const uint8_t scfShort[8][13];

extern const uint8_t slenTable[16][2];  // bits of scalefactors by scalefac_compress, MPEG-1

// The same for MPEG-2. Groups 3 to 5 are those of the right channel with intensity stereo. A
// group begins at a scalefac_compress; the digits of what is above that are the bits of the four
// partitions, in this mixed radix; and so many scalefactors a partition has in long, short and
// mixed blocks.
extern const uint16_t lsfStart[6];
extern const uint8_t lsfRadix[6][4];
extern const uint8_t lsfCount[3][6][4];

extern const double aliasC[8];

// Layers I and II: which quantizer an allocation means. 0: no samples; 2 to 16: so many bits;
// 17, 18, 19: three samples of 3, 5, 9 levels in one code.
extern const uint8_t bitallocCodeTab[104];
struct L12SubbandAlloc {  // of some subbands
  uint8_t tabOffset, codeTabWidth, bandCount;
};
extern const L12SubbandAlloc allocLayer1[1];
extern const L12SubbandAlloc allocB2ab[4];
extern const L12SubbandAlloc allocB2cd[2];
extern const L12SubbandAlloc allocB1[3];

}  // namespace zoruduzo::mp3
