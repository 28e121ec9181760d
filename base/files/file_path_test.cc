/*
 * Checks the operations on paths, mostly with tables in which a row holds an input and the results
 * expected of it. A loop puts the rows of a table through the same checks, so a new case usually
 * needs just a new row. The rows favour edge cases: roots with one, two or three slashes, empty
 * paths, dots in odd places and bytes that aren't valid text.
 */
#include "base/files/file_path.h"

#include <gtest/gtest.h>

namespace base {
namespace {

using Components = std::vector<std::string>;

TEST(FilePathTest, TakesPathsApart) {
  constexpr struct {
    const char* path;
    const char* stripped;
    const char* directory;
    const char* name;
  } kCases[] = {
      {"/a/b", "/a/b", "/a", "b"}, {"/a/b/", "/a/b", "/a", "b"},
      {"/a", "/a", "/", "a"},      {"/", "/", "/", "/"},
      {"//", "//", "//", "//"},    {"///", "/", "/", "/"},
      {"//a", "//a", "//", "a"},   {"//a/", "//a", "//", "a"},
      {"///a", "///a", "/", "a"},  {"a/b", "a/b", "a", "b"},
      {"a//", "a", ".", "a"},      {"a", "a", ".", "a"},
      {"a//b", "a//b", "a", "b"},  {"", "", ".", ""},
      {".", ".", ".", "."},
  };
  for (const auto& [path, stripped, directory, name] : kCases) {
    EXPECT_EQ(FilePath(path).StripTrailingSeparators().value(), stripped) << path;
    // A root is its own directory, so climbing with `DirName` comes to rest there instead of
    // reaching an empty path.
    EXPECT_EQ(FilePath(path).DirName().value(), directory) << path;
    EXPECT_EQ(FilePath(path).BaseName().value(), name) << path;
  }
}

TEST(FilePathTest, SplitsIntoComponents) {
  // Empty parts between slashes vanish, but a "." is dropped only at the beginning, so "a/./b"
  // keeps it.
  const struct {
    const char* path;
    Components components;
  } cases[] = {
      {"/a/b", {"/", "a", "b"}},
      {"a/b", {"a", "b"}},
      {"./a", {"a"}},
      {"a/./b", {"a", ".", "b"}},
      {"//a", {"//", "a"}},
      {"///a", {"/", "a"}},
      {"///", {"/"}},
      {"/a//b/", {"/", "a", "b"}},
      {"..", {".."}},
      {".", {}},
      {"", {}},
  };
  for (const auto& [path, components] : cases)
    EXPECT_EQ(FilePath(path).SplitComponents(), components) << path;
}

TEST(FilePathTest, AppendsComponents) {
  constexpr struct {
    const char* path;
    // This is a view with a length, because a plain pointer couldn't carry the text after a NUL.
    // Of the three characters in "b\0c", only "b" is appended.
    std::string_view component;
    const char* result;
  } kCases[] = {
      {"a", "b", "a/b"},  {"a/", "b", "a/b"},
      {"/", "a", "/a"},   {"", "a", "a"},
      {".", "a", "a"},    {".", "", "."},
      {"a/", "", "a"},    {"a", "/x", "a//x"},
      {"//", "a", "//a"}, {"a", {"b\0c", 3}, "a/b"},
  };
  for (const auto& [path, component, result] : kCases)
    EXPECT_EQ(FilePath(path).Append(component).value(), result) << path << " and " << component;
}

TEST(FilePathTest, FindsWhatLiesBelow) {
  // Components are compared as a whole, and the root is one of them: "/a" isn't a parent of
  // "//a/b", because "/" differs from "//".
  constexpr struct {
    const char* parent;
    const char* child;
    // What the path "x" becomes when the rest of `child` is appended. Null if `child` doesn't lie
    // below `parent`.
    const char* appended;
  } kCases[] = {
      {"/a/b", "/a/b/c/d", "x/c/d"},
      {"/a", "/a", nullptr},
      {"/a/b", "/a/bc", nullptr},
      {"/", "/a", "x/a"},
      {".", "a", nullptr},
      {"", "a", nullptr},
      {"/a", "//a/b", nullptr},
      {"//Host/x", "//host/x/y", "x/y"},
      {"//host/X", "//host/x/y", nullptr},
      {"/A", "/a/b", nullptr},
  };
  for (const auto& [parent, child, appended] : kCases) {
    // The path has some text already, which shows that the rest is appended to it and doesn't
    // replace it.
    FilePath path("x");
    EXPECT_EQ(FilePath(parent).AppendRelativePath(FilePath(child), &path), appended != nullptr)
        << parent << " and " << child;
    // On failure the path must still be "x".
    EXPECT_EQ(path.value(), appended ? appended : "x");
    EXPECT_EQ(FilePath(parent).IsParent(FilePath(child)), appended != nullptr);
  }
}

TEST(FilePathTest, RecognisesExtensions) {
  constexpr struct {
    const char* path;
    // Up to four characters may stand before a compression suffix, so "a.abcd.gz" has a double
    // extension and "a.abcde.gz" doesn't. With none between the dots, as in "a..gz", only the last
    // dot counts.
    const char* extension;
    const char* final_extension;
    // If the whole name is an extension, as in ".bashrc", nothing remains.
    const char* removed;
  } kCases[] = {
      {"a.tar.gz", ".tar.gz", ".gz", "a"},
      {"a.tar.GZ", ".tar.GZ", ".GZ", "a"},
      {"prefs.user.js", ".user.js", ".js", "prefs"},
      {"a.b.c", ".c", ".c", "a.b"},
      {"a.abcd.gz", ".abcd.gz", ".gz", "a"},
      {"a.abcde.gz", ".gz", ".gz", "a.abcde"},
      {"a..gz", ".gz", ".gz", "a."},
      {".gz", ".gz", ".gz", ""},
      {".bashrc", ".bashrc", ".bashrc", ""},
      {"noext", "", "", "noext"},
      {"a.txt/", ".txt", ".txt", "a"},
      {"/x.y/a.gz", ".gz", ".gz", "/x.y/a"},
      {"/x.y/a.tar.gz", ".tar.gz", ".gz", "/x.y/a"},
      {"/x.y/a", "", "", "/x.y/a"},
      {"..", "", "", ".."},
  };
  for (const auto& [path, extension, final_extension, removed] : kCases) {
    EXPECT_EQ(FilePath(path).Extension(), extension) << path;
    EXPECT_EQ(FilePath(path).FinalExtension(), final_extension) << path;
    EXPECT_EQ(FilePath(path).RemoveExtension().value(), removed) << path;
  }
}

TEST(FilePathTest, AddsAndReplacesExtensions) {
  constexpr struct {
    const char* path;
    const char* extension;
    // A dot at the end of the path serves as the dot of "txt", but ".txt" brings its own, which
    // gives "foo..txt".
    const char* added;
    // The old extension goes first, even if it is a lone dot, so "foo." becomes "foo.txt" with
    // either form. An empty new extension still removes the old one.
    const char* replaced;
  } kCases[] = {
      {"foo", "txt", "foo.txt", "foo.txt"},
      {"foo", ".txt", "foo.txt", "foo.txt"},
      {"foo.", "txt", "foo.txt", "foo.txt"},
      {"foo.", ".txt", "foo..txt", "foo.txt"},
      {"foo/", "txt", "foo/.txt", "foo/.txt"},
      {"foo.tar.gz", "zip", "foo.tar.gz.zip", "foo.zip"},
      {"foo.a", "", "foo.a", "foo"},
      {"foo.a", ".", "foo.a", "foo"},
      {"..", "txt", "", ""},
      {"", "txt", "", ""},
  };
  for (const auto& [path, extension, added, replaced] : kCases) {
    EXPECT_EQ(FilePath(path).AddExtension(extension).value(), added) << path;
    EXPECT_EQ(FilePath(path).ReplaceExtension(extension).value(), replaced) << path;
  }
}

TEST(FilePathTest, NoticesReferencesToTheParent) {
  for (const char* path : {"a/../b", "../x", "x/..", "..", "/.."})
    EXPECT_TRUE(FilePath(path).ReferencesParent()) << path;
  // Dots within a longer name don't matter, and neither does a component of three dots.
  for (const char* path : {"a..b", "...", "a/.../b", "/a/b"})
    EXPECT_FALSE(FilePath(path).ReferencesParent()) << path;
}

TEST(FilePathTest, ComparesWithoutRegardToCase) {
  // The first row mixes upper and lower case, and writes the accented letter both as one character
  // and as "e" with a combining accent. The last row isn't valid UTF-8, so its bytes decide: 0xff
  // comes after 0xfe.
  constexpr struct {
    const char* a;
    const char* b;
    int order;
  } kCases[] = {
      {"/Users/\u00c9t\u00e9", "/users/e\u0301T\u00c9", 0},
      {"", "", 0},
      {"", "a", -1},
      {"a", "", 1},
      {"B", "a", 1},
      {"a", "ab", -1},
      {"\xff", "\xfe", 1},
  };
  for (const auto& [a, b, order] : kCases)
    EXPECT_EQ(FilePath::CompareIgnoreCase(FilePath(a), FilePath(b)), order) << a << " and " << b;
}

TEST(SafeBaseNameTest, RefusesWhatLeadsElsewhere) {
  // Directories before the name are dropped and are no reason to refuse the path.
  EXPECT_EQ(SafeBaseName::Create(FilePath("/a/b.txt"))->path(), FilePath("b.txt"));
  for (const char* path : {"/", "//", "a/.."}) EXPECT_FALSE(SafeBaseName::Create(FilePath(path)));
}

}  // namespace
}  // namespace base
