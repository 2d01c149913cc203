// An address and a number of a port need no translation. For names the host is asked,
// whose files and servers know best. Services that only Plan 9 programs use are in a list
// of our own.

#include "pkg/kern/connserver.h"

#include <netdb.h>

#include <algorithm>
#include <vector>

#include "pkg/ip/ip.h"
#include "pkg/kern/hostcall.h"
#include "pkg/kern/parse.h"
#include "pkg/kern/socket.h"

namespace kern {

// translate keeps the first ones in the resolver's order and drops the rest.
constexpr size_t kMostaddresses = 8;

// Services that the host's own list may lack.
static constexpr struct {
  // Compared exactly, so case counts: "NeWS" is found, "news" is not.
  std::string_view name;
  uint16_t port;
} cstab[] = {
    // clang-format off
    {"cs", 1}, {"echo", 7}, {"discard", 9}, {"systat", 11}, {"daytime", 13}, {"netstat", 15},
    {"chargen", 19}, {"ftp-data", 20}, {"ftp", 21}, {"ssh", 22}, {"telnet", 23}, {"smtp", 25},
    {"time", 37}, {"whois", 43}, {"dns", 53}, {"domain", 53}, {"uucp", 64}, {"gopher", 70},
    {"rje", 77}, {"finger", 79}, {"http", 80}, {"link", 87}, {"supdup", 95}, {"hostnames", 101},
    {"iso-tsap", 102}, {"x400", 103}, {"x400-snd", 104}, {"csnet-ns", 105}, {"pop-2", 109},
    {"pop3", 110}, {"portmap", 111}, {"uucp-path", 117}, {"nntp", 119}, {"netbios", 139},
    {"imap4", 143}, {"NeWS", 144}, {"print-srv", 170}, {"z39.50", 210}, {"fsb", 400},
    {"sysmon", 401}, {"proxy", 402}, {"proxyd", 404}, {"https", 443}, {"cifs", 445},
    {"ssmtp", 465}, {"rexec", 512}, {"login", 513}, {"shell", 514}, {"printer", 515},
    {"courier", 530}, {"cscan", 531}, {"snntp", 563}, {"9fs", 564}, {"whoami", 565},
    {"guard", 566}, {"ticket", 567}, {"dlsftp", 666}, {"fmclient", 729}, {"imaps", 993},
    {"pop3s", 995}, {"ingreslock", 1524}, {"pptp", 1723}, {"nfs", 2049}, {"webster", 2627},
    {"weather", 3000}, {"secstore", 5356}, {"Xdisplay", 6000}, {"styx", 6666}, {"mpeg", 6667},
    {"rstyx", 6668}, {"infdb", 6669}, {"infsigner", 6671}, {"infcsigner", 6672},
    {"inflogin", 6673}, {"bandt", 7330}, {"face", 32000}, {"dhashgate", 11978},
    {"exportfs", 17007}, {"rexexec", 17009}, {"ncpu", 17010}, {"cpu", 17013}, {"rcpu", 17019},
    {"t9fs", 17020}, {"glenglenda2", 17021}, {"glenglenda3", 17022}, {"glenglenda4", 17023},
    {"glenglenda5", 17024}, {"glenglenda6", 17025}, {"glenglenda7", 17026}, {"glenglenda8", 17027},
    {"glenglenda9", 17028}, {"glenglenda10", 17029}, {"flyboy", 17032}, {"venti", 17034},
    {"wiki", 17035}, {"vica", 17036},
    // clang-format on
};

// What the host's resolver knows, in its order.
static std::vector<Address> ask(const char* host, const char* service) {
  // Stays empty when the resolver fails, so callers cannot tell a failure from an unknown name.
  std::vector<Address> all;
  // One of each address; but a service may be known for datagrams only.
  addrinfo want{.ai_socktype = host ? SOCK_STREAM : 0}, *list = nullptr;
  if (getaddrinfo(host, service, &want, &list) != 0) return all;
  for (addrinfo* a = list; a; a = a->ai_next) all.push_back(addressof(a->ai_addr));
  freeaddrinfo(list);
  return all;
}

// Tries a number, then the host's list, then cstab; the first that knows the service wins. 0 means
// that none does, or that the service is empty.
static int64_t lookupport(const std::string& service) {
  if (service.empty()) return 0;
  // Only a string that is a number to its end counts: "80x" leaves a rest and is looked up as a
  // name. The range is left to translate, so 70000 is returned as it is and refused there.
  if (Number n = strtoul(service); n.ok && n.rest.empty()) return int64_t(n.value);
  // The closure holds its own copy of the string, so it needs nothing of this frame if a note ends
  // the wait early.
  auto known = Hostcall([service] { return ask(nullptr, service.c_str()); });
  // Where the host gives several entries, the first one's port decides.
  if (!known.empty()) return known[0].port;
  for (auto& row : cstab)
    if (row.name == service) return row.port;
  return 0;
}

std::string translate(std::string_view request) {
  size_t first = request.find('!'), last = request.rfind('!');
  // Must come before the cuts below: with exactly two marks, first lies before last and neither is
  // npos. "tcp!*!564" is cut into "tcp", "*" and "564".
  if (std::ranges::count(request, '!') != 2) Error("can't translate");
  std::string_view proto = request.substr(0, first);
  std::string host(request.substr(first + 1, last - first - 1)), service(request.substr(last + 1));

  int64_t port = lookupport(service);
  // Also catches the 0 that lookupport returns for an unknown service.
  if (port <= 0 || port > 65535) Error("no translation for port found");
  // The blank at the end parts the file to open from the address to write. "net" leaves the choice
  // of protocol to us, and we take tcp.
  std::string clone = fmt::format("/net/{}/clone ", proto == "net" ? "tcp" : proto);
  // No host to look up, so the address is the port alone: "net!*!564" gives "/net/tcp/clone 564".
  if (host == "*") return clone + std::to_string(port);

  // An address written out in full gives one entry without asking the host; otherwise the resolver
  // may give several, or none.
  std::vector<Address> all;
  if (auto address = ip::Wholeip(host))
    all.push_back({*address});
  else
    all = Hostcall([host] { return ask(host.c_str(), nullptr); });
  if (all.empty()) Error("no translation for host found");
  if (all.size() > kMostaddresses) all.resize(kMostaddresses);

  std::string answer;
  // The newline goes before each line but the first, so the answer does not end in one. The port
  // is the one found above, not the one in the Address, since the resolver was asked about the
  // host without a service.
  for (const Address& one : all)
    answer += fmt::format("{}{}{}!{}", answer.empty() ? "" : "\n", clone, ip::Eipfmt('I', one.addr),
                          port);
  return answer;
}

}  // namespace kern
