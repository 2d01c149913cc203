#include "pkg/kern/mntrpc.h"

#include <algorithm>
#include <random>

#include "base/bytes.h"
#include "pkg/kern/pgrp.h"
#include "pkg/kern/script_test.h"

namespace kern {
namespace {

using namespace script;

// What the server gives for a read of a fid.
std::string ask(Chan& c, uint32_t fid) {
  Mntreply r = mountcall(c, {.Type = fcall::Tread, .Fid = fid, .Count = 100});
  std::string out(r.Count, 0);
  out.resize(size_t(Readblist(r.B.get(), base::bytesof(out), 0)));
  return out;
}
std::string file(uint64_t fid) { return "file " + std::to_string(fid); }

class Mntrpc : public ScriptTest {
 protected:
  std::unique_ptr<Caller> asking(uint32_t fid) {
    return std::make_unique<Caller>([this, fid] { return ask(*root, fid); });
  }
};

TEST_F(Mntrpc, AgreesOnAVersion) {
  const Data good = text("9P2000");
  const std::pair<Data, std::string> cases[] = {
      {message(101, 0xFFFF, le(255, 4) + good), "nonsense value of msize in fversion"},
      {message(101, 0xFFFF, le(40000, 4) + good), "server tries to increase msize in fversion"},
      {message(101, 0xFFFF, le(8192, 4) + text("9P2000.u")), "bad 9P version returned from server"},
      {message(107, 0xFFFF, text("go away")), "go away"},
      {message(105, 0xFFFF, qid(0x80, 0)), "unexpected reply type in fversion"},
      {message(101, 0xFFFF, le(8192, 4) + good) + Data{1}, "bad fversion conversion on reply"},
  };
  for (auto& [answer, error] : cases) {
    Caller c([&] {
      Mntattach(*client, nullptr, "", 0);
      return "mounted";
    });
    Request r = next();
    EXPECT_EQ(r.type, 100);
    EXPECT_EQ(r.tag, 0xFFFFu);
    EXPECT_EQ(r.body, le(32792, 4) + good);
    send(answer);
    EXPECT_EQ(c.result(), error);
  }
}

TEST_F(Mntrpc, AttachesManyTimes) {
  mount(8192);
  EXPECT_EQ(Mntmsize(*root), 8192u);
  ChanRef other;
  Caller c([&] {
    up->User = "glenda";
    other = Mntattach(*client, nullptr, "spec", MCACHE);
  });
  Request r = next();
  EXPECT_EQ(r.type, 104) << "the version is agreed on once";
  EXPECT_EQ(Data(r.body.begin() + 4, r.body.end()),
            le(0xFFFFFFFF, 4) + text("glenda") + text("spec"));
  reply(r, qid(0x80, 5));
  EXPECT_EQ(c.result(), "");
  EXPECT_EQ(number(r.body, 0, 4), uint64_t(other->Fid));
  EXPECT_EQ(other->Qid.Path, 5u);
  EXPECT_NE(other->Dev, root->Dev);
  EXPECT_TRUE(other->Flag & CCACHE);
  EXPECT_EQ(errorof([&] { Mntattach(*client, client.get(), "", 0); }), "inappropriate use of fd");
  server.reset();
}

TEST_F(Mntrpc, AnswersMayComeInAnyOrderAndShape) {
  constexpr uint32_t kMany = 40;
  mount();
  for (size_t piece : {100000, 50, 3}) {
    SCOPED_TRACE(fmt::format("{} bytes at a time", piece));
    std::vector<std::unique_ptr<Caller>> callers;
    for (uint32_t i = 0; i < kMany; i++) callers.push_back(asking(i));

    std::vector<Request> requests;
    for (uint32_t i = 0; i < kMany; i++) requests.push_back(next());
    std::ranges::sort(requests, std::greater(), &Request::tag);
    EXPECT_EQ(std::ranges::adjacent_find(requests, {}, &Request::tag), requests.end());
    EXPECT_GT(requests.back().tag, 0u);

    Data all = message(117, 60000, counted("nobody asked for this"));
    for (const Request& r : requests)
      all = std::move(all) + message(117, r.tag, counted(file(number(r.body, 0, 4))));
    for (size_t at = 0; at < all.size(); at += piece)
      send(
          Data(all.begin() + int64_t(at), all.begin() + int64_t(std::min(at + piece, all.size()))));
    for (uint32_t i = 0; i < kMany; i++) EXPECT_EQ(callers[i]->result(), file(i));
  }
}

// A server has a file that another member of the union has, too. What a program wants to do
// with the first must not happen to the second.
TEST_F(Mntrpc, ANoteInALookUpFindsNoOtherFile) {
  mount();
  up->Egrp = Newegrp();
  put("#e/x", "kept");
  ok(Sysbind("#e", "/mnt", MREPL | MCREATE));
  Cmount(*root, *Namec("/mnt", Amount), MBEFORE, {});
  const std::pair<const char*, Sysint (*)()> calls[] = {
      {"open", [] { return Sysopen("/mnt/x", OREAD); }},
      {"create", [] { return Syscreate("/mnt/x", OWRITE, 0666); }},
      {"remove", [] { return Sysremove("/mnt/x"); }}};
  for (auto [what, call] : calls) {
    SCOPED_TRACE(what);
    Caller c([call] { return call().Error.text(); });
    EXPECT_EQ(next().type, 110);
    Procinterrupt(c.proc());
    reply(next());
    EXPECT_EQ(c.result(), "interrupted: '/mnt/x'");
  }
  EXPECT_EQ(get("#e/x"), "kept");
  server.reset();
}

TEST_F(Mntrpc, NotesFlushRequests) {
  mount();
  for (bool answered : {true, false}) {
    SCOPED_TRACE(answered ? "answered" : "unanswered");
    auto c = asking(1);
    Request read = next();
    Procinterrupt(c->proc());
    Request flush = next();
    EXPECT_EQ(flush.type, 108);
    EXPECT_EQ(flush.body, le(read.tag, 2));
    Procinterrupt(c->proc());
    Request again = next();
    EXPECT_EQ(again.body, le(read.tag, 2)) << "each flush names the request";
    EXPECT_NE(again.tag, flush.tag);

    if (answered) reply(read, counted("in time"));
    reply(flush);
    reply(again);
    EXPECT_EQ(c->result(), answered ? "in time" : "interrupted");
  }
}

TEST_F(Mntrpc, ANoteLeavesWhatHasComeOfAReply) {
  mount();
  auto reader = asking(1);
  Request read = next();
  auto other = asking(2);
  Request second = next();

  const Data both =
      message(117, read.tag, counted("one")) + message(117, second.tag, counted("two"));
  send(Data(both.begin(), both.begin() + 9));
  Procinterrupt(reader->proc());
  Request flush = next();
  send(Data(both.begin() + 9, both.end()));
  reply(flush);
  EXPECT_EQ(reader->result(), "one");
  EXPECT_EQ(other->result(), "two");
}

// A process that is being put to rest leaves at once. The tag of its request
// stays taken until the server has seen the flush.
TEST_F(Mntrpc, RestingProcessesDoNotWait) {
  mount();
  auto c = asking(1);
  Request read = next();
  Procinterrupt(c->proc());
  Request flush = next();
  c->proc().Quiesce = true;
  procintr(c->proc());
  EXPECT_EQ(c->result(), "interrupted");

  auto tagofnext = [&](const Data& before) {
    auto other = asking(2);
    Request r = next();
    if (!before.empty()) send(before);
    reply(r, counted("fine"));
    EXPECT_EQ(other->result(), "fine");
    return r.tag;
  };
  EXPECT_NE(tagofnext({}), read.tag);
  EXPECT_NE(tagofnext(message(117, read.tag, counted("late"))), read.tag);
  EXPECT_NE(tagofnext(message(109, flush.tag, {})), read.tag);
  EXPECT_EQ(tagofnext({}), read.tag);
}

TEST_F(Mntrpc, ABadReplyFailsItsOwnRequestOnly) {
  mount();
  for (const Data& bad : {counted("x") + Data{1}, le(100, 4) + raw("short"), Data{}}) {
    for (bool first : {true, false}) {  // the reader's request, or the other one
      SCOPED_TRACE(fmt::format("{} bytes, {}", bad.size(), first ? "the first" : "the other"));
      auto a = asking(1);
      Request ra = next();
      auto b = asking(2);
      Request rb = next();
      send(message(bad.size() == 6 ? 113 : 117, (first ? ra : rb).tag, bad));
      reply(first ? rb : ra, counted("good"));
      EXPECT_EQ(a->result(), first ? "mount rpc error" : "good");
      EXPECT_EQ(b->result(), first ? "good" : "mount rpc error");
    }
  }
  auto c = asking(1);
  Request r = next();
  send(message(119, r.tag, le(5, 4)));  // an answer to a write
  EXPECT_EQ(c->result(), "mount rpc error");
  c = asking(1);
  fail(next(), "no such thing");
  EXPECT_EQ(c->result(), "no such thing");
}

// After any end of the conversation nobody waits, and nobody waits later.
class MntrpcEnd : public Mntrpc, public testing::WithParamInterface<int> {};

TEST_P(MntrpcEnd, FailsAllRequests) {
  mount();
  std::vector<std::unique_ptr<Caller>> callers;
  for (uint32_t i = 0; i < 10; i++) callers.push_back(asking(i));
  Request r;
  for (uint32_t i = 0; i < 10; i++) r = next();
  const Data whole = message(117, r.tag, counted("the last one's answer"));
  switch (GetParam()) {
    case 0:
      send(le(3, 4) + raw("what is this?"));
      break;
    case 1:
      send(le(0x80000000, 4) + raw("a long story"));
      break;
    case 2:
      send(Data(whole.begin(), whole.begin() + 12));
      server.reset();
      break;
    case 3:
      server.reset();
      break;
  }
  for (auto& c : callers) {
    std::string error = c->result();
    EXPECT_TRUE(error == "mount rpc error" || error == "i/o on hungup channel") << error;
  }
  EXPECT_NE(asking(1)->result(), file(1));
}
INSTANTIATE_TEST_SUITE_P(Ways, MntrpcEnd, testing::Range(0, 4));

// Everything at once: many processes, answers in random order, notes at any time.
TEST_F(Mntrpc, KeepsAnswersApartUnderNotes) {
  constexpr uint32_t kProcs = 8, kRounds = 300, kLast = 1000000;
  mount();
  std::atomic<int> running = kProcs, answered = 0;
  const Enough enough;
  std::vector<std::unique_ptr<Caller>> callers;
  for (uint32_t i = 0; i < kProcs; i++)
    callers.push_back(std::make_unique<Caller>([&, i]() -> std::string {
      for (uint32_t fid = i * kRounds; fid < (i + 1) * kRounds && !enough; fid++) {
        std::string got;
        base::Err err = Waserrorfn([&] { got = ask(*root, fid); });
        if (err ? err.text() != Eintr : got != file(fid)) return "wrong: " + got + err.text();
        answered += !err;
      }
      running--;
      return "";
    }));
  callers.push_back(std::make_unique<Caller>([&] {
    while (running > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return ask(*root, kLast);
  }));

  // Notes also get the processes on that the server has forgotten.
  std::jthread notes([&] {
    std::mt19937 random(1);
    while (running > 0) {
      Procinterrupt(callers[random() % kProcs]->proc());
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 200));
    }
  });

  std::mt19937 random(2);
  std::vector<Request> pending;
  for (;;) {
    Request r = next();
    if (r.type == 108) {
      std::erase_if(pending, [&](const Request& p) { return p.tag == number(r.body, 0, 2); });
      reply(r);
    } else {
      pending.push_back(r);
      if (number(r.body, 0, 4) == kLast) break;
    }
    while (!pending.empty() && random() % 4) {
      std::swap(pending[random() % pending.size()], pending.back());
      reply(pending.back(), counted(file(number(pending.back().body, 0, 4))));
      pending.pop_back();
    }
  }
  reply(pending.back(), counted(""));
  notes.join();
  for (auto& c : callers) EXPECT_EQ(c->result(), "");
  EXPECT_GT(answered, 0);
}

}  // namespace
}  // namespace kern
