/*
 * Turns a tree of values into JSON text by walking it recursively and appending to one string. The
 * public functions prepare that string and hand the root to a `Writer`, which picks an overload
 * for the type of each value and calls itself for members. A false result passes straight up
 * through the recursion and leaves the text cut off where writing stopped. Strings and keys go
 * through `EscapeJSONString`, which replaces ill-formed text instead of failing.
 */
#include "base/values/json_writer.h"

#include <math.h>

#include <string_view>
#include <variant>

#include "base/core/check.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/stringprintf.h"
#include "base/strings/utf_string_conversions.h"
#include "base/values/plain_text.h"

namespace base {
namespace {

// Spares short texts repeated reallocation. It isn't a limit.
constexpr size_t kInitialCapacity = 1024;
constexpr int kSpacesPerLevel = 3;

// The upper bound is exclusive because 2^63 itself doesn't fit in an `int64_t`. NaN and the
// infinities fail the comparisons, so the cast in `WriteContent` is always defined.
bool IsIntegerOf64Bits(double number) {
  return number >= -0x1p63 && number < 0x1p63 && trunc(number) == number;
}

// Writes a tree of values. `depth` is the number of further levels to which lists and dictionaries
// may be nested, and `indent` the number of dictionaries around the current value. At a value that
// can't be written, the functions return false and writing stops.
class Writer {
 public:
  // Keeps a reference, so `json` must outlive the writer.
  Writer(int options, std::string* json) : options_(options), json_(*json) {}

  bool Write(const ValueView& node, int depth, int indent = 0) {
    // Overload resolution picks the function for the type. A new pointer type in `content()` needs
    // its own overload: it would otherwise convert to bool and be written as "true".
    return std::visit([&](auto content) { return WriteContent(content, depth, indent); },
                      node.content());
  }

 private:
  bool Has(JsonWriteOptions option) const { return options_ & option; }

  // Always returns true, so that a `WriteContent` can end with this call.
  bool WriteText(std::string_view text) {
    json_ += text;
    return true;
  }
  void WriteIfPretty(std::string_view text) {
    if (Has(kJsonWritePrettyPrint)) json_ += text;
  }
  void IndentIfPretty(int indent) {
    if (Has(kJsonWritePrettyPrint)) json_.append(indent * kSpacesPerLevel, ' ');
  }
  void WriteString(std::string_view text) {
    // The result is dropped on purpose: ill-formed text doesn't stop the writing.
    EscapeJSONString(text, /*put_in_quotes=*/true, &json_);
  }

  bool WriteContent(std::monostate, int, int) { return WriteText("null"); }
  bool WriteContent(bool value, int, int) { return WriteText(value ? "true" : "false"); }
  bool WriteContent(int value, int, int) { return WriteText(NumberToString(value)); }
  bool WriteContent(double value, int, int);
  bool WriteContent(std::string_view value, int, int) {
    WriteString(value);
    return true;
  }
  // Reached with the option set only for a value at the top, because dictionaries and lists skip
  // such members first. It then succeeds without writing anything.
  bool WriteContent(const std::vector<uint8_t>*, int, int) {
    return Has(kJsonWriteOmitBinaryValues);
  }
  bool WriteContent(const Value::Dict* dict, int depth, int indent);
  bool WriteContent(const Value::List* list, int depth, int indent);

  // Must be asked before the comma and the key are written, or they would be left without a value.
  bool IsLeftOut(const Value& value) const {
    return value.type() == Value::Type::kBinary && Has(kJsonWriteOmitBinaryValues);
  }

  const int options_;
  std::string& json_;
};

bool Writer::WriteContent(double value, int, int) {
  // With the option, 3.0 becomes "3" and -0.0 becomes "0", since integers have no negative zero.
  if (Has(kJsonWriteIntegralDoublesAsIntegers) && IsIntegerOf64Bits(value))
    return WriteText(NumberToString(static_cast<int64_t>(value)));
  const std::string text = NumberToString(value);
  WriteText(text);
  // Without a "." or an "e", the number would be read back as an int.
  return text.find_first_of(".e") != text.npos || WriteText(".0");
}

bool Writer::WriteContent(const Value::Dict* dict, int depth, int indent) {
  // An empty dictionary is allowed at depth 0, just as in the reader. Members that would be left
  // out still count here, so a dictionary with only binary values is refused at this depth.
  if (depth <= 0 && !dict->empty()) return false;
  WriteText("{");
  WriteIfPretty("\n");
  // Tells whether a member has been written, not whether the loop is in its first round: leading
  // members may be left out.
  bool is_first = true;
  for (auto [key, value] : *dict) {
    if (IsLeftOut(value)) continue;
    if (!is_first) {
      WriteText(",");
      WriteIfPretty("\n");
    }
    is_first = false;
    IndentIfPretty(indent + 1);
    WriteString(key);
    WriteText(":");
    WriteIfPretty(" ");
    if (!Write(value, depth - 1, indent + 1)) return false;
  }
  // Ends the line of the last member. Without members, the line break after "{" is enough, and
  // another would leave a blank line.
  if (!is_first) WriteIfPretty("\n");
  IndentIfPretty(indent);
  return WriteText("}");
}

bool Writer::WriteContent(const Value::List* list, int depth, int indent) {
  // Unlike a dictionary, a list needs a level even if it is empty.
  if (depth <= 0) return false;
  WriteText("[");
  WriteIfPretty(" ");
  bool is_first = true;
  for (const Value& value : *list) {
    if (IsLeftOut(value)) continue;
    if (!is_first) {
      WriteText(",");
      WriteIfPretty(" ");
    }
    is_first = false;
    // `indent` stays the same because a list doesn't start new lines.
    if (!Write(value, depth - 1, indent)) return false;
  }
  WriteIfPretty(" ");
  return WriteText("]");
}

void WriteEscape(char32_t code_point, std::string* output) {
  constexpr std::u32string_view kEscaped = U"\"\\\b\f\n\r\t";
  constexpr std::string_view kNames = "\"\\bfnrt";
  const size_t index = kEscaped.find(code_point);
  if (index == kEscaped.npos) {
    AppendPrintf(output, "\\u%04X", static_cast<unsigned>(code_point));
  } else {
    *output += '\\';
    *output += kNames[index];
  }
}

}  // namespace

bool JSONWriter::WriteWithOptions(const ValueView& node, int options, std::string* json,
                                  int max_depth) {
  CHECK(max_depth <= kJsonMaxDepth);
  // This comes before `node` is read, so `node` must not refer to text in `*json`.
  json->clear();
  json->reserve(kInitialCapacity);
  // A `max_depth` of 2 leaves one level for lists and dictionaries with members.
  const bool written = Writer(options, json).Write(node, max_depth - 1);
  // Added after an error too, so a final line break doesn't show that the text is complete.
  if (options & kJsonWritePrettyPrint) *json += '\n';
  return written;
}

bool JSONWriter::Write(const ValueView& node, std::string* json, int max_depth) {
  return WriteWithOptions(node, 0, json, max_depth);
}

std::optional<std::string> WriteJson(const ValueView& node, int max_depth) {
  std::string json;
  if (!JSONWriter::Write(node, &json, max_depth)) return std::nullopt;
  return json;
}

// Copies unchanged text in runs and interrupts them only for escapes and replacements. With
// "xé<y", the search stops at byte 1, where "é" is valid and stays in the run. It stops again at
// byte 3, where bytes 0 to 2 are copied and "<" is escaped. The "y" follows after the loop. `text`
// must not point into `*output`, whose memory may move as it grows.
bool EscapeJSONString(std::string_view text, bool put_in_quotes, std::string* output) {
  constexpr char32_t kLineSeparator = 0x2028, kParagraphSeparator = 0x2029;
  if (put_in_quotes) *output += '"';
  bool is_valid = true;
  size_t copied = 0;  // The text before this position is already in `output`.
  size_t position = 0;
  // The condition also advances: it skips plain bytes and ends the loop if nothing else is left.
  while ((position += PlainTextLength<'"', '\\', '<'>(text.substr(position))) < text.size()) {
    // Becomes the index of the last byte that was read, so the next search starts at `last + 1`.
    size_t last = position;
    char32_t code_point = 0;
    const bool is_character = ReadUnicodeCharacter(text, &last, &code_point);
    // The search stops at an ASCII character only if it has to be escaped, so the comparison with
    // 0x80 needs no list of characters.
    const bool is_escaped =
        code_point < 0x80 || code_point == kLineSeparator || code_point == kParagraphSeparator;
    if (!is_character || is_escaped) {
      output->append(text, copied, position - copied);
      if (is_character) {
        WriteEscape(code_point, output);
      } else {
        WriteUnicodeCharacter(kReplacementCharacter, output);
      }
      copied = last + 1;
    }
    is_valid = is_valid && is_character;
    position = last + 1;
  }
  // Copies what follows the last escape, or the whole text if there was none.
  output->append(text, copied);
  if (put_in_quotes) *output += '"';
  return is_valid;
}

}  // namespace base
