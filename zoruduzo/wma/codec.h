// What the codecs of Windows Media Audio have in common.
//
// A file is cut into units, and a UnitDecoder makes samples of one after the other. Which
// decoder that is, the stream's format tag says: newUnitDecoder() has a list of them. To add
// one, derive from UnitDecoder, write a function
//
//   Result<std::unique_ptr<UnitDecoder>> newMyDecoder(const WaveFormat& wf);
//
// and name it in the list in codec.cpp, and its files in CMakeLists.txt. Bits are read by
// base::HighBitReader, prefix codes by codes::HighBitCodes, and fft.h has the transforms.
// asf_test.h writes files for tests.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/error.h"

namespace zoruduzo::wma {

using base::Err;
using base::Result;

using Bytes = std::vector<uint8_t>;
using Unit = std::span<const uint8_t>;

inline constexpr base::ErrorValue errNotASF{"this is not an ASF file (WMA): choose a WMA file"};

// A unit that fails with errDamaged, or any other error but the two below, costs its own
// sound. Five such units in a row end the stream.
inline constexpr base::ErrorValue errDamaged{"the WMA data is damaged: a frame does not decode"};
// The unit is passed over, and is not damage.
inline constexpr base::ErrorValue errProInVoice{
    "this WMA Voice stream holds a WMA Pro superframe, which this reader does not read"};
// The stream ends at once.
inline constexpr base::ErrorValue errProTransform{
    "this WMA Professional stream uses a channel transform, which this reader does not read"};

// The format of an audio stream, as the file's header has it: nothing here is checked.
struct WaveFormat {
  int tag = 0;
  int channels = 0;
  int64_t sampleRate = 0;
  int64_t avgBytes = 0;  // a second
  int blockAlign = 0;    // bytes of a unit
  int bits = 0;          // of a sample
  Bytes extra;           // for the codec
};

// Used by one task at a time.
class UnitDecoder {
 public:
  virtual ~UnitDecoder() = default;

  // Appends the samples of the unit, interleaved; it may have none. After an error the caller
  // takes back what was appended, and calls dropState().
  virtual Err decodeUnit(Unit u, std::vector<float>& pcm) = 0;
  // Appends what is held back until the last unit has been decoded.
  virtual void finish(std::vector<float>&) {}
  // The next unit does not follow the last one.
  virtual void dropState() = 0;
  // A decoder that goes on exactly as this one would. They share only what never changes, and
  // any number of them are kept, as places to seek to.
  virtual std::unique_ptr<UnitDecoder> cloneDecoder() const = 0;

  // Opening a file counts the frames of all units. A decoder that is told so may leave out
  // what only the samples need: then it appends any values, and those of the next runIn()
  // frames may be wrong after it has been told to go on in earnest. All else it does the same.
  virtual void onlyCount(bool) {}
  virtual int64_t runIn() const { return 0; }

  virtual int channelCount() const = 0;
  virtual int64_t sampleRate() const = 0;
};

Result<std::unique_ptr<UnitDecoder>> newUnitDecoder(const WaveFormat& wf);

// Bits that wait for the rest of their frame, which the next unit brings.
struct SavedBits {
  Bytes bytes;       // from the first bit on; the last byte is filled with 0 bits
  size_t count = 0;  // of bits

  // Adds n bits of `u` from bit `start` on; as many as there are.
  void append(Unit u, size_t start, size_t n = SIZE_MAX);
  void clear() { *this = {}; }
};
// The bits of `u` from bit `start` to the end; none when it has no such bit.
SavedBits shiftBits(Unit u, size_t start);

}  // namespace zoruduzo::wma
