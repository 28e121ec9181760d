// Measures how long it takes to verify and unpack a package of 200 MB in 1,000 files. Compares this
// time with that of the commands `openssl dgst` and `unzip`.

#include <random>
#include <string>

#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"
#include "base/process/launch.h"
#include "base/scheduler/testing/task_environment.h"
#include "components/services/testing/in_process.h"
#include "components/update_client/pipeline/unpacker.h"
#include "testing/bench.h"
#include "testing/package_maker/package_maker.h"

namespace update_client {
namespace {

constexpr int kFiles = 1000;
constexpr size_t kFileSize = 200'000;

// Writes files with pieces of this program's own code, which can be compressed about as well as a
// real application.
void WriteApplication(const base::FilePath& directory) {
  std::string program;
  CHECK(base::ReadFileToString(base::FilePath("/proc/self/exe"), &program));
  program.resize(std::min<size_t>(program.size(), 3 * kFileSize));
  CHECK(program.size() > kFileSize);
  std::mt19937 random;
  for (int i = 0; i < kFiles; ++i) {
    const base::FilePath folder = directory.Append(std::to_string(i % 20));
    const size_t start = random() % (program.size() - kFileSize);
    CHECK(base::CreateDirectory(folder));
    CHECK(base::WriteFile(folder.Append(std::to_string(i)), program.substr(start, kFileSize)));
  }
}

void Run() {
  base::TaskEnvironment tasks;
  base::ScopedTempDir work;
  CHECK(work.CreateUniqueTempDir());
  const base::FilePath application = work.GetPath().Append("application");
  const base::FilePath archive = work.GetPath().Append("archive.zip");
  const base::FilePath package = work.GetPath().Append("package");
  WriteApplication(application);
  const std::string zip = ::testing::ZipDirectory(application);
  CHECK(base::WriteFile(archive, zip));
  CHECK(base::WriteFile(package, ::testing::SignArchive(zip).bytes));

  // Both functions delete what they have unpacked. Otherwise the repeated runs would fill the disk.
  const auto ours = [&] {
    base::TestFuture<Unpacker::Result> result;
    base::MakeRefCounted<Unpacker>("app", "bench", package,
                                   testing::MakeInProcessUnzipperFactory()->Create(),
                                   result.GetCallback())
        ->Verify({}, VerifierFormat::kPublisherProof, {{::testing::PublisherKey().hash()}});
    CHECK(!result.Get().error.is_error());
    CHECK(base::DeletePathRecursively(result.Get().unpack_directory));
  };
  const auto tools = [&] {
    const base::FilePath unpacked = work.GetPath().Append("unpacked");
    std::string output;
    CHECK(base::GetAppOutput({"openssl", "dgst", "-sha256", package.value()}, &output));
    CHECK(base::GetAppOutput({"unzip", "-q", archive.value(), "-d", unpacked.value()}, &output));
    CHECK(base::DeletePathRecursively(unpacked));
  };
  ::testing::CompareWith("openssl dgst and unzip", ours, tools, /*rounds=*/9);
}

}  // namespace
}  // namespace update_client

int main() { update_client::Run(); }
