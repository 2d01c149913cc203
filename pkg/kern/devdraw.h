// What the draw device keeps of its clients: images, windows, screens and names.
//
// An image lives as long as somebody needs it: the client that has it under an id,
// a screen that is built on it, a client that has attached it by name. All of this
// is used under Drawlock, and errors are kernel errors.
#pragma once

#include <functional>
#include <optional>
#include <unordered_map>

#include "pkg/kern/error.h"
#include "pkg/kern/hooks.h"
#include "pkg/memlayer/memlayer.h"

namespace kern::drawdev {

using namespace memdraw;

inline constexpr std::string_view Enoimage = "image memory allocation failed",
                                  Enodrawimage = "unknown id for draw image",
                                  Enodrawscreen = "unknown id for draw screen",
                                  Enoframe = "no frame buffer";

// A share of the memory that clients make the kernel hold. All of it together is limited,
// since a few bytes can ask for any amount. Any task may give its share back.
class Held {
 public:
  Held() = default;  // nothing
  Held(Held&& from) noexcept : bytes_(std::exchange(from.bytes_, 0)) {}
  Held& operator=(Held from) noexcept {
    std::swap(bytes_, from.bytes_);
    return *this;
  }
  ~Held() { all -= bytes_; }

 private:
  friend Held hold(int64_t bytes);
  static std::atomic<int64_t> all;
  int64_t bytes_ = 0;
};
Held hold(int64_t bytes = 0);  // these, and a small record; raises Enoimage
Held holdpixels(const Rectangle& r, uint32_t chan);

// What a character of a font image is: a part of the image, and how it is set.
struct Character {
  int32_t Minx, Maxx;
  uint8_t Miny, Maxy;
  int8_t Left;
  uint8_t Width;
};

struct DImage;
struct DScreen;

// A published name. Who has attached the image by it keeps it, and sees by Image
// that it has been withdrawn.
struct DName {
  std::string Name;
  int Clientid;  // the publisher; 0: the kernel
  DImage* Image;
  Held Memory;
};

struct DImage : std::enable_shared_from_this<DImage> {
  DImage(std::unique_ptr<Memimage> image, Held memory);
  explicit DImage(std::shared_ptr<DName> name);  // attaches a published image
  ~DImage();                                     // takes a window off its screen

  std::unique_ptr<Memimage> Own;  // none when the image is attached
  Memimage* Image;
  std::shared_ptr<DScreen> Dscreen;  // a window's
  std::shared_ptr<DName> Name;       // attached by this name
  std::shared_ptr<DImage> Fromname;  // from here
  int Ascent = 0;
  std::vector<Character> Fchar;  // none: not a font
  bool Published = false;
  Held Memory, Fontmemory;
};

struct Client : std::enable_shared_from_this<Client> {
  int Clientid = 0;   // the name of its directory
  std::string User;   // who has made it
  int Files = 0;      // open ones
  bool Busy = false;  // ctl is open

  std::unordered_map<int32_t, std::shared_ptr<DImage>> Images;
  struct Use {
    std::shared_ptr<DScreen> Dscreen;
    int Count = 0;
  };
  std::unordered_map<int32_t, Use> Screens;

  int Infoid = 0;      // the image that ctl describes next; 0 the screen, -1 none
  Drawop Op = SoverD;  // of the next drawing message
  struct Pixels {
    std::vector<uint8_t> Data;
    Held Memory;
  };
  std::optional<Pixels> Readdata;  // what the data file gives next

  // What the refresh file tells. Its reader sleeps without Drawlock until News.
  struct Refresh {
    int32_t Id;
    Rectangle R;
  };
  std::vector<Refresh> Refreshes;  // oldest first, one an image
  bool Refreshme = false;          // all windows need repainting
  std::atomic<bool> News = false;
  Rendez Refrend;
  QLock Refq;  // of the readers
  void tellnews();
};

struct DScreen : std::enable_shared_from_this<DScreen> {
  DScreen(Client& owner, int32_t id, std::shared_ptr<DImage> image, std::shared_ptr<DImage> fill,
          bool ispublic);
  ~DScreen();

  int32_t Id;
  bool Public;
  std::weak_ptr<Client> Owner;
  std::shared_ptr<DImage> Dimage, Dfill;
  int Nesting;  // screens below it, on the way through images and fills
  Memscreen Screen;
  Held Memory;
  int64_t Checked = 0;  // the number of withdrawals when it was last found good
};

// --- Clients and their things.

void startdraw();  // once, before everything else

const std::vector<std::shared_ptr<Client>>& clients();  // by slot; null: a free one
int addclient(std::shared_ptr<Client> c);               // the slot it gets
void endclient(Client& c);
void openscreen(Client& c);  // gives it the screen as image 0

// These raise an error when the client has none of this id.
const std::shared_ptr<DImage>& findimage(Client& c, int32_t id);
const std::shared_ptr<DImage>& image(Client& c, int32_t id);  // or its name is withdrawn
const std::shared_ptr<DScreen>& screen(Client& c, int32_t id);

void install(Client& c, int32_t id, std::shared_ptr<DImage> d);  // in place of another one
void uninstall(Client& c, int32_t id);
std::shared_ptr<DScreen> anyscreen(int32_t id);  // any client's; or null
std::shared_ptr<DName> findname(std::string_view name);
void publish(std::string_view name, int clientid, DImage& d);
void withdraw(DName& name);

// The refresh function of windows that their client repaints, and its value.
struct Refx {
  Client* client;
  int32_t id;
};
void drawrefresh(Memimage* dst, const Rectangle& r, const std::any& refx);
// Tells the owner of the screen that d is on to repaint its windows, unless that is c.
void repaintothers(const DImage& d, const Client& c);

// --- The screen.

DImage* screenimage();  // null: there is none
std::string_view screenname();

// Where a part of an image is on the screen; empty when it is not there.
Rectangle onscreen(const Memimage* i, Rectangle r);
void addflush(Rectangle r);  // r of the screen has changed
// r of an image has changed, which the client knows by this id.
void dstflush(int32_t id, const Memimage* dst, Rectangle r);
void Drawflush();

// --- Limits.

// While it lives, the task draws for a guest and has an allowance of steps.
struct Turn {
  Turn() { Allowance = Most; }
  ~Turn() { Allowance = Unlimited; }
  // Between two things to do: when this one has taken long, lets others have Drawlock
  // and begins anew. Says whether it did.
  bool pause();

  static constexpr int64_t Most = int64_t(1) << 29;  // some seconds, at worst
  static constexpr int64_t Long = int64_t(1) << 23;
};

// Runs a draw, and says what in the engine has failed, if anything has.
Err drawn(const std::function<void()>& draw);

// Executes a client's messages.
void Drawmesg(Client& c, Bytes messages);

}  // namespace kern::drawdev
