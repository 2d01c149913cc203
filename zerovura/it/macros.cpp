// Filters are controlled as if they were MIDI devices: a macro is a text in hexadecimal
// digits, with letters for values of the note, that makes up the bytes of a message. Only
// messages to the player itself do anything here: F0 F0 00 is a channel's cutoff, F0 F0 01
// its resonance, and what resets or starts a device resets all filters.

#include <algorithm>

#include "zerovura/it/player.h"

namespace zerovura::it {

// Sends the text at `input`, which runs on into the next one if it has no end.
void Player::midiTranslate(HostChn* c, SlaveChn* v, size_t input) {
  uint8_t pending = 0;
  int digits = 0;
  auto digit = [&](int value) {
    pending = uint8_t(pending * 16 + value);
    if (++digits < 2) return;
    midiSendFilter(c, v, pending);
    pending = 0;
    digits = 0;
  };
  // What the letters of a voice stand for.
  auto loudness = [&](int volume) { return uint8_t(volume < 1 ? 1 : volume - (volume > 127)); };
  auto value = [&](char letter) -> int {
    const bool muted = v->is(SlaveChn::Muted);
    switch (letter) {
      case 'a':
        return v->midiBank >> 8;
      case 'b':
        return v->midiBank & 0xFF;
      case 'h':
        return v->hostChnNum & 0x7F;
      case 'm':
        return v->loopDirection;
      case 'n':
        return v->note;
      case 'p':
        return v->midiProg;
      case 'u':
        return muted ? 0 : loudness(v->finalVol128);
      case 'v': {
        const auto volume = uint16_t(globalVolume_ * uint32_t(v->volSet) * v->chnVol / 16);
        return muted ? 0 : loudness(uint8_t(v->smpVol * uint32_t(volume) / 32768));
      }
      case 'x': {
        const uint8_t pan = 2 * v->pan;
        return pan < 128 ? pan : pan == 128 ? 127 : 64;
      }
    }
    return -1;
  };

  for (; input < m.midiData.size(); input++) {
    const char byte = char(m.midiData[input]);
    if (byte == 0 || byte == ' ') {
      if (digits) midiSendFilter(c, v, pending);  // after a space it can still get a digit
      if (byte == 0) return;
    } else if (byte >= '0' && byte <= '9') {
      digit(byte - '0');
    } else if (byte >= 'A' && byte <= 'F') {
      digit(byte - 'A' + 10);
    } else if (byte == 'c') {
      if (v) digit(v->midiChn - 1);
    } else if (byte >= 'a' && byte <= 'z') {
      if (digits) midiSendFilter(c, v, pending);
      pending = 0;
      digits = 0;
      int data = -1;
      if (byte == 'z' || byte == 'o') {
        if (c) data = byte == 'z' ? c->cmdVal : c->efxO;
      } else if (v) {
        data = value(byte);
      }
      if (data >= 0) midiSendFilter(c, v, uint8_t(data));
    }
  }
}

void Player::midiSendFilter(HostChn* c, SlaveChn* v, uint8_t data) {
  if (data >= 0x80 && data < 0xF0) {
    if (data == lastMIDIByte_) return;
    lastMIDIByte_ = data;
  }
  const uint8_t state = midiState_;
  midiState_ = 0;
  if (state < 2) {
    if (data == 0xF0) midiState_ = state + 1;
    if (data == 0xFA || data == 0xFC || data == 0xFF) {
      std::fill_n(filterParameters.begin(), kChannels, 127);
      std::fill_n(filterParameters.begin() + kChannels, kChannels, 0);
    }
  } else if (state == 2) {
    midiType_ = data;
    if (data < 2) midiState_ = 3;
  } else if (data < 128 && c) {
    filterParameters[c->hostChnNum + (midiType_ ? kChannels : 0)] = data;
    if (v) v->flags |= SlaveChn::RecalcFinalVol;
  }
}

void Player::setFilterCutoff(HostChn& c, SlaveChn& v, uint8_t value) {
  for (uint8_t byte : {uint8_t(0xF0), uint8_t(0xF0), uint8_t(0), value})
    midiSendFilter(&c, &v, byte);
}

void Player::setFilterResonance(HostChn& c, SlaveChn& v, uint8_t value) {
  for (uint8_t byte : {uint8_t(0xF0), uint8_t(0xF0), uint8_t(1), value})
    midiSendFilter(&c, &v, byte);
}

}  // namespace zerovura::it
