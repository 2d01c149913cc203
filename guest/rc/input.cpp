// Where commands come from: a text, a file, or a person, who gets prompts.
//
// From the console one read brings at most one line, so what is typed ahead is left
// for the commands that run meanwhile.
//
// An interrupt gives up what was typed. It may come just before a read, which it then
// does not end. So the note's handler shows the prompt again itself, and what is typed
// next is a new command.

#include <algorithm>

#include "guest/lib/io.h"
#include "guest/rc/rc.h"

static std::string prompt;
static volatile bool awaiting;  // an answer to the prompt

Noted interrupted(Ureg*, const char* note) {
  if (std::string_view(note) != "interrupt") return NDFLT;
  stopped = true;
  if (awaiting) write(2, prompt.data(), int(prompt.size()));
  awaiting = false;
  return NCONT;
}

bool Input::fill() {
  if (fd_ < 0 || stopped) return false;
  if (prompts_) {
    Words prompts = ::get("prompt");
    prompts.resize(2);
    if (!prompted_) write(2, prompts[inside_]);
    inside_ = true;
    prompt = prompts[0];
    awaiting = true;
  }
  char buf[4096];
  int n = stopped ? 0 : read(fd_, buf, sizeof buf);
  std::string text(buf, size_t(std::max(n, 0)));
  prompted_ = stopped && !awaiting && text.empty();
  awaiting = false;
  if (stopped) {
    next_ = text;
    return false;
  }
  read_ = read_.substr(at_) + text;
  at_ = 0;
  if (n <= 0) fd_ = -1;
  return n > 0;
}

int Input::peek(size_t ahead) {
  while (at_ + ahead >= read_.size())
    if (!fill()) return -1;
  return uint8_t(read_[at_ + ahead]);
}

int Input::get() {
  int c = peek();
  if (c >= 0) at_++;
  if (c == '\n') line_++;
  return c;
}

void Input::begin() {
  inside_ = false;
  if (next_.empty()) return;
  read_ = std::exchange(next_, "");
  at_ = 0;
}

void Input::dropline() {
  while (at_ < read_.size() && get() != '\n') {}
}

std::string Input::place() const { return prompts_ ? "" : text("line ", line_, ": "); }
