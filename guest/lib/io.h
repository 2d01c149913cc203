// What every program needs: text out, lines in, files, options.
//
// A program whose output nobody takes any more ends at its next write: the kernel
// sends no note for that.
#pragma once

#include <concepts>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "guest/lib/sys.h"

std::string errstr();                         // why the last call failed
std::string errstr(const std::string& file);  // the same, with the file's name

// Text of pieces: strings, characters and whole numbers.
inline void append(std::string& to, std::string_view piece) { to += piece; }
inline void append(std::string& to, char piece) { to += piece; }
void append(std::string& to, std::integral auto piece) { to += std::to_string(piece); }
template <class... T>
std::string text(const T&... pieces) {
  std::string all;
  (append(all, pieces), ...);
  return all;
}
int64_t number(std::string_view text);       // of the digits after blanks; 0 without any
int64_t thousandths(std::string_view text);  // of 12 or 0.5; -1 if it is no such number
std::string padded(std::string_view text, size_t width);  // blanks before it
std::string hex(uint32_t number, size_t digits);          // zeros before it

// All of the text is written, or the program ends and says why.
void write(int fd, std::string_view text);
template <class... T>
void print(const T&... pieces) {
  write(1, text(pieces...));
}
template <class... T>
void warn(const T&... pieces) {
  std::string line = text(argv0, ": ", pieces..., '\n');
  write(2, line.data(), int(line.size()));
}
template <class... T>
[[noreturn]] void fail(const T&... pieces) {
  warn(pieces...);
  exits("error");
}

// What a file has next; nothing at its end. A read that fails ends the program and says
// why, or half a file would pass for all of it.
std::string_view read(int fd, std::span<char> room);
std::string_view readfull(int fd, std::span<char> room);  // less than the room only at the end
std::string readall(int fd);
bool readall(int fd, std::string& all);  // for who goes on after a failure: false

bool tell(const std::string& file, std::string_view message);  // a device, as a rule

// The lines of an open file, without their newlines.
class Lines {
 public:
  explicit Lines(int fd) : fd_(fd) {}
  bool next(std::string& line);  // false at the end
  bool ready() const;            // the next one needs no waiting

 private:
  int fd_;
  std::string read_;
  size_t at_ = 0;
};

std::string date(int64_t seconds);  // since 1970: Thu Jan  1 00:00:00 GMT 1970

// Names and what they stand for. No result or false: errstr() says why.
std::optional<fcall::Dir> stat(const std::string& name);
std::optional<std::vector<fcall::Dir>> list(const std::string& dir);  // sorted, each name once
// Calls f for each entry as the kernel gives them: in any order, a name perhaps twice.
bool eachentry(const std::string& dir, const std::function<void(const fcall::Dir&)>& f);
bool wstat(const std::string& name, const fcall::Dir& change);
fcall::Dir nochange();  // an entry that changes nothing, for wstat
bool kept(int fd);      // all that was written; full folders on the network tell only when asked
// Whether a file is the host's, by the path in its qid. The kernel makes a large number of its
// name there; devices and file servers count theirs. A shared folder itself has 0.
inline bool onhost(uint64_t path) { return path >> 32; }
std::string within(std::string_view dir, std::string_view name);  // dir/name
std::string basename(std::string_view name);
std::string folderof(std::string_view name);  // up to the last slash
std::string pathof(int fd);                   // of an open file; empty: errstr() says why

// The command line: options of one letter, then names.
class Args {
 public:
  // Letters are those allowed; one with a colon after it takes a value. Anything
  // else shows the usage and ends the program.
  Args(int argc, char** argv, std::string_view letters, const char* usage);

  const char* operator[](char letter) const;     // its value, "" without one, null if not given
  int number(char letter, int otherwise) const;  // its value, a whole number
  [[noreturn]] void misused() const;
  std::vector<std::string> names;

 private:
  const char* usage_;
  const char* given_[128] = {};
};

// What the options a (after), b (before) and c (new files go there) ask of bind and mount.
int joining(const Args& args);

// Calls f for each file named, or for the standard input. Gives the exit status.
int eachfile(const Args& args, const std::function<void(int fd, const std::string& name)>& f);
// The same when f writes as it reads: it would never come to the end of the file that takes
// the output, so that is left out.
int eachstream(const Args& args, const std::function<void(int fd, const std::string& name)>& f);
