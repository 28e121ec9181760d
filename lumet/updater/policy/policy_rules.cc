#include "lumet/updater/policy/policy_rules.h"

#include <limits>
#include <variant>

#include "base/strings/string_util.h"

namespace updater::policy {

using base::Value;

// Ignores blanks around the text. A text editor may have broken the line within the <string>
// element of a property list.
std::optional<Value> Text(const Value& value) {
  if (value.type() != Value::Type::kString) return std::nullopt;
  return base::TrimWhitespaceASCII(value.GetString());
}

std::optional<Value> Flag(const Value& value) {
  if (value.type() == Value::Type::kBoolean) return value.Clone();
  if (!OneOf<0, 1>(value)) return std::nullopt;
  return value.GetInt() == 1;
}

// Numbers that are too large for an int are parsed as doubles. They are replaced by the largest
// int, which still means thousands of years.
std::optional<Value> Minutes(const Value& value) {
  constexpr int kLongest = std::numeric_limits<int>::max();
  if (value.type() == Value::Type::kInteger && value.GetInt() >= 0) return value.Clone();
  const base::ValueView view(value);
  const double* const large = std::get_if<double>(&view.content());
  if (large && *large > kLongest) return kLongest;
  return std::nullopt;
}

std::optional<Value> Window(const Value& value) {
  constexpr struct {
    const char* key;
    int largest;
  } kFields[] = {{kStartHour, 23}, {kStartMinute, 59}, {kDuration, 24 * 60}};
  const Value::Dict* const given = value.GetIfDict();
  if (!given) return std::nullopt;
  Value::Dict window;
  for (const auto& [key, largest] : kFields) {
    const int number = given->FindInt(key).value_or(-1);
    if (number < 0 || number > largest) return std::nullopt;
    window.Set(key, number);
  }
  return window;
}

}  // namespace updater::policy
