// The chip multiplies by adding logarithms: waveforms and envelopes are attenuations, in
// steps of 1/256 and 1/64 octave, and one table turns their sum into a sample.
//
// An operator's pitch and level seldom change, so they are worked out when they do: after a
// register was written, when tremolo and vibrato go on, and where the envelope takes a step.

#include "zerovura/opl/chip.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace zerovura::opl {
namespace {

constexpr int kQuiet = 896;   // from here on, nothing is heard
constexpr int kMinus = 8192;  // in a waveform; more than any attenuation

struct Tables {
  uint16_t waveforms[4][1024] = {};
  int16_t samples[2 * kMinus] = {};  // by their attenuation

  constexpr Tables() {
    uint16_t sine[256] = {};
    for (int i = 0; i < 256; i++) {
      const double angle = (i + 0.5) * std::numbers::pi / 512;
      sine[i] = uint16_t(std::lround(-std::log2(std::sin(angle)) * 256));
      const auto power = int16_t(4 * std::lround(1024 * std::exp2((255 - i) / 256.)));
      for (int octave = 0; octave < kMinus / 256; octave++) {
        samples[256 * octave + i] = int16_t(power >> octave);
        samples[256 * octave + i + kMinus] = int16_t(-(power >> octave));
      }
    }
    for (int i = 0; i < 1024; i++) {
      const bool falling = i & 256, minus = i & 512;
      const uint16_t level = sine[falling ? 255 - (i & 255) : i & 255];
      waveforms[0][i] = uint16_t(minus ? level | kMinus : level);
      waveforms[1][i] = minus ? sine[0] : level;
      waveforms[2][i] = level;
      waveforms[3][i] = falling ? sine[0] : level;
    }
  }
};
constexpr Tables tables;

// How much an envelope moves, by its rate: a digit for each of eight steps in turn.
constexpr auto increments = [] {
  constexpr uint32_t slow[4] = {0x10101010, 0x10111010, 0x11101110, 0x11111110};
  constexpr uint32_t fast[12] = {0x11111111, 0x21112111, 0x21212121, 0x22212221,
                                 0x22222222, 0x42224222, 0x42424242, 0x44424442,
                                 0x44444444, 0x84448444, 0x84848484, 0x88848884};
  std::array<uint32_t, 64> table{};
  for (int rate = 2; rate < 64; rate++)
    table[rate] = rate < 6    ? slow[0]
                  : rate < 8  ? slow[2]
                  : rate < 48 ? slow[rate % 4]
                  : rate < 60 ? fast[rate - 48]
                              : 0x88888888;
  return table;
}();

constexpr uint8_t keyLevels[16] = {0, 24, 32, 37, 40, 43, 45, 47, 48, 50, 51, 52, 53, 54, 55, 56};
constexpr int8_t vibratos[8] = {8, 4, 0, -4, -8, -4, 0, 4};
constexpr uint8_t multiples[16] = {1, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 20, 24, 24, 30, 30};

int limit(int sample) { return std::clamp(sample, -32768, 32767); }

// The converter behind the chip keeps nine bits of each sample.
int16_t truncate(int sample) {
  const auto size = uint32_t(sample < 0 ? -sample - 1 : sample);
  const int spare = std::bit_width(size) - 9;
  return int16_t(spare > 0 ? sample & -(1 << spare) : sample);
}

}  // namespace

// ---- Operators ----

uint32_t Chip::Operator::step(int pm) const {
  const uint32_t number = blockFreq & 0x3FF, block = blockFreq >> 10;
  const int bend = vibrato ? (pm * int(number >> 7)) >> 1 : 0;
  return ((((4 * number + uint32_t(bend)) & 0xFFF) << block >> 2) * multiple) >> 1;
}

// After each step it looks again, for what comes next.
void Chip::Operator::clockEnvelope(uint32_t counter) {
  if (envState == kAttack && envAtt == 0) envState = kDecay;
  if (envState == kDecay && envAtt >= egSustain) envState = kSustain;
  const int rate = egRate[envState], shift = rate >> 2;
  const uint32_t x = counter << shift;
  if (x & 0x7FF) {
    envMask = 0x7FF >> shift;
    return;
  }
  envMask = 0;
  const int increment = increments[rate] >> (4 * ((x >> std::max(shift, 11)) & 7)) & 15;
  if (envState != kAttack)
    envAtt = uint16_t(std::min(envAtt + increment, kSilent));
  else if (rate < 62)
    envAtt = uint16_t(envAtt + ((-(envAtt + 1) * increment) >> 4));
  setLevel();
}

// Its sample at a place of the waveform.
inline int Chip::Operator::volume(uint32_t index) const {
  return tables.samples[level + waveform[index & 1023]];
}

// Works out what follows from the registers.
void Chip::refresh(Operator& op) {
  const int mode = regs_[0x20 + op.opoffs], levels = regs_[0x40 + op.opoffs];
  const int start = regs_[0x60 + op.opoffs], end = regs_[0x80 + op.opoffs];
  op.waveform = tables.waveforms[regs_[1] & 0x20 ? regs_[0xE0 + op.opoffs] & 3 : 0];
  op.blockFreq = (regs_[0xB0 + op.choffs] & 0x1F) << 8 | regs_[0xA0 + op.choffs];
  op.multiple = multiples[mode & 15];
  op.tremolo = mode & 0x80;
  op.vibrato = mode & 0x40;

  const int number = int(op.blockFreq & 0x3FF), block = int(op.blockFreq >> 10);
  op.totalLevel = (levels & 63) * 8;
  if (levels >> 6) {  // high notes are quieter
    constexpr int shifts[4] = {0, 2, 1, 3};
    const int amount = keyLevels[number >> 6] - 8 * (7 - block);
    op.totalLevel += std::max(amount, 0) << shifts[levels >> 6];
  }
  op.egSustain = end >> 4 == 15 ? 992 : (end >> 4) * 32;

  int scale = block * 2 + (number >> (regs_[8] & 0x40 ? 8 : 9) & 1);  // and shorter
  if (!(mode & 0x10)) scale /= 4;
  auto rate = [&](int r) { return uint8_t(r ? std::min(scale + 4 * r, 63) : 0); };
  const uint8_t release = rate(end & 15);
  op.egRate = {rate(start >> 4), rate(start & 15), mode & 0x20 ? uint8_t(0) : release, release};
}

// Applies the registers and the key. True: it can be heard.
bool Chip::prepare(Operator& op) {
  refresh(op);
  const bool key = op.keyLive;
  if (key && !op.keyState && op.envState != kAttack) {
    op.envState = kAttack;
    op.phase = 0;
    if (op.egRate[kAttack] >= 62) op.envAtt = 0;
  } else if (!key && op.keyState) {
    op.envState = kRelease;
  }
  op.keyState = key;
  op.envMask = 0;
  return op.envState != kRelease || op.envAtt < kQuiet;
}

// ---- The chip ----

Chip::Chip() {
  for (uint8_t i = 0; i < 18; i++) ops_[i].opoffs = uint8_t(i + i / 6 * 2);
  for (uint8_t i = 0; i < 9; i++) {
    const int first = i / 3 * 6 + i % 3;
    channels_[i].op[0] = &ops_[first];
    channels_[i].op[1] = &ops_[first + 3];
    for (Operator* op : channels_[i].op) op->choffs = i;
  }
  Reset();
}

void Chip::Reset() {
  regs_.fill(0);
  for (Channel& channel : channels_) {
    channel.feedback[0] = channel.feedback[1] = channel.feedbackIn = 0;
    for (Operator* op : channel.op) {
      op->phase = 0;
      op->envAtt = kSilent;
      op->envState = kRelease;
      op->keyState = false;
      op->keyLive = 0;
    }
  }
  modified_ = true;
}

void Chip::Write(uint8_t reg, uint8_t data) {
  modified_ = true;
  if (reg == 4 && data & 0x80) {
    regs_[4] |= 0x80;
    return;
  }
  regs_[reg] = data;
  if (reg == 0xBD) {
    auto key = [&](int op, int bit) {
      const bool on = data & 0x20 && data >> bit & 1;
      ops_[op].keyLive = uint8_t((ops_[op].keyLive & 1) | on << 1);
    };
    key(12, 4);  // bass drum
    key(15, 4);
    key(13, 0);  // hi-hat
    key(16, 3);  // snare
    key(14, 2);  // tom
    key(17, 1);  // cymbal
  } else if (reg >= 0xB0 && reg <= 0xB8) {
    for (Operator* op : channels_[reg - 0xB0].op)
      op->keyLive = uint8_t((op->keyLive & 2) | (data >> 5 & 1));
  }
}

void Chip::clockNoise() {
  noise_ = noise_ << 1 | ((noise_ >> 22 ^ noise_ >> 8 ^ noise_ >> 7 ^ noise_) & 1);
}

// Tremolo and vibrato stay as they are for 64 samples, or longer.
void Chip::bend() {
  const int am = int(samples_ % 13440), depth = regs_[0xBD];
  const int tremolo = (am < 6720 ? am : 13503 - am) >> (depth & 0x80 ? 7 : 9);
  const int pm = vibratos[samples_ >> 10 & 7];
  for (Operator& op : ops_) {
    op.phaseStep = op.step(depth & 0x40 ? pm : pm >> 1);
    op.am = op.tremolo ? tremolo : 0;
    op.setLevel();
  }
}

// The sample of a channel's first operator, which also hears itself.
inline int Chip::modulator(Channel& channel, int number) {
  const int amount = regs_[0xC0 + number] >> 1 & 7;
  const int bend = amount ? (channel.feedback[0] + channel.feedback[1]) >> (10 - amount) : 0;
  return channel.feedbackIn = channel.op[0]->volume(channel.op[0]->index() + bend);
}

// The second operator hears the first one's sample before this.
inline int Chip::melody(int number) {
  Channel& channel = channels_[number];
  modulator(channel, number);
  const Operator& carrier = *channel.op[1];
  const int first = channel.feedback[1] >> 1;
  if (additive(number)) return first + (carrier.volume(carrier.index()) >> 1);
  return carrier.volume(carrier.index() + first) >> 1;
}

// The last three channels as five drums: four of them share phases and the noise.
int Chip::rhythm() {
  const uint32_t hat = ops_[13].index(), top = ops_[17].index();
  const uint32_t select = ((hat >> 2 ^ hat >> 7) | hat >> 3 | (top >> 5 ^ top >> 3)) & 1;
  const uint32_t noise = noise_ >> 23 & 1;
  auto pair = [&](int first, uint32_t at, int second, uint32_t then) {
    return 2 * ((ops_[first].volume(at) >> 1) + (ops_[second].volume(then) >> 1));
  };
  int sum = 0;
  if (active_ & 1 << 6) {
    const int bend = modulator(channels_[6], 6) >> 1;
    const Operator& drum = ops_[15];
    sum += 2 * (drum.volume(drum.index() + (additive(6) ? 0 : bend)) >> 1);
  }
  if (active_ & 1 << 7)
    sum += pair(13, select << 9 | 0xD0 >> (2 * (noise ^ select)),  //
                16, 0x100 << (hat >> 8 & 1) ^ noise << 8);
  if (active_ & 1 << 8) sum += pair(14, ops_[14].index(), 17, select << 9 | 0x100);
  return sum;
}

int16_t Chip::Sample() {
  const bool due = modified_ || prepareCount_++ >= 4096;
  if (due) {
    active_ = 0;
    for (int i = 0; i < 9; i++)
      for (Operator* op : channels_[i].op) active_ |= uint32_t(prepare(*op)) << i;
    modified_ = false;
    prepareCount_ = 0;
  }
  if (due || samples_ % 64 == 0) bend();
  samples_++;
  clockNoise();
  for (Channel& channel : channels_) {
    channel.feedback[0] = channel.feedback[1];
    channel.feedback[1] = channel.feedbackIn;
  }
  for (Operator& op : ops_) op.clock(uint32_t(samples_));

  const bool drums = regs_[0xBD] & 0x20;
  int sum = drums ? rhythm() : 0;
  for (int i = 0; i < (drums ? 6 : 9); i++)
    if (active_ >> i & 1) sum += melody(i);
  return truncate(limit(sum));
}

}  // namespace zerovura::opl
