#include "zerovura/internal/tonesynth/tonesynth.h"

#include <gtest/gtest.h>

#include "zerovura/music/players_test.h"

namespace zerovura::tonesynth {
namespace {

using Message = std::vector<uint8_t>;

// Plays messages, each at its second, and gives the sound.
music::Sound play(std::vector<std::pair<double, Message>> messages, double seconds) {
  auto synth = New(44100);
  music::Sound sound{44100};
  std::vector<float> block(2 * 100);
  for (int at = 0; at < int(seconds * 44100); at += 100) {
    for (; !messages.empty() && messages[0].first * 44100 <= at; messages.erase(messages.begin()))
      synth->Message(messages[0].second);
    synth->Render(block);
    for (int i = 0; i < 200; i++) sound.sides[i % 2].push_back(block[i]);
  }
  return sound;
}

TEST(ToneSynth, PlaysATone) {
  const Message flute = {0xC0, 73}, on = {0x90, 69, 127};
  const struct {
    const char* what;
    std::vector<Message> before;
    double pitch, left, right;
  } cases[] = {
      {"a note", {flute, on}, 440, -32.9, -32.9},
      {"on the left", {flute, {0xB0, 10, 0}, on}, 440, -29.9, -200},
      {"at full volume", {flute, {0xB0, 7, 127}, on}, 440, -28.75, -28.75},
      {"bent before it begins", {flute, {0xE0, 0, 0}, on}, 392, -32.9, -32.9},
      {"bent afterwards", {flute, on, {0xE0, 0, 0}}, 392, -32.9, -32.9},
      {"bent by an octave",
       {flute, {0xB0, 101, 0}, {0xB0, 100, 0}, {0xB0, 6, 12}, {0xE0, 0, 0}, on},
       220,
       -32.9,
       -32.9},
      {"a range of no parameter", {flute, {0xB0, 6, 12}, {0xE0, 0, 0}, on}, 392, -32.9, -32.9},
      {"a reset", {flute, on, {0xF0, 0x7E, 5, 9, 1, 0xF7}}, 0, -200, -200},
  };
  for (auto& c : cases) {
    std::vector<std::pair<double, Message>> messages;
    for (const Message& m : c.before) messages.emplace_back(0, m);
    const music::Sound sound = play(messages, 1.5).cut(0.5, 1.5);
    EXPECT_NEAR(sound.pitch(0), c.pitch, 0.1) << c.what;
    EXPECT_NEAR(sound.level(0), c.left, 0.1) << c.what;
    EXPECT_NEAR(sound.level(1), c.right, 0.1) << c.what;
  }
}

TEST(ToneSynth, EndsNotes) {
  const Message on = {0x90, 60, 100}, off = {0x80, 60, 0}, down = {0xB0, 64, 127};
  auto ends = [&](std::vector<std::pair<double, Message>> rest) {
    rest.insert(rest.begin(), {0, on});
    const music::Sound sound = play(rest, 2.5);
    size_t last = 0;
    for (size_t i = 0; i < sound.sides[0].size(); i++)
      if (sound.sides[0][i]) last = i;
    return double(last) / 44100;
  };
  EXPECT_NEAR(ends({{1, off}}), 1.3, 0.01);
  EXPECT_NEAR(ends({{1, {0x90, 60, 0}}}), 1.3, 0.01);
  EXPECT_NEAR(ends({{0, down}, {1, off}, {1.5, {0xB0, 64, 0}}}), 1.8, 0.01);
  EXPECT_NEAR(ends({{0, down}, {1, off}, {1.5, {0xB0, 121, 0}}}), 1.8, 0.01);
  EXPECT_NEAR(ends({{1, {0xB0, 123, 0}}}), 1.3, 0.01);
  EXPECT_NEAR(ends({{1, {0xB0, 120, 0}}}), 1, 0.01);
  EXPECT_GT(ends({{1, {0x81, 60, 0}}}), 2.4);
}

TEST(ToneSynth, PlaysEveryDrumAndManyNotes) {
  std::vector<std::pair<double, Message>> all;
  for (uint8_t key = 0; key < 128; key++) all.emplace_back(0.02 * key, Message{0x99, key, 127});
  const music::Sound drums = play(all, 3);
  EXPECT_LT(drums.peak(0), 0.3);
  EXPECT_GT(drums.cut(0.8, 1).peak(0), 0.02);
  all.clear();
  for (uint8_t key = 0; key < 100; key++) all.emplace_back(0, Message{0x90, key, 1});
  all.emplace_back(0, Message{0x90, 69, 127});
  EXPECT_GT(play(all, 0.3).peak(0), 0.02) << "a new note always sounds";
}

}  // namespace
}  // namespace zerovura::tonesynth
