#include "base/error.h"

namespace base {

struct Err::Record {
  std::string text;
  Err cause;
};

Err::Err(std::string text) : Err(std::move(text), Err()) {}

Err::Err(std::string text, Err cause)
    : record_(std::make_shared<const Record>(Record{std::move(text), std::move(cause)})) {}

std::string Err::text() const {
  if (value_) return std::string(value_->text);
  return record_ ? record_->text : std::string();
}

bool is(const Err& err, const ErrorValue& value) {
  for (const Err* e = &err;; e = &e->record_->cause) {
    if (e->value_ == &value) return true;
    if (!e->record_) return false;
  }
}

Err wrap(std::string_view what, const Err& cause) {
  return Err(fmt::format("{}: {}", what, cause.text()), cause);
}

}  // namespace base
