// scenes NAME: what a program may expect of the system, one scene at a time.

#include "tests/guest/check.h"
#include "tests/guest/compute.h"

extern "C" char _data[];  // where the data segment begins

namespace {

// ---- System calls ----

void calls() {
  for (int n : {0, 1, 13, 33, 48, 54, 1000}) {
    char text[64] = "system call ";
    char* end = std::to_chars(text + 12, text + 20, n).ptr;
    std::string_view(" not implemented").copy(end, 17);
    CHECK(syscall(n) == -1);
    CHECK(error() == text);
  }

  const char* nowhere = reinterpret_cast<const char*>(0x10);
  CHECK(open(nowhere, OREAD) == -1 && error() == "bad address in syscall");
  char buf[64];
  CHECK(stat(nowhere, reinterpret_cast<void*>(0x1020), 64) == -1);  // the text is not writable
  CHECK(error() == "bad address in syscall");
  CHECK(open("/boot/missing", OREAD) == -1 && error() == "file does not exist: '/boot/missing'");
  CHECK(read(99, buf, 10) == -1 && error() == "fd out of range or not open");

  // A read changes no more than it says.
  int fd = open("/boot/script", OREAD);
  for (char& c : buf) c = 'x';
  CHECK(pread(fd, buf, 3, 0) == 3 && buf[2] == '/' && buf[3] == 'x');
  CHECK(pread(fd, buf, 64, 4) < 60 && buf[63] == 'x');
  CHECK(seek(fd, -4, 2) > 0 && seek(fd, (int64_t(3) << 32) + 7, 0) == (int64_t(3) << 32) + 7);
  CHECK(fd2path(fd, buf, 8) == 0 && std::string_view(buf) == "/boot/s");

  // The error text and the buffer change places.
  char one[1] = {0};
  CHECK(close(99) == -1 && errstr(one, 1) == 0 && one[0] == 0 && error() == "");
  char custom[] = "my own trouble";
  errstr(custom, sizeof custom);
  CHECK(error() == "my own trouble");

  CHECK(sleep(0) == 0 && sleep(-5) == 0);
  int64_t before = nsec();
  CHECK(sleep(20) == 0 && nsec() - before >= 20'000'000);
}

// ---- Memory ----

int* volatile heap;

void memory() {
  char* end = reinterpret_cast<char*>((uintptr_t(&heap) + 0x10000) & ~0xFFF);
  heap = reinterpret_cast<int*>(end);
  CHECK(brk(end + 0x2000) == 0);
  heap[0] = heap[1024] = 7;
  CHECK(brk(end + 0x1000) == 0 && brk(end + 0x2000) == 0);
  CHECK(heap[0] == 7 && heap[1024] == 0);
  CHECK(brk(reinterpret_cast<void*>(0x1000)) == -1 && error() == "brk below data segment");
  CHECK(brk(reinterpret_cast<void*>(0x3F800001)) == -1 && error() == "no memory");
}

// Memory behind all variables; grown to a size.
char* grown(uint32_t size) {
  char* start = reinterpret_cast<char*>((uintptr_t(&heap) + 0x10000) & ~0xFFF);
  CHECK(brk(start + size) == 0);
  return start;
}

constexpr uint32_t Page = 4096, Much = 700 << 20;

// Large tables that stay empty.
void empties() {
  const volatile char* table = grown(Much);
  int sum = 0;
  for (uint32_t i = 0; i < Much; i += Page) sum += table[i];
  CHECK(sum == 0);
}

void fills() {
  volatile char* table = grown(Much);
  for (uint32_t i = 0; i < Much; i += Page) table[i] = 1;
}

void forks() {
  fills();
  for (int i = 0; i < 3; i++) {
    spawn(0, [] {});
    CHECK(waited() == "");
  }
}

void breathes() {
  for (int i = 0; i < 100'000; i++) {
    volatile char* heap = grown(0x20000);
    heap[0x10000] = 1;
    grown(0x10000);
  }
}

// A program may give up all its data, and its children find the way back. Until
// then nothing here may touch a variable.
void nodata() {
  int fd[2], byte = 0;
  pipe(fd);
  if (brk(_data) != 0) exits("brk to the base");
  int pid = rfork(RFPROC | RFFDG);
  if (brk(_data + 0x3000) != 0) exits("brk after fork");
  heap = reinterpret_cast<int*>(_data + 0x2000);
  CHECK(heap[0] == 0);
  heap[0] = pid;
  if (pid == 0) {
    write(fd[1], "", 1);
    exits(nullptr);
  }
  CHECK(read(fd[0], &byte, 1) == 1 && heap[0] == pid);
  char record[64];
  CHECK(await(record, sizeof record) > 0);
}

// ---- Processes ----

void processes() {
  char buf[64];
  CHECK(await(buf, sizeof buf) == -1 && error() == "no living children");

  // A child has the parent's memory, a number of its own, and the parent's pipes.
  static int shared = 1;
  int fd[2], number = 0, parent = getpid();
  CHECK(pipe(fd) == 0);
  int pid = spawn(RFFDG, [&] {
    shared = 2;
    int own = getpid();
    write(fd[1], &own, sizeof own);
  });
  CHECK(pid > 0 && read(fd[0], &number, 4) == 4 && number == pid && getpid() == parent);
  CHECK(waited() == "" && shared == 1);

  // A bad buffer does not lose the record.
  spawn(RFFDG, [] { exits("it's over"); });
  CHECK(await(reinterpret_cast<char*>(0x1000), 64) == -1 && error() == "bad address in syscall");
  CHECK(waited() == "it''s over");

  // The pipe ends with its last writer.
  close(fd[1]);
  CHECK(read(fd[0], buf, 1) == 0);

  for (int flags :
       {int(RFMEM), int(RFNOWAIT), RFPROC | RFFDG | RFCFDG, RFNAMEG | RFCNAMEG, RFENVG | RFCENVG})
    CHECK(rfork(flags) == -1 && error() == "bad arg in system call");
  CHECK(rfork(0) == 0 && rfork(RFNAMEG | RFFDG | RFENVG | RFNOTEG | RFREND) == 0);

  // Without a name space of its own a bind is seen by both, with one it is not.
  CHECK(open("/n/script", OREAD) == -1);
  spawn(RFNAMEG, [] { bind("/boot", "/n", MREPL); });
  CHECK(waited() == "" && open("/n/script", OREAD) == -1);
  spawn(0, [] { bind("/boot", "/n", MREPL); });
  CHECK(waited() == "" && open("/n/script", OREAD) >= 0);

  spawn(RFNAMEG | RFNOMNT, [] {
    CHECK(open("#s", OREAD) == -1);
    CHECK(open("#|", OREAD) >= 0);
  });
  CHECK(waited() == "");
  spawn(RFCFDG, [] { CHECK(write(1, "x", 1) == -1); });
  CHECK(waited() == "");
}

// ---- Exec ----

void execs() {
  const char* none[] = {nullptr};
  const char* args[] = {"anything", "one", "it's two", nullptr};
  CHECK(exec("/boot/script", none) == -1 && error() == "bad arg in system call");
  CHECK(exec("/boot/blank", args) == -1 && error() == "exec header invalid");
  CHECK(exec("/boot/nested", args) == -1);
  CHECK(error() == "exec header invalid: interpreter is a script");
  const char** wild = reinterpret_cast<const char**>(0x10);
  CHECK(exec("/boot/script", wild) == -1 && error() == "bad address in syscall");

  int closed = open("/boot/script", OREAD | OCEXEC);
  CHECK(exec("/boot/missing", args) == -1 && close(closed) == 0);
  CHECK(open("/boot/script", OREAD | OCEXEC) == closed);
  exec("/boot/script", args);
}

// ---- Notes ----

volatile int notes;
char lasttext[128];

Noted keep(Ureg*, const char* text) {
  notes = notes + 1;
  std::string_view(text).copy(lasttext, 127);
  return NCONT;
}

// The alarms come long after they were set: when the program has reached the sleep.
void alarms() {
  notify(keep);
  CHECK(alarm(1000) == 0 && sleep(100) == 0);
  int left = alarm(100);
  CHECK(left > 0 && left <= 900);
  CHECK(sleep(5000) == -1 && error() == "interrupted" && notes == 1);
  CHECK(std::string_view(lasttext) == "alarm");
  CHECK(alarm(100) == 0 && alarm(0) > 0 && sleep(120) == 0 && notes == 1);
  CHECK(syscall(NOTED, NCONT) == -1 && error() == "bad arg in system call");
}

// The handler repairs what the instruction needs, and the instruction runs again.
void repair() {
  notify([](Ureg* at, const char* text) {
    notes = notes + 1;
    if (!std::string_view(text).starts_with("sys: trap: fault read addr=0x10 pc=")) return NDFLT;
    for (uint32_t& r : at->r)
      if (r == 0x10) r = uint32_t(&notes);
    return NCONT;
  });
  int got;
  asm volatile("mov r3, #16\n ldr %0, [r3]" : "=r"(got) : : "r3", "memory");
  CHECK(got == 1 && notes == 1);
}

// A handler may send the program elsewhere, with the interrupted place kept. Notes
// can come again there, and in the end the program returns.
uint32_t origin;

void elsewhere(Ureg* at) {
  notify(keep);
  alarm(100);
  CHECK(sleep(5000) == -1 && notes == 1);
  at->pc = origin;
  syscall(NOTED, NRSTR);
}

void saved() {
  notify([](Ureg* at, const char*) {
    origin = at->pc;
    at->pc = uint32_t(elsewhere);
    return NSAVE;
  });
  alarm(100);
  CHECK(sleep(5000) == -1 && error() == "interrupted" && notes == 1);
}

void suicide() { syscall(NOTED, NRSTR); }

// Ends with the texts of all notes that have come.
void collect() {
  static char all[64];
  notify([](Ureg*, const char* text) {
    all[notes] = text[0];
    notes = notes + 1;
    return NCONT;
  });
  print("ready");
  while (notes == 0) sleep(1);
  sleep(20);
  exits(all);
}

// An alarm waits while the handler runs. The trap that comes then cannot.
int* volatile wild = reinterpret_cast<int*>(0x20);

void trapinhandler() {
  notify([](Ureg*, const char*) {
    alarm(1);
    sleep(20);
    *wild = 1;
    return NCONT;
  });
  alarm(1);
  sleep(1000);
}

// A handler may calculate too: a sum of fractions does not notice.
double series(int terms) {
  double sum = 0;
  for (int i = 1; i < terms; i++) sum += 1.0 / (double(i) * i) - 0.5 / i;
  return sum;
}

void floats() {
  volatile int terms = 100000;
  double quiet = series(terms);
  notify([](Ureg*, const char*) {
    notes = notes + 1;
    if (series(50) > 0) exits("wrong sum");
    alarm(5);
    return NCONT;
  });
  alarm(5);
  for (int i = 0; i < 20 || notes < 5; i++) CHECK(series(terms) == quiet);
  alarm(0);
}

// ---- Semaphores ----

void semaphores() {
  static int ping, pong, ball;
  constexpr int rounds = 500;
  spawn(RFMEM, [] {
    for (int i = 0; i < rounds; i++) {
      semacquire(&ping);
      ball = ball * 3 + 1;
      semrelease(&pong);
    }
  });
  unsigned expected = 0;
  for (int i = 0; i < rounds; i++) {
    ball = ball + i;
    expected = (expected + unsigned(i)) * 3 + 1;
    CHECK(semrelease(&ping) >= 1 && semacquire(&pong) == 1);
  }
  CHECK(waited() == "" && unsigned(ball) == expected && ping == 0 && pong == 0);

  int three = 3, zero = 0, below = -1;
  CHECK(semacquire(&three) == 1 && three == 2 && semrelease(&three, 5) == 7);
  CHECK(semacquire(&zero, false) == 0 && tsemacquire(&zero, -7) == 0 && zero == 0);
  int64_t before = nsec();
  CHECK(tsemacquire(&zero, 30) == 0 && nsec() - before >= 30'000'000);
  CHECK(semrelease(&zero, -1) == -1 && semrelease(&below) == -1 && below == -1);
  CHECK(error() == "bad arg in system call");
  int* odd = reinterpret_cast<int*>(reinterpret_cast<char*>(&zero) + 1);
  CHECK(semacquire(odd) == -1 && semacquire(reinterpret_cast<int*>(0x1020)) == -1);
  CHECK(error() == "bad address in syscall");
}

// Processes that share memory see each other's brk, and each has its own stack.
void sharing() {
  static volatile int turns[3];
  static int ready;
  static char* end = reinterpret_cast<char*>((uintptr_t(&end) + 0x10000) & ~0xFFF);
  int own = 5;
  for (int who : {1, 2})
    spawn(RFMEM, [&] {
      own += who;
      if (who == 1) CHECK(brk(end + 0x1000) == 0);
      semrelease(&ready);
      while (turns[0] == 0) turns[who] = turns[who] + 1;
      CHECK(own == 5 + who);
    });
  semacquire(&ready);
  semacquire(&ready);
  end[0] = 1;
  while (turns[1] < 1000 || turns[2] < 1000) continue;  // by time slices alone
  turns[0] = 1;
  CHECK(waited() == "" && waited() == "" && own == 5);
}

// The children's end is told once, in the file or by await.
void ownwait() {
  char name[32] = "#p/", record[64];
  std::string_view("/wait").copy(std::to_chars(name + 3, name + 20, getpid()).ptr, 5);
  int file = open(name, OREAD);
  CHECK(read(file, record, sizeof record) == -1 && error() == "no living children");
  spawn(0, [] { sleep(20); });
  CHECK(read(file, record, sizeof record) > 0 && await(record, sizeof record) == -1);
}

// ---- For the host to watch ----

// Has a child that ends when the host says why.
void family() {
  spawn(0, [] {
    char why[20] = "";
    read(1, why, sizeof why - 1);
    exits(why);
  });
  sleep(1'000'000);
}

void rounds() {
  const char* args[] = {"empty", nullptr};
  for (int i = 0; i < 1000; i++) {
    if (fork() == 0) {
      exec("/boot/empty", args);
      exits("exec");
    }
    CHECK(waited() == "");
  }
}

void computes() {
  char text[20];
  char* end = std::to_chars(text, std::end(text), compute()).ptr;
  print({text, end});
}

void naps() {
  for (int i = 0; i < 1'000'000; i++) sleep(0);
}

void ticker() {
  for (;;) print(".");
}

void blockedread() {
  int fd[2];
  pipe(fd);
  char c;
  read(fd[0], &c, 1);
}

// A 9P server with a file wherever one is looked for. Once it is open, nothing is answered.
void mute(int fd) {
  enum : uint8_t { Tversion = 100, Tattach = 104, Twalk = 110, Topen = 112 };
  bool open = false;
  uint8_t m[8300];  // size, type and tag take seven bytes; a qid has 13
  while (read(fd, m, sizeof m) > 0) {
    uint8_t type = m[4]++;
    if (open) continue;
    open = type == Topen;
    if (type != Tversion) {
      for (int i = 7; i < 40; i++) m[i] = 0;
      m[0] = type == Tattach ? 7 + 13 : type == Twalk ? 7 + 2 + 13 : type == Topen ? 7 + 13 + 4 : 7;
      m[1] = 0;
      if (type == Tattach) m[7] = 0x80;        // a folder
      if (type == Twalk) m[7] = m[9 + 5] = 1;  // one qid, with the path 1
    }
    write(fd, m, m[0]);
  }
}

int mutefile() {
  int fd[2];
  pipe(fd);
  spawn(RFFDG | RFNOWAIT, [&] {
    close(fd[0]);
    mute(fd[1]);
  });
  close(fd[1]);
  rfork(RFNAMEG);
  CHECK(mount(fd[0], -1, "/mnt", MREPL, "") >= 0);
  int file = open("/mnt/file", OREAD);
  CHECK(file >= 0);
  return file;
}
void blockedfile() {
  char c;
  read(mutefile(), &c, 1);
}
void blockedclose() { mutefile(); }

// Says on the network what the host tells it.
void blockeddial() {
  char message[64];
  int n = read(1, message, sizeof message);
  write(open("#I/tcp/clone", ORDWR), message, n);
}

void blockedphoto() { open("#N/cam0.jpg", OREAD); }

void blockedsemaphore() {
  int never = 0;
  semacquire(&never);
}
void blockedsleep() { sleep(1'000'000); }
void blockedawait() {
  spawn(0, blockedsleep);
  waited();
}
void loop() {
  for (;;) continue;
}
void toomuch() {
  dup(1, 2);
  operator delete(operator new(1u << 30));
}

constexpr struct {
  std::string_view name;
  void (*play)();
} scenes[] = {
    {"calls", calls},
    {"memory", memory},
    {"nodata", nodata},
    {"empties", empties},
    {"fills", fills},
    {"forks", forks},
    {"breathes", breathes},
    {"processes", processes},
    {"execs", execs},
    {"alarms", alarms},
    {"repair", repair},
    {"saved", saved},
    {"suicide", suicide},
    {"collect", collect},
    {"trapinhandler", trapinhandler},
    {"floats", floats},
    {"semaphores", semaphores},
    {"sharing", sharing},
    {"ownwait", ownwait},
    {"family", family},
    {"rounds", rounds},
    {"computes", computes},
    {"naps", naps},
    {"ticker", ticker},
    {"blockedread", blockedread},
    {"blockedfile", blockedfile},
    {"blockedclose", blockedclose},
    {"blockeddial", blockeddial},
    {"blockedphoto", blockedphoto},
    {"blockedsemaphore", blockedsemaphore},
    {"blockedsleep", blockedsleep},
    {"blockedawait", blockedawait},
    {"loop", loop},
    {"toomuch", toomuch},
};

}  // namespace

int main(int, char** argv) {
  for (auto& scene : scenes)
    if (scene.name == argv[1]) {
      scene.play();
      return 0;
    }
  exits("no such scene");
}
