// The program may write before it has read everything, and complain at any time. So one task
// feeds it and another takes its messages, while the caller reads what it makes: then none of
// them ever waits for another.

#include "zoruduzo/external/tool.h"

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

#include "base/task.h"
#include "base/words.h"

namespace zoruduzo::external {
namespace {

using base::Err;

constexpr size_t kMessages = 4096;

// At the end of the pipe, and after an error, there are no more.
size_t readsome(int pipe, std::span<uint8_t> buf) {
  ssize_t n;
  do {
    n = ::read(pipe, buf.data(), buf.size());
  } while (n < 0 && errno == EINTR);
  return size_t(std::max<ssize_t>(n, 0));
}

}  // namespace

base::Result<std::unique_ptr<Tool>> Tool::start(const std::vector<std::string>& args,
                                                std::shared_ptr<format::ByteSource> source,
                                                int64_t most) {
  const std::string what = "starting " + args[0];
  if (auto sought = source->Seek(0, format::Whence::start); sought.err) return sought.err;
  auto process = base::Process::start(args);
  if (!process) return base::wrap(what, process.err());
  std::unique_ptr<Tool> tool(new Tool(std::move(*process), std::move(source)));
  try {
    tool->feeding_ = base::spawn("feed", [t = tool.get(), most] { t->feed(most); });
    tool->listening_ = base::spawn("listen", [t = tool.get()] { t->listen(); });
  } catch (const std::system_error& e) {
    return base::errorf("{}: {}", what, e.what());
  }
  return tool;
}

Tool::~Tool() {
  stopped_ = true;
  process_->kill();
  if (feeding_.joinable()) feeding_.join();
  if (listening_.joinable()) listening_.join();
}

void Tool::feed(int64_t most) {
  std::vector<uint8_t> buf(1 << 16);
  while (most > 0 && !stopped_) {
    const auto [n, err] = source_->Read(std::span(buf).first(std::min(most, std::ssize(buf))));
    if (base::send(process_->in, std::span(buf).first(n))) break;  // it has read enough
    most -= n;
    if (err) {
      if (!is(err, format::EndOfFile)) failed_ = err;
      break;
    }
  }
  process_->in = {};
}

void Tool::listen() {
  std::vector<uint8_t> buf(kMessages);
  while (size_t n = readsome(process_->err, buf))
    messages_.append(buf.begin(), buf.begin() + std::min(n, kMessages - messages_.size()));
}

size_t Tool::read(std::span<uint8_t> buf) {
  size_t got = 0;
  while (got < buf.size()) {
    const size_t n = readsome(process_->out, buf.subspan(got));
    if (!n) break;
    got += n;
  }
  return got;
}

Tool::End Tool::end() {
  const auto status = process_->wait();
  feeding_.join();
  listening_.join();
  End end{"", std::string(base::trim(messages_)), failed_};
  if (!status)
    end.failure = status.err().text();
  else if (*status)
    end.failure = fmt::format("exit status {}", *status);
  return end;
}

}  // namespace zoruduzo::external
