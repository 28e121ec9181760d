/*
 * Reads, prints and compares dotted version numbers; the constructor stores its numbers only after
 * all parts were read, so a bad part leaves the version invalid.
 */
#include "base/values/version.h"

#include <algorithm>
#include <ostream>

#include "base/strings/string_number_conversions.h"
#include "base/strings/string_split.h"

namespace base {

Version::Version(std::string_view text) {
  std::vector<uint32_t> components;
  for (std::string_view segment :
       SplitStringToViews(text, ".", WhitespaceHandling::kKeep, SplitResult::kAll)) {
    uint32_t component = 0;
    if (segment.starts_with('+') || !StringToUint(segment, &component)) return;
    // Refuses leading zeros in the first number: "01" reads as 1, which prints as "1". "1.02"
    // passes and means 1.2.
    if (components.empty() && NumberToString(component) != segment) return;
    components.push_back(component);
  }
  components_ = std::move(components);
}

std::string Version::GetString() const {
  if (!IsValid()) return "invalid";
  std::string text;
  for (uint32_t component : components_) {
    if (!text.empty()) text += '.';
    text += NumberToString(component);
  }
  return text;
}

int Version::CompareTo(const Version& other) const {
  const auto component = [](const Version& version, size_t i) {
    return i < version.components_.size() ? version.components_[i] : 0;
  };
  for (size_t i = 0; i < std::max(components_.size(), other.components_.size()); ++i) {
    const uint32_t ours = component(*this, i), theirs = component(other, i);
    // Comparing, not subtracting, gives the sign, since a difference of unsigned numbers would
    // wrap around below 0.
    if (ours != theirs) return ours < theirs ? -1 : 1;
  }
  return 0;
}

std::ostream& operator<<(std::ostream& out, const Version& version) {
  return out << version.GetString();
}

}  // namespace base
