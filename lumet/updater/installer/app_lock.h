#ifndef LUMET_UPDATER_INSTALLER_APP_LOCK_H_
#define LUMET_UPDATER_INSTALLER_APP_LOCK_H_

#include <memory>
#include <string>
#include <string_view>

#include "base/core/scoped_fd.h"
#include "lumet/updater/util/scope.h"

namespace updater {

// The right to change one application. Whoever installs or updates it holds this meanwhile, since
// the files of two installers would mix.
//
// It is two locked files, which nobody but the server's user can open. The installer's scripts
// inherit the second one's descriptor: if the server is killed, the turn lasts until they have
// ended with all that they have started. Otherwise it ends with this object, also for what an
// installer leaves running on purpose. The first one is the server's alone: root's scripts may
// start another user's program, which could unlock what it has.
//
// All of this may be used on any thread, and blocks only for as long as a local file takes.
class AppLock {
 public:
  // Null if somebody has the turn. A turn of more than half an hour, without the time that the
  // machine slept, has outlasted every installer, and what still holds it is such a program of a
  // killed server: it doesn't count.
  //
  // An application must be kept up to date even where that file can't be made. Then there is a turn
  // that excludes nobody, and the log says why.
  static std::unique_ptr<AppLock> TryTake(UpdaterScope scope, std::string_view app_id);

  // Whether the installer that has the turn runs this process, which would wait for itself.
  static bool IsInherited(UpdaterScope scope, std::string_view app_id);

  ~AppLock();

  // What `descriptor` is in the installer's scripts. They can't redirect it by accident: shells
  // only know descriptors of one digit.
  static constexpr int kDescriptorInScripts = 63;

  // For the installer's scripts. -1 if there is no file.
  int descriptor() const { return for_scripts_->file_.get(); }

 private:
  AppLock(base::ScopedFD folder, std::string name, base::ScopedFD file);
  static std::unique_ptr<AppLock> TryLock(UpdaterScope scope, std::string_view app_id,
                                          const char* purpose);

  const base::ScopedFD folder_;
  const std::string name_;
  const base::ScopedFD file_;
  std::unique_ptr<const AppLock> for_scripts_;  // With the second file.
};

}  // namespace updater

#endif  // LUMET_UPDATER_INSTALLER_APP_LOCK_H_
