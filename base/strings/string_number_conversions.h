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

// The shortest text that reads back as the same number: "3", "0.1", "1e-7", "1.5e+12". Empty for
// infinities and for what is not a number.
std::string NumberToString(double value);

// Rounded to `digits` digits after the point and never with an exponent. Empty where
// `NumberToString` is, from 1e60 on, and for more than 100 digits.
std::string NumberToStringWithFixedPrecision(double value, int digits);

constexpr std::string_view BoolToString(bool value) { return value ? "true" : "false"; }

// The parsers return true only when the whole text is a number in range, without whitespace
// around it. `output` is set in any case: to the number read before the first wrong character, to
// the nearest limit on overflow, to 0 when there is no number.
bool StringToInt(std::string_view text, int32_t* output);
bool StringToUint(std::string_view text, uint32_t* output);
bool StringToInt64(std::string_view text, int64_t* output);
bool StringToDouble(std::string_view text, double* output);

// Hexadecimal digits of either case after an optional sign and "0x".
bool HexStringToInt(std::string_view text, int32_t* output);

// Two digits for each byte, in upper and in lower case.
std::string HexEncode(std::span<const uint8_t> bytes);
std::string HexEncodeLower(std::span<const uint8_t> bytes);

// The reverse, for digits of either case. Empty text is an error, and so is one that doesn't fill
// `output` exactly. The bytes before a wrong digit are written.
bool HexStringToSpan(std::string_view text, std::span<uint8_t> output);

// Appends to `output` instead.
bool HexStringToBytes(std::string_view text, std::vector<uint8_t>* output);

}  // namespace base

#endif  // BASE_STRINGS_STRING_NUMBER_CONVERSIONS_H_
