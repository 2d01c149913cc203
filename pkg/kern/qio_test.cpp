#include "pkg/kern/qio.h"

#include <random>

#include "base/bytes.h"
#include "pkg/kern/kern_test.h"

namespace kern {
namespace {

using base::bytesof;
std::string textof(const Block* list) {
  std::string text(Blocklen(list), '\0');
  Buffer buf = base::bytesof(text);
  EXPECT_EQ(Readblist(list, buf, 0), int64_t(text.size()));
  return text;
}
BlockRef block(std::string_view text) {
  BlockRef b = Allocb(text.size());
  std::copy(text.begin(), text.end(), b->room().begin());
  b->Wp += text.size();
  return b;
}
std::string read(Queue& q, size_t n) {
  std::string text(n, '\0');
  text.resize(Qread(q, {reinterpret_cast<uint8_t*>(text.data()), n}));
  return text;
}

// The tests' task is a process, and no block may be left over.
class Qio : public testing::Test {
 protected:
  Qio() { Setproc(proc_.get()); }
  ~Qio() override {
    Setproc(nullptr);
    EXPECT_EQ(liveblocks, blocks_);
  }

 private:
  std::shared_ptr<Proc> proc_ = Newproc();
  int64_t blocks_ = liveblocks;
};

TEST_F(Qio, BlocksHaveRoomAroundTheirData) {
  struct {
    int64_t size, lim, rp;
  } cases[] = {{0, 80, 64}, {1, 80, 56}, {8, 88, 64}, {8192, 8272, 64}};
  for (auto& c : cases) {
    BlockRef b = Allocb(c.size);
    EXPECT_EQ(b->Lim, c.lim) << c.size;
    EXPECT_EQ(b->Rp, c.rp) << c.size;
    EXPECT_EQ(b->Wp, c.rp) << c.size;
  }
}

// Random lists, changed in every way, hold what a plain string would.
TEST_F(Qio, BlockListsKeepTheirBytes) {
  std::mt19937 random(1);
  auto upto = [&](size_t n) { return int64_t(random() % (n + 1)); };
  for (int round = 0; round < 3000; round++) {
    std::string text;
    BlockRef list;
    for (int i = upto(4); i >= 0; i--) {
      std::string piece(upto(200), char('a' + upto(25)));
      text = piece + text;
      BlockRef b = block(piece);
      b->Next = std::move(list);
      list = std::move(b);
    }

    int64_t pad = upto(150);
    list = Padblock(std::move(list), pad);
    std::fill_n(list->Base + list->Rp, pad, '#');
    text.insert(0, pad, '#');
    int64_t first = list->length(), tail = upto(150);
    list = Padblock(std::move(list), -tail);
    ASSERT_GE(list->room().size(), size_t(tail));
    std::fill_n(list->Base + list->Wp, tail, '$');
    list->Wp += tail;
    text.insert(first, tail, '$');
    ASSERT_EQ(textof(list.get()), text);

    int64_t from = upto(text.size());
    std::vector<uint8_t> part(upto(300));
    int64_t n = Readblist(list.get(), part, from);
    ASSERT_EQ(std::string(part.begin(), part.begin() + n), text.substr(from, part.size()));

    int64_t pulled = upto(text.size());
    list = Pullupblock(std::move(list), pulled);
    ASSERT_GE(list->length(), pulled);
    ASSERT_EQ(textof(list.get()), text);

    int64_t behind = upto(list->length());
    const int64_t front = list->length() - behind;
    BlockRef rest = splitblock(list, behind);
    ASSERT_EQ(textof(list.get()), text.substr(0, front));
    ASSERT_EQ(textof(rest.get()), text.substr(front));
    list->Next = std::move(rest);

    int64_t cut = upto(text.size() + 10);
    ASSERT_EQ(Pullblock(list, cut), std::min<int64_t>(cut, text.size()));
    ASSERT_EQ(textof(list.get()), text.substr(std::min<size_t>(cut, text.size())));
    ASSERT_EQ(Pullupblock(std::move(list), text.size() + 1), nullptr);
  }
}

TEST_F(Qio, ReadsSplitGatherOrCutByMode) {
  struct {
    int mode;
    std::vector<std::string> written;
    std::vector<std::string> read;  // ten bytes at a time
  } cases[] = {
      {0, {"0123456789abcdefghijklmno", "p"}, {"0123456789", "abcdefghij", "klmno", "p"}},
      {0, {"abc", "", "def"}, {"abc", "", "def"}},
      {Qmsg, {"0123456789abcdefghijklmno", "p"}, {"0123456789", "p"}},
      {Qcoalesce, {"abc", "", "defg", "0123456789"}, {"abcdefg012", "3456789"}},
      {Qcoalesce, {"", "", "x"}, {"x"}},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.read));
    auto q = Qopen(1000, c.mode);
    for (auto& text : c.written) EXPECT_EQ(Qwrite(*q, bytesof(text)), int64_t(text.size()));
    for (auto& text : c.read) EXPECT_EQ(read(*q, 10), text);
    EXPECT_FALSE(Qcanread(*q));
    EXPECT_EQ(Qlen(*q), 0);
    EXPECT_EQ(q->Rp, q->Wp);
  }
}

TEST_F(Qio, LongWritesGoInPieces) {
  std::string text(200'000, 'x');
  auto q = Qopen(1'000'000, 0);
  EXPECT_EQ(Qwrite(*q, bytesof(text)), 200'000);
  for (int64_t n : {65536, 65536, 65536, 3392}) EXPECT_EQ(Qbread(*q, 100'000)->length(), n);

  // A message has one block at most; the caller learns how much was taken.
  auto messages = Qopen(1'000'000, Qmsg);
  EXPECT_EQ(Qwrite(*messages, bytesof(text)), 65536);
  EXPECT_EQ(Qlen(*messages), 65536);
}

TEST_F(Qio, AClosedQueueEndsThenFails) {
  auto q = Qopen(1000, 0);
  Qwrite(*q, bytesof("left"));
  Qhangup(*q);
  EXPECT_EQ(errorof([&] { Qwrite(*q, bytesof("x")); }), Ehungup);
  EXPECT_EQ(read(*q, 10), "left");
  for (int i = 0; i < 3; i++) EXPECT_EQ(read(*q, 10), "");
  EXPECT_EQ(errorof([&] { read(*q, 10); }), Ehungup);

  Qreopen(*q);
  Qwrite(*q, bytesof("dropped"));
  Qclose(*q);
  EXPECT_EQ(read(*q, 10), "");

  auto named = Qopen(1000, 0);
  Qhangup(*named, "the line is cut");
  EXPECT_EQ(errorof([&] { read(*named, 10); }), "the line is cut");
}

TEST_F(Qio, WritesThatNeverWaitSayWhatTheyQueued) {
  auto q = Qopen(100, 0);
  EXPECT_EQ(Qproduce(*q, bytesof("12")), 2);
  EXPECT_EQ(Qiwrite(*q, bytesof("345")), 3);  // over the limit now
  EXPECT_EQ(Qproduce(*q, bytesof("6")), -1);
  EXPECT_EQ(Qiwrite(*q, bytesof("6")), 0);
  EXPECT_EQ(Qdiscard(*q, 3), 3);
  EXPECT_EQ(Qproduce(*q, bytesof("78")), 2);

  Qnoblock(*q, true);
  EXPECT_EQ(Qwrite(*q, bytesof("dropped")), 7);
  EXPECT_EQ(read(*q, 10), "45");
  EXPECT_EQ(read(*q, 10), "78");
  Qproduce(*q, bytesof("9"));
  Qflush(*q);
  EXPECT_FALSE(Qcanread(*q));
  Qclose(*q);
  EXPECT_EQ(Qproduce(*q, bytesof("x")), 0);
}

// Twenty bytes take 96 of the queue's 100. What comes after a writer's own data
// does not hold it back.
TEST_F(Qio, AWriterWaitsForItsOwnMark) {
  auto q = Qopen(100, 0);
  auto write = [&] { Qwrite(*q, bytesof("twenty bytes of text")); };
  auto asleep = [](Task& task) { return task.proc().State == Wakeme; };
  std::atomic<bool> firstdone = false, seconddone = false;
  write();
  Task first([&] { write(), firstdone = true; });
  while (!asleep(first) && !firstdone) std::this_thread::yield();
  Task second([&] { write(), seconddone = true; });
  while (!asleep(second) && !seconddone) std::this_thread::yield();
  EXPECT_FALSE(firstdone);

  read(*q, 100);
  while (!firstdone) std::this_thread::yield();
  EXPECT_FALSE(seconddone);
  read(*q, 100);
  while (!seconddone) std::this_thread::yield();
  EXPECT_EQ(read(*q, 100), "twenty bytes of text");
}

// Every way of ending it must reach a reader and a writer that wait.
TEST_F(Qio, WaitsEnd) {
  struct {
    const char* what;
    std::function<void(Queue&, Proc&)> end;
    std::string_view reader, writer;
  } cases[] = {
      {"closed", [](Queue& q, Proc&) { Qclose(q); }, "", ""},
      {"hung up", [](Queue& q, Proc&) { Qhangup(q, "gone"); }, "gone", ""},
      {"a note", [](Queue&, Proc& p) { Procinterrupt(p); }, Eintr, Eintr},
  };
  for (auto& c : cases) {
    auto empty = Qopen(10, 0), full = Qopen(10, 0);
    std::string reader, writer;
    {
      Task reads([&] { reader = errorof([&] { read(*empty, 1); }); });
      Task writes([&] { writer = errorof([&] { Qwrite(*full, bytesof("x")); }); });
      while (reads.proc().State != Wakeme || writes.proc().State != Wakeme)
        std::this_thread::yield();
      c.end(*empty, reads.proc());
      c.end(*full, writes.proc());
    }
    EXPECT_EQ(reader, c.reader) << c.what;
    EXPECT_EQ(writer, c.writer) << c.what;
  }
}

// Writers and readers of one queue, with notes that drive readers away. What one
// writer wrote comes complete, and each reader sees it in order.
TEST_F(Qio, ManyWritersAndReadersLoseNothing) {
  constexpr int kWriters = 3, kReaders = 3, kRecords = 3'000;
  for (int mode : {0, int(Qcoalesce), int(Qmsg)}) {
    SCOPED_TRACE(fmt::format("mode {}", mode));
    const Enough enough;
    struct Record {
      int writer, number;
    };
    auto q = Qopen(2000, mode);
    std::atomic<int> put[kWriters] = {}, got[kWriters] = {};
    std::atomic<int> disorder = 0, writing = kWriters;
    std::vector<std::unique_ptr<Task>> writers, readers;
    for (int i = 0; i < kReaders; i++) {
      readers.push_back(std::make_unique<Task>([&] {
        int last[kWriters] = {-1, -1, -1};
        Record records[4];
        Buffer buf(reinterpret_cast<uint8_t*>(records), mode == Qcoalesce ? sizeof records : 8);
        for (int64_t n = 1; n != 0;) {
          std::string error = errorof([&] { n = Qread(*q, buf); });
          if (error == Eintr) continue;
          for (Record& r : std::span(records, n / sizeof(Record))) {
            disorder += r.number <= std::exchange(last[r.writer], r.number);
            got[r.writer]++;
          }
        }
      }));
    }
    for (int i = 0; i < kWriters; i++) {
      writers.push_back(std::make_unique<Task>([&, i] {
        for (int n = 0; n < kRecords && !enough; n++) {
          Record r = {i, n};
          Qwrite(*q, {reinterpret_cast<uint8_t*>(&r), sizeof r});
          put[i]++;
        }
        writing--;
      }));
    }
    while (writing || Qlen(*q) || got[0] + got[1] + got[2] < put[0] + put[1] + put[2]) {
      Procinterrupt(readers[0]->proc());
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    writers.clear();
    Qhangup(*q);
    readers.clear();
    for (int i = 0; i < kWriters; i++) EXPECT_EQ(got[i], put[i]);
    EXPECT_EQ(disorder, 0);
  }
}

}  // namespace
}  // namespace kern
