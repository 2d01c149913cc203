// wc [-l] [file...]: counts lines, words and bytes, or lines only.

#include "guest/lib/io.h"

int main(int argc, char** argv) {
  Args args(argc, argv, "l", "[-l] [file...]");
  return eachfile(args, [&](int fd, const std::string& name) {
    int64_t lines = 0, words = 0, bytes = 0;
    bool inword = false;
    char buf[8192];
    for (std::string_view next; !(next = read(fd, buf)).empty(); bytes += int64_t(next.size())) {
      for (char c : next) {
        bool blank = c == ' ' || c == '\t' || c == '\n';
        lines += c == '\n';
        words += !blank && !inword;
        inword = !blank;
      }
    }
    std::string line = padded(std::to_string(lines), 7);
    if (!args['l'])
      line += text(' ', padded(std::to_string(words), 7), ' ', padded(std::to_string(bytes), 7));
    print(line, name.empty() ? "" : " ", name, '\n');
  });
}
