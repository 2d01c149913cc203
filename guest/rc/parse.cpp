// Text to trees, by recursive descent, without a separate step for tokens: what a
// character means depends on where it stands.
//
//   line     andor ; andor & ...
//   andor    pipeline && pipeline || ...
//   pipeline ! pipeline, or command | command ...
//   command  { line }, if for while switch fn ~, name=word, or words and redirections
//   word     pieces, joined by ^ or by standing together

#include "guest/lib/io.h"
#include "guest/rc/rc.h"

namespace {

constexpr std::string_view quoteit = "it in single quotes";

bool in(std::string_view set, int c) { return c > 0 && set.find(char(c)) != set.npos; }
bool ends(int c) { return c <= 0 || in("\n \t\r#;&|^$`'{}()<>", c); }
bool names(int c) {
  return c == '_' || c == '*' || (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z');
}

class Parser {
 public:
  explicit Parser(Input& in) : in_(in) {}

  // Commands up to the character that closes them, which is taken too.
  Node sequence(int close) {
    Node all = commands(close);
    in_.get();
    return all;
  }

  bool failed = false;

 private:
  // Lines as deep as this are no one's work, and deeper ones would fill the stack.
  struct Level {
    explicit Level(Parser& p) : p(p) {
      if (++p.level_ > 1000) p.unexpected();
    }
    ~Level() { p.level_--; }
    Parser& p;
  };

  Node commands(int close, bool cases = false) {
    auto closed = [&] {
      blanks();
      int c = in_.peek();
      return failed || c == close || (c < 0 && close == '\n') || (cases && at("case"));
    };
    Node all{Node::Sequence};
    while (!closed()) {
      int c = in_.peek();
      if (c == ';' || c == '\n') {
        in_.get();
        continue;
      }
      all.kids.push_back(andor());
      if (closed()) break;
      c = in_.peek();
      if (c == '&')
        all.kids.back() = {Node::Async, "", std::move(all.kids.back())};
      else if (c != ';' && c != '\n')
        unexpected();
      in_.get();
      if (c == '&' && in_.peek() == '>') unexpected();  // elsewhere this takes errors to the file
    }
    return all;
  }

  // Where other shells go on, people are told what to write instead.
  void unexpected(std::string_view instead = "") {
    if (failed) return;
    failed = true;
    if (stopped) return;  // no fault: a note ended the reading
    int c = in_.peek();
    std::string what = c < 0 ? "end" : c == '\n' ? "newline" : text('\'', char(c), '\'');
    place = in_.place();
    complain(text("unexpected ", what, instead.empty() ? "" : "; write ", instead));
  }

  void expect(int c) {
    blanks();
    if (in_.peek() != c) return unexpected();
    in_.get();
  }

  // Whether a backslash makes the next line a part of this one.
  bool continues() { return in_.peek() == '\\' && in_.peek(1 + (in_.peek(1) == '\r')) == '\n'; }

  void blanks() {
    for (;; in_.get()) {
      int c = in_.peek();
      if (continues()) {
        while (in_.peek() != '\n') in_.get();
      } else if (c == '#') {
        while (in_.peek(1) >= 0 && in_.peek(1) != '\n') in_.get();
      } else if (c != ' ' && c != '\t' && c != '\r') {  // lines may end as on Windows
        return;
      }
    }
  }
  void newlines() {
    for (blanks(); in_.peek() == '\n'; blanks()) in_.get();
  }

  // Whether the word comes next and stands alone.
  bool at(std::string_view word) {
    for (size_t i = 0; i < word.size(); i++)
      if (in_.peek(i) != word[i]) return false;
    return ends(in_.peek(word.size()));
  }
  bool keyword(std::string_view word) {
    blanks();
    if (!at(word)) return false;
    for (size_t i = 0; i < word.size(); i++) in_.get();
    return true;
  }

  // Takes two characters that are an operator, and the newlines after it.
  bool pair(char c) {
    blanks();
    if (in_.peek() != c || in_.peek(1) != c) return false;
    in_.get();
    in_.get();
    newlines();
    return true;
  }

  Node andor() {
    Node left = pipeline();
    for (;;) {
      Node::Kind kind = pair('&') ? Node::And : pair('|') ? Node::Or : Node::Sequence;
      if (kind == Node::Sequence || failed) return left;
      left = {kind, "", std::move(left), pipeline()};
    }
  }

  Node pipeline() {
    Level level(*this);
    if (failed) return {Node::Sequence};
    if (keyword("!")) return {Node::Not, "", pipeline()};
    Node left = command();
    blanks();
    if (in_.peek() != '|' || in_.peek(1) == '|') return left;
    in_.get();
    newlines();
    return {Node::Pipe, "", std::move(left), pipeline()};
  }

  Node command() {
    if (keyword("if")) {
      if (keyword("not")) return {Node::Ifnot, "", body()};
      return conditional(Node::If);
    }
    if (keyword("while")) return conditional(Node::While);
    if (keyword("for")) return loop();
    if (keyword("switch")) return choice();
    if (keyword("fn")) {
      blanks();
      if (ends(in_.peek())) unexpected();
      Node fn{Node::Function, letters()};
      std::erase(fn.text, '\0');  // what? is no pattern here
      blanks();
      if (in_.peek() == '{') fn.kids.push_back(braces());
      return fn;
    }
    if (keyword("~")) return {Node::Match, "", word(), words()};
    if (in_.peek() == '{') return arguments(braces());
    // No program has such a name, and [ -e notes ] || echo >notes must not go on with the rest.
    if (at("[") || at("[[")) unexpected("test, without ]");
    size_t n = 0;
    while (names(in_.peek(n))) n++;
    return n && in_.peek(n) == '=' ? assignment() : arguments({Node::Simple});
  }

  Node body() {
    newlines();
    return andor();
  }
  Node braces() {
    expect('{');
    return sequence('}');
  }
  Node conditional(Node::Kind kind) {
    expect('(');
    Node condition = sequence(')');
    return {kind, "", std::move(condition), body()};
  }

  Node loop() {
    expect('(');
    Node all{Node::For, name()};
    all.kids.push_back(keyword("in") ? words() : Node{Node::Var, "*"});
    expect(')');
    all.kids.push_back(body());
    return all;
  }

  Node choice() {
    Node all{Node::Switch, "", word()};
    newlines();
    expect('{');
    newlines();
    while (keyword("case")) {
      Node patterns = words();
      all.kids.push_back({Node::Case, "", std::move(patterns), commands('}', true)});
    }
    expect('}');
    return all;
  }

  Node assignment() {
    Node set{Node::Set, name()};
    in_.get();
    set.kids.push_back(beginsword() ? word() : Node{Node::List});
    return set;
  }

  // Words and redirections behind a command that has begun.
  Node arguments(Node command) {
    std::vector<Node> redirections;
    for (;;) {
      // Elsewhere clean() begins a function, whose braces on the next line would run at once here.
      if (command.kids.size() == 1 && in_.peek() == '(' && in_.peek(1) == ')') unexpected();
      // And notes(2) is one name.
      if ((command.kids.size() > 1 || !redirections.empty()) && in_.peek() == '(')
        unexpected(quoteit);
      blanks();
      if (at("~")) unexpected("$home");  // mv notes ~ would rename the notes
      int c = in_.peek();
      if (c == '<' || c == '>')
        redirections.push_back(redirection());
      else if (!failed && command.kind != Node::Sequence && beginsword())
        command.kids.push_back(word());
      else
        break;
    }
    if (command.kids.empty() && command.kind != Node::Sequence && redirections.empty())
      unexpected();
    for (; !redirections.empty(); redirections.pop_back()) {
      Node& outer = redirections.back();
      outer.kids.insert(outer.kids.begin(), std::move(command));
      command = std::move(outer);
    }
    return command;
  }

  // >file >>file <file >[2]file >[2=1] >[2=]
  Node redirection() {
    Node all{Node::Redirect, std::string(1, char(in_.get()))};
    all.fd = all.text == ">";
    if (all.fd && in_.peek() == '>') all.text += char(in_.get());
    if (in_.peek() == '[') {
      in_.get();
      all.fd = digits();
      if (in_.peek() == '=') {
        all.text = char(in_.get());
        all.kids.push_back({Node::Text, in_.peek() == ']' ? "" : std::to_string(digits())});
      }
      expect(']');
    }
    if (all.text != "=") {
      blanks();
      all.kids.push_back(word());
    }
    return all;
  }
  int digits() {
    int n = 0;
    if (in_.peek() < '0' || in_.peek() > '9') unexpected();
    while (in_.peek() >= '0' && in_.peek() <= '9' && n < 100) n = n * 10 + in_.get() - '0';
    return n;
  }

  bool beginsword() {
    int c = in_.peek();
    return (!ends(c) && !continues()) || in("$`'(", c);
  }

  Node words() {
    Node all{Node::List};
    for (blanks(); !failed && beginsword(); blanks()) all.kids.push_back(word());
    return all;
  }

  Node word() {
    Level level(*this);
    blanks();
    Node left = piece();
    for (;;) {
      int c = in_.peek();
      // Part of a name, and no remark, but for one behind a bracket.
      if (c == '#' && left.kind != Node::List && left.kind != Node::Output) unexpected(quoteit);
      if (c == '^')
        in_.get();
      else if (failed || c == '(' || !beginsword())
        return left;
      left = {Node::Join, "", std::move(left), piece()};
    }
  }

  Node piece() {
    int c = in_.peek();
    if (failed || !beginsword()) {
      unexpected();
      return {Node::List};
    }
    if (c == '$') return variable();
    if (c == '`') {
      in_.get();
      blanks();
      return {Node::Output, "", braces()};
    }
    if (c != '(') return {Node::Text, letters()};
    in_.get();
    newlines();
    Node all{Node::List};
    for (; !failed && in_.peek() != ')'; newlines()) all.kids.push_back(word());
    in_.get();
    return all;
  }

  Node variable() {
    in_.get();
    if (in_.peek() == '#') {
      in_.get();
      return {Node::Count, name()};
    }
    if (in_.peek() == '(') unexpected("`{command}");
    Node all{Node::Var, name()};
    if (in_.peek() == '(') all.kids.push_back(piece());
    return all;
  }

  std::string name() {
    std::string s;
    while (names(in_.peek())) s += char(in_.get());
    if (s.empty()) unexpected();
    return s;
  }

  // Plain and quoted characters that stand together.
  std::string letters() {
    std::string s;
    for (int c; !failed && ((c = in_.peek()) == '\'' || (!ends(c) && !continues()));) {
      if (c == '\'') {
        quoted(s);
        continue;
      }
      // It quotes nothing here, but by rm old\ notes nobody means two files.
      if (c == '\\' && in(" \t\r#;&|^(){}<>", in_.peek(1))) unexpected("single quotes");
      if (in("*?[", c)) s += '\0';
      s += char(in_.get());
      // All but these letters are [~...] here, and the ^ would be gone.
      if (c == '[' && in_.peek() == '^' && !ends(in_.peek(1)))
        unexpected("[~...], or '[^...]' for grep");
    }
    return s;
  }
  void quoted(std::string& s) {
    for (in_.get(); !failed; s += char(in_.get())) {
      if (in_.peek() <= 0) unexpected();
      if (in_.peek() != '\'') continue;
      in_.get();
      if (in_.peek() != '\'') return;
    }
  }

  Input& in_;
  int level_ = 0;
};

}  // namespace

bool parse(Input& in, Node& command) {
  in.begin();
  if (in.peek() < 0) return false;
  Parser parser(in);
  command = parser.sequence('\n');
  if (parser.failed) in.dropline();
  return !parser.failed;
}
