#ifndef TESTING_FILE_FIXTURE_H_
#define TESTING_FILE_FIXTURE_H_

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"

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

}  // namespace testing

#endif  // TESTING_FILE_FIXTURE_H_
