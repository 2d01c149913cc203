// Kernel start.
//
// Everything that must exist before the first process is filled in here, in a
// fixed order, so that nothing depends on the order in which files are linked.

#include <csignal>
#include <mutex>
#include <set>

#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

constinit Sharedname Eve("eve");
std::string Sysname;
uint32_t Kerndate;
std::chrono::steady_clock::time_point tick0;

void Sharedname::operator=(std::string_view name) {
  static Lock lock;
  static auto& names = *new std::set<std::string, std::less<>>;
  std::scoped_lock held(lock);
  name_ = names.emplace(name).first->c_str();
}

void coresetup() {
  if (!Devtab.empty()) return;
  tick0 = std::chrono::steady_clock::now();
  Devtab = {
      &rootdevtab,  &consdevtab,  &pipedevtab,    &ssldevtab, &tlsdevtab,
      &mousedevtab, &drawdevtab,  &ipdevtab,      &fsdevtab,  &mntdevtab,
      &lfddevtab,   &audiodevtab, &kbddevtab,     &cmddevtab, &envdevtab,
      &dupdevtab,   &srvdevtab,   &devicesdevtab, &sddevtab,
  };
}

void Init() {
  static std::once_flag once;
  std::call_once(once, [] {
    signal(SIGPIPE, SIG_IGN);  // writing to what nobody reads fails, and harms nobody
    Kerndate = Seconds();
    for (const Dev* d : Devtab) d->Reset();
    for (const Dev* d : Devtab) d->Init();
  });
}

}  // namespace kern
