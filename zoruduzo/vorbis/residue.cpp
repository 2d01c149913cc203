// A residue is cut into partitions, and each has a class that tells which codebooks its values
// come from. Up to eight passes go over all partitions, and each adds finer vectors to what
// the ones before it left. So a packet may end anywhere: less of it is only less exact.
//
// Type 2 codes the channels as one long vector, value by value in turns.

#include "zoruduzo/vorbis/residue.h"

#include <algorithm>
#include <cmath>

namespace zoruduzo::vorbis {
namespace {

using base::Err;

// Adds vectors to `n` values that follow one another. False at the end of the packet.
template <int Dim>
bool addVectors(BitReader& reader, const Codebook& book, float* to, int n) {
  BitReader r = reader;  // stays in registers
  const float* const vectors = book.vectors.data();
  int entry = 0;
  for (int i = 0; i < n; i += Dim) {
    entry = book.codes.read(r);
    if (entry < 0) break;
    const float* v = vectors + size_t(entry) * Dim;
    for (int j = 0; j < Dim; j++) to[i + j] += v[j];
  }
  reader = r;
  return entry >= 0;
}

bool residuePartition(BitReader& r, const Residue& res, const Codebook& book, float* to) {
  const int n = res.partSize, dim = book.dim;
  if (res.kind == 0) {
    const int step = n / dim;
    for (int i = 0; i < step; i++) {
      const float* values = book.vector(r);
      if (!values) return false;
      for (int j = 0; j < dim; j++) to[i + j * step] += values[j];
    }
    return true;
  }
  if (n % dim == 0) {
    switch (dim) {
      case 1:
        return addVectors<1>(r, book, to, n);
      case 2:
        return addVectors<2>(r, book, to, n);
      case 4:
        return addVectors<4>(r, book, to, n);
      case 8:
        return addVectors<8>(r, book, to, n);
    }
  }
  for (int i = 0; i < n; i += dim) {
    const float* values = book.vector(r);
    if (!values) return false;
    for (int j = 0; j < std::min(dim, n - i); j++) to[i + j] += values[j];
  }
  return true;
}

}  // namespace

base::Result<Residue> readResidue(BitReader& r, int kind, std::span<const Codebook> books) {
  Residue res{.kind = kind};
  res.begin = int(r.bits(24));
  res.end = int(r.bits(24));
  res.partSize = int(r.bits(24)) + 1;
  res.classifications = int(r.bits(6)) + 1;
  res.classbook = int(r.bits(8));
  if (res.classbook >= int(books.size()))
    return Err("the Vorbis residue names a codebook that is not there: the file is damaged");

  std::vector<unsigned> cascades(res.classifications);
  for (unsigned& cascade : cascades) {
    cascade = r.bits(3);
    if (r.bit()) cascade |= r.bits(5) << 3;
  }
  for (unsigned cascade : cascades) {
    auto& passes = res.books.emplace_back();
    for (int pass = 0; pass < 8; pass++) {
      passes[pass] = -1;
      if (!(cascade >> pass & 1)) continue;
      res.passes = std::max(res.passes, pass + 1);
      const int book = passes[pass] = int(r.bits(8));
      if (book >= int(books.size()) || !books[book].lookupType)
        return Err(
            "the Vorbis residue names a codebook that is missing or has no values: the file is "
            "damaged");
    }
  }
  if (r.truncated()) return errTruncatedHeader;
  const Codebook& classbook = books[res.classbook];
  if (classbook.entries > 0 &&
      std::pow(res.classifications, classbook.dim) > classbook.entries * 1.0000001)
    return Err(
        "the Vorbis residue has more classifications than its codebook can code: the file is "
        "damaged");
  return res;
}

void ResidueDecoder::decode(BitReader& r, const Residue& res, std::span<const Codebook> books,
                            std::span<float* const> vecs, std::span<const bool> dont, int half) {
  if (res.kind < 2) return core(r, res, books, vecs, dont, half);
  if (std::ranges::find(dont, false) == dont.end()) return;
  const size_t channels = vecs.size();
  joined_.assign(channels * half, 0);
  float* const joined = joined_.data();
  const bool marked = false;
  core(r, res, books, {&joined, 1}, {&marked, 1}, int(joined_.size()));
  for (size_t c = 0; c < channels; c++)
    for (int k = 0; k < half; k++) vecs[c][k] = joined[k * channels + c];
}

// All partitions lie within the vectors, which have `size` values each.
void ResidueDecoder::core(BitReader& r, const Residue& res, std::span<const Codebook> books,
                          std::span<float* const> vecs, std::span<const bool> dont, int size) {
  const int begin = std::min(res.begin, size), end = std::min(res.end, size);
  if (begin >= end) return;
  const int partitions = (end - begin) / res.partSize;
  const Codebook& classbook = books[res.classbook];
  const int together = classbook.dim;  // partitions whose classes are one code
  classes_.resize(vecs.size() * partitions);

  // The classes are read in the first pass, even when no class has a book.
  for (int pass = 0; pass < std::max(res.passes, 1); pass++) {
    for (int from = 0; from < partitions; from += together) {
      for (size_t c = 0; pass == 0 && c < vecs.size(); c++) {
        if (dont[c]) continue;
        int word = classbook.decode(r);
        if (word < 0) return;
        for (int p = from + together - 1; p >= from; p--, word /= res.classifications)
          if (p < partitions) classes_[c * partitions + p] = uint8_t(word % res.classifications);
      }
      for (int p = from; p < std::min(from + together, partitions); p++)
        for (size_t c = 0; c < vecs.size(); c++) {
          if (dont[c]) continue;
          const int book = res.books[classes_[c * partitions + p]][pass];
          float* const to = vecs[c] + begin + p * res.partSize;
          if (book >= 0 && !residuePartition(r, res, books[book], to)) return;
        }
    }
  }
}

}  // namespace zoruduzo::vorbis
