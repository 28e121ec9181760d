#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_UNZIPPER_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_UNZIPPER_H_

#include <memory>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"

namespace update_client {

// Unpacks archives, which are hostile input. The object lives until `done` has run, and may be
// destroyed on any sequence from then on, also inside `done`.
class Unzipper {
 public:
  using Callback = base::OnceCallback<void(bool succeeded)>;
  // Where something couldn't be written, `reason` is the errno value.
  using UnzipCallback = base::OnceCallback<void(bool succeeded, int reason)>;

  virtual ~Unzipper() = default;

  // Extracts the zip archive at the end of the file into a directory that exists. Called on a
  // sequence that may block. `done` runs there, during the call or later.
  virtual void Unzip(const base::FilePath& zip_file, const base::FilePath& destination,
                     UnzipCallback done) = 0;

  // Decodes an xz file into a new file. Doesn't block. `done` runs once, later, on any sequence.
  // The closure that it returns makes it end early, with false; after `done` it does nothing.
  virtual base::OnceClosure DecodeXz(const base::FilePath& xz_file, const base::FilePath& output,
                                     Callback done) = 0;
};

class UnzipperFactory : public base::RefCountedThreadSafe<UnzipperFactory> {
 public:
  // Cheap: most unzippers are never used.
  virtual std::unique_ptr<Unzipper> Create() const = 0;

 protected:
  friend class base::RefCountedThreadSafe<UnzipperFactory>;
  virtual ~UnzipperFactory() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_UNZIPPER_H_
