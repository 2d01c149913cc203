// The file is one sequence of numbers, without offsets; only the names lie apart. The reader
// goes through all of it, and then asks once whether it was long enough. AHX and HivelyTracker
// pack steps and lists differently.

#include "zerovura/hvl/tune.h"

#include <algorithm>

#include "base/bytes.h"
#include "zerovura/music/text.h"

namespace zerovura::hvl {
namespace {

using base::ByteReader;

// Parse() checks the header and then reads subsongs, positions, tracks and instruments in the
// order of the file, with one reader that the helpers share. Each helper must take exactly the
// bytes of its record, or all that follows is read from the wrong place. Steps and list entries of
// both formats end in the same structures with the same effect numbers, so the player seldom has
// to ask which format it plays.
constexpr int kMostPositions = 1000, kMostInstruments = 64;

Step readstep(ByteReader& in, bool ahx) {
  const uint8_t first = in.u8();
  if (ahx) {
    const uint8_t second = in.u8(), param = in.u8();
    // The three bytes hold 6 bits of note, 6 of instrument, 4 of effect and 8 of parameter: 0x65
    // 0x3C 0x20 is note 25, instrument 19, effect 0xC with 0x20.
    return {uint8_t(first >> 2),
            uint8_t((first & 3) << 4 | second >> 4),
            {{{uint8_t(second & 0xF), param}, {}}}};
  }
  // An empty step takes this one byte, any other takes five.
  if (first == 0x3F) return {};
  const uint8_t instrument = in.u8(), fx = in.u8(), a = in.u8(), b = in.u8();
  return {first, instrument, {{{uint8_t(fx >> 4), a}, {uint8_t(fx & 0xF), b}}}};
}

Entry readentry(ByteReader& in, bool ahx, int version) {
  const uint8_t a = in.u8(), b = in.u8();
  Entry entry;
  if (!ahx) {
    const uint8_t c = in.u8();
    entry.effects[0].fx = a & 0xF;
    entry.effects[1].fx = b >> 3 & 0xF;
    entry.waveform = b & 7;
    entry.fixed = c >> 6 & 1;
    entry.note = c & 0x3F;
  } else {
    // Three bits have no room for effects 12 and 15, so 6 and 7 stand for them.
    auto effect = [](int fx) { return uint8_t(fx == 6 ? 12 : fx == 7 ? 15 : fx); };
    entry.effects[0].fx = effect(a >> 2 & 7);
    entry.effects[1].fx = effect(a >> 5);
    entry.waveform = uint8_t((a & 3) << 1 | b >> 7);
    entry.fixed = b >> 6 & 1;
    entry.note = b & 0x3F;
  }
  for (Effect& effect : entry.effects) {
    effect.param = in.u8();
    // Without its high digit, command 4 can only switch the square's sweep in the player, not the
    // filter's.
    if (ahx && version == 0 && effect.fx == 4) effect.param &= 0xF;
  }
  return entry;
}

Instrument readinstrument(ByteReader& in, bool ahx, int version) {
  Instrument i;
  i.volume = in.u8();
  const uint8_t wave = in.u8();
  // 5 means 128 samples, the longest wave; the player shifts by 5 - wavelength, which must not be
  // negative.
  i.wavelength = std::min(wave & 7, 5);
  i.envelope.attackframes = in.u8();
  i.envelope.attackvolume = in.u8();
  i.envelope.decayframes = in.u8();
  i.envelope.decayvolume = in.u8();
  i.envelope.sustainframes = in.u8();
  i.envelope.releaseframes = in.u8();
  i.envelope.releasevolume = in.u8();
  in.skip(3);
  const uint8_t lower = in.u8();
  i.filterlower = lower & 0x7F;
  // The speed has six bits from two bytes: wave 0x23 and lower 0x85 give wavelength 3, lower limit
  // 5 and speed 4 + 32 = 36.
  i.filterspeed = uint8_t(wave >> 3 | (lower & 0x80) >> 2);
  i.vibratodelay = in.u8();
  const uint8_t cut = in.u8();
  i.hardcutrelease = cut & 0x80;
  i.hardcutframe = cut >> 4 & 7;
  i.vibratodepth = cut & 0xF;
  i.vibratospeed = in.u8();
  i.squarelower = in.u8();
  i.squareupper = in.u8();
  i.squarespeed = in.u8();
  i.filterupper = in.u8() & 0x3F;
  i.speed = in.u8();
  i.list.resize(in.u8());
  for (Entry& entry : i.list) entry = readentry(in, ahx, version);
  return i;
}

// The first of the names, which it takes away.
std::string takename(std::span<const uint8_t>& names) {
  const std::string name = music::Latin(names);
  const auto end = std::ranges::find(names, 0);
  // Without a closing zero nothing is left over, and the names after this one come out empty.
  names = {end == names.end() ? end : end + 1, names.end()};
  return name;
}

}  // namespace

const Position& Tune::position(int64_t number) const {
  static const Position empty;
  return number >= 0 && number < std::ssize(positions) ? positions[number] : empty;
}

const Step& Tune::step(int track, int64_t number) const {
  static const Step empty;
  // Steps between the track's length and kMostSteps are inside too, but Parse() leaves them empty.
  const bool inside = track < std::ssize(tracks) && number >= 0 && number < kMostSteps;
  return inside ? tracks[track][number] : empty;
}

music::Result<std::shared_ptr<Tune>> Tune::Parse(std::span<const uint8_t> file) {
  if (file.size() < 16) return music::Err("hvl: the file is cut short");
  const std::string_view mark = base::textof(file.first(3));
  auto tune = std::make_shared<Tune>();
  Tune& t = *tune;
  t.version = file[3];
  t.ahx = mark == "THX" && t.version < 3;
  if (!t.ahx && !(mark == "HVL" && t.version < 2))
    return music::Err("hvl: not an AHX or HVL module");

  const int count = (file[6] & 0xF) << 8 | file[7], instruments = file[12];
  // One byte serves three uses: with 0xA1 and then 0x05, track 0 is left out, the multiplier is 2
  // and there are 0x105 = 261 positions.
  t.multiplier = (file[6] >> 5 & 3) + 1;
  t.restart = base::be<uint16_t>(&file[8]);
  t.tracklength = file[10];
  if (!t.ahx) {
    t.channels = (file[8] >> 2) + 4;
    t.restart &= 0x3FF;
    t.mixgain = file[14] * 256 / 100;
    t.stereo = file[15];
    if (t.stereo > 4) return base::errorf("hvl: stereo separation {} is not 0 to 4", t.stereo);
    if (t.channels > kMostChannels)
      return base::errorf("hvl: {} channels; HivelyTracker has at most {}", t.channels,
                          kMostChannels);
  }
  if (count > kMostPositions || t.tracklength > kMostSteps || instruments > kMostInstruments)
    return base::errorf(
        "hvl: {} positions, {} steps a track, {} instruments: more than HivelyTracker reads", count,
        t.tracklength, instruments);
  if (count == 0) return music::Err("hvl: the module has no positions");
  // Needs the test for 0 positions above, or the restart would become -1.
  t.restart = std::min(t.restart, count - 1);

  ByteReader in(file);
  in.skip(t.ahx ? 14 : 16);
  t.subsongs.resize(file[13]);
  for (uint16_t& first : t.subsongs) {
    first = in.be<uint16_t>();
    if (t.ahx && first >= count) first = 0;
  }
  t.positions.resize(count);
  for (Position& position : t.positions)
    for (int channel = 0; channel < t.channels; channel++) {
      position.track[channel] = in.u8();
      position.transpose[channel] = int8_t(in.u8());
    }
  t.tracks.resize(file[11] + 1);
  // The byte does not count track 0, hence the + 1 above. If the top bit of file[6] is set, track
  // 0 is not stored and stays empty.
  for (size_t track = file[6] >> 7; track < t.tracks.size(); track++)
    for (int step = 0; step < t.tracklength; step++) t.tracks[track][step] = readstep(in, t.ahx);
  t.instruments.resize(1);
  for (int i = 0; i < instruments; i++)
    t.instruments.push_back(readinstrument(in, t.ahx, t.version));
  if (in.truncated()) return music::Err("hvl: the file is cut short");

  // The names come after the test for a short file: an offset past the end is cut to the end and
  // yields empty names, not an error.
  auto names = file.subspan(std::min<size_t>(base::be<uint16_t>(&file[4]), file.size()));
  t.title = takename(names);
  for (int i = 1; i <= instruments; i++) t.instruments[i].name = takename(names);
  return tune;
}

}  // namespace zerovura::hvl
