#ifndef TESTING_FILE_FIXTURE_H_
#define TESTING_FILE_FIXTURE_H_

#include <errno.h>
#include <gtest/gtest.h>
#include <sys/mount.h>

#include <string>
#include <string_view>

#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"
#include "testing/eventually.h"

namespace testing {

// Gives each test an empty directory, which goes with everything in it. Link with base_files.
class FileFixture : public Test {
 protected:
  FileFixture() { EXPECT_TRUE(directory_.CreateUniqueTempDir()); }

  // Names are relative to the directory; the empty one is the directory itself.
  base::FilePath Path(std::string_view name) const { return directory_.GetPath().Append(name); }

  void Write(std::string_view name, std::string_view content) {
    ASSERT_TRUE(base::WriteFile(Path(name), content)) << name;
  }
  std::string Read(std::string_view name) {
    std::string content;
    EXPECT_TRUE(base::ReadFileToString(Path(name), &content)) << name;
    return content;
  }

 private:
  base::ScopedTempDir directory_;
};

// Waits if it must: a process that is ending keeps its files to the last.
inline bool Unmount(const std::string& path) {
  bool is_unmounted = false;
  const auto is_decided = [&] {
    is_unmounted = umount(path.c_str()) == 0;
    return is_unmounted || errno != EBUSY;
  };
  return Eventually(is_decided) && is_unmounted;
}

// A new directory that is a file system of its own, with room for 64 KiB, until the object goes. By
// then nobody may use it any more.
class SmallDisk {
 public:
  explicit SmallDisk(const base::FilePath& directory)
      : path_(directory.value()),
        is_mounted_(base::CreateDirectory(directory) &&
                    mount("none", path_.c_str(), "tmpfs", 0, "size=64k") == 0) {}
  SmallDisk(const SmallDisk&) = delete;
  SmallDisk& operator=(const SmallDisk&) = delete;
  ~SmallDisk() {
    if (!is_mounted_) return;
    EXPECT_TRUE(Unmount(path_)) << path_;
  }

  // False for users who may not mount: only root can limit the space.
  bool is_mounted() const { return is_mounted_; }

 private:
  const std::string path_;
  const bool is_mounted_;
};

}  // namespace testing

#endif  // TESTING_FILE_FIXTURE_H_
