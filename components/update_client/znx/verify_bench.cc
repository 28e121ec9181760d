// Measures how long it takes to verify a package of 200 MB with two signatures. Compares this time
// with that of the command `openssl dgst`, which only hashes the package.

#include "base/core/check.h"
#include "base/files/file_util.h"
#include "base/files/scoped_temp_dir.h"
#include "base/process/launch.h"
#include "base/system/random.h"
#include "components/update_client/znx/znx_verifier.h"
#include "testing/bench.h"
#include "testing/package_maker/package_maker.h"

int main() {
  using namespace update_client;
  base::ScopedTempDir directory;
  CHECK(directory.CreateUniqueTempDir());
  const base::FilePath path = directory.GetPath().Append("package.znx3");
  CHECK(base::WriteFile(
      path, testing::SignArchive(base::RandBytesAsString(200'000'000),
                                 {.signers = {testing::TestKey::Rsa(), testing::PublisherKey()}})
                .bytes));
  const PublisherKeys publishers = {{testing::PublisherKey().hash()}};

  testing::CompareWith(
      "openssl dgst -sha256",
      [&] {
        CHECK(VerifyZnxFile(path, VerifierFormat::kPublisherProof, publishers, {}, {}, nullptr) ==
              VerifierResult::kValid);
      },
      [&] {
        std::string output;
        CHECK(base::GetAppOutput(
            std::vector<std::string>{"openssl", "dgst", "-sha256", path.value()}, &output));
      });
}
