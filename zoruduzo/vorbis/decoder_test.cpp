#include "zoruduzo/vorbis/decoder.h"

#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <map>
#include <numbers>
#include <random>

#include "zoruduzo/ogg/ogg.h"
#include "zoruduzo/testdata/bits_test.h"
#include "zoruduzo/vorbis/books.h"
#include "zoruduzo/vorbis/stream.h"

namespace zoruduzo::vorbis {
namespace {

using testdata::Bits;
using testdata::Bytes;
using testdata::write;

Bytes bytes(const std::vector<Bits>& parts) {
  BitWriter w;
  for (const Bits& part : parts) write(w, part);
  return w.take();
}

// Works out the packets of a made-up setup in the plainest way: codes bit by bit, transforms as
// sums, windows as lists. Its header is written from the same numbers.
class Plain {
 public:
  explicit Plain(uint32_t seed);

  Bytes ident() const;
  Bytes comment() const { return Bytes{3, 'v', 'o', 'r', 'b', 'i', 's', 0, 0, 0, 0, 0, 0, 0, 0}; }
  Bytes setup() const { return w_; }

  std::vector<std::vector<double>> decode(const Bytes& packet);
  int pick(int from, int to) { return from + int(random_() % uint32_t(to - from + 1)); }

 private:
  struct Book {
    int dim;
    std::map<std::string, int> codes;
    std::vector<std::vector<float>> vectors;
  };
  struct PlainFloor {
    int type;
    Floor1 one;
    Floor0 zero;
  };
  struct Submap {
    int floor, residue;
  };
  struct Mapping {
    std::vector<Submap> submaps{1};
    std::vector<int> mux;
    std::vector<std::pair<int, int>> coupling;
  };

  void makeBook(BitWriter& w);
  void makeFloor(BitWriter& w);
  void makeResidue(BitWriter& w);
  void makeMapping(BitWriter& w);

  uint64_t read(unsigned n) {
    uint64_t v = 0;
    for (unsigned i = 0; i < n; i++, pos_++) {
      if (pos_ >= packet_.size() * 8)
        eop_ = true;
      else if (packet_[pos_ / 8] >> pos_ % 8 & 1)
        v |= uint64_t(1) << i;
    }
    return v;
  }
  int entry(const Book& book);
  bool readFloor(const PlainFloor& floor, int n, std::vector<double>& curve);
  void readResidue(const Residue& res, std::vector<std::vector<double>>& spectra,
                   const std::vector<bool>& dont);

  std::mt19937 random_;
  int channels_;
  int sizes_[2];
  std::vector<Book> books_;
  std::vector<PlainFloor> floors_;
  std::vector<Residue> residues_;
  std::vector<Mapping> mappings_;
  std::vector<std::pair<bool, int>> modes_;
  Bytes w_;

  Bytes packet_;
  size_t pos_ = 0;
  bool eop_ = false;
  std::vector<std::vector<double>> tail_;
};

Plain::Plain(uint32_t seed) : random_(seed) {
  channels_ = pick(1, 4);
  sizes_[0] = 64 << pick(0, 1);
  sizes_[1] = 128 << pick(0, 1);
  BitWriter w;
  for (char c : std::string_view("\5vorbis")) w.put(uint8_t(c), 8);
  auto list = [&](unsigned width, int n, auto make) {
    w.put(n - 1, width);
    for (int i = 0; i < n; i++) make();
  };
  list(8, pick(3, 8), [&] { makeBook(w); });
  list(6, 1, [&] { w.put(0, 16); });
  list(6, pick(2, 5), [&] { makeFloor(w); });
  list(6, pick(2, 5), [&] { makeResidue(w); });
  list(6, pick(1, 3), [&] { makeMapping(w); });
  list(6, pick(2, 4), [&] {
    modes_.emplace_back(modes_.size() % 2, pick(0, int(mappings_.size()) - 1));
    w.put(modes_.back().first, 1 + 32);
    w.put(modes_.back().second, 8);
  });
  w.put(1, 1);
  w_ = w.take();
}

Bytes Plain::ident() const {
  base::ByteWriter w;
  w.text("\1vorbis").le<uint32_t>(0).le<uint8_t>(uint8_t(channels_)).le<uint32_t>(8000);
  w.le<uint64_t>(0).le<uint32_t>(0);
  w.le<uint8_t>(
      uint8_t(std::countr_zero(unsigned(sizes_[0])) | std::countr_zero(unsigned(sizes_[1])) << 4));
  return w.le<uint8_t>(1).bytes;
}

void Plain::makeBook(BitWriter& w) {
  Book book{.dim = pick(1, 9)};
  // A tree grows by splitting its leaves; some of them are not used.
  std::vector<std::string> leaves = {"0", "1"};
  for (int n = pick(0, 60); n > 0; n--) {
    const int i = pick(0, int(leaves.size()) - 1);
    if (leaves[i].size() > 8) continue;
    leaves.push_back(leaves[i] + "1");
    leaves[i] += "0";
  }
  const bool single = pick(0, 9) == 0, sparse = pick(0, 1);
  std::vector<size_t> lengths;
  for (size_t i = 0; i < leaves.size(); i++)
    lengths.push_back(single ? i == 1 : sparse && pick(0, 9) == 0 ? 0 : leaves[i].size());

  w.put(0x564342, 24);
  w.put(book.dim, 16);
  w.put(lengths.size(), 24);
  w.put(0, 1);
  const bool gaps = sparse || single;
  w.put(gaps, 1);
  for (size_t l : lengths) {
    if (gaps) w.put(l > 0, 1);
    if (l) w.put(l - 1, 5);
  }
  // Each entry takes the first code that is free.
  for (size_t e = 0; e < lengths.size(); e++) {
    if (!lengths[e]) continue;
    for (int code = 0;; code++) {
      std::string text;
      for (size_t i = lengths[e]; i-- > 0;) text += code >> i & 1 ? '1' : '0';
      if (std::ranges::any_of(book.codes, [&](auto& other) {
            return text.starts_with(other.first) || other.first.starts_with(text);
          }))
        continue;
      book.codes[text] = int(e);
      break;
    }
  }
  if (book.codes.size() == 1) book.codes["1"] = book.codes["0"];  // any bit will do

  const int lookup = pick(1, 2);
  const double minimum = pick(-8, 8) / 4.0, delta = pick(1, 8) / 8.0;
  const bool sequence = pick(0, 3) == 0;
  int n = int(lengths.size()) * book.dim;
  if (lookup == 1)
    for (n = 1; std::pow(n + 1, book.dim) <= double(lengths.size()); n++) {
    }
  w.put(lookup, 4);
  putFloat32(w, minimum);
  putFloat32(w, delta);
  w.put(4 - 1, 4);
  w.put(sequence, 1);
  std::vector<int> stored(n);
  for (int& v : stored) w.put(v = pick(0, 15), 4);
  for (int e = 0; e < int(lengths.size()); e++) {
    auto& vector = book.vectors.emplace_back();
    double last = 0;
    for (int i = 0; i < book.dim; i++) {
      const int at = lookup == 2 ? e * book.dim + i : int(e / std::pow(n, i)) % n;
      const double v = stored[at] * delta + minimum + last;
      if (sequence) last = v;
      vector.push_back(float(v));
    }
  }
  books_.push_back(std::move(book));
}

void Plain::makeFloor(BitWriter& w) {
  PlainFloor floor{.type = pick(0, 3) > 0};
  w.put(floor.type, 16);
  const int books = int(books_.size());
  if (floor.type == 0) {
    Floor0& f = floor.zero;
    w.put(f.order = pick(1, 9), 8);
    w.put(f.rate = 8000, 16);
    w.put(f.barkMapSize = pick(10, 300), 16);
    w.put(f.amplitudeBits = pick(1, 40), 6);
    w.put(f.amplitudeOff = pick(1, 20), 8);
    f.books.resize(pick(1, 3));
    w.put(f.books.size() - 1, 4);
    for (int& book : f.books) w.put(book = pick(0, books - 1), 8);
  } else {
    Floor1& f = floor.one;
    f.classes.resize(pick(1, 3));
    for (int i = 0; i < pick(1, 4) || i < int(f.classes.size()); i++)
      f.partitionClass.push_back(i % int(f.classes.size()));
    w.put(f.partitionClass.size(), 5);
    for (int c : f.partitionClass) w.put(c, 4);
    for (Floor1::Class& c : f.classes) {
      w.put((c.dim = pick(1, 4)) - 1, 3);
      w.put(c.sub = pick(0, 3), 2);
      if (c.sub) w.put(c.master = pick(0, books - 1), 8);
      for (int i = 0; i < 1 << c.sub; i++) w.put((c.books[i] = pick(-1, books - 1)) + 1, 8);
    }
    const int bits = pick(5, 8);
    w.put((f.multiplier = pick(1, 4)) - 1, 2);
    w.put(bits, 4);
    f.xlist = {0, 1 << bits};
    for (int c : f.partitionClass)
      for (int i = 0; i < f.classes[c].dim; i++) {
        int x;
        do x = pick(1, (1 << bits) - 1);
        while (std::ranges::count(f.xlist, x));
        f.xlist.push_back(x);
        w.put(x, bits);
      }
  }
  floors_.push_back(std::move(floor));
}

void Plain::makeResidue(BitWriter& w) {
  const int books = int(books_.size());
  Residue res{.kind = pick(0, 2)};
  w.put(res.kind, 16);
  w.put(res.begin = pick(0, 20), 24);
  w.put(res.end = pick(0, 300), 24);
  w.put((res.partSize = pick(1, 40)) - 1, 24);
  res.classbook = pick(0, books - 1);
  const Book& classbook = books_[res.classbook];
  while (std::pow(res.classifications + 1, classbook.dim) <= double(classbook.vectors.size()))
    res.classifications++;
  w.put(res.classifications - 1, 6);
  w.put(res.classbook, 8);
  std::vector<int> cascades(res.classifications);
  for (int& cascade : cascades) {
    cascade = pick(0, 255) & pick(0, 255);
    w.put(cascade & 7, 3);
    w.put(cascade > 7, 1);
    if (cascade > 7) w.put(cascade >> 3, 5);
  }
  for (int cascade : cascades) {
    auto& passes = res.books.emplace_back();
    for (int pass = 0; pass < 8; pass++) {
      passes[pass] = cascade >> pass & 1 ? pick(0, books - 1) : -1;
      if (passes[pass] >= 0) w.put(passes[pass], 8);
    }
  }
  residues_.push_back(std::move(res));
}

void Plain::makeMapping(BitWriter& w) {
  Mapping m;
  m.submaps.resize(pick(1, 3));
  w.put(0, 16);
  w.put(m.submaps.size() > 1, 1);
  if (m.submaps.size() > 1) w.put(m.submaps.size() - 1, 4);
  const bool coupled = channels_ > 1 && pick(0, 3);
  w.put(coupled, 1);
  if (coupled) {
    m.coupling.resize(pick(1, 3));
    w.put(m.coupling.size() - 1, 8);
    for (auto& [magnitude, angle] : m.coupling) {
      magnitude = pick(0, channels_ - 1);
      angle = (magnitude + pick(1, channels_ - 1)) % channels_;
      for (int c : {magnitude, angle}) w.put(c, std::bit_width(unsigned(channels_ - 1)));
    }
  }
  w.put(0, 2);
  for (int c = 0; c < channels_; c++) {
    m.mux.push_back(pick(0, int(m.submaps.size()) - 1));
    if (m.submaps.size() > 1) w.put(m.mux[c], 4);
  }
  for (Submap& submap : m.submaps) {
    submap = {pick(0, int(floors_.size()) - 1), pick(0, int(residues_.size()) - 1)};
    w.put(0, 8);
    w.put(submap.floor, 8);
    w.put(submap.residue, 8);
  }
  mappings_.push_back(std::move(m));
}

int Plain::entry(const Book& book) {
  for (std::string code;;) {
    code += char('0' + read(1));
    if (eop_) return -1;
    if (auto found = book.codes.find(code); found != book.codes.end()) return found->second;
    if (std::ranges::none_of(book.codes, [&](auto& c) { return c.first.starts_with(code); }))
      return -1;
  }
}

bool Plain::readFloor(const PlainFloor& floor, int n, std::vector<double>& curve) {
  constexpr double kScale = 0.11512925;
  curve.assign(n, 0);
  if (floor.type == 0) {
    const Floor0& f = floor.zero;
    const auto amplitude = uint32_t(read(f.amplitudeBits));
    if (!amplitude || eop_) return false;
    const size_t number = read(std::bit_width(f.books.size()));
    if (number >= f.books.size() || eop_) return false;
    const Book& book = books_[f.books[number]];
    std::vector<double> coef;
    for (double last = 0; int(coef.size()) < f.order; last = coef.back()) {
      const int e = entry(book);
      if (e < 0) return false;
      for (float v : book.vectors[e]) coef.push_back(v + last);
    }
    auto bark = [](double x) {
      return 13.1 * std::atan(0.00074 * x) + 2.24 * std::atan(0.0000000185 * x * x) + 0.0001 * x;
    };
    for (int i = 0; i < n; i++) {
      const int place =
          std::min(int(bark(f.rate * i / (2.0 * n)) * f.barkMapSize / bark(f.rate / 2.0)),
                   f.barkMapSize - 1);
      const double c = std::cos(std::numbers::pi * place / f.barkMapSize);
      double odd = 1, even = 1;
      for (int k = 0; k < f.order; k++)
        (k % 2 ? odd : even) *= 4 * std::pow(std::cos(coef[k]) - c, 2);
      const double sum =
          f.order % 2 ? (1 - c * c) * odd + even / 4 : (1 - c) / 2 * odd + (1 + c) / 2 * even;
      const double factor = f.amplitudeOff * double(amplitude) / (std::pow(2, f.amplitudeBits) - 1);
      curve[i] = float(std::exp(kScale * (factor / std::sqrt(sum) - f.amplitudeOff)));
    }
    return true;
  }

  const Floor1& f = floor.one;
  constexpr int kRanges[] = {256, 128, 86, 64};
  const int range = kRanges[f.multiplier - 1];
  if (!read(1)) return false;
  std::vector<int> v;
  for (int i = 0; i < 2; i++) v.push_back(int(read(std::bit_width(unsigned(range - 1)))));
  for (int number : f.partitionClass) {
    const Floor1::Class& c = f.classes[number];
    int choice = c.sub ? entry(books_[c.master]) : 0;
    if (choice < 0) return false;
    for (int i = 0; i < c.dim; i++, choice >>= c.sub) {
      const int book = c.books[choice % (1 << c.sub)];
      v.push_back(book < 0 ? 0 : entry(books_[book]));
      if (v.back() < 0) return false;
    }
  }
  if (eop_) return false;

  std::map<int, int> drawn;  // heights by place
  std::vector<int> y = {v[0], v[1]};
  std::vector<bool> used(v.size());
  used[0] = used[1] = true;
  auto between = [&](int x0, int y0, int x1, int y1, int x) {
    const int off = std::abs(y1 - y0) * (x - x0) / (x1 - x0);
    return y1 < y0 ? y0 - off : y0 + off;
  };
  for (size_t i = 2; i < v.size(); i++) {
    size_t low = 0, high = 1;
    for (size_t j = 0; j < i; j++) {
      if (f.xlist[j] < f.xlist[i] && f.xlist[j] > f.xlist[low]) low = j;
      if (f.xlist[j] > f.xlist[i] && f.xlist[j] < f.xlist[high]) high = j;
    }
    const int p = between(f.xlist[low], y[low], f.xlist[high], y[high], f.xlist[i]);
    const int room = 2 * std::min(range - p, p);
    int at = p;
    if (v[i] && v[i] < room) at = v[i] % 2 ? p - (v[i] + 1) / 2 : p + v[i] / 2;
    if (v[i] && v[i] >= room) at = range - p > p ? v[i] : range - v[i] - 1;
    if (v[i]) used[i] = used[low] = used[high] = true;
    y.push_back(std::clamp(at, 0, range - 1));
  }
  for (size_t i = 0; i < v.size(); i++)
    if (used[i]) drawn[f.xlist[i]] = y[i] * f.multiplier;
  for (int x = 0; x < n; x++) {
    const auto after = drawn.upper_bound(x), before = std::prev(after);
    const int height = after == drawn.end()
                           ? before->second
                           : between(before->first, before->second, after->first, after->second, x);
    // The published table, from its first and last lines: each step is as large as the others.
    curve[x] = std::exp((std::min(height, 255) - 255) * 0.546875 * kScale);
  }
  return true;
}

void Plain::readResidue(const Residue& res, std::vector<std::vector<double>>& spectra,
                        const std::vector<bool>& dont) {
  const int size = int(spectra[0].size());
  const int begin = std::min(res.begin, size), end = std::min(res.end, size);
  const int partitions = std::max(end - begin, 0) / res.partSize;
  const Book& classbook = books_[res.classbook];
  std::vector<std::vector<int>> classes(spectra.size());
  for (int pass = 0; pass < 8; pass++)
    for (int p = 0; p < partitions; p++) {
      for (size_t c = 0; c < spectra.size(); c++) {
        if (pass || p % classbook.dim || dont[c]) continue;
        int word = entry(classbook);
        if (word < 0) return;
        classes[c].resize(p + classbook.dim);
        for (int i = classbook.dim; i-- > 0; word /= res.classifications)
          classes[c][p + i] = word % res.classifications;
      }
      for (size_t c = 0; c < spectra.size(); c++) {
        const int number = dont[c] ? -1 : res.books[classes[c][p]][pass];
        if (number < 0) continue;
        const Book& book = books_[number];
        double* const to = &spectra[c][begin + p * res.partSize];
        const int step = res.partSize / book.dim;
        for (int i = 0; i < (res.kind == 0 ? step : res.partSize);
             i += res.kind == 0 ? 1 : book.dim) {
          const int e = entry(book);
          if (e < 0) return;
          for (int j = 0; j < book.dim; j++) {
            const int at = res.kind == 0 ? i + j * step : i + j;
            if (at < res.partSize) to[at] += book.vectors[e][j];
          }
        }
      }
    }
}

std::vector<std::vector<double>> Plain::decode(const Bytes& packet) {
  packet_ = packet;
  pos_ = 1;
  eop_ = false;
  const auto [isLong, number] = modes_[read(std::bit_width(modes_.size() - 1))];
  const Mapping& m = mappings_[number];
  const int n = sizes_[isLong], half = n / 2;
  const int left = isLong && !read(1) ? sizes_[0] : n, right = isLong && !read(1) ? sizes_[0] : n;

  std::vector<std::vector<double>> curves(channels_), spectra(channels_, std::vector<double>(half));
  std::vector<bool> sounds(channels_), dont(channels_);
  for (int c = 0; c < channels_; c++) {
    sounds[c] = readFloor(floors_[m.submaps[m.mux[c]].floor], half, curves[c]);
    dont[c] = !sounds[c];
  }
  if (!eop_) {
    for (auto [a, b] : m.coupling)
      if (!dont[a] || !dont[b]) dont[a] = dont[b] = false;
    for (size_t s = 0; s < m.submaps.size(); s++) {
      const Residue& res = residues_[m.submaps[s].residue];
      std::vector<int> members;
      for (int c = 0; c < channels_; c++)
        if (m.mux[c] == int(s)) members.push_back(c);
      std::vector<std::vector<double>> lines;
      std::vector<bool> marks;
      for (int c : members) {
        lines.push_back(spectra[c]);
        marks.push_back(dont[c]);
      }
      if (std::ranges::count(marks, false) == 0) continue;
      if (res.kind < 2) {
        readResidue(res, lines, marks);
      } else {
        std::vector<std::vector<double>> one(1, std::vector<double>(half * members.size()));
        readResidue(res, one, {false});
        for (size_t i = 0; i < one[0].size(); i++)
          lines[i % members.size()][i / members.size()] = one[0][i];
      }
      for (size_t i = 0; i < members.size(); i++) spectra[members[i]] = lines[i];
    }
    for (size_t i = m.coupling.size(); i-- > 0;)
      for (int k = 0; k < half; k++) {
        double &magnitude = spectra[m.coupling[i].first][k],
               &angle = spectra[m.coupling[i].second][k];
        const double M = magnitude, A = angle;
        if (M > 0) {
          magnitude = A > 0 ? M : M + A;
          angle = A > 0 ? M - A : M;
        } else {
          magnitude = A > 0 ? M : M - A;
          angle = A > 0 ? M + A : M;
        }
      }
  }

  auto rise = [](double i, int width) {
    return i < 0 ? 0 : i >= width ? 1 : double(slope(int(i), width));
  };
  std::vector<double> cosine(4 * n);
  for (int i = 0; i < 4 * n; i++) cosine[i] = std::cos(std::numbers::pi * i / (2 * n));
  std::vector<std::vector<double>> out(tail_.empty() ? 0 : channels_);
  std::vector<std::vector<double>> tail(channels_);
  for (int c = 0; c < channels_; c++) {
    std::vector<double> y(n);
    for (int i = 0; i < n; i++) {
      for (int k = 0; sounds[c] && k < half; k++)
        y[i] += float(spectra[c][k] * curves[c][k]) *
                cosine[(2 * i + 1 + half) * (2 * k + 1) % (4 * n)];
      const double weight = i < half ? rise(i - (half / 2 - left / 4), left / 2)
                                     : rise(n - 1 - i - (half / 2 - right / 4), right / 2);
      y[i] = weight == 0 ? 0 : y[i] * weight;
    }
    if (!tail_.empty()) {
      const int before = int(tail_[c].size()) / 2;  // a quarter of the last block
      for (int i = 0; i < before + n / 4; i++) {
        const int at = n / 4 - before + i;
        out[c].push_back((at >= 0 ? y[at] : 0) + (i < 2 * before ? tail_[c][i] : 0));
      }
    }
    tail[c].assign(y.begin() + half, y.end());
  }
  tail_ = std::move(tail);
  return out;
}

// Setups of all kinds, with packets of noise: most end early, and their blocks don't fit.
TEST(VorbisDecoder, DecodesAsThePlainForm) {
  int heard = 0;
  for (uint32_t seed = 0; seed < 150; seed++) {
    Plain plain(seed);
    auto dec = NewDecoder(plain.ident(), plain.comment(), plain.setup());
    ASSERT_TRUE(dec) << seed << ": " << dec.err().text();
    double last = 0;  // the loudest sample of the block before
    for (int i = 0; i < 6; i++) {
      Bytes packet(plain.pick(3, 250));
      for (uint8_t& byte : packet) byte = uint8_t(plain.pick(0, 255));
      packet[0] &= ~1;
      if (!(*dec)->BlockSize(packet)) continue;
      auto want = plain.decode(packet);
      const auto got = (*dec)->Decode(packet);
      ASSERT_TRUE(got);
      ASSERT_EQ(got->size(), want.size()) << seed;
      double most = 1e-3;
      for (auto& channel : want)
        for (double& v : channel) {
          if (!(std::abs(v) <= FLT_MAX)) v = 0;
          most = std::max(most, std::abs(v));
        }
      for (size_t c = 0; c < want.size(); c++) {
        ASSERT_EQ((*got)[c].size(), want[c].size()) << seed;
        for (size_t k = 0; k < want[c].size(); k++) {
          ASSERT_NEAR((*got)[c][k], want[c][k], 1e-5 * std::max(most, last)) << seed << " " << i;
          heard += want[c][k] != 0;
        }
      }
      last = most;
    }
  }
  EXPECT_GT(heard, 20000);
}

// ---- Headers ----

constexpr Bits::value_type kSync = {0x564342, 24};

// A setup header with one of each thing, in parts that a test may replace.
std::vector<Bits> setupParts() {
  Bits type;
  for (char c : std::string_view("\5vorbis")) type.emplace_back(uint8_t(c), 8);
  return {
      type,
      {{0, 8}, kSync, {1, 16}, {2, 24}, {0, 12}, {1, 4}, {0, 64}, {0, 5}, {2, 2}},  // a codebook
      {{0, 6}, {0, 16}},                                                            // time domain
      {{0, 6}, {1, 16}, {0, 5}, {0, 2}, {5, 4}},                                    // a floor
      {{0, 6}, {0, 16}, {0, 24}, {32, 24}, {7, 24}, {0, 6}, {0, 8}, {0, 4}},        // a residue
      {{0, 6}, {0, 16}, {0, 2}, {0, 2}, {0, 24}},                                   // a mapping
      {{0, 6}, {0, 33}, {0, 8}},                                                    // a mode
      {{1, 1}},
  };
}

std::string refused(const Bytes& ident, const Bytes& comment, const Bytes& setup) {
  return NewDecoder(ident, comment, setup).err().text();
}

TEST(VorbisDecoder, SaysWhatIsWrongWithHeaders) {
  const Plain plain(1);
  const Bytes ident = [&] {
    Bytes b = plain.ident();
    b[11] = 2;
    return b;
  }();
  const Bytes comment = plain.comment(), setup = bytes(setupParts());
  ASSERT_EQ(refused(ident, comment, setup), "");
  auto changed = [](Bytes b, size_t at, int v) {
    b[at] = uint8_t(v);
    return b;
  };

  const std::string damaged = ": the file is damaged";
  const std::string wrong =
      " header packet is missing or wrong: this is not a Vorbis stream, or the file is damaged";
  const std::string framing =
      "the Vorbis identification header is not valid (block sizes or the framing bit)" + damaged;
  auto size = [&](int n) {
    return fmt::format("the Vorbis stream has a block size of {}, and Vorbis I has 64 to 8192", n) +
           damaged;
  };
  const std::pair<Bytes, std::string> idents[] = {
      {{}, "the Vorbis identification" + wrong},
      {comment, "the Vorbis identification" + wrong},
      {Bytes(ident.begin(), ident.end() - 1),
       "the Vorbis identification header is too short" + damaged},
      {changed(ident, 7, 3),
       "the Vorbis stream is of version 3, and only version 0 (Vorbis I) is known"},
      {changed(ident, 11, 0), "the Vorbis stream has no channels or no sample rate" + damaged},
      {changed(ident, 28, 0xD6), ""},
      {changed(ident, 28, 0xD5), size(32)},
      {changed(ident, 28, 0xE6), size(16384)},
      {changed(ident, 28, 0x67), framing},
      {changed(ident, 29, 0), framing},
  };
  for (auto& [header, text] : idents) EXPECT_EQ(refused(header, comment, setup), text);

  const std::string cut = "the Vorbis comment header is cut short" + damaged;
  EXPECT_EQ(refused(ident, ident, setup), "the Vorbis comment" + wrong);
  EXPECT_EQ(refused(ident, changed(comment, 7, 200), setup), cut);
  EXPECT_EQ(refused(ident, changed(comment, 11, 1), setup), cut);

  const std::string in = "the Vorbis setup header has a ", none = ", which Vorbis I does not have";
  const std::string gone = "the Vorbis header is cut short (the file is damaged)";
  const std::string nobook = "codebook that is not there" + damaged;
  const std::string novalues = "codebook that is missing or has no values" + damaged;
  const struct {
    size_t part;
    Bits bits;
    std::string text;
  } cases[] = {
      {0, {{5, 8}}, "the Vorbis setup" + wrong},
      {1, {{0, 8}, {1, 24}}, in + "codebook with no sync pattern (BCV)" + damaged},
      {1, {{0, 8}, kSync, {0, 16}, {2, 24}}, in + "codebook of no dimensions" + damaged},
      // More entries than there are bits; more than any header may have.
      {1, {{0, 8}, kSync, {1, 16}, {1 << 20, 24}, {0, 1}}, gone},
      {1,
       {{0, 8}, kSync, {1, 16}, {(1 << 22) + 1, 24}, {1, 1}},
       in + "codebook that is too big" + damaged},
      // Runs of lengths: 3 of 2 entries, and lengths up to 33.
      {1,
       {{0, 8}, kSync, {1, 16}, {2, 24}, {1, 1}, {0, 5}, {3, 2}},
       in + "codebook with more entries than it declares" + damaged},
      {1,
       {{0, 8}, kSync, {1, 16}, {2, 24}, {1, 1}, {31, 5}, {0, 2}, {0, 2}},
       in + "codebook with more entries than it declares" + damaged},
      {1,
       {{0, 8}, kSync, {1, 16}, {3, 24}, {0, 2}, {0, 15}},
       in + "codebook with too many short codewords (an overspecified Huffman tree)" + damaged},
      {1,
       {{0, 8}, kSync, {1, 16}, {1, 24}, {0, 2}, {1, 5}},
       in + "codebook of one entry whose code is not one bit" + damaged},
      {1,
       {{0, 8}, kSync, {1, 16}, {2, 24}, {0, 12}, {3, 4}},
       in + "codebook lookup type 3" + none + damaged},
      {1,
       {{0, 8}, kSync, {0xFFFF, 16}, {1000, 24}, {1, 1}, {9, 5}, {1000, 10}, {2, 4}, {0, 69}},
       in + "codebook with a lookup table that is too big" + damaged},
      {1,
       {{0, 8}, kSync, {0xFFFF, 16}, {1000, 24}, {1, 1}, {9, 5}, {1000, 10}, {1, 4}, {0, 70}},
       in + "codebook that is too big" + damaged},
      {2, {{0, 6}, {1, 16}}, in + "time domain transform" + none + damaged},
      {3, {{0, 6}, {2, 16}}, in + "floor of type 2" + none + damaged},
      {3, {{0, 6}, {1, 16}, {1, 5}, {0, 4}, {0, 5}, {2, 8}}, "the Vorbis floor names a " + nobook},
      {3,
       {{0, 6}, {1, 16}, {1, 5}, {0, 4}, {1, 3}, {0, 2}, {0, 8}, {0, 2}, {5, 4}, {9, 5}, {9, 5}},
       "the Vorbis floor has two points at the same place" + damaged},
      {3,
       {{0, 6}, {0, 16}, {1, 8}, {1, 16}, {1, 16}, {0, 18}, {1, 8}},
       "the Vorbis floor names a " + novalues},
      {3,
       {{0, 6}, {0, 16}, {1, 8}, {0, 16}, {1, 16}, {0, 18}, {0, 8}},
       "the Vorbis floor of type 0 has an order, rate or Bark map size of zero" + damaged},
      {4, {{0, 6}, {3, 16}}, in + "residue of type 3" + none + damaged},
      {4,
       {{0, 6}, {0, 16}, {0, 24}, {0, 24}, {0, 24}, {0, 6}, {1, 8}},
       "the Vorbis residue names a " + nobook},
      {4,
       {{0, 6}, {0, 16}, {0, 24}, {0, 24}, {0, 24}, {0, 6}, {0, 8}, {1, 4}, {1, 8}},
       "the Vorbis residue names a " + novalues},
      {4,
       {{0, 6}, {0, 16}, {0, 24}, {0, 24}, {0, 24}, {2, 6}, {0, 8}, {0, 12}},
       "the Vorbis residue has more classifications than its codebook can code" + damaged},
      {5, {{0, 6}, {1, 16}}, in + "mapping of a type Vorbis I does not have" + damaged},
      {5,
       {{0, 6}, {0, 16}, {0, 1}, {1, 1}, {0, 8}, {1, 1}, {1, 1}},
       in + "bad channel coupling" + damaged},
      {5, {{0, 6}, {0, 16}, {0, 2}, {1, 2}}, in + "reserved mapping field set" + damaged},
      {5,
       {{0, 6}, {0, 16}, {1, 1}, {1, 4}, {0, 1}, {0, 2}, {2, 4}},
       "the Vorbis setup header sends a channel to a submap that is not there" + damaged},
      {5,
       {{0, 6}, {0, 16}, {0, 2}, {0, 2}, {0, 8}, {1, 8}},
       "the Vorbis setup header names a floor or residue that is not there" + damaged},
      {6, {{0, 6}, {0, 1}, {1, 16}}, in + "bad mode" + damaged},
      {6, {{0, 6}, {0, 33}, {1, 8}}, in + "bad mode" + damaged},
      {7, {{0, 1}}, "the Vorbis setup header has no framing bit at its end" + damaged},
  };
  for (auto& c : cases) {
    auto parts = setupParts();
    parts[c.part] = c.bits;
    EXPECT_EQ(refused(ident, comment, bytes(parts)), c.text);
  }
  // Cut anywhere, it is refused.
  for (size_t n = 0; n < setup.size(); n++)
    EXPECT_NE(refused(ident, comment, Bytes(setup.begin(), setup.begin() + n)), "") << n;
}

TEST(VorbisDecoder, PacketsThatAreNoSound) {
  const Plain plain(1);
  Bytes ident = plain.ident();
  ident[11] = 2;
  auto parts = setupParts();
  parts[6] = {{2, 6}, {0, 33}, {0, 8}, {1, 33}, {0, 8}, {0, 33}, {0, 8}};  // three modes
  auto dec = NewDecoder(ident, plain.comment(), bytes(parts));
  ASSERT_TRUE(dec) << dec.err().text();
  const int small = 1 << (ident[28] & 15), large = 1 << (ident[28] >> 4);
  const struct {
    const char* what;
    Bytes packet;
    int size;
  } cases[] = {{"empty", {}, 0},
               {"a header", {1}, 0},
               {"short", {0}, small},
               {"long", {2}, large},
               {"no such mode", {6}, 0}};
  for (auto& c : cases) {
    EXPECT_EQ((*dec)->BlockSize(c.packet), c.size) << c.what;
    EXPECT_EQ(bool((*dec)->Decode(c.packet)), c.size > 0) << c.what;
  }
  EXPECT_EQ((*dec)->Decode(Bytes{1}).err().text(), "not an audio packet");
  EXPECT_EQ((*dec)->Decode(Bytes{6}).err().text(),
            "the Vorbis audio packet is cut short or names a mode that is not there");
  EXPECT_EQ((*(*dec)->Decode(Bytes{2}))[0].size(), large / 2);
  EXPECT_EQ((*(*dec)->Decode(Bytes{0}))[0].size(), small / 4 + large / 4);
  (*dec)->Reset();
  EXPECT_TRUE((*dec)->Decode(Bytes{0})->empty());
}

// A book may have all entries and values that a file is allowed, in a few bytes: the lengths
// come in a single run. And a link may have 255 channels. Others of the same file that want as
// much again, with headers of their own, end it.
TEST(VorbisDecoder, TinyHeadersCostLittle) {
  constexpr unsigned kLength = 20;
  auto large = setupParts();
  large[1] = {{0, 8}, kSync, {4, 16}, {1 << kLength, 24}, {1, 1}, {kLength - 1, 5}};
  const Bits values = {{1 << kLength, kLength + 1}, {1, 4}, {0, 69}, {0, 32}};
  large[1].insert(large[1].end(), values.begin(), values.end());

  const Plain plain(1);
  const std::pair<int, Bytes> cases[] = {{5, bytes(large)}, {100, bytes(setupParts())}};
  for (auto& [links, setup] : cases) {
    Bytes ident = plain.ident(), file;
    ident[11] = 255;
    ident[28] = 0xDD;
    for (int link = 0; link < links; link++) {
      ident[20] = uint8_t(link);  // its bit rate
      ogg::PageWriter pages(1);
      for (const Bytes& packet : {ident, plain.comment(), setup, Bytes{0}})
        pages.Add(packet, 0, true, false);
      pages.Add(Bytes{0}, 50, true, true);
      file.insert(file.end(), pages.Bytes().begin(), pages.Bytes().end());
    }
    ASSERT_LT(file.size(), 30000);

    const int64_t before = testdata::Memory::held;
    testdata::Memory::peak = before;
    auto stream = Decode(std::make_shared<format::MemorySource>(file));
    ASSERT_TRUE(stream) << stream.err().text();
    EXPECT_GE((*stream)->info().Frames, 50);
    EXPECT_LT(testdata::Memory::peak - before, (50 << 20) + 3 * std::ssize(file));
  }
}

TEST(VorbisCodebook, Numbers) {
  const std::array<int, 3> roots[] = {{81, 4, 3},
                                      {80, 4, 2},
                                      {1, 1, 1},
                                      {0, 3, 0},
                                      {1 << 22, 1, 1 << 22},
                                      {(1 << 22) - 1, 2, 2047},
                                      {1 << 22, 2, 2048},
                                      {1 << 22, 65535, 1}};
  for (auto [entries, dim, root] : roots) EXPECT_EQ(lookup1Values(entries, dim), root) << entries;
  EXPECT_EQ(float32Unpack(1000u << 21), 0);
  EXPECT_EQ(float32Unpack(770u << 21 | 1), std::ldexp(1, -18));
  for (double v : {0.0, 1.0, -1.0, -40.0, -320.0, 8.0, 0.1, 1e30}) {
    BitWriter w;
    putFloat32(w, v);
    EXPECT_NEAR(float32Unpack(base::le<uint32_t>(w.bytes().data())), v, std::abs(v) * 1e-6);
  }
}

}  // namespace
}  // namespace zoruduzo::vorbis
