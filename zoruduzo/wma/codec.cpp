// The codecs by their format tags. All tags that the list lacks go to WMA Standard, which says
// what it does not read.

#include "zoruduzo/wma/codec.h"

#include <algorithm>

#include "base/bytes.h"
#include "zoruduzo/wma/pro.h"
#include "zoruduzo/wma/standard.h"
#include "zoruduzo/wma/voice.h"

namespace zoruduzo::wma {
namespace {

struct Codec {
  int tag;
  Result<std::unique_ptr<UnitDecoder>> (*make)(const WaveFormat& wf);
};
constexpr Codec kCodecs[] = {
    {0x000A, newVoiceDecoder},
    {0x0160, newDecoder},
    {0x0161, newDecoder},
    {0x0162, newProDecoder},
};

}  // namespace

Result<std::unique_ptr<UnitDecoder>> newUnitDecoder(const WaveFormat& wf) {
  for (const Codec& codec : kCodecs)
    if (codec.tag == wf.tag) return codec.make(wf);
  return newDecoder(wf);
}

void SavedBits::append(Unit u, size_t start, size_t n) {
  const size_t end = u.size() * 8;
  start = std::min(start, end);
  n = std::min(n, end - start);
  bytes.resize((count + n + 7) / 8);
  for (; n > 0 && count % 8 != 0; n--, count++, start++)
    bytes[count / 8] |= (u[start / 8] >> (7 - start % 8) & 1) << (7 - count % 8);

  // Now whole bytes follow, and most of them go eight at a time.
  const unsigned shift = start % 8;
  size_t done = 0;
  for (; done + 64 <= n && start / 8 + 9 <= u.size(); done += 64, start += 64) {
    const uint8_t* const from = &u[start / 8];
    base::putbe(&bytes[(count + done) / 8],
                base::be<uint64_t>(from) << shift | from[8] >> (8 - shift));
  }
  for (; done < n; done += 8, start += 8) {
    const size_t at = start / 8;
    const int next = shift > 0 && at + 1 < u.size() ? u[at + 1] : 0;
    bytes[(count + done) / 8] = uint8_t(u[at] << shift | next >> (8 - shift));
  }
  count += n;
  if (count % 8 != 0) bytes.back() &= uint8_t(0xFF00 >> count % 8);
}

SavedBits shiftBits(Unit u, size_t start) {
  SavedBits saved;
  saved.append(u, start);
  return saved;
}

}  // namespace zoruduzo::wma
