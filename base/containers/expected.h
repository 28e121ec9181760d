#ifndef BASE_CONTAINERS_EXPECTED_H_
#define BASE_CONTAINERS_EXPECTED_H_

#include <utility>
#include <variant>

#include "base/core/check.h"

namespace base {

// Holds either the result of a function, or the error that prevented it. Results and errors convert
// to `Expected`, so `T` and `Error` must be different types:
//
//   Expected<FilePath, CacheError> Find(...) {
//     if (!known) return CacheError::kCacheHashNotFound;
//     return path;
//   }
//
// Calling `value` when there is an error ends the process, and so does calling `error` when there
// is a result.
template <typename T, typename Error>
class [[nodiscard]] Expected {
 public:
  Expected(T value) : content_(std::in_place_index<0>, std::move(value)) {}
  Expected(Error error) : content_(std::in_place_index<1>, std::move(error)) {}

  bool has_value() const { return content_.index() == 0; }

  T& value() {
    CHECK(has_value());
    return *std::get_if<0>(&content_);
  }
  const T& value() const { return const_cast<Expected*>(this)->value(); }
  const Error& error() const {
    CHECK(!has_value());
    return *std::get_if<1>(&content_);
  }

  bool operator==(const Expected&) const = default;

 private:
  std::variant<T, Error> content_;
};

}  // namespace base

#endif  // BASE_CONTAINERS_EXPECTED_H_
