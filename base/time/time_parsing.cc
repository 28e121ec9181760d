#include <time.h>

#include <algorithm>
#include <initializer_list>

#include "base/strings/string_util.h"
#include "base/time/time.h"

namespace base {
namespace {

struct Zone {
  std::string_view name;
  int offset_minutes;
  bool is_daylight;
};
constexpr Zone kZones[] = {
    {"gmt", 0, false},   {"pst", -480, false}, {"pdt", -480, true},  {"mst", -420, false},
    {"mdt", -420, true}, {"cst", -360, false}, {"cdt", -360, true},  {"est", -300, false},
    {"edt", -300, true}, {"ast", -240, false}, {"nst", -210, false}, {"bst", 0, true},
    {"met", 60, false},  {"eet", 120, false},  {"jst", 540, false},
};
constexpr const Zone* kGmt = &kZones[0];

constexpr std::string_view kMonths[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                        "jul", "aug", "sep", "oct", "nov", "dec"};

// Finds the calendar fields of a date written in one of many ways. Goes through the text token by
// token. The first character of a token tells how to read it, and a token usually fills only fields
// that are still missing.
class DateScanner {
 public:
  explicit DateScanner(std::string_view text) : text_(text.substr(0, text.find('\0'))) {}

  // Reads the text. Returns whether it has a day, a month and a year.
  bool Scan() {
    constexpr int kMaxTokens = 1001;
    for (int tokens = 0; At(position_) != '\0'; ++tokens) {
      if (tokens == kMaxTokens) return false;
      ReadToken();
      SkipToNextToken();
    }
    return month_ != kMissing && day_ != kMissing && year_ != kMissing && year_ <= 32767;
  }

  // Returns the moment that the fields describe. If the text has no time zone, `default_is_local`
  // chooses between local time and UTC.
  Time Assemble(bool default_is_local) const {
    tm fields = {.tm_sec = second_,
                 .tm_min = minute_,
                 .tm_hour = hour_,
                 .tm_mday = day_,
                 .tm_mon = month_ - 1,
                 .tm_year = year_ - 1900,
                 .tm_isdst = 0};
    // `timegm` also accepts fields that are too large: 31 April becomes 1 May.
    int64_t seconds = timegm(&fields);
    if (has_offset_)
      seconds -= offset_minutes_ * 60;
    else if (zone_)
      seconds -= zone_->offset_minutes * 60 + (zone_->is_daylight ? 3600 : 0);
    else if (default_is_local)
      seconds = FromLocal(fields, seconds);
    return Time::UnixEpoch() + Seconds(seconds) + Microseconds(microsecond_);
  }

 private:
  struct Number {
    int value = 0;  // Made of the first six digits.
    int digits = 0;

    bool HasDigits(std::initializer_list<int> allowed) const {
      return std::ranges::count(allowed, digits) > 0;
    }
  };

  // Converts local time to seconds since 1970. `mktime` knows when daylight saving applies, but is
  // used only for years from 1970 on. Earlier dates get the offset that the time zone had at the
  // beginning of 1970.
  static int64_t FromLocal(tm fields, int64_t seconds_as_utc) {
    fields.tm_isdst = -1;
    const time_t seconds = fields.tm_year > 69 ? mktime(&fields) : -1;
    if (seconds != -1) return seconds;
    constexpr time_t kEarly1970 = 86400;
    return seconds_as_utc - localtime_r(&kEarly1970, &fields)->tm_gmtoff;
  }

  static int FullYear(int year) {
    if (year >= 100) return year;
    return year < 70 ? year + 2000 : year + 1900;
  }

  char At(size_t position) const { return position < text_.size() ? text_[position] : '\0'; }

  bool Matches(size_t position, std::string_view lower_case) const {
    return EqualsCaseInsensitiveASCII(
        text_.substr(std::min(position, text_.size()), lower_case.size()), lower_case);
  }

  // Reads digits and moves `position` behind them. `value` is the number that the first six digits
  // form, and `digits` counts all of them.
  Number ReadDigits(size_t& position) const {
    Number number;
    for (; IsAsciiDigit(At(position)); ++position) {
      if (++number.digits <= 6) number.value = number.value * 10 + (At(position) - '0');
    }
    return number;
  }

  void ReadToken() {
    const char first = At(position_);
    if (IsAsciiAlpha(first)) ReadName();
    if (first == '+' || first == '-') ReadOffset(first == '-' ? -1 : 1);
    if (IsAsciiDigit(first)) ReadNumber();
  }

  // Reads the name of a month or of a time zone, and ignores other names, such as those of
  // weekdays. The first three letters identify a name.
  void ReadName() {
    const auto is_here = [&](std::string_view name) { return Matches(position_, name); };
    const auto month = std::ranges::find_if(kMonths, is_here);
    if (month != std::end(kMonths)) {
      if (month_ == kMissing) month_ = static_cast<int>(month - kMonths) + 1;
      return;
    }
    if (zone_) return;
    const auto zone = std::ranges::find_if(kZones, is_here, &Zone::name);
    if (zone != std::end(kZones)) zone_ = zone;
    if (is_here("ut") && !IsAsciiAlpha(At(position_ + 2))) zone_ = kGmt;
  }

  void ReadOffset(int sign) {
    ++position_;
    if (has_offset_ || (zone_ && zone_ != kGmt)) return;
    size_t end = position_;
    const Number number = ReadDigits(end);
    if (!number.HasDigits({1, 2, 4})) return;
    const int minutes =
        number.digits == 4 ? number.value / 100 * 60 + number.value % 100 : number.value * 60;
    offset_minutes_ = sign * minutes;
    has_offset_ = true;
    zone_ = kGmt;
  }

  void ReadNumber() {
    size_t end = position_;
    const Number number = ReadDigits(end);
    const char next = At(end);
    if (next == ':')
      ReadTime();
    else if ((next == '-' || next == '/') && IsAsciiDigit(At(end + 1)))
      ReadDate();
    else if (!IsAsciiAlpha(next))
      TakeDayOrYear(number);
  }

  // Reads a time such as "7:28", "07:28:00", "07:28:00.5Z" or "7:28 pm".
  void ReadTime() {
    if (has_time_) return;
    size_t end = position_;
    const Number hour = ReadDigits(end);
    const Number minute = ReadDigits(++end);
    if (hour.digits > 2 || !minute.HasDigits({1, 2})) return;
    if (At(end) == ':') {
      const Number second = ReadDigits(++end);
      if (second.digits > 2) return;
      if (second.digits > 0) second_ = second.value;
      if (At(end) == '.') microsecond_ = ReadFraction(++end);
    }
    has_time_ = true;
    hour_ = hour.value;
    minute_ = minute.value;
    position_ = end;
    if (At(end) == 'Z')
      zone_ = kGmt;
    else if (hour.value <= 12)
      ApplyHalfOfDay();
  }

  int ReadFraction(size_t& position) const {
    Number fraction = ReadDigits(position);
    for (; fraction.digits < 6; ++fraction.digits) fraction.value *= 10;
    return fraction.value;
  }

  void ApplyHalfOfDay() {
    size_t next = position_;
    while (At(next) == ' ' || At(next) == '\t') ++next;
    if (Matches(next, "pm") && hour_ != 12) hour_ += 12;
    if (Matches(next, "am") && hour_ == 12) hour_ = 0;
  }

  // Reads a date such as "2015-10-21", "10/21/2015" or "21/10/15".
  void ReadDate() {
    if (month_ != kMissing) return;
    size_t end = position_;
    const Number first = ReadDigits(end);
    const Number second = ReadDigits(++end);
    if (At(end) != '-' && At(end) != '/') return;
    const Number third = ReadDigits(++end);
    const bool ends_here = !IsAsciiAlpha(At(end)) || IsTimeMark(end);
    if (!first.HasDigits({1, 2, 4}) || !second.HasDigits({1, 2}) ||
        !third.HasDigits({1, 2, 4, 5}) || !ends_here)
      return;

    const bool starts_with_year = first.value < 1 || first.value > 31;
    if (starts_with_year && third.value > 31) return;

    if (starts_with_year)
      TakeDate(first.value, second.value, third.value);
    else if (first.value <= 12)
      TakeDate(third.value, first.value, second.value);
    else
      TakeDate(third.value, second.value, first.value);
    if (month_ != kMissing) position_ = end;
  }

  void TakeDate(int year, int month, int day) {
    if (month < 1 || month > 12) return;
    year_ = FullYear(year);
    month_ = month;
    day_ = day;
  }

  void TakeDayOrYear(Number number) {
    if (number.digits == 1 || (number.digits == 2 && day_ == kMissing && number.value <= 31)) {
      if (day_ == kMissing) day_ = number.value;
    } else if (number.HasDigits({2, 4, 5}) && year_ == kMissing) {
      year_ = number.digits == 2 ? FullYear(number.value) : number.value;
    }
  }

  // Returns whether the character at `position` is the "T" between a date and a time.
  bool IsTimeMark(size_t position) const {
    return At(position) == 'T' && IsAsciiDigit(At(position + 1));
  }

  void SkipToNextToken() {
    constexpr std::string_view kSeparators = "\t ,;/()[]";
    const auto is_separator = [&](char c) { return kSeparators.find(c) != std::string_view::npos; };
    const auto ends_token = [&](char c) {
      return c == '\0' || c == '+' || c == '-' || is_separator(c);
    };
    while (!ends_token(At(position_)) && !IsTimeMark(position_)) ++position_;
    while (is_separator(At(position_)) || IsHyphen(position_)) ++position_;
    if (IsTimeMark(position_)) ++position_;
  }

  // Returns whether the character at `position` is a "-" that joins words, as in "21-Oct-2015".
  // Otherwise "-" is the sign of a time zone's offset, as in "-0700".
  bool IsHyphen(size_t position) const {
    if (At(position) != '-') return false;
    const bool after_name = position > 0 && IsAsciiAlpha(At(position - 1)) && year_ == kMissing;
    return after_name || !IsAsciiDigit(At(position + 1));
  }

  const std::string_view text_;
  size_t position_ = 0;

  static constexpr int kMissing = -1;
  int year_ = kMissing, month_ = kMissing, day_ = kMissing;
  bool has_time_ = false;
  int hour_ = 0, minute_ = 0, second_ = 0, microsecond_ = 0;
  const Zone* zone_ = nullptr;
  bool has_offset_ = false;
  int offset_minutes_ = 0;
};

std::optional<Time> ParseDate(std::string_view text, bool default_is_local) {
  DateScanner scanner(text);
  if (!scanner.Scan()) return std::nullopt;
  return scanner.Assemble(default_is_local);
}

struct Unit {
  std::string_view name;
  TimeDelta length;
};
// `TakeDuration` takes the first unit that fits, so "ms" has to stand before "m".
constexpr Unit kUnits[] = {
    {"ns", TimeDelta()}, {"us", Microseconds(1)}, {"ms", Milliseconds(1)}, {"s", Seconds(1)},
    {"m", Minutes(1)},   {"h", Hours(1)},         {"d", Days(1)},
};

// Removes the digits at the front of `text` and returns their value. Returns std::nullopt if the
// value doesn't fit into 64 bits.
std::optional<int64_t> TakeInteger(std::string_view& text) {
  int64_t value = 0;
  for (; !text.empty() && IsAsciiDigit(text[0]); text.remove_prefix(1)) {
    if (__builtin_mul_overflow(value, 10, &value) ||
        __builtin_add_overflow(value, text[0] - '0', &value))
      return std::nullopt;
  }
  return value;
}

// Removes the digits after a decimal point from the front of `text`. Returns their value, which is
// below 1. Ignores all digits after the 18th.
double TakeFraction(std::string_view& text) {
  int64_t value = 0, scale = 1;
  for (; !text.empty() && IsAsciiDigit(text[0]); text.remove_prefix(1)) {
    if (scale == 1000000000000000000) continue;
    value = value * 10 + (text[0] - '0');
    scale *= 10;
  }
  return static_cast<double>(value) / static_cast<double>(scale);
}

// Removes a number with its unit, such as "1.5s", from the front of `text`. Returns this duration,
// multiplied by `sign`.
std::optional<TimeDelta> TakeDuration(std::string_view& text, int sign) {
  const size_t size = text.size();
  const std::optional<int64_t> whole = TakeInteger(text);
  if (!whole) return std::nullopt;
  size_t digits = size - text.size();
  double fraction = 0;
  if (text.starts_with('.')) {
    text.remove_prefix(1);
    fraction = TakeFraction(text);
    digits = size - text.size() - 1;
  }
  const auto* const unit = std::ranges::find_if(
      kUnits, [&](const Unit& candidate) { return text.starts_with(candidate.name); });
  if (digits == 0 || unit == std::end(kUnits)) return std::nullopt;
  text.remove_prefix(unit->name.size());
  return unit->length * (sign * *whole) + unit->length * (sign * fraction);
}

}  // namespace

std::optional<TimeDelta> TimeDeltaFromString(std::string_view text) {
  const int sign = text.starts_with('-') ? -1 : 1;
  if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
  if (text == "inf") return TimeDelta::Max() * sign;
  if (text == "0") return TimeDelta();
  if (text.empty()) return std::nullopt;
  TimeDelta sum;
  while (!text.empty()) {
    const std::optional<TimeDelta> duration = TakeDuration(text, sign);
    if (!duration) return std::nullopt;
    sum += *duration;
  }
  return sum;
}

bool Time::FromString(std::string_view text, Time* time) {
  const std::optional<Time> parsed = ParseDate(text, /*default_is_local=*/true);
  if (parsed) *time = *parsed;
  return parsed.has_value();
}

std::optional<Time> ParseUtcTime(std::string_view text) {
  return ParseDate(text, /*default_is_local=*/false);
}

}  // namespace base
