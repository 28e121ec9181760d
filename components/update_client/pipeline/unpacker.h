#ifndef COMPONENTS_UPDATE_CLIENT_PIPELINE_UNPACKER_H_
#define COMPONENTS_UPDATE_CLIENT_PIPELINE_UNPACKER_H_

#include <stdint.h>

#include <memory>
#include <string>
#include <vector>

#include "base/core/time_ticks.h"
#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "components/update_client/model/errors.h"
#include "components/update_client/model/unzipper.h"
#include "components/update_client/znx/znx_verifier.h"

namespace update_client {

// Verifies a package and unzips it into a new temporary directory. Nothing of a package is unzipped
// before all its signatures have been found valid.
//
// Verified contents in the package's header become the file "_metadata/verified_contents.json",
// unless the archive has one. If that fails, the package is unpacked without it.
//
// Serves one package, on a sequence that may block, and keeps itself alive until it is done.
class Unpacker : public base::RefCountedThreadSafe<Unpacker> {
 public:
  struct Result {
    CategorizedError error = {};
    // These two are set only without an error. The directory is the caller's to delete.
    base::FilePath unpack_directory = {};
    std::string public_key = {};  // The developer's, in base64.
  };
  using Callback = base::OnceCallback<void(Result)>;

  // The directory's name begins with `prefix`. `done` is posted to the sequence of `Verify`.
  Unpacker(std::string app_id, std::string prefix, base::FilePath package,
           std::unique_ptr<Unzipper> unzipper, Callback done);

  // Starts the work. `required_key_hash` is empty or the SHA-256 of a key that must have signed.
  void Verify(const std::vector<uint8_t>& required_key_hash, VerifierFormat format,
              const PublisherKeys& publishers);

 private:
  friend class base::RefCountedThreadSafe<Unpacker>;
  ~Unpacker();

  void Unpack();
  void EndUnzipping(bool succeeded, int reason);
  void UncompressVerifiedContents();
  void StoreVerifiedContentsInExtensionDir(const std::string& contents);
  void EndUnpacking(CategorizedError error);

  base::FilePath VerifiedContentsPath() const;

  const std::string app_id_;
  const std::string prefix_;
  const base::FilePath package_;
  const std::unique_ptr<Unzipper> unzipper_;
  Callback done_;
  ZnxInfo info_;
  base::FilePath unpack_directory_;
  base::TimeTicks unzip_start_;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_PIPELINE_UNPACKER_H_
