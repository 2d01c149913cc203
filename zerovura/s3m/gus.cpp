// A new note takes another voice, while the old one fades out. So notes begin and end without
// clicks, and voices can run out: then the one that has faded longest is taken, or any.

#include "zerovura/s3m/gus.h"

#include <algorithm>

namespace zerovura::s3m {
namespace {

// The chip's words for the volumes 0 to 64. The last one is nearly silence: notes fade to it.
constexpr uint16_t gusvoltable[65] = {
    4096,  36848, 40944, 43008, 45040, 46080, 47104, 48128, 49136, 49664, 50176, 50688, 51200,
    51712, 52224, 52736, 53232, 53504, 53760, 54016, 54272, 54528, 54784, 55040, 55296, 55552,
    55808, 56064, 56320, 56576, 56832, 57088, 57328, 57472, 57600, 57728, 57856, 57984, 58112,
    58240, 58368, 58496, 58624, 58752, 58880, 59008, 59136, 59264, 59392, 59520, 59648, 59776,
    59904, 60032, 60160, 60288, 60416, 60544, 60672, 60800, 60928, 61056, 61184, 61312, 256};
constexpr int kSilent = 64;

// How much softer a side is at each of 16 places.
constexpr uint16_t panOffs[16] = {0,   13,  26,  41,  57,  75,  94,  116,
                                  141, 169, 203, 244, 297, 372, 500, 4095};

int defaultPan(int channel, bool stereo) {
  if (channel >= 16) return 0;
  return !stereo ? 7 : channel < 8 ? 3 : 12;
}

}  // namespace

// ---- The chip ----

void GF1::Voice::setPan(int pan) {
  lOff = panOffs[pan];
  rOff = panOffs[15 - pan];
}

void GF1::samples(std::span<float> stereo) {
  for (auto& sums : sums_) sums.assign(stereo.size() / 2, 0);
  for (int i = 0; i < active; i++) voices[i].play(sums_[0], sums_[1]);
  for (size_t i = 0; i < stereo.size(); i++)
    stereo[i] = float(std::clamp(sums_[i % 2][i / 2], -32768, 32767)) / 32768;
}

// In runs up to where the voice has to turn. Its volume mostly stands still.
void GF1::Voice::play(std::span<int32_t> left, std::span<int32_t> right) {
  if (saci & kStop) saci |= kStopped;
  if (svci & kStop) svci |= kStopped;
  for (size_t i = 0; i < left.size();) {
    if (!(saci & kStopped) && smp) turn();
    if (saci & kStopped || !smp) {
      for (; i < left.size() && !(svci & kStopped); i++) ramp();
      return;
    }
    const std::vector<int8_t>& data = smp->data;
    int64_t place = sa << 9 | saFrac;
    const int64_t rest = std::ssize(left) - int64_t(i), way = (sae << 9) - place;
    const int64_t count = std::clamp<int64_t>(sfci ? (way + sfci - 1) / sfci : rest, 1, rest);
    if (((place + (count - 1) * sfci) >> 9) + 1 >= std::ssize(data)) {
      saci |= kStopped;  // there is nothing more to play
      continue;
    }
    auto run = [&](size_t end) {
      const int64_t l = loudness(lOff), r = loudness(rOff);
      for (; i < end; i++, place += sfci) {
        const int s0 = data[place >> 9], s1 = data[(place >> 9) + 1];
        const int w = s0 * 256 + ((s1 - s0) * int(place & 511) >> 1);
        left[i] += int32_t(w * l >> 24);
        right[i] += int32_t(w * r >> 24);
      }
    };
    const size_t end = i + count;
    for (; i < end && !(svci & kStopped); ramp()) run(i + 1);
    run(end);
    sa = place >> 9;
    saFrac = place & 511;
  }
}

// 2^24 for 1.
int64_t GF1::Voice::loudness(int softer) const {
  const int volume = std::max((svli >> 3) - softer, 0);
  return int64_t(256 + (volume & 255)) << (volume >> 8);
}

// At its end a voice goes back, or stops.
void GF1::Voice::turn() {
  if (sa < sae) return;
  if (!(saci & kLoop)) {
    saci |= kStopped;
  } else {
    const int64_t length = sae - sas;
    sa = sas + (length > 0 ? (sa - sae) % length : 0);
  }
}

void GF1::Voice::ramp() {
  const bool down = svci & kDown;
  const int next = down ? svli - svri : svli + svri, end = down ? svsi : svei;
  const bool there = down ? next <= end : next >= end;
  svli = uint16_t(there ? end : next);
  if (there) svci |= kStopped;
}

// ---- The driver ----

GusDriver::GusDriver(int voices, bool stereo, double rate)
    : stereo_(stereo), chip_(voices), resampler_(chip_.rate(), rate) {
  channeltrig_.fill(-1);
  for (int i = 0; i < 16; i++) chip_.voices[i].setPan(defaultPan(i, stereo));
}

void GusDriver::update(Channel& c) {
  if (c.aguschannel >= 0) {
    GF1::Voice& v = chip_.voices[c.aguschannel];
    if (c.mPos == c.mOldpos) return follow(c, v);
    setvolslide(c, v, c.mOldvol, kSilent);
    voiceused_[c.aguschannel] = -4;
    owners_[c.aguschannel] = nullptr;
  }

  // Channels that don't play look for a voice too, and so move the place where others find one.
  c.mOldpos = c.mPos;
  for (bool found = false; !found;) {
    for (int tries = 0; tries < chip_.active && !found; tries++) {
      voicetry_ = (voicetry_ + 1) % chip_.active;
      found = !voiceused_[voicetry_];
    }
    if (!found) freevoices();
  }
  if (!uint16_t(c.mEnd)) {
    c.aguschannel = -1;
    return;
  }
  voiceused_[voicetry_] = 1;
  owners_[voicetry_] = &c;
  c.aguschannel = int8_t(voicetry_);
  begin(c, chip_.voices[voicetry_]);
}

// The voice plays on, with the channel's pitch and volume.
void GusDriver::follow(Channel& c, GF1::Voice& v) {
  if (c.mSpeed) {
    const bool its = v.smp && v.smp == c.base && v.sa < 65536;
    c.mPos = c.mOldpos = its ? uint32_t(v.sa) : 0;
  }
  v.sfci = chip_.active == 16   ? c.mSpeed >> 7 & 0x7FFF
           : chip_.active == 24 ? uint16_t(2 * c.mSpeed / 85) / 2
                                : c.mSpeed >> 6 & 0x7FFF;
  setvolslide(c, v, c.mOldvol, c.mVol);
}

void GusDriver::begin(Channel& c, GF1::Voice& v) {
  const bool loops = uint16_t(c.mLoop) != kNoLoop;
  v.saci = GF1::kStop;
  v.svli = 0;
  v.setPan(stereo_ && c.apanpos >= 0xF0 ? c.apanpos & 15 : defaultPan(c.channelnum, stereo_));
  v.smp = c.base;
  v.sae = c.mEnd;
  v.sas = loops ? c.mLoop : 0;
  v.sa = c.mPos;
  v.saFrac = 0;
  v.sfci = c.mSpeed >> 7 & 0x7FFF;  // right for 16 voices; the next tick corrects it
  channeltrig_[c.aguschannel] = loops ? GF1::kLoop : 0;
  setvolslide(c, v, c.mVol == 1 ? 2 : 1, c.mVol);
}

void GusDriver::setvolslide(Channel& c, GF1::Voice& v, int from, int to) {
  if (from == to) return;
  c.mOldvol = uint8_t(to);
  const int a = gusvoltable[std::min(from, 64)], b = gusvoltable[std::min(to, 64)];
  v.svri = 120;
  v.svli = uint16_t(a >> 1);
  v.svsi = uint16_t(std::min(a, b) >> 8 << 7);
  v.svei = uint16_t(std::max(a, b) >> 8 << 7);
  v.svci = b > a ? 0 : GF1::kDown;
}

void GusDriver::freevoices() {
  bool any = false;
  for (int i = 0; i < chip_.active; i++) {
    if (voiceused_[i] > 0 || !(chip_.voices[i].saci & GF1::kStopped)) continue;
    voiceused_[i] = 0;
    any = true;
  }
  if (any) return;
  int longest = -1;
  for (int i = 0; i < chip_.active; i++)
    if (voiceused_[i] < 0 && (longest < 0 || voiceused_[i] >= voiceused_[longest])) longest = i;
  if (longest < 0) {
    longest = somevoice_ = (somevoice_ + 1) % chip_.active;
    if (Channel* owner = std::exchange(owners_[longest], nullptr)) owner->aguschannel = -1;
  }
  voiceused_[longest] = 0;
}

void GusDriver::endTick() {
  for (int i = 0; i < 32; i++) {
    if (voiceused_[i] < 0) voiceused_[i]++;
    if (channeltrig_[i] >= 0) chip_.voices[i].saci = uint8_t(std::exchange(channeltrig_[i], -1));
  }
}

}  // namespace zerovura::s3m
