#ifndef PLATFORM_PROPERTY_LIST_FORMATS_H_
#define PLATFORM_PROPERTY_LIST_FORMATS_H_

#include <cmath>
#include <string_view>

#include "base/values/values.h"

// The two forms of property lists, for property_list.cc alone.
namespace platform {

inline constexpr int kMaxPropertyListDepth = base::kJsonMaxDepth - 1;

// These return false, with `*value` of no use, if anything is wrong.
bool ReadXmlPropertyList(std::string_view list, base::Value* value);
bool ReadBinaryPropertyList(std::string_view list, base::Value* value);

// Values can't be infinite.
inline base::Value FiniteNumber(double number) {
  return std::isfinite(number) ? base::Value(number) : base::Value();
}

}  // namespace platform

#endif  // PLATFORM_PROPERTY_LIST_FORMATS_H_
