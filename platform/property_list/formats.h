#ifndef PLATFORM_PROPERTY_LIST_FORMATS_H_
#define PLATFORM_PROPERTY_LIST_FORMATS_H_

#include <cmath>
#include <string_view>

#include "base/values/values.h"

// The readers for the two formats of property lists. Only property_list.cc uses them.
namespace platform {

inline constexpr int kMaxPropertyListDepth = base::kJsonMaxDepth - 1;

// Both functions return false if the list is malformed. `*value` is unspecified then.
bool ReadXmlPropertyList(std::string_view list, base::Value* value);
bool ReadBinaryPropertyList(std::string_view list, base::Value* value);

// Returns `number` as a value. Returns an empty value for infinity and NaN, which a `base::Value`
// can't hold.
inline base::Value FiniteNumber(double number) {
  return std::isfinite(number) ? base::Value(number) : base::Value();
}

}  // namespace platform

#endif  // PLATFORM_PROPERTY_LIST_FORMATS_H_
