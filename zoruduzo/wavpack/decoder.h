// The integers of one WavPack block.
#pragma once

#include <optional>

#include "zoruduzo/wavpack/block.h"
#include "zoruduzo/wavpack/pass.h"
#include "zoruduzo/wavpack/words.h"

namespace zoruduzo::wavpack {

// Gives a block's samples a part at a time: a few bytes may stand for millions.
class BlockDecoder {
 public:
  // Begins a block. The memory of the one before it is used again.
  Err Open(const Header& header, std::span<const uint8_t> body);

  int64_t left() const { return left_; }  // frames
  int64_t channels() const { return h_.channels(); }
  // The next frames, valid until the next call. Damage shows up to the last of them.
  Result<std::span<const int32_t>> Decode(int64_t frames);

 private:
  // All that a block begins anew with.
  struct State {
    std::vector<Pass> passes;  // in the order of their undoing
    WordsDecoder words;
    uint32_t sent = 0, zeros = 0, ones = 0, dups = 0;  // low bits that were taken off
    std::optional<base::LowBitReader> bits, extra;
    uint32_t crcWVX = 0;
    int maxWidth = 0;
    uint32_t crc = UINT32_MAX, extracrc = UINT32_MAX;
  };

  Err read(const Meta& meta);
  Err readTerms(std::span<const uint8_t> data);
  Err readWeights(std::span<const uint8_t> data);
  Err readDecorrSamples(std::span<const uint8_t> data);
  bool check(std::span<int32_t> samples);
  void extend(std::span<int32_t> samples);

  Header h_;
  std::vector<uint8_t> body_;
  int64_t left_ = 0;
  State s_;
  std::vector<int32_t> buf_, twice_;
};

}  // namespace zoruduzo::wavpack
