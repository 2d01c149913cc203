#include "zoruduzo/opus/silk/encoder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <random>

#include "zoruduzo/opus/silk/decoder.h"
#include "zoruduzo/opus/silk/encoding.h"

namespace zoruduzo::opus {
namespace {

using Sound = std::function<float(int)>;  // sample at 48 kHz

// A buzz whose pitch glides, through two resonances, with breath and pauses.
Sound voice(double level, int seed = 1) {
  struct State {
    double phase = 0, y[2][2] = {};
    std::minstd_rand random;
  };
  auto s = std::make_shared<State>();
  s->random.seed(unsigned(seed));
  return [s, level](int i) {
    const double t = i / 48000.0;
    s->phase += (130 + 50 * std::sin(2 * t)) / 48000;
    double x = s->phase >= 1 ? 1 : 0;
    s->phase -= x;
    x += 0.02 * (double(s->random()) / double(s->random.max()) - 0.5);
    if (std::fmod(t, 0.8) > 0.55) x *= 0.01;
    const double hertz[] = {600 + 200 * std::sin(7 * t), 1700 + 500 * std::cos(5 * t)};
    for (int k = 0; k < 2; k++) {
      const double r = 0.995,
                   next = x +
                          2 * r * std::cos(2 * std::numbers::pi * hertz[k] / 48000) * s->y[k][0] -
                          r * r * s->y[k][1];
      s->y[k][1] = s->y[k][0];
      s->y[k][0] = next;
      x = next * 0.05;
    }
    return float(x * level);
  };
}

Sound noise(double level) {
  auto random = std::make_shared<std::minstd_rand>(7);
  return [=](int) { return float(level * (2 * double((*random)()) / double(random->max()) - 1)); };
}

Sound tone(double hertz, double level) {
  return [=](int i) { return float(level * std::sin(2 * std::numbers::pi * hertz * i / 48000)); };
}

struct Case {
  const char* name;
  Sound left, right;
};

std::vector<Case> cases() {
  return {
      {"voice", voice(1), voice(1, 2)},
      {"on the left", voice(1), [](int) { return 0.0f; }},
      {"turned", voice(1), [v = voice(1)](int i) { return -v(i); }},
      {"noise", noise(0.3), noise(0.3)},
      {"too loud", noise(1.5), tone(200, 1.5)},
      {"tone", tone(300, 0.5), tone(301, 0.5)},
      {"clicks", [](int i) { return i % 7001 == 0 ? 1.0f : 0; }, tone(50, 0.01)},
      {"silence", [](int) { return 0.0f; }, [](int) { return 0.0f; }},
      {"no numbers", [](int i) { return i % 3 ? std::numeric_limits<float>::quiet_NaN() : 0.1f; },
       [](int i) { return i % 5 ? std::numeric_limits<float>::infinity() : 0.1f; }},
      {"comes and goes", [v = voice(1)](int i) { return i / 9600 % 2 ? v(i) : 0; },
       [v = noise(0.2)](int i) { return i / 14400 % 2 ? v(i) : 0; }},
  };
}

// A decoder ends each packet with the encoder's range only if it read every symbol as it was meant.
TEST(SilkEncoder, DecoderReadsWhatWasWritten) {
  std::minstd_rand random(3);
  for (const Case& c : cases()) {
    for (int fs : {8, 12, 16}) {
      for (int ms : {10, 20, 40, 60}) {
        for (int channels : {1, 2}) {
          const int rate = int(std::exp2(12.6 + double(random() % 1000) / 250));
          const int bytes = std::min(rate * ms / 8000, 1275);
          silkEncoder encoder(channels, bytes, fs, ms);
          silkDecoder decoder(48000);
          std::vector<float> pcm(size_t(48 * ms * channels));
          std::vector<int16_t> out(size_t(960 * channels));
          for (int at = 0; at < 12000; at += 48 * ms) {
            for (int i = 0; i < 48 * ms; i++) {
              pcm[size_t(i * channels)] = c.left(at + i);
              if (channels == 2) pcm[size_t(2 * i + 1)] = c.right(at + i);
            }
            // Every fourth packet is the lower part of a hybrid one.
            std::vector<uint8_t> body;
            if (at / (48 * ms) % 4 == 3) {
              ecEnc enc(1275);
              encoder.encodeInto(enc, pcm, rate, bytes * 8);
              body = enc.done();
            } else {
              body = encoder.encodePacket(pcm);
            }
            ecDec dec(body);
            for (int f = 0; f < std::max(1, ms / 20); f++) {
              ASSERT_TRUE(decoder.decode(&dec, {fs * 1000, ms, channels}, channels, f == 0, out));
            }
            ASSERT_EQ(dec.rng, encoder.finalRange())
                << c.name << ", " << fs << " kHz, " << ms << " ms, " << channels << " channels, "
                << rate << " bit/s, from " << at;
          }
        }
      }
    }
  }
}

// A side that was left out starts anew, and is written as if there were no frame before it.
TEST(SilkEncoder, SideComesBackWithinAPacket) {
  silkEncoder encoder(2, 239, 16, 60);
  silkDecoder decoder(48000);
  const Sound hiss = noise(0.1);
  std::vector<float> pcm(2 * 2880);
  std::vector<int16_t> out(2 * 960);
  int back = 0;
  for (int packet = 0; packet < 20; packet++) {
    for (int i = 0; i < 2880; i++) {
      pcm[size_t(2 * i)] = hiss(i);
      pcm[size_t(2 * i + 1)] = packet < 7 ? pcm[size_t(2 * i)] : hiss(i);
    }
    const std::vector<uint8_t> body = encoder.encodePacket(pcm);
    ecDec dec(body);
    bool one = false;  // both sides were nearly the same in the frame before
    for (int f = 0; f < 3; f++) {
      ASSERT_TRUE(decoder.decode(&dec, {16000, 60, 2}, 2, f == 0, out));
      bool same = true;
      for (size_t i = 0; i < out.size(); i += 2) same &= std::abs(out[i] - out[i + 1]) < 500;
      back += one && !same;
      one = same;
    }
    ASSERT_EQ(dec.rng, encoder.finalRange()) << "packet " << packet;
  }
  EXPECT_GT(back, 0);
}

TEST(SilkEncoder, SpeechIsClearAndKeepsItsRate) {
  const struct {
    int channels, rate;
    double leastSNR;
  } cases[] = {{1, 12000, 9.5}, {1, 16000, 10.5}, {1, 24000, 11.3}, {2, 32000, 11.5}};
  for (const auto& c : cases) {
    const int bytes = c.rate / 400 - 1, step = 960 * c.channels;
    silkEncoder encoder(c.channels, bytes, 16, 20);
    silkDecoder decoder(48000);
    const Sound left = voice(1), right = voice(0.5, 2);
    std::vector<float> pcm;
    std::vector<int16_t> out;
    for (int i = 0; i < 2 * 48000; i++) {
      pcm.push_back(left(i));
      if (c.channels == 2) pcm.push_back(pcm.back() * 0.5f + right(i));
    }
    size_t total = 0;
    for (size_t at = 0; at < pcm.size(); at += size_t(step)) {
      const std::vector<uint8_t> body = encoder.encodePacket({pcm.data() + at, size_t(step)});
      EXPECT_LE(body.size(), size_t(bytes));
      total += body.size();
      ecDec dec(body);
      out.resize(at + size_t(step));
      ASSERT_TRUE(decoder.decode(&dec, {16000, 20, c.channels}, c.channels, true,
                                 std::span(out).subspan(at)));
    }
    EXPECT_GT(total, size_t(bytes) * 100 * 9 / 10);

    const size_t delay = size_t(silkDelay(16) * c.channels);
    double sound = 0, noise = 0;
    for (size_t i = 0; i + delay < pcm.size(); i++) {
      sound += pcm[i] * pcm[i];
      noise += std::pow(out[i + delay] / 32768.0 - pcm[i], 2);
    }
    EXPECT_GT(10 * std::log10(sound / noise), c.leastSNR)
        << c.channels << " channels at " << c.rate << " bit/s";
  }
}

// A frame that doesn't fit has no sound, and then the next one has no past to go on from.
TEST(SilkEncoder, HeldTonesGoOn) {
  for (double hertz : {180, 250, 523, 697, 1000}) {
    silkEncoder encoder(1, 39, 16, 20);
    silkDecoder decoder(48000);
    const Sound sound = tone(hertz, 0.3);
    std::vector<float> pcm(960);
    std::vector<int16_t> out(960);
    int silent = 0;
    for (int packet = 0; packet < 50; packet++) {
      for (int i = 0; i < 960; i++) pcm[size_t(i)] = sound(960 * packet + i);
      const std::vector<uint8_t> body = encoder.encodePacket(pcm);
      ecDec dec(body);
      ASSERT_TRUE(decoder.decode(&dec, {16000, 20, 1}, 1, true, out));
      double level = 0;
      for (int16_t v : out) level = std::max(level, std::abs(v / 32768.0));
      silent += level < 0.15;
    }
    EXPECT_LE(silent, 3) << hertz << " Hz";
  }
}

// Without a mid nobody seems to speak, but the side has it all.
TEST(SilkEncoder, OppositeChannelsAreHeard) {
  silkEncoder encoder(2, 69, 16, 20);
  silkDecoder decoder(48000);
  const Sound sound = tone(300, 0.3);
  std::vector<float> pcm(2 * 960);
  std::vector<int16_t> out(2 * 960);
  double before = 0, after = 0;
  for (int packet = 0; packet < 80; packet++) {
    const bool turned = packet >= 40;
    for (size_t i = 0; i < 960; i++) {
      pcm[2 * i] = sound(960 * packet + int(i));
      pcm[2 * i + 1] = turned ? -pcm[2 * i] : pcm[2 * i];
    }
    const std::vector<uint8_t> body = encoder.encodePacket(pcm);
    ecDec dec(body);
    ASSERT_TRUE(decoder.decode(&dec, {16000, 20, 2}, 2, true, out));
    for (int16_t v : out) (turned ? after : before) += double(v) * v;
  }
  EXPECT_GT(after, before / 2);
}

// The quantiser, the encoder's channel and a decoder have the same sound, whether a frame has
// enough bits, few, or none at all.
TEST(SilkEncoder, QuantiserKnowsTheDecodersSound) {
  std::minstd_rand random(5);
  for (int fs : {8, 12, 16}) {
    for (int subframes : {2, 4}) {
      silkChanEnc coder(fs, subframes);
      silkChannel decoder;
      decoder.init();
      decoder.nbSubfr = subframes;
      ASSERT_FALSE(decoder.setFs(fs, 48000));
      const size_t length = size_t(coder.frameLength);
      const Sound sound = voice(1);
      int voiced = 0;
      for (int frame = 0; frame < 200; frame++) {
        int16_t in[silkMaxFrame];
        for (int i = 0; i < int(length); i++)
          in[i] = int16_t(32767 * sound((frame * int(length) + i) * 48 / fs));
        const auto about = coder.vad.run({in, length}, fs);
        coder.push({in, length}, about);

        const bool active = about.speechQ8 >= silkVAD::active;
        const int cond = frame % 3 == 0 ? codeIndependently : codeConditionally;
        const int bits = frame % 10 == 9 ? 20 : 150 + int(random() % 800);
        ecEnc enc(1275);
        coder.codeFrame(enc, active, cond, 50 * bits, bits, frame % 2 == 0);
        const uint32_t rng = enc.rng;
        const std::vector<uint8_t> body = enc.done();

        ecDec dec(body);
        int16_t out[silkMaxFrame];
        int32_t pulses[silkMaxPulses];
        silkControl ctl;
        decoder.vadFlags[0] = active;
        decoder.decodeIndices(dec, 0, false, cond);
        silkDecodePulses(dec, pulses, decoder.indices.signalType, decoder.indices.quantOffset,
                         int(length));
        ASSERT_EQ(dec.rng, rng);
        decoder.decodeParameters(ctl, cond);
        decoder.decodeCore(ctl, out, pulses);
        decoder.decoded(ctl, out);

        const std::vector<int16_t> heard(out, out + length);
        const int16_t* const quantised = coder.nsq.xq + coder.ltpMemLength - length;
        const int16_t* const mirrored = coder.outBuf + coder.ltpMemLength - length;
        ASSERT_EQ(std::vector<int16_t>(quantised, quantised + length), heard)
            << fs << " kHz, frame " << frame << ", " << bits << " bits";
        ASSERT_EQ(std::vector<int16_t>(mirrored, mirrored + length), heard);
        voiced += decoder.indices.signalType == silkVoiced;
      }
      EXPECT_GT(voiced, 50) << fs << " kHz, " << subframes << " subframes";
    }
  }
}

TEST(SilkEncoder, AnyProcessorMakesTheSamePulses) {
  if (!__builtin_cpu_supports("avx2")) GTEST_SKIP() << "this one has no wide registers";
  for (int fs : {12, 16}) {
    silkChanEnc enc(fs, 4);
    const size_t length = size_t(enc.frameLength);
    const Sound sound = voice(1);
    for (int frame = 0; frame < 50; frame++) {
      int16_t in[silkMaxFrame];
      for (int i = 0; i < int(length); i++)
        in[i] = int16_t(32767 * sound((frame * int(length) + i) * 48 / fs));
      enc.push({in, length}, enc.vad.run({in, length}, fs));
      enc.controlSNR(20000);
      const silkFrameCtl ctl = enc.analyse(silkUnvoiced, codeIndependently);
      enc.x16(in);

      silkNSQ plain = enc.nsq;
      std::vector<int8_t> want(length), got(length);
      const int seed = plain.delDec(enc.makeNsqControl(ctl), in, want.data(), false);
      EXPECT_EQ(enc.nsq.delDec(enc.makeNsqControl(ctl), in, got.data(), true), seed);
      ASSERT_EQ(got, want) << fs << " kHz, frame " << frame;

      silkControl past;  // of the next frame
      enc.decodeParameters(past, codeIndependently);
      enc.firstFrameAfterReset = false;
    }
  }
}

}  // namespace
}  // namespace zoruduzo::opus
