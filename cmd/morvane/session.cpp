// The boot sequence.
//
// The boot task becomes the first kernel process, and then the first guest process:
// the shell with the boot script, or a program named on the command line. For the
// latter the keyboard's file server runs first, which the boot script does otherwise.

#include "cmd/morvane/session.h"

#include <openssl/crypto.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <system_error>
#include <utility>

#include "base/text.h"
#include "base/timer.h"
#include "cmd/morvane/home.h"
#include "cmd/morvane/settings.h"
#include "pkg/devices/devices.h"
#include "pkg/guest/boot.h"
#include "pkg/guest/guest.h"
#include "pkg/gui/gui.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/print.h"
#include "root/embedded_root.h"

using base::Err;
using base::Result;
using namespace std::string_view_literals;

static constexpr std::string_view kUsage =
    "usage: Morvane [-u user] [-tmp dir] [-usr dir] [root|root.zip|- [program [arg...]]]\n";

static Err usage(std::string_view problem = {}) {
  return Err(problem.empty() ? std::string(kUsage)
                             : fmt::format("Morvane: {}\n{}", problem, kUsage));
}

Result<Session> parseargs(std::span<const std::string> args) {
  Session s;
  s.user = "glenda";
  const std::pair<std::string_view, std::string*> options[] = {
      {"u", &s.user}, {"tmp", &s.tmp}, {"usr", &s.usr}};

  while (!args.empty() && args[0].size() > 1 && args[0][0] == '-') {
    std::string_view option = args[0];
    args = args.subspan(1);
    if (option == "--") break;
    option.remove_prefix(option.starts_with("--") ? 2 : 1);
    if (option == "h" || option == "help") return usage();

    size_t equals = option.find('=');
    std::string_view name = option.substr(0, equals);
    auto o = std::ranges::find(options, name, &std::pair<std::string_view, std::string*>::first);
    if (o == std::end(options)) return usage(fmt::format("there is no option -{}", name));
    if (equals != option.npos) {
      *o->second = option.substr(equals + 1);
    } else if (!args.empty()) {
      *o->second = args[0];
      args = args.subspan(1);
    } else {
      return usage(fmt::format("option -{} needs a value", name));
    }
  }

  // The user's name is a folder's too.
  if (s.user.empty() || s.user == "." || s.user == ".." ||
      s.user.find_first_of("/\0"sv) != s.user.npos)
    return usage(fmt::format("{} is no user name", base::quote(s.user)));

  if (!args.empty()) {
    s.root = args[0];
    s.argv.assign(args.begin() + 1, args.end());
  } else if (!embeddedroot().empty()) {
    s.root = "-";
  } else {
    return usage("no root is built in, so name one");
  }
  return s;
}

namespace {

// Does something when the block is left.
struct Atend {
  std::function<void()> action;
  ~Atend() { action(); }
};

// Changes the calling process's descriptors for others, and gives the old ones.
kern::FgrpRef swapfgrp(kern::FgrpRef other) {
  std::lock_guard lock(kern::up->Grplk);
  std::swap(kern::up->Fgrp, other);
  return other;
}

Result<std::string> runprogram(const std::string& path, std::vector<std::string> argv,
                               bool terminal = false) {
  Result<guest::ProcRef> p = guest::Exec(path, std::move(argv));
  if (!p) return p.err();
  (*p)->run();
  // What it said before it failed would be gone with the window. But a shell for the keyboard,
  // which may have come in its place, has been read already.
  const guest::Program& last = (*p)->program;
  const bool shell = last.Text == "rc" && (last.args.size() < 2 || last.args[1] == "-l");
  if (!terminal && !(*p)->status.empty() && !shell) fputs(kern::kmesg().c_str(), stderr);
  return (*p)->status;
}

// Descriptors 0, 1 and 2 on the console, in place of what they were.
Err openconsole() {
  for (int fd : {0, 1, 2}) {
    auto [cons, err] = kern::Sysopen("/dev/cons", fd == 0 ? kern::OREAD : kern::OWRITE);
    if (err) return err;
    if (cons == fd) continue;
    err = kern::Sysdup(cons, fd).Error;
    kern::Sysclose(cons);
    if (err) return err;
  }
  return {};
}

// The keyboard's file server, which puts itself before the kernel's console. Its
// first process ends when it serves; descriptors opened before stay the kernel's.
Err startkeyboard() {
  kern::FgrpRef own = swapfgrp(kern::Dupfgrp(kern::up->Fgrp.get()));
  Result<std::string> status = runprogram("/bin/aux/kbdfs", {"kbdfs", "-q", "-s", "cons"});
  swapfgrp(std::move(own));
  Err err = !status ? status.err() : status->empty() ? Err() : Err(*status);
  return err ? base::wrap("kbdfs", err) : openconsole();
}

// Gives the kernel its screen, as the user likes it.
void openscreen(const std::string& user) {
  Result<std::string> data = datadir();
  screen::Options options = screenoptions(
      data ? *data + "/settings.json" : "", user,
      [](const Err& err) { fmt::print(stderr, "Morvane: settings: {}\n", err.text()); });
  // Other processes still run when the window closes, so the program ends at once.
  options.OnClose = [] {
    removetemp();
    fflush(nullptr);
    _exit(0);
  };
  gui::Install(std::move(options));
}

// Gives guests the host's cameras and other devices, and the microphone, and shows the user
// what they use. The function that it returns takes all of it back.
std::function<void()> startdevices(const std::string& user) {
  screen::Display* display = screen::Current();
  std::shared_ptr<runtime::Devices> host;
  if (display) host = std::make_shared<runtime::HostDevices>(display->host);
  auto activity = std::make_shared<devices::Activity>();
  devices::Switches allowed = devices::Available(host.get());
  allowed.Microphone = true;
  kern::Setdevicefs(devices::New(host, allowed, "Morvane", user, activity));
  gui::Setrecording(allowed.Microphone, [activity](bool on) {
    activity->Use({"microphone", "", on});
  });

  std::function<void()> unwatch = [] {};
  if (display) unwatch = display->WatchDevices(activity, "Morvane");
  return [unwatch] {
    unwatch();
    gui::Setrecording(false, nullptr);
    kern::Setdevicefs(nullptr);
  };
}

}  // namespace

Result<std::string> run(const Session& s) try {
  // Xlib ends the program where it stands when the desktop has gone, and guests go on until then.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
  Atend cleanup{removetemp};
  guest::Config cfg{.Tmp = s.tmp, .User = s.user, .Home = "/usr/" + s.user, .Display = !s.terminal};
  if (cfg.Tmp.empty() && !s.argv.empty()) {
    Result<std::string> tmp = maketemp();
    if (!tmp) return tmp.err();
    cfg.Tmp = *tmp;
  }

  auto tree = openroot(s.root);
  if (!tree) return tree.err();
  cfg.FS = *tree;
  if (!cfg.FS) {
    if (!s.usr.empty())
      return Err("-usr is not for a folder as root, which holds the homes itself");
    cfg.Root = s.root;
  } else {
    cfg.Usr = s.usr;
    if (cfg.Usr.empty()) {
      Result<std::string> data = datadir();
      if (!data) return data.err();
      cfg.Usr = *data + "/usr";
    }
    if (Err err = makehome(*cfg.FS, cfg.Usr, s.user)) return base::wrap("home", err);
  }

  kern::coresetup();
  guest::coresetup();
  kern::Eve = s.user;
  kern::Init();
  base::after({}, [] {});  // the timers' task begins where its failure can be told
  // Never given up: other processes may run until the program has ended, and closing
  // a file may wait for one of them.
  static auto* first = new std::shared_ptr<kern::Proc>;
  *first = kern::Procinit0();
  Atend unbind{[] { kern::Setproc(nullptr); }};
  if (!s.terminal) openscreen(s.user);
  Atend stopdevices{startdevices(s.user)};

  if (Err err = guest::Boot(cfg)) return err;
  if (Err err = openconsole()) return err;
  if (s.argv.empty()) return runprogram("/bin/rc", {"rc", "#//boot/bootrc"}, s.terminal);

  if (!s.terminal)
    if (Err err = startkeyboard()) return err;
  std::vector<std::string> argv = s.argv;
  argv[0] = base::basename(argv[0]);
  return runprogram(s.argv[0], std::move(argv), s.terminal);
} catch (const std::system_error& e) {
  return base::wrap("cannot start a task", Err(base::hosterror(e.code().value())));
}
