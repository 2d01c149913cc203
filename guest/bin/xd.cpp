// xd [file...]: bytes as hexadecimal numbers, sixteen a line, and as characters.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "[file...]");
  return eachfile(args, [](int fd, const std::string&) {
    std::string all = readall(fd), out;
    for (size_t at = 0; at < all.size(); at += 16) {
      std::string numbers, letters;
      for (char c : all.substr(at, 16)) {
        numbers += ' ' + hex(uint8_t(c), 2);
        letters += c >= ' ' && c < 0x7F ? c : '.';
      }
      numbers.resize(50, ' ');
      out += hex(uint32_t(at), 7) + numbers + letters + '\n';
    }
    write(1, out);
  });
}
