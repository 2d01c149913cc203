// A program that has come to its end stays there: its halt is read again at each step, but
// the changes that it has set go on.

#include "zerovura/med/synth.h"

#include <algorithm>

#include "zerovura/internal/amiga/tables.h"

namespace zerovura::med {
namespace {

constexpr int kEnd = 0xFF, kListEnd = 0xFD;
constexpr size_t kEnvelope = 128;  // bytes of a waveform that can be one

int next(const std::vector<uint8_t>& program, size_t& at) {
  return at < program.size() ? program[at++] : kEnd;
}

}  // namespace

void Synth::reset(const Instrument& in) {
  *this = {};
  volume = 64;
  vs_ = int(in.VolSpeed);
}

bool Synth::tick(const Instrument& in) {
  if (in.VolTable.empty() || in.WaveTable.empty()) {
    volume = 64;
    return false;
  }
  if (vs_ <= 0) return false;
  if (vc_ > 0) {
    vc_--;
    return false;
  }
  const int before = wave;
  vc_ = vs_ - 1;
  int jumps[2] = {-1, -1};  // that each program orders for the other one
  stepVolume(in, jumps[1]);
  stepWave(in, jumps[0]);
  if (jumps[0] >= 0) vp_ = size_t(jumps[0]);
  if (jumps[1] >= 0) wp_ = size_t(jumps[1]);
  return wave != before;
}

void Synth::stepVolume(const Instrument& in, int& jump) {
  const auto& program = in.VolTable;
  if (vw_ > 0) {
    vw_--;
  } else {
    size_t at = vp_;
    int command = next(program, vp_);
    if (command == 0xFE) {
      vp_ = size_t(next(program, vp_));
      at = vp_;
      command = next(program, vp_);
    }
    switch (command) {
      case 0xF0:
        vs_ = next(program, vp_);
        break;
      case 0xF1:
        vw_ = next(program, vp_);
        break;
      case 0xF2:
        vv_ = -next(program, vp_);
        break;
      case 0xF3:
        vv_ = next(program, vp_);
        break;
      case 0xF4:
      case 0xF5:
        envWave_ = next(program, vp_);
        envLoop_ = command == 0xF5;
        break;
      case 0xFA:
        jump = next(program, vp_);
        break;
      case 0xFB:
      case 0xFF:
        vp_ = at;
        break;
      default:
        if (command <= 64) volume = command;
    }
  }
  if (envWave_ >= 0 && envWave_ < std::ssize(in.Waves) && in.Waves[envWave_]->size() == kEnvelope) {
    volume = ((*in.Waves[envWave_])[envIdx_++] + 128) >> 2;
    if (envIdx_ == kEnvelope) {
      envIdx_ = 0;
      if (!envLoop_) envWave_ = -1;
    }
  }
  volume = std::clamp(volume + vv_, 0, 64);
}

void Synth::stepWave(const Instrument& in, int& jump) {
  const auto& program = in.WaveTable;
  if (ww_ > 0) {
    ww_--;
  } else {
    size_t at = wp_;
    int command = next(program, wp_);
    if (command == 0xFE) {
      const int target = next(program, wp_);
      if (target == kEnd) {
        wp_ = at;  // nowhere: it stays
        command = kListEnd;
      } else {
        at = wp_ = size_t(target);
        command = next(program, wp_);
      }
    }
    switch (command) {
      case 0xF0:  // a speed that nothing follows
      case 0xF7:
        next(program, wp_);
        break;
      case 0xF1:
        ww_ = next(program, wp_);
        break;
      case 0xF2:
        wv_ = next(program, wp_);
        break;
      case 0xF3:
        wv_ = -next(program, wp_);
        break;
      case 0xF4:
        vibDepth_ = next(program, wp_);
        break;
      case 0xF5:
        vibSpeed_ = next(program, wp_);
        break;
      case 0xF6:
        periodChange_ = 0;
        break;
      case 0xFA:
        jump = next(program, wp_);
        break;
      case 0xFB:
      case 0xFF:
        wp_ = at;
        break;
      case 0xFC:
        arp_ = aidx_ = wp_;
        for (int c = 0; c != kListEnd && c != kEnd;) c = next(program, wp_);
        break;
      default:
        if (command < std::ssize(in.Waves)) wave = command;
    }
  }
  periodChange_ += wv_;
}

int Synth::arpeggio(const Instrument& in) {
  auto byte = [&](size_t at) { return at < in.WaveTable.size() ? in.WaveTable[at] : kListEnd; };
  if (!arp_ || byte(arp_) >= kListEnd) return 0;
  if (byte(aidx_) >= kListEnd) aidx_ = arp_;
  return byte(aidx_++);
}

int Synth::bend() {
  const int vibrato = amiga::Sine(2 * (vibIdx_ >> 5)) * vibDepth_ >> 10;
  vibIdx_ = (vibIdx_ + vibSpeed_) % 1024;
  return vibrato + periodChange_;
}

}  // namespace zerovura::med
