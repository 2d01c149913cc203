#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"

namespace kern {

// A tree of texts. Each read gives at most 4 bytes.
class Texts : public Devicefs {
 public:
  explicit Texts(std::vector<Devicefile> files) : files_(std::move(files)) {}
  std::vector<Devicefile> Files() override { return files_; }
  base::Result<std::shared_ptr<Devicehandle>> Open(std::string_view name, int) override {
    if (name == "broken") return base::Err("camera: no lens");
    return std::shared_ptr<Devicehandle>(new Text);
  }

 private:
  struct Text : Devicehandle {
    Deviceresult Read(Buffer buf, int64_t offset) override {
      if (offset == 100) return {.Error = base::Err("no fix")};
      int64_t n = Readstr(offset, buf.first(std::min<size_t>(buf.size(), 4)), text);
      return {.Count = n, .End = n == 0};
    }
    Deviceresult Write(Bytes data, int64_t) override {
      if (data.empty()) return {.Error = base::Err("nothing to say")};
      text.assign(data.begin(), data.end());
      return {.Count = int64_t(data.size())};
    }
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
  int64_t fd = ok(Sysopen("#N/camera", ORDWR));
  EXPECT_EQ(readsome(fd), "cont");
  EXPECT_EQ(readsome(fd), "ents");
  EXPECT_EQ(readsome(fd), "");
  uint8_t buf[1];
  EXPECT_EQ(failed(Syspread(fd, buf, 100)), "no fix");
  EXPECT_EQ(failed(Syswrite(fd, {})), "nothing to say");

  install({});  // what is open stays
  EXPECT_EQ(ok(Syswrite(fd, bytes("new"))), 3);
  EXPECT_EQ(readsome(fd, 100, 0), "new");
  ok(Sysclose(fd));
}

TEST_F(Services, CheckPermissionsBeforeTheTreeIsAsked) {
  install({{"broken", 0444}});
  EXPECT_EQ(failed(Sysopen("#N/broken", OWRITE)), "permission denied: '#N/broken'");
  EXPECT_EQ(failed(Sysopen("#N/broken", OREAD)), "camera: no lens: '#N/broken'");
  ChanRef walked = Namec("#N/broken", Aaccess);
  install({});
  EXPECT_EQ(errorof([&] { Device(*walked).Open(walked.share(), OREAD); }), Enonexist);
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
