/*
 * Writes formatted text into a fixed buffer and counts its full length. `SafeFormat` copies plain
 * characters, lets `ReadConversion` parse what follows a "%", and takes the next argument for a
 * known letter. `Fits` must accept the pair before `AddArgument` runs, because that function may
 * use the value as a string pointer.
 */
#include "base/allocator/partition_arena/safe_format.h"

#include <limits.h>

#include <algorithm>
#include <string_view>

namespace partition_arena {
namespace {

using Kind = FormatArgument::Kind;

constexpr size_t kMaxLength = SSIZE_MAX - 1;

// Stores as many characters as fit into the buffer, and counts all characters that are added.
class Output {
 public:
  // `size` must not be 0, or the capacity would wrap around. One byte stays free for the final
  // zero.
  Output(char* buffer, size_t size) : buffer_(buffer), capacity_(size - 1) {}

  void Repeat(char c, size_t count) {
    for (size_t i = 0; i < count && length_ + i < capacity_; ++i) buffer_[length_ + i] = c;
    // The count stops at `kMaxLength` instead of overflowing, and the loop above ends with the
    // buffer, so a huge width costs little time.
    length_ += std::min(count, kMaxLength - length_);
  }
  void Add(char c) { Repeat(c, 1); }
  void Add(std::string_view text) {
    for (const char c : text) Add(c);
  }
  // Adds the padding that a text of `length` characters needs to be `width` characters wide.
  void Pad(char c, size_t width, size_t length) { Repeat(c, width - std::min(width, length)); }

  ssize_t Finish() {
    // With a buffer of 8 bytes, a text of 10 characters keeps 7, gets its zero at index 7 and
    // returns 10.
    buffer_[std::min(length_, capacity_)] = '\0';
    return static_cast<ssize_t>(length_);
  }

 private:
  char* const buffer_;
  const size_t capacity_;
  size_t length_ = 0;
};

struct Conversion {
  bool zeros = false;
  size_t width = 0;
  bool too_wide = false;
  char letter = '\0';
};

// Reads the width and the letter that follow a "%". Doesn't move `format` beyond its final zero.
Conversion ReadConversion(const char*& format) {
  Conversion conversion = {.zeros = *format == '0'};
  for (; *format >= '0' && *format <= '9'; ++format) {
    const size_t digit = static_cast<size_t>(*format - '0');
    // Tests before multiplying. The flag stays set because further digits may wrap the width to a
    // small number.
    conversion.too_wide |= conversion.width > (kMaxLength - digit) / 10;
    conversion.width = conversion.width * 10 + digit;
  }
  if (*format) conversion.letter = *format++;
  return conversion;
}

bool Fits(char letter, const FormatArgument& argument) {
  const bool integer = argument.kind == Kind::kSigned || argument.kind == Kind::kUnsigned;
  const bool like_pointer = integer && argument.width == sizeof(void*);
  // An integer zero as wide as a pointer passes as a null string, which is written as "<NULL>".
  if (letter == 's') return argument.kind == Kind::kString || (like_pointer && !argument.value);
  if (letter == 'p') return argument.kind == Kind::kPointer || like_pointer;
  return integer;
}

void AddNumber(Output& output, const Conversion& conversion, const FormatArgument& argument) {
  const char letter = conversion.letter;
  std::string_view prefix = letter == 'p' ? "0x" : "";
  uint64_t value = argument.value;
  if (letter == 'd' && argument.kind == Kind::kSigned && static_cast<int64_t>(value) < 0) {
    prefix = "-";
    // Unsigned negation also gives the right magnitude for the smallest 64-bit number.
    value = -value;
  } else if (argument.width < sizeof(value)) {
    // Removes the sign extension: an `int` of -1 is stored as 64 one bits, but "%x" must print
    // ffffffff. Full-width values skip this, since a shift by 64 is undefined.
    value &= (uint64_t{1} << 8 * argument.width) - 1;
  }

  const unsigned base = letter == 'd' ? 10 : letter == 'o' ? 8 : 16;
  const char* const alphabet = letter == 'X' ? "0123456789ABCDEF" : "0123456789abcdef";
  // A 64-bit value has at most 22 digits in base 8, the smallest base used here.
  char digits[22];
  char* first = std::end(digits);
  do {
    *--first = alphabet[value % base];
  } while (value /= base);
  const std::string_view number(first, std::end(digits));

  const size_t length = prefix.size() + number.size();
  // Spaces go before the prefix, zeros after it: -42 becomes "   -42" with "%6d" and "-00042" with
  // "%06d".
  if (!conversion.zeros) output.Pad(' ', conversion.width, length);
  output.Add(prefix);
  if (conversion.zeros) output.Pad('0', conversion.width, length);
  output.Add(number);
}

// Adds `argument` to the output. Returns false if the argument of a "%c" is the character 0, which
// ends the whole text.
bool AddArgument(Output& output, const Conversion& conversion, const FormatArgument& argument) {
  if (conversion.letter == 'c') {
    output.Pad(' ', conversion.width, 1);
    const char c = static_cast<char>(argument.value);
    if (!c) return false;
    output.Add(c);
  } else if (conversion.letter == 's') {
    const std::string_view text =
        argument.value ? reinterpret_cast<const char*>(argument.value) : "<NULL>";
    output.Pad(' ', conversion.width, text.size());
    output.Add(text);
  } else {
    AddNumber(output, conversion, argument);
  }
  return true;
}

}  // namespace

ssize_t SafeFormat(char* buffer, size_t size, const char* format,
                   std::initializer_list<FormatArgument> arguments) {
  if (size == 0) return -1;
  Output output(buffer, size);
  const FormatArgument* next = arguments.begin();
  while (*format) {
    const char c = *format++;
    if (c != '%') {
      output.Add(c);
      continue;
    }
    const Conversion conversion = ReadConversion(format);
    const char letter = conversion.letter;
    const bool known = std::string_view("csdxXop").find(letter) != std::string_view::npos;
    // A known letter uses up its argument even if the two don't fit, so later conversions still
    // get their own.
    const FormatArgument* const argument = known && next != arguments.end() ? next++ : nullptr;
    if (argument && !conversion.too_wide && Fits(letter, *argument)) {
      if (!AddArgument(output, conversion, *argument)) break;
    } else {
      // The width is dropped here, and "%%" ends up as a single "%".
      output.Add('%');
      if (letter && letter != '%') output.Add(letter);
    }
  }
  return output.Finish();
}

}  // namespace partition_arena
