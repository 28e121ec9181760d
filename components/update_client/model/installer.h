#ifndef COMPONENTS_UPDATE_CLIENT_MODEL_INSTALLER_H_
#define COMPONENTS_UPDATE_CLIENT_MODEL_INSTALLER_H_

#include <stdint.h>

#include <optional>
#include <string>

#include "base/files/file_path.h"
#include "base/functional/callback.h"
#include "base/memory/ref_counted.h"
#include "base/task/task_traits.h"
#include "components/update_client/model/errors.h"

namespace update_client {

// What the update server says about how to install a package. The engine doesn't check these texts.
struct InstallParams {
  bool operator==(const InstallParams&) const = default;

  std::string run;  // The path of a file in the package. Never empty.
  std::string arguments;
  std::string server_install_data;
};

// The traits of the thread pool tasks that call installers.
inline constexpr base::TaskTraits kInstallerTaskTraits = {
    base::MayBlock(), base::WithBaseSyncPrimitives(), base::TaskPriority::kUserVisible,
    base::TaskShutdownBehavior::kSkipOnShutdown};

// Installs the packages of one application. The last reference may be released on any thread.
class Installer : public base::RefCountedThreadSafe<Installer> {
 public:
  // Reports the progress in percent, or -1 if it isn't known.
  using ProgressCallback = base::RepeatingCallback<void(int32_t percent)>;
  using Callback = base::OnceCallback<void(InstallerResult)>;

  // Installs the package whose content is in `unpack_directory`. The engine has already verified
  // the signatures of the package. `public_key` is the key of the package's developer in base64.
  //
  // Called in a task of the thread pool that belongs to no sequence. The call may block for as long
  // as necessary. Both callbacks may be called on any thread. `done` must be called once; the
  // engine deletes `unpack_directory` afterwards. If the installation has failed, the error code
  // must not be 0.
  virtual void Install(const base::FilePath& unpack_directory, const std::string& public_key,
                       std::optional<InstallParams> params, ProgressCallback progress,
                       Callback done) = 0;

  // Returns the path of `file` in the installed application, or std::nullopt if it doesn't exist.
  // Called on the engine's sequence.
  virtual std::optional<base::FilePath> GetInstalledFile(const std::string& file) = 0;

 protected:
  friend class base::RefCountedThreadSafe<Installer>;
  virtual ~Installer() = default;
};

// Runs a file of an installed application if the update server has asked for that.
class ActionHandler : public base::RefCountedThreadSafe<ActionHandler> {
 public:
  using Callback = base::OnceCallback<void(bool succeeded, int32_t error_code, int32_t extra_code)>;

  // Called on the engine's sequence. `done` must be called there, too.
  virtual void Handle(const base::FilePath& action, const std::string& session_id,
                      Callback done) = 0;

 protected:
  friend class base::RefCountedThreadSafe<ActionHandler>;
  virtual ~ActionHandler() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_INSTALLER_H_
