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

// The path of a file or directory. All operations work on its text and never access the file
// system.
//
// A path may contain any bytes except NUL; text is cut off at its first NUL. Paths are never
// normalised, so "a//b", "./a" and "a/.." stay as they are. Operations return the empty path if
// they fail.
//
// A path that begins with exactly two slashes has the root "//", which isn't the same as "/": the
// parent of "//a" is "//".
class FilePath {
 public:
  FilePath() = default;
  explicit FilePath(std::string_view text) : path_(text.substr(0, text.find('\0'))) {}
  static FilePath FromUTF8(std::string_view text) { return FilePath(text); }
  static FilePath FromUTF16(std::u16string_view text);

  const std::string& value() const { return path_; }
  std::string AsUTF8() const { return path_; }
  // Returns the text, or an empty string if it contains other characters than ASCII.
  std::string AsASCIIOrEmpty() const;
  bool empty() const { return path_.empty(); }

  bool IsAbsolute() const { return path_.starts_with('/'); }
  bool EndsWithSeparator() const { return path_.ends_with('/'); }
  // Returns whether any component is "..".
  bool ReferencesParent() const;
  // Returns whether `child` lies anywhere below this path, judging by the text alone.
  bool IsParent(const FilePath& child) const { return AppendRelativePath(child, nullptr); }

  // Removes slashes at the end: "a//" becomes "a". If the path has only slashes, it becomes "/",
  // except that "//" stays.
  FilePath StripTrailingSeparators() const;
  // Returns the path without its last component: "/a" for "/a/b/", "/" for "/", "." for "a".
  FilePath DirName() const;
  // Returns the last component: "b" for "/a/b/", "/" for "/".
  FilePath BaseName() const;
  // Returns the components, beginning with the root: "/", "a" and "b" for "/a/b". A "." at the
  // beginning is left out.
  std::vector<std::string> SplitComponents() const;

  // Appends `component`, after a slash if one is needed. The component may contain slashes and
  // "..". Appending to "." returns the component alone.
  [[nodiscard]] FilePath Append(std::string_view component) const;
  [[nodiscard]] FilePath AppendASCII(std::string_view component) const { return Append(component); }
  [[nodiscard]] FilePath Append(const FilePath& component) const { return Append(component.path_); }
  // If `child` lies below this path, appends the rest of `child` to `*path`: for "/a" and "/a/b/c",
  // appends "b/c". Otherwise returns false. `path` may be null.
  bool AppendRelativePath(const FilePath& child, FilePath* path) const;

  // Returns the extension with its dot, such as ".txt" or ".tar.gz". The extension of ".bashrc" is
  // the whole name.
  std::string Extension() const;
  // Returns the extension from the last dot on: ".gz" for "a.tar.gz".
  std::string FinalExtension() const;
  [[nodiscard]] FilePath RemoveExtension() const;
  // These two functions accept an extension with or without its dot. If `extension` is empty or
  // ".", they add none. They return the empty path if the last component is empty, "." or "..".
  [[nodiscard]] FilePath AddExtension(std::string_view extension) const;
  [[nodiscard]] FilePath ReplaceExtension(std::string_view extension) const;

  // Returns -1, 0 or 1. Ignores the difference between upper and lower case, and between different
  // encodings of the same accented letter. Paths that aren't valid UTF-8 are compared byte by byte.
  static int CompareIgnoreCase(const FilePath& a, const FilePath& b);

  // Compares byte by byte.
  friend auto operator<=>(const FilePath&, const FilePath&) = default;

 private:
  std::string path_;
};

std::ostream& operator<<(std::ostream& out, const FilePath& path);

// A file name without slashes that isn't "..". Appending it to the path of a directory results in a
// path inside that directory, or in the directory itself if the name is empty or ".".
class SafeBaseName {
 public:
  // Returns the last component of `path`, or std::nullopt if that is ".." or a root.
  static std::optional<SafeBaseName> Create(const FilePath& path);

  const FilePath& path() const { return path_; }

 private:
  explicit SafeBaseName(FilePath path) : path_(std::move(path)) {}

  FilePath path_;
};

}  // namespace base

#endif  // BASE_FILES_FILE_PATH_H_
