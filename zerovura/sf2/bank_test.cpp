#include "zerovura/sf2/bank.h"

#include "zerovura/sf2/dls_test.h"
#include "zerovura/sf2/modulators.h"

namespace zerovura::sf2 {

static const Bytes kRegion = region({});
static std::string refused(const Bytes& file) {
  auto bank = LoadDLS(file);
  return bank ? "" : bank.err().text();
}

TEST(DLS, RefusesWhatCannotPlay) {
  const Bytes one = instrument(0, 0, kRegion);
  const struct {
    Bytes file;
    const char* error;
  } cases[] = {
      {chunk("RIFF", {'D', 'L', 'S'}), "not a DLS bank: no RIFF DLS header"},
      {list("DLS ", list("lins", one), "RIFF"),
       "the DLS bank has no instruments (lins) or no waves (wvpl)"},
      {dls({}, sine441()), "the DLS bank has no instruments that can play"},
      {dls(instrument(0, 0, region({.wave = 1})), sine441()),
       "the DLS bank has no instruments that can play"},
      {dls(one, join({sine441(), wave({0, 0}, {}, 16, 2)})),
       "wave 1 of the DLS bank: only mono 8 and 16-bit PCM waves can play"},
      {dls(one, wave({0, 0, 0}, {}, 24)),
       "wave 0 of the DLS bank: only mono 8 and 16-bit PCM waves can play"},
      {dls(one, sine441()), ""},
  };
  for (auto& c : cases) EXPECT_EQ(refused(c.file), c.error);
}

TEST(DLS, ReadsInstruments) {
  const Bytes name = list("INFO", chunk("INAM", {'L', 0xFC, 1, 't', 'e', 0, 'x'}));
  const Bytes file = dls(join({instrument(0x80000000, 5, kRegion, name),
                               instrument(120 << 8, 6, kRegion), instrument(121 << 8, 7, kRegion),
                               instrument(3 << 8 | 9, 8, kRegion), instrument(0, 7, kRegion)}),
                         sine441(), name);
  auto bank = *LoadDLS(file);
  EXPECT_EQ(bank->Name, "Lüte");
  ASSERT_EQ(bank->Presets.size(), 5);
  EXPECT_EQ(bank->Presets[0].Name, "Lüte");
  for (auto [at, number, program] : {std::tuple{0, 128, 5}, {1, 128, 6}, {2, 0, 7}, {3, 3, 8}})
    EXPECT_EQ(bank->find(number, program), &bank->Presets[at]);
}

TEST(DLS, ReadsRegionsAndWaves) {
  const Bytes own = wsmp(200, 5, -60, {});  // no unity note, and no loop
  const Bytes file = dls(instrument(0, 0,
                                    join({region({.keyLo = 3, .keyHi = 200, .group = 4}),
                                          region({.velLo = 9, .velHi = 0, .more = own})})),
                         join({sine441({10, 50, 1}), wave({0x80, 0xFF, 0x00}, wsmp(60), 8)}));
  auto bank = *LoadDLS(file);
  EXPECT_EQ(std::vector(bank->data.end() - 50, bank->data.end() - 45),
            (std::vector<int16_t>{0, 0, 32512, -32768, 0}));
  const Zone& first = bank->Instruments[0].Zones[0];
  EXPECT_EQ(std::tuple(first.KeyLo, first.KeyHi, first.VelLo, first.VelHi),
            std::tuple(3, 127, 0, 127));
  EXPECT_EQ(first.gens[genExclusiveClass], 4);
  EXPECT_EQ(first.gens[genSampleModes], loopTilRelease);
  EXPECT_EQ(std::tuple(first.Sample->LoopStart, first.Sample->LoopEnd), std::tuple(10, 60));
  const Zone& second = bank->Instruments[0].Zones[1];
  EXPECT_EQ(std::tuple(second.VelLo, second.VelHi), std::tuple(0, 127));
  EXPECT_EQ(second.gens[genAttenuation], 60);
  EXPECT_EQ(std::tuple(second.Sample->OriginalKey, second.Sample->Correction), std::tuple(69, 5));
  EXPECT_FALSE(second.has(genSampleModes));
}

TEST(DLS, ManyCuesShareAWave) {
  music::FileWriter table;
  table.le<uint32_t>(8).le<uint32_t>(10'000).fill(4 * 10'000);
  table.at(8 + 4 * 7).le<uint32_t>(3);  // no wave begins here
  auto load = [&](int wave) {
    return LoadDLS(
        dls(instrument(0, 0, region({.wave = wave})), sine441(), chunk("ptbl", table.raw())));
  };
  EXPECT_EQ((*load(9999))->data.size(), 146);
  EXPECT_FALSE(load(7));
}

TEST(DLS, Articulations) {
  enum { kKey = 3, kHold = 0x20C, kAttack = 0x206, kSustain = 0x20A, kFilter = 0x500, kPan = 4 };
  const Bytes common = art({{0, 0, kHold, 1200}, {kKey, 0, kHold, -1280}, {0, 0, kPan, 100}});
  const Bytes own = art({{0, 0, kSustain, 400}, {2, 0, kFilter, -2400}, {2, 0, kAttack, 0}});
  auto bank =
      *LoadDLS(dls(instrument(0, 0, join({kRegion, region({.more = own})}), common), sine441()));
  const Zone& first = bank->Instruments[0].Zones[0];
  const Zone& second = bank->Instruments[0].Zones[1];
  const struct {
    const char* what;
    Gen gen;
    double first, second;
  } cases[] = {
      {"hold", genVolEnvHold, 1200 - 600, -12000},
      {"hold by key", genKeyToVolEnvHold, 10, 0},
      {"pan", genPan, 100, 0},
      {"sustain", genVolEnvSustain, 0, 600},
      {"scale tuning", genScaleTuning, 100, 100},
      {"slow wave", genModLfoFreq, -851, -851},
  };
  for (auto& c : cases) {
    EXPECT_EQ(first.gens[c.gen], c.first) << c.what;
    EXPECT_EQ(second.gens[c.gen], c.second) << c.what;
  }
  EXPECT_FALSE(first.has(genFilterFc));
  EXPECT_TRUE(first.Mods.empty());
  ASSERT_EQ(second.Mods.size(), 1);
  EXPECT_EQ(second.Mods[0].Dest, genFilterFc);

  // A list whose condition fails is none.
  const Bytes never = list("lart", join({chunk("cdl ", {}), chunk("art1", longs({8, 0}))}));
  bank = *LoadDLS(dls(instrument(0, 0, region({.more = never}), common), sine441()));
  EXPECT_EQ(bank->Instruments[0].Zones[0].gens[genPan], 100);
}

// A packed file of a few KB can hold as many.
TEST(DLS, ReadsManyWavesQuickly) {
  constexpr int kCount = 60'000;
  const Bytes none = wave({}, {});
  Bytes waves;
  for (int i = 0; i < kCount; i++) waves.insert(waves.end(), none.begin(), none.end());
  EXPECT_TRUE(LoadDLS(dls(instrument(0, 0, region({kCount - 1})), waves)));

  // Each of these lists holds all that stand behind it, which is too much to look at.
  music::FileWriter nested, table;
  table.le<uint32_t>(8).le<uint32_t>(kCount);
  for (int i = 0; i < kCount; i++) {
    table.le<uint32_t>(nested.position());
    nested.text("LIST")
        .le<uint32_t>(1 << 30)
        .text("wavejunk")
        .le<uint32_t>(i + 1 < kCount ? 12 : 0);
  }
  nested.bytes(std::span(none).subspan(12));
  for (int i : {0, kCount / 2})
    EXPECT_EQ(
        bool(LoadDLS(dls(instrument(0, 0, region({i})), nested.raw(), chunk("ptbl", table.raw())))),
        i == 0);
}

TEST(DLS, Conditions) {
  const Bytes gm = {0x24, 0x2F, 0x8F, 0x17, 0x64, 0xC3, 0xD1, 0x11,
                    0xA7, 0x60, 0x00, 0x00, 0xF8, 0x75, 0xAC, 0x12};
  const Bytes level2 = {0xE5, 0x99, 0x45, 0xF1, 0x89, 0x46, 0xD2, 0x11,
                        0xAF, 0xA6, 0x00, 0xAA, 0x00, 0x24, 0xD8, 0xB6};
  auto push = [](int v) { return join({words({16}), longs({v})}); };
  Bytes deep = push(1);
  for (int i = 0; i < 64; i++) deep = join({deep, push(1)});
  const struct {
    const char* what;
    Bytes program;
    bool plays;
  } cases[] = {
      {"no program", {}, false},
      {"General MIDI", join({words({17}), gm}), true},
      {"level 2 is known, but no", join({words({17}), level2}), false},
      {"known", join({words({18}), level2}), true},
      {"3 - 5", join({push(5), push(3), words({5})}), true},
      {"3 < 5", join({push(5), push(3), words({10})}), true},
      {"3 > 5", join({push(5), push(3), words({12})}), false},
      {"3 / 0", join({push(0), push(3), words({7})}), false},
      {"not 0", join({push(0), words({15})}), true},
      {"a missing operand", join({push(1), words({1})}), false},
      {"a cut operand", join({push(1), words({16, 1})}), false},
      {"an unknown operation", join({push(1), words({19})}), false},
      {"too deep", deep, false},
  };
  for (auto& c : cases) {
    const Bytes file = dls(instrument(0, 0, kRegion, chunk("cdl ", c.program)), sine441());
    EXPECT_EQ(bool(LoadDLS(file)), c.plays) << c.what;
  }
}

TEST(SF2, Modulators) {
  Channel channel;
  channel.cc[1] = 64;
  channel.cc[10] = 127;
  const Note note{.key = 60, .vel = 100, .actualKey = 60, .actualVel = 100};
  const struct {
    const char* what;
    Mod mod;
    double value;
  } cases[] = {
      {"concave, from high to low", {0x0502, genAttenuation, 0, 0, 960}, 42.9},
      {"linear", {0x0081, genVibLfoToPitch, 0, 0, 50}, 25},
      {"to both sides", {0x028A, genPan, 0, 0, 500}, 492.1875},
      {"the other way round", {0x038A, genPan, 0, 0, 500}, -492.1875},
      {"without the sign", {0x038A, genPan, 0, 2, 500}, 492.1875},
      {"a switch", {0x0C81, genPan, 0, 0, 500}, 500},
      {"the wheel in its middle", {0x020E, genFineTune, 0x0010, 0, 12700}, 0},
      {"never", {0x0102, genFilterFc, 0x0C02, 0, -2400}, 0},
      {"convex", {0x0881, genPan, 0, 0, 1}, 1 + 5 / 12. * -0.301},
  };
  for (auto& c : cases) EXPECT_NEAR(modValue(c.mod, note, channel), c.value, 0.05) << c.what;

  // A zone's modulator replaces or raises an equal one; those that cannot be used are left out.
  std::optional<Zone> global(std::in_place);
  Zone local;
  global->Mods = {{0x0081, genPan, 0, 0, 7}, {0x000D, genPan, 0, 0, 8}};
  local.Mods = {{0x0081, genPan, 0, 0, 5},
                {0x0086, genPan, 0, 0, 5},
                {0x0081, 60, 0, 0, 5},
                {0x0081, genPan, 0, 1, 5}};
  std::vector<Mod> mods;
  auto amounts = [&] {
    std::vector<double> all;
    for (const Mod& mod : mods) all.push_back(mod.Amount);
    return all;
  };
  addMods(mods, global, local, true);
  EXPECT_EQ(amounts(), (std::vector<double>{5, 8}));
  addMods(mods, {}, local, false);
  EXPECT_EQ(amounts(), (std::vector<double>{10, 8}));
  addMods(mods, {}, local, true);
  EXPECT_EQ(amounts(), (std::vector<double>{5, 8}));
}

}  // namespace zerovura::sf2
