// A program that makes something else of a file: it reads the file from a pipe, and writes
// another.
#pragma once

#include <atomic>
#include <memory>
#include <thread>

#include "base/process.h"
#include "zoruduzo/format/format.h"

namespace zoruduzo::external {

// While it lives, the source belongs to it. Used by one task.
class Tool {
 public:
  // The program reads the source from its beginning, `most` bytes of it.
  static base::Result<std::unique_ptr<Tool>> start(const std::vector<std::string>& args,
                                                   std::shared_ptr<format::ByteSource> source,
                                                   int64_t most = INT64_MAX);
  ~Tool();  // ends the program

  // Fills the buffer with what the program writes. Fewer bytes come only at the end.
  size_t read(std::span<uint8_t> buf);

  // How it ended, after the last byte.
  struct End {
    std::string failure;   // "exit status 1"; empty when all went well
    std::string messages;  // the beginning of what it said
    base::Err source;      // why it did not get the whole file
  };
  End end();

 private:
  Tool(std::unique_ptr<base::Process> process, std::shared_ptr<format::ByteSource> source)
      : process_(std::move(process)), source_(std::move(source)) {}
  void feed(int64_t most);
  void listen();

  const std::unique_ptr<base::Process> process_;
  const std::shared_ptr<format::ByteSource> source_;
  std::atomic<bool> stopped_ = false;
  // Each belongs to its task until that has ended.
  base::Err failed_;
  std::string messages_;
  std::thread feeding_, listening_;
};

}  // namespace zoruduzo::external
