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

// Verifies a package and unzips it into a new temporary directory. Nothing is unzipped before all
// signatures of the package have been verified.
//
// The header of a package may contain the file "_metadata/verified_contents.json" in compressed
// form. This file is added to the directory, unless the archive has it as well. If it can't be
// decompressed or written, the package is unpacked without it.
//
// Each object unpacks one package, on a sequence that may block, and keeps itself alive until it
// has finished.
class Unpacker : public base::RefCountedThreadSafe<Unpacker> {
 public:
  struct Result {
    CategorizedError error = {};
    // These two members are set only if there is no error. The caller must delete the directory.
    base::FilePath unpack_directory = {};
    std::string public_key = {};  // The developer's key, in base64.
  };
  using Callback = base::OnceCallback<void(Result)>;

  // The name of the temporary directory begins with `prefix`. `done` is posted to the sequence on
  // which `Verify` is called.
  Unpacker(std::string app_id, std::string prefix, base::FilePath package,
           std::unique_ptr<Unzipper> unzipper, Callback done);

  // Starts verifying and unpacking. `required_key_hash` is the SHA-256 of a key that must have
  // signed the package, or empty.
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
