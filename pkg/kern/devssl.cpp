// The SSL device: records of SSL 2 over any descriptor, for programs that have agreed on
// their secrets already.
//
// A program opens ssl/clone, which makes a conversation and becomes its ctl file, and names
// a descriptor there. Secrets come through files or ctl, "alg" chooses a digest and a
// cipher, and then `data` carries records. A record is a header with its length, a digest
// of the secret, the data and the record's number, the data, and padding.
//
// Control messages make everything new aside and put it in force in one step: a message
// that fails changes nothing, so no data ever leaves with less protection than it had.
//
// Lock order: in.q or out.q, then ctlq. Who changes keys holds out.q and ctlq, so no record
// is under way; readers wait for the channel with in.q alone.

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "libcrypto/oscipher/oscipher.h"
#include "pkg/kern/carrier.h"
#include "pkg/kern/convtable.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

enum {
  sslQconvdir = convQclonus + 1,
  sslQdata,
  sslQctl,
  sslQsecretin,
  sslQsecretout,
  sslQencalgs,
  sslQhashalgs,
};

namespace {

enum Encryption { Noencryption, DESCBC, DESECB, RC4 };

struct SslOneWay {
  QLock q;  // one task at a time reads records, and one writes them

  Secretbytes secret;
  std::unique_ptr<oscipher::BlockCipher> des;
  std::unique_ptr<oscipher::KeyStream> rc4;
  uint8_t ivec[8] = {};
  uint32_t mid = 0;  // the number of the next record

  ~SslOneWay() { forget(); }
  void forget() {
    secret = Secretbytes();
    des.reset();
    rc4.reset();
    OPENSSL_cleanse(ivec, sizeof ivec);
  }
};

// What "alg" chooses.
struct Algorithms {
  const EVP_MD* hf = nullptr;
  size_t diglen = 0;
  Encryption encryptalg = Noencryption;
  size_t blocklen = 1;

  // Most data in a record without padding and in one with it, whose length has fewer bits.
  // Both fill whole blocks.
  size_t max() const { return 0x7FFF / blocklen * blocklen - diglen; }
  size_t maxpad() const { return 0x3FFF / blocklen * blocklen - diglen; }
};

struct Dstate : Owned {
  QLock ctlq;  // with out.q: guards what follows, and the keys; to read, either is enough
  std::shared_ptr<Carrier> c;
  Algorithms alg;
  SslOneWay in, out;

  BlockRef processed;  // the rest of the last record, under in.q
};

// ---- Algorithms ----

struct SslHashalg {
  std::string_view name;
  size_t diglen;
  const EVP_MD* (*hf)();
};
constexpr SslHashalg sslhashtab[] = {
    {"md5", 16, EVP_md5}, {"sha1", 20, EVP_sha1}, {"sha", 20, EVP_sha1}};

// The key is the first half of the secret and the initialisation vector the second. The
// weak kind has 40 bits that count.
template <bool weak>
void initDESkey(SslOneWay& w) {
  if (w.secret.size() < 8) Error("secret too short");
  Secretbytes key(w.secret.begin(), w.secret.begin() + 8);
  for (size_t i = 0; weak && i < 8; i += 2) key[i] &= 0x0F;
  if (w.secret.size() >= 16) std::copy_n(&w.secret[8], 8, w.ivec);
  w.des = made(oscipher::NewDES(key));
}

// The digests use no more of the secret than the cipher does.
template <size_t most>
void initRC4key(SslOneWay& w) {
  if (most < 256) w.secret.resize(std::min(w.secret.size(), most));
  w.rc4 = made(oscipher::NewRC4(Bytes(w.secret).first(std::min<size_t>(w.secret.size(), 256))));
}

struct SslEncalg {
  std::string_view name;
  size_t blocklen;
  Encryption alg;
  void (*keyinit)(SslOneWay& w);
};
constexpr SslEncalg sslencrypttab[] = {
    {"descbc", 8, DESCBC, initDESkey<false>},
    {"desecb", 8, DESECB, initDESkey<false>},
    {"des_56_cbc", 8, DESCBC, initDESkey<false>},
    {"des_56_ecb", 8, DESECB, initDESkey<false>},
    {"des_40_cbc", 8, DESCBC, initDESkey<true>},
    {"des_40_ecb", 8, DESECB, initDESkey<true>},
    {"rc4", 1, RC4, initRC4key<5>},
    {"rc4_256", 1, RC4, initRC4key<256>},
    {"rc4_128", 1, RC4, initRC4key<16>},
    {"rc4_40", 1, RC4, initRC4key<5>},
};

void cipher(SslOneWay& w, Encryption alg, Buffer data, bool encrypts) {
  auto run = [&](Buffer blocks, uint8_t* ivec) {
    encrypts ? w.des->encrypt(blocks, ivec) : w.des->decrypt(blocks, ivec);
  };
  if (alg == RC4) w.rc4->mix(data);
  if (alg == DESCBC) run(data, w.ivec);
  for (; alg == DESECB && !data.empty(); data = data.subspan(8)) {
    uint8_t none[8] = {};
    run(data.first(8), none);
  }
}

void digest(const SslOneWay& w, const Algorithms& alg, Bytes data, uint8_t* to) {
  uint8_t number[4];
  base::putbe(number, w.mid);
  oscipher::Hash(alg.hf).add(w.secret).add(data).add(number).sum(to);
}

// ---- Records ----

// One record with the first bytes of data, which it takes off.
BlockRef newrecord(Dstate& s, Bytes& data) {
  const Algorithms& alg = s.alg;
  size_t size = std::min(data.size(), alg.max()), pad = 0;
  if (const size_t over = (size + alg.diglen) % alg.blocklen) {
    if (size > alg.maxpad())
      size = alg.maxpad();
    else
      pad = alg.blocklen - over;
  }
  const size_t header = pad ? 3 : 2, length = alg.diglen + size + pad;

  BlockRef b = Allocb(int64_t(header + length));
  const Buffer record = b->room().first(header + length);
  base::putbe(record.data(), uint16_t(length | (pad ? 0 : 0x8000)));
  if (pad) record[2] = uint8_t(pad);
  const Buffer body = record.subspan(header), text = body.subspan(alg.diglen);
  if (size) std::memcpy(text.data(), data.data(), size);
  prng(text.last(pad));
  if (alg.hf) digest(s.out, alg, text, body.data());
  cipher(s.out, alg.encryptalg, body, true);
  s.out.mid++;
  b->Wp += std::ssize(record);
  data = data.subspan(size);
  return b;
}

void senddata(Dstate& s, Bytes data) {
  auto writer = Eqlock(s.out.q);
  if (!s.c) Error(Ebadusefd);
  const size_t size = data.size();
  try {
    do {
      s.c->flush();
      s.c->send(newrecord(s, data));
    } while (!data.empty());
  } catch (const Kerror& e) {
    if (e.Text == Eintr) throw Ktaken{e, int64_t(size - data.size())};
    throw;
  }
}

[[noreturn]] void badpad(size_t pad, size_t length) {
  Print("pad {} buf len {}\n", pad, length);
  Error("bad pad in ssl message");
}

// Leaves the data of a record, whose header is off, in the block.
void openrecord(Dstate& s, Block& b, size_t pad) {
  const Algorithms& alg = s.alg;
  if (alg.encryptalg && !alg.hf && b.length() == 0 && s.c->waiting() == 0)
    Error("ssl message too short (encrypting)");
  if (size_t(b.length()) % alg.blocklen) Error("ssl encrypted message too short");
  cipher(s.in, alg.encryptalg, b.data(), false);
  if (alg.hf) {
    if (size_t(b.length()) < alg.diglen)
      Errorf("ssl message too short ({})", alg.encryptalg ? "dig+enc" : "digesting");
    uint8_t right[EVP_MAX_MD_SIZE];
    digest(s.in, alg, b.data().subspan(alg.diglen), right);
    if (CRYPTO_memcmp(right, b.data().data(), alg.diglen) != 0) Error("bad digest");
    b.Rp += int64_t(alg.diglen);
  }
  if (size_t(b.length()) < pad) badpad(pad, size_t(b.length()));
  b.Wp -= int64_t(pad);
  s.in.mid++;
}

// Reads a record, unless another channel takes the place of this one meanwhile.
BlockRef readrecord(Dstate& s) {
  std::shared_ptr<Carrier> c;
  {
    auto lock = Eqlock(s.ctlq);
    c = s.c;
  }
  if (!c) Error(Ebadusefd);
  const Buffer h = c->need(3);
  const bool padded = !(h[0] & 0x80);
  const size_t length = base::be<uint16_t>(h.data()) & (padded ? 0x3FFF : 0x7FFF);
  const size_t pad = padded ? h[2] : 0;
  const int64_t header = padded ? 3 : 2;
  if (pad > length) badpad(pad, length);
  c->need(header + int64_t(length));

  auto lock = Eqlock(s.ctlq);
  if (c != s.c) return nullptr;
  BlockRef b = c->take(header + int64_t(length));
  b->Rp += header;
  openrecord(s, *b, pad);
  return b;
}

BlockRef readdata(Dstate& s, int64_t n) {
  auto reader = Eqlock(s.in.q);
  while (!s.processed) s.processed = readrecord(s);
  return qgrab(s.processed, n);
}

// ---- Control messages ----

void setchannel(Dstate& s, std::string_view fd) {
  ChanRef c = tlsbuftochan(fd);
  if (Device(*c).Dc == 'D') Error("cannot ssl encrypt devssl files");
  s.c = std::make_shared<Carrier>(std::move(c), &s, true);
  s.alg = {};
  s.in.mid = s.out.mid = 0;
}

void setalg(Dstate& s, const Cmdbuf& cb) {
  if (cb.F.size() < 2) Cmderror(cb, "no algorithms");
  if (!s.c) Error("must set fd before algorithm");
  Algorithms alg;
  SslOneWay in, out;
  if (cb.F[1] != "clear") {
    in.secret = s.in.secret.empty() ? s.out.secret : s.in.secret;
    out.secret = s.out.secret.empty() ? s.in.secret : s.out.secret;
    if (in.secret.empty()) Error("algorithm but no secret");
    for (size_t i = 1; i < cb.F.size(); i++) {
      if (auto h = std::ranges::find(sslhashtab, cb.F[i], &SslHashalg::name);
          h != std::end(sslhashtab)) {
        alg.hf = h->hf();
        alg.diglen = h->diglen;
      } else if (auto e = std::ranges::find(sslencrypttab, cb.F[i], &SslEncalg::name);
                 e != std::end(sslencrypttab)) {
        alg.encryptalg = e->alg;
        alg.blocklen = e->blocklen;
        e->keyinit(in);
        e->keyinit(out);
      } else {
        Error("bad algorithm");
      }
    }
    for (auto [now, next] : {std::pair(&s.in, &in), std::pair(&s.out, &out)}) {
      now->secret = std::move(next->secret);
      now->des = std::move(next->des);
      now->rc4 = std::move(next->rc4);
      std::ranges::copy(next->ivec, now->ivec);
    }
  }
  s.alg = alg;
}

void control(Dstate& s, Bytes message) {
  enum { sslCfd, sslCalg, sslCsin, sslCsout };
  static constexpr Cmdtab sslcmds[] = {
      {sslCfd, "fd", 2}, {sslCalg, "alg", 0}, {sslCsin, "secretin", 2}, {sslCsout, "secretout", 2}};
  const Secretcmd cb(message);
  // An error does not show the secret.
  if (cb.F.size() > 2 && (cb.F[0] == "secretin" || cb.F[0] == "secretout"))
    Cmderror({.F = {cb.F[0]}}, "wrong #args in control message");
  const int command = Lookupcmd(cb, sslcmds).Index;
  if (command == sslCfd) return setchannel(s, cb.F[1]);
  if (command == sslCalg) return setalg(s, cb);
  Secretbytes secret = dec64(cb.F[1]);
  if (secret.empty()) Error(Ebadarg);
  (command == sslCsin ? s.in : s.out).secret = std::move(secret);
}

}  // namespace

// ---- Files ----

static Convtable<Dstate>& dstate() {
  static constexpr std::string_view names[] = {
      "", "#D", "ssl", "clone", "", "data", "ctl", "secretin", "secretout", "encalgs", "hashalgs"};
  static auto& all = *new Convtable<Dstate>{
      .names = names,
      .convdir = sslQconvdir,
      .clonefirst = false,
      .most = 512,
      .perm = [](const Dstate*, int type) -> uint32_t { return type > sslQconvdir ? 0660 : 0555; }};
  return all;
}

// The files that have a part in the conversation.
static bool ofconversation(int type) { return type >= sslQdata && type <= sslQsecretout; }

static ChanRef sslopen(ChanRef c, int omode) {
  Openmode(omode);  // a bad mode must not count as an open file
  const int type = convTYPE(*c);
  std::lock_guard lock(dstate().mu);
  if (type == convQclonus) {
    dstate().clone(*c);
  } else if (!ofconversation(type)) {
    if (omode != OREAD) Error(Eperm);
  } else if (auto& s = dstate().all[convCONV(*c)]) {
    Devpermcheck(s->user, s->perm, omode);
    s->ref++;
    c->Aux = s;
  } else {
    dstate().put(*c, convCONV(*c), type);  // it was over before this file of it was opened
  }
  return Opened(std::move(c), omode);
}

static void sslclose(Chan& c) {
  if (!(c.Flag & COPEN) || !c.Aux || !dstate().leave(c)) return;
  Dstate& s = c.aux<Dstate>();
  // A note may have cut a record. Nobody who was killed waits for a peer that does not read.
  if (s.c && up->Deadline.load() == Never) Quietly([&] { s.c->flush(); });
  s.processed.reset();
  s.in.forget();
  s.out.forget();
  s.c.reset();
}

static BlockRef sslbread(Chan& c, int64_t n, int64_t offset) {
  return convTYPE(c) == sslQdata ? readdata(c.aux<Dstate>(), n) : Devbread(c, n, offset);
}

static int64_t sslread(Chan& c, Buffer buf, int64_t offset) {
  if (Isdir(c)) return Devdirread(c, buf, {}, convgen<dstate>);
  switch (convTYPE(c)) {
    case sslQctl:
      return Readstr(offset, buf, std::to_string(convCONV(c)));
    case sslQencalgs:
      return Readstr(offset, buf, Algnames(sslencrypttab));
    case sslQhashalgs:
      return Readstr(offset, buf, Algnames(sslhashtab));
    case sslQdata:
      return Readblist(sslbread(c, std::ssize(buf), offset).get(), buf, 0);
    default:
      Error(Ebadusefd);
  }
}

static int64_t sslwrite(Chan& c, Bytes data, int64_t) {
  const int type = convTYPE(c);
  if (!ofconversation(type)) Error(Ebadusefd);
  Dstate& s = c.aux<Dstate>();
  if (type == sslQdata) {
    senddata(s, data);
    return std::ssize(data);
  }
  std::shared_ptr<Carrier> old;  // closed without the locks; a reader may still have it
  auto writer = Eqlock(s.out.q);
  auto lock = Eqlock(s.ctlq);
  old = s.c;
  if (type == sslQctl)
    control(s, data);
  else
    (type == sslQsecretin ? s.in : s.out).secret = Secretbytes(data.begin(), data.end());
  return std::ssize(data);
}

const Dev ssldevtab = {
    .Dc = 'D',
    .Name = "ssl",
    .Gen = convgen<dstate>,
    .Attach = convattach<'D'>,
    .Open = sslopen,
    .Close = sslclose,
    .Read = sslread,
    .Bread = sslbread,
    .Write = sslwrite,
    .Wstat = convwstat<dstate>,
};

}  // namespace kern
