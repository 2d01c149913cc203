// A program's file is a header of eight big-endian words, the text and the data.
// The header becomes part of the text segment, so the text starts behind it.
//
// Nothing in the file is trusted: the sizes are added in 64 bits and checked
// against each other, the address space and the length of the file.

#include "pkg/guest/load.h"

#include <cstring>

#include "base/bytes.h"

namespace guest {

namespace {

enum Magic : uint32_t { ARM = 0x647, I386 = 0x1EB, AMD64 = 0x8A97 };

// Puts the arguments on an empty stack and returns the stack pointer; 0 when they
// do not fit.
uint32_t pushargs(arm::Seg& stack, const std::vector<std::string>& argv) {
  uint64_t bytes = Stacktop - Tos;
  for (const std::string& arg : argv) bytes += arg.size() + 1;
  uint64_t size = 4 * (argv.size() + 1) + ((bytes + 3) & ~uint64_t(3));
  if ((size + 4) % 8 != 0) size += 4;
  if (size >= Stacksize) return 0;

  uint32_t sp = Stacktop - 4 - uint32_t(size);
  uint32_t word = sp, text = Stacktop - uint32_t(bytes);
  base::putle(stack.at(word), uint32_t(argv.size()));
  for (const std::string& arg : argv) {
    base::putle(stack.at(word += 4), text);
    std::memcpy(stack.at(text), arg.data(), arg.size());
    text += uint32_t(arg.size()) + 1;
  }
  return sp;
}

}  // namespace

base::Result<Image> loadimage(std::span<const uint8_t> file, const std::vector<std::string>& argv,
                              uint32_t pid) {
  const base::Err invalid("exec header invalid");
  base::ByteReader header(file);
  uint32_t magic = header.be<uint32_t>();
  uint64_t text = header.be<uint32_t>(), data = header.be<uint32_t>(), bss = header.be<uint32_t>();
  header.skip(4);
  uint32_t entry = header.be<uint32_t>();
  header.skip(8);
  if (header.truncated()) return invalid;
  if (magic == I386 || magic == AMD64)
    return base::errorf("exec header invalid: not an ARM a.out (magic {:#x})", magic);
  if (magic != ARM) return invalid;

  constexpr uint32_t start = Textbase + Headersize;
  auto pageup = [](uint64_t n) { return (n + Pagesize - 1) & ~uint64_t(Pagesize - 1); };
  uint64_t database = pageup(start + text), end = pageup(database + data + bss);
  if (entry < start || entry >= start + text || entry % 4 != 0 || end > Stackbase) return invalid;
  if (file.size() < Headersize + text + data)
    return base::Err("exec header invalid: file truncated");

  auto mem = std::make_shared<arm::Mem>();
  auto add = [&](const char* name, uint64_t base, arm::Buffer bytes, bool readonly) {
    mem->Add(
        std::make_shared<arm::Seg>(arm::Seg{name, uint32_t(base), std::move(bytes), readonly}));
  };
  add("text", Textbase, arm::Buffer(file.first(Headersize + text)), true);
  add("data", database, arm::Buffer(end - database), false);
  add("stack", Stackbase, arm::Buffer(Stacksize), false);
  if (data) std::memcpy(mem->Segs()[Data]->at(uint32_t(database)), &file[Headersize + text], data);

  arm::Seg& stack = *mem->Segs()[Stack];
  uint32_t sp = pushargs(stack, argv);
  if (!sp) return base::Err("no free memory");
  base::putle(stack.at(Tospid), pid);
  return Image{std::move(mem), entry, sp};
}

}  // namespace guest
