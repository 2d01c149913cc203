// The shell in four parts: input.cpp reads text, parse.cpp makes trees of it, word.cpp
// makes lists of strings of words, run.cpp runs commands.
//
// A pattern character that was not quoted (* ? [) stands behind a NUL, from the
// parser until the word is matched, expanded or made plain. Words never hold NULs
// otherwise: programs could not receive them.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "guest/lib/sys.h"

struct Node {
  enum Kind {
    // Words
    Text,    // text
    Var,     // $text, or $text(kids[0])
    Count,   // $#text
    Output,  // `{kids[0]}
    Join,    // kids[0]^kids[1]
    List,    // (kids)
    // Commands
    Simple,    // kids: a command and its arguments
    Set,       // text=kids[0]
    Match,     // ~ kids[0] and the patterns kids[1]
    Redirect,  // kids[0], with descriptor fd as text (< > >> or =) and kids[1] say
    Pipe,      // kids[0] | kids[1]
    And,       // kids[0] && kids[1]
    Or,        // kids[0] || kids[1]
    Not,       // ! kids[0]
    Async,     // kids[0] &
    Sequence,  // { kids }
    If,        // if(kids[0]) kids[1]
    Ifnot,     // if not kids[0]
    While,     // while(kids[0]) kids[1]
    For,       // for(text in kids[0]) kids[1]
    Switch,    // switch(kids[0]), and a Case for each
    Case,      // the patterns kids[0] and the commands kids[1]
    Function,  // fn text kids[0]; without a body it is forgotten
  };
  template <class... Nodes>
  Node(Kind kind, std::string text = "", Nodes... all) : kind(kind), text(std::move(text)) {
    (kids.push_back(std::move(all)), ...);
  }

  Kind kind;
  std::string text;
  std::vector<Node> kids;
  int fd = 0;
};

// Text that commands are read from: a string, or a file as far as it is needed.
class Input {
 public:
  explicit Input(std::string text) : over_(true), read_(std::move(text)) {}
  Input(int fd, std::string file) : fd_(fd), file_(std::move(file)) {}  // no name: at a prompt

  int peek(size_t ahead = 0);  // -1 at the end
  int get();
  void begin();               // a new command: the first prompt comes next
  void dropline();            // what is left of a line with a fault
  std::string place() const;  // file:line: for messages; nobody counts the lines at a prompt

 private:
  bool fill();

  int fd_ = -1;
  std::string file_;
  bool inside_ = false;  // a command, which goes on after the second prompt
  bool over_ = false;    // the end has been read
  int line_ = 1;
  std::string read_;
  size_t at_ = 0;
};

extern std::string place;  // of the command that runs; empty if it was typed

// The next line, or more if it goes on. False at the end, and after a fault.
bool parse(Input& in, Node& command);

// Words.
using Words = std::vector<std::string>;
Words evaluate(const Node& word);        // pattern characters still marked
Words expand(const Words& words);        // patterns become names of files, or stay
std::string joined(const Words& words);  // with blanks between them
bool match(const Words& patterns, std::string_view text);  // whether one of them fits

// Variables live in /env, where every program sees them. What the shell sets waits
// here until it makes a process.
Words get(const std::string& name);
void set(const std::string& name, const Words& value);
void publish();

// Running.
extern std::string status;             // of the last command; empty: all went well
extern "C" volatile bool stopped;      // by a note or a fault: the command line is given up
void complain(std::string_view text);  // and gives up
Noted interrupted(Ureg* at, const char* note);  // the handler of a shell with a prompt
// A system call that may wait long, which an interrupt ends. 0 if the shell was stopped before.
extern "C" int unlessstopped(int number, ...);
void run(const Node& command, bool last = false);  // last: the shell is not needed after it
std::string output(const Node& command);
