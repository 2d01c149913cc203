// How kernel processes begin and end.

#include <future>

#include "pkg/kern/kern_test.h"
#include "pkg/kern/pgrp.h"
#include "pkg/kern/print.h"

namespace kern {
namespace {

class Processes : public KernTest {};

TEST_F(Processes, ShareTheirMakersWorld) {
  up->User = "glenda";
  std::promise<std::string> seen;
  auto p = Kproc(std::string(28, 'n'), [&] {
    std::string name = Namec("/boot", Atodir)->Path->S;
    seen.set_value(up->Text + " " + up->User + " " + name);
  });
  EXPECT_EQ(p->Pid, up->Pid + 1);
  EXPECT_EQ(seen.get_future().get(), std::string(23, 'n') + "... glenda /boot");
}

TEST_F(Processes, AnErrorEndsOnlyItsProcess) {
  auto p = Kproc("failing", [] { Error(Enonexist); });
  std::weak_ptr<Proc> alive = p;
  p.reset();
  while (!alive.expired()) std::this_thread::yield();
  EXPECT_NE(kmesg().find("kproc failing: unhandled error: file does not exist\n"),
            std::string::npos);
}

TEST_F(Processes, LeaveTasksToTheHost) {
  std::promise<void> end;
  std::shared_future<void> ended = end.get_future().share();
  auto start = [&] { Kproc("one of many", [ended] { ended.wait(); }); };
  base::Err err = Waserrorfn([&] {
    for (int i = 0; i < 4000; i++) start();
  });
  EXPECT_EQ(err.text(), "no free processes");
  end.set_value();
  while (Waserrorfn(start)) std::this_thread::yield();
}

// Its last files are closed while it still has its own environment, where one is removed.
TEST_F(Processes, CloseTheirFilesInTheirOwnWorld) {
  setenv("kproc_test", "the host's", 1);
  EgrpRef own = Newegrp();
  std::weak_ptr<Proc> alive = Kproc("leaving", [&] {
    up->Egrp = own.share();
    up->Fgrp = Dupfgrp(nullptr);
    EXPECT_FALSE(Syscreate("#e/kproc_test", OWRITE | ORCLOSE, 0666).Error);
  });
  while (!alive.expired()) std::this_thread::yield();
  EXPECT_EQ(own->Count, 1);
  EXPECT_TRUE(own->Ent.empty());
  EXPECT_STREQ(getenv("kproc_test"), "the host's");
}

TEST_F(Processes, ExitFromAnyDepthUnwindsBeforeTheGroupsGo) {
  struct Guard {
    std::promise<bool>& intact;
    ~Guard() { intact.set_value(up->Pgrp && up->Fgrp && up->Slash); }
  };
  std::promise<bool> intact;
  auto p = Kproc("leaving", [&] {
    Guard guard{intact};
    try {
      Pexit();
    } catch (const Kerror&) {
    } catch (const std::exception&) {
    }
  });
  EXPECT_TRUE(intact.get_future().get());
  std::weak_ptr<Proc> alive = p;
  while (alive.use_count() > 1) std::this_thread::yield();
  std::scoped_lock lock(p->Grplk);
  EXPECT_FALSE(p->Pgrp || p->Rgrp || p->Fgrp || p->Slash || p->Dot);
}

}  // namespace
}  // namespace kern
