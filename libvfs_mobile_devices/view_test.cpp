#include <gtest/gtest.h>

#include "libvfs_mobile_devices/tree.h"

namespace mobile_devices {
namespace {

using namespace interfaces;

struct Machine : Notifier, Locator, Sensors {
  Err Notify(const Context&, const std::string&, const std::string&, const std::string&) override {
    return {};
  }
  Result<Fix> Locate(const Context&) override { return ErrDenied; }
  std::vector<std::string> Names(const Context&) override { return {"light"}; }
  Result<std::vector<double>> Sample(const Context&, const std::string&) override {
    return std::vector<double>{7};
  }
};

std::shared_ptr<FS> tree() {
  auto machine = std::make_shared<Machine>();
  return New({.Notifier = machine, .Locator = machine, .Sensors = machine, .Owner = "glenda"});
}

TEST(View, ReadsFiles) {
  auto view = tree()->Open("light");
  ASSERT_EQ(view.err().text(), "");
  EXPECT_EQ((*view)->Stat().Owner, "glenda");
  std::string text(8, 0), rest(8, 0);
  auto buffer = [](std::string& s) {
    return Buffer(reinterpret_cast<uint8_t*>(s.data()), s.size());
  };
  EXPECT_EQ((*view)->Read(buffer(text)).Count, 8);
  const Transfer last = (*view)->Read(buffer(rest));
  EXPECT_TRUE(last.End);
  EXPECT_EQ(text + rest.substr(0, size_t(last.Count)), "   7.000000\n");
  EXPECT_TRUE(is((*view)->ReadDir(0).Error, ErrNotDir));
  EXPECT_EQ((*view)->Close().text(), "");
  EXPECT_TRUE(is((*view)->Close(), ErrClosed));
}

TEST(View, ListsTheDirectoryInParts) {
  auto view = *tree()->Open(".");
  EXPECT_TRUE(view->Stat().IsDir());
  EXPECT_TRUE(is(view->Read({}).Error, ErrIsDir));
  std::string names;
  View::Listing part;
  while (!(part = view->ReadDir(2)).End)
    for (const Stat& s : part.Entries) names += s.Name + (part.Entries.size() == 2 ? "+" : " ");
  EXPECT_EQ(names, "light+location+notification ");
  part = view->ReadDir(0);
  EXPECT_TRUE(part.Entries.empty() && !part.End && !part.Error);
  EXPECT_EQ((*tree()->Open("."))->ReadDir(-1).Entries.size(), 3u);
}

TEST(View, SaysWhatItCannotOpen) {
  for (const char* name : {"", "/", "/light", "light/", "a//b", "./light", "a/..", "\xff"})
    EXPECT_EQ(tree()->Open(name).err().text(), fmt::format("open {}: invalid argument", name));
  EXPECT_EQ(tree()->Open("a/b").err().text(), "open a/b: file does not exist");
  const Err refused = tree()->Open("notification").err();
  EXPECT_EQ(refused.text(), "open notification: permission denied");
  EXPECT_TRUE(is(refused, ErrPermission));
}

}  // namespace
}  // namespace mobile_devices
