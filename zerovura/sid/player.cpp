// A tune has a routine that starts a song, and mostly one that plays the next bit of it. They
// are called as on the real machine: with a return address at which the processor then waits.
// Some tunes bring interrupt handlers instead, and are left alone.
//
// The chips give a value in each cycle. A low-pass filter makes them fit for frames, each of
// which is the mean of its cycles.

#include "zerovura/sid/player.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zerovura::sid {
namespace {

constexpr uint16_t kReturn = 0xFFF0;          // nothing is read there
constexpr int64_t kLongestInit = 10'000'000;  // cycles
constexpr double kScale = 2.5531045751633985e-8;
constexpr double kSettling = 0.25;               // seconds until filters forget where they began
constexpr double kMostDue = 2000;                // cycles
constexpr int kStallBegin = 15, kStallEnd = 55;  // of a line in which the processor waits

// The memory that a routine sees.
uint8_t bankOf(uint16_t routine) {
  return routine < 0xA000 ? 0x37 : routine < 0xD000 ? 0x36 : routine < 0xE000 ? 0x34 : 0x35;
}

}  // namespace

Player::Lowpass Player::lowpass(double cutoff, double q, double rate) {
  const double w = 2 * std::numbers::pi * cutoff / rate;
  const double alpha = std::sin(w) / (2 * q), a0 = 1 + alpha;
  return {(1 - std::cos(w)) / a0 / 2, -2 * std::cos(w) / a0, (1 - alpha) / a0};
}

void Player::reset() {
  output_ = {.accN = output_.accN};
  output_.aa[0] = lowpass(19000, 0.5412, m_.clockRate);
  output_.aa[1] = lowpass(19000, 1.3066, m_.clockRate);
}

Player::Player(const Tune& tune, int64_t song, int64_t rate)
    : t_(tune),
      m_(t_.PAL),
      perOut_(m_.clockRate / double(rate)),
      lpA_(1 - std::exp(-2 * std::numbers::pi * 16000 / m_.clockRate)),
      dcR_(std::exp(-2 * std::numbers::pi * 16 / double(rate))) {
  for (uint16_t base : t_.SIDs) m_.sids.push_back({base, Chip(t_.Model, m_.clockRate)});
  for (Pan pan : t_.Pans)
    pans_.push_back(pan == Pan::left    ? Sides{1, 0}
                    : pan == Pan::right ? Sides{0, 1}
                                        : Sides{std::sqrt(0.5), std::sqrt(0.5)});
  reset();
  std::ranges::copy(t_.Data, m_.ram.begin() + t_.Load);

  const bool timed = t_.timed(song);
  if (t_.RSID) {
    m_.vic.compare = 311;
    m_.cia1.mask = 1;
  } else {
    (timed ? m_.cia1.mask : m_.vic.irqMask) = 1;
    callPlay_ = m_.irqOff = t_.Play != 0;
    viaCIA_ = timed;
  }

  CPU<C64>& cpu = m_.cpu;
  cpu.idle = kReturn;
  cpu.S = 0xFF;
  cpu.A = uint8_t(song);
  cpu.P = cpu::One;
  if (t_.RSID) {
    cpu.pushReturn(kReturn);
    cpu.PC = t_.Init;
  } else {
    cpu.P |= cpu::I;
    call(t_.Init);
  }
  for (int64_t cycles = 0; cpu.PC != kReturn && !cpu.Jammed && cycles < kLongestInit;) {
    cycles += run();
    if (due_ >= kMostDue) makeFrames();
  }
  makeFrames();
  callPlay_ &= cpu.PC == kReturn;
  if (!callPlay_) m_.irqOff = false;  // it goes on by itself
  if (!t_.RSID && !callPlay_) cpu.P &= ~cpu::I;
  pending_.clear();
}

void Player::call(uint16_t routine) {
  m_.cpu.pushReturn(kReturn);
  m_.Write(1, bankOf(routine));
  m_.cpu.PC = routine;
}

// Goes on by a step, whose sound is due.
int64_t Player::run() {
  const int64_t cycles = step();
  for (C64::SID& sid : m_.sids) sid.chip.owe(cycles);
  due_ += cycles;
  clockMachine(cycles);
  return cycles;
}

// An instruction, or a wait. Gives the cycles that it takes.
int64_t Player::step() {
  const VIC& vic = m_.vic;
  if (vic.badLine() && vic.cycle >= kStallBegin && vic.cycle < kStallEnd)
    return kStallEnd - vic.cycle;
  const int64_t idle = idleCycles();
  return idle ? idle : m_.cpu.Step();
}

// How long the processor has nothing to do: up to the next cycle in which something may happen.
int64_t Player::idleCycles() const {
  const CPU<C64>& cpu = m_.cpu;
  if (!cpu.Jammed && (cpu.PC != cpu.idle || cpu.nmi || (!(cpu.P & cpu::I) && m_.irq()))) return 0;
  const VIC& vic = m_.vic;
  int64_t cycles = (vic.badLine() && vic.cycle < kStallBegin ? kStallBegin : vic.lineCycles) -
                   int64_t(vic.cycle);
  for (const CIA* cia : {&m_.cia1, &m_.cia2})
    for (const Timer* timer : {&cia->ta, &cia->tb})
      if (timer->started()) cycles = std::min<int64_t>(cycles, std::max<int>(timer->counter, 1));
  return cycles;
}

void Player::clockMachine(int64_t cycles) {
  const bool raster = m_.vic.irqFlags & 1;
  const bool timer = m_.clock(cycles);
  if (!callPlay_) return;
  bool due;
  if (viaCIA_) {
    due = timer;
    if (due) m_.cia1.icr &= ~1;
  } else {
    due = !raster && m_.vic.irqFlags & 1;
    if (due) m_.vic.irqFlags &= ~1;
  }
  if (due && m_.cpu.PC == kReturn) call(t_.Play);
}

// Makes frames of the cycles that are due. Each filter waits for what it gave before, so those
// here and the last chip's take turns in one loop.
void Player::makeFrames() {
  mixed_.assign(due_, Sides{});
  const size_t last = pans_.size() - 1;
  for (size_t i = 0; i < last; i++)
    m_.sids[i].chip.play([&](size_t c, double x) { mixed_[c] += pans_[i] * x; });

  Output o = output_;
  const Sides pan = pans_[last];
  const double lpA = lpA_, perOut = perOut_;
  m_.sids[last].chip.play([&, mixed = mixed_.data()](size_t c, double x) {
    o.lp += (mixed[c] + pan * x - o.lp) * lpA;
    o.sum += o.aa[1].step(o.aa[0].step(o.lp));
    o.summed++;
    if (++o.accN < perOut) return;
    const Sides mean = o.sum / double(o.summed) * kScale;
    o.dc = dcR_ * o.dc + mean - o.in;
    o.in = mean;
    pending_.push_back(float(o.dc[0]));
    pending_.push_back(float(o.dc[1]));
    o.sum = Sides{};
    o.summed = 0;
    o.accN = std::max(o.accN - perOut, 0.);
  });
  output_ = o;
  due_ = 0;
}

int64_t Player::Render(std::span<float> samples) {
  size_t done = 0;
  while (done < samples.size()) {
    if (taken_ == pending_.size()) {
      pending_.clear();
      taken_ = 0;
      // No step more than the frames that are wanted need.
      const double needed = double(samples.size() - done) / 2 * perOut_ - output_.accN;
      do run();
      while (due_ < std::min(needed - 1, kMostDue));
      makeFrames();
    }
    const size_t n = std::min(samples.size() - done, pending_.size() - taken_);
    std::copy_n(pending_.begin() + taken_, n, samples.begin() + done);
    taken_ += n;
    done += n;
  }
  return std::ssize(samples) / 2;
}

int64_t Player::Skip(int64_t frames) {
  const int64_t there = std::min<int64_t>(frames, (pending_.size() - taken_) / 2);
  taken_ += 2 * there;
  int64_t left = frames - there;

  // The last frames are made and dropped: filters at rest would begin with a loud click.
  const auto most = int64_t(kSettling * m_.clockRate / perOut_);
  if (left > most) {
    for (C64::SID& sid : m_.sids) sid.chip.beginSkip();
    while (left > most) {
      const int64_t cycles = run();
      for (int64_t i = 0; i < cycles; i++) {
        if (++output_.accN < perOut_) continue;
        output_.accN -= perOut_;
        left--;
      }
    }
    for (C64::SID& sid : m_.sids) sid.chip.endSkip();
    due_ = 0;
    reset();
  }
  std::vector<float> rest(2 * left);
  Render(rest);
  return frames;
}

}  // namespace zerovura::sid
