// The Vorbis decoder: three header packets make it, and then packets become sound.
//
//   auto dec = NewDecoder(ident, comment, setup);
//   auto sound = (*dec)->Decode(packet);   // a list of samples for each channel
//
// Used by one task at a time.
#pragma once

#include <memory>

#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/vorbis/floor.h"
#include "zoruduzo/vorbis/residue.h"

namespace zoruduzo::vorbis {

using Packet = std::span<const uint8_t>;

class Decoder {
 public:
  int64_t Channels = 0, SampleRate = 0;

  // The samples of the block that an audio packet has; 0 for any other packet.
  int BlockSize(Packet pkt) const;
  int LongBlock() const { return blocksize_[1]; }

  // The samples from the middle of the block before to the middle of this one: a quarter of
  // both sizes together. They are valid until the next call. The first packet only begins the
  // overlap, and gives no lists. After an error it goes on as if the packet had not been there.
  base::Result<std::span<const std::vector<float>>> Decode(Packet pkt);

  // The next packet does not follow the last one.
  void Reset() { havePrev_ = false; }

  const std::vector<Floor>& floors() const { return floors_; }

 private:
  friend base::Result<std::unique_ptr<Decoder>> NewDecoder(Packet, Packet, Packet, Room&);

  struct Mapping {
    std::vector<std::pair<int, int>> coupling;  // magnitude and angle
    std::vector<int> mux;                       // of each channel, its submap
    struct Submap {
      int floor, residue;
    };
    std::vector<Submap> submaps;
  };
  struct Mode {
    bool isLong;
    int mapping;
  };
  // How a block lies among its neighbours: its size, and the sizes that its slopes are for.
  struct Shape {
    int n = 0, left = 0, right = 0;
  };

  base::Err readIdent(Packet b, Room& room);
  base::Err readSetup(Packet b, Room& room);
  base::Err readMapping(BitReader& r);

  void readSpectra(BitReader& r, const Mapping& mapping, int half);
  void overlap(const float* before, const float* after, std::span<float> out, Shape shape) const;
  std::span<const float> rising(int size) const { return slopes_[size != blocksize_[0]]; }

  std::array<int, 2> blocksize_{};
  std::vector<Codebook> books_;
  std::vector<Floor> floors_;
  std::vector<Residue> residues_;
  std::vector<Mapping> mappings_;
  std::vector<Mode> modes_;
  std::array<std::vector<float>, 2> slopes_;  // the rising halves of the windows
  std::array<const fft::Mdct<float>*, 2> mdct_{};

  bool havePrev_ = false;
  Shape prev_;
  // For each channel: the spectrum and what it transforms to, of this block and the last.
  std::vector<std::vector<float>> block_, last_, out_;

  // For one packet.
  struct Channel {
    FloorData floor;
    bool sounds;
  };
  std::vector<Channel> channels_;
  std::vector<float> gains_;
  ResidueDecoder residue_;
};

// The packets as they stand in the stream. Decoders of one file share `room`.
base::Result<std::unique_ptr<Decoder>> NewDecoder(Packet ident, Packet comment, Packet setup,
                                                  Room& room);
inline base::Result<std::unique_ptr<Decoder>> NewDecoder(Packet ident, Packet comment,
                                                         Packet setup) {
  Room room;
  return NewDecoder(ident, comment, setup, room);
}

// Whether it is a whole comment header. Nobody asks for the comments.
base::Err checkComment(Packet b);

// The slope of the window between two blocks, at place i of n.
float slope(int i, int n);

// The place in a Vorbis stream of each channel in WAVE order.
std::vector<int> wavOrder(int64_t channels);

}  // namespace zoruduzo::vorbis
