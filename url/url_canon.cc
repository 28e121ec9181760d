#include "url/url_canon.h"

#include <algorithm>
#include <array>

#include "base/features.h"
#include "base/strings/escape.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"
#include "url/url_parse.h"

namespace url {
namespace {

// Each class consists of the characters from `first` to "~", without those in `except`.
constexpr struct {
  CharClass char_class;
  char first;
  std::string_view except;
} kClasses[] = {
    {kQueryClass, '!', "\"#'<>"},   {kUserInfoClass, '!', "\"#'/:;<=>?@[\\]^`{|}"},
    {kFragmentClass, '!', "\"<>`"}, {kPathClass, '!', "\"#%.<>?\\^`{|}"},
    {kOpaquePathClass, ' ', ""},    {kHostClass, '!', "#%*/<>?@\\^|ABCDEFGHIJKLMNOPQRSTUVWXYZ"},
    {kVisibleClass, '!', ""},
};

constexpr std::array<uint8_t, 256> kClassesOfChars = [] {
  std::array<uint8_t, 256> classes = {};
  for (const auto& [char_class, first, except] : kClasses)
    for (char c = first; c <= '~'; ++c)
      if (except.find(c) == except.npos) classes[c] |= char_class;
  return classes;
}();

// Appends the character at `index` in escaped form. Returns the position of the next character.
size_t AppendEscapedCharacter(std::string_view text, size_t index, std::string* output) {
  char32_t code_point;
  base::ReadUnicodeCharacter(text, &index, &code_point);
  std::string bytes;
  base::WriteUnicodeCharacter(code_point, &bytes);
  for (char byte : bytes) base::AppendEscapedByte(byte, output);
  return index + 1;
}

// Returns the length of the dot at `index`: 1, or 3 if it is escaped. Returns 0 if there is no dot.
size_t DotLengthAt(std::string_view path, size_t index) {
  if (index == path.size()) return 0;
  if (path[index] == '.') return 1;
  return base::EscapedByteAt(path, index) == '.' ? 3 : 0;
}

// Removes the last segment of the path at the end of `output`, unless the path is only "/". The
// path begins at `path_begin` and ends with a slash.
void RemoveLastSegment(size_t path_begin, std::string* output) {
  if (output->size() <= path_begin + 1) return;
  const size_t slash = output->rfind('/', output->size() - 2);
  output->resize(slash != output->npos && slash >= path_begin ? slash + 1 : path_begin + 1);
}

// Resolves the segment "." or ".." if one begins at `index`. Otherwise appends the dot at `index`.
// Returns the position at which the rest of the path begins.
size_t AppendDot(std::string_view path, size_t index, size_t path_begin, std::string* output) {
  const size_t after_dot = index + DotLengthAt(path, index);
  const auto ends_segment = [path](size_t i) { return i == path.size() || IsSlash(path[i]); };
  const auto next_segment = [path](size_t i) { return i == path.size() ? i : i + 1; };
  if (output->back() == '/') {
    if (ends_segment(after_dot)) return next_segment(after_dot);
    const size_t after_dots = after_dot + DotLengthAt(path, after_dot);
    if (after_dots != after_dot && ends_segment(after_dots)) {
      RemoveLastSegment(path_begin, output);
      return next_segment(after_dots);
    }
  }
  const bool keeps_escape =
      path[index] == '%' && base::FeatureList::IsEnabled(base::kPreservePercentEncodedDotInPath);
  if (keeps_escape)
    output->append(path, index, after_dot - index);
  else
    *output += '.';
  return after_dot;
}

bool BeginsWithSlash(std::string_view path, bool is_special) {
  if (!path.starts_with('\\')) return path.starts_with('/');
  return is_special || !base::FeatureList::IsEnabled(base::kNonSpecialLeadingSlashHandling);
}

}  // namespace

bool IsOfClass(char c, CharClass char_class) {
  return kClassesOfChars[static_cast<uint8_t>(c)] & char_class;
}

size_t AppendRunOfClass(std::string_view text, size_t from, CharClass char_class,
                        std::string* output) {
  const auto end = std::find_if_not(text.begin() + from, text.end(),
                                    [char_class](char c) { return IsOfClass(c, char_class); });
  output->append(text.begin() + from, end);
  return end - text.begin();
}

void AppendTextOfClass(std::string_view text, CharClass char_class, std::string* output) {
  size_t i = 0;
  while ((i = AppendRunOfClass(text, i, char_class, output)) < text.size())
    i = AppendEscapedCharacter(text, i, output);
}

bool CanonicalizeScheme(std::string_view scheme, std::string* output) {
  bool valid = !scheme.empty();
  for (size_t i = 0; i < scheme.size();) {
    const char c = scheme[i];
    const bool fits = base::IsAsciiAlpha(c) ||
                      (i > 0 && (base::IsAsciiDigit(c) || c == '+' || c == '-' || c == '.'));
    valid &= fits;
    if (fits || c == '%') {
      *output += base::ToLowerASCII(c);
      ++i;
    } else {
      i = AppendEscapedCharacter(scheme, i, output);
    }
  }
  return valid;
}

void CanonicalizePath(std::string_view path, bool is_special, std::string* output) {
  const size_t begin = output->size();
  if (path.empty() && !is_special) return;
  if (!BeginsWithSlash(path, is_special)) *output += '/';
  size_t i = 0;
  while ((i = AppendRunOfClass(path, i, kPathClass, output)) < path.size()) {
    if (DotLengthAt(path, i)) {
      i = AppendDot(path, i, begin, output);
      continue;
    }
    const char c = path[i++];
    if (c == '\\')
      *output += is_special ? '/' : '\\';
    else if (c == '%')
      *output += c;
    else
      base::AppendEscapedByte(c, output);
  }
}

}  // namespace url
