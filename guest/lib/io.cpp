// The kernel's calls take or give a part at a time, and tell a failure as a text. Most
// programs want all or nothing, so that is dealt with here, once: reading and writing go on
// to the end, or the program says why not and ends. Who can go on after a failure calls what
// returns false or nothing; no guest program has exceptions.

#include "guest/lib/io.h"

#include <algorithm>
#include <charconv>
#include <chrono>

#include "base/bytes.h"
#include "base/words.h"

std::string errstr() {
  char buf[128] = "";
  errstr(buf, sizeof buf);
  return buf;
}

std::string errstr(const std::string& file) {
  std::string why = errstr();
  // The kernel names what it cannot find.
  return why.ends_with('\'') ? why : text(why, ": '", file, '\'');
}

int64_t number(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n"), text.size()));
  int64_t n = 0;
  std::from_chars(text.data(), text.data() + text.size(), n);
  return n;
}

int64_t thousandths(std::string_view text) {
  int64_t n = 0;
  int decimals = -1, digits = 0;  // none before the point
  for (char c : text) {
    if (c == '.' && decimals < 0) {
      decimals = 0;
    } else if (c < '0' || c > '9' || n > INT64_MAX / 100000) {
      return -1;
    } else if (digits++, decimals < 3) {
      n = n * 10 + c - '0';
      decimals += decimals >= 0;
    }
  }
  for (; decimals < 3; decimals++) n *= decimals < 0 ? 1 : 10;
  return digits ? n : -1;
}

std::string padded(std::string_view text, size_t width) {
  return std::string(std::max(width, text.size()) - text.size(), ' ').append(text);
}

std::string hex(uint32_t number, size_t digits) {
  std::string s(digits, '0');
  for (; digits > 0; number >>= 4) s[--digits] = "0123456789abcdef"[number & 15];
  return s;
}

void write(int fd, std::string_view text) {
  while (!text.empty()) {
    int n = write(fd, text.data(), int(text.size()));
    if (n <= 0) {
      std::string why = errstr();
      if (why != "i/o on hungup channel") warn(why);  // a pipe that nobody reads is no fault
      exits("write error");
    }
    text.remove_prefix(size_t(n));
  }
}

std::string_view read(int fd, std::span<char> room) {
  int n = read(fd, room.data(), int(room.size()));
  if (n >= 0) return {room.data(), size_t(n)};
  warn(errstr());
  exits("read error");
}

std::string_view readfull(int fd, std::span<char> room) {
  size_t n = 0;
  for (std::string_view next; n < room.size() && !(next = read(fd, room.subspan(n))).empty();)
    n += next.size();
  return {room.data(), n};
}

bool readall(int fd, std::string& all) {
  char buf[8192];
  int n;
  while ((n = read(fd, buf, sizeof buf)) > 0) all.append(buf, size_t(n));
  return n == 0;
}

std::string readall(int fd) {
  std::string all;
  if (readall(fd, all)) return all;
  warn(errstr());
  exits("read error");
}

bool tell(const std::string& file, std::string_view message) {
  int fd = open(file.c_str(), OWRITE);
  if (fd < 0) return false;
  int n = write(fd, message.data(), int(message.size()));
  close(fd);
  return n >= 0;
}

bool Lines::next(std::string& line) {
  size_t end, seen = at_;
  while ((end = read_.find('\n', seen)) == read_.npos) {
    char buf[8192];
    std::string_view more = read(fd_, buf);
    if (more.empty()) {
      line = read_.substr(at_);
      read_.clear();
      at_ = 0;
      return !line.empty();
    }
    read_.erase(0, at_);
    at_ = 0;
    seen = read_.size();
    read_ += more;
  }
  line = read_.substr(at_, end - at_);
  at_ = end + 1;
  return true;
}

bool Lines::ready() const { return read_.find('\n', at_) != read_.npos; }

std::string date(int64_t time) {
  using namespace std::chrono;
  const sys_days day = floor<days>(sys_seconds(seconds(time)));
  year_month_day at(day);
  auto two = [](unsigned n, char before) { return text(n < 10 ? text(before) : "", n); };
  const auto clock = unsigned(time - day.time_since_epoch().count() * int64_t(86400));
  return text(std::string_view("SunMonTueWedThuFriSat").substr(weekday(day).c_encoding() * 3, 3),
              ' ',
              std::string_view("JanFebMarAprMayJunJulAugSepOctNovDec")
                  .substr(unsigned(at.month()) * 3 - 3, 3),
              ' ', two(unsigned(at.day()), ' '), ' ', two(clock / 3600, '0'), ':',
              two(clock / 60 % 60, '0'), ':', two(clock % 60, '0'), " GMT ", int(at.year()));
}

std::optional<fcall::Dir> stat(const std::string& name) {
  uint8_t buf[2048];
  fcall::Dir dir;
  int n = stat(name.c_str(), buf, sizeof buf);
  if (n < 0 || !fcall::ConvM2D({buf, size_t(n)}, dir)) return {};
  return dir;
}

bool eachentry(const std::string& name, const std::function<void(const fcall::Dir&)>& f) {
  int fd = open(name.c_str(), OREAD), n;
  if (fd < 0) return false;
  char buf[8192];
  fcall::Dir dir;
  while ((n = read(fd, buf, sizeof buf)) > 0) {  // whole entries
    fcall::Bytes left = base::bytesof(std::string_view(buf, size_t(n)));
    for (; size_t size = fcall::ConvM2D(left, dir); left = left.subspan(size)) f(dir);
  }
  close(fd);
  return n == 0;
}

std::optional<std::vector<fcall::Dir>> list(const std::string& name) {
  std::vector<fcall::Dir> entries;
  if (!eachentry(name, [&](const fcall::Dir& dir) { entries.push_back(dir); })) return {};
  std::ranges::stable_sort(entries, {}, &fcall::Dir::Name);
  auto twice = std::ranges::unique(entries, {}, &fcall::Dir::Name);
  entries.erase(twice.begin(), twice.end());
  return entries;
}

fcall::Dir nochange() {
  constexpr uint32_t same = 0xFFFFFFFF;
  return {0xFFFF, same, {~0ull, same, 0xFF}, same, same, same, -1};
}

bool wstat(const std::string& name, const fcall::Dir& change) {
  uint8_t buf[2048];
  return wstat(name.c_str(), buf, int(fcall::ConvD2M(change, buf))) >= 0;
}

// What an open file is, from the fixed places in its packed entry. Every program asks that at its
// end, and would take a tenth longer if it took the whole entry apart.
struct Numbers {
  uint64_t path = 0;  // of the qid
  uint32_t mode = 0;
  uint64_t length = 0;
};
static Numbers numbers(int fd) {
  uint8_t entry[2048];
  if (fstat(fd, entry, sizeof entry) < int(fcall::STATFIXLEN)) return {};
  return {base::le<uint64_t>(entry + 13), base::le<uint32_t>(entry + 21),
          base::le<uint64_t>(entry + 33)};
}

// Only of the host's files: others may refuse a change of nothing.
bool kept(int fd) {
  uint8_t buf[2048];
  return !onhost(numbers(fd).path) || fwstat(fd, buf, int(fcall::ConvD2M(nochange(), buf))) >= 0;
}

std::string within(std::string_view dir, std::string_view name) {
  return text(dir, dir.ends_with('/') ? "" : "/", name);
}

std::string basename(std::string_view name) {
  while (name.size() > 1 && name.ends_with('/')) name.remove_suffix(1);
  return std::string(name.substr(name.rfind('/') + 1));
}

std::string folderof(std::string_view name) {
  return std::string(name.substr(0, name.rfind('/') + 1));
}

std::string pathof(int fd) {
  char path[4096];
  return fd2path(fd, path, sizeof path) < 0 ? "" : path;
}

Args::Args(int argc, char** argv, std::string_view letters, const char* usage) : usage_(usage) {
  int i = 1;
  for (; i < argc && argv[i][0] == '-' && argv[i][1]; i++) {
    for (const char* at = argv[i] + 1; *at; at++) {
      size_t known = letters.find(*at);
      if (*at == ':' || known == letters.npos) misused();
      given_[size_t(*at)] = "";
      if (!letters.substr(known + 1).starts_with(':')) continue;
      if (!at[1] && ++i == argc) misused();
      given_[size_t(*at)] = at[1] ? at + 1 : argv[i];
      break;
    }
  }
  names.assign(argv + i, argv + argc);
}

void Args::misused() const {
  write(2, text("usage: ", argv0, " ", usage_, '\n'));
  exits("usage");
}

const char* Args::operator[](char letter) const { return given_[size_t(letter)]; }

int Args::number(char letter, int otherwise) const {
  if (!(*this)[letter]) return otherwise;
  std::string_view value = (*this)[letter];
  auto n = base::number<int>(value);
  if (!n || *n < 0) misused();
  return *n;
}

int joining(const Args& args) {
  if (args['a'] && args['b']) args.misused();
  return (args['a'] ? MAFTER : args['b'] ? MBEFORE : MREPL) | (args['c'] ? MCREATE : 0);
}

int eachfile(const Args& args, const std::function<void(int fd, const std::string& name)>& f) {
  if (args.names.empty()) f(0, "");
  int failed = 0;
  for (const std::string& name : args.names) {
    int fd = open(name.c_str(), OREAD);
    if (fd < 0) {
      warn(errstr());
      failed = 1;
      continue;
    }
    if (numbers(fd).mode & DMDIR) {  // its entries are no text: grep word * must not find in them
      warn(name, " is a folder");
      failed = 1;
    } else {
      f(fd, name);
    }
    close(fd);
  }
  return failed;
}

// Whether the standard output goes to the end of this file. Only files of the host count: devices
// may well answer what is written to them.
static bool isoutput(int fd) {
  const Numbers in = numbers(fd);
  return in.length > 0 && onhost(in.path) && in.path == numbers(1).path;
}

int eachstream(const Args& args, const std::function<void(int fd, const std::string& name)>& f) {
  bool well = true;
  int failed = eachfile(args, [&](int fd, const std::string& name) {
    if (!isoutput(fd)) return f(fd, name);
    warn(name.empty() ? "the input" : name, " is where the output goes");
    well = false;
  });
  return failed || !well;
}
