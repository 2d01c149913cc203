// {"users": {"glenda": {"scale": 2, "window": "800x600", "screen": "fullhd"}}}
//
// Each change reads the file, changes one user's entry and puts a new file in the old
// one's place, so a reader never sees half of one. Defaults are not stored, and a user
// without settings has no entry.

#include "cmd/morvane/settings.h"

#include <strings.h>

#include <filesystem>
#include <map>
#include <nlohmann/json.hpp>

#include "base/words.h"
#include "cmd/morvane/home.h"

using base::Err;
using base::Result;
using draw::Point;
using nlohmann::ordered_json;
using screen::Termsettings;

namespace {

struct Entry {
  std::optional<double> Scale;
  std::string Window, Screen;
};
using Users = std::map<std::string, Entry>;

// Throws when it is no object; null has no members.
const ordered_json::object_t& members(const ordered_json& object) {
  static const ordered_json::object_t none;
  return object.is_null() ? none : object.get_ref<const ordered_json::object_t&>();
}

// The member of that name, in whatever capitals.
const ordered_json* member(const ordered_json& object, const char* name) {
  for (auto& [key, value] : members(object))
    if (strcasecmp(key.c_str(), name) == 0 && !value.is_null()) return &value;
  return nullptr;
}

Err load(const std::string& path, Users& users) {
  Result<std::string> text = readfile(path);
  if (!text) return text.err();
  if (text->empty()) return {};
  try {
    ordered_json file = ordered_json::parse(*text);
    const ordered_json* all = member(file, "users");
    if (!all) return {};
    for (auto& [user, object] : members(*all)) {
      Entry& e = users[user];
      if (auto* scale = member(object, "scale")) e.Scale = scale->get<double>();
      if (auto* window = member(object, "window")) e.Window = window->get<std::string>();
      if (auto* screen = member(object, "screen")) e.Screen = screen->get<std::string>();
    }
    return {};
  } catch (const ordered_json::exception& e) {
    return base::errorf("{}: {}", path, e.what());
  }
}

Err store(const std::string& path, const Users& users) {
  ordered_json all = ordered_json::object();
  for (auto& [user, e] : users) {
    ordered_json& object = all[user] = ordered_json::object();
    if (e.Scale) object["scale"] = *e.Scale;
    if (!e.Window.empty()) object["window"] = e.Window;
    if (!e.Screen.empty()) object["screen"] = e.Screen;
  }
  std::string text =
      ordered_json{{"users", all}}.dump(1, '\t', false, ordered_json::error_handler_t::replace) +
      "\n";
  return replacefile(path, text);
}

// Puts an entry in the place of the user's, or removes it.
Err update(const std::string& path, const std::string& user, const std::optional<Entry>& entry) {
  static constinit std::mutex mu;
  std::lock_guard lock(mu);
  auto locked = lockfolder(std::filesystem::path(path).parent_path());
  if (!locked) return locked.err();
  Users users;
  if (Err err = load(path, users)) return err;
  if (entry)
    users[user] = *entry;
  else
    users.erase(user);
  return store(path, users);
}

// A window's size, when it is one that a window can have.
std::optional<Point> parsewh(std::string_view text) {
  auto side = [](std::string_view s) {
    if (s.starts_with('+')) s.remove_prefix(1);
    const int n = base::number<int>(s).value_or(0);
    return n >= 64 && n <= 16384 ? n : 0;
  };
  size_t x = text.find('x');
  if (x == text.npos) return {};
  Point size{side(text.substr(0, x)), side(text.substr(x + 1))};
  if (!size.X || !size.Y) return {};
  return size;
}

std::string sizetext(Point size) { return fmt::format("{}x{}", size.X, size.Y); }

std::optional<Entry> entryof(const Termsettings& t) {
  Entry e;
  if (t.Scale != 1) e.Scale = t.Scale;
  if (t.Window != Point()) e.Window = sizetext(t.Window);
  if (t.Screen != Point()) e.Screen = screen::ScreenSizeName(t.Screen);
  if (!e.Scale && e.Window.empty() && e.Screen.empty()) return {};
  return e;
}

}  // namespace

screen::Options screenoptions(const std::string& path, const std::string& user,
                              const std::function<void(const Err&)>& warn) {
  screen::Options options{.Title = "Morvane", .Scale = 1};
  if (path.empty()) return options;

  Users users;
  if (Err err = load(path, users)) warn(err);
  const Entry& e = users[user];
  Termsettings saved;
  if (e.Scale && (*e.Scale == 0 || (*e.Scale >= 0.1 && *e.Scale <= 16)))
    options.Scale = saved.Scale = *e.Scale;
  if (auto window = parsewh(e.Window)) {
    options.Geometry = sizetext(*window);
    saved.Window = *window;
  }
  if (!e.Screen.empty())
    if (auto size = screen::ParseScreenSize(e.Screen)) options.ScreenSize = saved.Screen = *size;

  options.Saved = saved;
  options.OnSave = [=](const Termsettings& t) { return update(path, user, entryof(t)); };
  options.OnReset = [=] { return update(path, user, {}); };
  return options;
}
