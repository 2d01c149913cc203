// Commands to processes.
//
// A program runs in a child. What changes the shell itself (cd, an assignment, a
// function) runs in the shell, whose own descriptors then are moved aside while
// redirections hold. The right end of a pipe runs there too.
//
// Nothing unwinds by itself here. A fault or an interrupt sets `stopped`, and every
// loop looks at it.

#include <algorithm>

#include "guest/lib/io.h"
#include "guest/rc/rc.h"

std::string status;
extern "C" {
volatile bool stopped;
}

namespace {

bool interactive, login;
bool taken;  // by the last if, for the next if not

struct Function {
  std::string name;
  Node body;
};
std::vector<Function> functions;

// --- Processes.

struct Report {
  int pid;
  std::string status;
};
std::vector<Report> reports;  // of children that nobody has waited for yet

std::vector<int> aside;  // descriptors that are no business of other programs

void closeaside() {
  for (int fd : aside) close(fd);
  aside.clear();
}

int spawn(int flags = 0) {
  publish();
  if (stopped) return -1;
  int pid = rfork(RFPROC | RFFDG | RFREND | flags);
  if (pid < 0) complain(errstr());
  if (pid != 0) return pid;
  if (interactive) notify(nullptr);
  if (stopped) exits("interrupt");  // the shell's handler had the note
  interactive = login = false;
  closeaside();
  return 0;
}

// Variables that a part of a command line sets are its own.
int subshell(int flags = 0) { return spawn(RFENVG | flags); }

[[noreturn]] void finish(const Node& command) {
  run(command, true);
  exits(status.c_str());
}

// Takes the report of any child: pid user sys real 'name pid: text'. False when
// there is none to come.
bool collect(bool behind = false) {
  char buf[512];
  int n = behind ? unlessstopped(AWAIT, buf, sizeof buf) : await(buf, sizeof buf);
  if (n <= 0) return n == 0 || errstr() == "interrupted";
  std::string_view record(buf, size_t(n));
  size_t colon = record.find(": ");
  std::string text(colon == record.npos ? "" : record.substr(colon + 2));
  if (!text.empty()) text.pop_back();
  for (size_t at = 0; (at = text.find("''", at)) != text.npos; at++) text.erase(at, 1);
  reports.push_back({int(number(record)), text});
  return true;
}

// An interrupt ends the command in front itself, and only the waiting for one behind.
void waitfor(int pid, bool behind = false) {
  while (pid > 0 && !(behind && stopped)) {
    auto report = std::ranges::find(reports, pid, &Report::pid);
    if (report != reports.end()) {
      status = report->status;
      reports.erase(report);
      return;
    }
    if (!collect(behind)) return;
  }
}

void program(const Words& args) {
  publish();
  if (stopped) return;
  std::vector<const char*> argv;
  for (const std::string& arg : args) argv.push_back(arg.c_str());
  argv.push_back(nullptr);
  const std::string& name = args[0];
  std::string why = text("file does not exist: '", name, '\'');
  if (name[0] == '/' || name[0] == '#' || name.starts_with("./") || name.starts_with("../")) {
    exec(name.c_str(), argv.data());
    why = errstr(name);
  } else {
    bool found = false;  // a file that is there says best why it does not run
    for (const std::string& dir : get("path")) {
      const std::string file = within(dir, name);
      exec(file.c_str(), argv.data());
      if (found) continue;
      why = errstr(file);
      found = stat(file).has_value();
    }
  }
  warn(place, why);
  status = why;
}

// --- Descriptors.

// Moves an open descriptor to the number `to` for as long as this lives, or for good.
// With -1, `to` is closed meanwhile.
class Moved {
 public:
  Moved(int from, int to, bool forgood) : to_(to), forgood_(forgood) {
    if (!forgood) aside.push_back(from == to ? -1 : dup(to, 30 + int(aside.size())));
    if (from < 0) {
      close(to);
    } else if (from != to) {
      dup(from, to);
      close(from);
    }
  }
  ~Moved() {
    if (forgood_) return;
    int saved = aside.back();
    aside.pop_back();
    if (saved < 0 || dup(saved, to_) < 0) close(to_);
    close(saved);
  }

 private:
  int to_;
  bool forgood_;
};

int openfor(const std::string& how, const char* name) {
  if (how == "<") return open(name, OREAD);
  if (how == ">") return create(name, OWRITE, 0666);
  int fd = -1;
  for (int i = 0; i < 2 && fd < 0; i++) {  // twice, since another command may create it meanwhile
    fd = open(name, OWRITE);
    if (fd < 0 && !stat(name)) fd = create(name, OWRITE | fcall::OEXCL, 0666);  // never empties one
  }
  if (fd >= 0) seek(fd, 0, 2);
  return fd;
}

void redirect(const Node& n, bool last) {
  Words names = expand(evaluate(n.kids[1]));
  if (stopped) return;
  if (names.size() != 1) return complain("a redirection needs one name");
  bool closes = n.text == "=" && names[0].empty();
  int fd = closes          ? -1
           : n.text == "=" ? dup(number(names[0]), -1)
                           : openfor(n.text, names[0].c_str());
  if (fd < 0 && !closes) return complain(errstr());
  Moved moved(fd, n.fd, last);
  run(n.kids[0], last);
}

// A command on its own, and where to read what it writes.
struct Writer {
  int pid, from;
};
Writer start(const Node& command) {
  int end[2];
  if (pipe(end) < 0) complain(errstr());
  if (stopped) return {-1, -1};
  int pid = subshell();
  if (pid == 0) {
    close(end[0]);
    Moved moved(end[1], 1, true);
    finish(command);
  }
  close(end[1]);
  return {pid, end[0]};
}

void pipeline(const Node& n) {
  Writer left = start(n.kids[0]);
  {
    Moved moved(left.from, 0, false);  // who still writes then must learn that nobody reads
    run(n.kids[1]);
  }
  std::string right = status;
  waitfor(left.pid);
  status = right;
}

// --- Commands that are part of the shell.

void runall(Input& in) {
  const std::string outer = place;
  Node line(Node::Sequence);
  while (!stopped) {
    std::string here = in.place();
    if (!parse(in, line)) break;
    place = std::move(here);
    run(line);
  }
  place = outer;
}

// Runs with other arguments in $*, and in $0 what they are for.
template <class F>
void witharguments(const Words& args, F f) {
  Words old = get("*"), name = get("0");
  set("*", Words(args.begin() + 1, args.end()));
  set("0", {args[0]});
  f();
  set("*", old);
  set("0", name);
}

void cd(const Words& args) {
  if (args.size() > 2) return complain("usage: cd [folder]");  // perhaps one name with a blank
  Words home = get("home");
  std::string to = args.size() > 1 ? args[1] : home.empty() ? "/" : home[0];
  if (chdir(to.c_str()) >= 0) return;
  warn(place, errstr());
  status = "cannot change directory";
}

void dot(const Words& args) {
  int fd = args.size() > 1 ? open(args[1].c_str(), OREAD | OCEXEC) : -1;
  if (fd < 0) return complain(args.size() > 1 ? errstr() : "usage: . file [argument...]");
  Input in(fd, args[1]);
  witharguments(Words(args.begin() + 1, args.end()), [&] { runall(in); });
  close(fd);
}

void eval(const Words& args) {
  Input in(joined(Words(args.begin() + 1, args.end())));
  runall(in);
}

void execute(const Words& args) {
  if (args.size() < 2) return;
  if (!interactive) closeaside();
  program(Words(args.begin() + 1, args.end()));
  if (!interactive) exits(status.c_str());
}

void leave(const Words& args) {
  if (args.size() > 1)
    status = args[1] == "0" ? "" : args[1];  // 0 is success for the user of other shells
  else if (login)
    status = "";
  exits(status.c_str());
}

void wait(const Words& args) {
  if (args.size() > 1) return waitfor(number(args[1]), true);
  while (!stopped && collect(true)) {
  }
  reports.clear();
}

void forkgroups(const Words& args) {
  static constexpr struct {
    char letter;
    int flag;
  } groups[] = {{'n', RFNAMEG}, {'N', RFCNAMEG}, {'e', RFENVG},  {'E', RFCENVG},
                {'f', RFFDG},   {'F', RFCFDG},   {'s', RFNOTEG}, {'m', RFNOMNT}};
  int flags = 0;
  for (char letter : args.size() > 1 ? args[1] : std::string("ens")) {
    auto group = std::ranges::find(groups, letter, [](auto& g) { return g.letter; });
    if (group == std::end(groups)) return complain("usage: rfork [nNeEfFsm]");
    flags |= group->flag;
  }
  publish();
  if (rfork(flags) < 0) complain(errstr());
}

struct Builtin {
  std::string_view name;
  void (*run)(const Words& args);
};
constexpr Builtin builtins[] = {{"cd", cd},           {".", dot},      {"eval", eval},
                                {"exec", execute},    {"exit", leave}, {"wait", wait},
                                {"rfork", forkgroups}};

void simple(const Node& n, bool last) {
  Words args = expand(evaluate(n));
  if (stopped || args.empty()) return;
  status = "";
  if (auto f = std::ranges::find(functions, args[0], &Function::name); f != functions.end()) {
    Node body = f->body;  // it may define itself anew
    return witharguments(args, [&] { run(body); });
  }
  if (auto b = std::ranges::find(builtins, args[0], &Builtin::name); b != std::end(builtins))
    return b->run(args);
  if (last) return program(args);
  int pid = spawn();
  if (pid < 0) return;
  if (pid == 0) {
    program(args);
    exits(status.c_str());
  }
  waitfor(pid);
}

// --- The rest.

void background(const Node& n) {
  int pid = subshell(RFNOTEG);
  if (pid == 0) {
    Moved moved(open("/dev/null", OREAD), 0, true);
    finish(n.kids[0]);
  }
  set("apid", {std::to_string(pid)});
}

void choose(const Node& n, bool last) {
  std::string subject = joined(expand(evaluate(n.kids[0])));
  status = "";
  for (size_t i = 1; i < n.kids.size() && !stopped; i++)
    if (match(evaluate(n.kids[i].kids[0]), subject)) return run(n.kids[i].kids[1], last);
}

void define(const Node& n) {
  std::erase_if(functions, [&](const Function& f) { return f.name == n.text; });
  if (!n.kids.empty()) functions.push_back({n.text, n.kids[0]});
}

}  // namespace

void complain(std::string_view text) {
  warn(place, text);
  status = "error";
  stopped = true;
}

std::string output(const Node& command) {
  Writer writer = start(command);
  std::string all;
  if (!readall(writer.from, all) && !stopped) complain(errstr());
  close(writer.from);
  waitfor(writer.pid);
  return all;
}

// A function that calls itself without an end takes the command line with it, not the shell.
struct Depth {
  Depth() { now++; }
  ~Depth() { now--; }
  static inline int now;
};

void run(const Node& n, bool last) {
  Depth depth;
  if (stopped) return;
  if (depth.now > 2000) return complain("commands within commands, without an end");
  auto succeeds = [](const Node& condition) {
    if (condition.kids.empty() && !stopped) status = "";  // while() has no end
    run(condition);
    return status.empty() && !stopped;
  };
  switch (n.kind) {
    case Node::Simple:
      return simple(n, last);
    case Node::Redirect:
      return redirect(n, last);
    case Node::Pipe:
      return pipeline(n);
    case Node::Async:
      return background(n);
    case Node::Switch:
      return choose(n, last);
    case Node::Function:
      return define(n);
    case Node::Sequence:
      for (const Node& kid : n.kids) run(kid, last && &kid == &n.kids.back());
      return;
    case Node::Set: {
      Words value = expand(evaluate(n.kids[0]));
      if (!stopped) set(n.text, value);
      return;
    }
    case Node::Match: {
      std::string subject = joined(expand(evaluate(n.kids[0])));
      status = match(evaluate(n.kids[1]), subject) ? "" : "no match";
      return;
    }
    case Node::And:
      if (succeeds(n.kids[0])) run(n.kids[1], last);
      return;
    case Node::Or:
      if (!succeeds(n.kids[0])) run(n.kids[1], last);
      return;
    case Node::Not:
      status = succeeds(n.kids[0]) ? "false" : "";
      return;
    case Node::If: {
      bool yes = succeeds(n.kids[0]);
      status = "";
      if (yes) run(n.kids[1]);
      taken = yes;
      return;
    }
    case Node::Ifnot:
      if (!taken) run(n.kids[0]);
      return;
    case Node::While:
      while (succeeds(n.kids[0])) run(n.kids[1]);
      if (!stopped) status = "";
      return;
    case Node::For:
      for (const std::string& word : expand(evaluate(n.kids[0]))) {
        set(n.text, {word});
        run(n.kids[1]);
      }
      return;
    default:
      return;
  }
}

// A line that took all memory ends itself and not the session: another shell reads the next one.
static void startanew() {
  if (!interactive) return;
  for (int fd = 3; fd < 100; fd++) close(fd);
  const int console = open("/dev/cons", ORDWR);
  for (int fd : {0, 1, 2}) dup(console, fd);
  close(console);
  const char* shell[] = {"rc", nullptr};
  exec("/bin/rc", shell);
}

int main(int argc, char** argv) {
  Args args(argc, argv, "lc:", "[-l] [-c command | file [argument...]]");
  login = args['l'];
  int fd = 0;
  std::string file;
  if (args['c']) {
    args.names.insert(args.names.begin(), argv0);
  } else if (args.names.empty()) {
    args.names = {argv0};
    file = pathof(0);
    interactive = file.ends_with("cons");
    if (interactive) file.clear();
  } else {
    file = args.names[0];
    fd = open(file.c_str(), OREAD | OCEXEC);
    if (fd < 0) fail(errstr());
  }
  set("*", Words(args.names.begin() + 1, args.names.end()));
  set("0", {args.names[0]});

  if (interactive) notify(interrupted);
  unlessbroken = startanew;
  if (login) {
    Words home = get("home");
    std::string profile = within(home.empty() ? "" : home[0], "lib/profile");
    if (stat(profile)) dot({".", profile});
  }
  Input in = args['c'] ? Input(args['c']) : Input(fd, file);
  do {
    stopped = false;
    runall(in);
  } while (interactive && stopped);
  if (login) status = "";
  exits(status.c_str());
}
