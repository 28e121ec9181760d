/*
 * Parses JSON text into a `Value` by recursive descent. `JSONReader` removes a byte order mark and
 * runs a `Parser`, whose `ReadValue` picks a function by the first character; lists and
 * dictionaries call `ReadValue` again for their content, with one level less. All of them share
 * `position_`, the next byte to read. After an error it stays where the fault was found, and
 * `Error` derives the line and column from it, so callers must return at once without reading on.
 */
#include "base/values/json_reader.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

#include "base/core/check.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"
#include "base/values/plain_text.h"

namespace base {
namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

constexpr bool IsHighSurrogate(char32_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
constexpr bool IsLowSurrogate(char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

constexpr bool IsJsonSpace(char c) { return c == ' ' || c == '\n' || c == '\t' || c == '\r'; }

// Moves the elements from index `first` on into a vector of their own and removes them here. With
// five elements and `first` = 3, it returns two and leaves three.
template <typename T>
std::vector<T> TakeFrom(size_t first, std::vector<T>* elements) {
  const auto begin = elements->begin() + first;
  std::vector<T> taken(std::make_move_iterator(begin), std::make_move_iterator(elements->end()));
  elements->erase(begin, elements->end());
  return taken;
}

// Reads the text in one pass. A `Read` function that finds an error calls `Fail` and returns false,
// and then all its callers return false, too.
class Parser {
 public:
  Parser(std::string_view text, int options) : text_(text), options_(options) {}

  bool ReadText(Value* value, int max_depth) {
    // The outermost value uses up a level itself. With `max_depth` = 2, "[1]" is read, but "[[]]"
    // is too deep.
    if (!ReadValue(value, max_depth - 1)) return false;
    SkipSpace();
    return rest().empty() || Fail("trailing characters");
  }

  JSONReader::Error Error() const;

 private:
  std::string_view rest() const { return text_.substr(position_); }
  bool Allows(JsonReadOptions option) const { return options_ & option; }

  // Keeps only the pointer, so `fault` must outlive the parser, as a literal does. The result is
  // always false, which lets callers write `return Fail(...)` or `... || Fail(...)`.
  bool Fail(const char* fault) {
    fault_ = fault;
    return false;
  }

  bool Take(char c) {
    if (position_ == text_.size() || text_[position_] != c) return false;
    ++position_;
    return true;
  }
  bool TakeAfterSpace(char c) {
    SkipSpace();
    return Take(c);
  }
  bool TakeWord(std::string_view word) {
    if (!rest().starts_with(word)) return false;
    position_ += word.size();
    return true;
  }
  bool TakeDigits();

  // Repeats after each comment, since more space or another comment may follow it.
  void SkipSpace() {
    do {
      while (position_ < text_.size() && IsJsonSpace(text_[position_])) ++position_;
    } while (Allows(kJsonAllowComments) && SkipComment());
  }
  bool SkipComment();

  // `depth` is the number of further levels to which lists and dictionaries may be nested.
  bool ReadValue(Value* value, int depth);
  bool ReadDict(Value* value, int depth);
  bool ReadList(Value* value, int depth);
  template <typename ReadElement>
  bool ReadElements(char closing, ReadElement read_element);
  bool ReadNumber(Value* value);

  bool ReadString(std::string* string);
  bool ReadEscape(std::string* string);
  bool ReadUnicodeEscape(std::string* string);
  bool ReadHexDigits(int count, char32_t* number);

  const std::string_view text_;
  const int options_;
  size_t position_ = 0;
  // Null until `Fail` is called. `Error` needs it, so it may be called only after a failed read.
  const char* fault_ = nullptr;

  // The elements and members of all lists and dictionaries that the parser hasn't finished reading.
  // Those of the innermost list or dictionary come last. When the parser reaches the end of a list
  // or dictionary, it moves the content to a vector of just the right size.
  std::vector<Value> elements_;
  std::vector<Value::Dict::Member> members_;
};

JSONReader::Error Parser::Error() const {
  // A count that doesn't fit into an `int` is reported as -1.
  const auto clamped = [](size_t count) {
    return count > size_t{std::numeric_limits<int>::max()} ? -1 : static_cast<int>(count);
  };
  const std::string_view before = text_.substr(0, position_);
  const size_t line_start = before.rfind('\n') + 1;  // 0 on the first line.
  const int line = clamped(std::ranges::count(before, '\n') + 1);
  const int column = clamped(position_ - line_start + 1);
  return {StrCat({fault_, " at line ", NumberToString(line), " column ", NumberToString(column)}),
          line, column};
}

// Skips a comment, if there is one here. A block comment without an end isn't skipped, so that the
// caller finds an unexpected "/" and reports an error.
bool Parser::SkipComment() {
  const bool is_block = rest().starts_with("/*");
  if (!is_block && !rest().starts_with("//")) return false;
  const std::string_view end = is_block ? "*/" : "\n";
  const size_t end_position = text_.find(end, position_ + 2);
  if (end_position == text_.npos && is_block) return false;
  // A line comment may also end with the text, without a line break.
  position_ = end_position == text_.npos ? text_.size() : end_position + end.size();
  return true;
}

// `value` must be a new, null `Value`. After a failure its content has no meaning.
bool Parser::ReadValue(Value* value, int depth) {
  SkipSpace();
  if (rest().empty()) return Fail("unexpected end of the text");
  switch (text_[position_]) {
    case '{':
      return ReadDict(value, depth);
    case '[':
      return ReadList(value, depth);
    case '"': {
      std::string string;
      if (!ReadString(&string)) return false;
      *value = std::move(string);
      return true;
    }
    case 'n':
      // Nothing is assigned, because `value` is null already.
      return TakeWord("null") || Fail("expected a value");
    case 't':
      *value = true;
      return TakeWord("true") || Fail("expected a value");
    case 'f':
      *value = false;
      return TakeWord("false") || Fail("expected a value");
    default:
      // Takes every other character, and reports "expected a value" if no number starts here.
      return ReadNumber(value);
  }
}

// Reads the brackets and commas around the elements, while `read_element` reads one element or
// member and adds it to the parser's vector.
template <typename ReadElement>
bool Parser::ReadElements(char closing, ReadElement read_element) {
  ++position_;  // The opening bracket.
  if (TakeAfterSpace(closing)) return true;
  while (read_element()) {
    if (TakeAfterSpace(closing)) return true;
    // The space before the comma was already skipped by `TakeAfterSpace`.
    if (!Take(',')) return Fail("expected a comma or the closing bracket");
    // Checked only after an element and its comma, so "[1,]" can be allowed, but "[,]" remains an
    // error.
    if (Allows(kJsonAllowTrailingCommas) && TakeAfterSpace(closing)) return true;
  }
  return false;
}

bool Parser::ReadDict(Value* value, int depth) {
  // Members from this index on belong to this dictionary. Nested ones add theirs behind them and
  // take them away again when they end.
  const size_t first = members_.size();
  const auto read_member = [&] {
    auto& [key, owned] = members_.emplace_back(std::string(), std::make_unique<Value>());
    // Unlike `key`, this value doesn't move when `members_` grows.
    Value* const member = owned.get();
    SkipSpace();
    // `key` refers into `members_`, so it must not be used after the nested `ReadValue` below,
    // which may make the vector grow.
    if (!ReadString(&key)) return false;
    // Comes after the key, so "{}" is accepted even with no level left, whereas `ReadList` refuses
    // "[]" there.
    if (depth <= 0) return Fail("recursion limit exceeded");
    if (!TakeAfterSpace(':')) return Fail("expected a colon");
    return ReadValue(member, depth - 1);
  };
  if (!ReadElements('}', read_member)) return false;
  *value = Value::Dict(TakeFrom(first, &members_));
  return true;
}

bool Parser::ReadList(Value* value, int depth) {
  if (depth <= 0) return Fail("recursion limit exceeded");
  const size_t first = elements_.size();
  const auto read_element = [&] {
    // A local variable, since a nested list pushes to `elements_` as well and could move an
    // element that is being read in place.
    Value element;
    if (!ReadValue(&element, depth - 1)) return false;
    elements_.push_back(std::move(element));
    return true;
  };
  if (!ReadElements(']', read_element)) return false;
  *value = Value::List(TakeFrom(first, &elements_));
  return true;
}

// Returns false if there isn't at least one digit.
bool Parser::TakeDigits() {
  const size_t start = position_;
  while (position_ < text_.size() && IsAsciiDigit(text_[position_])) ++position_;
  return position_ > start;
}

bool Parser::ReadNumber(Value* value) {
  const size_t start = position_;
  const bool is_negative = Take('-');
  // A leading zero stands alone. Of "01" only the "0" is read, and the caller then fails on the
  // "1".
  if (!Take('0') && !TakeDigits()) return Fail(is_negative ? "invalid number" : "expected a value");
  bool is_whole = true;
  if (Take('.')) {
    is_whole = false;
    if (!TakeDigits()) return Fail("invalid number");
  }
  if (Take('e') || Take('E')) {
    is_whole = false;
    // Takes at most one sign, and none is needed.
    if (!Take('+')) Take('-');
    if (!TakeDigits()) return Fail("invalid number");
  }

  const std::string_view number = text_.substr(start, position_ - start);
  int integer = 0;
  // A whole number that doesn't fit into an `int`, such as 2147483648, is read as a double below.
  // So is "1.0", because of its point.
  if (is_whole && StringToInt(number, &integer)) {
    *value = integer;
    return true;
  }
  double real = 0;
  if (number.size() > size_t{std::numeric_limits<int>::max()} || !StringToDouble(number, &real))
    return Fail("number out of range");
  *value = real;
  return true;
}

bool Parser::ReadString(std::string* string) {
  if (!Take('"')) return Fail("expected a string");
  // Runs of text are appended in one go, when something interrupts them. Whoever appends other
  // text in place of the input must then move `copied` past that input, or it would be copied as
  // well.
  size_t copied = position_;  // The text before this position is already in `string`.
  const auto copy_to_here = [&] { string->append(text_, copied, position_ - copied); };
  for (;;) {
    // Skips over text that needs no closer look. What stops it is handled by the branches below.
    position_ += PlainTextLength<'"', '\\'>(rest());
    if (rest().empty()) return Fail("unexpected end of the text in a string");
    const char c = text_[position_];
    if (c == '"') {
      copy_to_here();
      ++position_;
      return true;
    }
    if (c == '\\') {
      copy_to_here();
      if (!ReadEscape(string)) return false;
      copied = position_;
    } else if (c == '\n' || c == '\r') {
      if (!Allows(kJsonAllowNewlinesInStrings)) return Fail("line break in a string");
      // `copied` stays behind, so the line break becomes part of the string with the next copy.
      ++position_;
    } else if (static_cast<uint8_t>(c) < 0x20) {
      // Refuses a raw tab too. The comparison is unsigned, because bytes from 0x80 up are negative
      // where `char` is signed and would end up here.
      return Fail("control character in a string");
    } else {
      size_t last = position_;
      char32_t code_point = 0;
      if (!ReadUnicodeCharacter(text_, &last, &code_point)) {
        if (!Allows(kJsonReplaceInvalidCharacters)) return Fail("invalid UTF-8 in a string");
        copy_to_here();
        WriteUnicodeCharacter(kReplacementCharacter, string);
        copied = last + 1;
      }
      // `last` is the last byte of the character, or of the invalid part. A valid character is
      // copied later, together with the text around it.
      position_ = last + 1;
    }
  }
}

bool Parser::ReadEscape(std::string* string) {
  // The two strings run in parallel: "n" has index 5 in the first, and the line feed has index 5
  // in the second.
  constexpr std::string_view kNames = "\"\\/bfnrt", kMeanings = "\"\\/\b\f\n\r\t";
  ++position_;  // The backslash.
  if (Take('u')) return ReadUnicodeEscape(string);
  if (Allows(kJsonAllowHexEscape) && Take('x')) {
    char32_t code_point = 0;
    if (!ReadHexDigits(2, &code_point)) return false;
    // The two digits are a code point, not a raw byte, so E9 is written as the two UTF-8 bytes of
    // U+00E9.
    WriteUnicodeCharacter(code_point, string);
    return true;
  }
  if (Allows(kJsonAllowVerticalTabEscape) && Take('v')) {
    *string += '\v';
    return true;
  }
  // The text may end right after the backslash.
  const size_t index = rest().empty() ? kNames.npos : kNames.find(text_[position_]);
  if (index == kNames.npos) return Fail("invalid escape");
  *string += kMeanings[index];
  ++position_;
  return true;
}

bool Parser::ReadUnicodeEscape(std::string* string) {
  char32_t code_point = 0;
  if (!ReadHexDigits(4, &code_point)) return false;
  const size_t after_first = position_;
  if (IsHighSurrogate(code_point) && TakeWord("\\u")) {
    char32_t low = 0;
    if (!ReadHexDigits(4, &low)) return false;
    if (IsLowSurrogate(low)) {
      // Each half carries 10 bits. For D83D and DE00 this is 0x10000 + 0xF400 + 0x200 = 0x1F600.
      code_point = 0x10000 + ((code_point - 0xD800) << 10) + (low - 0xDC00);
    } else {
      // The second escape isn't the other half, so the parser goes back to its backslash, and
      // `ReadString` reads it as a character of its own.
      position_ = after_first;
    }
  }
  // Here the code point is still a surrogate if a high one had no partner or a low one came first.
  if (!IsValidCodePoint(code_point)) {
    if (!Allows(kJsonReplaceInvalidCharacters)) return Fail("unpaired surrogate");
    code_point = kReplacementCharacter;
  }
  WriteUnicodeCharacter(code_point, string);
  return true;
}

// Adds the digits to what `number` already holds, so callers must start with 0. "00e9" gives 14 *
// 16 + 9 = 233.
bool Parser::ReadHexDigits(int count, char32_t* number) {
  for (; count > 0; --count, ++position_) {
    if (rest().empty() || !IsHexDigit(text_[position_])) return Fail("invalid escape");
    *number = *number * 16 + HexDigitToInt(text_[position_]);
  }
  return true;
}

}  // namespace

std::variant<Value, JSONReader::Error> JSONReader::ReadWithError(std::string_view json, int options,
                                                                 int max_depth) {
  // Each level of nesting is a level of recursion, so this limits how much stack a text can use.
  CHECK(max_depth <= kJsonMaxDepth);
  // Removed before parsing, so columns on the first line count from the character after it.
  if (json.starts_with(kByteOrderMark)) json.remove_prefix(kByteOrderMark.size());
  Parser parser(json, options);
  Value value;
  if (!parser.ReadText(&value, max_depth)) return parser.Error();
  return value;
}

std::optional<Value> JSONReader::Read(std::string_view json, int options, int max_depth) {
  auto result = ReadWithError(json, options, max_depth);
  if (std::holds_alternative<Error>(result)) return std::nullopt;
  return std::get<Value>(std::move(result));
}

std::optional<Value::Dict> JSONReader::ReadDict(std::string_view json, int options, int max_depth) {
  std::optional<Value> value = Read(json, options, max_depth);
  // Valid JSON of another type gives the same result as an error, so the caller can't tell the two
  // apart.
  if (!value || !value->GetIfDict()) return std::nullopt;
  return value->TakeDict();
}

}  // namespace base
