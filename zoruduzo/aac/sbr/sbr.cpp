// The core of such a stream has half the sample rate, so it lacks the upper half of the spectrum.
// The filter banks give room for it, and the data of each access unit says how to fill the room
// with copies of the lower half. Where a unit has no data the core sounds alone.
//
// A stream of one channel always becomes two, since Parametric Stereo may come at any time.

#include "zoruduzo/aac/sbr/sbr.h"

#include <algorithm>
#include <optional>

#include "zoruduzo/aac/sbr/ps_mix.h"
#include "zoruduzo/aac/sbr/sbr_hf.h"
#include "zoruduzo/aac/sbr/sbr_parse.h"

namespace zoruduzo::aac {

using namespace sbr;

struct Sbr::State {
  struct Elem {
    SbrElem data;
    std::optional<PSState> ps;
  };

  explicit State(int outputRate) : rate(outputRate) {}
  Elem& elem(int i) {
    while (std::ssize(elems) <= i) elems.push_back(std::make_unique<Elem>());
    return *elems[i];
  }
  void process(const Element& element, std::span<const float> core);

  int rate;
  std::vector<std::unique_ptr<Elem>> elems;        // by sbrIdx
  std::vector<std::unique_ptr<SbrChannel>> chans;  // by place in the unit
  std::optional<bool> psOut;  // the one channel becomes two; the first unit decides
  QmfMatrix qmf[2];           // of the current element
};

Sbr::Sbr(int rate) : s_(std::make_unique<State>(rate)) {}
Sbr::Sbr(Sbr&&) noexcept = default;
Sbr& Sbr::operator=(Sbr&&) noexcept = default;
Sbr::~Sbr() = default;

Sbr Sbr::restarted() const {
  Sbr fresh(s_->rate);
  fresh.s_->psOut = s_->psOut;
  for (const auto& old : s_->elems) {
    State::Elem& elem = fresh.s_->elem(int(fresh.s_->elems.size()));
    elem.data.hdr = old->data.hdr;
    elem.data.freq = old->data.freq;
    if (const auto& ps = old->data.ps) {
      elem.data.ps.emplace();
      elem.data.ps->enableIID = ps->enableIID;
      elem.data.ps->enableICC = ps->enableICC;
      elem.data.ps->enableExt = ps->enableExt;
      elem.data.ps->iidMode = ps->iidMode;
      elem.data.ps->iccMode = ps->iccMode;
    }
    if (old->ps) elem.ps.emplace(old->ps->started());
  }
  return fresh;
}

base::Err Sbr::read(base::HighBitReader& r, bool crc, const Element& element, size_t end) {
  return s_->elem(element.sbrIdx).data.read(r, crc, element.n, s_->rate, end);
}

bool Sbr::hasPS() const { return !s_->elems.empty() && s_->elems[0]->data.ps; }

int Sbr::finish(std::span<const float> core, std::span<const Element> elements,
                std::vector<float>& out) {
  State& s = *s_;
  const size_t channels = core.size() / 1024;
  while (s.chans.size() < channels) s.chans.push_back(std::make_unique<SbrChannel>());
  if (!s.psOut) s.psOut = elements.size() == 1 && elements[0].n == 1;

  out.resize(2048 * (channels + elements.size()));
  size_t count = 0;
  auto next = [&] { return std::span<float, 2048>(&out[2048 * count++], 2048); };
  for (const Element& element : elements) {
    s.process(element, core);
    if (element.n == 1 && *s.psOut) {
      SbrChannel& mono = *s.chans[element.first];
      State::Elem& elem = s.elem(std::max(element.sbrIdx, 0));
      if (!elem.ps) elem.ps.emplace();
      const auto& freq = elem.data.freq;
      elem.ps->apply(elem.data.ps ? &*elem.data.ps : nullptr, s.qmf[0], s.qmf[1], mono.look(),
                     freq ? freq->kx + freq->m : 32);
      mono.synthesize(s.qmf[0], next());
      elem.ps->synthesize(s.qmf[1], next());
    } else {
      for (int j = 0; j < element.n; j++) s.chans[element.first + j]->synthesize(s.qmf[j], next());
    }
  }
  out.resize(2048 * count);
  return int(count);
}

// Fills `qmf`.
void Sbr::State::process(const Element& element, std::span<const float> core) {
  auto samples = [&](int j) {
    return core.subspan(1024 * size_t(element.first + j)).first<1024>();
  };
  auto channel = [&](int j) -> SbrChannel& { return *chans[element.first + j]; };
  SbrElem* e = nullptr;
  if (element.sbrIdx >= 0 && element.sbrIdx < std::ssize(elems)) e = &elems[element.sbrIdx]->data;
  if (!e || e->have != element.n) {
    for (int j = 0; j < element.n; j++) channel(j).upsample(samples(j), qmf[j]);
    return;
  }

  const bool coupled = element.n == 2 && e->coupling;
  for (int j = 0; j < element.n; j++)
    channel(j).envelopes.decodeEnvelopes(e->data[j], *e->freq, coupled && j);
  if (coupled) {
    Envelopes::dequantCoupled(channel(0).envelopes, channel(1).envelopes, e->data[0], *e->freq);
  } else {
    for (int j = 0; j < element.n; j++) channel(j).envelopes.dequant(e->data[j], *e->freq);
  }
  for (int j = 0; j < element.n; j++) channel(j).frame(samples(j), *e, e->data[j], qmf[j]);
  e->have = 0;
  e->reset = false;
}

}  // namespace zoruduzo::aac
