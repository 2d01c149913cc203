#include "pkg/ip/ip.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <random>

namespace ip {
namespace {

TEST(Parseip, ReadsWhatProgramsWrite) {
  struct {
    std::string_view text;
    const char* want;  // as it is shown again; null: refused
    int64_t result = 6;
  } cases[] = {
      {"1.2.3.4", "1.2.3.4", 0x01020304},
      {"10", "10.0.0.0", 0x0A000000},
      {"10.1", "10.0.0.1", 0x0A000001},
      {"10.1.2", "10.0.1.2", 0x0A000102},
      {"128.1.2", "128.1.0.2", 0x80010002},
      {"192.1.2", "192.1.2.0", 0xC0010200},
      {"0x7f.1", "127.0.0.1", 0x7F000001},
      {"010.0.0.1", "8.0.0.1", 0x08000001},
      {"300.1.1.1", "44.1.1.1", 0x2C010101},
      {"1.2.3.4 more", "1.2.3.4", 0x01020304},
      {"::1", "::1"},
      {"::", "::"},
      {"1:2:3", "::1:2:3"},
      {"1:2:3:4:5:6:7:8", "1:2:3:4:5:6:7:8"},
      {"::ffff:1.2.3.4", "1.2.3.4"},
      {"fe80::1%5", "fe80::1"},
      {"1:2:3:4:5:6:7:8:9", nullptr},
      {"12345::", nullptr},
      {"1::2::3", nullptr},
      {"1.2.3.4.5", nullptr},
      {"1.2.3.4x", nullptr},
      {"*", nullptr},
      {"", nullptr},
      {"localhost", nullptr},
      {"1:2:3:4:5:6:7:1.2.3.4", nullptr},
  };
  for (auto& c : cases) {
    Addr a;
    a.fill(7);
    EXPECT_EQ(Parseip(a, c.text), c.want ? c.result : -1) << c.text;
    EXPECT_EQ(Eipfmt('I', a), c.want ? c.want : "::") << c.text;
  }
}

TEST(Wholeip, TakesNoHostNameForAnAddress) {
  for (auto name :
       {"db-1.example", "0-day.example", "fe_01", "cafe-x", "cafe", "1.2.3.4 more", "1.2.3.4%lo",
        "1.2.3.4:80", "10.de", "", "*", "300.1.1.1", "::1.2.3.256", "2130706433"})
    EXPECT_FALSE(Wholeip(name)) << name;
  for (auto [text, shown] : {std::pair("10.0.0.7", "10.0.0.7"),
                             {"0x7f.1", "127.0.0.1"},
                             {"::FFFF:1.2.3.4", "1.2.3.4"},
                             {"fe80::1%wlan-0", "fe80::1"},
                             {"::", "::"}}) {
    auto a = Wholeip(text);
    ASSERT_TRUE(a) << text;
    EXPECT_EQ(Eipfmt('I', *a), shown);
  }
}

TEST(Eipfmt, ShowsMasksAndOtherAddresses) {
  Addr m{};
  EXPECT_EQ(Eipfmt('M', m), "/0");
  std::fill_n(m.begin(), 8, 0xFF);
  EXPECT_EQ(Eipfmt('M', m), "/64");
  m[8] = 0xE0;
  EXPECT_EQ(Eipfmt('M', m), "/67");
  m[15] = 1;
  EXPECT_EQ(Eipfmt('M', m), "ffff:ffff:ffff:ffff:e000::1");
  m.fill(0xFF);
  EXPECT_EQ(Eipfmt('M', m), "/128");
  const uint8_t v4mask[] = {255, 255, 255, 0}, ether[] = {10, 27, 44, 61, 78, 95};
  EXPECT_EQ(Eipfmt('M', V4tov6(v4mask)), "255.255.255.0");
  EXPECT_EQ(Eipfmt('V', v4mask), "255.255.255.0");
  EXPECT_EQ(Eipfmt('E', ether), "0a1b2c3d4e5f");
  EXPECT_EQ(Eipfmt('V', {}), "(eipfmt)");
}

// But for a single group of zeros, which the host writes out.
TEST(Eipfmt, AgreesWithTheHost) {
  std::mt19937 random(1);
  for (int n = 0; n < 100000; n++) {
    Addr a;
    for (size_t i = 0; i < 16; i += 2) {
      uint16_t group = random() % 2 ? 0 : uint16_t(random() % 3 ? random() % 16 : random());
      a[i] = uint8_t(group >> 8);
      a[i + 1] = uint8_t(group);
    }
    a[0] |= 0x20;
    char host[INET6_ADDRSTRLEN];
    inet_ntop(AF_INET6, a.data(), host, sizeof host);
    std::string ours = Eipfmt('I', a);
    Addr back;
    EXPECT_EQ(Parseip(back, host), 6) << host;
    EXPECT_EQ(back, a) << host;
    EXPECT_EQ(inet_pton(AF_INET6, ours.c_str(), back.data()), 1) << ours;
    EXPECT_EQ(back, a) << ours;
    if (std::string_view(host).find("::") != std::string_view::npos) {
      EXPECT_EQ(ours, host);
    }
  }
}

}  // namespace
}  // namespace ip
