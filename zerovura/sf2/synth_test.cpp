#include "zerovura/sf2/synth.h"

#include <algorithm>

#include "zerovura/sf2/dls_test.h"

namespace zerovura::sf2 {

using Messages = std::vector<Bytes>;

static std::shared_ptr<const Bank> load(const Bytes& file) {
  auto bank = LoadDLS(file);
  EXPECT_TRUE(bank) << bank.err().text();
  return bank ? *bank : std::make_shared<const Bank>();
}

struct Player {
  Synth synth;
  explicit Player(const Bytes& file, int64_t rate = 44100) : synth(rate, {load(file)}) {
    synth.Reverb = synth.Chorus = false;
  }
  void send(const Messages& messages) {
    for (const Bytes& m : messages) synth.Message(m);
  }
  music::Sound play(double seconds) {
    std::vector<float> block(size_t(seconds * 44100) * 2);
    synth.Render(block);
    music::Sound sound{44100};
    for (size_t i = 0; i < block.size(); i++) sound.sides[i % 2].push_back(block[i]);
    return sound;
  }
  size_t after(double seconds, const Messages& messages = {}) {
    send(messages);
    play(seconds);
    return synth.sounding();
  }
};

TEST(SF2, Tones) {
  struct Case {
    const char* what;
    Messages messages;
    double pitch, level;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"as recorded", {{0x90, 69, 127}}, 441, -23.0},
           {"softer", {{0x90, 69, 64}}, 441, -34.9},
           {"an octave up", {{0x90, 81, 127}}, 882, -23.0},
           {"bend down", {{0xE0, 0, 0}, {0x90, 69, 127}}, 393.1, -23.0},
           {"bend while it sounds", {{0x90, 69, 127}, {0xE0, 0, 0}}, 393.1, -23.0},
           {"a range of an octave and a half",
            {{0xB0, 101, 0}, {0xB0, 100, 0}, {0xB0, 6, 18}, {0x90, 69, 127}, {0xE0, 0, 0}},
            441 * std::exp2(-18 * 127 / 128. / 12),
            -23.0},
           {"no registered parameter",
            {{0xB0, 101, 127}, {0xB0, 100, 127}, {0xB0, 6, 18}, {0xE0, 0, 0}, {0x90, 69, 127}},
            393.1,
            -23.0},
           {"a semitone by the coarse tuning",
            {{0xB0, 101, 0}, {0xB0, 100, 2}, {0xB0, 6, 65}, {0x90, 69, 127}},
            441 * std::exp2(1 / 12.),
            -23.0},
           {"silence", {{0xB0, 7, 0}, {0x90, 69, 127}}, 441, -23.0 - 96 + 0.14 + 4.2},
       }) {
    Player player(sinebank());
    player.send(c.messages);
    const music::Sound sound = player.play(2).cut(0.5, 2);
    for (int side : {0, 1}) {
      EXPECT_NEAR(sound.pitch(side), c.pitch, 0.1) << c.what;
      EXPECT_NEAR(sound.level(side), c.level, 0.1) << c.what;
    }
  }
}

TEST(SF2, Pan) {
  for (auto [value, louder] : {std::pair{0, 0}, {127, 1}}) {
    Player player(sinebank());
    player.send({{0xB0, 10, uint8_t(value)}, {0x90, 69, 127}});
    const music::Sound sound = player.play(1).cut(0.5, 1);
    EXPECT_NEAR(sound.level(louder), -20, 0.1);
    EXPECT_LT(sound.level(1 - louder), -50);
  }
}

TEST(SF2, Pedals) {
  const Messages down = {{0x90, 60, 100}}, up = {{0x80, 60, 0}};
  struct Step {
    const char* what;
    Bytes message;
    size_t sounding;
  };
  const std::vector<std::vector<Step>> cases = {
      {{"on", {0x90, 60, 100}, 1}, {"off", {0x90, 60, 0}, 0}},
      {{"damper", {0xB0, 64, 127}, 0},
       {"on", {0x90, 60, 100}, 1},
       {"off", {0x80, 60, 0}, 1},
       {"all notes off", {0xB0, 123, 0}, 1},
       {"damper up", {0xB0, 64, 0}, 0}},
      {{"on", {0x90, 60, 100}, 1},
       {"sostenuto", {0xB0, 66, 127}, 1},
       {"another note", {0x90, 62, 100}, 2},
       {"which it does not hold", {0x80, 62, 0}, 1},
       {"off", {0x80, 60, 0}, 1},
       {"damper too", {0xB0, 64, 127}, 1},
       {"sostenuto up", {0xB0, 66, 0}, 1},
       {"damper up", {0xB0, 64, 0}, 0}},
      {{"damper", {0xB0, 64, 127}, 0},
       {"on", {0x90, 60, 100}, 1},
       {"off", {0x80, 60, 0}, 1},
       {"reset of the controllers", {0xB0, 121, 0}, 0}},
      {{"on", {0x90, 60, 100}, 1}, {"all sound off", {0xB0, 120, 0}, 0}},
      {{"on", {0x90, 60, 100}, 1}, {"General MIDI", {0xF0, 0x7E, 0x7F, 9, 1, 0xF7}, 0}},
  };
  for (const auto& steps : cases) {
    Player player(sinebank());
    for (const Step& step : steps)
      EXPECT_EQ(player.after(0.1, {step.message}), step.sounding) << step.what;
  }
}

TEST(SF2, ShortNotesAreHeard) {
  Player player(sinebank());
  player.send({{0x90, 69, 127}});
  const double early = player.play(0.005).peak(0);
  player.send({{0x80, 69, 0}});
  EXPECT_GT(player.play(0.004).peak(0), 0.09);
  EXPECT_GT(early, 0.09);
  EXPECT_EQ(player.after(0.1), 0);
}

TEST(SF2, ExclusiveClasses) {
  // Two hi-hats of one class, each of two regions; the bass drum has none.
  const Bytes file =
      dls(instrument(0x80000000, 0,
                     join({region({.keyLo = 42, .keyHi = 42, .group = 1}),
                           region({.keyLo = 42, .keyHi = 42, .group = 1}),
                           region({.keyLo = 46, .keyHi = 46, .group = 1}), region({.keyHi = 36})})),
          sine441());
  Player player(file);
  EXPECT_EQ(player.after(0.5, {{0x99, 36, 99}, {0x99, 46, 99}}), 2);
  EXPECT_EQ(player.after(0.5, {{0x99, 42, 99}}), 3);
  EXPECT_EQ(player.after(0.5, {{0x90, 42, 99}}), 3);  // no melody in this bank
}

TEST(SF2, TheQuietestVoiceGivesWay) {
  Player player(sinebank());
  for (int i = 0; i < 256; i++)
    player.send({{uint8_t(0x90 + i % 2), uint8_t(i / 2), uint8_t(i == 100 ? 10 : 100)}});
  EXPECT_EQ(player.after(0.1), 256);
  player.send({{0x92, 60, 100}});
  EXPECT_EQ(player.after(0.1), 256);
  EXPECT_EQ(player.after(0.1, {{0x80, 50, 0}}), 256);  // it has gone
  EXPECT_EQ(player.after(0.1, {{0x80, 51, 0}}), 255);
}

TEST(SF2, Loops) {
  enum { kDelay = 0x20B, kRelease = 0x209 };
  struct Case {
    const char* what;
    Loop loop;
    int delay;                // timecents
    double then;              // seconds until the key goes up
    bool before, soon, late;  // whether it sounds then, and after it
  };
  for (const Case& c : std::initializer_list<Case>{
           {"none", {}, -32768, 0.1, false, false, false},
           {"always", {0, 100, 0}, -32768, 0.1, true, true, true},
           {"until the release", {0, 100, 1}, -32768, 0.1, true, false, false},
           {"through a long delay", {0, 100, 1}, 0, 1.5, true, false, false},
           {"of one frame", {0, 1, 0}, -32768, 0.1, false, false, false},
           {"beyond the end", {90, 20, 0}, -32768, 0.1, false, false, false},
       }) {
    Player player(dls(
        instrument(0, 0, region({.more = art({{0, 0, kDelay, c.delay}, {0, 0, kRelease, 1200}})})),
        sine441(c.loop)));
    player.send({{0x90, 69, 127}});
    EXPECT_EQ(player.play(c.then).cut(c.then - 0.05, c.then).peak(0) > 0.1, c.before) << c.what;
    player.send({{0x80, 69, 0}});
    const music::Sound rest = player.play(0.1);
    EXPECT_EQ(rest.cut(0.01, 0.05).peak(0) > 0.05, c.soon) << c.what;
    EXPECT_EQ(rest.cut(0.05, 0.1).peak(0) > 0.05, c.late) << c.what;
  }
}

TEST(SF2, FilterAndLFO) {
  enum {
    kFilter = 0x500,
    kLFO = 1,
    kLFOFreq = 0x104,
    kLFODelay = 0x105,
    kVibratoFreq = 0x114,
    kPitch = 3,
    kWheel = 0x81
  };
  auto sound = [](std::initializer_list<std::array<int, 4>> connections, Messages messages = {}) {
    Player player(dls(instrument(0, 0, region({.more = art(connections)})), sine441()));
    messages.push_back({0x90, 69, 127});
    player.send(messages);
    return player.play(2);
  };
  // A low pass at the tone's own pitch takes 3 dB, and 12 more for each octave.
  EXPECT_NEAR(sound({{0, 0, kFilter, 6900}}).cut(1, 2).level(0), -23 - 3, 0.3);
  EXPECT_NEAR(sound({{0, 0, kFilter, 4500}}).cut(1, 2).level(0), -23 - 24, 0.5);

  // One wave a second, of an octave up and down, once the wheel asks for it.
  const std::initializer_list<std::array<int, 4>> vibrato = {
      {0, 0, kLFOFreq, 6900 - int(1200 * std::log2(440))},
      {0, 0, kLFODelay, -32768},
      {0, 0, kVibratoFreq, -16000},
      {kLFO, kWheel, kPitch, 1200}};
  EXPECT_NEAR(sound(vibrato).cut(0.2, 0.3).pitch(0), 441, 1);
  const music::Sound bent = sound(vibrato, {{0xB0, 1, 127}});
  EXPECT_NEAR(bent.cut(0.24, 0.26).pitch(0), 441 * std::exp2(0.99 * 0.98), 5);
  EXPECT_NEAR(bent.cut(0.73, 0.77).pitch(0), 441 * std::exp2(-0.99 * 0.96), 5);
}

TEST(SF2, LFOsKeepTheirRange) {
  for (double incr : {0.3, 1.9, 3.5}) {  // the last ones at low rates only
    LFO lfo{.incr = incr};
    for (int i = 0; i < 100; i++) {
      lfo.calc(0);
      EXPECT_LE(std::abs(lfo.val), 1) << incr;
    }
  }
}

// A quick wave on the cutoff of a filter with much resonance.
TEST(SF2, EndsVoicesWhoseFilterOverflows) {
  Player player(dls(instrument(0, 0,
                               region({.more = art({{0, 0, 0x501, 960},
                                                    {0, 0, 0x500, 3000},
                                                    {0, 0, 0x104, 4500},
                                                    {1, 0, 0x500, 3000},
                                                    {0, 0, 0x81, 1000}})})),
                    sine441()));
  player.send({{0x90, 69, 127}});
  for (const auto& side : player.play(4).sides)
    EXPECT_TRUE(std::ranges::all_of(side, [](float x) { return std::isfinite(x); }));
  EXPECT_EQ(player.synth.sounding(), 0);
}

// A bank may have any number of regions for one key. The first ones here are short.
TEST(SF2, ANoteStartsNoMoreVoicesThanCanSound) {
  Bytes regions;
  for (size_t i = 0; i < 2 * Synth::Polyphony; i++)
    regions = join({regions, i < Synth::Polyphony ? region({.more = wsmp(69)}) : region({})});
  Player player(dls(instrument(0, 0, regions), sine441()));
  player.send({{0x90, 69, 127}});
  EXPECT_EQ(player.synth.sounding(), Synth::Polyphony);
  EXPECT_EQ(player.after(0.1), 0);
}

TEST(SF2, TakesManyMessagesAtOnce) {
  Player player(sinebank());
  for (int key = 0; key < 128; key++) player.send({{0x90, uint8_t(key), 127}});
  for (int i = 0; i < 5'000'000; i++) {
    const uint8_t wheel[] = {0xE0, 0, uint8_t(i)};
    player.synth.Message(wheel);
  }
  EXPECT_EQ(player.after(0.1), 128);

  // Notes that each would search all zones, and begin as many voices as can sound.
  Bytes regions;
  for (size_t i = 0; i < Synth::Polyphony; i++) regions = join({regions, region({})});
  Player rich(dls(instrument(0, 0, regions), sine441()));
  for (int i = 0; i < 1'000'000; i++) {
    const uint8_t note[] = {0x90, uint8_t(i % 128), 127};
    rich.synth.Message(note);
  }
  EXPECT_EQ(rich.after(0.1), Synth::Polyphony);
}

TEST(SF2, ReverbAndChorus) {
  for (auto [reverb, chorus] : {std::pair{true, false}, {false, true}}) {
    Player player(sinebank());
    player.synth.Reverb = reverb;
    player.synth.Chorus = chorus;
    player.send({{0xB0, 91, 127}, {0xB0, 93, 127}, {0x90, 69, 127}});
    player.play(0.5);
    EXPECT_EQ(player.after(0.008, {{0xB0, 120, 0}}), 0);
    const music::Sound tail = player.play(1);
    EXPECT_GT(tail.cut(0, 0.01).peak(0), 0.003);
    EXPECT_EQ(tail.cut(0.02, 0.1).peak(1) > 0.0001, reverb);
    EXPECT_LT(tail.cut(0.9, 1).peak(0), 0.0001);
  }
}

// Steady voices are filtered four at a time.
TEST(SF2, ANoteSoundsAmongOthersAsAlone) {
  enum { kPan = 4, kFilter = 0x500 };
  auto left = [](Messages messages) {
    Player player(
        dls(instrument(0, 0, region({.more = art({{0, 0, kPan, 100}, {0, 0, kFilter, 8000}})})),
            sine441()));
    player.send({{0xB0, 10, 0}, {0x90, 69, 127}});
    player.send(messages);
    return player.play(0.5).sides[0];
  };
  Messages others;  // on the right only
  for (uint8_t channel : {1, 2, 3})
    others.insert(others.end(), {{uint8_t(0xB0 | channel), 10, 127},
                                 {uint8_t(0x90 | channel), uint8_t(60 + channel), 127}});
  const std::vector<float> alone = left({});
  EXPECT_GT(std::ranges::max(alone), 0.1);
  EXPECT_EQ(left(others), alone);
}

TEST(SF2, TheRoomFallsSilent) {
  Player player(sinebank());
  player.synth.Reverb = true;
  auto note = [&] {
    player.send({{0xB0, 91, 127}, {0x90, 69, 127}});
    const music::Sound sound = player.play(0.64);
    player.send({{0xB0, 120, 0}});
    EXPECT_EQ(player.play(6.4).cut(6.3, 6.4).peak(0), 0);
    return sound.sides[0];
  };
  const std::vector<float> first = note();
  EXPECT_EQ(first, note());
}

}  // namespace zerovura::sf2
