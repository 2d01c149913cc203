#include "zerovura/xmf/xmf.h"

#include <zlib.h>

#include "zerovura/midi/files_test.h"
#include "zerovura/midi/midi.h"
#include "zerovura/sf2/dls_test.h"

namespace zerovura::xmf {

using midi::number;
using sf2::Bytes;
using sf2::join;

struct NodeOptions {
  uint32_t items = 0, reference = 1;
  Bytes unpackers;
  int more = 0;     // bytes that it claims to have besides
  int header = -1;  // its length, if not as it is
};
static Bytes node(const Bytes& contents, const NodeOptions& o = {}) {
  const Bytes rest = join({number(0), number(uint32_t(o.unpackers.size())), o.unpackers});
  // Its own length, the items and the header's length, in a byte more than most need
  const auto header = uint32_t(3 + 1 + 1 + rest.size());
  const auto length = uint32_t(header + 1 + contents.size());
  auto three = [](uint32_t v) {
    return Bytes{uint8_t(0x80 | v >> 14), uint8_t(0x80 | (v >> 7 & 127)), uint8_t(v & 127)};
  };
  return join({three(length + o.more), number(o.items), number(o.header < 0 ? header : o.header),
               rest, number(o.reference), contents});
}
static Bytes folder(const std::vector<Bytes>& nodes) {
  Bytes all;
  for (const Bytes& n : nodes) all = join({all, n});
  return node(all, {.items = uint32_t(nodes.size())});
}
static Bytes packed(const Bytes& contents, int more = 0, int unpacker = 1) {
  Bytes small(compressBound(contents.size()));
  uLongf size = small.size();
  compress(small.data(), &size, contents.data(), contents.size());
  small.resize(size);
  return node(
      small,
      {.unpackers = join({number(0), number(unpacker), number(uint32_t(contents.size() + more))})});
}
static music::Data xmf(const Bytes& root, const std::string& version = "1.00") {
  music::FileWriter w;
  w.text("XMF_" + version);
  if (version == "2.00") w.be<uint32_t>(2).be<uint32_t>(1);
  w.u8(1, 0);  // its length, and no metadata
  const auto start = uint32_t(w.position() + 8);
  for (uint32_t v : {start, uint32_t(start + root.size() - 1)})
    w.u8(0x80 | v >> 21, 0x80 | (v >> 14 & 127), 0x80 | (v >> 7 & 127), v & 127);
  return w.bytes(root).file();
}

static music::Format format(const std::string& name) {
  midi::init();
  init();
  for (const music::Format& f : music::All())
    if (f.Name == name) return f;
  return {};
}
static music::Opened open(const music::Data& file, const char* name = "xmf") {
  return music::OpenAs(format(name), file);
}

static const Bytes kSong =
    midi::smf(0, 96, {{{{0, {0xC0, 73}}, {0, {0x90, 69, 127}}, {192, {0x80, 69, 0}}}}}).raw();

TEST(XMF, PlaysOnItsSounds) {
  const Bytes bank = sf2::sinebank();
  for (const music::Data& file :
       {xmf(folder({packed(bank), node(kSong)}), "2.00"),
        xmf(folder({node(Bytes(3)), folder({node(bank)}), folder({packed(kSong)})}), "1.01")}) {
    const music::Sound sound = music::Play(open(file)).cut(0.3, 0.9);
    EXPECT_NEAR(sound.pitch(0), 441, 0.1);
    EXPECT_NEAR(sound.level(1), -23, 0.1);
  }
  const Bytes rmi = sf2::list("RMID", join({sf2::chunk("data", kSong), bank}), "RIFF");
  const music::Sound sound = music::Play(open(std::make_shared<const Bytes>(rmi), "rmi"));
  EXPECT_NEAR(sound.cut(0.3, 0.9).pitch(0), 441, 0.1);
}

// Without sounds of its own, a song is the same in every kind of file.
TEST(XMF, PlaysAsMIDIDoes) {
  const music::Sound here = music::Play(open(xmf(node(kSong))));
  const music::Sound there = music::Play(open(std::make_shared<const Bytes>(kSong), "smf"));
  EXPECT_GT(here.peak(0), 0.01);
  EXPECT_EQ(here.sides[0], there.sides[0]);
  EXPECT_EQ(here.sides[1], there.sides[1]);
}

TEST(XMF, RefusesDamage) {
  Bytes deep = node(kSong);
  for (int i = 0; i < 101; i++) deep = folder({deep});
  const std::vector<Bytes> bombs(2, packed(Bytes(3 << 20)));  // too much together
  const struct {
    music::Data file;
    const char* error;
  } cases[] = {
      {xmf(node(kSong), "3.00"), "XMF version \"3.00\": only 1.00, 1.01 and 2.00 exist"},
      {xmf(node(Bytes(9))), "the XMF file has no MIDI file in it"},
      {xmf(deep), "the XMF file's folders are nested too deep"},
      {xmf(folder({node(kSong, {.more = 1})})), "an XMF node runs past its folder"},
      {xmf(node(kSong, {.header = 0})), "an XMF node's header is damaged"},
      {xmf(folder({node({}, {.header = 8}), node(kSong)})), "an XMF node's reference is damaged"},
      {xmf(node({0}, {.reference = 2})), "the XMF file has no MIDI file in it"},
      {xmf(node({0xFF, 0x7F}, {.reference = 2})), "an XMF node points outside the file"},
      {xmf(packed(kSong, 0, 2)),
       "an XMF node is packed with standard unpacker 2: only zlib is known"},
      {xmf(node(kSong, {.unpackers = {1, 0, 9}})),
       "an XMF node is packed with unpacker 1: only zlib is known"},
      {xmf(packed(kSong, 1)), "an XMF node unpacks to another size than it says"},
      {xmf(packed(kSong, -1)), "an XMF node unpacks to another size than it says"},
      {xmf(packed({})), "an XMF node unpacks to a size that cannot be"},
      {xmf(folder(bombs)), "an XMF node unpacks to a size that cannot be"},
      {xmf(node(kSong, {.unpackers = {0, 1, 9}})), "unpacking an XMF node: incorrect header check"},
      {xmf(folder({node(kSong), node(sf2::list("DLS ", {}, "RIFF"))})),
       "the DLS bank in the file: the DLS bank has no instruments (lins) or no waves (wvpl)"},
  };
  for (auto& c : cases) {
    auto file = open(c.file);
    EXPECT_EQ(file ? "" : file.err().text(), "Extensible Music Format: " + std::string(c.error));
  }
}

TEST(XMF, SurvivesDamage) {
  const Bytes bank = sf2::sinebank();
  music::CheckDamage(format("xmf"), xmf(folder({packed(bank), node(kSong)})));
  music::CheckDamage(format("xmf"), xmf(folder({node(bank), node(kSong)}), "2.00"), nullptr, 300,
                     1000, 0.02);
}

}  // namespace zerovura::xmf
