/*
 * Converts between text and integers, doubles and hexadecimal bytes. The integer parsers all run
 * through `ParseInteger`, which takes base and type as template parameters and stores a best value
 * even when it reports failure. Doubles go through two double-conversion objects that are created
 * on first use and then shared as constants. Hexadecimal text has one encoder and one decoder, and
 * the public functions differ in digit case and in where the bytes go.
 */
#include "base/strings/string_number_conversions.h"

#include <double-conversion/double-conversion.h>

#include <charconv>
#include <cmath>
#include <concepts>
#include <limits>
#include <optional>

#include "base/core/check.h"
#include "base/strings/string_util.h"

namespace base {
namespace {

using double_conversion::DoubleToStringConverter;
using double_conversion::StringToDoubleConverter;

template <typename Integer>
std::string IntegerToString(Integer value) {
  // digits10 is one less than the length of the longest value, so the array has room for that
  // digit and a sign. For int32_t it is 9 + 2 = 11, exactly the length of "-2147483648".
  // `to_chars` writes no NUL, and its `ptr` marks the end of the text.
  char buffer[std::numeric_limits<Integer>::digits10 + 2];
  return std::string(buffer, std::to_chars(buffer, std::end(buffer), value).ptr);
}

template <int kBase>
std::optional<int> ReadDigit(char c) {
  // The base decides which characters are allowed. After that, `HexDigitToInt` gives the right
  // value for decimal digits too.
  if (kBase == 10 ? !IsAsciiDigit(c) : !IsHexDigit(c)) return std::nullopt;
  return HexDigitToInt(c);
}

template <int kBase, std::integral Integer>
bool ParseInteger(std::string_view text, Integer* output) {
  *output = 0;
  // Leading whitespace makes the result false, but only at the end, so " 12" still stores 12.
  std::string_view rest = TrimWhitespaceASCII(text, TrimPositions::kLeading);
  const bool had_whitespace = rest.size() != text.size();

  const bool negative = rest.starts_with('-');
  // Even "-0" is refused for unsigned types, with 0 in `output`.
  if (negative && std::unsigned_integral<Integer>) return false;
  // Removes one sign at most. In "+-5" the "-" remains and then fails as a digit.
  if (negative || rest.starts_with('+')) rest.remove_prefix(1);
  // The prefix counts only if something follows it. "0x" alone is read as the digit 0 and then
  // fails at "x".
  if (kBase == 16 && rest.size() > 2 && StartsWith(rest, "0x", CompareCase::kInsensitiveASCII))
    rest.remove_prefix(2);
  if (rest.empty()) return false;

  for (char c : rest) {
    const std::optional<int> digit = ReadDigit<kBase>(c);
    // `output` holds the value of the digits read so far, so "12a" leaves 12.
    if (!digit) return false;
    // Negative numbers are built downwards by subtraction, because the minimum has no positive
    // counterpart: -214748364 * 10 - 8 is just in range, while 2147483648 isn't. On overflow the
    // builtins store a wrapped value, so the limit must be written over it.
    if (__builtin_mul_overflow(*output, kBase, output) ||
        (negative ? __builtin_sub_overflow(*output, *digit, output)
                  : __builtin_add_overflow(*output, *digit, output))) {
      *output =
          negative ? std::numeric_limits<Integer>::min() : std::numeric_limits<Integer>::max();
      return false;
    }
  }
  return !had_whitespace;
}

const DoubleToStringConverter& DoubleWriter() {
  // The exponents from -6 to 11 are written without "e", so 0.000001 stays plain while 1e-7 and
  // 1e12 don't. Without symbols for infinity and NaN the converter refuses these values and writes
  // nothing, which becomes an empty string in the callers.
  static const DoubleToStringConverter converter(
      DoubleToStringConverter::EMIT_POSITIVE_EXPONENT_SIGN,
      /*infinity_symbol=*/nullptr,
      /*nan_symbol=*/nullptr, 'e',
      /*decimal_in_shortest_low=*/-6,
      /*decimal_in_shortest_high=*/12,
      /*max_leading_padding_zeroes_in_precision_mode=*/0,
      /*max_trailing_padding_zeroes_in_precision_mode=*/0);
  return converter;
}

const StringToDoubleConverter& DoubleReader() {
  // Accepts leading spaces and trailing junk on purpose, so that a value can be stored for faulty
  // text as well. `StringToDouble` does the strict checks afterwards. Without symbols, "inf" and
  // "nan" are junk and give 0.
  static const StringToDoubleConverter converter(
      StringToDoubleConverter::ALLOW_TRAILING_JUNK | StringToDoubleConverter::ALLOW_LEADING_SPACES,
      /*empty_string_value=*/0.0, /*junk_string_value=*/0.0, /*infinity_symbol=*/nullptr,
      /*nan_symbol=*/nullptr);
  return converter;
}

std::string HexEncodeWith(const char* digits, std::span<const uint8_t> bytes) {
  std::string result;
  result.reserve(bytes.size() * 2);
  for (uint8_t byte : bytes) {
    result += digits[byte >> 4];
    result += digits[byte & 15];
  }
  return result;
}

// Decodes each pair of hexadecimal digits, and passes the byte to `store`. Stops and returns false
// at a pair with a character that isn't a hexadecimal digit. The length of `text` must be even.
template <typename Store>
bool DecodeHex(std::string_view text, Store store) {
  for (size_t i = 0; i < text.size(); i += 2) {
    // The second index is in range only because the length is even, which both callers check.
    // Bytes stored before a bad pair aren't taken back.
    if (!IsHexDigit(text[i]) || !IsHexDigit(text[i + 1])) return false;
    store(static_cast<uint8_t>(HexDigitToInt(text[i]) * 16 + HexDigitToInt(text[i + 1])));
  }
  return true;
}

}  // namespace

std::string NumberToString(int32_t value) { return IntegerToString(value); }
std::string NumberToString(uint32_t value) { return IntegerToString(value); }
std::string NumberToString(int64_t value) { return IntegerToString(value); }
std::string NumberToString(uint64_t value) { return IntegerToString(value); }

std::string NumberToString(double value) {
  // The longest results have about 25 characters, such as a sign, 17 digits, a point and "e+308",
  // and the builder needs one more for its NUL.
  char buffer[32];
  double_conversion::StringBuilder builder(buffer, sizeof(buffer));
  DoubleWriter().ToShortest(value, &builder);
  // The position is read before the builder's destructor adds the NUL. It is 0 if the converter
  // refused the value.
  return std::string(buffer, builder.position());
}

std::string NumberToStringWithFixedPrecision(double value, int digits) {
  // A sign, 60 digits, the point and 100 digits make 162 characters. The buffer has one more for
  // the NUL.
  constexpr int kMaxLength = 1 + DoubleToStringConverter::kMaxFixedDigitsBeforePoint + 1 +
                             DoubleToStringConverter::kMaxFixedDigitsAfterPoint;
  char buffer[kMaxLength + 1];
  double_conversion::StringBuilder builder(buffer, sizeof(buffer));
  DoubleWriter().ToFixed(value, digits, &builder);
  return std::string(buffer, builder.position());
}

bool StringToInt(std::string_view text, int32_t* output) { return ParseInteger<10>(text, output); }

bool StringToUint(std::string_view text, uint32_t* output) {
  return ParseInteger<10>(text, output);
}

bool StringToInt64(std::string_view text, int64_t* output) {
  return ParseInteger<10>(text, output);
}

bool StringToDouble(std::string_view text, double* output) {
  // The library takes the length as an int, so a longer text would be cut or turn negative in the
  // cast below.
  CHECK(text.size() <= size_t{std::numeric_limits<int>::max()});
  const int length = static_cast<int>(text.size());
  int read = 0;
  *output = DoubleReader().StringToDouble(text.data(), length, &read);
  // An overflow such as "1e400" stores infinity but returns false. The test for leading whitespace
  // is needed because the reader skips spaces, and it comes after the test for empty text, which
  // has no first character.
  return !text.empty() && read == length && !std::isinf(*output) && !IsAsciiWhitespace(text[0]);
}

bool HexStringToInt(std::string_view text, int32_t* output) {
  return ParseInteger<16>(text, output);
}

std::string HexEncode(std::span<const uint8_t> bytes) {
  return HexEncodeWith("0123456789ABCDEF", bytes);
}

std::string HexEncodeLower(std::span<const uint8_t> bytes) {
  return HexEncodeWith("0123456789abcdef", bytes);
}

bool HexStringToSpan(std::string_view text, std::span<uint8_t> output) {
  // Equal sizes guarantee that the iterator below never passes the end of `output`.
  if (text.empty() || text.size() % 2 != 0 || text.size() / 2 != output.size()) return false;
  // The lambda is mutable because it advances its own copy of the iterator with each byte.
  return DecodeHex(text, [to = output.begin()](uint8_t byte) mutable { *to++ = byte; });
}

bool HexStringToBytes(std::string_view text, std::vector<uint8_t>* output) {
  if (text.empty() || text.size() % 2 != 0) return false;
  // Earlier contents of `output` stay in front. For "020g03" the byte 02 is appended before the
  // failure.
  return DecodeHex(text, [output](uint8_t byte) { output->push_back(byte); });
}

}  // namespace base
