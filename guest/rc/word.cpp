// Words to strings: variables, the output of commands, lists that are joined, and
// patterns, which names of files or other words match.

#include <algorithm>

#include "base/text.h"
#include "base/words.h"
#include "guest/lib/io.h"
#include "guest/rc/rc.h"

// --- Variables. In a file of /env, NULs divide the words of a list.

namespace {

struct Variable {
  std::string name;
  Words value;
};
std::vector<Variable> variables;

// What stays with the shell: the arguments, and what lasts for one command.
bool own(const std::string& name) {
  return name == "*" || name == "0" || name == "status" || name == "apid";
}

auto find(const std::string& name) { return std::ranges::find(variables, name, &Variable::name); }

Words preset(const std::string& name) {
  if (name == "path") return {".", "/bin"};
  if (name == "prompt") return {"% ", "\t"};
  if (name == "ifs") return {" \t\n"};
  return {};
}

Words split(std::string_view text, std::string_view separators) {
  Words words;
  for (;;) {
    size_t from = text.find_first_not_of(separators);
    if (from == text.npos) return words;
    text.remove_prefix(from);
    words.emplace_back(text.substr(0, text.find_first_of(separators)));
    text.remove_prefix(words.back().size());
  }
}

}  // namespace

Words get(const std::string& name) {
  if (name == "status") return {status};
  if (name == "pid") return {std::to_string(getpid())};
  if (name[0] >= '1' && name[0] <= '9') {
    Words all = get("*");
    size_t i = size_t(number(name)) - 1;
    return i < all.size() ? Words{all[i]} : Words{};
  }
  if (auto known = find(name); known != variables.end()) return known->value;
  int fd = open(text("/env/", name).c_str(), OREAD);
  if (fd < 0) return preset(name);
  std::string packed;
  if (!readall(fd, packed)) complain(errstr());
  close(fd);
  Words value;
  for (size_t from = 0, end; from < packed.size(); from = end + 1) {
    end = std::min(packed.find('\0', from), packed.size());
    value.push_back(packed.substr(from, end - from));
  }
  return value;
}

void set(const std::string& name, const Words& value) {
  if (name == "status") {
    status = joined(value);
    return;
  }
  if (auto known = find(name); known != variables.end())
    known->value = value;
  else
    variables.push_back({name, value});
}

void publish() {
  for (const Variable& v : variables) {
    if (own(v.name)) continue;
    std::string packed;
    for (const std::string& word : v.value) packed.append(word).append(1, '\0');
    // Programs like plain text. An empty last word needs its NUL.
    if (!v.value.empty() && !v.value.back().empty()) packed.pop_back();
    int fd = create(text("/env/", v.name).c_str(), OWRITE, 0666);
    if (fd < 0) continue;
    if (write(fd, packed.data(), int(packed.size())) < 0)
      complain(text('$', v.name, ": ", errstr()));
    close(fd);
  }
  std::erase_if(variables, [](const Variable& v) { return !own(v.name); });
}

// --- Evaluation.

namespace {

Words join(const Words& left, const Words& right) {
  if (left.empty() || right.empty() ||
      (left.size() != right.size() && left.size() > 1 && right.size() > 1)) {
    complain("the lists at a ^ do not fit together");
    return {};
  }
  Words all;
  for (size_t i = 0; i < std::max(left.size(), right.size()); i++)
    all.push_back(left[left.size() > 1 ? i : 0] + right[right.size() > 1 ? i : 0]);
  return all;
}

Words pick(const Words& from, const Words& which) {
  Words all;
  for (const std::string& index : which) {
    auto place = base::number<size_t>(index);
    if (!place)
      complain(text(index, " is no place in a list"));
    else if (*place - 1 < from.size())
      all.push_back(from[*place - 1]);
  }
  return all;
}

}  // namespace

Words evaluate(const Node& word) {
  switch (word.kind) {
    case Node::Text:
      return {word.text};
    case Node::Count:
      return {std::to_string(get(word.text).size())};
    case Node::Var: {
      Words value = get(word.text);
      return word.kids.empty() ? value : pick(value, evaluate(word.kids[0]));
    }
    case Node::Output: {
      Words ifs = get("ifs");
      // NULs divide them too, as in /env: one that stayed would make a pattern of what follows.
      return split(output(word.kids[0]), text(ifs.empty() ? "" : ifs[0], '\0'));
    }
    case Node::Join: {
      Words left = evaluate(word.kids[0]);
      return stopped ? Words{} : join(left, evaluate(word.kids[1]));
    }
    default: {
      Words all;
      for (const Node& kid : word.kids)
        for (std::string& s : evaluate(kid)) all.push_back(std::move(s));
      return all;
    }
  }
}

// --- Patterns.

// Whether the rune is in the class that begins the pattern: a-z_] or ~a-z_] for all
// others. Takes the class off.
static bool inclass(std::string_view& pattern, base::Rune rune) {
  auto next = [&] {
    while (pattern.starts_with('\0')) pattern.remove_prefix(1);
    base::Decoded d = base::decoderune(pattern);
    pattern.remove_prefix(size_t(d.length));
    return d.length ? d.rune : ']';
  };
  bool in = false, want = true;
  base::Rune from = next();
  if (from == '~') {
    want = false;
    from = next();
  }
  for (; from != ']'; from = next()) {
    base::Rune to = from;
    if (pattern.starts_with('-')) {
      next();
      to = next();
    }
    in |= rune >= from && rune <= to;
  }
  return in == want;
}

static bool match(std::string_view pattern, std::string_view text) {
  while (!pattern.empty()) {
    if (pattern[0] != '\0') {
      if (text.empty() || text[0] != pattern[0]) return false;
      pattern.remove_prefix(1);
      text.remove_prefix(1);
      continue;
    }
    char kind = pattern[1];
    pattern.remove_prefix(2);
    if (kind == '*') {
      for (; !match(pattern, text); text.remove_prefix(1))
        if (text.empty()) return false;
      return true;
    }
    base::Decoded first = base::decoderune(text);
    if (first.length == 0 || (kind == '[' && !inclass(pattern, first.rune))) return false;
    text.remove_prefix(size_t(first.length));
  }
  return text.empty();
}

bool match(const Words& patterns, std::string_view text) {
  return std::ranges::any_of(patterns,
                             [&](const std::string& pattern) { return match(pattern, text); });
}

// Adds the files below dir that the pattern names, element by element.
static void files(const std::string& dir, std::string_view pattern, Words& found) {
  size_t mark = pattern.find('\0');
  if (mark == pattern.npos) {
    std::string name = text(dir, pattern);
    if (stat(name)) found.push_back(name);
    return;
  }
  size_t from = pattern.rfind('/', mark) + 1;  // 0 when there is none
  size_t end = std::min(pattern.find('/', mark), pattern.size());
  std::string at = text(dir, pattern.substr(0, from));
  const bool last = end == pattern.size();
  Words names;  // only these: each command that the shell starts gets a copy of all its memory
  bool whole = eachentry(at.empty() ? "." : at, [&](const fcall::Dir& entry) {
    if (match(pattern.substr(from, end - from), entry.Name) && (last || entry.Mode & DMDIR))
      names.push_back(entry.Name);
  });
  if (!whole) return;
  std::ranges::sort(names);
  names.erase(std::ranges::unique(names).begin(), names.end());
  for (const std::string& entry : names) {
    // By itself a name like #notes# would be a device, and -r an option of rm *.
    bool other = at.empty() && (entry.starts_with('#') || entry.starts_with('-'));
    std::string name = text(other ? "./" : at, entry);
    if (last)
      found.push_back(name);
    else
      files(name, pattern.substr(end), found);
  }
}

std::string joined(const Words& words) {
  std::string all;
  for (const std::string& word : words) all.append(&word == &words[0] ? "" : " ").append(word);
  return all;
}

Words expand(const Words& words) {
  Words all;
  for (const std::string& word : words) {
    size_t before = all.size();
    if (word.find('\0') != word.npos) files("", word, all);
    if (all.size() > before) {
      if (word.find(std::string_view("\0[!", 3)) == word.npos) continue;
      complain("[!a-z] is ! and a to z, and [~a-z] all others");  // rm would take the wrong ones
      return {};
    }
    all.push_back(word);
    std::erase(all.back(), '\0');
  }
  return all;
}
