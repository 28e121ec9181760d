/*
 * Implements paths as plain text. `DirName`, `BaseName` and `Append` work on a copy without
 * trailing slashes, in which a root is kept. `AppendRelativePath` compares the lists from
 * `SplitComponents`, so "/a/b" isn't taken for a parent of "/a/bc". `Extension` and
 * `RemoveExtension` share one search for the dot, which treats endings such as ".tar.gz" as a
 * single extension.
 */
#include "base/files/file_path.h"

#include <unicode/unorm.h>

#include <algorithm>
#include <ostream>

#include "base/core/check.h"
#include "base/strings/string_split.h"
#include "base/strings/string_util.h"
#include "base/strings/utf_string_conversions.h"

namespace base {
namespace {

void StripTrailingSeparators(std::string& path) {
  // The result is npos if the path is empty or has only slashes. Then "", "/" and "//" stay as
  // they are, and "///" becomes "/".
  const size_t last = path.find_last_not_of('/');
  if (last != std::string::npos)
    path.resize(last + 1);
  else if (path.size() > 2)
    path.resize(1);
}

bool IsSpecialOrEmpty(std::string_view name) { return name.empty() || name == "." || name == ".."; }

bool AddsNothing(std::string_view extension) { return extension.empty() || extension == "."; }

// Expects the suffix without its dot.
bool IsCompressionSuffix(std::string_view suffix) {
  constexpr std::string_view kSuffixes[] = {"bz",  "bz2", "gz", "lz", "lzma",
                                            "lzo", "xz",  "z",  "zst"};
  return std::ranges::any_of(
      kSuffixes, [&](std::string_view known) { return EqualsCaseInsensitiveASCII(suffix, known); });
}

// Returns the position of the dot with which the extension begins, or npos.
size_t ExtensionSeparatorPosition(std::string_view path) {
  constexpr size_t kNone = std::string_view::npos;
  if (IsSpecialOrEmpty(path)) return kNone;
  const size_t last_dot = path.rfind('.');
  // A dot at position 0 has to be handled here, because `last_dot - 1` below would wrap round.
  if (last_dot == kNone || last_dot == 0) return last_dot;

  // Looks for an earlier dot in the same component. If a slash comes first, as in "x.y/a.gz", the
  // dot before it doesn't count.
  const size_t previous = path.find_last_of("./", last_dot - 1);
  if (previous == kNone || path[previous] == '/') return last_dot;
  // For "a.tar.gz", `previous` is 1, `last_dot` is 5 and `between` is 3, so the extension begins
  // at 1. In "a.abcde.gz" `between` is 5, which is too long, and the extension is ".gz".
  const size_t between = last_dot - previous - 1;
  const bool is_double =
      EqualsCaseInsensitiveASCII(path.substr(previous + 1), "user.js") ||
      (between >= 1 && between <= 4 && IsCompressionSuffix(path.substr(last_dot + 1)));
  return is_double ? previous : last_dot;
}

}  // namespace

FilePath FilePath::FromUTF16(std::u16string_view text) { return FilePath(UTF16ToUTF8(text)); }

std::string FilePath::AsASCIIOrEmpty() const {
  return IsStringASCII(path_) ? path_ : std::string();
}

bool FilePath::ReferencesParent() const {
  // This saves splitting paths without two dots in a row. A name such as "a..b" gets past it, but
  // isn't equal to "..".
  if (path_.find("..") == std::string::npos) return false;
  return std::ranges::count(SplitComponents(), "..") > 0;
}

FilePath FilePath::StripTrailingSeparators() const {
  FilePath stripped = *this;
  base::StripTrailingSeparators(stripped.path_);
  return stripped;
}

FilePath FilePath::DirName() const {
  FilePath directory = StripTrailingSeparators();
  const size_t last_separator = directory.path_.rfind('/');
  if (last_separator == std::string::npos) return FilePath(".");
  // Keeps the slash at first, so that "/a" leaves "/" and "//a" leaves "//". The stripping that
  // follows removes it after a name: "a/" becomes "a".
  directory.path_.resize(last_separator + 1);
  return directory.StripTrailingSeparators();
}

FilePath FilePath::BaseName() const {
  FilePath name = StripTrailingSeparators();
  const size_t last_separator = name.path_.rfind('/');
  // After the stripping, only a root still ends with a slash, and a root is its own name.
  if (last_separator != std::string::npos && !name.EndsWithSeparator())
    name.path_.erase(0, last_separator + 1);
  return name;
}

std::vector<std::string> FilePath::SplitComponents() const {
  std::vector<std::string> components =
      SplitString(path_, "/", WhitespaceHandling::kKeep, SplitResult::kNonEmpty);
  if (IsAbsolute()) {
    // If there are only slashes, the search returns npos and the size is used instead: 2 for "//",
    // but 3 for "///", which has the root "/".
    const size_t slashes = std::min(path_.find_first_not_of('/'), path_.size());
    components.insert(components.begin(), slashes == 2 ? "//" : "/");
  } else if (!components.empty() && components.front() == ".") {
    components.erase(components.begin());
  }
  return components;
}

FilePath FilePath::Append(std::string_view component) const {
  component = component.substr(0, component.find('\0'));
  if (path_ == "." && !component.empty()) return FilePath(component);
  FilePath result = StripTrailingSeparators();
  // An empty path gets no slash, since that would make a relative component absolute.
  if (!component.empty() && !result.empty() && !result.EndsWithSeparator()) result.path_ += '/';
  result.path_ += component;
  return result;
}

bool FilePath::AppendRelativePath(const FilePath& child, FilePath* path) const {
  const std::vector<std::string> ours = SplitComponents();
  const std::vector<std::string> theirs = child.SplitComponents();
  // The paths "" and "." have no components and are parents of nothing. A path isn't its own
  // parent either.
  if (ours.empty() || ours.size() >= theirs.size()) return false;

  // The component after the root "//" counts as the name of a host, in which upper and lower case
  // make no difference. For Linux, "//" is the same as "/".
  const bool begins_with_host = path_.starts_with("//") && ours.size() >= 2;
  for (size_t i = 0; i < ours.size(); ++i) {
    const bool same = begins_with_host && i == 1 ? EqualsCaseInsensitiveASCII(ours[i], theirs[i])
                                                 : ours[i] == theirs[i];
    if (!same) return false;
  }
  // `*path` is changed only after all components have matched, so it keeps its value on failure.
  if (path) {
    for (size_t i = ours.size(); i < theirs.size(); ++i) *path = path->Append(theirs[i]);
  }
  return true;
}

std::string FilePath::Extension() const {
  const std::string name = BaseName().path_;
  const size_t dot = ExtensionSeparatorPosition(name);
  return dot == std::string::npos ? std::string() : name.substr(dot);
}

std::string FilePath::FinalExtension() const {
  const std::string name = BaseName().path_;
  const size_t dot = name.rfind('.');
  // Without the first test, "." and ".." would both have the extension ".".
  return IsSpecialOrEmpty(name) || dot == std::string::npos ? std::string() : name.substr(dot);
}

FilePath FilePath::RemoveExtension() const {
  // Without this, the search through the whole path could find a dot in the name of a directory
  // and turn "/x.y/a" into "/x".
  if (Extension().empty()) return *this;
  return FilePath(std::string_view(path_).substr(0, ExtensionSeparatorPosition(path_)));
}

FilePath FilePath::AddExtension(std::string_view extension) const {
  if (IsSpecialOrEmpty(BaseName().path_)) return FilePath();
  FilePath result = *this;
  if (AddsNothing(extension)) return result;
  if (!extension.starts_with('.') && !path_.ends_with('.')) result.path_ += '.';
  // The conversion to `FilePath` cuts the extension off at its first NUL, which keeps NUL out of
  // the path.
  result.path_ += FilePath(extension).path_;
  return result;
}

FilePath FilePath::ReplaceExtension(std::string_view extension) const {
  // Tests the name before the extension is removed. A name such as ".gz" is accepted, although
  // nothing is left of it afterwards.
  if (IsSpecialOrEmpty(BaseName().path_)) return FilePath();
  FilePath result = RemoveExtension();
  if (AddsNothing(extension)) return result;
  if (!extension.starts_with('.')) result.path_ += '.';
  result.path_ += FilePath(extension).path_;
  return result;
}

int FilePath::CompareIgnoreCase(const FilePath& a, const FilePath& b) {
  std::u16string a16, b16;
  int order = 0;
  if (UTF8ToUTF16(a.path_, &a16) && UTF8ToUTF16(b.path_, &b16)) {
    UErrorCode error = U_ZERO_ERROR;
    order = unorm_compare(a16.data(), static_cast<int32_t>(a16.size()), b16.data(),
                          static_cast<int32_t>(b16.size()),
                          U_COMPARE_IGNORE_CASE | U_COMPARE_CODE_POINT_ORDER, &error);
    CHECK(U_SUCCESS(error));
  } else {
    order = a.path_.compare(b.path_);
  }
  // Both comparisons define only the sign of their result.
  return (order > 0) - (order < 0);
}

std::ostream& operator<<(std::ostream& out, const FilePath& path) { return out << path.value(); }

std::optional<SafeBaseName> SafeBaseName::Create(const FilePath& path) {
  FilePath name = path.BaseName();
  // A last component has slashes only if it is a root, so this refuses the roots and "..", and
  // accepts the empty name and ".".
  if (name.IsAbsolute() || name.ReferencesParent() || name.EndsWithSeparator()) return std::nullopt;
  return SafeBaseName(std::move(name));
}

}  // namespace base
