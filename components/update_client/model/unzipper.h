#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_UNZIPPER_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_UNZIPPER_H_

#include <memory>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"

namespace update_client {

// Unpacks archives, which are untrusted input. The object must exist until `done` has run. After
// that it may be destroyed on any sequence, also within `done`.
class Unzipper {
 public:
  using Callback = base::OnceCallback<void(bool succeeded)>;
  // If something couldn't be written, `reason` is the errno value.
  using UnzipCallback = base::OnceCallback<void(bool succeeded, int reason)>;

  virtual ~Unzipper() = default;

  // Extracts the zip archive in `zip_file` into the existing directory `destination`. Other data,
  // such as the header of a package, may precede the archive. Must be called on a sequence that may
  // block. `done` runs there, during the call or later.
  virtual void Unzip(const base::FilePath& zip_file, const base::FilePath& destination,
                     UnzipCallback done) = 0;

  // Decodes `xz_file` into a new file. Doesn't block. `done` runs once, after this function has
  // returned, on any sequence. The returned closure cancels the decoding, and `done` then gets
  // false. The closure has no effect after `done`.
  virtual base::OnceClosure DecodeXz(const base::FilePath& xz_file, const base::FilePath& output,
                                     Callback done) = 0;
};

class UnzipperFactory : public base::RefCountedThreadSafe<UnzipperFactory> {
 public:
  // Must be cheap, since it is called on the engine's sequence.
  virtual std::unique_ptr<Unzipper> Create() const = 0;

 protected:
  friend class base::RefCountedThreadSafe<UnzipperFactory>;
  virtual ~UnzipperFactory() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_UNZIPPER_H_
