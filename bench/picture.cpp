// picture: a guest program that makes a Full HD picture, loads its pixels and frees it, a hundred
// times.

#include "guest/lib/io.h"
#include "pkg/draw/draw.h"

namespace {

std::string messages;

// Adds a message: its code and its fields, least significant byte first.
template <class... T>
void put(char code, const T&... fields) {
  messages += code;
  (messages.append(reinterpret_cast<const char*>(&fields), sizeof fields), ...);
}

}  // namespace

int main() {
  const int ctl = open("/dev/draw/new", ORDWR);
  char info[144];
  const int client = number(read(ctl, info).substr(0, 12));
  const int data = open(text("/dev/draw/", client, "/data").c_str(), ORDWR);
  if (data < 0) fail(errstr());

  const int32_t picture = 1, screen = 0, left = 0, top = 0, right = 1920, bottom = 1080;
  const uint8_t backup = 0, repeat = 0;
  const uint32_t colour = 0xFFFFFFFF;
  put('b', picture, screen, backup, draw::XRGB32, repeat, left, top, right, bottom, left, top,
      right, bottom, colour);
  put('y', picture, left, top, right, bottom);
  messages.append(4 * right * bottom, '\x7F');
  put('f', picture);
  for (int i = 0; i < 100; i++) write(data, messages);
}
