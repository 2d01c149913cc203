// Guest programs alternate between stack and heap, so the two segments used last
// are tried before the list is searched. Fetches have a cache of their own: data
// accesses do not push out the text.

#include "pkg/arm/mem.h"

#include <cstring>

namespace arm {

std::string Fault::text() const {
  return fmt::format("fault {} addr={:#x}", Write ? "write" : "read", Addr);
}

arm::Seg* Mem::find(uint32_t addr) const {
  for (auto& s : segs_)
    if (s->holds(addr, 1)) return s.get();
  return nullptr;
}

arm::Seg* Mem::Seg(uint32_t addr) {
  if (last_ && last_->holds(addr, 1)) return last_;
  arm::Seg* s = prev_ && prev_->holds(addr, 1) ? prev_ : find(addr);
  if (s) prev_ = std::exchange(last_, s);
  return s;
}

uint8_t* Mem::slice(uint32_t addr, uint32_t n, bool write) {
  arm::Seg* s = Seg(addr);
  if (!s || (write && s->ReadOnly)) throw Fault{addr, write};
  if (!s->holds(addr, n)) throw Fault{s->End(), write};
  return s->at(addr);
}

uint32_t Mem::Fetch(uint32_t addr) {
  if (!text_ || !text_->holds(addr, 4)) {
    arm::Seg* s = find(addr);
    if (!s) throw Fault{addr, false};
    text_ = s;
    if (!s->holds(addr, 4)) throw Fault{s->End(), false};
  }
  return base::le<uint32_t>(text_->at(addr));
}

base::Result<std::span<uint8_t>> Mem::Bytes(uint32_t addr, uint32_t n, bool write) {
  if (n == 0) return std::span<uint8_t>();
  try {
    return std::span(slice(addr, n, write), n);
  } catch (const Fault& fault) {
    return base::Err(fault.text());
  }
}

base::Result<std::string> Mem::String(uint32_t addr) {
  arm::Seg* s = Seg(addr);
  if (!s) return base::Err(Fault{addr, false}.text());
  const char* from = reinterpret_cast<const char*>(s->at(addr));
  size_t left = s->End() - addr;
  size_t n = strnlen(from, left);
  if (n == left) return base::Err(Fault{s->End(), false}.text());
  return std::string(from, n);
}

}  // namespace arm
