// The boot name space.
//
// A root folder of the host is bound on "/" as a shared folder. A root archive is
// served by a 9P server of our own, on one end of a socket pair; the other end is
// posted as /srv/boot, where init finds it again, and mounted on "/".

#include "pkg/guest/boot.h"

#include <sys/socket.h>

#include <cerrno>
#include <filesystem>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/task.h"
#include "base/text.h"
#include "pkg/fs9p/server.h"
#include "pkg/guest/devproc.h"
#include "pkg/guest/guest.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"

std::span<const uint8_t> bootrc();  // the boot script, embedded

namespace guest {

using kern::up;

static constexpr size_t kCache = 64 << 20;  // bytes of files kept by the root's server

void coresetup() {
  if (kern::Devno('p') >= 0) return;
  kern::Devtab.push_back(&procdevtab);
  kern::Parentpid = parentpid;
  auto script = bootrc();
  kern::addbootfile("bootrc", base::textof(script), 0555);
}

// Creates a file with these contents.
static Err writefile(const std::string& name, uint32_t perm, std::string_view text) {
  auto [fd, err] = kern::Syscreate(name, kern::OWRITE, perm);
  if (err) return err;
  err = kern::Syswrite(fd, base::bytesof(text)).Error;
  kern::Sysclose(fd);
  return err;
}

static Err mountFS(std::shared_ptr<fs9p::Tree> tree) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) < 0)
    return Err("mount the root: " + base::hosterror(errno));

  auto server = std::make_shared<fs9p::Server>(std::move(tree), "sys", "sys", kCache);
  setrootfs(server);
  base::spawn("root server", [server, stream = std::make_shared<fs9p::Socket>(ends[0])] {
    server->Serve(*stream);
  }).detach();

  int64_t fd = kern::Lfdfd(ends[1]);
  Err err = fd < 0 ? Err(std::string(kern::Enofd)) : writefile("#s/boot", 0600, std::to_string(fd));
  if (fd >= 0) kern::Sysclose(fd);
  if (err) return base::wrap("post #s/boot", err);

  auto [boot, failed] = kern::Sysopen("#s/boot", kern::ORDWR);
  if (!failed) failed = kern::Sysmount(boot, -1, "/", kern::MREPL, "").Error;
  return failed ? base::wrap("mount the root", failed) : Err();
}

static std::string timezone() {
  for (const char* name : {"/adm/timezone/local", "/adm/timezone/GMT"})
    if (auto text = readfile(name, kern::OREAD)) return std::string(base::textof(*text));
  return "GMT 0 GMT 0\n";
}

Err Boot(const Config& cfg) {
  if (!up) return Err("guest.Boot: not on a kern Proc");
  if (!cfg.User.empty()) kern::Eve = up->User = cfg.User;

  struct Bind {
    std::string src;
    const char* dst;
    int flag;
  };
  std::vector<Bind> binds;
  std::vector<std::pair<const char*, std::string>> env;

  // A host folder, shared, in its place and in the environment.
  auto share = [&](const std::string& folder, const char* dst, int flag,
                   const char* variable) -> Err {
    if (folder.empty()) return {};
    Result<std::string> name = kern::Fsshare(folder);
    if (!name) return name.err();
    binds.push_back({*name, dst, flag});
    env.emplace_back(variable, *name);
    return {};
  };

  if (cfg.FS) {
    if (Err err = mountFS(cfg.FS)) return err;
    env.emplace_back("rootdir", "/root");
  } else if (Err err = share(cfg.Root, "/", kern::MREPL, "rootdir")) {
    return err;
  }
  if (Err err = share(cfg.Usr, "/usr", kern::MBEFORE | kern::MCREATE, "morvane_usr")) return err;
  binds.insert(binds.end(), {{"/arm/bin", "/bin", kern::MREPL},
                             {"/rc/bin", "/bin", kern::MAFTER},
                             {"#c", "/dev", kern::MREPL},
                             {"#d", "/fd", kern::MREPL},
                             {"#p", "/proc", kern::MREPL},
                             {"#s", "/srv", kern::MREPL | kern::MCREATE},
                             {"#e", "/env", kern::MREPL | kern::MCREATE}});
  if (Err err = share(cfg.Tmp, "/tmp", kern::MREPL | kern::MCREATE, "morvane_tmp")) return err;
  if (cfg.Display)
    for (const char* device : {"#i", "#m", "#b", "#N"})
      binds.push_back({device, "/dev", kern::MAFTER});

  // Where the user finds his files on the host.
  std::string home = cfg.Usr.empty() ? cfg.Root + cfg.Home : cfg.Usr + "/" + cfg.User;
  if (!cfg.Usr.empty() || !cfg.Root.empty())
    env.emplace_back("morvane_home", std::filesystem::absolute(home).lexically_normal());

  for (const Bind& b : binds)
    if (Err err = kern::Sysbind(b.src, b.dst, b.flag).Error)
      return base::wrap(fmt::format("bind {} {}", b.src, b.dst), err);

  {
    kern::EgrpRef old = kern::Newegrp();
    std::lock_guard lock(up->Grplk);
    std::swap(old, up->Egrp);
  }
  kern::Sysname = cfg.Sysname.empty() ? "Morvane" : cfg.Sysname;
  env.insert(env.end(), {{"timezone", timezone()},
                         {"user", cfg.User},
                         {"home", cfg.Home.empty() ? "/" : cfg.Home},
                         {"sysname", kern::Sysname},
                         {"cputype", "arm"},
                         {"objtype", "arm"},
                         {"service", "terminal"}});
  for (const auto& [name, value] : env)
    if (Err err = writefile(fmt::format("/env/{}", name), 0666, value)) return err;
  return {};
}

}  // namespace guest
