#include "pkg/kern/script_test.h"

namespace kern {
namespace {

using namespace script;

const Data kFile = qid(0, 7);

// A packed entry, as a server writes it.
Data entry(std::string_view name) {
  Data rest = le('X', 2) + le(9, 4) + kFile + le(0644, 4) + le(1, 4) + le(2, 4) + le(3, 8) +
              text(name) + text("me") + text("us") + text("me");
  return le(rest.size(), 2) + rest;
}

class Devmnt : public ScriptTest {
 protected:
  Devmnt() { mount(); }

  // Runs one operation, and the server's answer to each of its requests.
  template <class Op>
  std::string run(Op op, std::function<void(const Request&)> answer, int requests = 1) {
    Caller c(op);
    while (requests-- > 0) answer(next());
    return c.result();
  }
  template <class Op>
  std::string quick(Op op, const Data& body) {
    return run(op, [&](const Request& r) {
      last = r;
      reply(r, body);
    });
  }

  // A file of the server, opened like this.
  ChanRef open(const Data& id, uint32_t iounit, int omode = OREAD) {
    ChanRef c;
    quick([&] { c = Device(*root).Walk(*root, {})->Clone.share(); }, le(0, 2));
    EXPECT_EQ(quick([&] { c = Device(*c).Open(std::move(c), omode); }, id + le(iounit, 4)), "");
    return c;
  }
  void close(ChanRef c) {
    const int fid = c->Fid;
    quick([&] { c.reset(); }, {});
    EXPECT_EQ(last.type, 120);
    EXPECT_EQ(last.body, le(uint64_t(fid), 4));
  }

  Request last;
};

TEST_F(Devmnt, Walks) {
  const std::string_view texts[17] = {"a", "b", "c"};
  const Names names = texts;
  struct Case {
    size_t names;
    uint16_t qids;
    const char* result;
  };
  const Case cases[] = {{3, 3, "3 clone"},
                        {3, 2, "2"},
                        {3, 0, "file does not exist"},
                        {3, 4, "too many QIDs returned by walk"},
                        {0, 0, "0 clone"},
                        {16, 16, "16 clone"}};
  for (const Case& test : cases) {
    SCOPED_TRACE(test.result);
    Data qids = le(test.qids, 2);
    for (int i = 1; i <= test.qids; i++) qids = std::move(qids) + qid(0x80, uint64_t(i));
    std::optional<Walkqid> w;
    EXPECT_EQ(quick(
                  [&]() -> std::string {
                    w = Device(*root).Walk(*root, names.first(test.names));
                    if (!w) return up->Errstr;
                    return std::to_string(w->Nqid) + (w->Clone ? " clone" : "");
                  },
                  qids),
              test.result);
    EXPECT_EQ(last.type, 110);
    EXPECT_EQ(number(last.body, 8, 2), test.names);
    if (!w || !w->Clone) continue;  // the next request would be a clunk of what never was
    EXPECT_EQ(w->Clone->Qid.Path, test.qids);
    close(std::move(w->Clone));
  }
  EXPECT_EQ(errorof([&] { Device(*root).Walk(*root, names); }), "devmnt: too many name elements");

  EXPECT_EQ(run([&] { return Device(*root).Walk(*root, names.first(1)) ? "" : up->Errstr; },
                [&](const Request& r) { fail(r, "it is not here"); }),
            "it is not here");
}

TEST_F(Devmnt, OpensWithinTheMessageSize) {
  const std::pair<uint32_t, uint32_t> cases[] = {{0, 32768}, {100000, 32768}, {8192, 8192}};
  for (auto [offered, used] : cases) {
    ChanRef c = open(kFile, offered, OEXEC);
    EXPECT_EQ(last.body[4], 3);
    EXPECT_EQ(c->Iounit, used) << offered;
    EXPECT_EQ(c->Mode, OREAD);
    EXPECT_EQ(c->Qid.Path, 7u);
    close(std::move(c));
  }
}

TEST_F(Devmnt, SplitsTransfers) {
  ChanRef c = open(kFile, 0, ORDWR);
  std::vector<uint8_t> buf(100000);
  std::vector<uint64_t> counts;

  auto answer = [&](const Request& r) {
    const uint64_t count = number(r.body, 12, 4);
    EXPECT_EQ(number(r.body, 4, 8), 5 + 32768 * counts.size());
    counts.push_back(count);
    if (r.type == 116)
      reply(r, le(count, 4) + Data(count, uint8_t(counts.size())));
    else
      reply(r, le(count, 4));
  };
  const std::vector<uint64_t> want = {32768, 32768, 32768, 1696};
  EXPECT_EQ(run([&] { return Device(*c).Read(*c, buf, 5); }, answer, 4), "100000");
  EXPECT_EQ(counts, want);
  EXPECT_EQ(buf[32767], 1);
  EXPECT_EQ(buf[32768], 2);
  EXPECT_EQ(buf[99999], 4);
  counts.clear();
  EXPECT_EQ(run([&] { return Device(*c).Write(*c, buf, 5); }, answer, 4), "100000");
  EXPECT_EQ(counts, want);

  // What has come counts, though the next request fails.
  counts.clear();
  auto once = [&](const Request& r) { counts.empty() ? answer(r) : fail(r, "no more"); };
  EXPECT_EQ(run([&] { return Device(*c).Read(*c, buf, 5); }, once, 2), "32768");

  // One that comes short is the last; even nothing is asked for.
  EXPECT_EQ(quick([&] { return Device(*c).Read(*c, buf, 0); }, counted("abc")), "3");
  EXPECT_EQ(quick([&] { return Device(*c).Write(*c, buf, 0); }, le(10, 4)), "10");
  EXPECT_EQ(quick([&] { return Device(*c).Read(*c, {}, 0); }, counted("")), "0");
  close(std::move(c));
}

TEST_F(Devmnt, EntriesCarryOurDevice) {
  auto check = [&](Bytes packed, std::string_view name) {
    Dir d;
    fcall::ConvM2D(packed, d);
    EXPECT_EQ(d.Name, name);
    EXPECT_EQ(d.Type, 'M');
    EXPECT_EQ(d.Dev, root->Dev);
  };
  std::vector<uint8_t> buf(1000);
  auto stat = [&](size_t size) {
    return [&, size] { return Device(*root).Stat(*root, Buffer(buf).first(size)); };
  };
  const Data one = entry("file");
  const Data packed = le(one.size(), 2) + one;
  EXPECT_EQ(quick(stat(1000), packed), std::to_string(one.size()));
  check(buf, "file");
  EXPECT_EQ(quick(stat(10), packed), "2");
  EXPECT_EQ(number(buf, 0, 2), one.size() - 2);
  EXPECT_EQ(quick(stat(1000), le(40, 2) + Data(40, 1)), "malformed stat buffer");
  EXPECT_EQ(errorof([&] { Device(*root).Stat(*root, Buffer(buf).first(1)); }),
            "stat buffer too small");

  ChanRef dir = open(qid(0x80, 3), 0);
  auto list = [&] { return Device(*dir).Read(*dir, buf, 0); };
  Data both = one + entry("other");
  EXPECT_EQ(quick(list, le(both.size(), 4) + both), std::to_string(both.size()));
  check(buf, "file");
  check(Bytes(buf).subspan(one.size()), "other");
  for (size_t extra : {1, 3, 40}) {
    Data cut =
        one + Data(both.begin() + int64_t(one.size()), both.begin() + int64_t(one.size() + extra));
    EXPECT_EQ(quick(list, le(cut.size(), 4) + cut), "invalid directory entry received from server")
        << extra;
  }
  close(std::move(dir));
}

TEST_F(Devmnt, ChangesFiles) {
  ChanRef c;
  quick([&] { c = Device(*root).Walk(*root, {})->Clone.share(); }, le(0, 2));
  const Data fid = le(uint64_t(c->Fid), 4);
  quick([&] { c = Device(*c).Create(std::move(c), "new", OWRITE | OTRUNC, DMAPPEND | 0600); },
        qid(0x40, 8) + le(0, 4));
  EXPECT_EQ(last.type, 114);
  EXPECT_EQ(last.body, fid + text("new") + le(DMAPPEND | 0600, 4) + le(0x11, 1));
  EXPECT_EQ(c->Mode, OWRITE);
  EXPECT_EQ(c->Qid.Path, 8u);

  const Data changed = entry("renamed");
  quick([&] { return Device(*c).Wstat(*c, changed); }, {});
  EXPECT_EQ(last.type, 126);
  EXPECT_EQ(last.body, fid + le(changed.size(), 2) + changed);

  quick([&] { Device(*c).Remove(*c); }, {});
  EXPECT_EQ(last.type, 122);
  EXPECT_EQ(last.body, fid);
  c->Type = 0;
}

// A server that has not answered may still use the number of a fid.
TEST_F(Devmnt, GivesUpFidsInDoubt) {
  ChanRef c = open(kFile, 0);
  Caller closing([&] { Device(*c).Close(*c); });
  const Request clunk = next();
  Procinterrupt(closing.proc());
  reply(next());
  EXPECT_EQ(closing.result(), "interrupted");
  EXPECT_EQ(c->Fid, 0);
  c->Type = 0;

  ChanRef other = open(kFile, 0);
  const int fid = other->Fid;
  server.reset();
  while (errorof([&] { Device(*other).Close(*other); }) != Ehungup) other->Fid = fid;
  EXPECT_EQ(other->Fid, fid);
}

}  // namespace
}  // namespace kern
