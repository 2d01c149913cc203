// A player sends each event to the synthesizer at its very frame, and lets it fill the frames
// in between. A seek sends what changes the sound and holds back the notes; those that sound
// at its target are struck there.

#include "zerovura/midi/midi.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "base/numbers.h"
#include "zerovura/internal/tonesynth/tonesynth.h"
#include "zerovura/music/song.h"
#include "zerovura/music/text.h"

namespace zerovura::midi {

// clang-format off
const char* const GMProgramNames[128] = {
    "Acoustic Grand Piano", "Bright Acoustic Piano", "Electric Grand Piano", "Honky-tonk Piano",
    "Electric Piano 1", "Electric Piano 2", "Harpsichord", "Clavi", "Celesta", "Glockenspiel",
    "Music Box", "Vibraphone", "Marimba", "Xylophone", "Tubular Bells", "Dulcimer",
    "Drawbar Organ", "Percussive Organ", "Rock Organ", "Church Organ", "Reed Organ", "Accordion",
    "Harmonica", "Tango Accordion", "Acoustic Guitar (nylon)", "Acoustic Guitar (steel)",
    "Electric Guitar (jazz)", "Electric Guitar (clean)", "Electric Guitar (muted)",
    "Overdriven Guitar", "Distortion Guitar", "Guitar Harmonics", "Acoustic Bass",
    "Electric Bass (finger)", "Electric Bass (pick)", "Fretless Bass", "Slap Bass 1",
    "Slap Bass 2", "Synth Bass 1", "Synth Bass 2", "Violin", "Viola", "Cello", "Contrabass",
    "Tremolo Strings", "Pizzicato Strings", "Orchestral Harp", "Timpani", "String Ensemble 1",
    "String Ensemble 2", "SynthStrings 1", "SynthStrings 2", "Choir Aahs", "Voice Oohs",
    "Synth Voice", "Orchestra Hit", "Trumpet", "Trombone", "Tuba", "Muted Trumpet", "French Horn",
    "Brass Section", "SynthBrass 1", "SynthBrass 2", "Soprano Sax", "Alto Sax", "Tenor Sax",
    "Baritone Sax", "Oboe", "English Horn", "Bassoon", "Clarinet", "Piccolo", "Flute", "Recorder",
    "Pan Flute", "Blown Bottle", "Shakuhachi", "Whistle", "Ocarina", "Lead 1 (square)",
    "Lead 2 (sawtooth)", "Lead 3 (calliope)", "Lead 4 (chiff)", "Lead 5 (charang)",
    "Lead 6 (voice)", "Lead 7 (fifths)", "Lead 8 (bass + lead)", "Pad 1 (new age)",
    "Pad 2 (warm)", "Pad 3 (polysynth)", "Pad 4 (choir)", "Pad 5 (bowed)", "Pad 6 (metallic)",
    "Pad 7 (halo)", "Pad 8 (sweep)", "FX 1 (rain)", "FX 2 (soundtrack)", "FX 3 (crystal)",
    "FX 4 (atmosphere)", "FX 5 (brightness)", "FX 6 (goblins)", "FX 7 (echoes)", "FX 8 (sci-fi)",
    "Sitar", "Banjo", "Shamisen", "Koto", "Kalimba", "Bag pipe", "Fiddle", "Shanai",
    "Tinkle Bell", "Agogo", "Steel Drums", "Woodblock", "Taiko Drum", "Melodic Tom", "Synth Drum",
    "Reverse Cymbal", "Guitar Fret Noise", "Breath Noise", "Seashore", "Bird Tweet",
    "Telephone Ring", "Helicopter", "Applause", "Gunshot",
};
// clang-format on

namespace {

constexpr int64_t kBlock = 256;  // frames that are rendered at once, at most
constexpr size_t kLongestComment = 4096;
constexpr int kDrums = 9;  // their channel

enum Meta : uint8_t { kText = 1, kCopyright, kTrackName };

// Whether it ends all notes of its channel: sounds or notes off, or another mode.
bool endsNotes(const Event& e) {
  return e.Status >> 4 == 0xB && (e.Data[0] == 120 || e.Data[0] >= 123);
}

// Whether it ends all notes: General MIDI, GS or XG is switched on.
bool resets(const Event& e) {
  auto has = [&](size_t at, std::initializer_list<uint8_t> bytes) {
    return e.Data.size() >= at + bytes.size() &&
           std::equal(bytes.begin(), bytes.end(), e.Data.begin() + at);
  };
  if (e.Status != 0xF0) return false;
  return (has(0, {0x7E}) && (has(2, {9, 1}) || has(2, {9, 3}))) ||
         (has(0, {0x41}) && has(2, {0x42, 0x12, 0x40, 0, 0x7F})) ||
         (has(0, {0x43}) && has(2, {0x4C, 0, 0, 0x7E}));
}

std::vector<uint8_t> messageOf(const Event& e) {
  std::vector<uint8_t> message = {e.Status};
  message.insert(message.end(), e.Data.begin(), e.Data.end());
  return message;
}

class Player : public music::Renderer, public music::Skipper {
 public:
  Player(const Sequence& seq, std::unique_ptr<music::Synth> synth, int64_t rate)
      : seq_(seq), synth_(std::move(synth)), rate_(double(rate)) {}

  int64_t Render(std::span<float> samples) override {
    const int64_t n = std::ssize(samples) / 2;
    for (int64_t done = 0; done < n;) {
      for (; due(frame_); i_++) send(*seq_.Events[i_].event);
      int64_t block = std::min(kBlock, n - done);
      if (i_ < seq_.Events.size()) block = std::min(block, frameOf(i_) - frame_);
      synth_->Render(samples.subspan(2 * done, 2 * block));
      frame_ += block;
      done += block;
    }
    return n;
  }

  int64_t Skip(int64_t frames) override {
    for (uint8_t ch = 0; ch < 16; ch++) message({uint8_t(0xB0 | ch), 120, 0});
    const int64_t target = frame_ + frames;
    std::map<std::pair<int, int>, uint8_t> held;  // the velocity of a channel's key
    std::vector<std::pair<int, int>> order;
    for (; due(target); i_++) {
      const Event& e = *seq_.Events[i_].event;
      if (e.Status < 0x80 || e.Status >= 0xA0) {
        const int ch = e.Status & 15;
        if (endsNotes(e)) held.erase(held.lower_bound({ch, 0}), held.lower_bound({ch + 1, 0}));
        if (resets(e)) held.clear();
        send(e);
        continue;
      }
      const std::pair<int, int> key(e.Status & 15, e.Data[0]);
      if (e.Status >= 0x90 && e.Data[1]) {
        if (held.insert_or_assign(key, e.Data[1]).second) order.push_back(key);
      } else {
        held.erase(key);
      }
    }
    for (auto key : order) {
      auto note = held.extract(key);
      if (note) message({uint8_t(0x90 | key.first), uint8_t(key.second), note.mapped()});
    }
    frame_ = target;
    return frames;
  }

 private:
  int64_t frameOf(size_t i) const {
    return base::saturate<int64_t>(std::round(seq_.Events[i].Time * rate_));
  }
  bool due(int64_t frame) const { return i_ < seq_.Events.size() && frameOf(i_) <= frame; }
  void message(std::initializer_list<uint8_t> bytes) {
    synth_->Message(std::span(bytes.begin(), bytes.end()));
  }
  void send(const Event& e) {
    if (!e.message() && e.Status != 0xF0) return;
    message_.assign(1, e.Status);
    message_.insert(message_.end(), e.Data.begin(), e.Data.end());
    synth_->Message(message_);
  }

  const Sequence& seq_;
  const std::unique_ptr<music::Synth> synth_;
  const double rate_;
  size_t i_ = 0;  // the next event
  int64_t frame_ = 0;
  std::vector<uint8_t> message_;
};

std::string trackName(const Track& track) {
  for (const Event& e : track.Events)
    if (e.Status == 0xFF && e.Meta == kTrackName) return music::Text(e.Data);
  return "";
}

music::Result<std::shared_ptr<Music>> open(const music::Data& data) {
  auto file = Parse(*data, data);
  if (!file) return file.err();
  return std::make_shared<Music>(std::move(*file), "smf");
}

}  // namespace

Music::Music(File file, std::string format) : file_(std::move(file)) {
  description.Format = std::move(format);
  for (int64_t i = 0; i < file_.songs(); i++) {
    seqs_.push_back(file_.Song(i));
    description.Songs.push_back(
        {.Name = file_.Format == 2 ? trackName(file_.Tracks[i]) : "",
         .Length = music::Duration(base::saturate<int64_t>(seqs_.back().Length * 1e9))});
  }
  describe();
}

void Music::describe() {
  music::Info& info = description;
  info.Title = trackName(file_.Tracks[0]);
  bool channels[16] = {}, programs[128] = {};
  for (const Track& track : file_.Tracks)
    for (const Event& e : track.Events) {
      if (e.message()) {
        const int ch = e.Status & 15;
        channels[ch] = true;
        if (e.Status >> 4 != 0xC || ch == kDrums || std::exchange(programs[e.Data[0]], true))
          continue;
        info.Instruments.push_back(GMProgramNames[e.Data[0]]);
      } else if (e.Status == 0xFF && e.Meta == kCopyright && info.Copyright.empty()) {
        info.Copyright = music::Text(e.Data);
      } else if (e.Status == 0xFF && e.Meta == kText) {
        const std::string text = music::Text(e.Data);
        if (text.empty() || info.Comment.size() + text.size() >= kLongestComment) continue;
        if (!info.Comment.empty()) info.Comment += '\n';
        info.Comment += text;
      }
    }
  if (channels[kDrums]) info.Instruments.push_back("Drums");
  info.Channels = std::ranges::count(channels, true);
}

music::Result<std::unique_ptr<music::Stream>> Music::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (music::Err err = music::CheckSong(description, song)) return err;
  const int64_t rate = options.Rate();
  auto start = [this, keep = shared_from_this(), song, rate,
                factory = options.Synth ? options.Synth : Near] {
    auto synth = factory ? factory(rate) : nullptr;
    if (!synth) synth = tonesynth::New(rate);
    if (auto* reader = dynamic_cast<music::SysExReader*>(synth.get())) {
      std::vector<std::vector<uint8_t>> all;
      for (const auto& message : Setup)
        if (!message.empty() && message[0] == 0xF0) all.push_back(message);
      for (const Timed& e : seqs_[song].Events)
        if (e.event->Status == 0xF0) all.push_back(messageOf(*e.event));
      reader->ReadSysEx(std::vector<std::span<const uint8_t>>(all.begin(), all.end()));
    }
    for (const auto& message : Setup) synth->Message(message);
    return std::make_unique<Player>(seqs_[song], std::move(synth), rate);
  };
  return music::NewStream(rate, options.Frames(description.Songs[song].Length), description.Format,
                          std::move(start));
}

void init() {
  music::Register({.Name = "smf",
                   .Description = "Standard MIDI File",
                   .Extensions = {".mid", ".midi", ".smf", ".kar"},
                   .Prefixes = {"midi."},
                   .MIME = "audio/midi",
                   .Magic = {"MThd"},
                   .OpenIn = [](const music::Data& data, const std::string&,
                                music::Folder* folder) -> music::Opened {
                     auto music = open(data);
                     if (!music) return music.err();
                     (*music)->Near = music::SynthNear(folder);
                     return music::Opened(*music);
                   }});
  music::Register(RMIFormat());
}

}  // namespace zerovura::midi
