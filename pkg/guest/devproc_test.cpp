// Real guest programs, watched and ordered about through their files.

#include "pkg/guest/boot.h"
#include "pkg/guest/guest_test.h"
#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/net_test.h"

namespace guest {
namespace {

using namespace kern;
using namespace std::chrono_literals;

class ProcFiles : public GuestTest {
 protected:
  static void SetUpTestSuite() {
    GuestTest::SetUpTestSuite();
    kern::coresetup();
    guest::coresetup();
  }

  // A program that is in this system call.
  Running reach(const char* scene, std::string_view call = "Sleep") {
    Running p = start({"scenes", scene});
    while (p.proc->psstate.load() != call) std::this_thread::yield();
    return p;
  }

  static std::string file(const Running& p, std::string_view name) {
    return fmt::format("#p/{}/{}", p.proc->Pid, name);
  }
  // The error of an order, or nothing.
  static std::string tell(const Running& p, std::string_view name, std::string_view text) {
    int64_t fd = ok(Sysopen(file(p, name), OWRITE));
    std::string error = Syswrite(fd, bytes(text)).Error.text();
    ok(Sysclose(fd));
    return error;
  }
  static void end(Running& p) {
    EXPECT_EQ(tell(p, "ctl", "kill"), "");
    EXPECT_EQ(p.status.get(), "sys: killed");
  }
};

TEST_F(ProcFiles, EachProcessIsADirectory) {
  Running a = reach("blockedsleep"), b = reach("blockedsleep");
  EXPECT_EQ(list("#p"), fmt::format("{} {}", a.proc->Pid, b.proc->Pid));
  for (std::string name : {"0{}", "+{}", "{}x", "-{}"})
    EXPECT_EQ(refused("#p/" + fmt::format(fmt::runtime(name), a.proc->Pid), OREAD),
              "file does not exist")
        << name;

  int64_t dir = ok(Sysopen(file(a, ""), OREAD));
  std::string all;
  for (const Dir& d : kern::entries(dir)) all += fmt::format("{} {:o} ", d.Name, d.Mode);
  EXPECT_EQ(all,
            "args 660 ctl 640 fd 444 note 640 noteid 664 notepg 640 ns 444 ppid 444 segment 444 "
            "status 444 text 640 wait 440 ");
  ok(Sysclose(dir));

  for (const char* name : {"fd", "ns", "ppid", "segment", "status", "text"})
    EXPECT_EQ(refused(file(a, name), OWRITE), "permission denied") << name;
  EXPECT_EQ(refused(file(a, "notepg"), OREAD), "permission denied");
  int64_t status = ok(Sysopen(file(a, "status"), OREAD));
  end(a);
  uint8_t buf[10];
  EXPECT_EQ(failed(Sysread(status, buf)), "process exited");
  ok(Sysclose(status));
  EXPECT_EQ(refused(file(a, "status"), OREAD), "file does not exist");
  end(b);
}

TEST_F(ProcFiles, AreAllListedWhileOthersEnd) {
  Running a = reach("blockedsleep"), b = reach("blockedsleep"), c = reach("blockedsleep");
  int64_t dir = ok(Sysopen("#p", OREAD));
  uint8_t first[100];  // with room for one
  const int64_t n = ok(Sysread(dir, first));
  Dir d;
  EXPECT_EQ(fcall::ConvM2D(Bytes(first).first(size_t(n)), d), n);
  EXPECT_EQ(d.Name, std::to_string(a.proc->Pid));
  end(a);
  EXPECT_EQ(names(kern::entries(dir)), fmt::format("{} {}", b.proc->Pid, c.proc->Pid));
  EXPECT_EQ(ok(Sysseek(dir, 0, 0)), 0);
  end(b);
  EXPECT_EQ(names(kern::entries(dir)), std::to_string(c.proc->Pid));
  ok(Sysclose(dir));
  end(c);
}

TEST_F(ProcFiles, TellOfTheProcess) {
  Running p = reach("blockedsleep");
  int64_t pid = p.proc->Pid;
  EXPECT_EQ(get(file(p, "ctl")), fmt::format("{:11} ", pid));
  EXPECT_EQ(get(file(p, "noteid")), fmt::format("{:11} ", pid));
  EXPECT_EQ(get(file(p, "ppid")), "          0 ");
  EXPECT_EQ(get(file(p, "note")), "");
  EXPECT_EQ(get(file(p, "text")).size(), get("/boot/scenes").size());

  EXPECT_EQ(get(file(p, "args")), "scenes blockedsleep");
  EXPECT_EQ(tell(p, "args", "having a nap\n\n"), "");
  EXPECT_EQ(get(file(p, "args")), "scenes [having a nap]");
  EXPECT_EQ(tell(p, "args", "\n"), "");
  EXPECT_EQ(get(file(p, "args")), "scenes blockedsleep");

  std::string status = get(file(p, "status"));
  EXPECT_EQ(status.size(), 28u + 28 + 11 + 9 * 12 + 1);
  EXPECT_TRUE(status.starts_with(fmt::format("{:<27} {:<27} Sleep       ", "scenes", up->User)));
  EXPECT_TRUE(status.ends_with("          10          10\n"));
  std::string segments = get(file(p, "segment"));
  EXPECT_TRUE(segments.starts_with("Text   R      1000 ")) << segments;
  EXPECT_EQ(std::ranges::count(segments, '\n'), 3);
  end(p);
}

TEST_F(ProcFiles, DescriptorsAndNameSpaceComeByLines) {
  ok(Sysbind("#c", "/dev", MREPL));
  ok(Sysbind("/boot", "/n", MBEFORE | MCREATE));
  Running p = reach("blockedsleep");
  int64_t fd = ok(Sysopen(file(p, "ns"), OREAD));
  for (std::string_view part :
       {"bind  #c /", "dev\n", "bind  /n /", "n\n", "bind -bc /", "boot /n\n", "cd /\n", ""})
    EXPECT_EQ(readsome(fd, 10), part);
  EXPECT_EQ(readsome(fd, 100, 26), "bind -bc /boot /n\n");
  EXPECT_EQ(readsome(fd, 100, 3), "d  #c /dev\n");
  ok(Sysclose(fd));

  fd = ok(Sysopen(file(p, "fd"), OREAD));
  EXPECT_EQ(readsome(fd), "/\n");
  EXPECT_TRUE(readsome(fd).starts_with("  1 rw |    "));
  EXPECT_EQ(readsome(fd), "");
  ok(Sysclose(fd));
  end(p);

  p = reach("blockedfile", "Pread");
  fd = ok(Sysopen(file(p, "ns"), OREAD));
  std::string all;
  for (std::string line; !(line = readsome(fd)).empty();) all += line;
  EXPECT_TRUE(all.ends_with("\nmount  #|/data /mnt\ncd /\n")) << all;
  ok(Sysclose(fd));
  end(p);
  ok(Sysunmount("", "/dev"));
  ok(Sysunmount("", "/n"));
}

TEST_F(ProcFiles, CtlClosesDescriptors) {
  for (std::string_view order : {"close 1", "closefiles"}) {
    Running p = reach("blockedsleep");
    EXPECT_EQ(tell(p, "ctl", "close 7"), "");
    EXPECT_EQ(tell(p, "ctl", "close -1"), "");
    EXPECT_EQ(tell(p, "ctl", "pri 10"), "");
    for (std::string_view wrong : {"", "close", "close 1 2", "stop"})
      EXPECT_EQ(tell(p, "ctl", wrong), "bad process or channel control request") << wrong;
    EXPECT_EQ(tell(p, "ctl", "close one"), "bad arg in system call");
    EXPECT_EQ(tell(p, "ctl", order), "");
    EXPECT_EQ(p.readall(), "");  // the pipe's other end is closed
    EXPECT_EQ(get(file(p, "fd")), "/\n");
    end(p);
  }
}

TEST_F(ProcFiles, NotesReachTheProcessOrItsGroup) {
  std::string longest(127, 'n');
  Running a = reach("blockedsleep");
  EXPECT_EQ(tell(a, "note", longest + "n"), "read or write too large");
  EXPECT_EQ(tell(a, "note", longest), "");
  EXPECT_EQ(a.status.get(), longest);

  a = reach("blockedsleep");
  Running b = reach("blockedsleep"), c = reach("blockedsleep");
  for (std::string_view wrong : {"0", "-3", "x", ""})
    EXPECT_EQ(tell(b, "noteid", wrong), "bad arg in system call");
  EXPECT_EQ(tell(b, "noteid", "99999999"), "permission denied");
  EXPECT_EQ(tell(b, "noteid", fmt::format(" {}\n", a.proc->Pid)), "");
  EXPECT_EQ(get(file(b, "noteid")), get(file(a, "noteid")));
  EXPECT_EQ(tell(c, "noteid", std::to_string(a.proc->Pid)), "");
  EXPECT_EQ(tell(c, "noteid", std::to_string(c.proc->Pid)), "");
  EXPECT_EQ(tell(a, "notepg", std::string_view("hangup\0more", 11)), "");
  EXPECT_EQ(a.status.get(), "hangup");
  EXPECT_EQ(b.status.get(), "hangup");
  end(c);
}

TEST_F(ProcFiles, WaitTellsOfChildren) {
  EXPECT_EQ(play("ownwait"), "");

  // Another process waits for a record, then for one that never comes.
  for (bool killed : {true, false}) {
    Running p = reach("family");
    for (int64_t pid : pids()) {
      int64_t parent = pid == p.proc->Pid ? 0 : p.proc->Pid;
      EXPECT_EQ(get(fmt::format("#p/{}/ppid", pid)), fmt::format("{:11} ", parent));
      EXPECT_EQ(kern::Parentpid(*lookproc(pid)->Kp), parent);
    }
    int64_t fd = ok(Sysopen(file(p, "wait"), OREAD));
    std::promise<std::string> record;
    std::string error;
    {
      Process reader([&] {
        record.set_value(readsome(fd));
        uint8_t buf[100];
        error = failed(Sysread(fd, buf));
      });
      auto told = record.get_future();
      EXPECT_EQ(told.wait_for(20ms), std::future_status::timeout);
      ok(Syswrite(p.output, bytes("bored")));
      std::string text = told.get();
      EXPECT_TRUE(text.ends_with(": bored'")) << text;
      std::this_thread::sleep_for(20ms);
      if (killed)
        end(p);
      else
        Procinterrupt(*reader.proc);
    }
    EXPECT_EQ(error, killed ? "process exited" : "interrupted");
    ok(Sysclose(fd));
    if (!killed) end(p);
  }
}

TEST_F(ProcFiles, KillEndsADial) {
  Silentpeer peer;
  Running p = reach("blockeddial", "Pread");
  ok(Syswrite(p.output, bytes(fmt::format("connect 127.0.0.1!{}", peer.port))));
  while (p.proc->psstate.load() != std::string_view("Pwrite")) std::this_thread::yield();
  std::this_thread::sleep_for(10ms);
  end(p);
  EXPECT_EQ(get("#I/tcp/0/status"), "tcp/0 0 Closed \n");
}

TEST_F(ProcFiles, KillEndsAPhoto) {
  static auto &asked = *new base::Event, &answered = *new base::Event;
  struct Camera : Devicefs {
    bool Knows(std::string_view) const override { return true; }
    std::vector<Devicefile> Files(std::string_view) override { return {{"cam0.jpg", 0444}}; }
    base::Result<std::shared_ptr<Devicehandle>> Open(std::string_view, int) override {
      asked.set();
      answered.wait();
      return base::Err("camera timed out");
    }
  };
  Setdevicefs(std::make_shared<Camera>());
  Running p = start({"scenes", "blockedphoto"});
  asked.wait();
  end(p);
  answered.set();
  Setdevicefs(nullptr);
}

TEST_F(ProcFiles, CanBeReadWhileProcessesComeAndGo) {
  std::atomic<bool> over = false;
  {
    auto read = [&] {
      while (!over)
        for (const std::string name :
             {"args", "fd", "noteid", "ns", "ppid", "segment", "status", "text"})
          for (int64_t pid : pids()) {
            int64_t fd = Sysopen(fmt::format("#p/{}/{}", pid, name), OREAD).Value;
            uint8_t buf[200];
            while (fd >= 0 && Sysread(fd, buf).Value > 0 && name != "text") continue;
            if (fd >= 0) ok(Sysclose(fd));
          }
    };
    Process one(read), other(read);
    for (int i = 0; i < 5; i++) EXPECT_EQ(play("processes"), "");
    over = true;
  }
}

}  // namespace
}  // namespace guest
