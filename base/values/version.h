#ifndef BASE_VALUES_VERSION_H_
#define BASE_VALUES_VERSION_H_

#include <stdint.h>

#include <compare>
#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// A version number such as "1.2.10": numbers of up to 32 bits, joined by dots.
//
// Versions are compared number by number, and missing numbers count as 0: 1.2 equals 1.2.0 and is
// below 1.10. An invalid version compares like 0, so check `IsValid` first.
class Version {
 public:
  // Makes an invalid version.
  Version() = default;

  // The version is invalid unless `text` consists of decimal numbers and dots. The first number
  // must not have leading zeros, but the others may.
  explicit Version(std::string_view text);

  bool IsValid() const { return !components_.empty(); }
  const std::vector<uint32_t>& components() const { return components_; }

  // Returns the version without leading zeros, or "invalid" for an invalid version.
  std::string GetString() const;

  // Returns -1, 0 or 1 if this version is below, equal to or above `other`.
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
