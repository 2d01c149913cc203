// Errors of libraries and runtime code, returned as values.
//
// An Err is nothing, or a text that may have a cause. Fixed errors are compared
// by identity, through the causes:
//
//   inline constexpr ErrorValue ErrChanged{"the format has changed"};
//   Err err = wrap("reading the song", ErrChanged);
//   is(err, ErrChanged);   // true
//
// Copies share one immutable record, so an Err can go to any task.
#pragma once

#include <fmt/core.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace base {

// A fixed error; its address is its identity.
struct ErrorValue {
  std::string_view text;
};

class Err {
 public:
  Err() = default;
  Err(const ErrorValue& value) : value_(&value) {}
  explicit Err(std::string text);
  Err(std::string text, Err cause);

  explicit operator bool() const { return value_ || record_; }
  std::string text() const;  // empty for no error

  friend bool is(const Err& err, const ErrorValue& value);

 private:
  struct Record;
  const ErrorValue* value_ = nullptr;
  std::shared_ptr<const Record> record_;
};

// Whether err, or one of its causes, is this very value.
bool is(const Err& err, const ErrorValue& value);

// The text "what: cause".
Err wrap(std::string_view what, const Err& cause);

template <class... T>
Err errorf(fmt::format_string<T...> format, T&&... args) {
  return Err(fmt::format(format, std::forward<T>(args)...));
}

// A broken invariant, on its way up. Only the outermost frame of a program may
// catch it, so no handler of errors mistakes it for one.
struct Panicked {
  std::string text;
};

// A value, or the error that says why there is none.
template <class T>
class Result {
 public:
  Result(T value) : value_(std::move(value)) {}
  Result(Err err) : err_(std::move(err)) {}
  Result(const ErrorValue& value) : err_(value) {}

  explicit operator bool() const { return value_.has_value(); }
  T& operator*() { return *value_; }
  const T& operator*() const { return *value_; }
  T* operator->() { return &*value_; }
  const T* operator->() const { return &*value_; }
  const Err& err() const { return err_; }

 private:
  std::optional<T> value_;
  Err err_;
};

}  // namespace base
