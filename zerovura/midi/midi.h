// MIDI files as music: what they tell about themselves, and their songs on a synthesizer.
#pragma once

#include "zerovura/midi/smf.h"

namespace zerovura::midi {

extern const char* const GMProgramNames[128];  // General MIDI's

class Music : public music::Music {
 public:
  // `format` is the name of the file's format.
  Music(File file, std::string format);

  music::Info info() const override { return description; }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  // Whoever opens the file may change these.
  music::Info description;
  music::SynthFactory Near;                 // plays it, unless the caller has a synthesizer
  std::vector<std::vector<uint8_t>> Setup;  // messages before the first one

 private:
  void describe();

  const File file_;
  std::vector<Sequence> seqs_;  // for each song
};

// A file in a RIFF container, with texts and perhaps with sounds.
struct RMI {
  std::shared_ptr<Music> music;
  std::vector<uint8_t> DLS;  // a bank of sounds, as a file of its own; or none
};
music::Result<RMI> ParseRMI(const music::Data& data);
music::Format RMIFormat();  // plays it without its sounds

void init();  // registers Standard MIDI Files and RIFF MIDI files

}  // namespace zerovura::midi
