#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/hostcall.h"

namespace kern {

// What a slow device waits for: a user, say.
static base::Event& patience = *new base::Event;

// A tree of texts. Each read gives at most 4 bytes.
class Texts : public Devicefs {
 public:
  explicit Texts(std::vector<Devicefile> files) : files_(std::move(files)) {}
  bool Knows(std::string_view name) const override { return name != "unknown"; }
  std::vector<Devicefile> Files(std::string_view name) override {
    EXPECT_NE(name, "unknown");
    if (name == "unheard") patience.wait();
    std::vector<Devicefile> some = files_;
    if (!name.empty()) std::erase_if(some, [&](const Devicefile& f) { return f.Name != name; });
    return some;
  }
  base::Result<std::shared_ptr<Devicehandle>> Open(std::string_view name, int) override {
    if (name == "broken") return base::Err("camera: no lens");
    if (name == "slow") patience.wait();
    return std::shared_ptr<Devicehandle>(new Text);
  }

 private:
  struct Text : Devicehandle {
    Deviceresult Read(Buffer buf, int64_t offset) override {
      if (offset == 100) return {.Error = base::Err("no fix")};
      if (offset == 200) patience.wait();
      std::lock_guard lock(mu);
      return {.Count = Readstr(offset, buf.first(std::min<size_t>(buf.size(), 4)), text)};
    }
    Deviceresult Write(Bytes data, int64_t offset) override {
      if (offset == 200) patience.wait();
      std::lock_guard lock(mu);
      if (data.empty()) return {.Error = base::Err("nothing to say")};
      text.assign(data.begin(), data.end());
      return {.Count = int64_t(data.size())};
    }
    std::mutex mu;
    std::string text = "contents";
  };
  std::vector<Devicefile> files_;
};

class Services : public KernTest {
 protected:
  ~Services() override { Setdevicefs(nullptr); }
};

static void install(std::vector<Devicefile> files) {
  Setdevicefs(std::make_shared<Texts>(std::move(files)));
}

TEST_F(Services, AreNoneWithoutATree) {
  EXPECT_EQ(list("#N"), "");
  EXPECT_EQ(failed(Sysopen("#N/camera", OREAD)), "file does not exist: '#N/camera'");
  EXPECT_EQ(failed(Syscreate("#N/camera", OREAD, 0666)), "permission denied: '#N/camera'");
}

TEST_F(Services, AreReadAndWritten) {
  install({{"camera", 0666}, {"broken", 0444}});
  EXPECT_EQ(list("#N"), "camera broken");
  const File fd("#N/camera", ORDWR);
  EXPECT_EQ(readsome(fd), "cont");
  EXPECT_EQ(readsome(fd), "ents");
  EXPECT_EQ(readsome(fd), "");
  uint8_t buf[1];
  EXPECT_EQ(failed(Syspread(fd, buf, 100)), "no fix");
  EXPECT_EQ(failed(Syswrite(fd, {})), "nothing to say");

  install({});  // what is open stays
  EXPECT_EQ(ok(Syswrite(fd, bytes("new"))), 3);
  EXPECT_EQ(readsome(fd, 100, 0), "new");
}

TEST_F(Services, CheckPermissionsBeforeTheTreeIsAsked) {
  install({{"broken", 0444}});
  EXPECT_EQ(failed(Sysopen("#N/broken", OWRITE)), "permission denied: '#N/broken'");
  EXPECT_EQ(failed(Sysopen("#N/broken", OREAD)), "camera: no lens: '#N/broken'");
  ChanRef walked = Namec("#N/broken", Aaccess);
  install({});
  EXPECT_EQ(errorof([&] { Device(*walked).Open(walked.share(), OREAD); }), Enonexist);
}

TEST_F(Services, AreNotAskedForWhatTheyCannotHave) {
  install({{"unknown", 0444}});
  EXPECT_EQ(refused("#N/unknown", OREAD), Enonexist);
}

TEST_F(Services, LetGoOfAProcessThatIsNoted) {
  install({{"slow", 0444}, {"camera", 0666}});
  const File fd("#N/camera", ORDWR);
  const std::function<Sysint()> calls[] = {
      [] { return Sysopen("#N/slow", OREAD); },
      [&fd] {
        std::vector<uint8_t> buf(10);  // gone before the device uses its own
        return Syspread(fd, buf, 200);
      },
      [&fd] { return Syspwrite(fd, bytes("cheese"), 200); },
  };
  for (auto& call : calls) {
    std::string error;
    {
      Process caller([&] { error = failed(call()); });
      caller.reachwait();
      Procinterrupt(*caller.proc);
    }
    EXPECT_TRUE(error.starts_with(Eintr)) << error;
  }

  // But not for ever: each time a task of the host's goes on waiting.
  std::string error = Eintr.data();
  {
    Process caller([&] {
      for (int n = 0; n < 2 * kMosthostcalls && error == Eintr; n++)
        error = refused("#N/unheard", OREAD);
    });
    caller.interrupt();
  }
  EXPECT_EQ(error, "resource temporarily unavailable");
  patience.set();
  while (hostcalls + usercalls) std::this_thread::yield();

  // Those that wait for a user keep nobody from what the host answers at once.
  usercalls = kMosthostcalls;
  EXPECT_EQ(refused("#N/camera", OREAD), "resource temporarily unavailable");
  EXPECT_EQ(list("#N"), "slow camera");
  usercalls = 0;
}

TEST_F(Services, KeepTheirIdentity) {
  install({{"one", 0444}, {"two", 0444}});
  Qid one = Namec("#N/one", Aaccess)->Qid, two = Namec("#N/two", Aaccess)->Qid;
  EXPECT_NE(one.Path, two.Path);
  install({{"two", 0666}});
  EXPECT_EQ(Namec("#N/two", Aaccess)->Qid, two);
  install({{"new", 0444}, {"one", 0444}});
  EXPECT_EQ(Namec("#N/one", Aaccess)->Qid, one);
}

}  // namespace kern
