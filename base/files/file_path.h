#ifndef BASE_FILES_FILE_PATH_H_
#define BASE_FILES_FILE_PATH_H_

#include <compare>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace base {

// The name of a file or directory, and text operations on it that never touch the file system.
//
// The text is any bytes except NUL: whatever is given ends at its first NUL. Nothing is
// normalised, so "a//b", "./a" and "a/.." stay as they are. The empty path means that there is
// no path; operations return it when they fail.
//
// A path of exactly two slashes, or one that begins with exactly two, names another root than
// "/": no operation turns "//" into "/".
class FilePath {
 public:
  FilePath() = default;
  explicit FilePath(std::string_view text) : path_(text.substr(0, text.find('\0'))) {}
  static FilePath FromUTF8(std::string_view text) { return FilePath(text); }
  static FilePath FromUTF16(std::u16string_view text);

  const std::string& value() const { return path_; }
  std::string AsUTF8() const { return path_; }
  // The text, or nothing when it has a byte beyond ASCII.
  std::string AsASCIIOrEmpty() const;
  bool empty() const { return path_.empty(); }

  bool IsAbsolute() const { return path_.starts_with('/'); }
  bool EndsWithSeparator() const { return path_.ends_with('/'); }
  // Whether a component is "..".
  bool ReferencesParent() const;
  // Whether `child` lies anywhere below this path, judging by the text alone.
  bool IsParent(const FilePath& child) const { return AppendRelativePath(child, nullptr); }

  // "a//" gives "a"; a path of slashes alone becomes "/", or stays "//".
  FilePath StripTrailingSeparators() const;
  // The path without its last component: "/a/b/" gives "/a", "/" gives "/", "a" gives ".".
  FilePath DirName() const;
  // The last component: "/a/b/" gives "b", "/" gives "/".
  FilePath BaseName() const;
  // The components with the root first; a leading "." is left out.
  std::vector<std::string> SplitComponents() const;

  // Adds `component` after a slash where one is needed. The component is taken as it is, also
  // with slashes or ".." in it. Appending to "." gives the component alone.
  [[nodiscard]] FilePath Append(std::string_view component) const;
  [[nodiscard]] FilePath AppendASCII(std::string_view component) const { return Append(component); }
  [[nodiscard]] FilePath Append(const FilePath& component) const { return Append(component.path_); }
  // Appends to `*path`, unless that is null, the components by which `child` lies below this
  // path: "/a" and "/a/b/c" append "b/c". False when `child` does not lie below it.
  bool AppendRelativePath(const FilePath& child, FilePath* path) const;

  // The extension of the last component with its dot, where ".tar.gz" and the like count as one.
  // ".bashrc" is all extension.
  std::string Extension() const;
  // From the last dot on: ".gz" of "a.tar.gz".
  std::string FinalExtension() const;
  [[nodiscard]] FilePath RemoveExtension() const;
  // Both take an extension with or without its dot. They give the empty path where the last
  // component is empty, "." or "..", and add nothing for an empty extension or ".".
  [[nodiscard]] FilePath AddExtension(std::string_view extension) const;
  [[nodiscard]] FilePath ReplaceExtension(std::string_view extension) const;

  // -1, 0 or 1. Letters in either case are the same, also accented ones and however the accent is
  // encoded. Paths that are no UTF-8 are compared byte by byte.
  static int CompareIgnoreCase(const FilePath& a, const FilePath& b);

  // Byte by byte.
  friend auto operator<=>(const FilePath&, const FilePath&) = default;

 private:
  std::string path_;
};

std::ostream& operator<<(std::ostream& out, const FilePath& path);

// A single component that can be appended to any directory without leaving it.
class SafeBaseName {
 public:
  // The last component of `path`; nothing when that is "..", the root, or otherwise unsafe.
  static std::optional<SafeBaseName> Create(const FilePath& path);

  const FilePath& path() const { return path_; }

 private:
  explicit SafeBaseName(FilePath path) : path_(std::move(path)) {}

  FilePath path_;
};

}  // namespace base

#endif  // BASE_FILES_FILE_PATH_H_
