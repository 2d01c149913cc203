// kbdfs [-q] -s service: the console of a session, /dev/cons and /dev/consctl, made of key
// presses and of the kernel's plain console.
//
// Two processes share the memory: one answers the file requests, the other waits for
// keys. Lines are edited and echoed here until a program asks for raw keys. Del sends
// an interrupt to the note group that this program was started in.

#include <algorithm>

#include "base/text.h"
#include "guest/lib/io.h"
#include "guest/lib/server.h"
#include "pkg/kern/keys.h"
#include "pkg/kern/latin1.h"

using namespace kern;

namespace {

class Console : public Server {
 public:
  Console() {
    files_.push_back({"cons", 0666, 1});
    files_.push_back({"consctl", 0222, 1});
  }

  void key(base::Rune r);  // a key went down

  int keys = -1, screen = -1;  // the kernel's devices
  int group = 0;               // whom Del interrupts

 private:
  enum { Cons = 1, Consctl };
  enum { Kctlc = 3, Kctlw = 0x17 };
  struct Read {
    uint16_t tag;
    uint32_t count;
  };

  void typed(base::Rune r);
  void edit(base::Rune r);
  void interrupt();
  void backspace();
  void finish(std::string_view text);

  void read(uint16_t tag, size_t file, uint32_t count) override;
  const char* write(size_t file, std::string_view bytes) override;
  void closed(size_t file) override;
  void flush(uint16_t tag) override;

  bool raw_ = false;
  std::string line_;                // being edited
  std::vector<std::string> ready_;  // a line each, or raw keys
  std::vector<Read> waiting_;
  bool flushed_ = false;  // one of them since the last interrupt
  bool drawing_ = false;  // a program's text, which other requests wait for
  bool composing_ = false;
  std::vector<int32_t> composed_;
};

// Alt begins a sequence of keys that stands for another character. A second Alt takes that
// back: the host sends it when the first one was not meant for us.
void Console::key(base::Rune r) {
  for (Key silent : {Kshift, Kctl, Kcaps, Knum, Kaltgr, Kmod4})
    if (r == silent) return;
  if (r == Kalt) {
    composing_ = !composing_ || !composed_.empty();
    composed_.clear();
    return;
  }
  if (!composing_) return typed(r);
  composed_.push_back(r);
  int32_t made = Latin1(composed_);
  if (made < -1) return;
  composing_ = false;
  if (made >= 0) return typed(made);
  for (int32_t each : composed_) typed(each);
}

void Console::typed(base::Rune r) {
  if (!raw_) return edit(r);
  std::string bytes;
  base::appendrune(bytes, r);
  finish(bytes);
}

void Console::edit(base::Rune r) {
  switch (r) {
    case Kbs:
      return backspace();
    case Keof:
      return finish("");
    case Knack:
      while (!line_.empty()) backspace();
      return;
    case Kctlw:  // the last word
      while (!line_.empty() && line_.back() == ' ') backspace();
      while (!line_.empty() && line_.back() != ' ') backspace();
      return;
    case Kctlc:
    case Kdel:  // nothing that was typed before counts any more
      line_.clear();
      ready_.clear();
      // Without a user there are only the scripts of the start, which it would end.
      if (files_[Cons].open > 0) interrupt();
      return;
  }
  if ((r >= KF && r < Kmouse) || (r < ' ' && r != '\t' && r != '\n')) return;
  std::string bytes;
  base::appendrune(bytes, r);
  ::write(screen, bytes);
  if (r == '\n')
    finish(bytes);
  else
    line_ += bytes;
}

// Who waits for a line gives that up with the interrupt, and so would lose the next one: it is
// for his next request. Some do not hear of the interrupt and go on to wait. The others tell us in
// a tenth of a second, or after the text that is being drawn.
void Console::interrupt() {
  flushed_ = false;
  tell(text("#p/", group, "/notepg"), "interrupt");
  for (int left = 1000; left > 0 && !waiting_.empty() && !flushed_; left -= drawing_ ? 1 : 10) {
    semrelease(&lock);
    sleep(1);
    semacquire(&lock);
  }
}

void Console::backspace() {
  if (line_.empty()) return;
  while ((line_.back() & 0xC0) == 0x80) line_.pop_back();
  line_.pop_back();
  ::write(screen, "\b");
}

// What was typed so far and the text are ready for a reader.
void Console::finish(std::string_view text) {
  ready_.push_back(line_.append(text));
  line_.clear();
  if (waiting_.empty()) return;
  Read first = waiting_.front();
  waiting_.erase(waiting_.begin());
  read(first.tag, Cons, first.count);
}

void Console::read(uint16_t tag, size_t, uint32_t count) {
  if (ready_.empty()) return waiting_.push_back({tag, count});
  std::string& first = ready_.front();
  send(tag, std::string_view(first).substr(0, count));
  first.erase(0, count);
  if (first.empty()) ready_.erase(ready_.begin());
}

const char* Console::write(size_t file, std::string_view bytes) {
  if (file == Cons) {
    drawing_ = true;
    semrelease(&lock);  // or keys, even Del, would wait while a program writes on and on
    ::write(screen, bytes);
    semacquire(&lock);
    drawing_ = false;
  } else if (bytes.starts_with("rawon")) {
    raw_ = true;
    if (!line_.empty()) finish("");
  } else if (bytes.starts_with("rawoff")) {
    raw_ = false;
  }
  return nullptr;
}

void Console::closed(size_t file) {
  if (file == Consctl) raw_ = false;
}

void Console::flush(uint16_t tag) {
  flushed_ = true;
  std::erase_if(waiting_, [&](const Read& r) { return r.tag == tag; });
}

Console console;

// A message is r for a press or R for a release, the character, and a NUL. When many have
// come, the last may be in two parts.
void readkeys() {
  char buf[4096];
  size_t kept = 0;
  for (int n; (n = read(console.keys, buf + kept, int(sizeof buf - kept))) > 0;) {
    semacquire(&console.lock);
    std::string_view left(buf, kept + size_t(n));
    for (size_t end; (end = left.find('\0')) != left.npos; left.remove_prefix(end + 1))
      if (left[0] == 'r') console.key(base::decoderune(left.substr(1)).rune);
    kept = size_t(std::copy(left.begin(), left.end(), buf) - buf);
    semrelease(&console.lock);
  }
  exits(nullptr);
}

}  // namespace

int main(int argc, char** argv) {
  Args args(argc, argv, "qs:", "[-q] -s service");  // it is quiet anyway
  if (!args['s'] || !args.names.empty()) args.misused();
  // By these names: /dev will lead back here.
  console.keys = open("#b/kbd", OREAD);
  console.screen = open("#c/cons", OWRITE);
  if (console.keys < 0 || console.screen < 0) fail(errstr());
  int noteid = open(text("/proc/", getpid(), "/noteid").c_str(), OREAD);
  console.group = number(readall(noteid));
  close(noteid);

  Server::start(args['s'], "/dev", MBEFORE, [](int fd) {
    if (rfork(RFPROC | RFMEM | RFFDG | RFNOWAIT) == 0) readkeys();
    console.serve(fd);
  });
}
