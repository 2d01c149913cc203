// Runs guest programs on a bare kernel, for tests.
#pragma once

#include <future>

#include "pkg/guest/guest.h"
#include "pkg/guest/program_test.h"
#include "pkg/kern/kern_test.h"

namespace guest {

// The program's files are in the root device's boot directory.
class GuestTest : public kern::KernTest {
 protected:
  static void SetUpTestSuite() {
    static const bool once = [] {
      for (const char* name : {"args", "empty", "scenes"}) addprogram(name);
      kern::addbootfile("script", "#!/boot/args -x  'y\nthe rest\n", 0555);
      kern::addbootfile("nested", "#!/boot/script\n", 0555);
      kern::addbootfile("blank", "#! \t\n", 0555);
      return true;
    }();
    (void)once;
  }

  // A program on a task of its own; its descriptor 1 is a pipe.
  struct Running {
    ProcRef proc;
    std::future<std::string> status;
    int64_t output;

    std::string read() {
      uint8_t buf[4096];
      auto n = kern::Sysread(output, buf).Value;
      return std::string(buf, buf + std::max<int64_t>(0, n));
    }
    int64_t waiting() { return kern::Dirchanstat(*kern::Fdtochan(output, -1, false)).Length; }
    std::string readall() {
      std::string all;
      for (std::string part; !(part = read()).empty();) all += part;
      return all;
    }
  };

  Running start(std::vector<std::string> argv) {
    int64_t fd[2];
    kern::Syspipe(fd);
    auto started = std::make_shared<std::promise<ProcRef>>();
    auto ended = std::make_shared<std::promise<std::string>>();
    kern::Kproc("guest", [=, out = fd[1]] {
      kern::ChanRef pipe = kern::Fdtochan(out, kern::OWRITE, false);
      kern::up->Fgrp = kern::Dupfgrp(nullptr);
      kern::Sysdup(kern::Newfd(std::move(pipe), 0), 1);
      kern::Sysclose(0);
      auto p = Exec("/boot/" + argv[0], argv);
      if (!p) {
        started->set_value(nullptr);
        return ended->set_value(p.err().text());
      }
      started->set_value(*p);
      (*p)->run();
      ended->set_value((*p)->status);
    });
    ProcRef p = started->get_future().get();
    kern::Sysclose(fd[1]);
    return {p, ended->get_future(), fd[0]};
  }

  std::string play(const char* scene) { return start({"scenes", scene}).status.get(); }
};

}  // namespace guest
