// A Matroska file taken apart: its audio tracks, and the packets of the one that is played.
#pragma once

#include <string>
#include <vector>

#include "zoruduzo/matroska/ebml.h"

namespace zoruduzo::matroska {

// What is done to the packets: nothing, a method by its number in the file, or a cipher.
enum Compression : int64_t { none = -1, stripping = 3, encrypted = 100 };

struct Track {
  int64_t Number = 0;
  std::string Codec;  // "A_VORBIS"
  Bytes Private;      // what the codec needs before the packets
  double SampleRate = 8000;
  int64_t Channels = 1, BitDepth = 0;
  bool Enabled = true;
  Bytes stripped;  // what each packet begins with, and the file leaves out
  int64_t compression = none;
};

struct File {
  std::vector<uint8_t> bytes;  // the whole file, where all others lie

  std::vector<Track> Tracks;  // those with sound
  Track track;                // the first that is enabled
  std::vector<Bytes> Packets;
  int64_t DiscardNS = 0;  // nanoseconds at the end that nobody should hear

  std::vector<uint8_t> packet(size_t i) const;           // whole
  std::vector<uint8_t> joined(Bytes before = {}) const;  // all of them, behind that and each other

  File() = default;
  File(File&&) = default;  // they stay true, as they would not in a copy
  File& operator=(File&&) = default;
};
base::Result<File> Open(std::vector<uint8_t> bytes);

}  // namespace zoruduzo::matroska
