#include "pkg/kern/files_test.h"

namespace kern {
namespace {

using Meeting = KernTest;

void awaitstate(Proc& p, ProcState state) {
  while (p.State != state) std::this_thread::yield();
}

TEST_F(Meeting, PartnersSwapValues) {
  uint64_t got[2] = {};
  {
    Process a([&] { got[0] = ok(Sysrendezvous(1, 10)); });
    Process b([&] { got[1] = ok(Sysrendezvous(33, 20)); });  // the same chain, another tag
    awaitstate(*a.proc, Rendezvous);
    awaitstate(*b.proc, Rendezvous);
    EXPECT_EQ(ok(Sysrendezvous(33, 2)), 20u);
    EXPECT_EQ(ok(Sysrendezvous(1, 1)), 10u);
  }
  EXPECT_EQ(got[0], 1u);
  EXPECT_EQ(got[1], 2u);
}

TEST_F(Meeting, NotesEndItAndAQuiesceFailsIt) {
  for (bool note : {true, false}) {
    SCOPED_TRACE(note ? "a note" : "only a quiesce");
    Sysresult<uint64_t> r;
    {
      Process a([&] { r = Sysrendezvous(1, 10); });
      awaitstate(*a.proc, Rendezvous);
      a.proc->Quiesce = true;
      if (note)
        Procinterrupt(*a.proc);
      else
        procintr(*a.proc);
    }
    EXPECT_EQ(r.Value, ~uint64_t(0));
    EXPECT_EQ(r.Error.text(), note ? "" : Eintr);
  }
}

// Whenever a note comes, before the process queues itself or after, it ends the wait.
TEST_F(Meeting, NoNoteIsMissed) {
  std::atomic<int> begun = 0, rounds = 100000;
  Process a([&] {
    for (int i = 1; i <= rounds; ++i) {
      begun = i;
      ASSERT_EQ(ok(Sysrendezvous(5, 1)), ~uint64_t(0));
    }
  });
  const Enough enough;
  for (int i = 1; i <= rounds; ++i) {
    while (begun < i) std::this_thread::yield();
    if (enough) rounds = i;
    Procinterrupt(*a.proc);
  }
}

}  // namespace
}  // namespace kern
