// xd [file...]: bytes as hexadecimal numbers, sixteen a line, and as characters.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "", "[file...]");
  return eachstream(args, [](int fd, const std::string&) {
    char buf[8192];
    uint32_t at = 0;
    std::string_view part;
    do {
      part = readfull(fd, buf);
      std::string out;
      for (size_t from = 0; from < part.size(); from += 16, at += 16) {
        std::string numbers, letters;
        for (char c : part.substr(from, 16)) {
          numbers += ' ' + hex(uint8_t(c), 2);
          letters += c >= ' ' && c < 0x7F ? c : '.';
        }
        numbers.resize(50, ' ');
        out += hex(at, at >> 28 ? 8 : 7) + numbers + letters + '\n';
      }
      write(1, out);
    } while (part.size() == sizeof buf);
  });
}
