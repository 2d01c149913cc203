#include "pkg/kern/tls_test.h"

namespace kern {
namespace {

// Of twice the same keys, so that one side reads what it has written itself.
Secrets secrets(int version, std::string_view hash, std::string_view enc) {
  auto& h = *std::ranges::find(tlshashtab, hash, &TlsHashalg::name);
  auto& e = *std::ranges::find(tlsencrypttab, enc, &TlsEncalg::name);
  std::string block;
  for (auto& part : {counting(h.maclen), counting(e.keylen), counting(e.ivlen, 0x40)})
    block += part + part;
  return newsecrets(version, hash, enc, base64(block));
}

std::vector<uint8_t> seal(Secret& s, int version, uint64_t seq, std::string_view text) {
  std::vector<uint8_t> record(RecHdrLen + s.front + text.size() + s.behind);
  record[0] = RApplication;
  base::putbe(&record[1], uint16_t(version));
  base::putbe(&record[3], uint16_t(text.size()));
  std::ranges::copy(text, &record[RecHdrLen + s.front]);
  record.resize(s.seal(seq, record));
  EXPECT_EQ(base::be<uint16_t>(&record[3]), record.size() - RecHdrLen);
  return record;
}

TEST(Suites, GiveTheValuesOfTheirStandards) {
  struct {
    int version;
    const char *hash, *enc, *body;
  } cases[] = {
      {0x303, "clear", "ccpoly64_aead", "013910b55e3e46594f6161cd20b5c2304dcc3bbf7b"},
      {0x303, "clear", "ccpoly96_aead", "c356de18c958c42d28d7ff2f29d2cdd88d05109e75"},
      {0x303, "sha1", "clear", "68656c6c6fe6748e46ed84fbfa963906b8563036b00896907b"},
      {0x300, "sha1", "clear", "68656c6c6f94950b39f9a3179713092444e97c57958cf1ae0d"},
  };
  for (auto& c : cases) {
    auto record = seal(*secrets(c.version, c.hash, c.enc).toserver, c.version, 1, "hello");
    EXPECT_EQ(hex(Bytes(record).subspan(RecHdrLen)), c.body) << c.hash << c.enc;
  }
}

// All pairs of algorithms in all versions.
TEST(Suites, OpenWhatTheySeal) {
  for (int version : {0x300, 0x301, 0x302, 0x303})
    for (const TlsHashalg& hash : tlshashtab)
      for (const TlsEncalg& enc : tlsencrypttab) {
        if (hash.name == "sha256" && version == SSL3Version) continue;
        SCOPED_TRACE(fmt::format("{:x} {} {}", version, hash.name, enc.name));
        Secrets one = secrets(version, hash.name, enc.name);
        Secrets two = secrets(version, hash.name, enc.name);
        uint64_t seq = 0;
        for (size_t size : {0, 1, 13, 16, 300}) {
          // A body of nothing but padding is refused.
          if (size == 0 && hash.maclen == 0 && enc.name.ends_with("_cbc") && version < TLS11Version)
            continue;
          const std::string text = counting(size, 7);
          auto record = seal(*one.toserver, version, seq, text);
          auto opened = two.toclient->open(seq++, record);
          EXPECT_EQ(opened.alert, 0) << opened.why;
          EXPECT_EQ(base::textof(opened.data), text);
        }
      }
}

// In the data, the MAC or the padding, each fault looks like the others.
TEST(Suites, TellEveryChangeAsABadMac) {
  for (int version : {0x301, 0x303})
    for (const TlsEncalg& enc : tlsencrypttab) {
      SCOPED_TRACE(fmt::format("{:x} {}", version, enc.name));
      const auto sealed =
          seal(*secrets(version, "sha1", enc.name).toserver, version, 0, counting(40));
      for (size_t at = RecHdrLen; at < sealed.size(); at++) {
        auto record = sealed;
        record[at] ^= 0x10;
        auto opened = secrets(version, "sha1", enc.name).toclient->open(0, record);
        EXPECT_EQ(opened.alert, EBadRecordMac) << at;
      }
      for (size_t size = RecHdrLen + 1; size < sealed.size(); size++) {
        auto record = sealed;
        record.resize(size);
        EXPECT_NE(secrets(version, "sha1", enc.name).toclient->open(0, record).alert, 0) << size;
      }
      auto record = sealed;
      EXPECT_EQ(secrets(version, "sha1", enc.name).toclient->open(1, record).alert, EBadRecordMac);
    }
}

TEST(Suites, PadToWholeBlocksAndPutARandomOneInFront) {
  auto size = [](int version, size_t n) {
    return seal(*secrets(version, "clear", "aes_128_cbc").toserver, version, 0, counting(n))
               .size() -
           RecHdrLen;
  };
  EXPECT_EQ(size(0x301, 13), 16u);
  EXPECT_EQ(size(0x301, 16), 32u);
  EXPECT_EQ(size(0x302, 16), 48u);
  auto s = secrets(0x303, "sha1", "aes_128_cbc").toserver;
  EXPECT_NE(seal(*s, 0x303, 0, "same"), seal(*s, 0x303, 0, "same"));
}

using Keys = KernTest;

TEST_F(Keys, AreCheckedBeforeTheyAreUsed) {
  auto refused = [](int version, const char* hash, const char* enc, std::string_view block) {
    return errorof([&] { newsecrets(version, hash, enc, block); });
  };
  EXPECT_EQ(refused(0x303, "sha2", "clear", ""), "unsupported hash algorithm");
  EXPECT_EQ(refused(0x303, "sha1", "aes", ""), "unsupported encryption algorithm");
  EXPECT_EQ(refused(0x303, "sha1", "aes_128_cbc", base64(counting(103))),
            "not enough secret data provided");
  EXPECT_EQ(refused(0x303, "sha1", "aes_128_cbc", base64(counting(104))), "");
  EXPECT_EQ(refused(0x300, "sha256", "rc4_128", base64(counting(96))),
            "sha256 cannot be used with SSL");
}

TEST(Dec64, PassesOverWhatIsNoDigit) {
  EXPECT_EQ(hex(dec64("AAEC\nAwQ=")), "0001020304");
  EXPECT_EQ(hex(dec64("//8+A")), "ffff3e");
  EXPECT_EQ(hex(dec64("=-A")), "");
}

}  // namespace
}  // namespace kern
