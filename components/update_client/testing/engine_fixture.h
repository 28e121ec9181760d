#ifndef COMPONENTS_UPDATE_CLIENT_TESTING_ENGINE_FIXTURE_H_
#define COMPONENTS_UPDATE_CLIENT_TESTING_ENGINE_FIXTURE_H_

#include <gtest/gtest.h>
#include <stdlib.h>

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file_enumerator.h"
#include "base/scheduler/testing/task_environment.h"
#include "base/strings/string_number_conversions.h"
#include "base/strings/string_util.h"
#include "crypto/secure_hash.h"
#include "testing/file_fixture.h"

namespace update_client {

inline std::string HashOf(std::string_view content) {
  return base::HexEncodeLower(crypto::Sha256Hash(base::AsByteSpan(content)));
}

// Provides a task runner for the test's thread, a thread pool and a temporary directory. The code
// under test creates all its temporary files in the subdirectory "tmp".
class EngineFixture : public ::testing::FileFixture {
 protected:
  using Names = std::vector<std::string>;

  // Returns the sorted names of the files and directories in `folder`.
  Names List(std::string_view folder) const {
    Names names;
    base::FileEnumerator(Path(folder), /*recursive=*/false, base::FileEnumerator::NAMES_ONLY)
        .ForEach([&](const base::FilePath& path) { names.push_back(path.BaseName().value()); });
    std::ranges::sort(names);
    return names;
  }

 private:
  class TempDirOverride {
   public:
    explicit TempDirOverride(const base::FilePath& directory) {
      EXPECT_TRUE(base::CreateDirectory(directory));
      if (const char* value = getenv(kVariable)) previous_ = value;
      setenv(kVariable, directory.value().c_str(), /*replace=*/1);
    }
    ~TempDirOverride() {
      if (previous_)
        setenv(kVariable, previous_->c_str(), /*replace=*/1);
      else
        unsetenv(kVariable);
    }

   private:
    static constexpr char kVariable[] = "MAC_LUMORA_TMPDIR";
    std::optional<std::string> previous_;
  };

  // This member must be declared before `task_environment_`: changing environment variables isn't
  // thread-safe, so it has to happen while the thread pool has no threads.
  const TempDirOverride temp_dir_{Path("tmp")};
  base::TaskEnvironment task_environment_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_TESTING_ENGINE_FIXTURE_H_
