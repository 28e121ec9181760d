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

// What the server says about how a package is to be installed. None of it is checked.
struct InstallParams {
  bool operator==(const InstallParams&) const = default;

  std::string run;  // A file in the package. Never empty.
  std::string arguments;
  std::string server_install_data;
};

// For the thread pool's tasks that call installers.
inline constexpr base::TaskTraits kInstallerTaskTraits = {
    base::MayBlock(), base::WithBaseSyncPrimitives(), base::TaskPriority::kUserVisible,
    base::TaskShutdownBehavior::kSkipOnShutdown};

// Installs the packages of one application. The last reference may go on any thread.
class Installer : public base::RefCountedThreadSafe<Installer> {
 public:
  // From 0 to 100, or -1 when it isn't known.
  using ProgressCallback = base::RepeatingCallback<void(int32_t percent)>;
  using Callback = base::OnceCallback<void(InstallerResult)>;

  // Called on the thread pool, outside any sequence, where it may block and wait for as long as it
  // takes. `unpack_directory` holds the content of a package whose signatures are valid,
  // `public_key` is its developer's key in base64. The directory is deleted once `done` has run.
  // Both callbacks may be run on any thread. A failure has a code other than 0.
  virtual void Install(const base::FilePath& unpack_directory, const std::string& public_key,
                       std::optional<InstallParams> params, ProgressCallback progress,
                       Callback done) = 0;

  // Where the installed application has this file. Called on the engine's sequence.
  virtual std::optional<base::FilePath> GetInstalledFile(const std::string& file) = 0;

 protected:
  friend class base::RefCountedThreadSafe<Installer>;
  virtual ~Installer() = default;
};

// Runs a file of an installed application when the server asks for it.
class ActionHandler : public base::RefCountedThreadSafe<ActionHandler> {
 public:
  using Callback = base::OnceCallback<void(bool succeeded, int32_t error_code, int32_t extra_code)>;

  // Called on the engine's sequence, where `done` is to run as well.
  virtual void Handle(const base::FilePath& action, const std::string& session_id,
                      Callback done) = 0;

 protected:
  friend class base::RefCountedThreadSafe<ActionHandler>;
  virtual ~ActionHandler() = default;
};

}  // namespace update_client

#endif  // COMPONENTS_UPDATE_CLIENT_MODEL_INSTALLER_H_
