// Steps end with a semicolon and are split at white space, so a script fits on one line. All
// of it is checked before anything runs, files included: a test with a mistake fails at its
// start, not halfway.

#include "native/calls/call_script.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "base/text.h"

namespace game_runtime {

using base::Err;
using base::Result;

namespace {

constexpr size_t kMaxPush = 65536;

struct Verb {
  std::string_view name;
  bool needs_argument = false;
};
constexpr Verb kVerbs[] = {
    {"push"},       {"push-invalid"}, {"push-file", true}, {"refuse", true}, {"answer"},
    {"end"},        {"hold", true},   {"mute", true},      {"dtmf", true},   {"wait", true},
    {"foreground"}, {"background"},   {"terminate"},
};

using PushFields = std::vector<std::pair<std::string, std::string>>;

// key=value, with a key of letters, digits, '-', '.' and '_'.
bool IsCallPushField(std::string_view word) {
  const size_t end = word.find('=');
  if (end == word.npos || !end || word[0] == '-' || word[0] == '.') return false;
  return std::ranges::all_of(word.substr(0, end), [](char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' ||
           c == '.' || c == '_';
  });
}

std::string JoinWords(auto first, auto last) {
  std::string joined;
  for (; first != last; ++first) joined += (joined.empty() ? "" : " ") + *first;
  return joined;
}

// The handle and the name come first, then fields, whose values may have several words.
Result<PushFields> CallScriptPushFields(const CallScriptStep& step) {
  const auto& words = step.arguments;
  auto word = std::ranges::find_if(words, IsCallPushField);
  PushFields fields;
  if (word != words.begin()) {
    if (words[0] != "-") fields.emplace_back("handle", words[0]);
    std::string name = JoinWords(words.begin() + 1, word);
    if (!name.empty()) fields.emplace_back("name", name);
  }
  while (word != words.end()) {
    const size_t equals = word->find('=');
    const std::string key = word->substr(0, equals);
    auto next = std::find_if(word + 1, words.end(), IsCallPushField);
    std::string value = word->substr(equals + 1);
    for (++word; word != next; ++word) value += " " + *word;

    if (std::ranges::count(fields, key, &PushFields::value_type::first))
      return base::errorf("calls script step '{}' gives '{}' twice", step.verb, key);
    if (key == "uuid" && step.verb == "push-invalid")
      return Err("calls script step 'push-invalid' has no uuid");
    fields.emplace_back(key, value);
  }
  return fields;
}

// The text is what follows the verb; a path may hold blanks.
Err ReadPushFile(std::string_view text, CallScriptStep& step) {
  text.remove_prefix(text.find(step.verb) + step.verb.size());
  text.remove_prefix(text.find_first_not_of(" \t"));
  const std::string path(text.substr(0, text.find_last_not_of(" \t\r\n") + 1));

  std::ifstream file(path, std::ios::binary);
  if (!file) return base::errorf("calls script push-file: cannot read {}", path);
  std::string content(kMaxPush + 1, '\0');
  file.read(content.data(), std::streamsize(content.size()));
  if (file.bad()) return base::errorf("calls script push-file: {}: read error", path);
  content.resize(size_t(file.gcount()));
  if (content.size() > kMaxPush)
    return base::errorf("calls script push-file: {}: longer than the push payload's limit", path);
  if (!JsonObjectStrings(content))
    return base::errorf("calls script push-file: {} is not one JSON object", path);
  step.arguments = {path};
  step.file_text = std::move(content);
  return {};
}

Err Check(std::string_view text, CallScriptStep& step) {
  auto verb = std::ranges::find(kVerbs, step.verb, &Verb::name);
  if (verb == std::end(kVerbs)) return base::errorf("unknown calls script step '{}'", step.verb);
  if (verb->needs_argument && step.arguments.empty())
    return base::errorf("calls script step '{}' needs an argument", step.verb);
  if (step.verb == "refuse" &&
      (step.arguments.size() != 1 || !CallScriptRefusal(step.arguments[0])))
    return Err(
        "calls script step 'refuse' takes one of dnd, blocked, restricted, protected, sensitive, "
        "unentitled, unknown, off");
  if (step.verb == "push-file") return ReadPushFile(text, step);
  if (step.verb == "push" || step.verb == "push-invalid") return CallScriptPushFields(step).err();
  return {};
}

}  // namespace

int CallScriptStep::Number() const {
  if (arguments.empty()) return 0;
  return int(
      std::clamp<long long>(std::strtoll(arguments[0].c_str(), nullptr, 10), INT_MIN, INT_MAX));
}

Result<std::vector<CallScriptStep>> ParseCallScript(std::string_view script) {
  std::vector<CallScriptStep> steps;
  for (size_t end; !script.empty(); script.remove_prefix(std::min(end + 1, script.size()))) {
    end = std::min(script.find(';'), script.size());
    const std::string text(script.substr(0, end));
    std::istringstream words(text);
    CallScriptStep step;
    if (!(words >> step.verb)) continue;
    for (std::string word; words >> word;) step.arguments.push_back(word);
    if (Err err = Check(text, step)) return err;
    steps.push_back(std::move(step));
  }
  return steps;
}

std::optional<CallRefusal> CallScriptRefusal(std::string_view word) {
  constexpr std::pair<std::string_view, int> kWords[] = {
      {"off", -1},    {"unknown", 0},    {"unentitled", 1}, {"dnd", 3},
      {"blocked", 4}, {"restricted", 5}, {"protected", 6},  {"sensitive", 7},
  };
  for (auto [known, reason] : kWords)
    if (word == known) return CallRefusal(reason);
  return {};
}

std::string CallScriptPushPayload(const CallScriptStep& step, const Uuid& uuid) {
  const std::string member = "\"uuid\":" + JsonString(base::uuidtext(uuid));
  if (step.verb == "push-file") {
    auto strings = JsonObjectStrings(step.file_text);
    if (!strings) return "{}";
    if (strings->contains("uuid")) return step.file_text;
    const size_t inside = step.file_text.find('{') + 1;
    const bool empty = step.file_text[step.file_text.find_first_not_of(" \t\r\n", inside)] == '}';
    return std::string(step.file_text).insert(inside, member + (empty ? "" : ","));
  }

  const PushFields fields = *CallScriptPushFields(step);
  std::string payload;
  if (step.verb == "push" && !std::ranges::count(fields, "uuid", &PushFields::value_type::first))
    payload = member;
  for (const auto& [key, value] : fields)
    payload += (payload.empty() ? "" : ",") + JsonString(key) + ":" + JsonString(value);
  return "{" + payload + "}";
}

}  // namespace game_runtime
