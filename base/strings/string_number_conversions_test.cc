/*
 * Checks the number parsers and writers, the hexadecimal functions and `FormatBytes` against
 * tables of texts and values. The parser tables go through `ExpectParses`, which compares both the
 * returned flag and the stored value, because callers may rely on the value even after a failure.
 * Most rows sit right at a limit or one step beyond it.
 */
#include "base/strings/string_number_conversions.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "base/strings/byte_count.h"

namespace base {
namespace {

constexpr int32_t kMin32 = std::numeric_limits<int32_t>::min();
constexpr int32_t kMax32 = std::numeric_limits<int32_t>::max();
constexpr uint32_t kMaxU32 = std::numeric_limits<uint32_t>::max();
constexpr int64_t kMin64 = std::numeric_limits<int64_t>::min();
constexpr int64_t kMax64 = std::numeric_limits<int64_t>::max();

// `value` is what the parser must store, also in rows where `valid` is false.
template <typename T>
struct Case {
  std::string_view text;
  bool valid;
  T value;
};

// The array length is deduced from the braced list at the call, but such a list doesn't reveal
// `T`, so callers name it.
template <typename T, size_t kCount>
void ExpectParses(bool (*parse)(std::string_view, T*), const Case<T> (&cases)[kCount]) {
  for (const auto& [text, valid, value] : cases) {
    // No row expects 77, so a parser that leaves its output untouched is noticed.
    T parsed = 77;
    EXPECT_EQ(parse(text, &parsed), valid) << text;
    EXPECT_EQ(parsed, value) << text;
  }
}

TEST(NumberConversionsTest, ParsersAreStrictAndStoreTheirBestValue) {
  // The two large numbers overflow at different steps. 2147483648 fails when its last digit is
  // added to 2147483640, while 99999999999 already fails when 999999999 is multiplied by 10. The
  // last row gives its length explicitly, since a view of a plain literal would end before the NUL
  // and hold a valid "1".
  ExpectParses<int32_t>(&StringToInt, {{"0", true, 0},
                                       {"-0", true, 0},
                                       {"+7", true, 7},
                                       {"007", true, 7},
                                       {"2147483647", true, kMax32},
                                       {"2147483648", false, kMax32},
                                       {"99999999999", false, kMax32},
                                       {"-2147483648", true, kMin32},
                                       {"-2147483649", false, kMin32},
                                       {"", false, 0},
                                       {" ", false, 0},
                                       {"-", false, 0},
                                       {"+", false, 0},
                                       {"+-5", false, 0},
                                       {"0x10", false, 0},
                                       {"12a", false, 12},
                                       {" 12", false, 12},
                                       {"12 ", false, 12},
                                       {{"1\0", 2}, false, 1}});
  // A minus sign is refused even before 0, whereas a plus is fine. The line break counts as
  // leading whitespace, so 3 is stored but the text is rejected.
  ExpectParses<uint32_t>(&StringToUint, {{"4294967295", true, kMaxU32},
                                         {"4294967296", false, kMaxU32},
                                         {"+1", true, 1},
                                         {"-0", false, 0},
                                         {"-1", false, 0},
                                         {"\n3", false, 3}});
  // Both limits and their neighbors. The minimum is reachable only because negative numbers are
  // built by subtraction.
  ExpectParses<int64_t>(&StringToInt64, {{"9223372036854775807", true, kMax64},
                                         {"9223372036854775808", false, kMax64},
                                         {"-9223372036854775808", true, kMin64},
                                         {"-9223372036854775809", false, kMin64}});
  // The sign comes before the prefix, so "-0x10" is -16. Only one prefix is removed: "0x0x1" reads
  // the second 0 and stops at the "x". Digits aren't taken as a bit pattern, so 0x80000000 is too
  // large and doesn't become the minimum.
  ExpectParses<int32_t>(&HexStringToInt, {{"fF", true, 255},
                                          {"-0x10", true, -16},
                                          {"0X7fffffff", true, kMax32},
                                          {"0x80000000", false, kMax32},
                                          {"-80000000", true, kMin32},
                                          {"-80000001", false, kMin32},
                                          {"0x", false, 0},
                                          {"0x0x1", false, 0},
                                          {"1g", false, 1},
                                          {" 1", false, 1},
                                          {"", false, 0}});
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  // Too large and too small are treated differently: "1e400" stores infinity and fails, while
  // "1e-400" becomes 0 and is valid. The values are compared exactly, which works because the
  // literals and the parser round to the same nearest double.
  ExpectParses<double>(&StringToDouble, {{"1.5", true, 1.5},
                                         {"-.5e1", true, -5},
                                         {"1.7976931348623157e308", true, 1.7976931348623157e308},
                                         {"1e400", false, kInfinity},
                                         {"-1e400", false, -kInfinity},
                                         {"1e-400", true, 0},
                                         {"", false, 0},
                                         {" 1.5", false, 1.5},
                                         {"1.5 ", false, 1.5},
                                         {"1.5x", false, 1.5},
                                         {"0x10", false, 0},
                                         {"inf", false, 0},
                                         {"nan", false, 0}});
}

TEST(NumberConversionsTest, WritesNumbers) {
  EXPECT_EQ(NumberToString(kMin32), "-2147483648");
  EXPECT_EQ(NumberToString(kMaxU32), "4294967295");
  EXPECT_EQ(NumberToString(kMin64), "-9223372036854775808");
  // The longest unsigned value has 20 digits and needs the whole buffer in `IntegerToString` apart
  // from the place for a sign.
  EXPECT_EQ(NumberToString(std::numeric_limits<uint64_t>::max()), "18446744073709551615");

  // The rows from 0.000001 to 1.5e12 lie on both sides of the two points where the notation
  // changes. Negative zero keeps its sign, and NaN and infinity give no text.
  const struct {
    double value;
    const char* text;
  } kDoubles[] = {{0.1, "0.1"},
                  {100.0, "100"},
                  {-0.0, "-0"},
                  {0.000001, "0.000001"},
                  {1e-7, "1e-7"},
                  {1e11, "100000000000"},
                  {1.5e12, "1.5e+12"},
                  {1e21, "1e+21"},
                  {-1.7976931348623157e308, "-1.7976931348623157e+308"},
                  {std::nan(""), ""},
                  {-std::numeric_limits<double>::infinity(), ""}};
  for (const auto& [value, text] : kDoubles) EXPECT_EQ(NumberToString(value), text);

  // Rounding carries into the digits before the point, and the zeros after it are kept.
  EXPECT_EQ(NumberToStringWithFixedPrecision(1023.9996, 3), "1024.000");
  // The longest possible result: a sign, 60 digits, the point and 100 digits.
  EXPECT_EQ(NumberToStringWithFixedPrecision(-9e59, 100).size(), 162u);
  // The first value and the first number of digits beyond what the converter accepts.
  EXPECT_EQ(NumberToStringWithFixedPrecision(1e60, 1), "");
  EXPECT_EQ(NumberToStringWithFixedPrecision(1, 101), "");
}

TEST(NumberConversionsTest, BytesAndHexadecimalText) {
  const std::vector<uint8_t> bytes = {0x01, 0xAB};
  EXPECT_EQ(HexEncode(bytes), "01AB");
  EXPECT_EQ(HexEncodeLower(bytes), "01ab");
  EXPECT_EQ(HexEncode({}), "");

  // Starts with a byte in the vector to show that decoding appends.
  std::vector<uint8_t> decoded = {0xFF};
  EXPECT_TRUE(HexStringToBytes("01aB", &decoded));
  // Empty text and an odd length are refused before anything is decoded, so the vector checked
  // below has only the bytes of the first call.
  EXPECT_FALSE(HexStringToBytes("", &decoded));
  EXPECT_FALSE(HexStringToBytes("abc", &decoded));
  EXPECT_EQ(decoded, (std::vector<uint8_t>{0xFF, 0x01, 0xAB}));
  // The pair "02" is stored, "0g" stops the decoder, and "03" is never reached.
  EXPECT_FALSE(HexStringToBytes("020g03", &decoded));
  EXPECT_EQ(decoded.back(), 0x02);

  uint8_t two[2] = {};
  EXPECT_TRUE(HexStringToSpan("0a0B", two));
  EXPECT_EQ(two[1], 0x0B);
  // The text has to fill the span exactly, so both one byte too few and one too many fail.
  EXPECT_FALSE(HexStringToSpan("0a", two));
  EXPECT_FALSE(HexStringToSpan("0a0b0c", two));
  // Empty text fails even though its size matches that of the empty span.
  EXPECT_FALSE(HexStringToSpan("", {}));
}

// A count that is a whole multiple of the largest unit that fits is written in that unit alone.
// Otherwise the exact bytes come first and the rounded value follows in parentheses. 1024 * 1025
// is a whole number of KiB, but the fitting unit is MiB, and 1049600 / 1048576 rounds to 1.001.
// The largest int64_t is one byte short of 8 EiB and shows that rounding may reach the next whole
// number.
TEST(FormatBytesTest, PrefersWholeUnits) {
  constexpr struct {
    int64_t bytes;
    const char* text;
  } kCases[] = {
      {0, "0B"},
      {1000, "1000B"},
      {1024, "1KiB"},
      {1025, "1025B (1.001KiB)"},
      {1024 * 1025, "1049600B (1.001MiB)"},
      {int64_t{3} << 60, "3EiB"},
      {INT64_MAX, "9223372036854775807B (8.000EiB)"},
  };
  for (const auto& [bytes, text] : kCases) EXPECT_EQ(FormatBytes(bytes), text);
}

}  // namespace
}  // namespace base
