#ifndef BASE_CONTAINERS_EXPECTED_H_
#define BASE_CONTAINERS_EXPECTED_H_

#include <utility>
#include <variant>

#include "base/core/check.h"

namespace base {

// What a function made, or why it couldn't. Both convert to it, so the types must differ:
//
//   Expected<FilePath, CacheError> Find(...) {
//     if (!known) return CacheError::kCacheHashNotFound;
//     return path;
//   }
//
// Asking for the one that it doesn't hold ends the process.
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
