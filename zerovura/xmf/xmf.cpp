#include "zerovura/xmf/xmf.h"

#include "zerovura/midi/midi.h"
#include "zerovura/sf2/synth.h"

namespace zerovura::xmf {
namespace {

// The song plays on the file's own sounds, if it has any.
music::Opened open(std::shared_ptr<midi::Music> music, std::span<const uint8_t> dls) {
  if (!dls.empty()) {
    auto bank = sf2::LoadDLS(dls);
    if (!bank) return base::wrap("the DLS bank in the file", bank.err());
    music->Near = sf2::NewBanks({*bank});
  }
  return music::Opened(std::move(music));
}

music::Opened openXMF(const music::Data& data) {
  auto file = Parse(data);
  if (!file) return file.err();
  auto smf = midi::Parse(file->SMF.bytes, file->SMF.owner);
  if (!smf) return smf.err();
  return open(std::make_shared<midi::Music>(std::move(*smf), "xmf"), file->DLS.bytes);
}

music::Opened openRMI(const music::Data& data) {
  auto rmi = midi::ParseRMI(data);
  if (!rmi) return rmi.err();
  return open(rmi->music, rmi->DLS);
}

}  // namespace

void init() {
  music::Register({.Name = "xmf",
                   .Description = "Extensible Music Format",
                   .Extensions = {".xmf", ".mxmf"},
                   .MIME = "audio/mobile-xmf",
                   .Magic = {"XMF_1.00", "XMF_1.01", "XMF_2.00"},
                   .Open = openXMF});
  music::Format rmi = midi::RMIFormat();
  rmi.Open = openRMI;
  music::Register(rmi);
}

}  // namespace zerovura::xmf
