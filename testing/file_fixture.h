#ifndef TESTING_FILE_FIXTURE_H_
#define TESTING_FILE_FIXTURE_H_

#include <errno.h>
#include <gtest/gtest.h>
#include <stdint.h>
#include <sys/mount.h>
#include <sys/xattr.h>

#include <string>
#include <string_view>

#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"
#include "testing/eventually.h"

namespace testing {

// Gives each test an empty directory, and deletes it afterwards. Needs the library base_files.
class FileFixture : public Test {
 protected:
  FileFixture() { EXPECT_TRUE(directory_.CreateUniqueTempDir()); }

  // Returns the path of a file in the directory. An empty name gives the directory itself.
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

// Gives a directory a default access control list. With it, everybody can write to all files that
// root creates in this directory later, unless root chooses other permissions. Returns false if
// the file system has no such lists.
inline bool LetEverybodyWriteNewFiles(const std::string& directory) {
  constexpr uint16_t kEveryonesRights[] = {2,    0,  // The version, then four entries.
                                           1,    7, 0xFFFF, 0xFFFF, 4,    7, 0xFFFF, 0xFFFF,
                                           0x10, 7, 0xFFFF, 0xFFFF, 0x20, 7, 0xFFFF, 0xFFFF};
  return setxattr(directory.c_str(), "system.posix_acl_default", kEveryonesRights,
                  sizeof(kEveryonesRights), 0) == 0;
}

// Unmounts a file system. Tries again while the file system is busy, since a process that was
// killed may take a while to close its files.
inline bool Unmount(const std::string& path) {
  bool is_unmounted = false;
  const auto is_decided = [&] {
    is_unmounted = umount(path.c_str()) == 0;
    return is_unmounted || errno != EBUSY;
  };
  return Eventually(is_decided) && is_unmounted;
}

// Creates a directory, and mounts a file system there that has room for only 64 KiB. With this,
// tests can check what happens when the disk is full. The destructor unmounts the file system, so
// all processes must have stopped using it.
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

  // Returns false if this process may not mount file systems. Only root may.
  bool is_mounted() const { return is_mounted_; }

 private:
  const std::string path_;
  const bool is_mounted_;
};

}  // namespace testing

#endif  // TESTING_FILE_FIXTURE_H_
