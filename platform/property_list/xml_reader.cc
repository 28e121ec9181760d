#include <charconv>
#include <string>
#include <utility>

#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"
#include "platform/property_list/formats.h"

namespace platform {
namespace {

using base::Value;

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

// Reads the subset of XML that property lists use. Functions return false at the first error.
class XmlReader {
 public:
  explicit XmlReader(std::string_view text) : rest_(text) {}

  bool ReadDocument(Value* value) {
    Take(kByteOrderMark);
    Tag tag;
    return SkipProlog() && ReadTag(&tag) && tag.name == "plist" && !tag.is_empty && ReadTag(&tag) &&
           ReadValue(tag, kMaxPropertyListDepth, value) && ReadEnd("plist") && SkipSpace() &&
           rest_.empty();
  }

 private:
  struct Tag {
    std::string_view name;  // An end tag's name begins with "/".
    bool is_empty = false;  // Whether the tag has the form "<name/>".
  };

  bool Take(std::string_view text) {
    if (!rest_.starts_with(text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }
  // Stores the text before `end` in `taken`, and removes it from `rest_`, together with `end`.
  bool TakeUntil(std::string_view end, std::string_view* taken) {
    const size_t size = rest_.find(end);
    if (size == rest_.npos) return false;
    *taken = rest_.substr(0, size);
    rest_.remove_prefix(size + end.size());
    return true;
  }

  bool SkipSpace();
  bool SkipProlog();
  bool ReadTag(Tag* tag);
  bool ReadEnd(std::string_view name) {
    Tag tag;
    return ReadTag(&tag) && tag.name.starts_with('/') && tag.name.substr(1) == name;
  }

  // These functions are called after the start tag `tag` was read. They read the element's content
  // and its end tag.
  bool ReadValue(const Tag& tag, int depth, Value* value);
  bool ReadDict(const Tag& tag, int depth, Value* value);
  bool ReadArray(const Tag& tag, int depth, Value* value);
  bool ReadNumber(const Tag& tag, Value* value);
  bool ReadText(const Tag& tag, std::string* text);
  bool ReadReference(std::string* text);

  std::string_view rest_;
};

// Skips white space and comments.
bool XmlReader::SkipSpace() {
  std::string_view comment;
  do {
    rest_ = base::TrimWhitespaceASCII(rest_, base::TrimPositions::kLeading);
    if (!Take("<!--")) return true;
  } while (TakeUntil("-->", &comment));
  return false;
}

// Skips the XML declaration and the document type. Document types that contain declarations aren't
// supported: this function stops at their first ">", and `ReadTag` then fails at the text that
// follows.
bool XmlReader::SkipProlog() {
  std::string_view skipped;
  if (Take("<?xml") && !TakeUntil("?>", &skipped)) return false;
  return SkipSpace() && (!Take("<!DOCTYPE") || TakeUntil(">", &skipped));
}

bool XmlReader::ReadTag(Tag* tag) {
  std::string_view content;
  if (!SkipSpace() || !Take("<") || !TakeUntil(">", &content)) return false;
  tag->is_empty = content.ends_with('/');
  if (tag->is_empty) content.remove_suffix(1);
  tag->name = content.substr(0, content.find_first_of(base::kWhitespaceASCII));
  return true;
}

bool XmlReader::ReadValue(const Tag& tag, int depth, Value* value) {
  if (tag.name == "dict") return depth > 0 && ReadDict(tag, depth, value);
  if (tag.name == "array") return depth > 0 && ReadArray(tag, depth, value);
  if (tag.name == "integer" || tag.name == "real") return ReadNumber(tag, value);
  std::string text;
  if (!ReadText(tag, &text)) return false;
  if (tag.name == "string") {
    *value = std::move(text);
  } else if (tag.name == "true" || tag.name == "false") {
    *value = tag.name == "true";
  } else if (tag.name != "date" && tag.name != "data") {
    return false;
  }
  return true;
}

bool XmlReader::ReadDict(const Tag& tag, int depth, Value* value) {
  std::vector<Value::Dict::Member> members;
  for (Tag next; !tag.is_empty;) {
    if (!ReadTag(&next)) return false;
    if (next.name == "/dict") break;
    auto& [key, member] = members.emplace_back(std::string(), std::make_unique<Value>());
    if (next.name != "key" || !ReadText(next, &key) || !ReadTag(&next) ||
        !ReadValue(next, depth - 1, member.get())) {
      return false;
    }
  }
  *value = Value::Dict(std::move(members));
  return true;
}

bool XmlReader::ReadArray(const Tag& tag, int depth, Value* value) {
  Value::List list;
  for (Tag next; !tag.is_empty;) {
    if (!ReadTag(&next)) return false;
    if (next.name == "/array") break;
    Value element;
    if (!ReadValue(next, depth - 1, &element)) return false;
    list.Append(std::move(element));
  }
  *value = std::move(list);
  return true;
}

// Reads a hexadecimal number that is too large for an int. `number` must be in lower case.
bool ReadLargeHexadecimal(std::string_view number, double* result) {
  const bool is_negative = number.starts_with('-');
  if (is_negative || number.starts_with('+')) number.remove_prefix(1);
  if (!number.starts_with("0x")) return false;
  uint64_t magnitude = 0;
  const char* const end = number.data() + number.size();
  const auto [stop, error] = std::from_chars(number.data() + 2, end, magnitude, 16);
  *result = is_negative ? -static_cast<double>(magnitude) : static_cast<double>(magnitude);
  return error == std::errc() && stop == end;
}

bool XmlReader::ReadNumber(const Tag& tag, Value* value) {
  std::string text;
  if (!ReadText(tag, &text)) return false;
  const std::string number = base::ToLowerASCII(base::TrimWhitespaceASCII(text));
  const std::string_view magnitude = base::TrimString(number, "+-", base::TrimPositions::kLeading);
  int whole = 0;
  double real = 0;
  if (tag.name == "integer" && (magnitude.starts_with("0x") ? base::HexStringToInt(number, &whole)
                                                            : base::StringToInt(number, &whole))) {
    *value = whole;
  } else if (tag.name == "real" &&
             (magnitude == "nan" || magnitude == "inf" || magnitude == "infinity")) {
    *value = Value();
  } else if (base::StringToDouble(number, &real) ||
             (tag.name == "integer" && ReadLargeHexadecimal(number, &real))) {
    *value = FiniteNumber(real);
  } else {
    return false;
  }
  return true;
}

bool XmlReader::ReadText(const Tag& tag, std::string* text) {
  if (tag.is_empty) return true;
  for (;;) {
    const size_t plain = std::min(rest_.find_first_of("<&"), rest_.size());
    text->append(rest_, 0, plain);
    rest_.remove_prefix(plain);
    std::string_view literal;
    if (Take("<![CDATA[")) {
      if (!TakeUntil("]]>", &literal)) return false;
      text->append(literal);
    } else if (Take("<!--")) {
      if (!TakeUntil("-->", &literal)) return false;
    } else if (!Take("&")) {
      return ReadEnd(tag.name);
    } else if (!ReadReference(text)) {
      return false;
    }
  }
}

// Reads the rest of a character reference behind its "&", such as "lt;" or "#62;".
bool XmlReader::ReadReference(std::string* text) {
  constexpr std::pair<std::string_view, char> kNames[] = {
      {"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"quot", '"'}, {"apos", '\''}};
  std::string_view name;
  if (!TakeUntil(";", &name)) return false;
  for (const auto& [known, character] : kNames) {
    if (name != known) continue;
    *text += character;
    return true;
  }
  int code_point = 0;
  const bool is_number =
      name.starts_with("#x")
          ? base::HexStringToInt(name.substr(2), &code_point)
          : name.starts_with('#') && base::StringToInt(name.substr(1), &code_point);
  if (!is_number || !base::IsValidCodePoint(static_cast<char32_t>(code_point))) return false;
  base::WriteUnicodeCharacter(static_cast<char32_t>(code_point), text);
  return true;
}

// Returns whether the text is valid UTF-8. Accepts noncharacters such as U+FDD0, as the binary
// format does.
bool IsWellFormed(std::string_view text) {
  char32_t code_point;
  for (size_t i = 0; i < text.size(); ++i)
    if (!base::ReadUnicodeCharacter(text, &i, &code_point)) return false;
  return true;
}

}  // namespace

bool ReadXmlPropertyList(std::string_view list, Value* value) {
  return IsWellFormed(list) && XmlReader(list).ReadDocument(value);
}

}  // namespace platform
