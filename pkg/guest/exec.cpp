// Exec: another program takes over the process. Until its memory stands, whatever
// fails leaves the old program as it was.
//
// A file that begins with "#!" is a script: its first line names the program that
// is loaded instead, and the script's name becomes one of the arguments.

#include <algorithm>

#include "base/bytes.h"
#include "base/text.h"
#include "base/words.h"
#include "pkg/guest/guest.h"
#include "pkg/guest/load.h"
#include "pkg/kern/kern.h"

namespace guest {

namespace {

bool isscript(kern::Bytes file) { return base::textof(file).starts_with("#!"); }

// The words of a script's first line.
std::vector<std::string> interpreter(kern::Bytes script) {
  std::string_view line = base::textof(script).substr(2);
  line = line.substr(0, line.find('\n')).substr(0, 128);
  std::vector<std::string_view> words = base::words(line);
  return {words.begin(), words.end()};
}

void closeonexec(kern::Fgrp& f) {
  std::vector<int64_t> fds;
  {
    std::lock_guard lock(f.Lk);
    for (size_t fd = 0; fd < f.Fd.size(); fd++)
      if (f.Fd[fd].C && f.Fd[fd].Flag & kern::CCEXEC) fds.push_back(int64_t(fd));
  }
  for (int64_t fd : fds) kern::Sysclose(fd);
}

}  // namespace

Result<std::vector<uint8_t>> readfile(const std::string& name, int mode) {
  constexpr size_t piece = 65536, most = 1 << 30;
  auto [fd, err] = kern::Sysopen(name, mode);
  if (err) return err;
  std::vector<uint8_t> file;
  for (size_t size = 0;; size = file.size()) {
    file.resize(size + piece);
    auto [n, error] = kern::Sysread(fd, {&file[size], piece});
    err = error;
    file.resize(size + size_t(err ? 0 : n));
    if (file.size() > most) err = Err("exec: file too large");
    if (err || n == 0) break;
  }
  kern::Sysclose(fd);
  if (err) return err;
  return file;
}

Err Proc::exec(const std::string& name, std::vector<std::string> argv) {
  release();
  std::string path = name;
  auto file = readfile(path, kern::OEXEC);
  if (!file) return file.err();
  if (argv.empty()) return Err(std::string(kern::Ebadarg));

  if (isscript(*file)) {
    std::vector<std::string> words = interpreter(*file);
    if (words.empty()) return Err("exec header invalid");
    path = words[0];
    argv[0] = name;
    argv.insert(argv.begin(), words.begin(), words.end());
    file = readfile(path, kern::OEXEC);
    if (!file) return file.err();
    if (isscript(*file)) return Err("exec header invalid: interpreter is a script");
  }

  auto image = loadimage(*file, argv, uint32_t(Pid));
  if (!image) return image.err();
  closeonexec(*Kp->Fgrp);

  sp = std::make_shared<Space>();
  std::ranges::fill(CPU.R, 0);
  std::ranges::fill(CPU.F, 0);
  CPU.N = CPU.Z = CPU.C = CPU.V = false;
  CPU.FPSCR = 0;
  CPU.Mem = std::move(image->mem);
  CPU.R[0] = Tos;
  CPU.R[13] = image->sp;
  CPU.R[15] = image->entry;
  CPU.Branch(image->entry);

  {
    std::lock_guard lock(pmu);
    program = {.Text = base::basename(name), .textpath = std::move(path), .args = std::move(argv)};
  }
  setsegs();

  std::lock_guard lock(notemu);
  notified = false;
  handler = ureg = 0;
  return {};
}

// Notes where the segments are now.
void Proc::setsegs() {
  static constexpr std::string_view names[] = {"Text", "Data", "Stack"};
  std::lock_guard lock(pmu);
  program.segs.clear();
  for (size_t i = 0; i < std::size(names); i++) {
    const arm::Seg& s = *CPU.Mem->Segs()[i];
    program.segs.push_back({names[i], s.ReadOnly ? 'R' : ' ', s.Base, s.End()});
  }
}

Sysint Proc::brk(uint32_t addr) {
  arm::Seg& data = *CPU.Mem->Segs()[Data];
  if (addr < data.Base) return fail("brk below data segment");
  if (addr > Stackbase) return fail("no memory");
  data.Data.resize((addr + Pagesize - 1) / Pagesize * Pagesize - data.Base);
  setsegs();
  return done();
}

}  // namespace guest
