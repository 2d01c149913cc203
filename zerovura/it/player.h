// Plays the patterns of a module: tick by tick it changes the voices, which a mixer then
// makes sound of.
//
// The fields of channels and voices have the widths and flags that they have in Impulse
// Tracker, since songs rely on where they wrap. Notes count from 0, and 60 is C-5.
#pragma once

#include "zerovura/it/it.h"
#include "zerovura/it/tables.h"

namespace zerovura::it {

struct HostChn;

struct EnvState {
  int32_t value = 0;  // 65536 for 1
  int32_t delta = 0;  // a tick
  int16_t tick = 0, nextTick = 0;
  uint8_t curNode = 0;
};

// What the mixer keeps of a voice.
struct HqVoice {
  bool hasLooped = false;
  uint8_t cutoff = 0;  // of the filter, when the voice last belonged to a channel
  std::array<float, 2> curr{}, target{};      // the volumes, and where they glide to
  std::array<std::array<float, 2>, 2> old{};  // the last two values of each side's filter
  float fa = 1, fb = 0, fc = 0;               // its coefficients
  uint32_t frac = 0;                          // of the position
  int64_t step = 0;                           // of each frame: 2^32 for 1
};

// A voice. Free when On is clear, whatever else is set.
struct SlaveChn {
  enum : uint16_t {
    On = 0x0001,
    RecalcPan = 0x0002,
    NoteOff = 0x0004,
    Fading = 0x0008,
    RecalcVol = 0x0010,
    FreqChanged = 0x0020,
    RecalcFinalVol = 0x0040,
    NewNote = 0x0100,
    NoteStop = 0x0200,  // it ends with the next tick's sound
    LoopChanged = 0x0400,
    Muted = 0x0800,
    VolEnvOn = 0x1000,
    PanEnvOn = 0x2000,
    PitchEnvOn = 0x4000,
    PanChanged = 0x8000,
    Started = On | RecalcPan | RecalcVol | FreqChanged | NewNote,
  };
  enum : uint8_t { Background = 0x80 };  // in hostChnNum: the channel has gone on without it
  enum : uint8_t { NoLoop = 0, Forward = 8, PingPong = 24 };
  static constexpr uint8_t Surround = 100;  // a pan

  bool is(uint16_t flag) const { return flags & flag; }
  bool background() const { return hostChnNum & Background; }
  void setVol(uint8_t volume) {
    vol = volSet = volume;
    flags |= RecalcVol;
  }
  void setPan(uint8_t to) {
    pan = panSet = to;
    flags |= RecalcPan | RecalcFinalVol;
  }
  void restart() {
    samplingPosition = 0;
    loopDirection = false;
    hq.frac = 0;
    hq.hasLooped = false;
  }
  bool backward() const { return loopDirection && loopMode == PingPong; }

  uint16_t flags = NoteStop;
  uint8_t loopMode = NoLoop;
  bool loopDirection = false;               // backward, in a ping-pong loop
  int32_t frequency = 0, frequencySet = 0;  // Hz: of this tick, and what it comes back to
  uint8_t autoVibratoPos = 0;
  uint16_t autoVibratoDepth = 0;            // 256 for 1
  uint8_t vol = 0, volSet = 0;              // to 64
  uint8_t chnVol = 0, smpVol = 0;           // to 64, to 128
  uint8_t finalVol128 = 0, finalPan = 0;    // with everything that counts
  uint16_t finalVol32768 = 0, fadeOut = 0;  // fadeOut: from 1024 down
  uint8_t dct = 0, dca = 0, nna = 0;        // as in the instrument
  uint8_t pan = 0, panSet = 0;              // 0 left to 64 right, or Surround
  const Instrument* ins = nullptr;          // none in sample mode
  const Sample* smpPtr = nullptr;
  uint8_t note = 0, insNum = 0, smp = 0;  // smp counts from 0
  HostChn* host = nullptr;
  uint8_t hostChnNum = 0;
  uint8_t midiChn = 0, midiProg = 0;
  uint16_t midiBank = 0;               // resonance * 256 + what the envelope gives
  int32_t loopBegin = 0, loopEnd = 0;  // of the whole sample when there is no loop
  int32_t samplingPosition = 0;
  EnvState volEnv, panEnv, pitchEnv;
  HqVoice hq;
};

// A channel of the patterns.
struct HostChn {
  enum : uint16_t {
    TickEffectWhileOn = 0x0001,  // the command goes on in the row's later ticks
    TickEffectAlways = 0x0002,   // even without a voice
    ChanOn = 0x0004,             // it has a voice
    TonePortaOn = 0x0010,
    RowUpdated = 0x0040,
    ApplyRandom = 0x0080,
    VolEffectTicks = 0x0100,  // the volume column goes on as well
  };
  // What an entry has, in notePackMask: with the second bit of each as last time.
  enum : uint8_t { Note = 0x11, Ins = 0x22, Vol = 0x44, Cmd = 0x88 };
  static constexpr uint8_t MidiNote = 101;  // in smp

  bool is(uint16_t flag) const { return flags & flag; }
  bool has(int parts) const { return notePackMask & parts; }
  // The voice that it owns; none when that has ended.
  SlaveChn* voice() const { return flags & ChanOn ? slave : nullptr; }

  uint16_t flags = 0;
  uint8_t notePackMask = 0, rawNote = 0, ins = 0, rawVolColumn = 0;
  uint8_t cmd = 0, cmdVal = 0, oldCmd = 0, oldCmdVal = 0;
  uint8_t volCmd = 0, volCmdVal = 0;
  uint8_t midiChn = 0, midiProg = 0;
  uint8_t translatedNote = 0, smp = 0;  // what the instrument makes of the note; 0: no sample
  uint8_t efxDKL = 0, efxEFG = 0, efxO = 0, efxI = 0, efxJ = 0, efxN = 0, efxP = 0, efxQ = 0,
          efxT = 0, efxS = 0, efxW = 0, efxGCompat = 0, efxSFx = 0;
  uint8_t highSmpOffs = 0;
  uint8_t hostChnNum = 0;
  uint8_t volSet = 0;
  SlaveChn* slave = nullptr;  // the last voice, which may be another channel's by now; never none
  uint8_t pattLoopStartRow = 0, pattLoopCount = 0;
  uint8_t panbrelloWaveform = 0, panbrelloPos = 0, panbrelloDepth = 0, panbrelloSpeed = 0;
  int8_t lastPanbrelloData = 0, lastVibratoData = 0, lastTremoloData = 0;
  uint8_t chnPan = 0, chnVol = 0;
  int8_t volSlideDelta = 0;
  uint8_t tremorCount = 0, tremorOnOff = 0, retrigCount = 0;
  int32_t portaFreq = 0;
  uint8_t vibratoWaveform = 0, vibratoPos = 0, vibratoDepth = 0, vibratoSpeed = 0;
  uint8_t tremoloWaveform = 0, tremoloPos = 0, tremoloDepth = 0, tremoloSpeed = 0;

  // What the command of this row needs later on.
  uint16_t slideSpeed = 0;              // of E, F, G and L
  bool slideUp = false;                 // of G and L
  uint8_t tremorOn = 0, tremorOff = 0;  // ticks
  uint8_t arpeggioStep = 0;
  std::array<uint8_t, 2> arpeggio = {};   // notes of pitchTable
  int8_t slideDelta = 0;                  // of N, P and W
  uint8_t special = 0, specialCount = 0;  // of S
};

class Player {
 public:
  // A silent one only finds out how the song goes: it starts no voices. The module outlives
  // the player.
  Player(const Module& module, int64_t rate, bool silent = false);
  Player(const Player&) = delete;

  void update();         // the next tick
  int64_t tickFrames();  // how many frames it lasts; to be asked once a tick

  uint8_t random();

  const Module& m;
  const Header& h;
  std::array<HostChn, kChannels> hc;
  std::array<SlaveChn, 256> sc;
  std::array<uint8_t, 128> filterParameters = {};  // cutoff of each channel, then resonance

  uint16_t currentOrder = 0, currentPattern = 0, currentRow = 0;
  bool newRow = false;  // this tick has read it, and no pattern loop is running
  int64_t entries = 0;  // that were read so far

 private:
  bool mode(uint16_t flag) const { return h.flags & flag; }
  bool instrumentMode() const { return mode(Header::InstrumentMode); }

  // Sequence.
  void updateData();
  void nextOrder();
  void updateNoteData();
  void updateGOTONote();
  uint8_t nextByte() { return pattOff_ < pattData_.size() ? pattData_[pattOff_++] : 0; }
  HostChn* readEntry();
  void preInitCommand(HostChn& hc);
  void muteDisabled(HostChn& hc);

  // Voices.
  void updateInstrument(SlaveChn& sc);
  void updateSample(SlaveChn& sc);
  void updateEnvelopes(SlaveChn& sc, const Instrument& ins);
  void setFinalVol(SlaveChn& sc, uint32_t volume);
  void setFinalPan(SlaveChn& sc, int fromMiddle);
  void updateAutoVibrato(SlaveChn& sc);
  bool pitchSlideUp(HostChn& hc, SlaveChn& sc, int slide);
  void pitchSlideUpLinear(SlaveChn& sc, int slide);

  // Their allocation.
  SlaveChn* allocateChannel(HostChn& hc, uint8_t& hcFlags);
  SlaveChn* allocateChannelSample(HostChn& hc, uint8_t& hcFlags);
  SlaveChn* allocateChannelInstrument(HostChn& hc, SlaveChn& sc, const Instrument& ins,
                                      uint8_t& hcFlags);
  void newNoteAction(HostChn& hc, const Instrument& ins);
  SlaveChn* duplicateCheck(const HostChn& hc, const Instrument& ins);
  SlaveChn* freeVoice();
  SlaveChn* stealVoice(const HostChn& hc);
  void initPlayInstrument(HostChn& hc, SlaveChn& sc, const Instrument& ins);
  void applyRandomValues(HostChn& hc);
  void getLoopInformation(SlaveChn& sc);

  // Macros that control filters.
  void midiTranslate(HostChn* hc, SlaveChn* sc, size_t input);
  void midiSendFilter(HostChn* hc, SlaveChn* sc, uint8_t data);
  void setFilterCutoff(HostChn& hc, SlaveChn& sc, uint8_t v);
  void setFilterResonance(HostChn& hc, SlaveChn& sc, uint8_t v);

  // Commands.
  void initCommand(HostChn& hc);
  void command(HostChn& hc);
  void initNoCommand(HostChn& hc);
  void initNoCommand11(HostChn& hc, SlaveChn& sc, uint8_t hcFlags);  // the note has a voice
  void noOldEffect(HostChn& hc, uint8_t hcFlags);
  void initNoCommand3(HostChn& hc, uint8_t hcFlags);  // the last step of each note
  void initVolumeEffect(HostChn& hc);
  void volumeEffect(HostChn& hc);
  void setVol(HostChn& hc, int volume);
  void setPan(HostChn& hc, uint8_t pan);
  void setChnVol(HostChn& hc, uint8_t volume);
  void setGlobalVolume(int volume);
  void initD7(HostChn& hc);  // how D, K and L slide the volume
  void commandD(HostChn& hc, int change);
  void initEF(HostChn& hc, int way);
  void slide(HostChn& hc, SlaveChn& sc, int by);
  uint8_t& portaMemory(HostChn& hc);
  void initG11(HostChn& hc);  // where G and L slide the pitch, and how fast
  bool gxxChangeSample(HostChn& hc, SlaveChn& sc, uint8_t smp);
  bool portaTick(HostChn& hc, int speed, bool up);
  void commandG(HostChn& hc);
  void volumeCommandG(HostChn& hc);
  void initH(HostChn& hc, bool fine);
  void initVibrato(HostChn& hc);
  void commandH(HostChn& hc);
  void commandH5(HostChn& hc, int8_t v);  // bends the pitch by a value of the wave
  int8_t wave(uint8_t waveform, uint8_t pos);
  void commandI(HostChn& hc);
  void commandJ(HostChn& hc);
  int beginSlide(HostChn& hc, uint8_t param);
  void initN(HostChn& hc);
  void initO(HostChn& hc);
  void initP(HostChn& hc);
  void commandQ(HostChn& hc);
  void initR(HostChn& hc);
  void tremolo(HostChn& hc, uint16_t recalc);
  void commandR(HostChn& hc);
  void initS(HostChn& hc);
  void initPastNotes(HostChn& hc, uint8_t action);
  void patternLoop(HostChn& hc, uint8_t count);
  void commandS(HostChn& hc);
  void commandT(HostChn& hc);
  void initW(HostChn& hc);
  void commandY(HostChn& hc);

  const Tables& t_ = tables();
  const int64_t rate_;
  const bool silent_;

  std::span<const uint8_t> pattData_;
  size_t pattOff_ = 0;
  uint16_t decodeExpectedPattern_ = 0xFFFE, decodeExpectedRow_ = 0xFFFE;
  uint16_t numberOfRows_ = 0;
  uint16_t processOrder_ = 0xFFFF, processRow_ = 0xFFFE;  // what the next row follows
  uint16_t breakRow_ = 0;                                 // where the next pattern begins
  uint8_t rowDelay_ = 1;
  bool rowDelayOn_ = false, patternLooping_ = false;
  uint16_t currentTick_ = 1, currentSpeed_, tempo_;
  uint16_t globalVolume_;
  bool recalcAll_ = false;  // the global volume has changed
  uint32_t currFrac_ = 0;   // of a frame: 2^31 for 1

  uint8_t lastMIDIByte_ = 0, midiState_ = 0, midiType_ = 0;
  uint16_t randSeed1_ = 0x1234, randSeed2_ = 0x5678;
  SlaveChn* lastSlave_ = nullptr;  // whose envelopes a new note may carry on
};

}  // namespace zerovura::it
