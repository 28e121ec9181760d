#ifndef BASE_STRINGS_STRING_NUMBER_CONVERSIONS_H_
#define BASE_STRINGS_STRING_NUMBER_CONVERSIONS_H_

#include <stdint.h>

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace base {

std::string NumberToString(int32_t value);
std::string NumberToString(uint32_t value);
std::string NumberToString(int64_t value);
std::string NumberToString(uint64_t value);

// Returns the shortest text that reads back as the same number: "3", "0.1", "1e-7", "1.5e+12".
// Returns an empty string for infinities and NaN.
std::string NumberToString(double value);

// Returns `value` rounded to `digits` digits after the point, never with an exponent. Returns an
// empty string for infinities, NaN, absolute values of at least 1e60, and more than 100 digits.
std::string NumberToStringWithFixedPrecision(double value, int digits);

constexpr std::string_view BoolToString(bool value) { return value ? "true" : "false"; }

// These parsers return true only if the whole text is a number in range, without whitespace around
// it. They set `output` in any case: to the number before the first wrong character, to the nearest
// limit on overflow, or to 0 if the text has no number.
bool StringToInt(std::string_view text, int32_t* output);
bool StringToUint(std::string_view text, uint32_t* output);
bool StringToInt64(std::string_view text, int64_t* output);
bool StringToDouble(std::string_view text, double* output);

// Like `StringToInt`, for hexadecimal digits of either case. "0x" may stand before the digits.
bool HexStringToInt(std::string_view text, int32_t* output);

// Returns two hexadecimal digits for each byte. `HexEncode` writes upper-case digits.
std::string HexEncode(std::span<const uint8_t> bytes);
std::string HexEncodeLower(std::span<const uint8_t> bytes);

// Decodes pairs of hexadecimal digits of either case. Returns false if `text` is empty, if its
// bytes don't fill `output` exactly, or if it has a character that is no digit. The bytes before
// such a character are written nevertheless.
bool HexStringToSpan(std::string_view text, std::span<uint8_t> output);

// Like `HexStringToSpan`, but appends any number of bytes to `output`.
bool HexStringToBytes(std::string_view text, std::vector<uint8_t>* output);

}  // namespace base

#endif  // BASE_STRINGS_STRING_NUMBER_CONVERSIONS_H_
