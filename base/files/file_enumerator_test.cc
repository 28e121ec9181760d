/*
 * Checks what `FileEnumerator` lists for several combinations of flags, in a small tree with links
 * to the root, to a directory and to nothing. The fixture builds the tree, and `List` collects the
 * relative paths in a set, because the order of the entries isn't defined.
 */
#include "base/files/file_enumerator.h"

#include "testing/file_fixture.h"

namespace base {
namespace {

class FileEnumeratorTest : public testing::FileFixture {
 protected:
  FileEnumeratorTest() {
    EXPECT_TRUE(CreateDirectory(Path("dir1/sub")));
    EXPECT_TRUE(CreateDirectory(Path("other")));
    Write("dir1/sub/deep", "");
    Write("dir1/x", "");
    // This is a file, so that the pattern "dir*" matches both a file and a directory.
    Write("dir2", "");
    // Points back to the root, which makes a circle for an enumerator that follows links.
    EXPECT_TRUE(CreateSymbolicLink(Path(""), Path("dir1/loop")));
    EXPECT_TRUE(CreateSymbolicLink(FilePath("other"), Path("z")));
    EXPECT_TRUE(CreateSymbolicLink(FilePath("none"), Path("broken")));
  }

  // Returns the paths of all listed entries, relative to the root.
  std::set<std::string> List(bool recursive, int types, const char* pattern = "") {
    std::set<std::string> names;
    FileEnumerator entries(Path(""), recursive, types, pattern);
    entries.ForEach([&](const FilePath& path) {
      EXPECT_EQ(path.BaseName(), entries.GetInfo().GetName());
      FilePath name;
      EXPECT_TRUE(Path("").AppendRelativePath(path, &name));
      // The insertion fails if the same path is listed twice.
      EXPECT_TRUE(names.insert(name.value()).second) << name;
    });
    EXPECT_TRUE(entries.Next().empty());
    return names;
  }
};

constexpr int kFiles = FileEnumerator::FILES;
constexpr int kDirectories = FileEnumerator::DIRECTORIES;
constexpr int kLinks = FileEnumerator::SHOW_SYM_LINKS;

TEST_F(FileEnumeratorTest, ListsWhatIsAskedFor) {
  using Names = std::set<std::string>;
  // Links are followed here: "z" counts as a directory, and "broken" is skipped because its target
  // doesn't exist.
  EXPECT_EQ(List(false, kFiles), (Names{"dir2"}));
  EXPECT_EQ(List(false, kDirectories), (Names{"dir1", "other", "z"}));
  EXPECT_EQ(List(false, FileEnumerator::NAMES_ONLY),
            (Names{"broken", "dir1", "dir2", "other", "z"}));
  EXPECT_EQ(List(false, kFiles | kLinks), (Names{"broken", "dir2", "z"}));
  EXPECT_EQ(List(true, kFiles | kDirectories | kLinks),
            (Names{"broken", "dir1", "dir1/loop", "dir1/sub", "dir1/sub/deep", "dir1/x", "dir2",
                   "other", "z"}));
  // The links "dir1/loop" and "z" count as files here, so they are missing.
  EXPECT_EQ(List(true, kDirectories | kLinks), (Names{"dir1", "dir1/sub", "other"}));
  // The pattern applies only to names directly in the root.
  EXPECT_EQ(List(true, kFiles | kLinks, "dir*"),
            (Names{"dir1/loop", "dir1/sub/deep", "dir1/x", "dir2"}));
}

TEST_F(FileEnumeratorTest, FollowsLinksWithoutGoingInCircles) {
  const std::set<std::string> names = List(true, kFiles | kDirectories);
  EXPECT_TRUE(names.contains("dir1/loop"));
  EXPECT_TRUE(names.contains("dir1/sub/deep"));
  // The root counts as visited from the start, so the link to it isn't entered.
  EXPECT_FALSE(names.contains("dir1/loop/dir2"));
}

TEST_F(FileEnumeratorTest, DescribesTheEntry) {
  FileEnumerator entries(Path(""), false, kFiles);
  EXPECT_EQ(entries.Next(), Path("dir2"));
  EXPECT_FALSE(entries.GetInfo().IsDirectory());
  EXPECT_LT(Time::Now() - entries.GetInfo().GetLastModifiedTime(), Minutes(5));
  // A root that doesn't exist gives an empty list.
  EXPECT_TRUE(FileEnumerator(Path("none"), true, kFiles).Next().empty());
}

TEST(FileEnumeratorInfoTest, NeedsAnEntry) {
  EXPECT_DEATH(FileEnumerator(FilePath("/"), false, kFiles).GetInfo(), "");
}

}  // namespace
}  // namespace base
