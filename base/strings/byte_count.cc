/*
 * Picks the largest fitting unit and prints a whole multiple of it briefly, or else the exact
 * bytes with a rounded count.
 */
#include "base/strings/byte_count.h"

#include <string_view>

#include "base/core/check.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

struct Unit {
  std::string_view name;
  int64_t bytes;
};
// The order must stay descending, because `LargestUnit` returns the first unit that fits.
constexpr Unit kUnits[] = {{"EiB", int64_t{1} << 60}, {"PiB", int64_t{1} << 50},
                           {"TiB", int64_t{1} << 40}, {"GiB", int64_t{1} << 30},
                           {"MiB", int64_t{1} << 20}, {"KiB", int64_t{1} << 10}};

// Returns the largest unit that is at most `bytes`, or null if `bytes` is below 1 KiB.
const Unit* LargestUnit(int64_t bytes) {
  for (const Unit& unit : kUnits) {
    if (bytes >= unit.bytes) return &unit;
  }
  return nullptr;
}

}  // namespace

std::string FormatBytes(int64_t bytes) {
  CHECK(bytes >= 0);
  const Unit* const unit = LargestUnit(bytes);
  if (!unit) return NumberToString(bytes) + "B";
  if (bytes % unit->bytes == 0) return StrCat({NumberToString(bytes / unit->bytes), unit->name});
  // A remainder is left here: 1536 bytes become "1536B (1.500KiB)", so rounding never hides the
  // exact number.
  const double count = static_cast<double>(bytes) / static_cast<double>(unit->bytes);
  return StrCat(
      {NumberToString(bytes), "B (", NumberToStringWithFixedPrecision(count, 3), unit->name, ")"});
}

}  // namespace base
