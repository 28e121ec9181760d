#ifndef BASE_VALUES_VERSION_H_
#define BASE_VALUES_VERSION_H_

#include <stdint.h>

#include <compare>
#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// A version number such as "1.2.10": numbers of up to 32 bits joined by dots.
//
// Comparison goes number by number, and missing ones count as 0: 1.2 equals 1.2.0 and is below
// 1.10. Ask IsValid first: an invalid version compares like 0.
class Version {
 public:
  // An invalid version.
  Version() = default;

  // Invalid unless `text` is made of decimal numbers and dots alone. Only the first number may not
  // have leading zeros.
  explicit Version(std::string_view text);

  bool IsValid() const { return !components_.empty(); }
  const std::vector<uint32_t>& components() const { return components_; }

  // Without leading zeros; "invalid" for an invalid version.
  std::string GetString() const;

  // -1, 0 or 1: below, equal to or above `other`.
  int CompareTo(const Version& other) const;

  friend bool operator==(const Version& a, const Version& b) { return a.CompareTo(b) == 0; }
  friend std::weak_ordering operator<=>(const Version& a, const Version& b) {
    return a.CompareTo(b) <=> 0;
  }

 private:
  std::vector<uint32_t> components_;
};

std::ostream& operator<<(std::ostream& out, const Version& version);

}  // namespace base

#endif  // BASE_VALUES_VERSION_H_
